// What a text search returns: documents and their scores. A document is known by its row's `_id`.
#pragma once

#include "fts/analyzer/tokenizer.h"

namespace corvane {

struct SearchHit {
  uint64_t id;
  float score;
  bool operator==(const SearchHit&) const = default;
};

// Scores of documents, in two arrays side by side.
struct DocumentScores {
  DocumentIds ids;  // ascending, each once
  Vector<float> scores;

  // The score of each of `wanted`, 0 where there is none. Fastest for ids that ascend.
  void look_up(std::span<const uint64_t> wanted, float* out) const;
};

}  // namespace corvane
