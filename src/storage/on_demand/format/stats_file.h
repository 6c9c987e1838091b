// The statistics file, `<table file>.stats`, which a rewrite leaves and the next change removes. Little-endian:
//
//   "CORVSTAT", u32 N, and N times:
//     u16 length, bytes   the column's name
//     u64                 its values that are not NULL
//     f64, f64, f64       their sum, least and greatest; 0 where there are none, or they are no numbers
//     u8                  1 for whole numbers: booleans, integers, dates, timestamps
//
// A column of whole numbers whose figures an f64 cannot hold exactly is left out.
#pragma once

#include <limits>

#include "base/bytes.h"
#include "data/arrays.h"
#include "storage/schema.h"

namespace corvane {

class ColumnStatsAccumulator {
 public:
  void add(const arrow::Array& values);
  void merge(const ColumnStatsAccumulator& other);
  // Says whether the column has an entry.
  Result<bool> write(const SchemaColumn& column, ByteWriter& out) const;

 private:
  template <class T>
  void add_numbers(const arrow::Array& values);

  uint64_t count_ = 0;
  __int128 whole_sum_ = 0;
  double sum_ = 0;
  double min_ = std::numeric_limits<double>::infinity();
  double max_ = -std::numeric_limits<double>::infinity();
};

// One accumulator for each column.
Status write_column_stats(const FileSchema& schema, std::span<const ColumnStatsAccumulator> columns, ByteWriter& out);

}  // namespace corvane
