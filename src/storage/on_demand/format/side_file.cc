#include "storage/on_demand/format/side_file.h"

#include <functional>
#include <unordered_map>

#include "base/unicode.h"
#include "data/bitmap.h"
#include "data/stream/batch_source.h"
#include "data/text_size.h"

namespace corvane {
namespace {

// Beyond these, row groups are the cheaper way in spite of their sync.
constexpr int64_t kMostRows = crossover(4096);
constexpr uint64_t kMostBytes = 4 << 20;

// In the order of the sections, each with the type that a column gets when only the side file knows it.
constexpr ColumnType kSections[] = {ColumnType::Int64, ColumnType::Float64, ColumnType::String, ColumnType::Bool};

StorageClass storage_of(ColumnType type) {
  return type == ColumnType::Null ? StorageClass::String : info(type).storage;
}

Status write_values(const ArrayPtr& column, ByteWriter& out) {
  const int64_t rows = column->length();
  if (is_text(*column->type())) {
    const ArrayPtr texts = TRY(plain(column));
    for (int64_t row = 0; row < rows; ++row) {
      TRY(out.text<uint32_t>(static_cast<const arrow::StringArray&>(*texts).GetView(row), "a text"));
    }
  } else if (column->type_id() == arrow::Type::BOOL) {
    for (int64_t row = 0; row < rows; ++row)
      out.write<uint8_t>(static_cast<const arrow::BooleanArray&>(*column).Value(row));
  } else if (column->type_id() == arrow::Type::DATE32) {
    for (const int32_t day : values_of<int32_t>(*column)) out.write<int64_t>(day);
  } else {
    std::memcpy(out.extend(rows * 8), values_of<int64_t>(*column).data(), rows * 8);
  }
  return {};
}

// The first row, and each that lacks other columns than the row before it.
std::vector<int64_t> record_starts(const arrow::RecordBatch& rows) {
  std::vector<int64_t> starts = {0};
  for (const ArrayPtr& column : rows.columns()) {
    if (column->null_count() == 0 || column->null_count() == column->length()) continue;
    for (int64_t row = 1; row < column->length(); ++row) {
      if (column->IsNull(row) != column->IsNull(row - 1)) starts.push_back(row);
    }
  }
  std::ranges::sort(starts);
  starts.erase(std::ranges::unique(starts).begin(), starts.end());
  return starts;
}

// For rows that all lack the same columns.
Status write_record(const FileSchema& schema, const arrow::RecordBatch& rows, RowGroupIds ids, ByteWriter& out) {
  out.write<uint64_t>(rows.num_rows());
  const RowId* first_id = std::get_if<RowId>(&ids);
  for (int64_t row = 0; row < rows.num_rows(); ++row) {
    out.write<RowId>(first_id ? *first_id + row : std::get<std::span<const RowId>>(ids)[row]);
  }

  const arrow::ArrayVector& columns = rows.columns();
  for (const ColumnType section : kSections) {
    const size_t count_position = out.size();
    uint32_t count = 0;
    out.write<uint32_t>(count);
    for (size_t index = 0; index < schema.columns.size(); ++index) {
      if (storage_of(schema.columns[index].type) != storage_of(section) || columns[index]->null_count() > 0) continue;
      TRY(out.text<uint16_t>(schema.columns[index].name, "a column name"));
      TRY(write_values(columns[index], out));
      ++count;
    }
    out.patch<uint32_t>(count_position, count);
  }
  return {};
}

struct Record {
  struct Column {
    ColumnType section;
    std::string_view name;
    Bytes values;
  };
  Bytes ids;
  std::vector<Column> columns;

  size_t rows() const { return ids.size() / sizeof(RowId); }
};

// Fails where the record isn't whole, which is no damage and so needs no message.
Status read_record(ByteReader& in, Record& record) {
  const auto rows = TRY(in.read<uint64_t>({}));
  record.ids = TRY(in.items(rows, sizeof(RowId), {}));
  record.columns.clear();
  for (const ColumnType section : kSections) {
    for (auto count = TRY(in.read<uint32_t>({})); count > 0; --count) {
      const std::string_view name = TRY(in.text<uint16_t>({}));
      const Bytes rest = in.rest();
      if (section == ColumnType::String) {
        for (uint64_t row = 0; row < rows; ++row) TRY(in.text<uint32_t>({}));
      } else {
        TRY(in.items(rows, section == ColumnType::Bool ? 1 : 8, {}));
      }
      if (rows > 0) record.columns.push_back({section, name, rest.first(rest.size() - in.remaining())});
    }
  }
  return {};
}

// The values of one column, from record after record.
class ColumnCollector {
 public:
  explicit ColumnCollector(ColumnType type) : type_(type) {}

  // `values` are those of `count` rows from `first` on.
  Status add(const Record::Column& column, size_t first, size_t count) {
    const StorageClass given = storage_of(column.section), wanted = storage_of(type_);
    const bool widens = given == StorageClass::Int64 && wanted == StorageClass::Float64;
    if (given != wanted && !widens) return invalid_data("column '", column.name, "' has values of another type");
    if (present_.size() > first) return invalid_data("column '", column.name, "' stands twice in a record");
    pad(first);
    present_.resize(first + count, true);

    if (given == StorageClass::String) return add_texts(column.values);
    for (size_t row = 0; row < count; ++row) {
      const int64_t word = given == StorageClass::Bool ? column.values[row] : load<int64_t>(&column.values[8 * row]);
      words_.push_back(widens ? std::bit_cast<int64_t>(static_cast<double>(word)) : word);
    }
    return {};
  }

  ArrayPtr finish(size_t rows) && {
    if (present_.empty()) return std::make_shared<arrow::NullArray>(rows);
    pad(rows);
    BufferPtr validity = Bitmap::from(rows, [&](size_t row) { return present_[row]; }).into_buffer();
    const TypePtr type = arrow_type_of(type_);
    switch (type->id()) {
      case arrow::Type::STRING:
        return std::make_shared<arrow::StringArray>(rows, to_buffer(std::move(offsets_)), to_buffer(std::move(text_)),
                                                    std::move(validity));
      case arrow::Type::BOOL:
        return std::make_shared<arrow::BooleanArray>(
            rows, Bitmap::from(rows, [&](size_t row) { return words_[row] != 0; }).into_buffer(), std::move(validity));
      case arrow::Type::DATE32:
        return make_array(type, Vector<int32_t>(words_.begin(), words_.end()), std::move(validity));
      default:
        return make_array(type, std::move(words_), std::move(validity));
    }
  }

 private:
  void pad(size_t rows) {
    present_.resize(rows, false);
    if (storage_of(type_) == StorageClass::String) {
      offsets_.resize(rows + 1, text_.size());
    } else {
      words_.resize(rows);
    }
  }

  Status add_texts(Bytes values) {
    for (ByteReader in(values); !in.at_end();) {
      std::string_view text = TRY(in.text<uint32_t>({}));
      std::string repaired;
      if (!is_valid_utf8(text)) text = repaired = repaired_utf8(text);
      text_.insert(text_.end(), text.begin(), text.end());
      if (text_.size() > INT32_MAX) return invalid_data("more than 2 GiB of text in a column");
      offsets_.push_back(text_.size());
    }
    return {};
  }

  ColumnType type_;
  Vector<uint8_t> present_;
  Vector<int64_t> words_;
  Vector<int32_t> offsets_;
  Vector<char> text_;
};

}  // namespace

bool fits_side_file(const FileSchema& schema, const Batches& rows, uint64_t end) {
  const int64_t row_count = count_rows(rows);
  uint64_t bytes = 0;
  for (const BatchPtr& batch : rows) bytes += byte_size(*batch) + coded_text_size(*batch);
  if (row_count > kMostRows || bytes > kMostBytes) return false;

  bool takes_several = false;
  for (int column = 0; column < std::ssize(schema.columns); ++column) {
    int64_t values = 0;
    for (const BatchPtr& batch : rows) values += batch->num_rows() - batch->column_data(column)->GetNullCount();
    const StorageClass storage = storage_of(schema.columns[column].type);
    if (values > 0 && (storage == StorageClass::Binary || storage == StorageClass::Vector)) return false;
    takes_several |= values > 0 && values < row_count;
  }
  if (!takes_several) return true;
  if (!is_on_one_page(0, bytes)) return false;
  const Result<BatchPtr> joined = rows.size() == 1 ? rows[0] : concatenate(rows[0]->schema(), rows);
  const Result<SideRecords> records = joined ? to_side_records(schema, **joined, RowId{0}) : Failure(joined.error());
  return records && is_on_one_page(end, records->bytes.size());
}

Result<SideRecords> to_side_records(const FileSchema& schema, const arrow::RecordBatch& rows, RowGroupIds ids) {
  SideRecords records;
  records.bytes.reserve(512);
  std::vector<int64_t> starts = record_starts(rows);
  starts.push_back(rows.num_rows());
  for (size_t next = 1; next < starts.size(); ++next) {
    const int64_t first = starts[next - 1], count = starts[next] - first;
    RowGroupIds own = ids;
    if (RowId* id = std::get_if<RowId>(&own)) *id += first;
    if (auto* listed = std::get_if<std::span<const RowId>>(&own)) *listed = listed->subspan(first, count);
    records.last = records.bytes.size();
    TRY(write_record(schema, count == rows.num_rows() ? rows : *rows.Slice(first, count), own, records.bytes));
    const uint8_t* written = records.bytes.view().data() + records.last;
    records.first_id = load<RowId>(written + sizeof(uint64_t));
    records.last_id = load<RowId>(written + count * sizeof(RowId));
  }
  return records;
}

std::optional<SideRecords> records_without(Bytes records, RowId id) {
  SideRecords others;
  bool is_found = false;
  Record record;
  ByteReader in(records);
  for (size_t begin = 0; read_record(in, record); begin = in.position()) {
    if (record.rows() == 0) continue;
    const auto first_id = load<RowId>(record.ids.data()), last_id = load<RowId>(record.ids.last(sizeof(RowId)).data());
    if (record.rows() == 1 && first_id == id) {
      is_found = true;
      continue;
    }
    others.last = others.bytes.size();
    others.first_id = first_id;
    others.last_id = last_id;
    others.bytes.bytes(records.subspan(begin, in.position() - begin));
  }
  return is_found ? std::optional(std::move(others)) : std::nullopt;
}

bool may_begin_record(Bytes bytes) {
  uint64_t rows = 0;
  std::memcpy(&rows, bytes.data(), std::min(bytes.size(), sizeof rows));
  return rows <= UINT32_MAX;
}

bool has_later_record(Bytes bytes, RowId last_id) {
  const auto id_bytes = std::bit_cast<std::array<uint8_t, sizeof(RowId)>>(last_id);
  const std::boyer_moore_horspool_searcher search(id_bytes.begin(), id_bytes.end());
  for (auto found = bytes.begin();; ++found) {
    found = std::search(found, bytes.end(), search);
    if (found == bytes.end()) return false;
    // The ids before it ascend, and before them stands their number.
    RowId next = last_id;
    size_t start = found - bytes.begin();
    for (uint64_t count = 1; start > sizeof(RowId); ++count) {
      start -= sizeof(RowId);
      const auto number = load<uint64_t>(&bytes[start]);
      Record record;
      ByteReader in(bytes.subspan(start));
      if (number == count && read_record(in, record)) return true;
      if (number >= next) break;
      next = number;
    }
  }
}

Result<SideRows> parse_side_records(Bytes bytes, FileSchema schema) {
  SideRows side{.schema = schema};
  std::vector<ColumnCollector> collectors;
  std::unordered_map<std::string_view, size_t> by_name;
  for (const SchemaColumn& column : schema.columns) {
    by_name.emplace(column.name, collectors.size());
    collectors.emplace_back(column.type);
  }

  Record record;
  for (ByteReader in(bytes); read_record(in, record); side.last_record = std::exchange(side.end, in.position())) {
    for (const Record::Column& column : record.columns) {
      const auto [place, is_new] = by_name.try_emplace(column.name, collectors.size());
      if (is_new) {
        if (column.name == kIdColumn || !is_valid_utf8(column.name)) return invalid_data("a column has no valid name");
        side.schema.columns.push_back({std::string(column.name), column.section});
        collectors.emplace_back(column.section);
      }
      TRY(collectors[place->second].add(column, side.ids.size(), record.rows()));
    }
    for (size_t row = 0; row < record.rows(); ++row) side.ids.push_back(load<RowId>(&record.ids[row * sizeof(RowId)]));
  }
  for (ColumnCollector& collector : collectors) side.columns.push_back(std::move(collector).finish(side.ids.size()));
  return side;
}

}  // namespace corvane
