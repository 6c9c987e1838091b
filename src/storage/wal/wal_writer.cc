#include <cmath>

#include "base/calendar.h"
#include "base/open_directory.h"
#include "data/array_value.h"
#include "data/text_size.h"
#include "data/vector_codec.h"
#include "storage/delta/stored_value.h"
#include "storage/rows/cells.h"
#include "storage/table_paths.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

// More than this becomes row groups, which are synced before the header names them at every durability. The log would
// only write it all a second time.
constexpr uint64_t kLargestLoggedWrite = 256 << 20;

// Whether encoding the decoded values gives the same bytes again.
bool survives_as_floats(const arrow::Array& values) {
  const VectorType* type = as_vector_type(*values.type());
  if (!type || values.null_count() == values.length()) return true;
  if (type->codec() != VectorCodec::Float16) return type->codec() <= VectorCodec::BFloat16;
  // What has overflowed to infinity would be refused the second time.
  const Result<BufferPtr> floats = decode_vectors(values);
  return floats && std::ranges::all_of((*floats)->span_as<float>(), [](float value) { return std::isfinite(value); });
}

// Whether a replay, which sees only tags, would give a new column this type again.
bool follows_from_tags(ColumnType type) {
  return !is_vector(type) && type != ColumnType::Date && type != ColumnType::Timestamp;
}

// Writes the cells of one column as fields, with the type looked at once.
class FieldWriter {
 public:
  static Result<FieldWriter> of(const SchemaColumn& column, const ArrayPtr& array) {
    FieldWriter writer;
    ByteWriter name;
    TRY(name.text<uint16_t>(column.name, "column name"));
    writer.name_ = as_text(name.view());
    writer.array_ = TRY(plain(array));
    writer.write_ = write_for(column.type);
    if (const VectorType* vectors = as_vector_type(*array->type())) {
      writer.floats_ = TRY(decode_vectors(*array));
      writer.vector_bytes_ = vectors->dimension() * sizeof(float);
    }
    return writer;
  }

  void write(int64_t row, ByteWriter& out) const {
    out.bytes(name_);
    array_->IsNull(row) ? out.write<uint8_t>(std::to_underlying(FieldTag::Null)) : (this->*write_)(row, out);
  }

 private:
  using Write = void (FieldWriter::*)(int64_t, ByteWriter&) const;

  static Write write_for(ColumnType type) {
    if (is_vector(type)) return &FieldWriter::write_vector;
    switch (info(type).arrow_id) {
      case arrow::Type::BOOL:
        return &FieldWriter::write_number<arrow::BooleanArray, FieldTag::Bool, uint8_t>;
      case arrow::Type::INT64:
        return &FieldWriter::write_number<arrow::Int64Array, FieldTag::Int, int64_t>;
      case arrow::Type::TIMESTAMP:
        return &FieldWriter::write_number<arrow::TimestampArray, FieldTag::Int, int64_t>;
      case arrow::Type::DATE32:
        return &FieldWriter::write_number<arrow::Date32Array, FieldTag::Int, int64_t>;
      case arrow::Type::DOUBLE:
        return &FieldWriter::write_number<arrow::DoubleArray, FieldTag::Float, double>;
      case arrow::Type::BINARY:
        return type == ColumnType::Blob ? &FieldWriter::write_bytes<FieldTag::Blob>
                                        : &FieldWriter::write_bytes<FieldTag::Bytes>;
      default:
        return &FieldWriter::write_bytes<FieldTag::String>;
    }
  }

  static void write_content(FieldTag tag, Bytes content, ByteWriter& out) {
    out.write<uint8_t>(std::to_underlying(tag));
    out.write<uint32_t>(content.size());
    out.bytes(content);
  }

  template <class Array, FieldTag kTag, class Stored>
  void write_number(int64_t row, ByteWriter& out) const {
    out.write<uint8_t>(std::to_underlying(kTag));
    out.write<Stored>(static_cast<const Array&>(*array_).Value(row));
  }

  template <FieldTag kTag>
  void write_bytes(int64_t row, ByteWriter& out) const {
    write_content(kTag, as_bytes(static_cast<const arrow::BinaryArray&>(*array_).GetView(row)), out);
  }

  void write_vector(int64_t row, ByteWriter& out) const {
    write_content(FieldTag::Bytes, {floats_->data() + row * vector_bytes_, vector_bytes_}, out);
  }

  std::string name_;  // behind its length
  ArrayPtr array_;
  Write write_;
  BufferPtr floats_;
  size_t vector_bytes_ = 0;
};

// Calls `each(write_fields)` for every new row. Companions are left out: a replay derives them again.
Status for_each_new_row(const RowChanges& changes, ByteWriter& out, auto each) {
  for (const BatchPtr& batch : changes.new_rows) {
    std::vector<FieldWriter> fields;
    for (int index = 0; index < batch->num_columns(); ++index) {
      const SchemaColumn& column = changes.schema->columns[index];
      if (!is_companion(*changes.schema, column.name))
        fields.push_back(TRY(FieldWriter::of(column, batch->column(index))));
    }
    for (int64_t row = 0; row < batch->num_rows(); ++row) {
      each([&] {
        out.write<uint32_t>(fields.size());
        for (const FieldWriter& field : fields) field.write(row, out);
      });
    }
  }
  return {};
}

Status write_changed_row(const FileSchema& schema, const CellChanges& cells, int64_t row, ByteWriter& out) {
  const size_t start = out.size();
  uint32_t count = 0;
  out.write<uint32_t>(0);
  for (size_t index = 0; index < cells.columns.size(); ++index) {
    const std::string& name = schema.columns[cells.columns[index]].name;
    if (is_companion(schema, name)) continue;
    TRY(out.text<uint16_t>(name, "column name"));
    const size_t length = out.size();
    out.write<uint32_t>(0);
    encode_stored_value(TRY(value_at(*cells.values[index], row)), ValueForm::Log, out);
    out.patch<uint32_t>(length, out.size() - length - sizeof(uint32_t));
    out.patch<uint32_t>(start, ++count);
  }
  return {};
}

void for_each_column(const RowChanges& changes, FunctionRef<void(size_t position, const ArrayPtr& values)> visit) {
  for (const BatchPtr& batch : changes.new_rows) {
    for (int index = 0; index < batch->num_columns(); ++index) visit(index, batch->column(index));
  }
  for (const CellChanges& cells : changes.changed) {
    for (size_t index = 0; index < cells.columns.size(); ++index) visit(cells.columns[index], cells.values[index]);
  }
}

// Beyond what every field takes.
uint64_t content_bytes(const arrow::Array& values) {
  if (const VectorType* type = as_vector_type(*values.type()))
    return values.length() * type->dimension() * sizeof(float);
  return text_size(values);
}

uint64_t estimate_logged_bytes(const RowChanges& changes) {
  constexpr uint64_t kRecordBytes = 40, kFieldBytes = 16;
  uint64_t bytes = (count_rows(changes.new_rows) + changes.deleted.size()) * kRecordBytes;
  for_each_column(changes, [&](size_t position, const ArrayPtr& values) {
    bytes += values->length() * (changes.schema->columns[position].name.size() + kFieldBytes) + content_bytes(*values);
  });
  return bytes;
}

// What a checkpoint says of a log holds only for a log.
Status check_magic(const SeenFile& log) {
  std::array<uint8_t, kLogMagic.size()> magic = {};
  TRY(log.held->file().read_at(0, magic));
  return as_text(magic) == kLogMagic ? Status() : invalid_data("Invalid WAL header: ", log.held->file().path());
}

}  // namespace

bool LogRecords::can_hold(const FileSchema& before, const RowChanges& changes, uint64_t most_bytes) {
  const FileSchema& schema = *changes.schema;
  bool is_exact = true;
  for_each_column(changes, [&](size_t position, const ArrayPtr& values) {
    is_exact &= is_companion(schema, schema.columns[position].name) || survives_as_floats(*values);
  });
  if (!is_exact) return false;

  for (size_t index = before.columns.size(); index < schema.columns.size(); ++index) {
    const SchemaColumn& column = schema.columns[index];
    if (column.type == ColumnType::String) continue;
    const auto has_value = [&](const BatchPtr& batch) {
      return batch->column(index)->null_count() < batch->num_rows();
    };
    if (!follows_from_tags(column.type) || std::ranges::none_of(changes.new_rows, has_value)) return false;
  }
  return estimate_logged_bytes(changes) <= std::min(most_bytes, kLargestLoggedWrite);
}

size_t LogRecords::begin_record(RecordType type) {
  const size_t start = out_.size();
  out_.write<uint8_t>(std::to_underlying(type));
  out_.write<int64_t>(now_micros() / kMicrosPerSecond);
  out_.write<uint32_t>(0);
  return start;
}

void LogRecords::end_record(size_t start) {
  out_.patch<uint32_t>(start + 9, out_.size() - start - 13);
  out_.write<uint32_t>(crc32(out_.view().subspan(start)));
}

Status LogRecords::add_batch(const RowChanges& changes, RowId first_id) {
  const size_t start = begin_record(RecordType::BatchInsert);
  out_.write<uint64_t>(first_id);
  out_.write<uint32_t>(count_rows(changes.new_rows));
  TRY(for_each_new_row(changes, out_, [](auto write_fields) { write_fields(); }));
  end_record(start);
  return {};
}

Status LogRecords::add_rows(const RowChanges& changes, RowId first_id, uint64_t transaction) {
  const RowId* given = changes.new_ids.empty() ? nullptr : changes.new_ids.data();
  const auto begin_row = [&](RecordType type, RowId id) {
    const size_t start = begin_record(type);
    out_.write<uint64_t>(id);
    out_.write<uint64_t>(transaction);
    return start;
  };
  TRY(for_each_new_row(changes, out_, [&](auto write_fields) {
    const size_t start = begin_row(RecordType::TxnInsert, given ? *given++ : first_id++);
    write_fields();
    end_record(start);
  }));
  for (const CellChanges& cells : changes.changed) {
    for (size_t row = 0; row < cells.ids.size(); ++row) {
      const size_t start = begin_row(RecordType::Update, cells.ids[row]);
      TRY(write_changed_row(*changes.schema, cells, row, out_));
      end_record(start);
    }
  }
  for (const RowId id : changes.deleted) end_record(begin_row(RecordType::TxnDelete, id));
  return {};
}

void LogRecords::add_mark(RecordType type, uint64_t number) {
  const size_t start = begin_record(type);
  out_.write<uint64_t>(number);
  end_record(start);
}

Bytes LogRecords::with_header(RowId next_row_id) {
  out_.patch<uint64_t>(0, load<uint64_t>(kLogMagic.data()));
  out_.patch<uint32_t>(8, kLogVersion);
  out_.patch<uint64_t>(12, next_row_id);
  return out_.view();
}

Status WalWriter::look() {
  if (is_known_) return {};
  const SeenFile seen = TRY(SeenFile::look(with_suffix(table_, suffix::kLog), log_));
  if (seen.held != log_ && seen.size > kLogHeaderBytes) TRY(check_magic(seen));
  if (!seen || seen.held != log_) {
    checkpoint_ = nullptr;
    is_name_synced_ = false;
  }
  log_ = seen.held;
  size_ = seen.size;
  is_applied_ = is_synced_ = false;
  checkpointed_.reset();
  is_known_ = true;
  return {};
}

void WalWriter::forget_if_changed(bool has_same_names) {
  const SeenFile seen{log_, size_};
  is_known_ &=
      has_same_names ? seen.has_same_size() : seen.is_unchanged_at(with_suffix(table_, suffix::kLog)).value_or(false);
}

void WalWriter::close() {
  log_ = checkpoint_ = nullptr;
  is_known_ = false;
}

Result<uint64_t> WalWriter::size() {
  TRY(look());
  return size_;
}

Result<bool> WalWriter::is_applied() {
  TRY(look());
  if (!is_applied_) is_applied_ = size_ == 0 || size_ == kLogHeaderBytes || TRY(is_log_applied(table_));
  return is_applied_;
}

Status WalWriter::write_checkpoint(uint64_t offset) {
  if (!checkpoint_) {
    checkpoint_ = TRY(HeldFile::create(with_suffix(table_, suffix::kLogCheckpoint), table_));
  }
  checkpointed_.reset();
  is_checkpoint_synced_ = false;
  const auto bytes = std::bit_cast<std::array<uint8_t, 8>>(offset);
  TRY(TRY(checkpoint_->writable())->write_at(0, bytes));
  checkpointed_ = offset;
  return {};
}

// The checkpoint of an earlier log would pass for one of the next.
Status WalWriter::reset_checkpoint(bool sync) {
  if (!checkpoint_) checkpoint_ = TRY(HeldFile::open(with_suffix(table_, suffix::kLogCheckpoint)));
  if (!checkpoint_) return {};
  if (checkpointed_ != kLogHeaderBytes) TRY(write_checkpoint(kLogHeaderBytes));
  if (!sync || is_checkpoint_synced_) return {};
  TRY(checkpoint_->file().sync());
  is_checkpoint_synced_ = true;
  return {};
}

Status WalWriter::append(LogRecords& records, RowId next_row_id, bool sync) {
  TRY(look());
  std::optional<OpenDirectory> directory;
  if (sync && !is_name_synced_) directory = TRY(OpenDirectory::open(table_.parent_path()));
  if (!log_) log_ = TRY(HeldFile::create(with_suffix(table_, suffix::kLog), table_));
  const File& log = *TRY(log_->writable());
  is_applied_ = is_synced_ = false;
  if (size_ <= kLogHeaderBytes) {
    if (!records.bytes().empty()) TRY(reset_checkpoint(sync));
    const Bytes all = records.with_header(next_row_id);
    size_ = kLogHeaderBytes + 1;  // until all is written, `empty` has something to do
    TRY(log.write_at(0, all));
    size_ = all.size();
  } else {
    TRY(log.write_at(size_, records.bytes()));
    size_ += records.bytes().size();
  }
  if (!sync) return {};
  TRY(log.sync());
  if (directory) TRY(directory->sync());
  is_synced_ = is_name_synced_ = true;
  return {};
}

void WalWriter::note_applied(bool with_checkpoint) {
  is_applied_ = true;
  if (with_checkpoint) (void)write_checkpoint(size_);
}

Status WalWriter::cut(uint64_t end) {
  TRY(look());
  if (size_ <= end) return {};
  is_synced_ = false;
  TRY(TRY(log_->writable())->resize(end));
  size_ = end;
  return {};
}

Status WalWriter::empty(bool sync) {
  TRY(cut(kLogHeaderBytes));
  is_applied_ = true;
  if (!log_ || !sync || is_synced_) return {};
  TRY(log_->file().sync());
  is_synced_ = true;
  return {};
}

Status WalWriter::sync() {
  TRY(look());
  return log_ ? log_->file().sync() : Status();
}

}  // namespace corvane
