#include "fts/storage/snapshot.h"

#include <list>
#include <unordered_map>

#include "base/parallel.h"
#include "fts/analyzer/fts_error.h"
#include "fts/storage/roaring.h"
#include "fts/storage/snapshot_v2.h"
#include "fts/storage/snapshot_writer.h"

namespace corvane {
namespace {

void fill_by_document(Postings& postings, size_t document_count) {
  // At least one in so many documents has a frequent term.
  constexpr size_t kFrequent = 32;
  if (postings.documents.size() <= document_count / kFrequent) return;
  postings.by_document.resize(document_count);
  std::ranges::fill(postings.by_document, 0);
  for (size_t i = 0; i < postings.documents.size(); ++i) {
    const float count = postings.frequencies.empty() ? 1 : postings.frequencies[i];
    if (count == 0 || count > UINT8_MAX) {
      postings.by_document = {};
      return;
    }
    postings.by_document[postings.documents[i]] = static_cast<uint8_t>(count);
  }
}

}  // namespace

Postings merged_postings(std::vector<Postings> terms) {
  if (terms.empty()) return {};
  if (terms.size() == 1) return std::move(terms[0]);
  struct Holder {
    uint32_t document;
    float frequency;
  };
  std::vector<Holder> holders;
  bool with_frequencies = false;
  for (const Postings& term : terms) {
    with_frequencies |= !term.frequencies.empty();
    for (size_t i = 0; i < term.documents.size(); ++i) {
      holders.push_back({term.documents[i], term.frequencies.empty() ? 0 : term.frequencies[i]});
    }
  }
  // The first is the word itself as a rule, and has most of them.
  const auto others = holders.begin() + static_cast<ptrdiff_t>(terms[0].documents.size());
  std::ranges::sort(others, holders.end(), {}, &Holder::document);
  std::ranges::inplace_merge(holders, others, {}, &Holder::document);
  Postings merged = {.term_id = terms[0].term_id};
  for (const Holder& holder : holders) {
    if (!merged.documents.empty() && merged.documents.back() == holder.document) {
      merged.frequencies.back() += holder.frequency;
    } else {
      merged.documents.push_back(holder.document);
      merged.frequencies.push_back(holder.frequency);
    }
  }
  if (!with_frequencies) merged.frequencies = {};
  return merged;
}

// Keeps the words that were asked for last.
class FtsSnapshot::PostingCache {
 public:
  explicit PostingCache(uint64_t capacity) : capacity_(capacity) {}

  PostingsPtr find(const std::string& word) {
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find(word);
    if (found == entries_.end()) return nullptr;
    by_use_.splice(by_use_.end(), by_use_, found->second);
    return found->second->postings;
  }

  void keep(const std::string& word, PostingsPtr postings) {
    const std::lock_guard lock(mutex_);
    if (const auto old = entries_.find(word); old != entries_.end()) {
      by_use_.erase(old->second);
      entries_.erase(old);
    }
    entries_[word] = by_use_.insert(by_use_.end(), {word, std::move(postings)});
    if (entries_.size() <= capacity_) return;
    entries_.erase(by_use_.front().word);
    by_use_.pop_front();
  }

 private:
  struct Entry {
    std::string word;
    PostingsPtr postings;
  };

  const uint64_t capacity_;
  std::mutex mutex_;
  std::list<Entry> by_use_;  // the least recent first
  std::unordered_map<std::string, std::list<Entry>::iterator> entries_;
};

FtsSnapshot::FtsSnapshot(BufferPtr file, uint64_t cache_size)
    : file_(std::move(file)), cache_(std::make_unique<PostingCache>(cache_size)) {}

FtsSnapshot::~FtsSnapshot() = default;

Result<FtsSnapshotPtr> FtsSnapshot::open(BufferPtr buffer, const FtsSnapshotOptions& options) {
  const Bytes file(buffer->data(), buffer->size());
  if (file.size() < 16) return damaged_index("truncated CorvFTS snapshot");
  if (!as_text(file).starts_with(kSnapshotMagic)) return damaged_index("unsupported index format");
  const auto version = load<uint32_t>(file.data() + 8);
  if (version == 2) return open(TRY(convert_snapshot_v2(file)), {.lazy_load = true, .cache_size = options.cache_size});
  if (version != kSnapshotVersion) return damaged_index("index version ", version, " is not supported");
  if (file.size() < sizeof(SnapshotHeader) + sizeof(uint32_t)) {
    return damaged_index("truncated CorvFTS v3 snapshot");
  }
  const auto header = load<SnapshotHeader>(file.data());
  if (header.analyzer_version != kAnalyzerVersion) {
    return damaged_index("analyzer version ", header.analyzer_version, " is not supported");
  }
  const uint64_t bounds[] = {sizeof header,          header.directory_start, header.texts_start, header.postings_start,
                             header.documents_start, header.tokens_start,    header.tokens_end};
  uint64_t directory_bytes;
  if (!std::ranges::is_sorted(bounds) || header.directory_start != sizeof header ||
      __builtin_mul_overflow(header.terms, MappedTermDirectory::kEntryBytes, &directory_bytes) ||
      directory_bytes > header.texts_start - header.directory_start ||
      header.tokens_end != file.size() - sizeof(uint32_t)) {
    return damaged_index("invalid CorvFTS v3 section directory");
  }
  if (!options.lazy_load && crc32(file.first(header.tokens_end)) != load<uint32_t>(file.data() + header.tokens_end)) {
    return damaged_index("snapshot checksum mismatch");
  }

  const std::shared_ptr<FtsSnapshot> snapshot(new FtsSnapshot(std::move(buffer), options.cache_size));
  snapshot->terms_ = TRY(MappedTermDirectory::open(file, header.directory_start, header.terms));
  snapshot->documents_ =
      TRY(TokenStore::open(file.subspan(header.tokens_start, header.tokens_end - header.tokens_start)));
  return snapshot;
}

Result<PostingsPtr> FtsSnapshot::postings(std::string_view word, bool with_frequencies) const {
  const std::string key(word);
  const PostingsPtr known = cache_->find(key);
  if (known && (!with_frequencies || known->frequencies.size() == known->documents.size())) return known;

  std::vector<Postings> terms;
  if (const std::optional<size_t> own = terms_.lookup(word)) {
    terms.push_back(TRY(term_postings(*own, with_frequencies)));
  }
  for (const size_t index : terms_.terms_around(word)) terms.push_back(TRY(term_postings(index, with_frequencies)));
  if (terms.empty()) return std::make_shared<Postings>();
  const auto postings = std::make_shared<Postings>(merged_postings(std::move(terms)));
  fill_by_document(*postings, documents_.size());
  cache_->keep(key, postings);
  return postings;
}

Result<Postings> FtsSnapshot::term_postings(size_t index, bool with_frequencies) const {
  const MappedTermDirectory::Entry entry = TRY(terms_.entry(index));
  const DocumentIds ids = TRY(terms_.read_postings(entry, documents_.size()));
  Postings postings = {.term_id = entry.term_id};
  postings.documents.resize(ids.size());
  size_t count = 0;
  size_t from = 0;
  for (const uint64_t id : ids) {
    // Ids lie close together as a rule.
    const size_t position = from < documents_.size() && documents_.id(from) == id ? from : documents_.lower_bound(id);
    if (position == documents_.size() || documents_.id(position) != id) continue;  // in damaged files only
    postings.documents[count++] = position;
    from = position + 1;
  }
  postings.documents.resize(count);
  if (!with_frequencies) return postings;
  postings.frequencies.resize(count);
  constexpr size_t kGrain = crossover(1 << 13);
  TRY(parallel_ranges(count, kGrain, [&](size_t begin, size_t end) -> Status {
    for (size_t i = begin; i < end; ++i) {
      const uint32_t found = documents_.tokens(postings.documents[i]).count(postings.term_id);
      postings.frequencies[i] = static_cast<float>(found);
    }
    return {};
  }));
  return postings;
}

}  // namespace corvane
