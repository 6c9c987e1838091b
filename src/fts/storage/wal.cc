#include "fts/storage/wal.h"

#include "fts/analyzer/fts_error.h"
#include "fts/analyzer/tokenizer.h"

namespace corvane {
namespace {

constexpr size_t kLongestPayload = 64 << 20;
constexpr size_t kRecordHead = 8;
enum Operation : uint32_t { kUpsert = 0, kDelete = 1 };

}  // namespace

Status FtsWalWriter::upsert(uint64_t id, const AnalyzedDocument& document) {
  uint64_t size = 28 + 8 * document.terms.size() + 4 * document.tokens.size();
  for (const std::string& term : document.terms) size += term.size();
  if (size > UINT32_MAX) return unusable_text("document ", id, " is too long");

  const size_t begin = bytes_.size();
  bytes_.zeros(kRecordHead);
  bytes_.write<uint32_t>(kUpsert);
  bytes_.write<uint64_t>(id);
  bytes_.write<uint64_t>(document.terms.size());
  for (const std::string& term : document.terms) {
    bytes_.write<uint64_t>(term.size());
    bytes_.bytes(term);
  }
  bytes_.write<uint64_t>(document.tokens.size());
  bytes_.bytes({reinterpret_cast<const uint8_t*>(document.tokens.data()), 4 * document.tokens.size()});
  finish_record(begin);
  return {};
}

void FtsWalWriter::remove(uint64_t id) {
  const size_t begin = bytes_.size();
  bytes_.zeros(kRecordHead);
  bytes_.write<uint32_t>(kDelete);
  bytes_.write<uint64_t>(id);
  finish_record(begin);
}

void FtsWalWriter::finish_record(size_t begin) {
  const Bytes payload = bytes_.view().subspan(begin + kRecordHead);
  bytes_.patch<uint32_t>(begin, static_cast<uint32_t>(payload.size()));
  bytes_.patch<uint32_t>(begin + 4, crc32(payload));
  ++records_;
}

size_t intact_length(Bytes log) {
  size_t length = 0;
  while (length + kRecordHead <= log.size()) {
    const size_t size = load<uint32_t>(log.data() + length);
    const size_t end = length + kRecordHead + size;
    const bool is_whole = size <= kLongestPayload && end <= log.size();
    if (!is_whole || !read_fts_wal(log.subspan(length, end - length), [](const FtsWalRecord&) { return Status(); }))
      break;
    length = end;
  }
  return length;
}

Status read_fts_wal(Bytes log, FunctionRef<Status(const FtsWalRecord&)> apply) {
  constexpr std::string_view kDamaged = "CorvFTS index error: damaged log record";
  std::vector<std::string_view> terms;
  for (ByteReader reader(log); !reader.at_end();) {
    const auto size = TRY(reader.read<uint32_t>(kDamaged));
    const auto checksum = TRY(reader.read<uint32_t>(kDamaged));
    const Bytes payload = TRY(reader.bytes(size, kDamaged));
    if (crc32(payload) != checksum) return invalid_data(kDamaged);

    ByteReader fields(payload);
    const auto operation = TRY(fields.read<uint32_t>(kDamaged));
    const auto id = TRY(fields.read<uint64_t>(kDamaged));
    if (operation == kDelete) {
      TRY(apply({.id = id, .removed = true, .tokens = TokenSpan(nullptr, 0)}));
      continue;
    }
    if (operation != kUpsert) return invalid_data(kDamaged);
    terms.clear();
    const auto term_count = TRY(fields.read<uint64_t>(kDamaged));
    for (uint64_t i = 0; i < term_count; ++i) {
      terms.push_back(TRY(fields.text<uint64_t>(kDamaged)));
      if (terms.back().size() > kLongestTerm || !is_valid_utf8(terms.back())) return invalid_data(kDamaged);
    }
    const auto token_count = TRY(fields.read<uint64_t>(kDamaged));
    const Bytes tokens = TRY(fields.items(token_count, 4, kDamaged));
    TRY(apply({.id = id, .removed = false, .terms = terms, .tokens = TokenSpan(tokens.data(), token_count)}));
  }
  return {};
}

}  // namespace corvane
