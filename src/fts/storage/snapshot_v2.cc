#include "fts/storage/snapshot_v2.h"

#include "fts/analyzer/fts_error.h"
#include "fts/analyzer/tokenizer.h"
#include "fts/storage/roaring.h"
#include "fts/storage/snapshot_writer.h"

namespace corvane {
namespace {

struct Term {
  std::string_view text;
  uint32_t id;
  Bytes bitmap;
};

struct Document {
  uint64_t id;
  Bytes record;
};

}  // namespace

Result<BufferPtr> convert_snapshot_v2(Bytes file) {
  constexpr size_t kHeaderBytes = 16;
  constexpr std::string_view kTruncated = "CorvFTS index error: truncated CorvFTS snapshot";
  if (file.size() <= 35) return invalid_data(kTruncated);
  const Bytes content = file.first(file.size() - sizeof(uint32_t));
  if (const auto analyzer = load<uint32_t>(file.data() + 12); analyzer != kAnalyzerVersion) {
    return damaged_index("index/analyzer version 2/", analyzer, " is not supported");
  }
  if (crc32(content) != load<uint32_t>(file.data() + content.size())) {
    return damaged_index("snapshot checksum mismatch");
  }

  ByteReader reader(content.subspan(kHeaderBytes));
  const auto term_count = TRY(reader.read<uint64_t>(kTruncated));
  std::vector<Term> terms;
  for (uint64_t i = 0; i < term_count; ++i) {
    Term term;
    term.text = TRY(reader.text<uint32_t>("CorvFTS index error: term exceeds snapshot bounds"));
    term.id = TRY(reader.read<uint32_t>(kTruncated));
    const auto size = TRY(reader.read<uint64_t>(kTruncated));
    term.bitmap = TRY(reader.bytes(size, "CorvFTS index error: posting bitmap exceeds snapshot bounds"));
    if (term.text.size() > kLongestTerm) return damaged_index("term exceeds snapshot bounds");
    if (!is_valid_utf8(term.text)) return damaged_index("invalid term UTF-8");
    terms.push_back(term);
  }
  const auto size = TRY(reader.read<uint64_t>(kTruncated));
  TRY(reader.bytes(size, "CorvFTS index error: document bitmap exceeds snapshot bounds"));

  const auto document_count = TRY(reader.read<uint64_t>(kTruncated));
  std::vector<Document> documents;
  for (uint64_t i = 0; i < document_count; ++i) {
    const Bytes rest = reader.rest();
    const auto id = TRY(reader.read<uint64_t>(kTruncated));
    const auto tokens = TRY(reader.read<uint32_t>(kTruncated));
    TRY(reader.items(tokens, 4, "CorvFTS index error: document tokens exceed snapshot bounds"));
    documents.push_back({id, rest.first(rest.size() - reader.remaining())});
  }
  if (!reader.at_end()) return damaged_index("unexpected data at end of snapshot");

  std::ranges::sort(terms, {}, &Term::text);
  std::ranges::sort(documents, {}, &Document::id);
  if (std::ranges::adjacent_find(terms, {}, &Term::text) != terms.end() ||
      std::ranges::adjacent_find(documents, {}, &Document::id) != documents.end()) {
    return damaged_index("a term or a document comes twice");
  }
  TermRange range;
  for (const Term& term : terms) {
    const Result<DocumentIds> ids = read_bitmap(term.bitmap, documents.size());
    if (!ids) return damaged_index("invalid posting bitmap: ", ids.error().message);
    range.add(term.text, term.id, *ids);
  }
  DocumentIds ids;
  uint64_t token_bytes = 0;
  for (const Document& document : documents) {
    ids.push_back(document.id);
    token_bytes += document.record.size();
  }
  const auto fill = [&](size_t, ByteWriter& out) -> Status {
    for (const Document& document : documents) out.bytes(document.record);
    return {};
  };
  return write_to_buffer([&](ByteSink sink) {
    return write_snapshot({&range, 1}, ids, {.bytes = token_bytes, .parts = 1, .fill = fill}, sink);
  });
}

}  // namespace corvane
