#include "fts/storage/term_directory.h"

#include "base/parallel.h"
#include "base/unicode.h"
#include "fts/analyzer/analyzer.h"
#include "fts/analyzer/fts_error.h"
#include "fts/analyzer/tokenizer.h"
#include "fts/storage/roaring.h"

namespace corvane {
namespace {

uint64_t half_hash(std::string_view word) { return std::hash<std::string_view>()(word) >> 32 << 32; }

}  // namespace

Result<MappedTermDirectory> MappedTermDirectory::open(Bytes file, uint64_t start, uint64_t term_count) {
  if (start > file.size() || term_count > (file.size() - start) / kEntryBytes) {
    return damaged_index("term directory exceeds snapshot bounds");
  }
  MappedTermDirectory directory(file, start, term_count);
  constexpr size_t kGrain = crossover(1 << 14);
  std::vector<std::vector<uint64_t>> inner_words(term_count / kGrain + 1);
  TRY(parallel_ranges(term_count, kGrain, [&](size_t begin, size_t end) -> Status {
    std::string_view previous = begin == 0 ? std::string_view() : TRY(directory.entry(begin - 1)).term;
    for (size_t i = begin; i < end; ++i) {
      const std::string_view term = TRY(directory.entry(i)).term;
      if (!is_valid_utf8(term)) return damaged_index("invalid term UTF-8: ", repaired_utf8(term));
      if (i > 0 && term <= previous) return damaged_index("mmap term directory is not strictly sorted");
      previous = term;
      for_each_inner_word(term,
                          [&](std::string_view word) { inner_words[begin / kGrain].push_back(half_hash(word) | i); });
    }
    return {};
  }));
  for (const std::vector<uint64_t>& part : inner_words) {
    directory.inner_words_.insert(directory.inner_words_.end(), part.begin(), part.end());
  }
  std::ranges::sort(directory.inner_words_);
  return directory;
}

Result<MappedTermDirectory::Entry> MappedTermDirectory::entry(size_t index) const {
  const uint8_t* const bytes = entries_ + index * kEntryBytes;
  const auto term_offset = load<uint64_t>(bytes);
  const auto term_size = load<uint32_t>(bytes + 8);
  const auto posting_offset = load<uint64_t>(bytes + 16);
  const auto posting_size = load<uint64_t>(bytes + 24);
  const uint64_t end = file_.size() - sizeof(uint32_t);  // of all but the checksum
  const auto fits = [end](uint64_t offset, uint64_t size) { return offset <= end && size <= end - offset; };

  Entry entry = {.term_id = load<uint32_t>(bytes + 12), .kind = PostingKind{load<uint32_t>(bytes + 32)}};
  if (term_size > kLongestTerm || !fits(term_offset, term_size)) {
    return damaged_index("term entry exceeds snapshot bounds");
  }
  entry.term = as_text(file_.subspan(term_offset, term_size));
  if (entry.kind == kBitmap) {
    if (!fits(posting_offset, posting_size)) return damaged_index("posting entry exceeds snapshot bounds");
    entry.bitmap = file_.subspan(posting_offset, posting_size);
  } else if (entry.kind == kSingleDocument) {
    if (posting_size != 0) return damaged_index("single-document posting has a payload");
    entry.document = posting_offset;
  } else {
    return damaged_index("unsupported posting codec ", uint32_t{entry.kind});
  }
  return entry;
}

std::string_view MappedTermDirectory::term(size_t index) const {
  const uint8_t* const bytes = entries_ + index * kEntryBytes;
  return as_text(file_.subspan(load<uint64_t>(bytes), load<uint32_t>(bytes + 8)));
}

size_t MappedTermDirectory::lower_bound(std::string_view wanted) const {
  size_t begin = 0;
  for (size_t end = term_count_; begin < end;) {
    const size_t middle = begin + (end - begin) / 2;
    term(middle) < wanted ? begin = middle + 1 : end = middle;
  }
  return begin;
}

std::optional<size_t> MappedTermDirectory::lookup(std::string_view wanted) const {
  const size_t index = lower_bound(wanted);
  if (index == term_count_ || term(index) != wanted) return {};
  return index;
}

std::vector<size_t> MappedTermDirectory::terms_around(std::string_view wanted) const {
  std::vector<size_t> found;
  const uint64_t hash = half_hash(wanted);
  for (auto at = std::ranges::lower_bound(inner_words_, hash); at != inner_words_.end(); ++at) {
    const auto index = static_cast<uint32_t>(*at);
    if ((*at ^ index) != hash) break;
    bool has_word = false;
    for_each_inner_word(term(index), [&](std::string_view word) { has_word |= word == wanted; });
    if (has_word) found.push_back(index);
  }
  return found;
}

Result<DocumentIds> MappedTermDirectory::read_postings(const Entry& entry, uint64_t most) {
  if (entry.kind == kSingleDocument) return DocumentIds{entry.document};
  Result<DocumentIds> ids = read_bitmap(entry.bitmap, most);
  if (!ids) return damaged_index("invalid mmap posting: ", ids.error().message);
  return ids;
}

}  // namespace corvane
