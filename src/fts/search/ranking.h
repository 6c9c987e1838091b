// BM25 scores, in single precision: k1 = 1.2, b = 0.75.
#pragma once

#include "fts/search/index_version.h"

namespace corvane {

// The statistics of the terms of one query over all layers of an index.
class Ranking {
 public:
  static Result<Ranking> of(const FtsIndex::Version& index, std::span<const std::string> terms);

  // The scores of `documents` from the `begin`th on, one for each of `scores`. They ascend; `lengths` are the layer's.
  void score(size_t layer, const uint32_t* lengths, std::span<const uint32_t> documents, size_t begin,
             std::span<float> scores) const;

 private:
  struct Term {
    float idf = 0;
    std::vector<PostingsPtr> postings;  // one for each layer
  };

  std::vector<Term> terms_;  // by ascending term id, the order in which a score is summed
  float average_length_ = 1;
};

}  // namespace corvane
