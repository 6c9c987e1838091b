// Words of an index that are like a given one.
#pragma once

#include "fts/search/index_version.h"

namespace corvane {

struct SimilarWord {
  std::string text;
  uint64_t distance;  // insertions, deletions and replacements of characters
  double similarity;  // 1 for the same word, 0 for one without a common character
};

// The words at most `max_distance` from `word`: the nearest first, then the most similar, then in text order.
Result<std::vector<SimilarWord>> similar_words(const FtsIndex::Version& index, std::string_view word,
                                               uint64_t max_distance);

}  // namespace corvane
