// The documents of a snapshot file with their tokens, read in place.
#pragma once

#include <bitset>

#include "base/bytes.h"
#include "fts/analyzer/tokenizer.h"

namespace corvane {

// The terms that stand for one word, for many questions.
class TermSet {
 public:
  explicit TermSet(std::vector<uint32_t> ids) : ids_(std::move(ids)) {
    std::ranges::sort(ids_);
    for (const uint32_t id : ids_) may_have_[id % may_have_.size()] = true;
  }
  bool empty() const { return ids_.empty(); }
  bool contains(uint32_t id) const { return may_have_[id % may_have_.size()] && std::ranges::binary_search(ids_, id); }

 private:
  std::bitset<1024> may_have_;  // searching for each token would double the time of a phrase
  std::vector<uint32_t> ids_;
};

// A document's tokens: term ids, and 0 between two fields. The file does not align them.
class TokenSpan {
 public:
  TokenSpan(const void* tokens, size_t size) : bytes_(static_cast<const uint8_t*>(tokens)), size_(size) {}
  size_t size() const { return size_; }
  uint32_t operator[](size_t index) const { return load<uint32_t>(bytes_ + 4 * index); }
  Bytes bytes() const { return {bytes_, 4 * size_}; }

  uint32_t count(uint32_t term_id) const;
  // Whether a term of each set in `phrase`, at least one, stand in it one after the other.
  bool contains(std::span<const TermSet> phrase) const;

 private:
  const uint8_t* bytes_;
  size_t size_;
};

inline uint32_t TokenSpan::count(uint32_t term_id) const {
  uint32_t count = 0;
  for (size_t i = 0; i < size_; ++i) count += (*this)[i] == term_id;
  return count;
}

inline bool TokenSpan::contains(std::span<const TermSet> phrase) const {
  const auto follows = [&](size_t at) {
    for (size_t i = 1; i < phrase.size(); ++i) {
      if (!phrase[i].contains((*this)[at + i])) return false;
    }
    return true;
  };
  for (size_t i = 0; i + phrase.size() <= size_; ++i) {
    if (phrase[0].contains((*this)[i]) && follows(i)) return true;
  }
  return false;
}

// Documents are known by their position, in ascending order of their ids. Immutable, for any number of threads.
class TokenStore {
 public:
  TokenStore() = default;
  // `section` is the file's token section.
  static Result<TokenStore> open(Bytes section);

  size_t size() const { return lengths_.size(); }
  uint64_t total_tokens() const { return total_tokens_; }

  uint64_t id(uint32_t position) const { return ids_.empty() ? first_id_ + position : ids_[position]; }
  // The first position whose id is not below `id`.
  size_t lower_bound(uint64_t id) const;
  std::optional<uint32_t> find(uint64_t id) const;

  TokenSpan tokens(uint32_t position) const {
    const uint8_t* const record = section_.data() + offsets_[position];
    return {record + 12, load<uint32_t>(record + 8)};
  }
  void prefetch_tokens(uint32_t position) const { __builtin_prefetch(section_.data() + offsets_[position]); }
  // How many tokens the document has, without those between fields.
  uint32_t length(uint32_t position) const { return lengths_[position]; }
  const RawVector<uint32_t>& lengths() const { return lengths_; }
  // The records of the positions from `begin` to `end`, as they stand in the file.
  Bytes records(size_t begin, size_t end) const {
    return section_.subspan(offsets_[begin], offsets_[end] - offsets_[begin]);
  }

 private:
  Bytes section_;
  RawVector<uint64_t> offsets_ = RawVector<uint64_t>{8};  // of each record, and of the end
  RawVector<uint64_t> ids_;                               // empty when they have no gaps
  uint64_t first_id_ = 0;
  RawVector<uint32_t> lengths_;
  uint64_t total_tokens_ = 0;
};

}  // namespace corvane
