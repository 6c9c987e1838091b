#include "query/executor/files/parquet_reader.h"

#include <parquet/arrow/reader.h>
#include <parquet/arrow/schema.h>
#include <parquet/file_reader.h>
#include <parquet/statistics.h>

#include "base/parallel.h"
#include "data/array_value.h"
#include "data/distinct_names.h"
#include "data/foreign_types.h"
#include "query/executor/files/input_file.h"

namespace corvane {
namespace {

// Whoever reads a run may hold all of it. A larger row group is read in several.
uint64_t run_bytes() { return std::clamp<uint64_t>(thread_count(), 2, 8) * (16 << 20); }

constexpr uint64_t kBatchBytes = 8 << 20;
constexpr int64_t kReadBufferBytes = 256 << 10;
// A larger dictionary would cost more to copy for each batch than it saves.
constexpr int64_t kLargestDictionaryBytes = 64 << 10;

using ArrowReader = std::unique_ptr<parquet::arrow::FileReader>;

// The lower classes of the library throw.
template <class Work>
std::invoke_result_t<Work> caught(Work work) try {
  return work();
} catch (...) {
  return from_current_exception();
}

struct Footer {
  Result<ArrowReader> open_reader(std::span<const int> dictionary_leaves = {}) const {
    parquet::ReaderProperties pages;
    pages.enable_buffered_stream();
    pages.set_buffer_size(kReadBufferBytes);
    pages.set_page_checksum_verification(true);
    parquet::ArrowReaderProperties arrays;
    arrays.set_pre_buffer(false);
    arrays.set_coerce_int96_timestamp_unit(arrow::TimeUnit::MICRO);
    for (const int leaf : dictionary_leaves) arrays.set_read_dictionary(leaf, true);

    parquet::arrow::FileReaderBuilder builder;
    TRY(builder.Open(file.bytes, pages, metadata));
    return TRY(builder.properties(arrays)->Build());
  }

  InputFile file;
  ParquetWords words;
  std::shared_ptr<parquet::FileMetaData> metadata;
  arrow::FieldVector fields;             // with the types that the library gives
  std::vector<std::vector<int>> leaves;  // the stored columns of each field
  std::vector<TypePtr> wanted;           // as for `native_type`, one for each field
};

void add_leaves(const parquet::arrow::SchemaField& field, std::vector<int>& leaves) {
  if (field.is_leaf()) leaves.push_back(field.column_index);
  for (const parquet::arrow::SchemaField& child : field.children) add_leaves(child, leaves);
}

Status read_footer(Footer& footer) {
  const ArrowReader reader = TRY(footer.open_reader());
  footer.metadata = reader->parquet_reader()->metadata();
  for (const parquet::arrow::SchemaField& field : reader->manifest().schema_fields) {
    if (!is_valid_utf8(field.field->name())) return invalid_data("The name of a column is not UTF-8");
    footer.fields.push_back(field.field);
    add_leaves(field, footer.leaves.emplace_back());
  }
  footer.wanted.resize(footer.fields.size());
  int64_t rows_left = footer.metadata->num_rows();
  for (int group = 0; group < footer.metadata->num_row_groups(); ++group) {
    const int64_t rows = footer.metadata->RowGroup(group)->num_rows();
    if (rows < 0 || rows > rows_left) return invalid_data("The row groups have more rows than the file");
    rows_left -= rows;
  }
  if (rows_left != 0) return invalid_data("The row groups have fewer rows than the file");
  return {};
}

bool is_plain_text(const arrow::DataType& type) {
  return arrow::is_string(type.id()) || type.id() == arrow::Type::STRING_VIEW;
}

// Only of the types whose order is the same after they have become ours.
ScanOutcome<std::pair<Value, Value>> extremes_of(const Footer& footer, const parquet::RowGroupMetaData& group,
                                                 int column) {
  const TypePtr& type = footer.fields[column]->type();
  const arrow::Type::type id = type->id();
  if (!arrow::is_numeric(id) && !is_plain_text(*type) && id != arrow::Type::DATE32 && id != arrow::Type::TIMESTAMP)
    return std::nullopt;
  const std::shared_ptr<parquet::Statistics> statistics = group.ColumnChunk(footer.leaves[column][0])->statistics();
  if (!statistics || !statistics->HasMinMax()) return std::nullopt;

  std::shared_ptr<arrow::Scalar> ends[2];
  TRY(parquet::arrow::StatisticsAsScalars(*statistics, &ends[0], &ends[1]));
  Value values[2];
  for (const int end : {0, 1}) {
    const ArrayPtr array = TRY(to_native(TRY(arrow::MakeArrayFromScalar(*ends[end], 1))));
    if (!array->type()->Equals(*native_type(type))) return std::nullopt;
    values[end] = TRY(value_at(*array, 0));
    if (values[end].is_null() || (values[end].is_float() && std::isnan(values[end].as_float64()))) return std::nullopt;
  }
  return std::pair(values[0], values[1]);
}

// Whether all pages seem to hold keys into a small dictionary.
bool has_few_values(const parquet::ColumnChunkMetaData& chunk) {
  if (!chunk.has_dictionary_page() || chunk.dictionary_page_offset() <= 0) return false;
  return chunk.data_page_offset() - kLargestDictionaryBytes <= chunk.dictionary_page_offset() &&
         chunk.total_uncompressed_size() / 2 <= chunk.num_values();
}

// The needed columns of one row group, from its first row to its last.
class GroupReader {
 public:
  GroupReader(const Footer& footer, const FileScan& scan, int group)
      : footer_(footer), scan_(scan), group_(group), rows_wanted_(scan.request().row_bound.value_or(UINT64_MAX)) {
    const auto metadata = footer.metadata->RowGroup(group);
    rows_left_ = metadata->num_rows();
    for (const int column : scan.needed_columns()) {
      for (const int leaf : footer.leaves[column]) {
        const auto chunk = metadata->ColumnChunk(leaf);
        // What is dictionary-encoded or packed takes at least a word once it is read.
        row_bytes_ += std::clamp<double>(
            std::max<double>(chunk->total_uncompressed_size(), 8.0 * chunk->num_values()) / rows_left_, 0, run_bytes());
        if (is_plain_text(*footer.fields[column]->type()) && has_few_values(*chunk)) dictionary_leaves_.push_back(leaf);
      }
    }
    const uint64_t wanted = scan.request().filter.keeps_all() ? rows_wanted_ : UINT64_MAX;
    batch_rows_ = std::max<uint64_t>(1, std::min<uint64_t>({kBatchRows, kBatchBytes / row_bytes_, wanted}));
  }

  uint64_t rows_left() const { return rows_left_; }
  uint64_t row_bytes() const { return row_bytes_; }

  // At least `rows` more rows. With `spread`, each column is read by a thread of its own.
  Status read(uint64_t rows, bool spread, BatchSink sink) {
    const size_t width = scan_.needed_columns().size();
    if (!reader_ && width > 0) TRY(worded(caught([&] { return open(); })));
    for (uint64_t done = 0; done < rows && rows_left_ > 0;) {
      const uint64_t count = std::min(batch_rows_, rows_left_);
      arrow::ArrayVector arrays(width);
      const auto read_columns = [&](size_t begin, size_t end) -> Status {
        for (size_t index = begin; index < end; ++index) arrays[index] = TRY(next_array(index, count));
        return {};
      };
      TRY(worded(parallel_ranges(width, spread ? 1 : width + 1, read_columns)));
      const BatchPtr answer = TRY(scan_.answer(count, arrays));
      rows_wanted_ -= std::min<uint64_t>(rows_wanted_, answer->num_rows());
      rows_left_ = rows_wanted_ == 0 ? 0 : rows_left_ - count;
      done += count;
      TRY(sink(answer));
    }
    if (rows_left_ == 0) columns_.clear();
    return {};
  }

 private:
  Status open() {
    reader_ = TRY(footer_.open_reader(dictionary_leaves_));
    reader_->set_batch_size(batch_rows_);
    for (const int column : scan_.needed_columns())
      columns_.push_back({TRY(reader_->GetRecordBatchReader({group_}, footer_.leaves[column]))});
    return {};
  }

  // The library's batches may be shorter than it is told.
  Result<ArrayPtr> next_array(size_t index, int64_t rows) {
    const int column = scan_.needed_columns()[index];
    const arrow::Field& field = *footer_.fields[column];
    const TypePtr& wanted = footer_.wanted[column];
    arrow::ArrayVector parts;
    while (rows > 0) {
      const BatchPtr batch = TRY(columns_[index]->Next());
      if (!batch || batch->num_columns() != 1 || batch->column(0)->length() > rows || batch->column(0)->length() == 0) {
        return invalid_data("Column '", field.name(), "' does not have the rows of its row group");
      }
      parts.push_back(TRY(prefixed(to_native(batch->column(0), wanted), "Column '", field.name(), "': ")));
      rows -= parts.back()->length();
    }
    return parts.size() == 1 ? parts[0] : concatenate(native_type(field.type(), wanted), parts);
  }

  Status worded(Status status) const {
    return status ? status : footer_.file.named(prefixed(std::move(status), footer_.words.before_read_error).error());
  }

  const Footer& footer_;
  const FileScan& scan_;
  int group_;
  uint64_t rows_wanted_;
  uint64_t rows_left_;
  uint64_t row_bytes_ = 1;
  uint64_t batch_rows_;
  std::vector<int> dictionary_leaves_;
  ArrowReader reader_;
  std::vector<std::unique_ptr<arrow::RecordBatchReader>> columns_;
};

class ParquetScan final : public BatchSource {
 public:
  ParquetScan(std::shared_ptr<const Footer> footer, FileScan scan)
      : BatchSource(scan.schema()), footer_(std::move(footer)), scan_(std::move(scan)) {}

  Result<size_t> next_run() override {
    const Status planned = caught([&] { return plan_run(), Status(); });
    if (!planned) return footer_->file.named(planned.error());
    return run_.size();
  }

  Status read(size_t morsel, BatchSink sink) override {
    GroupReader& group = *run_[morsel];
    return group.read(run_bytes() / group.row_bytes() + 1, run_.size() < thread_count(), sink);
  }

 private:
  void plan_run() {
    // Only a row group that has a run to itself can have rows left.
    if (run_.size() == 1 && run_[0]->rows_left() > 0) return;
    run_.clear();
    for (double bytes = 0; next_group_ < footer_->metadata->num_row_groups(); ++next_group_) {
      if (!may_match(*footer_->metadata->RowGroup(next_group_))) continue;
      auto group = std::make_unique<GroupReader>(*footer_, scan_, next_group_);
      bytes += static_cast<double>(group->rows_left()) * group->row_bytes();
      if (bytes > run_bytes() && !run_.empty()) return;
      run_.push_back(std::move(group));
    }
  }

  bool may_match(const parquet::RowGroupMetaData& group) const {
    return group.num_rows() > 0 && scan_.request().filter.may_match([&](int column) {
      return caught([&] { return extremes_of(*footer_, group, column); }).value_or(std::nullopt);
    });
  }

  std::shared_ptr<const Footer> footer_;
  FileScan scan_;
  int next_group_ = 0;
  std::vector<std::unique_ptr<GroupReader>> run_;
};

SchemaPtr native_schema(const Footer& footer) {
  std::vector<std::string> names;
  for (const auto& field : footer.fields) names.push_back(field->name());
  names = distinct_names(std::move(names));
  arrow::FieldVector fields;
  for (size_t column = 0; column < names.size(); ++column) {
    fields.push_back(arrow::field(names[column], native_type(footer.fields[column]->type(), footer.wanted[column])));
  }
  return arrow::schema(std::move(fields));
}

class ParquetFile final : public ForeignFile {
 public:
  explicit ParquetFile(Footer footer)
      : ForeignFile(native_schema(footer)), footer_(std::make_shared<const Footer>(std::move(footer))) {}

  Result<SourcePtr> scan(ScanRequest request) const override {
    return std::make_unique<ParquetScan>(footer_, FileScan(*schema(), std::move(request)));
  }

  ForeignFilePtr read_as(std::span<const TypePtr> types) const override {
    Footer footer = *footer_;
    footer.wanted.assign(types.begin(), types.end());
    return std::make_shared<ParquetFile>(std::move(footer));
  }

 private:
  std::shared_ptr<const Footer> footer_;
};

}  // namespace

Result<ForeignFilePtr> open_parquet(const std::string& path, const ParquetWords& words) {
  Footer footer{TRY(InputFile::open(path, words.kind)), words};
  const Status read = prefixed(caught([&] { return read_footer(footer); }), words.before_footer_error);
  if (!read) return footer.file.named(read.error());
  return std::make_shared<ParquetFile>(std::move(footer));
}

}  // namespace corvane
