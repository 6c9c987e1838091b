// How many rows a scan will give, and how many values a column has, for a planner that must know before it reads.
//
// Neither needs statistics. Both depend on nothing but the snapshot, so a query has the same plan every time.
#pragma once

#include "storage/on_demand/mmap_scan/scan_predicate.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// About how many rows pass `predicate`. Tests a fixed sample of the rows that the zone maps leave, or all of them where
// they are few. At least half a row, unless no row can pass.
double estimate_rows(const TableSnapshot& table, const ScanPredicate& predicate);

// No more than the column's rows, the numbers that its zone maps span, and the entries of its dictionaries. Where these
// are many, a sample of integers tells how often values come.
double distinct_values(const TableSnapshot& table, int column);
// In so many rows, of which a sample has `values`: some, and ascending.
double distinct_values(const Vector<uint64_t>& values, double rows);

// Numbers for the values that are not NULL, ascending and as often as they come. Equal values of one type have equal
// numbers. Nothing for a type other than numbers and texts.
Vector<uint64_t> sorted_hashes(const arrow::Array& array);
// Those of a column in rows that are scattered over the table.
Vector<uint64_t> sampled_values(const TableSnapshot& table, int column);
// Whether a column that is unique by `distinct_values` surely is: it is declared so, it is in order, or the table is so
// small that all values were counted. Of a few copies of each value in a large table, samples tell nothing.
bool is_surely_unique(const TableSnapshot& table, int column);

}  // namespace corvane
