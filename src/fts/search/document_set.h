// What a text search returns: sets of documents, and scores beside them. A document is known by its row's `_id`.
#pragma once

#include "fts/analyzer/tokenizer.h"

namespace corvane {

// Immutable, so that any number of threads may ask it.
class DocumentSet {
 public:
  DocumentSet() = default;
  // `ids` ascend, each once.
  explicit DocumentSet(DocumentIds ids);

  size_t size() const { return ids_.size(); }
  bool empty() const { return ids_.empty(); }
  // Ascending.
  const DocumentIds& ids() const { return ids_; }

  // One bit test where the ids lie close together, else a binary search.
  bool contains(uint64_t id) const {
    if (bits_.empty()) return contains_sparse(id);
    const uint64_t bit = id - ids_.front();
    return bit < 64 * bits_.size() && (bits_[bit / 64] >> bit % 64 & 1);
  }
  // Whether it has an id from `least` to `greatest`, both included.
  bool meets(uint64_t least, uint64_t greatest) const;

 private:
  bool contains_sparse(uint64_t id) const;

  DocumentIds ids_;
  Vector<uint64_t> bits_;  // from the first id on; empty for a set whose ids lie far apart
};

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
