#include "fts/storage/snapshot_writer.h"

#include <arrow/buffer_builder.h>

#include "base/parallel.h"
#include "fts/storage/roaring.h"

namespace corvane {
namespace {

constexpr size_t kTermOffset = 0;
constexpr size_t kPostingOffset = 16;
constexpr size_t kPostingKind = 32;

}  // namespace

void TermRange::add_entry(std::string_view term, uint32_t term_id, uint64_t place, uint64_t size,
                          MappedTermDirectory::PostingKind kind) {
  entries_.write<uint64_t>(texts_.size());
  entries_.write<uint32_t>(static_cast<uint32_t>(term.size()));
  entries_.write<uint32_t>(term_id);
  entries_.write<uint64_t>(place);
  entries_.write<uint64_t>(size);
  entries_.write<uint32_t>(kind);
  entries_.write<uint32_t>(0);
  texts_.bytes(term);
}

void TermRange::add(std::string_view term, uint32_t term_id, std::span<const uint64_t> documents) {
  if (documents.empty()) return;
  if (documents.size() == 1) {
    return add_entry(term, term_id, documents[0], 0, MappedTermDirectory::kSingleDocument);
  }
  const size_t start = postings_.size();
  append_bitmap(postings_, documents);
  add_entry(term, term_id, start, postings_.size() - start, MappedTermDirectory::kBitmap);
}

void TermRange::add(const MappedTermDirectory::Entry& entry) {
  const bool is_bitmap = entry.kind == MappedTermDirectory::kBitmap;
  add_entry(entry.term, entry.term_id, is_bitmap ? postings_.size() : entry.document, entry.bitmap.size(), entry.kind);
  postings_.bytes(entry.bitmap);
}

Status write_snapshot(std::span<TermRange> terms, std::span<const uint64_t> documents, TokenRecords tokens,
                      ByteSink sink) {
  uint32_t checksum = 0;
  const auto put = [&](Bytes bytes) {
    checksum = crc32(bytes, checksum);
    return sink(bytes);
  };

  ByteWriter document_section;
  document_section.write<uint64_t>(0);
  append_bitmap(document_section, documents);
  document_section.patch<uint64_t>(0, document_section.size() - sizeof(uint64_t));

  SnapshotHeader header = {.version = kSnapshotVersion, .analyzer_version = kAnalyzerVersion};
  kSnapshotMagic.copy(header.magic, sizeof header.magic);
  uint64_t text_bytes = 0, posting_bytes = 0;
  for (const TermRange& range : terms) {
    header.terms += range.entries_.size() / MappedTermDirectory::kEntryBytes;
    text_bytes += range.texts_.size();
    posting_bytes += range.postings_.size();
  }
  header.directory_start = sizeof header;
  header.texts_start = header.directory_start + header.terms * MappedTermDirectory::kEntryBytes;
  header.postings_start = header.texts_start + text_bytes;
  header.documents_start = header.postings_start + posting_bytes;
  header.tokens_start = header.documents_start + document_section.size();
  header.tokens_end = header.tokens_start + sizeof(uint64_t) + tokens.bytes;

  uint64_t text = header.texts_start, posting = header.postings_start;
  for (TermRange& range : terms) {
    for (size_t at = 0; at < range.entries_.size(); at += MappedTermDirectory::kEntryBytes) {
      const uint8_t* const entry = range.entries_.view().data() + at;
      range.entries_.patch<uint64_t>(at + kTermOffset, load<uint64_t>(entry + kTermOffset) + text);
      if (load<uint32_t>(entry + kPostingKind) != MappedTermDirectory::kBitmap) continue;
      range.entries_.patch<uint64_t>(at + kPostingOffset, load<uint64_t>(entry + kPostingOffset) + posting);
    }
    text += range.texts_.size();
    posting += range.postings_.size();
  }

  TRY(put({reinterpret_cast<const uint8_t*>(&header), sizeof header}));
  for (const TermRange& range : terms) TRY(put(range.entries_.view()));
  for (const TermRange& range : terms) TRY(put(range.texts_.view()));
  for (const TermRange& range : terms) TRY(put(range.postings_.view()));
  TRY(put(document_section.view()));
  const uint64_t count = documents.size();
  TRY(put({reinterpret_cast<const uint8_t*>(&count), sizeof count}));

  // One thread writes a group of parts while the others fill the next.
  const size_t group = 2 * thread_count();
  std::vector<ByteWriter> ready, next;
  for (size_t first = 0; first < tokens.parts || !ready.empty(); first += group) {
    next = std::vector<ByteWriter>(first < tokens.parts ? std::min(group, tokens.parts - first) : 0);
    TRY(parallel_for(next.size() + 1, [&](size_t task) -> Status {
      if (task > 0) return tokens.fill(first + task - 1, next[task - 1]);
      for (const ByteWriter& part : ready) TRY(put(part.view()));
      return {};
    }));
    ready = std::move(next);
  }
  return sink({reinterpret_cast<const uint8_t*>(&checksum), sizeof checksum});
}

Result<BufferPtr> write_to_buffer(FunctionRef<Status(ByteSink)> write) {
  arrow::BufferBuilder buffer;
  TRY(write([&](Bytes bytes) -> Status {
    if (bytes.empty()) return {};  // `Append` would copy from null
    if (buffer.length() == 0) {    // the header, which tells the size of the file
      TRY(buffer.Reserve(static_cast<int64_t>(load<SnapshotHeader>(bytes.data()).tokens_end + sizeof(uint32_t))));
    }
    return to_result(buffer.Append(bytes.data(), static_cast<int64_t>(bytes.size())));
  }));
  return BufferPtr(TRY(buffer.Finish()));
}

}  // namespace corvane
