// One layer of an index as a search reads it: a snapshot file, or changes in memory, which stay locked meanwhile.
#pragma once

#include "base/functional.h"
#include "fts/storage/shared_bitmap.h"
#include "fts/storage/snapshot.h"

namespace corvane {

// A layer numbers its documents in its own way. Searches see all of them, and drop those that a later layer or record
// replaces (`hidden`) from their results.
class LayerReader {
 public:
  virtual ~LayerReader() = default;

  // Where `word` stands, also within a term such as "l'option"; without documents for an unknown one. Changes in memory
  // always give frequencies.
  virtual Result<PostingsPtr> postings(std::string_view word, bool with_frequencies) const = 0;
  // The terms that `postings` counts, `word` itself first.
  virtual std::vector<uint32_t> term_ids(std::string_view word) const = 0;
  // Those of a term alone.
  virtual Result<Postings> term_postings(std::string_view term) const = 0;
  virtual uint64_t id(uint32_t document) const = 0;
  // The ids of all `documents`, one for each of `out`.
  virtual void copy_ids(std::span<const uint32_t> documents, uint64_t* out) const = 0;
  virtual TokenSpan tokens(uint32_t document) const = 0;
  // Fetches what `tokens` will read, so that several documents wait for memory at once.
  virtual void prefetch_tokens(uint32_t) const {}
  // How many tokens each document has, without those between fields.
  virtual const uint32_t* lengths() const = 0;
  virtual void for_each_term(FunctionRef<void(std::string_view)> visit) const = 0;

  // The ids of a snapshot ascend, and several threads may search it, since nobody holds a lock.
  virtual bool is_snapshot() const = 0;
};

class SnapshotReader : public LayerReader {
 public:
  explicit SnapshotReader(const FtsSnapshot& snapshot) : snapshot_(snapshot) {}

  Result<PostingsPtr> postings(std::string_view word, bool with_frequencies) const override {
    return snapshot_.postings(word, with_frequencies);
  }
  std::vector<uint32_t> term_ids(std::string_view word) const override {
    const MappedTermDirectory& terms = snapshot_.terms();
    std::vector<uint32_t> ids;
    if (const std::optional<size_t> own = terms.lookup(word)) ids.push_back(terms.term_id(*own));
    for (const size_t index : terms.terms_around(word)) ids.push_back(terms.term_id(index));
    return ids;
  }
  Result<Postings> term_postings(std::string_view term) const override {
    const std::optional<size_t> index = snapshot_.terms().lookup(term);
    return index ? snapshot_.term_postings(*index, false) : Postings();
  }
  uint64_t id(uint32_t document) const override { return snapshot_.documents().id(document); }
  void copy_ids(std::span<const uint32_t> documents, uint64_t* out) const override {
    const TokenStore& stored = snapshot_.documents();
    std::ranges::transform(documents, out, [&](uint32_t document) { return stored.id(document); });
  }
  TokenSpan tokens(uint32_t document) const override { return snapshot_.documents().tokens(document); }
  void prefetch_tokens(uint32_t document) const override { snapshot_.documents().prefetch_tokens(document); }
  const uint32_t* lengths() const override { return snapshot_.documents().lengths().data(); }
  void for_each_term(FunctionRef<void(std::string_view)> visit) const override {
    for (size_t i = 0; i < snapshot_.terms().size(); ++i) visit(snapshot_.terms().term(i));
  }
  bool is_snapshot() const override { return true; }

 private:
  const FtsSnapshot& snapshot_;
};

}  // namespace corvane
