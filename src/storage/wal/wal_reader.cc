#include "storage/delta/stored_value.h"
#include "storage/table_paths.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

using IsStored = FunctionRef<Result<bool>(RowId, uint32_t)>;

// Why a log ends where it does is of interest to nobody.
constexpr std::string_view kBroken = "log record is not whole";
constexpr size_t kFrameBytes = 13;

template <class T>
Result<T> read(ByteReader& reader) {
  return reader.read<T>(kBroken);
}

template <class Length>
Result<std::string> read_content(ByteReader& reader, bool is_text) {
  const std::string_view content = TRY(reader.text<Length>(kBroken));
  if (is_text && !is_valid_utf8(content)) return invalid_data(kBroken);
  return std::string(content);
}

Result<Value> read_field(ByteReader& reader) {
  switch (static_cast<FieldTag>(TRY(read<uint8_t>(reader)))) {
    case FieldTag::Null:
      return Value();
    case FieldTag::Bool:
      return Value::boolean(TRY(read<uint8_t>(reader)));
    case FieldTag::Int:
      return Value::int64(TRY(read<int64_t>(reader)));
    case FieldTag::Float:
      return Value::float64(TRY(read<double>(reader)));
    case FieldTag::String:
      return Value::string(TRY(read_content<uint32_t>(reader, true)));
    case FieldTag::Bytes:
      return Value::binary(TRY(read_content<uint32_t>(reader, false)));
    case FieldTag::Blob:
      return Value(ValueKind::Blob, TRY(read_content<uint32_t>(reader, false)));
  }
  return invalid_data(kBroken);
}

Result<Value> read_changed_cell(ByteReader& reader) {
  ByteReader content(as_bytes(TRY(reader.text<uint32_t>(kBroken))));
  Value value = TRY(decode_stored_value(content, ValueForm::Log));
  if (!content.at_end()) return invalid_data(kBroken);
  return value;
}

Result<LoggedRow> read_row(ByteReader& reader, Result<Value> (*read_cell)(ByteReader&)) {
  LoggedRow row;
  for (uint32_t left = TRY(read<uint32_t>(reader)); left > 0; --left) {
    std::string name = TRY(read_content<uint16_t>(reader, true));
    row.emplace_back(std::move(name), TRY(read_cell(reader)));
  }
  return row;
}

// Bytes behind what the type asks for are ignored.
Result<RowChangeRecord> read_body(RecordType type, ByteReader body, bool with_rows) {
  using enum RecordType;
  if (type < Insert || type > Update) return invalid_data(kBroken);
  RowChangeRecord record{type};
  const bool is_boundary = type == TxnBegin || type == TxnCommit || type == TxnAbort;
  if (!is_boundary) record.row_id = TRY(read<uint64_t>(body));
  if (type >= TxnBegin) record.transaction = TRY(read<uint64_t>(body));

  uint32_t rows = type == Insert || type == TxnInsert || type == Update;
  if (type == BatchInsert) rows = TRY(read<uint32_t>(body));
  if (record.row_id > UINT64_MAX - rows) return invalid_data(kBroken);
  for (; with_rows && rows > 0; --rows) {
    record.rows.push_back(TRY(read_row(body, type == Update ? read_changed_cell : read_field)));
  }
  return record;
}

// Nothing when the next record is not whole.
Result<std::optional<RowChangeRecord>> read_record(ByteReader& log, bool has_checksum, IsStored is_stored) {
  const Bytes rest = log.rest();
  if (rest.size() < kFrameBytes) return std::nullopt;
  const size_t length = kFrameBytes + load<uint32_t>(&rest[kFrameBytes - 4]);
  if (!log.bytes(length + (has_checksum ? 4 : 0), kBroken)) return std::nullopt;
  if (has_checksum && crc32(rest.first(length)) != load<uint32_t>(&rest[length])) return std::nullopt;

  const auto type = static_cast<RecordType>(rest[0]);
  const Bytes body = rest.first(length).subspan(kFrameBytes);
  const bool is_batch = type == RecordType::BatchInsert && body.size() >= 12;
  const bool with_rows = !is_batch || !TRY(is_stored(load<RowId>(&body[0]), load<uint32_t>(&body[8])));
  Result<RowChangeRecord> record = read_body(type, ByteReader(body), with_rows);
  if (!record) return std::nullopt;
  return std::move(*record);
}

// One that is missing, or not at the end of a record, says that nothing has been applied.
Result<uint64_t> read_checkpoint(const Path& table, const LogContent& log) {
  const std::optional<BufferPtr> file = TRY(read_file(with_suffix(table, suffix::kLogCheckpoint)));
  if (!file || (*file)->size() != sizeof(uint64_t)) return kLogHeaderBytes;
  const uint64_t offset = load<uint64_t>((*file)->data());
  const bool is_boundary = offset == log.size || offset == log.good_size ||
                           std::ranges::binary_search(log.records, offset, {}, &RowChangeRecord::offset);
  return is_boundary ? offset : kLogHeaderBytes;
}

}  // namespace

Result<LogContent> read_log(const Path& table, IsStored is_stored) {
  const Path path = with_suffix(table, suffix::kLog);
  const std::optional<BufferPtr> file = TRY(read_file(path));
  if (!file || (*file)->size() == 0) return LogContent();

  ByteReader reader((*file)->span_as<uint8_t>());
  const Result<Bytes> header = reader.bytes(kLogHeaderBytes, kBroken);
  if (!header || !as_text(*header).starts_with(kLogMagic)) return invalid_data("Invalid WAL header: ", path);
  const bool has_checksums = load<uint32_t>(&(*header)[kLogMagic.size()]) >= 2;

  LogContent log{.size = static_cast<uint64_t>((*file)->size()), .good_size = kLogHeaderBytes};
  while (std::optional<RowChangeRecord> record = TRY(read_record(reader, has_checksums, is_stored))) {
    record->offset = std::exchange(log.good_size, reader.position());
    log.records.push_back(std::move(*record));
  }
  log.checkpoint = log.records.empty() ? kLogHeaderBytes : TRY(read_checkpoint(table, log));
  return log;
}

Result<bool> is_log_applied(const Path& table) {
  const uint64_t size = TRY(stamp_of(with_suffix(table, suffix::kLog))).value_or(FileStamp()).size;
  if (size <= kLogHeaderBytes) return size == 0 || size == kLogHeaderBytes;
  const std::optional<BufferPtr> file = TRY(read_file(with_suffix(table, suffix::kLogCheckpoint)));
  return file && (*file)->size() == sizeof(uint64_t) && load<uint64_t>((*file)->data()) == size;
}

Result<LogContent> read_log(const Path& table) {
  return read_log(table, [](RowId, uint32_t) { return Result<bool>(false); });
}

}  // namespace corvane
