#include "storage/delta/delta_store.h"

#include <map>

#include "base/open_directory.h"
#include "base/parallel.h"
#include "data/array_value.h"
#include "data/bitmap.h"
#include "data/vector_codec.h"
#include "storage/delta/stored_value.h"

namespace corvane {
namespace {

// Of a record, all but the bytes of name and value.
constexpr uint64_t kRecordFrame = 8 + 8 + 4 + 8 + 8;

// Fewer rows than these are dealt with before another thread has woken up.
constexpr uint64_t kWorthThreads = crossover(8192);

Failure damaged(const File& file, std::string_view what) {
  return invalid_data("Corrupt delta store: ", what, " (in ", file.path(), ")");
}

// Want of memory, or a disk that can't be read, says nothing of the bytes in the file.
bool is_about_data(const Error& error) {
  return error.kind == ErrorKind::InvalidData || error.kind == ErrorKind::InvalidInput ||
         error.kind == ErrorKind::UnfitValue;
}

Result<uint64_t> read_number(const File& file, uint64_t offset) {
  uint8_t bytes[8];
  if (TRY(file.read_at(offset, bytes)) < sizeof bytes) return damaged(file, "unexpected end of file");
  return load<uint64_t>(bytes);
}

Status write_number(const File& file, uint64_t offset, uint64_t number) {
  return file.write_at(offset, std::bit_cast<std::array<uint8_t, 8>>(number));
}

// Writing.

Result<Value> stored_cell(ColumnType type, const arrow::Array& values, int64_t row) {
  if (values.IsNull(row)) return Value();
  if (is_vector(type)) {
    const ValueKind kind = type == ColumnType::Float32Vector ? ValueKind::FixedList : ValueKind::Binary;
    return Value(kind, std::string(as_text(vector_payload(values, row))));
  }
  if (type == ColumnType::Blob)
    return Value(ValueKind::Blob, static_cast<const arrow::BinaryArray&>(values).GetString(row));
  return value_at(values, row);
}

Status write_records(const SchemaColumn& column, std::span<const RowId> ids, const arrow::Array& values, uint64_t seq,
                     ByteWriter& out) {
  for (size_t row = 0; row < ids.size(); ++row) {
    out.write<RowId>(ids[row]);
    TRY(out.text<uint64_t>(column.name, "a column name"));
    encode_stored_value(TRY(stored_cell(column.type, values, row)), ValueForm::DeltaStore, out);
    out.write<uint64_t>(seq + row);
    out.write<uint64_t>(0);
  }
  return {};
}

// What the store has to say of one segment.
struct Pending {
  struct Column {
    size_t index;
    ArrayPtr ids;
    ArrayPtr values;
  };
  ArrayPtr deleted_ids;
  std::vector<Column> columns;
  uint64_t cells = 0;
};

Result<Pending> pending_of(const TableSnapshot& table, size_t index) {
  const Segment& segment = table.segment(index);
  Pending pending;
  if (segment.unmarked_rows() > 0) {
    Bitmap unmarked = Bitmap::copy_of(segment.deletion_bits(), 0, segment.rows());
    if (segment.marked()) unmarked.remove(Bitmap::copy_of(segment.marked()->bytes.data(), 0, segment.rows()));
    pending.deleted_ids = TRY(table.column(index, 0, RowSpan(unmarked.rows())));
  }
  for (const int column : segment.overlay().columns()) {
    auto [rows, values] = TRY(segment.overlay().cells(column));
    Selection live;
    for (uint32_t cell = 0; cell < rows.size(); ++cell) {
      if (!segment.is_deleted(rows[cell])) live.push_back(cell);
    }
    if (live.empty()) continue;
    if (live.size() < rows.size()) {
      std::erase_if(rows, [&](uint32_t row) { return segment.is_deleted(row); });
      values = TRY(take(values, live));
    }
    ArrayPtr ids = TRY(table.column(index, 0, RowSpan(rows)));
    pending.columns.push_back({column - size_t{1}, std::move(ids), std::move(values)});
    pending.cells += rows.size();
  }
  return pending;
}

Result<std::vector<Pending>> pending_of(const TableSnapshot& table) {
  std::vector<size_t> touched;
  uint64_t work = 0;
  for (size_t index = 0; index < table.segment_count(); ++index) {
    const Segment& segment = table.segment(index);
    if (segment.has_pending()) touched.push_back(index);
    work += segment.unmarked_rows() + segment.overlay().longest_log();
  }
  std::vector<Pending> all(touched.size());
  TRY(parallel_ranges(all.size(), work > kWorthThreads ? 1 : all.size() + 1, [&](size_t index, size_t end) -> Status {
    for (; index < end; ++index) all[index] = TRY(pending_of(table, touched[index]));
    return {};
  }));
  return all;
}

Status write_records(const FileSchema& schema, const Pending& segment, uint64_t seq, ByteWriter& out) {
  out.reserve(segment.cells * (kRecordFrame + 24));
  for (const Pending::Column& column : segment.columns) {
    TRY(write_records(schema.columns[column.index], values_of<RowId>(*column.ids), *column.values, seq, out));
    seq += column.ids->length();
  }
  return {};
}

// Writes the records of `pending` from `offset` on, a few segments at a time, and answers where they end.
Result<uint64_t> write_all_records(const File& file, uint64_t offset, const FileSchema& schema,
                                   std::span<const Pending> pending, uint64_t seq) {
  while (!pending.empty()) {
    std::vector<ByteWriter> records(std::min(pending.size(), 2 * thread_count()));
    std::vector<uint64_t> seqs;
    for (const Pending& segment : pending.first(records.size()))
      seqs.push_back(std::exchange(seq, seq + segment.cells));
    const size_t segments_per_task = seq - seqs[0] > kWorthThreads ? 1 : records.size();
    TRY(parallel_ranges(records.size(), segments_per_task, [&](size_t index, size_t end) -> Status {
      for (; index < end; ++index) TRY(write_records(schema, pending[index], seqs[index], records[index]));
      return {};
    }));
    for (const ByteWriter& some : records) {
      if (some.size() > 0) TRY(file.write_at(offset, some.view()));
      offset += some.size();
    }
    pending = pending.subspan(records.size());
  }
  return offset;
}

// Reading.

struct DeltaRecord {
  RowId row_id;
  std::string_view column;
  Value value;
  uint64_t seq;
};

// False where the bytes end inside it.
Result<bool> read_record(ByteReader& in, DeltaRecord& record) {
  const Result<Bytes> head = in.bytes(sizeof(RowId) + sizeof(uint64_t), {});
  const Result<Bytes> name = head ? in.bytes(load<uint64_t>(&(*head)[sizeof(RowId)]), {}) : head;
  if (!name) return false;
  const std::string_view column = as_text(*name);
  if (column != record.column && !is_valid_utf8(column)) return invalid_data("a column name is not valid UTF-8");
  Result<Value> value = decode_stored_value(in, ValueForm::DeltaStore);
  if (!value && value.error().kind != ErrorKind::UnexpectedEof) return Failure(value.error());
  const Result<Bytes> seq_and_reserved = in.bytes(16, {});
  if (!value || !seq_and_reserved) return false;
  record = {load<RowId>(head->data()), column, std::move(*value), load<uint64_t>(seq_and_reserved->data())};
  return true;
}

// Whether a file of `size` bytes may have fewer records than it counts because an append was lost or taken back. It
// then ends with its last whole record, with the next `seq` behind that, or with a page that reached the disk before
// others.
bool may_have_lost_append(uint64_t size, uint64_t records_end) {
  constexpr uint64_t kPage = 4096;
  return size == records_end || size == records_end + sizeof(uint64_t) || size % kPage == 0;
}

// Records that this engine wrote have the column's kind. Others are converted, or else NULL.
Value converted(Value value, const arrow::DataType& type) {
  const ValueKind kind = value.kind();
  std::optional<int64_t> integer;
  if (value.is_signed() || kind == ValueKind::Date || kind == ValueKind::Timestamp) integer = value.as_int64();
  if (value.is_unsigned() && value.as_uint64() <= INT64_MAX) integer = value.as_uint64();

  switch (type.id()) {
    case arrow::Type::BOOL:
      return kind == ValueKind::Bool ? value : Value();
    case arrow::Type::INT64:
      return integer ? Value::int64(*integer) : Value();
    case arrow::Type::TIMESTAMP:
      return integer && kind != ValueKind::Date ? Value::timestamp(*integer) : Value();
    case arrow::Type::DATE32:
      return integer && std::in_range<int32_t>(*integer) ? Value::date(*integer) : Value();
    case arrow::Type::DOUBLE:
      if (value.is_float()) return Value::float64(value.as_float64());
      if (value.is_unsigned()) return Value::float64(value.as_uint64());
      return value.is_signed() ? Value::float64(*integer) : Value();
    case arrow::Type::STRING:
      return kind == ValueKind::String || kind == ValueKind::Json ? Value::string(value.as_bytes()) : Value();
    default:
      return kind == ValueKind::Binary || kind == ValueKind::Blob ? Value::binary(value.as_bytes()) : Value();
  }
}

Result<ArrayPtr> vectors_of(const VectorType& column, std::span<const Value> values) {
  const auto is_list = [](const Value& value) { return value.kind() == ValueKind::FixedList; };
  uint32_t dimension = column.dimension();
  if (const auto first = std::ranges::find_if(values, is_list); dimension == 0 && first != values.end()) {
    dimension = first->as_bytes().size() / sizeof(float);
  }
  if (dimension == 0) return std::make_shared<arrow::NullArray>(values.size());

  const uint64_t width = quantized_vector_byte_len(column.codec(), dimension);
  const auto type = std::make_shared<VectorType>(column.codec(), dimension);
  arrow::FixedSizeBinaryBuilder payloads(type->storage_type());
  for (const Value& value : values) {
    if (!is_list(value) && value.kind() != ValueKind::Binary) {
      TRY(payloads.AppendNull());
      continue;
    }
    Bytes payload = as_bytes(value.as_bytes());
    ByteWriter encoded;
    if (is_list(value) && column.codec() != VectorCodec::Float32 && payload.size() == dimension * sizeof(float)) {
      std::vector<float> floats(dimension);
      std::memcpy(floats.data(), payload.data(), payload.size());
      TRY(encode_quantized_vector(column.codec(), floats, encoded));
      payload = encoded.view();
    }
    if (payload.size() != width) return invalid_data("a vector has another dimension than its column");
    TRY(payloads.Append(payload.data()));
  }
  return arrow::ExtensionType::WrapArray(type, TRY(payloads.Finish()));
}

// Records on their way into a table, by column.
class RecordCollector {
 public:
  explicit RecordCollector(SnapshotBuilder& table) : table_(table) {}

  // `size` is that of the record.
  Status add(DeltaRecord& record, uint64_t size) {
    constexpr uint64_t kBytesAtOnce = crossover(8 << 20);
    const auto [place, is_new] = columns_.try_emplace(record.column);
    Cells& cells = place->second;
    if (is_new) cells.column = table_.table().schema()->column_index(record.column);
    if (!cells.column) return {};
    cells.ids.push_back(record.row_id);
    cells.values.push_back(std::move(record.value));
    cells.bytes += size;
    return cells.bytes > kBytesAtOnce ? apply(cells) : Status();
  }

  // The highest id that the table does not hold.
  Result<RowId> finish() {
    for (auto& [name, cells] : columns_) TRY(apply(cells));
    return highest_unplaced_;
  }

 private:
  struct Cells {
    std::optional<size_t> column;
    RowIds ids;
    std::vector<Value> values;
    uint64_t bytes = 0;
  };

  Status apply(Cells& cells) {
    if (cells.ids.empty()) return {};
    const TypePtr type = table_.table().arrow_schema()->field(*cells.column + 1)->type();
    const VectorType* vector = as_vector_type(*type);
    if (!vector) {
      for (Value& value : cells.values) value = converted(std::move(value), *type);
    }
    ArrayPtr values = TRY(vector ? vectors_of(*vector, cells.values) : array_of(type, cells.values));
    const CellChanges changes{std::exchange(cells.ids, {}), {*cells.column}, {std::move(values)}};
    cells.values.clear();
    cells.bytes = 0;
    highest_unplaced_ = std::max(highest_unplaced_, TRY(table_.change_cells(changes)));
    return {};
  }

  SnapshotBuilder& table_;
  std::map<std::string_view, Cells> columns_;
  RowId highest_unplaced_ = 0;
};

Status read_deletions(DeltaStore& store, SnapshotBuilder& table) {
  const File& file = store.seen.held->file();
  RowIds ids(store.count_offset / sizeof(RowId) - 1);
  const std::span<uint8_t> bytes(reinterpret_cast<uint8_t*>(ids.data()), ids.size() * sizeof(RowId));
  if (TRY(file.read_at(sizeof(uint64_t), bytes)) < bytes.size()) return damaged(file, "unexpected end of file");
  store.highest_unplaced_id = TRY(table.delete_rows(ids));
  store.records = 0;
  store.records_end = store.count_offset + sizeof store.count;
  return {};
}

Status read_records(DeltaStore& store, SnapshotBuilder& table) {
  const BufferPtr bytes = TRY(store.seen.held->file().read_from(store.records_end));
  const uint64_t start = store.records_end;
  RecordCollector collector(table);
  ByteReader in(bytes->span_as<uint8_t>());
  for (DeltaRecord record = {}; store.records < store.count; ++store.records) {
    if (!TRY(read_record(in, record))) {
      if (may_have_lost_append(start + bytes->size(), store.records_end)) break;
      return invalid_data("it counts ", store.count, " records and has ", store.records);
    }
    const uint64_t size = start + in.position() - std::exchange(store.records_end, start + in.position());
    store.next_seq = record.seq + 1;
    TRY(collector.add(record, size));
  }
  // Behind records, a writer may have begun another one in place of the number.
  if (store.count == 0 && in.remaining() == sizeof store.next_seq) {
    store.next_seq = load<uint64_t>(in.rest().data());
  }
  store.highest_unplaced_id = std::max(store.highest_unplaced_id, TRY(collector.finish()));
  return {};
}

}  // namespace

Result<DeltaStore> look_at_delta_store(const Path& path, const DeltaStore& known) {
  const SeenFile seen = TRY(SeenFile::look(path, known.seen.held));
  if (!seen) return DeltaStore();
  const File& file = seen.held->file();

  DeltaStore store = known;
  if (seen.held != known.seen.held || seen.size < known.seen.size) {
    store = {.cost = known.cost, .cost_of_deletions = known.cost_of_deletions};
    const uint64_t deletions = TRY(read_number(file, 0));
    if (deletions > seen.size / sizeof(RowId)) return damaged(file, "unexpected end of file");
    store.count_offset = sizeof deletions + deletions * sizeof(RowId);
  }
  store.seen = seen;
  store.cost = std::max(store.cost, seen.size);
  store.count = TRY(read_number(file, store.count_offset));
  if (store.count < store.records) store.records_end = 0;
  return store;
}

Status read_delta_store(DeltaStore& store, SnapshotBuilder& table) {
  if (!store.seen) return {};
  const bool from_start = store.records_end == 0;
  if (from_start) TRY(read_deletions(store, table));
  if (from_start || store.records < store.count) {
    const Status read = read_records(store, table);
    if (!read) return is_about_data(read.error()) ? damaged(store.seen.held->file(), read.error().message) : read;
  }
  table.note_id(store.highest_unplaced_id);
  return {};
}

uint64_t delta_store_bytes(const FileSchema& schema, const RowChanges& changes) {
  uint64_t bytes = changes.deleted.size() * sizeof(RowId);
  for (const CellChanges& cells : changes.changed) {
    bytes += RowBlock::byte_size(cells.values);
    for (const size_t column : cells.columns)
      bytes += cells.ids.size() * (kRecordFrame + schema.columns[column].name.size());
  }
  return bytes;
}

Result<DeltaStoreChange> DeltaStoreChange::append(const DeltaStore& store, const FileSchema& schema,
                                                  std::span<const CellChanges> changed, bool sync) {
  ByteWriter records;
  records.reserve(256);
  uint64_t added = 0;
  for (const CellChanges& cells : changed) {
    for (size_t index = 0; index < cells.columns.size(); ++index, added += cells.ids.size()) {
      TRY(write_records(schema.columns[cells.columns[index]], cells.ids, *cells.values[index], store.next_seq + added,
                        records));
    }
  }
  records.write<uint64_t>(store.next_seq + added);

  const File& file = *TRY(store.seen.held->writable());
  DeltaStoreChange change(store, Path(), sync ? Sync::All : Sync::None);
  TRY(file.write_at(store.records_end, records.view()));
  if (sync) TRY(file.sync());
  DeltaStore& after = change.after_;
  after.count = after.records = store.count + added;
  after.next_seq += added;
  after.seen.size = store.records_end + records.size();
  after.records_end = after.seen.size - sizeof after.next_seq;
  after.cost += records.size();
  return change;
}

Result<DeltaStoreChange> DeltaStoreChange::replace(const DeltaStore& store, const Path& path,
                                                   const TableSnapshot& table, Sync sync,
                                                   std::span<const RowId> hidden) {
  std::vector<Pending> pending = TRY(pending_of(table));
  // The numbers before the records, one behind the other.
  Vector<uint64_t> head(1 + hidden.size());
  size_t count = head.size() + 1;
  for (const Pending& segment : pending) count += segment.deleted_ids ? segment.deleted_ids->length() : 0;
  head.reserve(count);
  std::ranges::copy(hidden, head.begin() + 1);
  uint64_t cells = 0;
  for (Pending& segment : pending) {
    cells += segment.cells;
    const ArrayPtr deleted = std::exchange(segment.deleted_ids, nullptr);
    if (!deleted) continue;
    const std::span<const RowId> ids = values_of<RowId>(*deleted);
    head.insert(head.end(), ids.begin(), ids.end());
  }
  // After a power cut, a file that took a free name without a sync is empty; one that replaced another is not.
  DeltaStoreChange change(store, path, store.seen ? sync : std::max(sync, Sync::Content));
  if (head.size() == 1 && cells == 0) {
    change.after_ = {};
    return change;
  }
  if (!std::is_sorted(head.begin() + 1, head.end())) std::sort(head.begin() + 1, head.end());
  head.erase(std::unique(head.begin() + 1, head.end()), head.end());
  head[0] = head.size() - 1;
  head.push_back(cells);

  DeltaStore& after = change.after_;
  after.count_offset = (head.size() - 1) * sizeof(uint64_t);
  after.count = after.records = cells;
  after.next_seq = store.next_seq + cells;
  after.highest_unplaced_id = hidden.empty() ? 0 : hidden.back();

  const File& file = change.aside_.emplace(TRY(AtomicFile::create(path, table.path()))).file();
  const Bytes head_bytes(reinterpret_cast<const uint8_t*>(head.data()), head.size() * sizeof(uint64_t));
  TRY(file.write_at(0, head_bytes));
  after.records_end = TRY(write_all_records(file, head_bytes.size(), *table.schema(), pending, store.next_seq));
  TRY(write_number(file, after.records_end, after.next_seq));
  after.seen.size = after.records_end + sizeof after.next_seq;
  after.cost += after.seen.size;
  if (change.sync_ != Sync::None) TRY(file.sync());
  return change;
}

DeltaStoreChange::DeltaStoreChange(DeltaStoreChange&& other) noexcept
    : before_(std::move(other.before_)),
      after_(std::move(other.after_)),
      path_(std::move(other.path_)),
      sync_(other.sync_),
      aside_(std::move(other.aside_)),
      is_pending_(std::exchange(other.is_pending_, false)) {}

DeltaStoreChange::~DeltaStoreChange() {
  if (!is_pending_ || !path_.empty()) return;
  // Shortening works on a full disk, and takes the records back even where they are counted already. If no more can be
  // done, the next change finds a store that does not end cleanly, and replaces it.
  const File& file = **before_.seen.held->writable();  // it was written to before
  (void)file.resize(before_.records_end);
  if (write_number(file, before_.count_offset, before_.count)) {
    (void)write_number(file, before_.records_end, before_.next_seq);
  }
}

Status DeltaStoreChange::show_appended() const {
  const File& file = *TRY(after_.seen.held->writable());
  TRY(write_number(file, after_.count_offset, after_.count));
  return sync_ == Sync::None ? Status() : file.sync();
}

Status DeltaStoreChange::show_replaced() {
  if (aside_) {
    TRY(aside_->replace_target(sync_));
    after_.seen.held = TRY(HeldFile::hold(std::move(aside_->file())));
    return {};
  }
  if (!before_.seen) return {};
  std::optional<OpenDirectory> directory;
  if (sync_ == Sync::All) directory = TRY(OpenDirectory::open(path_.parent_path()));
  TRY(remove_file(path_));
  return directory ? directory->sync() : Status();
}

Result<DeltaStore> DeltaStoreChange::show() {
  TRY(path_.empty() ? show_appended() : show_replaced());
  is_pending_ = false;
  return std::move(after_);
}

}  // namespace corvane
