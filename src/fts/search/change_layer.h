// Documents added and removed since a snapshot file was written, searchable in memory.
#pragma once

#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "fts/analyzer/tokenizer.h"
#include "fts/search/layer_reader.h"
#include "fts/storage/wal.h"

namespace corvane {

// A sequence of records that only grows. An index that counts the first `records` of them is not touched by later ones,
// so readers and one writer share a layer. Records are numbered from 0 and stand for the document they bring.
class ChangeLayer {
 public:
  static constexpr uint32_t kNone = UINT32_MAX;

  // What a search or a change may do while it has the layer locked.
  class Reader;
  class Writer;

 private:
  struct Occurrence {
    uint32_t record;
    uint32_t frequency;  // 0 for an n-gram
    uint32_t previous;   // the term's occurrence before this one, or `kNone`
  };

  uint32_t find(uint64_t id, size_t records, const SharedBitmap& hidden) const;

  mutable std::shared_mutex mutex_;
  DocumentBatch documents_;  // one for each record; empty for a removal
  Vector<bool> removed_;
  Vector<uint32_t> lengths_;                       // tokens without those between fields
  Vector<uint32_t> previous_;                      // the record before this one with the same id, or `kNone`
  std::unordered_map<uint64_t, uint32_t> latest_;  // by id
  Vector<Occurrence> occurrences_;
  Vector<uint32_t> last_occurrences_;                            // of each term
  std::unordered_multimap<std::string, uint32_t> terms_around_;  // by each word within them
};

class ChangeLayer::Reader : public LayerReader {
 public:
  Reader(const ChangeLayer& layer, uint32_t records) : lock_(layer.mutex_), layer_(layer), records_(records) {}

  // Those that don't count too.
  size_t size() const { return layer_.documents_.size(); }
  // The last record that names `id` and isn't in `hidden`, or `kNone`.
  uint32_t find(uint64_t id, const SharedBitmap& hidden) const { return layer_.find(id, records_, hidden); }
  bool is_removal(uint32_t record) const { return layer_.removed_[record]; }
  // The documents of all records but removals and those in `hidden`.
  DocumentBatch live_documents(const SharedBitmap& hidden) const;

  Result<PostingsPtr> postings(std::string_view word, bool with_frequencies) const override;
  // A term's number + 1, as in the tokens.
  std::vector<uint32_t> term_ids(std::string_view word) const override;
  Result<Postings> term_postings(std::string_view term) const override;
  uint64_t id(uint32_t record) const override { return layer_.documents_.ids[record]; }
  void copy_ids(std::span<const uint32_t> records, uint64_t* out) const override {
    std::ranges::transform(records, out, [&](uint32_t record) { return id(record); });
  }
  TokenSpan tokens(uint32_t record) const override {
    const std::span<const uint32_t> tokens = layer_.documents_.tokens_of(record);
    return {tokens.data(), tokens.size()};
  }
  const uint32_t* lengths() const override { return layer_.lengths_.data(); }
  void for_each_term(FunctionRef<void(std::string_view)> visit) const override;
  bool is_snapshot() const override { return false; }

 private:
  Postings postings_of(uint32_t term_id) const;

  std::shared_lock<std::shared_mutex> lock_;
  const ChangeLayer& layer_;
  uint32_t records_;
};

class ChangeLayer::Writer {
 public:
  explicit Writer(ChangeLayer& layer) : lock_(layer.mutex_), layer_(layer) {}

  size_t size() const { return layer_.documents_.size(); }
  // The last record that names `id` and isn't in `hidden`, or `kNone`.
  uint32_t find(uint64_t id, const SharedBitmap& hidden) const { return layer_.find(id, size(), hidden); }
  bool is_removal(uint32_t record) const { return layer_.removed_[record]; }
  uint32_t length(uint32_t record) const { return layer_.lengths_[record]; }
  bool has_room_for(const FtsWalRecord& record) const;
  void append(const FtsWalRecord& record);

 private:
  std::unique_lock<std::shared_mutex> lock_;
  ChangeLayer& layer_;
};

}  // namespace corvane
