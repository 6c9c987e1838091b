#include "storage/on_demand/write/group_plan.h"

#include <numeric>

#include "data/bitmap.h"
#include "data/concatenation.h"
#include "data/vector_codec.h"

namespace corvane {
namespace {

uint64_t row_bytes(const Segment& segment) {
  return (segment.byte_size() + segment.overlay().byte_size()) / segment.rows() + 1;
}

bool is_untouched_row_group(const Segment& segment) {
  return segment.group() && segment.deleted_rows() == 0 && segment.overlay().empty();
}

// The row behind the `count` next live ones from `begin` on.
uint32_t skip_live_rows(const Segment& segment, uint32_t begin, uint32_t count) {
  if (segment.deleted_rows() == 0) return begin + count;
  for (; count > 0; ++begin) count -= !segment.is_deleted(begin);
  return begin;
}

// Nothing where they are all the rows of its range.
Result<std::optional<Selection>> rows_of(const TableSnapshot& table, const Piece& piece) {
  const Segment& segment = table.segment(piece.segment);
  const uint32_t count = piece.end - piece.begin;
  const bool takes_all_ids = piece.least_id <= segment.min_id() && segment.max_id() <= piece.greatest_id;
  if (segment.deleted_rows() == 0 && takes_all_ids) return std::nullopt;

  Bitmap wanted(count, true);
  if (!takes_all_ids) {
    const ArrayPtr column = TRY(table.column(piece.segment, 0, {piece.begin, count}));
    const std::span<const RowId> ids = values_of<RowId>(*column);
    wanted =
        Bitmap::from(count, [&](size_t row) { return piece.least_id <= ids[row] && ids[row] <= piece.greatest_id; });
  }
  if (segment.deleted_rows() > 0) wanted.remove(Bitmap::copy_of(segment.deletion_bits(), piece.begin, count));
  return wanted.rows();
}

class Planner {
 public:
  Planner(const TableSnapshot& table, uint32_t rows_per_group) : table_(table), rows_per_group_(rows_per_group) {}

  void add(uint32_t index) {
    const Segment& segment = table_.segment(index);
    if (is_untouched_row_group(segment) && segment.rows() >= rows_per_group_ / 2 && segment.rows() <= rows_per_group_) {
      groups_.push_back(plan_as_it_is(table_, index));
      is_open_ = false;
      return;
    }
    const uint64_t width = row_bytes(segment);
    for (uint32_t begin = 0, left = segment.live_rows(); left > 0;) {
      if (!is_open_) groups_.emplace_back();
      PlannedGroup& group = groups_.back();
      const uint64_t room = std::min(rows_per_group_ - group.rows, (kMostGroupBytes - group.bytes) / width + 1);
      const uint32_t count = std::min<uint64_t>(left, room);
      const uint32_t end = count == left ? segment.rows() : skip_live_rows(segment, begin, count);
      group.pieces.push_back({index, std::exchange(begin, end), end});
      group.rows += count;
      group.bytes += count * width;
      left -= count;
      is_open_ = group.rows < rows_per_group_ && group.bytes < kMostGroupBytes;
    }
  }

  // Segments whose id ranges overlap are cut by ids, not by rows.
  Status add_overlapping(std::span<const uint32_t> segments) {
    RowIds ids;
    uint64_t width = 1;
    for (const uint32_t index : segments) {
      const GroupRows live = TRY(read_planned(table_, plan_as_it_is(table_, index), std::vector<ColumnSource>()));
      ids.insert(ids.end(), live.ids.begin(), live.ids.end());
      width = std::max(width, row_bytes(table_.segment(index)));
    }
    std::ranges::sort(ids);

    const size_t most_rows = std::min<uint64_t>(rows_per_group_, kMostGroupBytes / width + 1);
    for (size_t first = 0, end; first < ids.size(); first = end) {
      const RowId greatest = ids[std::min(first + most_rows, ids.size()) - 1];
      end = std::ranges::upper_bound(ids, greatest) - ids.begin();
      PlannedGroup& group = groups_.emplace_back(PlannedGroup{{}, end - first, (end - first) * width});
      for (const uint32_t index : segments) {
        const Segment& segment = table_.segment(index);
        if (segment.max_id() < ids[first] || segment.min_id() > greatest) continue;
        group.pieces.push_back({index, 0, segment.rows(), ids[first], greatest});
      }
    }
    is_open_ = false;
    return {};
  }

  std::vector<PlannedGroup> finish() && { return std::move(groups_); }

 private:
  const TableSnapshot& table_;
  const uint64_t rows_per_group_;
  std::vector<PlannedGroup> groups_;
  bool is_open_ = false;  // the last group has room
};

Result<BatchPtr> read_columns(const TableSnapshot& table, uint32_t segment, RowChoice rows, const ColumnPlan& plan) {
  arrow::FieldVector fields;
  arrow::ArrayVector columns;
  for (size_t index = 0; index < (plan ? plan->size() : table.schema()->columns.size()); ++index) {
    const ColumnSource source = plan ? (*plan)[index] : ColumnSource{index};
    ArrayPtr column = TRY(table.column(segment, source.column + 1, rows));
    if (source.codec) column = TRY(recode_vectors(column, *source.codec));
    fields.push_back(arrow::field({}, logical_type(column->type())));
    columns.push_back(std::move(column));
  }
  return make_batch(arrow::schema(std::move(fields)), rows.size(), std::move(columns));
}

// In several batches where one column has too much text for an array.
Status read_piece(const TableSnapshot& table, uint32_t segment, RowChoice rows, const ColumnPlan& plan,
                  GroupRows& out) {
  const uint32_t first = rows[0], count = rows[rows.size() - 1] - first + 1;
  for (int column = 1; column < table.arrow_schema()->num_fields(); ++column) {
    if (rows.size() == 1 || !TRY(table.segment(segment).is_too_long(column, first, count))) continue;
    const uint32_t half = rows.size() / 2;
    TRY(read_piece(table, segment, rows.part(0, half), plan, out));
    return read_piece(table, segment, rows.part(half, rows.size() - half), plan, out);
  }
  const ArrayPtr ids = TRY(table.column(segment, 0, rows));
  out.ids.insert(out.ids.end(), values_of<RowId>(*ids).begin(), values_of<RowId>(*ids).end());
  out.batches.push_back(TRY(read_columns(table, segment, rows, plan)));
  return {};
}

Status sort_by_id(GroupRows& rows) {
  rows.is_reordered = true;
  Selection order(rows.ids.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](uint32_t row) { return rows.ids[row]; });
  std::ranges::sort(rows.ids);
  const BatchPtr whole = TRY(line_up(rows.batches[0]->schema(), rows.batches));
  rows.batches.clear();
  return take_in_batches(whole, order, [&](const BatchPtr& batch) {
    rows.batches.push_back(batch);
    return Status();
  });
}

}  // namespace

PlannedGroup plan_as_it_is(const TableSnapshot& table, uint32_t index) {
  const Segment& segment = table.segment(index);
  return {{{index, 0, segment.rows()}}, segment.live_rows(), segment.live_rows() * row_bytes(segment)};
}

Result<std::vector<PlannedGroup>> plan_row_groups(const TableSnapshot& table, size_t first_segment,
                                                  uint32_t rows_per_group) {
  std::vector<uint32_t> segments;
  for (size_t index = first_segment; index < table.segment_count(); ++index) {
    if (table.segment(index).live_rows() > 0) segments.push_back(index);
  }
  std::ranges::stable_sort(segments, {}, [&](uint32_t index) { return table.segment(index).min_id(); });

  Planner planner(table, rows_per_group);
  for (size_t first = 0, end; first < segments.size(); first = end) {
    RowId greatest = table.segment(segments[first]).max_id();
    for (end = first + 1; end < segments.size() && table.segment(segments[end]).min_id() <= greatest; ++end) {
      greatest = std::max(greatest, table.segment(segments[end]).max_id());
    }
    if (end == first + 1 && !table.segment(segments[first]).has_unordered_ids()) {
      planner.add(segments[first]);
    } else {
      TRY(planner.add_overlapping(std::span(segments).subspan(first, end - first)));
    }
  }
  return std::move(planner).finish();
}

RowGroupPtr untouched_row_group(const TableSnapshot& table, const PlannedGroup& group) {
  const Segment& segment = table.segment(group.pieces[0].segment);
  const bool is_whole = group.pieces.size() == 1 && group.rows == segment.rows();
  return is_whole && is_untouched_row_group(segment) ? segment.group() : nullptr;
}

Result<GroupRows> read_planned(const TableSnapshot& table, const PlannedGroup& group, const ColumnPlan& columns) {
  GroupRows rows;
  rows.ids.reserve(group.rows);
  for (const Piece& piece : group.pieces) {
    const std::optional<Selection> some = TRY(rows_of(table, piece));
    if (some && some->empty()) continue;
    const RowChoice choice = some ? RowChoice(*some, piece.begin) : RowChoice(piece.begin, piece.end - piece.begin);
    TRY(read_piece(table, piece.segment, choice, columns, rows));
  }
  if (rows.ids.size() != group.rows)
    return invalid_data("Corrupt Corv file: ids lie outside their range: ", table.path());
  if (!std::ranges::is_sorted(rows.ids)) TRY(sort_by_id(rows));
  return rows;
}

}  // namespace corvane
