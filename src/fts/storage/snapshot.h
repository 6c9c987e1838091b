// The snapshot file of a text index, `<table>.cfts`, format 3. It is read in place.
//
//    0   "CORVFTS1"
//    8   u32 3, the format
//   12   u32 2, the version of the analyzer's rules
//   16   u64 number of terms
//   24   u64 start of the term directory, always 72
//   32   u64 start of the term texts
//   40   u64 start of the postings
//   48   u64 start of the documents
//   56   u64 start of the tokens
//   64   u64 end of the tokens
//   72   term directory, ascending by the bytes of the term; 40 bytes each:
//          u64 offset, u32 length of the term | u32 term id | u64 offset, u64 length of its postings | u32 0 | u32 0
//        or, for a term that one document has:
//          u64 offset, u32 length of the term | u32 term id | u64 document, u64 0                     | u32 1 | u32 0
//        term texts, without anything between them
//        postings: a bitmap of document ids for each term (`roaring.h`)
//        documents: u64 length | a bitmap of all document ids
//        tokens: u64 documents | each, by ascending id: u64 id | u32 count | that many u32 term ids, 0 between two
//        fields u32 CRC-32 of all before it
//
// N-grams of CJK text stand in the postings only. Format 2 holds the same in a stream, and is converted when opened.
#pragma once

#include "base/memory.h"
#include "fts/storage/term_directory.h"
#include "fts/storage/token_store.h"

namespace corvane {

struct FtsSnapshotOptions {
  bool lazy_load = false;        // skips the checksum. Damage may then give wrong answers or errors, never a crash
  uint64_t cache_size = 10'000;  // how many terms keep their documents decoded
};

// The documents of one layer that hold a term, by ascending number: in a snapshot their position in the token store.
struct Postings {
  uint32_t term_id = 0;  // 0 when the layer lacks the term
  RawVector<uint32_t> documents;
  // How often each has it; 0 for an n-gram. Left out until somebody ranks by this term.
  RawVector<float> frequencies;
  // For a frequent term the frequency in every document of the layer, or any number but 0 before somebody ranks by it.
  // Else empty. Looking a document up here takes 1 ns, stepping through two long lists 5.
  RawVector<uint8_t> by_document;
};
using PostingsPtr = std::shared_ptr<const Postings>;

// The documents that have any of `terms`, as if these were one. Without `by_document`.
Postings merged_postings(std::vector<Postings> terms);

// Immutable but for its cache; any number of threads may search it.
class FtsSnapshot {
 public:
  // `file` holds the whole file: a map, which must never be shortened, or a buffer. Damage is `InvalidData`.
  static Result<std::shared_ptr<const FtsSnapshot>> open(BufferPtr file, const FtsSnapshotOptions& options = {});
  ~FtsSnapshot();

  const BufferPtr& file() const { return file_; }
  const MappedTermDirectory& terms() const { return terms_; }
  const TokenStore& documents() const { return documents_; }

  // The postings of `word`, also where it stands within a term such as "l'option"; decoded or from the cache.
  Result<PostingsPtr> postings(std::string_view word, bool with_frequencies) const;
  // Those of the term at `index` alone, without `by_document`.
  Result<Postings> term_postings(size_t index, bool with_frequencies) const;

 private:
  class PostingCache;

  FtsSnapshot(BufferPtr file, uint64_t cache_size);

  BufferPtr file_;
  MappedTermDirectory terms_;
  TokenStore documents_;
  std::unique_ptr<PostingCache> cache_;
};

using FtsSnapshotPtr = std::shared_ptr<const FtsSnapshot>;

}  // namespace corvane
