#include "storage/on_demand/mmap_scan/scan.h"

#include <cmath>
#include <cstdlib>

#include "base/numbers.h"
#include "data/keys/comparable_column.h"
#include "storage/on_demand/format/stored_column.h"
#include "storage/on_demand/format/unpacked_size.h"
#include "storage/on_demand/format/zone_map.h"
#include "storage/on_demand/mmap_scan/gather.h"
#include "storage/on_demand/mmap_scan/whole_table.h"
#include "storage/on_demand/snapshot/blob_store.h"

namespace corvane {
namespace {

// The vectors of a batch take about this much, and stay in a core's cache.
constexpr uint64_t kVectorBytesPerBatch = 1 << 19;
// Rows are cut apart where one column's text, or its blobs, would be longer. Arrow's end at 2 GiB.
constexpr uint64_t kMostTextBytes = 1 << 30, kMostBlobBytes = 64 << 20;
// Under a row bound the first morsel is no longer than this, or than the bound, and each next one four times as long.
constexpr uint64_t kFirstMorselRows = 1024;
// While no more rows than this are missing, all are decoded and the gaps closed afterwards.
constexpr uint64_t kRowsPerGap = 256;
// Finding and gathering a row by its id costs about as much as scanning this many.
constexpr uint64_t kCostOfLookup = 32;

std::vector<int> columns_read(const ScanRequest& request) {
  std::vector<int> columns = request.filter.columns();
  for (const int column : request.columns) {
    if (std::ranges::find(columns, column) == columns.end()) columns.push_back(column);
  }
  return columns;
}

// A multiple of 64, so that morsels begin at whole words of bitmaps and packed integers.
uint32_t rows_per_batch(const TableSnapshot& table, std::span<const int> columns) {
  uint64_t vector_bytes = 1;
  for (const int column : columns) {
    const VectorType* vectors = as_vector_type(*table.arrow_schema()->field(column)->type());
    if (vectors) vector_bytes += vectors->storage_type()->byte_width();
  }
  return std::clamp<uint64_t>(kVectorBytesPerBatch / vector_bytes / 64 * 64, 64, kBatchRows);
}

bool reads_vectors(const TableSnapshot& table, std::span<const int> columns) {
  return std::ranges::any_of(columns,
                             [&](int column) { return as_vector_type(*table.arrow_schema()->field(column)->type()); });
}

// `CORV_SCAN_BUFFER_MB` in bytes. What is no number, 0 or too large sets no limit.
uint64_t read_scan_buffer_limit() {
  const char* setting = std::getenv("CORV_SCAN_BUFFER_MB");
  const uint64_t megabytes = parse_unsigned(trim(setting ? setting : "")).value_or(0);
  return megabytes == 0 || megabytes > (UINT64_MAX >> 20) ? UINT64_MAX : megabytes << 20;
}

uint64_t blob_bytes(const arrow::Array& cells) {
  uint64_t size = 0;
  for (const std::optional<std::string_view> cell : static_cast<const arrow::BinaryArray&>(cells)) {
    const std::optional<BlobDescriptor> blob = cell ? BlobDescriptor::parse(*cell) : std::nullopt;
    if (blob) size += std::min(blob->blob_length, kMostBlobBytes);
  }
  return size;
}

using ZoneExtremes = std::pair<Value, Value>;

bool is_less(const Value& a, const Value& b) {
  if (a.is_float()) return a.as_float64() < b.as_float64();
  return a.is_signed() ? a.as_int64() < b.as_int64() : a.as_bytes() < b.as_bytes();
}

// Of the numbers or texts, NULL and NaN aside.
std::optional<ZoneExtremes> extremes_of(const ArrayPtr& values) {
  if (values->length() == 0) return std::nullopt;
  const Result<ArrayPtr> compared = comparable(values);
  if (!compared) return std::nullopt;
  const ComparableColumn column(*compared);
  std::optional<std::pair<size_t, size_t>> rows;
  const auto is_less = [&](size_t a, size_t b) {
    if (column.kind() == ComparableColumn::Kind::Integer) return column.integers()[a] < column.integers()[b];
    if (column.kind() == ComparableColumn::Kind::Float) return column.floats()[a] < column.floats()[b];
    return column.bytes(a) < column.bytes(b);
  };
  for (size_t row = 0; row < column.size(); ++row) {
    if (column.is_null(row) || (column.kind() == ComparableColumn::Kind::Float && std::isnan(column.floats()[row])))
      continue;
    if (!rows) rows.emplace(row, row);
    if (is_less(row, rows->first)) rows->first = row;
    if (is_less(rows->second, row)) rows->second = row;
  }
  if (!rows) return std::nullopt;
  const auto value_of = [&](size_t row) {
    if (column.kind() == ComparableColumn::Kind::Integer) return Value::int64(column.integers()[row]);
    if (column.kind() == ComparableColumn::Kind::Float) return Value::float64(column.floats()[row]);
    return Value::string(std::string(column.bytes(row)));
  };
  return ZoneExtremes(value_of(rows->first), value_of(rows->second));
}

// What a zone map says of a column, and its changed cells with it.
ZoneExtremes widened(const ZoneExtremes& zone, const Overlay& overlay, int column) {
  const Result<Overlay::Cells> cells = overlay.cells(column);
  const std::optional<ZoneExtremes> changed = cells ? extremes_of(cells->values) : std::nullopt;
  if (!changed) return zone;
  return {std::min(zone.first, changed->first, is_less), std::max(zone.second, changed->second, is_less)};
}

// `array` without the rows in `missing`, which are ascending and few: all between them is copied as it lies.
Result<ArrayPtr> without_rows(const ArrayPtr& array, RowSpan missing) {
  arrow::ArrayVector pieces;
  int64_t next = 0;
  for (const int64_t row : missing) {
    if (row > next) pieces.push_back(array->Slice(next, row - next));
    next = row + 1;
  }
  if (next < array->length()) pieces.push_back(array->Slice(next));
  return concatenate(array->type(), pieces);
}

// Consecutive rows of one segment.
struct Morsel {
  uint32_t segment;
  uint32_t first;
  uint32_t count;
  uint64_t unpacked_size = 0;
};

// The columns of one morsel. What a filter has decoded whole is not decoded again.
class MorselColumns {
 public:
  MorselColumns(const TableSnapshot& table, Morsel morsel) : table_(table), morsel_(morsel) {}

  Result<ArrayPtr> operator()(int column, const Selection* rows, bool nulls_only) {
    const auto known = std::ranges::find(whole_, column, &std::pair<int, ArrayPtr>::first);
    if (!rows && known != whole_.end()) return known->second;
    const RowChoice choice = rows ? RowChoice(*rows, morsel_.first) : RowChoice(morsel_.first, morsel_.count);
    ArrayPtr array = TRY(table_.column(morsel_.segment, column, choice));
    if (is_blob_column(table_, column)) {
      if (nulls_only) return array;
      array = TRY(resolve_blobs(table_.path(), array));
    }
    if (!rows) whole_.emplace_back(column, array);
    return array;
  }

 private:
  const TableSnapshot& table_;
  const Morsel morsel_;
  std::vector<std::pair<int, ArrayPtr>> whole_;
};

// Goes through the segments that may hold a row that passes.
class SegmentScan final : public BatchSource {
 public:
  SegmentScan(SnapshotPtr table, ScanRequest request)
      : BatchSource(projected_schema(*table, request.columns)),
        table_(std::move(table)),
        request_(std::move(request)),
        columns_read_(columns_read(request_)),
        batch_rows_(rows_per_batch(*table_, columns_read_)),
        buffer_limit_(reads_vectors(*table_, columns_read_) ? read_scan_buffer_limit() : UINT64_MAX) {}

  Result<size_t> next_run() override {
    if (!std::exchange(begun_, true)) plan_morsels();
    run_begin_ = run_end_;
    uint64_t unpacked = 0;
    for (; run_end_ < morsels_.size(); ++run_end_) {
      unpacked += morsels_[run_end_].unpacked_size;
      if (unpacked > buffer_limit_ && unpacked > morsels_[run_end_].unpacked_size) break;
    }
    return run_end_ - run_begin_;
  }

  Status read(size_t index, BatchSink sink) override {
    const Morsel& morsel = morsels_[run_begin_ + index];
    // Held meanwhile, so that a compressed body which the cache lets go is not unpacked for each batch anew.
    const RowGroupPtr& group = table_->segment(morsel.segment).group();
    const RowGroupViewPtr view = group && !columns_read_.empty() ? TRY(group->view()) : nullptr;
    for (uint32_t done = 0; done < morsel.count; done += batch_rows_) {
      const uint32_t count = std::min(batch_rows_, morsel.count - done);
      TRY(read_in_parts({morsel.segment, morsel.first + done, count}, view.get(), sink));
    }
    return {};
  }

  std::optional<WholeTable> as_whole_table() const {
    if (!request_.filter.keeps_all() || request_.row_bound) return std::nullopt;
    return WholeTable{table_, request_.columns};
  }

 private:
  // A compressed row group is one morsel: threads that shared it would each unpack all of it.
  void plan_morsels() {
    const uint64_t bound = request_.row_bound.value_or(UINT64_MAX);
    uint64_t morsel_rows = std::bit_ceil(std::clamp(bound, kFirstMorselRows, uint64_t{kBatchRows}));
    uint64_t certain_rows = 0;
    for (uint32_t index = 0; index < table_->segment_count() && certain_rows < bound; ++index) {
      const Segment& segment = table_->segment(index);
      if (segment.live_rows() == 0 || !may_match(*table_, segment, request_.filter)) continue;
      const uint64_t unpacked = segment.group() && !columns_read_.empty() ? unpacked_size(*segment.group()) : 0;
      for (uint32_t first = 0; first < segment.rows(); first += morsels_.back().count) {
        const uint64_t rest = segment.rows() - first, most = std::min<uint64_t>(morsel_rows, batch_rows_);
        const uint64_t count = unpacked > 0 ? rest : std::min(rest, most);
        morsels_.push_back({index, first, static_cast<uint32_t>(count), unpacked});
        morsel_rows = std::min<uint64_t>(4 * morsel_rows, batch_rows_);
      }
      if (request_.filter.keeps_all()) certain_rows += segment.live_rows();
    }
  }

  Result<bool> is_too_long(Morsel morsel, const RowGroupView* view) const {
    for (const int column : columns_read_) {
      if (view && column > 0 && view->body_size() > kMostTextBytes) {
        const StoredColumn* stored = TRY(view->column(column - 1));
        if (stored && stored->text_size(morsel.first, morsel.count) > kMostTextBytes) return true;
      }
      if (is_blob_column(*table_, column) &&
          blob_bytes(*TRY(table_->column(morsel.segment, column, {morsel.first, morsel.count}))) > kMostBlobBytes) {
        return true;
      }
    }
    return false;
  }

  Status read_in_parts(Morsel morsel, const RowGroupView* view, BatchSink sink) const {
    if (morsel.count == 1 || !TRY(is_too_long(morsel, view))) return read_batch(morsel, sink);
    const uint32_t half = morsel.count / 2;
    TRY(read_in_parts({morsel.segment, morsel.first, half}, view, sink));
    return read_in_parts({morsel.segment, morsel.first + half, morsel.count - half}, view, sink);
  }

  Status read_batch(Morsel morsel, BatchSink sink) const {
    const uint64_t bound = request_.row_bound.value_or(UINT64_MAX);
    const uint8_t* deleted = table_->segment(morsel.segment).deletion_bits();
    const bool all_pass = !deleted && request_.filter.keeps_all();
    if (all_pass) morsel.count = std::min<uint64_t>(morsel.count, bound);

    MorselColumns columns(*table_, morsel);
    uint64_t count = morsel.count;
    Selection rows, missing;
    if (!all_pass) {
      Bitmap passing = deleted ? Bitmap::copy_of(deleted, morsel.first, morsel.count) : Bitmap(morsel.count, false);
      passing.invert();
      TRY(request_.filter.narrow(passing, columns));
      count = std::min<uint64_t>(passing.count(), bound);
      if (count == 0) return {};
      if (count < morsel.count && !request_.columns.empty()) {
        rows = passing.rows();
        rows.resize(count);
        if (morsel.count - count <= morsel.count / kRowsPerGap) {
          passing.invert();
          missing = passing.rows();
        }
      }
    }
    arrow::ArrayVector arrays;
    arrays.reserve(request_.columns.size());
    const bool closes_gaps = !missing.empty() && missing.size() + count == morsel.count;
    for (const int column : request_.columns) {
      const bool reads_all = rows.empty() || (closes_gaps && !is_blob_column(*table_, column));
      const ArrayPtr array = TRY(columns(column, reads_all ? nullptr : &rows, false));
      arrays.push_back(rows.empty() || !reads_all ? array : TRY(without_rows(array, missing)));
    }
    return sink(make_batch(schema(), count, std::move(arrays)));
  }

  const SnapshotPtr table_;
  const ScanRequest request_;
  const std::vector<int> columns_read_;
  const uint32_t batch_rows_;
  const uint64_t buffer_limit_;  // for what the morsels of a run unpack
  std::vector<Morsel> morsels_;
  size_t run_begin_ = 0, run_end_ = 0;
  bool begun_ = false;
};

// Goes straight to the rows whose ids the filter lists.
class LookupScan final : public BatchSource {
 public:
  LookupScan(SnapshotPtr table, ScanRequest request, ScanPredicate::Lookup lookup)
      : BatchSource(projected_schema(*table, request.columns)),
        table_(std::move(table)),
        request_(std::move(request)),
        lookup_(std::move(lookup)) {
    // Any blob may be large, and nothing says so before it is read.
    const bool reads_blobs = std::ranges::any_of(request_.columns, [&](int i) { return is_blob_column(*table_, i); });
    batch_rows_ = reads_blobs ? 1 : std::min<size_t>(rows_per_batch(*table_, request_.columns), kFirstMorselRows);
  }

  Result<size_t> next_run() override {
    if (std::exchange(begun_, true)) return 0;
    positions_ = TRY(locate(*table_, {reinterpret_cast<const RowId*>(lookup_.values.data()), lookup_.values.size()}));
    std::ranges::sort(positions_);
    return (positions_.size() + batch_rows_ - 1) / batch_rows_;
  }

  Status read(size_t morsel, BatchSink sink) override {
    std::span<const RowPosition> positions = std::span(positions_).subspan(morsel * batch_rows_);
    positions = positions.first(std::min(batch_rows_, positions.size()));
    Vector<RowPosition> passing;
    if (!lookup_.rest.keeps_all()) {
      const Selection rows = TRY(lookup_.rest.match(positions.size(), [&](int column) -> Result<ArrayPtr> {
        return TRY(gather_columns(*table_, positions, {&column, 1}))[0];
      }));
      if (rows.empty()) return {};
      for (const uint32_t row : rows) passing.push_back(positions[row]);
      positions = passing;
    }
    arrow::ArrayVector arrays = TRY(gather_columns(*table_, positions, request_.columns));
    return sink(make_batch(schema(), positions.size(), std::move(arrays)));
  }

 private:
  const SnapshotPtr table_;
  const ScanRequest request_;
  const ScanPredicate::Lookup lookup_;
  size_t batch_rows_;
  Vector<RowPosition> positions_;
  bool begun_ = false;
};

}  // namespace

std::optional<WholeTable> as_whole_table(const BatchSource& source) {
  const auto* scan = dynamic_cast<const SegmentScan*>(&source);
  return scan ? scan->as_whole_table() : std::nullopt;
}

bool may_match(const TableSnapshot& table, const Segment& segment, const ScanPredicate& predicate) {
  return predicate.may_match([&](int column) -> ScanPredicate::Extremes {
    if (column == 0) return std::pair(Value::uint64(segment.min_id()), Value::uint64(segment.max_id()));
    if (!segment.group()) return std::nullopt;
    ScanPredicate::Extremes zone =
        zone_extremes(segment.group()->entry().zone_map, column - 1, table.schema()->columns[column - 1].type);
    if (!zone || !segment.has_changes(column)) return zone;
    return widened(*zone, segment.overlay(), column);
  });
}

Result<SourcePtr> scan(SnapshotPtr table, ScanRequest request) {
  std::optional<ScanPredicate::Lookup> lookup = request.filter.as_lookup(0);
  if (lookup && lookup->values.size() <= 1 + table->row_count() / kCostOfLookup) {
    return std::make_unique<LookupScan>(std::move(table), std::move(request), std::move(*lookup));
  }
  return std::make_unique<SegmentScan>(std::move(table), std::move(request));
}

}  // namespace corvane
