// What is known of a column's values in one segment before they are read.
#pragma once

#include "storage/on_demand/mmap_scan/scan_predicate.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// Two values between which all of the column's lie, changed cells included, NULL and NaN aside. Nothing where no zone
// map says so.
ScanPredicate::Extremes extremes_in(const TableSnapshot& table, const Segment& segment, int column);

// Values that lie outside all extremes, of the kinds that matter.
struct Outliers {
  bool nulls = false;
  bool nans = false;
};
// Whether a column may have some in a segment, where those of the kinds `not_stored` can only be changed cells. To find a
// stored NaN it reads the column, once.
Result<bool> has_outliers(const Segment& segment, int column, Outliers kinds, Outliers not_stored);

// Compares two values of one kind, as `extremes_in` gives them.
bool is_less(const Value& a, const Value& b);

// False only when no row of the segment can pass.
bool may_match(const TableSnapshot& table, const Segment& segment, const ScanPredicate& predicate);

}  // namespace corvane
