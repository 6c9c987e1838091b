// Finding rows through the secondary indexes of a table.
//
// Each function answers the ids of exactly the rows for which the comparison is true, or nothing when no index serves
// it. A sought value is converted to its column's type; one that only a scan can compare with the column is not served.
#pragma once

#include <map>

#include "storage/index/keyed_table.h"

namespace corvane {

namespace lookup {
// clang-format off
struct Eq { Value value; };
struct Range { Value low, high; };  // both included
struct Gt { Value value; };
struct Gte { Value value; };
struct Lt { Value value; };
struct Lte { Value value; };
struct In { std::vector<Value> values; };
// clang-format on
}  // namespace lookup

using IndexLookup =
    std::variant<lookup::Eq, lookup::Range, lookup::Gt, lookup::Gte, lookup::Lt, lookup::Lte, lookup::In>;

// What a lookup may cost.
struct LookupLimits {
  size_t most_ids = SIZE_MAX;  // where more rows are found, a scan is better
  bool builds_index = true;    // or leaves the first few questions to a scan
  bool any_keys = false;       // whether UNIQUE columns serve equalities without an index, and hash indexes ranges
};

// Through an index on `column` alone; a range needs a B-tree. The ids come by key, for `In` value by value.
ScanOutcome<RowIds> range_lookup(const KeyedTable& table, std::string_view column, const IndexLookup& lookup,
                                 LookupLimits limits = {});

using RowValues = std::map<std::string, Value, std::less<>>;

// Through the index on exactly `columns`, for each of which `row` has a value.
ScanOutcome<RowIds> lookup_composite(const KeyedTable& table, const std::vector<std::string>& columns,
                                     const RowValues& row, LookupLimits limits = {});

struct ColumnRange {
  std::string column;
  lookup::Range range;
};

// Looks up the rows of a composite index when `row` has values for some leading columns only. `bound` counts if it is
// about the next column, and needs a B-tree. The ids come by key from a B-tree, ascending from a hash index.
ScanOutcome<RowIds> lookup_composite_prefix(const KeyedTable& table, const std::vector<std::string>& columns,
                                            const RowValues& row, const std::optional<ColumnRange>& bound,
                                            LookupLimits limits = {});

}  // namespace corvane
