// Syntax trees as JSON: the form in which views are stored. All of it follows from the names in `syntax_tree.h`.
//
//   a struct                {"rows":true,"start":…,"end":…}     also read as [true,…,…]
//   a kind without fields   "CurrentRow"                        also read as {"CurrentRow":null}
//   a kind with one value   {"Column":"a"}
//   a kind with fields      {"IsNull":{"column":"a","negated":false}}
//   an optional, a pair     null or the value, ["rn",10]
//   a constant              {"Int64":5}, "Null"
//   the views of a database {"views":{"name":…},"untyped":[0,2]}
//
// `untyped` counts the values of all views, in the order of `for_each_value`, and names the texts that take the type of
// their place. It is written only where there are some.
//
// The writer puts all fields in their order, without white space. The reader takes members in any order, skips those
// it doesn't know, and lets optional ones be missing.
#pragma once

#include <map>

#include "base/result.h"
#include "query/ast/syntax_tree.h"

namespace corvane {

using ViewMap = std::map<std::string, SelectStatement, std::less<>>;

// Writing fails for a tree that could not be read back.
Result<std::string> write_select_statement(const SelectStatement& select);
Result<std::string> write_view_catalog(const ViewMap& views);

// Errors are invalid data, with line, column and the field that is wrong.
Result<SelectStatement> read_select_statement(std::string_view json);
Result<ViewMap> read_view_catalog(std::string_view json);

}  // namespace corvane
