// The sorted terms of a snapshot file, searched in place. `snapshot.h` draws the file.
#pragma once

#include "base/bytes.h"
#include "fts/analyzer/tokenizer.h"

namespace corvane {

// Terms are known by their position in the directory. Immutable; any number of threads may ask it.
class MappedTermDirectory {
 public:
  static constexpr size_t kEntryBytes = 40;
  enum PostingKind : uint32_t { kBitmap = 0, kSingleDocument = 1 };

  struct Entry {
    std::string_view term;
    uint32_t term_id;
    PostingKind kind;
    uint64_t document;  // kSingleDocument
    Bytes bitmap;       // kBitmap
  };

  MappedTermDirectory() = default;
  // Checks every entry: that it lies within the file, and that the terms are UTF-8 and ascend.
  static Result<MappedTermDirectory> open(Bytes file, uint64_t start, uint64_t term_count);

  size_t size() const { return term_count_; }
  Result<Entry> entry(size_t index) const;
  // `term` and `term_id` read entries that `open` has checked.
  std::string_view term(size_t index) const;
  uint32_t term_id(size_t index) const { return load<uint32_t>(entries_ + index * kEntryBytes + 12); }
  // The first entry whose term is not below `term`.
  size_t lower_bound(std::string_view term) const;
  std::optional<size_t> lookup(std::string_view term) const;
  // The terms that have `word` within them, as "l'option" has "option"; one that has it twice comes twice.
  std::vector<size_t> terms_around(std::string_view word) const;
  // The documents of a term, ascending; fails for more than `most`.
  static Result<DocumentIds> read_postings(const Entry& entry, uint64_t most);

 private:
  MappedTermDirectory(Bytes file, uint64_t start, size_t term_count)
      : file_(file), entries_(file.data() + start), term_count_(term_count) {}

  Bytes file_;
  const uint8_t* entries_ = nullptr;
  size_t term_count_ = 0;
  std::vector<uint64_t> inner_words_;  // half a hash of each inner word, then the position of its term; ascending
};

}  // namespace corvane
