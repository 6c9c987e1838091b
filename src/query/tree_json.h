// Syntax trees as JSON: the form in which views are stored.
#pragma once

#include <map>

#include "base/result.h"
#include "query/syntax_tree.h"

namespace corvane {

using ViewMap = std::map<std::string, SelectStatement, std::less<>>;

// Writing fails for a tree that could not be read back.
Result<std::string> write_select_statement(const SelectStatement& select);
Result<std::string> write_view_catalog(const ViewMap& views);

// Errors are invalid data, with line and column.
Result<SelectStatement> read_select_statement(std::string_view json);
Result<ViewMap> read_view_catalog(std::string_view json);

}  // namespace corvane
