// The rows that the WHERE of an UPDATE or DELETE chooses.
#pragma once

#include "query/executor/context/execution.h"
#include "storage/index/keyed_table.h"
#include "storage/on_demand/mmap_scan/scan_predicate.h"

namespace corvane {

struct FoundRows {
  RowIds ids;
  arrow::ArrayVector cells;  // one array for each field that was asked for
};

// The ids of the rows that meet `condition`, behind the `fields` that are asked for.
Result<SourcePtr> open_found_rows(const KeyedTable& table, std::string_view name,
                                  const std::optional<SqlExpr>& condition, const std::vector<int>& fields,
                                  Execution& execution);

// Returns the rows that meet `condition`. `fields` are positions in the table's Arrow schema. `name` qualifies the
// columns in the condition. Only fields with very much text make several parts.
Result<std::vector<FoundRows>> find_rows(const KeyedTable& table, std::string_view name,
                                         const std::optional<SqlExpr>& condition, const std::vector<int>& fields,
                                         Execution& execution);

Result<std::vector<FoundRows>> find_rows(const SnapshotPtr& table, ScanPredicate filter, const std::vector<int>& fields,
                                         const QueryContext& context);

}  // namespace corvane
