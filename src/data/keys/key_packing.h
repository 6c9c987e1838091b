// Keys of several integers as one word each, where the ranges of their values allow it.
//
//                 customer    day         word
//   values        0 to 499    800 to 999
//   bits          9           8
//   (7, 803)      7           3           7 | 3 << 9
#pragma once

#include "data/keys/comparable_column.h"

namespace corvane {

class KeyPacking {
 public:
  // For keys that are all among these rows. Nothing unless all columns hold integers, and 63 bits are enough. A row
  // with a NULL has no word.
  static Result<std::optional<KeyPacking>> of(std::span<const std::vector<ComparableColumn>> batches);

  // The word of each row; one that no key has where a value lies outside.
  void pack(std::span<const ComparableColumn> columns, uint64_t* words) const;

 private:
  struct Field {
    int64_t lowest = INT64_MAX, highest = INT64_MIN;
    int first_bit = 0;
  };
  std::vector<Field> fields_;
};

}  // namespace corvane
