// The "Actual Path" of EXPLAIN ANALYZE: the name that tools know for a query of this shape. One executor answers them
// all, so a name says what is asked and not how it is done.
#pragma once

#include "base/functional.h"
#include "query/ast/syntax_tree.h"
#include "storage/schema.h"

namespace corvane {

struct RoutedTable {
  const FileSchema& schema;
  bool has_indexes = false;
  bool has_pending_changes = false;
};

// Runs a statement that counts rows.
using CountRows = FunctionRef<int64_t(SelectStatement count)>;

// The name of a SELECT over one table; empty when it has none of its own. Of a SELECT with one JOIN, `joined` is the
// table behind it.
std::string_view route_name(const SelectStatement& select, const RoutedTable& table, const FileSchema* joined,
                            CountRows count_rows);

}  // namespace corvane
