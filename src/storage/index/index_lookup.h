// Finding rows through the secondary indexes of a table.
//
// Each function answers the ids of exactly the rows for which the comparison is true, or nothing when no index serves
// it. A sought value is converted to its column's type; one that only a scan can compare with the column is not served.
#pragma once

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

// Through an index on several columns: the rows in which the first ones have the values `equal`, and the next one lies in
// `range` if that is given, for which the index is a B-tree. The ids come by key.
ScanOutcome<RowIds> composite_lookup(const KeyedTable& table, const IndexMeta& index, std::span<const Value> equal,
                                     const lookup::Range* range = nullptr, LookupLimits limits = {});

}  // namespace corvane
