#pragma once

#include "data/arrays.h"

namespace corvane {

// Sorts numbers of which no two are equal, as the partners of a row are. Unless they are few or lie far apart, it sets a
// bit for each and reads the bits in order, which takes about a tenth of the time of a sort by comparison.
class DistinctSorter {
 public:
  void sort(Selection& numbers);

 private:
  // All clear between two calls. Each bit of `regions_` says whether a word has any.
  Vector<uint64_t> words_, regions_;
};

}  // namespace corvane
