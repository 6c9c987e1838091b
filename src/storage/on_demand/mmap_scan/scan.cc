#include "storage/on_demand/mmap_scan/scan.h"

#include <cstdlib>
#include <map>
#include <numeric>

#include "base/environment.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "data/kept_rows.h"
#include "storage/on_demand/format/stored_column.h"
#include "storage/on_demand/format/unpacked_size.h"
#include "storage/on_demand/mmap_scan/gather.h"
#include "storage/on_demand/mmap_scan/lookup_scan.h"
#include "storage/on_demand/mmap_scan/segment_extremes.h"
#include "storage/on_demand/mmap_scan/whole_table.h"
#include "storage/on_demand/snapshot/blob_store.h"

namespace corvane {
namespace {

// Rows are cut apart where the blobs of one column would be longer.
constexpr uint64_t kMostBlobBytes = 64 << 20;
// Under a row bound the first morsel is no longer than this, or than the bound, and each next one four times as long.
constexpr uint64_t kFirstMorselRows = crossover(1024);
// As long as this share of the rows passes, all are decoded and the gaps closed afterwards.
constexpr double kShareWorthDecodingAll = 0.75;
// Finding and gathering a row by its id costs about as much as scanning this many.
constexpr uint64_t kCostOfLookup = 32;

std::vector<int> columns_read(const ScanRequest& request) {
  std::vector<int> columns = request.filter.columns();
  for (const int column : request.columns) {
    if (std::ranges::find(columns, column) == columns.end()) columns.push_back(column);
  }
  return columns;
}

bool reads_vectors(const TableSnapshot& table, std::span<const int> columns) {
  return std::ranges::any_of(columns,
                             [&](int column) { return as_vector_type(*table.arrow_schema()->field(column)->type()); });
}

// `CORV_SCAN_BUFFER_MB` in bytes. What is no number, 0 or too large sets no limit.
uint64_t read_scan_buffer_limit() {
  const std::string setting = environment_variable("CORV_SCAN_BUFFER_MB").value_or("");
  const uint64_t megabytes = parse_unsigned(trim(setting)).value_or(0);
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

// Consecutive rows of one segment.
struct Morsel {
  uint32_t segment;
  uint32_t first;
  uint32_t count;
  uint64_t unpacked_size = 0;
};

// The columns of one morsel. What a filter has decoded whole is not decoded again.
class MorselColumns final : public ScanPredicate::Columns {
 public:
  MorselColumns(const TableSnapshot& table, Morsel morsel) : table_(table), morsel_(morsel) {}

  Result<ArrayPtr> read(int column, const Selection* rows, bool nulls_only) override {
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

  // Changed cells are tested by themselves, so that nothing need be copied to lay them over the others.
  Result<Bitmap> passing(int column, const ColumnPredicate& test) override {
    const Segment& segment = table_.segment(morsel_.segment);
    if (column == 0 || !segment.group() || is_blob_column(table_, column)) return Columns::passing(column, test);
    const RowGroupViewPtr view = TRY(segment.group()->view());
    const bool has_changes = segment.has_changes(column);
    std::optional<Bitmap> rows;
    if (has_changes) rows = TRY(passing_if_replaced(*view, column, test));
    if (rows) return *std::move(rows);
    rows = TRY(view->passing_by_code(column - 1, test, morsel_.first, morsel_.count));
    if (!has_changes) return rows ? *std::move(rows) : Columns::passing(column, test);

    ChangedColumn& known = changed_[column];
    if (!rows && !known.stored) known.stored = TRY(decode(*view, column, {morsel_.first, morsel_.count}));
    if (!rows) rows = TRY(test.passing(*known.stored));
    Overlay::Cells& changes = known.changes;
    if (!changes.values) changes = TRY(segment.overlay().changes_in(column, morsel_.first, morsel_.count));
    const Bitmap passing = TRY(test.passing(*changes.values));
    for (size_t i = 0; i < changes.rows.size(); ++i) {
      passing[i] ? rows->set(changes.rows[i]) : rows->clear(changes.rows[i]);
    }
    return *std::move(rows);
  }

 private:
  // What several tests of a column with changes share.
  struct ChangedColumn {
    std::optional<Overlay::Replacement> replacement;
    Overlay::Cells changes;  // where there is no replacement
    ArrayPtr stored;         // without the cells that the replacement has
  };

  // Where most cells have changed, only the others are decoded and tested, as a test of replaced texts may cost many
  // times that of the present ones. `nullopt` where fewer have.
  Result<std::optional<Bitmap>> passing_if_replaced(const RowGroupView& view, int column, const ColumnPredicate& test) {
    auto& [replacement, changes, stored] = changed_[column];
    if (!replacement && !changes.values) {
      const Overlay& overlay = table_.segment(morsel_.segment).overlay();
      replacement = TRY(overlay.replacement(column, morsel_.first, morsel_.count));
      const bool is_whole = replacement && replacement->values->length() == morsel_.count;
      if (is_whole) whole_.emplace_back(column, replacement->values);
    }
    if (!replacement) return std::nullopt;

    Bitmap rows = replacement->rows, others = replacement->rows;
    rows.keep_among(TRY(test.passing(*replacement->values)));
    others.invert();
    if (others.count() == 0) return rows;
    if (!stored) stored = TRY(decode(view, column, {others.rows(), morsel_.first}));
    others.keep_among(TRY(test.passing(*stored)));
    rows.add(others);
    return rows;
  }

  Result<ArrayPtr> decode(const RowGroupView& view, int column, RowChoice rows) const {
    return view.decode(column - 1, table_.arrow_schema()->field(column)->type(), rows);
  }

  const TableSnapshot& table_;
  const Morsel morsel_;
  std::vector<std::pair<int, ArrayPtr>> whole_;
  std::map<int, ChangedColumn> changed_;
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
        buffer_limit_(reads_vectors(*table_, columns_read_) ? read_scan_buffer_limit() : UINT64_MAX),
        may_close_gaps_(
            !reads_vectors(*table_, request_.columns) &&
            std::ranges::none_of(request_.columns, [&](int column) { return is_blob_column(*table_, column); })) {
    if (request_.skipped && request_.filter.keeps_all()) skip_rows(*request_.skipped);
  }

  Result<size_t> next_run() override {
    if (!std::exchange(begun_, true)) plan_morsels();
    run_begin_ = run_end_;
    uint64_t unpacked = 0;
    for (; run_end_ < morsels_.size(); ++run_end_) {
      unpacked += morsels_[run_end_].unpacked_size;
      if (unpacked > buffer_limit_ && unpacked > morsels_[run_end_].unpacked_size) break;
    }
    if (request_.top && run_end_ - run_begin_ == morsels_.size())
      request_.top->best_first = rank_morsels(*request_.top);
    return run_end_ - run_begin_;
  }

  Status read(size_t index, BatchSink sink) override {
    const Morsel& morsel = morsels_[run_begin_ + index];
    if (request_.top && !TRY(may_want(morsel.segment, index, *request_.top))) return {};
    // Held meanwhile, so that a compressed body which the cache lets go is not unpacked for each batch anew.
    const RowGroupPtr& group = table_->segment(morsel.segment).group();
    const RowGroupViewPtr view = group && !columns_read_.empty() ? TRY(group->view()) : nullptr;
    const ScanPredicate filter = undecided_filter(morsel.segment, view.get());
    for (uint32_t done = 0; done < morsel.count; done += batch_rows_) {
      const uint32_t count = std::min(batch_rows_, morsel.count - done);
      TRY(read_in_parts({morsel.segment, morsel.first + done, count}, index, filter, sink));
    }
    if (view) read_ahead_behind(index, *view);
    return {};
  }

  std::optional<WholeTable> as_whole_table() const {
    if (!request_.filter.keeps_all() || request_.row_bound || request_.skipped) return std::nullopt;
    return WholeTable{table_, request_.columns};
  }

 private:
  // Begins behind whole segments, and further on in one without deleted rows.
  void skip_rows(SkippedRows& skipped) {
    uint64_t left = skipped.count;
    while (first_segment_ < table_->segment_count() && table_->segment(first_segment_).live_rows() <= left) {
      left -= table_->segment(first_segment_++).live_rows();
    }
    if (first_segment_ < table_->segment_count() && !table_->segment(first_segment_).deletion_bits()) {
      first_row_ = std::exchange(left, 0);
    }
    skipped.left_out = skipped.count - left;
    if (request_.row_bound) *request_.row_bound -= skipped.left_out;
  }

  // A compressed row group is one morsel: threads that shared it would each unpack all of it.
  void plan_morsels() {
    const uint64_t bound = request_.row_bound.value_or(UINT64_MAX);
    uint64_t morsel_rows = std::bit_ceil(std::clamp(bound, kFirstMorselRows, uint64_t{kBatchRows}));
    uint64_t certain_rows = 0;
    for (uint32_t index = first_segment_; index < table_->segment_count() && certain_rows < bound; ++index) {
      const Segment& segment = table_->segment(index);
      if (segment.live_rows() == 0 || !may_match(*table_, segment, request_.filter)) continue;
      // Asking costs a cold file a page for each row group, one after the other.
      const bool is_one_morsel = segment.rows() <= std::min<uint64_t>(morsel_rows, batch_rows_);
      const bool asks = segment.group() && !columns_read_.empty() && !(is_one_morsel && buffer_limit_ == UINT64_MAX);
      const uint64_t unpacked = asks ? unpacked_size(*segment.group()) : 0;
      const uint32_t begin = index == first_segment_ ? first_row_ : 0;
      for (uint32_t first = begin; first < segment.rows(); first += morsels_.back().count) {
        const uint64_t rest = segment.rows() - first, most = std::min<uint64_t>(morsel_rows, batch_rows_);
        const uint64_t count = unpacked > 0 ? rest : std::min(rest, most);
        morsels_.push_back({index, first, static_cast<uint32_t>(count), unpacked});
        morsel_rows = std::min<uint64_t>(4 * morsel_rows, batch_rows_);
      }
      if (request_.filter.keeps_all()) certain_rows += segment.live_rows() - begin;
    }
  }

  // By the first value that the zone maps allow. Segments without one come before all others.
  std::vector<uint32_t> rank_morsels(const TopRows& top) const {
    std::vector<std::optional<Value>> first_values(table_->segment_count());
    for (const Morsel& morsel : morsels_) {
      if (morsel.first > 0) continue;
      const ScanPredicate::Extremes zone = extremes_in(*table_, table_->segment(morsel.segment), top.column);
      if (zone) first_values[morsel.segment] = top.descending ? zone->second : zone->first;
    }
    std::vector<uint32_t> ranked(morsels_.size());
    std::iota(ranked.begin(), ranked.end(), 0);
    std::ranges::stable_sort(ranked, [&](uint32_t a, uint32_t b) {
      const std::optional<Value>&first = first_values[morsels_[a].segment], &second = first_values[morsels_[b].segment];
      if (!first || !second) return !first && second;
      return top.descending ? is_less(*second, *first) : is_less(*first, *second);
    });
    return ranked;
  }

  // While the next morsels are computed, the system reads those behind them. Of a reader who may soon have enough, none.
  void read_ahead_behind(size_t index, const RowGroupView& view) const {
    const size_t next = run_begin_ + index + 2 * thread_count();
    if (next >= run_end_ || request_.row_bound || request_.top) return;
    if (const RowGroupPtr& group = table_->segment(morsels_[next].segment).group()) {
      group->read_ahead_as(view, columns_read_);
    }
  }

  // Whether a row of the segment may be among the first ones.
  Result<bool> may_want(uint32_t index, size_t morsel, const TopRows& top) const {
    const Segment& segment = table_->segment(index);
    const ScanPredicate::Extremes zone = extremes_in(*table_, segment, top.column);
    if (!zone || top.may_want(top.descending ? zone->second : zone->first, morsel)) return true;
    static const Value nan = Value::float64(std::numeric_limits<double>::quiet_NaN());
    const Outliers wanted{.nulls = top.nulls_first && top.may_want(Value(), morsel),
                          .nans = top.descending && zone->first.is_float() && top.may_want(nan, morsel)};
    const SoundSegments& sound = top.sound_segments;
    return has_outliers(segment, top.column, wanted, {index < sound.without_null, index < sound.without_nan});
  }

  Result<bool> is_too_long(Morsel morsel) const {
    for (const int column : columns_read_) {
      if (TRY(table_->segment(morsel.segment).is_too_long(column, morsel.first, morsel.count))) return true;
      if (is_blob_column(*table_, column) &&
          blob_bytes(*TRY(table_->column(morsel.segment, column, {morsel.first, morsel.count}))) > kMostBlobBytes) {
        return true;
      }
    }
    return false;
  }

  // The filter without what the zone maps prove for all rows of a segment. They say nothing about NULL and NaN, and a
  // text that is no UTF-8 is NULL.
  ScanPredicate undecided_filter(uint32_t index, const RowGroupView* view) const {
    const Segment& segment = table_->segment(index);
    if (!view) return request_.filter;
    return request_.filter.undecided([&](int column) -> ScanPredicate::Extremes {
      if (column > 0 && segment.has_changes(column)) return std::nullopt;
      ScanPredicate::Extremes extremes = extremes_in(*table_, segment, column);
      if (column == 0 || !extremes) return extremes;
      if (!extremes->first.is_signed()) return std::nullopt;
      const Result<const StoredColumn*> stored = view->column(column - 1);
      return stored && *stored && !(*stored)->has_nulls() ? extremes : std::nullopt;
    });
  }

  Status read_in_parts(Morsel part, size_t morsel, const ScanPredicate& filter, BatchSink sink) const {
    if (part.count == 1 || !TRY(is_too_long(part))) return read_batch(part, morsel, filter, sink);
    const uint32_t half = part.count / 2;
    TRY(read_in_parts({part.segment, part.first, half}, morsel, filter, sink));
    return read_in_parts({part.segment, part.first + half, part.count - half}, morsel, filter, sink);
  }

  // Clears the bits of the rows that the value of one column shows to be unwanted.
  Status keep_top(Bitmap& passing, size_t morsel, MorselColumns& columns) const {
    const TopRows& top = *request_.top;
    const size_t count = passing.count();
    if (count == 0 || !top.find_wanted) return {};
    const Selection rows = count < passing.size() ? passing.rows() : Selection();
    const ArrayPtr values = TRY(columns.read(top.column, rows.empty() ? nullptr : &rows, false));
    const std::optional<Bitmap> wanted = TRY(top.find_wanted(values, morsel));
    if (wanted) passing.keep_among(*wanted);
    return {};
  }

  Status read_batch(Morsel morsel, size_t number, const ScanPredicate& filter, BatchSink sink) const {
    const uint64_t bound = request_.row_bound.value_or(UINT64_MAX);
    const uint8_t* deleted = table_->segment(morsel.segment).deletion_bits();
    const bool all_pass = !deleted && filter.keeps_all() && !request_.top;
    if (all_pass) morsel.count = std::min<uint64_t>(morsel.count, bound);
    MorselColumns columns(*table_, morsel);
    const auto whole_column = [&](int column) { return columns.read(column, nullptr, false); };
    if (all_pass) return give(morsel.count, whole_column, sink);

    Bitmap passing = deleted ? Bitmap::copy_of(deleted, morsel.first, morsel.count) : Bitmap(morsel.count, false);
    passing.invert();
    TRY(filter.narrow(passing, columns));
    if (request_.top) TRY(keep_top(passing, number, columns));
    const uint64_t found = passing.count(), count = std::min(found, bound);
    if (count == 0) return {};
    if (count == morsel.count || request_.columns.empty()) return give(count, whole_column, sink);
    if (count == found && count >= kShareWorthDecodingAll * morsel.count && may_close_gaps_) {
      const auto read = [&](int column) -> Result<ArrayPtr> { return keep(TRY(whole_column(column)), passing); };
      return give(count, read, sink);
    }
    Selection rows = passing.rows();
    rows.resize(count);
    return give(
        count, [&](int column) { return columns.read(column, &rows, false); }, sink);
  }

  Status give(uint64_t rows, FunctionRef<Result<ArrayPtr>(int column)> read, BatchSink sink) const {
    arrow::ArrayVector arrays;
    arrays.reserve(request_.columns.size());
    for (const int column : request_.columns) arrays.push_back(TRY(read(column)));
    const BatchPtr batch = make_batch(schema(), rows, std::move(arrays));
    if (request_.context) request_.context->scanned_bytes += byte_size(*batch);
    return sink(batch);
  }

  const SnapshotPtr table_;
  ScanRequest request_;
  const std::vector<int> columns_read_;
  const uint32_t batch_rows_;
  const uint64_t buffer_limit_;  // for what the morsels of a run unpack
  const bool may_close_gaps_;    // blobs and vectors are better read row by row
  uint32_t first_segment_ = 0, first_row_ = 0;
  std::vector<Morsel> morsels_;
  size_t run_begin_ = 0, run_end_ = 0;
  bool begun_ = false;
};

}  // namespace

std::optional<WholeTable> as_whole_table(const BatchSource& source) {
  const auto* scan = dynamic_cast<const SegmentScan*>(&source);
  return scan ? scan->as_whole_table() : std::nullopt;
}

Result<SourcePtr> scan(SnapshotPtr table, ScanRequest request) {
  std::optional<ScanPredicate::Lookup> lookup = request.filter.as_lookup(0);
  if (lookup && lookup->values.size() <= 1 + table->row_count() / kCostOfLookup) {
    return lookup_scan(std::move(table), std::move(request), std::move(*lookup));
  }
  return std::make_unique<SegmentScan>(std::move(table), std::move(request));
}

}  // namespace corvane
