#include "query/executor/files/parquet_reader.h"

#include <parquet/arrow/schema.h>
#include <parquet/file_reader.h>
#include <parquet/statistics.h>

#include <deque>

#include "base/parallel.h"
#include "data/array_value.h"
#include "data/distinct_names.h"
#include "data/external_types.h"
#include "query/executor/files/parquet_group.h"

namespace corvane {
namespace {

void add_leaves(const parquet::arrow::SchemaField& field, std::vector<int>& leaves) {
  if (field.is_leaf()) leaves.push_back(field.column_index);
  for (const parquet::arrow::SchemaField& child : field.children) add_leaves(child, leaves);
}

Status read_footer(ParquetFooter& footer) {
  const auto reader = TRY(footer.open_reader());
  footer.metadata = reader->parquet_reader()->metadata();
  for (const parquet::arrow::SchemaField& field : reader->manifest().schema_fields) {
    if (!is_valid_utf8(field.field->name())) return invalid_data("The name of a column is not UTF-8");
    footer.fields.push_back(field.field);
    add_leaves(field, footer.leaves.emplace_back());
  }
  footer.wanted.resize(footer.fields.size());
  // Early writers in Rust left the file's number of rows at 0.
  const bool counts_rows = footer.metadata->num_rows() != 0;
  int64_t rows_left = counts_rows ? footer.metadata->num_rows() : INT64_MAX;
  for (int group = 0; group < footer.metadata->num_row_groups(); ++group) {
    const int64_t rows = footer.metadata->RowGroup(group)->num_rows();
    if (rows < 0 || rows > rows_left) return invalid_data("The row groups have more rows than the file");
    rows_left -= rows;
  }
  if (counts_rows && rows_left != 0) return invalid_data("The row groups have fewer rows than the file");
  return {};
}

// Only of the types whose order is the same after they have become ours.
ScanOutcome<std::pair<Value, Value>> extremes_of(const ParquetFooter& footer, const parquet::RowGroupMetaData& group,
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

// The two values of a column of `type` as rows; null unless the statistics surely name them. Those of texts may be cut
// off, and a zero stands for 0.0 and -0.0.
ArrayPtr exact_extremes(const ParquetFooter& footer, const parquet::RowGroupMetaData& group, int column,
                        const TypePtr& type) {
  const TypePtr& stored = footer.fields[column]->type();
  if (is_plain_text(*stored) || !type->Equals(*native_type(stored))) return nullptr;
  return caught([&] -> Result<ArrayPtr> {
           const auto extremes = TRY(extremes_of(footer, group, column));
           if (!extremes) return nullptr;
           const Value ends[] = {extremes->first, extremes->second};
           const std::shared_ptr<parquet::Statistics> statistics =
               group.ColumnChunk(footer.leaves[column][0])->statistics();
           const bool are_exact =
               statistics->is_min_value_exact().value_or(true) && statistics->is_max_value_exact().value_or(true);
           const auto is_zero = [](const Value& end) { return end.is_float() && end.as_float64() == 0; };
           return are_exact && std::ranges::none_of(ends, is_zero) ? array_of(type, ends) : nullptr;
         })
      .value_or(nullptr);
}

class ParquetScan final : public BatchSource {
 public:
  ParquetScan(std::shared_ptr<const ParquetFooter> footer, FileScan scan, std::deque<int> groups_to_read)
      : BatchSource(scan.schema()),
        footer_(std::move(footer)),
        scan_(std::move(scan)),
        groups_to_read_(std::move(groups_to_read)) {}

  Result<size_t> next_run() override {
    while (!groups_.empty() && groups_.front()->has_ended()) groups_.pop_front();
    if (groups_.empty()) {
      const Status planned = caught([&] { return plan_groups(), Status(); });
      if (!planned) return footer_->file.named(planned.error());
    }
    const bool spread = groups_.size() < thread_count();
    TRY(parallel_for(groups_.size(), [&](size_t index) { return groups_[index]->find(spread), Status(); }));
    run_size_ = 0;
    for (uint64_t bytes = 0; run_size_ < groups_.size();) {
      const ParquetGroup& group = *groups_[run_size_];
      bytes += group.found_bytes();
      if (run_size_ > 0 && bytes > parquet_run_bytes()) break;
      ++run_size_;
      if (group.rows_left() > 0) break;
    }
    return run_size_;
  }

  Status read(size_t morsel, BatchSink sink) override {
    return groups_[morsel]->read(run_size_ < thread_count(), sink);
  }

 private:
  void plan_groups() {
    for (double bytes = 0; !groups_to_read_.empty(); groups_to_read_.pop_front()) {
      if (groups_.size() == most_groups_) break;
      const int next = groups_to_read_.front();
      if (!may_match(*footer_->metadata->RowGroup(next))) continue;
      auto group = std::make_unique<ParquetGroup>(*footer_, scan_, next);
      bytes += group->bytes_to_find();
      if (bytes > parquet_run_bytes() && !groups_.empty()) break;
      groups_.push_back(std::move(group));
    }
    most_groups_ = std::max(most_groups_, 4 * groups_.size());
  }

  bool may_match(const parquet::RowGroupMetaData& group) const {
    return group.num_rows() > 0 && scan_.request().filter.may_match([&](int column) {
      return caught([&] { return extremes_of(*footer_, group, column); }).value_or(std::nullopt);
    });
  }

  std::shared_ptr<const ParquetFooter> footer_;
  FileScan scan_;
  std::deque<int> groups_to_read_;
  // Of a reader who may soon have enough, or know better what it wants, few row groups are tested at first.
  size_t most_groups_ = scan_.request().row_bound ? 1 : scan_.request().top ? thread_count() : SIZE_MAX;
  std::deque<std::unique_ptr<ParquetGroup>> groups_;  // the first `run_size_` are the present run
  size_t run_size_ = 0;
};

SchemaPtr native_schema(const ParquetFooter& footer) {
  std::vector<std::string> names;
  for (const auto& field : footer.fields) names.push_back(field->name());
  names = distinct_names(std::move(names));
  arrow::FieldVector fields;
  for (size_t column = 0; column < names.size(); ++column) {
    fields.push_back(arrow::field(names[column], native_type(footer.fields[column]->type(), footer.wanted[column])));
  }
  return arrow::schema(std::move(fields));
}

class ParquetFile final : public ExternalFile {
 public:
  explicit ParquetFile(ParquetFooter footer, std::span<const TypePtr> types = {})
      : ExternalFile(native_schema(footer), types), footer_(std::make_shared<const ParquetFooter>(std::move(footer))) {}

  Result<SourcePtr> scan(ScanRequest request) const override {
    if (request.top)
      request.filter =
          ScanPredicate::all_of({request.filter, wanted_rows(request.top, {request.top->column}, first_column)});
    std::deque<int> groups;
    Batches extremes;
    const bool keeps_all = request.filter.keeps_all();
    const Status chosen = caught([&] -> Status {
      for (int index = 0; index < footer_->metadata->num_row_groups(); ++index) {
        const std::unique_ptr<parquet::RowGroupMetaData> group = footer_->metadata->RowGroup(index);
        if (keeps_all && groups.empty() && request.skipped && leave_out(group->num_rows(), request)) continue;
        BatchPtr known = keeps_all && request.only_extremes ? extremes_in(*group, request.columns) : nullptr;
        known ? extremes.push_back(std::move(known)) : groups.push_back(index);
      }
      return {};
    });
    if (!chosen) return footer_->file.named(chosen.error());
    FileScan scan(*schema(), std::move(request));
    SourcePtr known = extremes.empty() ? nullptr : source_of(scan.schema(), std::move(extremes));
    auto read = std::make_unique<ParquetScan>(footer_, std::move(scan), std::move(groups));
    return known ? chain(std::move(known), std::move(read)) : std::move(read);
  }

  ExternalFilePtr read_as(std::span<const TypePtr> types) const override {
    ParquetFooter footer = *footer_;
    for (const TypePtr& type : types) {
      std::ranges::copy(footer_->fields, std::back_inserter(footer.fields));
      std::ranges::copy(footer_->leaves, std::back_inserter(footer.leaves));
      footer.wanted.resize(footer.fields.size(), type);
    }
    return std::make_shared<ParquetFile>(std::move(footer), types);
  }

 private:
  static Result<ArrayPtr> first_column(const BatchPtr& batch) { return batch->column(0); }

  // Whether the next `rows` rows are among those that the reader skips.
  static bool leave_out(uint64_t rows, ScanRequest& request) {
    if (rows > request.skipped->count - request.skipped->left_out) return false;
    request.skipped->left_out += rows;
    if (request.row_bound) *request.row_bound -= rows;
    return true;
  }

  // Null if the group must be read.
  BatchPtr extremes_in(const parquet::RowGroupMetaData& group, const std::vector<int>& columns) const {
    arrow::FieldVector fields;
    arrow::ArrayVector arrays;
    for (const int column : columns) {
      fields.push_back(schema()->field(column));
      arrays.push_back(exact_extremes(*footer_, group, column, fields.back()->type()));
      if (!arrays.back()) return nullptr;
    }
    return make_batch(arrow::schema(std::move(fields)), 2, std::move(arrays));
  }

  std::shared_ptr<const ParquetFooter> footer_;
};

}  // namespace

Result<ExternalFilePtr> open_parquet(const std::string& path, const ParquetWords& words) {
  ParquetFooter footer{TRY(InputFile::open(path, words.kind)), words};
  const Status read = prefixed(caught([&] { return read_footer(footer); }), words.before_footer_error);
  if (!read) return footer.file.named(read.error());
  return std::make_shared<ParquetFile>(std::move(footer));
}

}  // namespace corvane
