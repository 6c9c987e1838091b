#include "query/executor/utility/analyze.h"

#include <cmath>
#include <unordered_map>

#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_value.h"
#include "data/cell.h"
#include "data/common_type.h"
#include "query/executor/context/table_names.h"
#include "query/planner/table_statistics.h"
#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {
namespace {

constexpr uint64_t kSampleRows = 100'000;
constexpr size_t kMostCommonValues = 16;
constexpr size_t kHistogramBuckets = 32;

// Calls `visit` with each value of an integer or float column, and not at all for any other.
void for_each_number(const arrow::Array& cells, auto visit) {
  const auto each = [&](auto numbers) {
    for (size_t row = 0; row < numbers.size(); ++row) {
      if (cells.IsValid(row)) visit(static_cast<double>(numbers[row]));
    }
  };
  if (cells.type_id() == arrow::Type::INT64) each(values_of<int64_t>(cells));
  if (cells.type_id() == arrow::Type::DOUBLE) each(values_of<double>(cells));
}

// What one pass learns of a column. Distinct and frequent values are counted in every `stride`-th row.
class ColumnSummary {
 public:
  ColumnSummary(uint64_t stride, const QueryContext& context) : stride_(stride), reservation_(context.budget) {}

  Status add(const ArrayPtr& cells) {
    stats_.null_count += cells->null_count();
    for (int64_t row = 0; row < cells->length(); ++row, ++rows_) {
      if (cells->IsValid(row)) TRY(add_text(TRY(text_at(*cells, row))));
    }
    for_each_number(*cells, [&](double number) {
      stats_.min_numeric = std::fmin(stats_.min_numeric.value_or(number), number);
      stats_.max_numeric = std::fmax(stats_.max_numeric.value_or(number), number);
    });
    return {};
  }

  ColumnStats finish() && {
    const uint64_t sampled = std::max<uint64_t>((rows_ + stride_ - 1) / stride_, 1);
    const double estimate = std::round(static_cast<double>(rows_) * counts_.size() / sampled);
    stats_.ndv = stride_ == 1 ? counts_.size() : std::min<uint64_t>(estimate, rows_);
    stats_.most_common.resize(std::min(kMostCommonValues, counts_.size()));
    std::partial_sort_copy(
        counts_.begin(), counts_.end(), stats_.most_common.begin(), stats_.most_common.end(),
        [](const auto& a, const auto& b) { return std::tie(b.second, a.first) < std::tie(a.second, b.first); });
    return std::move(stats_);
  }

 private:
  Result<std::string_view> text_at(const arrow::Array& cells, int64_t row) {
    if (is_text(*cells.type())) return cell_at(*cells.data(), row).view();
    text_.clear();
    if (cells.type_id() == arrow::Type::INT64) {
      append_integer(text_, values_of<int64_t>(cells)[row]);
    } else {
      text_ = render_sql_expr(TRY(value_at(cells, row)));
    }
    return text_;
  }

  Status add_text(std::string_view text) {
    const std::string_view beginning = beginning_for_statistics(text);
    if (!has_value_ || beginning < stats_.min_value) stats_.min_value = beginning;
    if (!has_value_ || beginning > stats_.max_value) stats_.max_value = beginning;
    has_value_ = true;
    if (rows_ % stride_ > 0) return {};
    const auto [entry, is_new] = counts_.try_emplace(text_for_statistics(text));
    entry->second += stride_;
    return is_new ? reservation_.grow(sizeof *entry + 4 * sizeof(void*) + entry->first.capacity()) : Status();
  }

  const uint64_t stride_;
  MemoryReservation reservation_;  // for `counts_`
  uint64_t rows_ = 0;
  bool has_value_ = false;
  std::string text_;
  std::unordered_map<std::string, uint64_t> counts_;
  ColumnStats stats_;
};

Status for_each_morsel(const SnapshotPtr& table, int field, const QueryContext& context,
                       FunctionRef<Status(const ArrayPtr&)> visit) {
  return for_each_batch(*TRY(scan(table, {.columns = {field}, .context = &context})), context,
                        [&](const BatchPtr& batch) -> Result<Flow> {
                          TRY(visit(batch->column(0)));
                          return Flow::Continue;
                        });
}

// The buckets depend on the extremes, so a column of numbers is read a second time.
Status add_histogram(const SnapshotPtr& table, int field, ColumnStats& stats, const QueryContext& context) {
  if (!stats.min_numeric || !(*stats.min_numeric < *stats.max_numeric)) return {};
  const double least = *stats.min_numeric, width = (*stats.max_numeric - least) / kHistogramBuckets;
  for (size_t k = 0; k < kHistogramBuckets; ++k)
    stats.histogram.push_back({least + k * width, least + (k + 1) * width, 0});
  return for_each_morsel(table, field, context, [&](const ArrayPtr& cells) {
    for_each_number(*cells, [&](double number) {
      const double bucket = (number - least) / width;  // NaN goes into the first
      ++stats.histogram[bucket > 0 ? static_cast<size_t>(std::min<double>(bucket, kHistogramBuckets - 1)) : 0].count;
    });
    return Status();
  });
}

Result<ColumnStats> analyze_column(const SnapshotPtr& table, int field, const QueryContext& context) {
  ColumnSummary summary(std::max<uint64_t>(table->row_count() / kSampleRows, 1), context);
  TRY(for_each_morsel(table, field, context, [&](const ArrayPtr& cells) { return summary.add(cells); }));
  ColumnStats stats = std::move(summary).finish();
  TRY(add_histogram(table, field, stats, context));
  return stats;
}

}  // namespace

SchemaPtr analyze_schema() {
  const TypePtr &text = arrow::utf8(), &number = arrow::int64();
  return arrow::schema({arrow::field("column_name", text, false), arrow::field("column_type", text, false),
                        arrow::field("row_count", number, false), arrow::field("null_count", number, false),
                        arrow::field("ndv", number, false), arrow::field("min_value", text),
                        arrow::field("max_value", text)});
}

Result<QueryOutput> run(const statement::AnalyzeTable& analyze, Execution& execution) {
  const TablePtr table = TRY(resolve_table(analyze.table, *execution.state));
  const SnapshotPtr snapshot = TRY(table->snapshot());
  const arrow::FieldVector& fields = snapshot->arrow_schema()->fields();
  std::vector<ColumnStats> columns(fields.size());
  TRY(parallel_for(fields.size(), [&](size_t field) -> Status {
    columns[field] = TRY(analyze_column(snapshot, field, execution.context));
    return {};
  }));

  TableStats stats{.row_count = snapshot->row_count()};
  std::vector<std::vector<Value>> rows;
  for (size_t field = 0; field < fields.size(); ++field) {
    const ColumnStats& column = stats.columns[fields[field]->name()] = std::move(columns[field]);
    rows.push_back({Value::string(fields[field]->name()), Value::string(type_name(*fields[field]->type())),
                    Value::int64(stats.row_count), Value::int64(column.null_count), Value::int64(column.ndv),
                    Value::string(column.min_value), Value::string(column.max_value)});
  }
  store_table_stats(*table, snapshot, std::move(stats));
  return QueryOutput::of_rows(analyze_schema(), rows);
}

}  // namespace corvane
