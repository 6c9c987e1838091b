#include "storage/on_demand/snapshot/snapshot_builder.h"

#include "base/parallel.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

// From here on a batch is worth a block of its own.
constexpr int64_t kRowsWorthKeeping = crossover(8192);
constexpr uint64_t kBytesWorthKeeping = crossover(8 << 20);
// Far below the 2 GiB at which a column of text ends.
constexpr uint64_t kBlockBytes = 256 << 20;
constexpr size_t kIdsPerTask = crossover(16'384);
// For fewer, the order of a segment's ids isn't worth finding out.
constexpr size_t kIdsWorthMeasuring = crossover(1024);

constexpr RowPosition kNowhere = {UINT32_MAX, 0};

arrow::ArrayVector slices(std::span<const ArrayPtr> columns, int64_t first, int64_t rows) {
  arrow::ArrayVector pieces;
  for (const ArrayPtr& column : columns) pieces.push_back(column->Slice(first, rows));
  return pieces;
}

bool is_consecutive(RowSpan numbers) { return numbers.back() - numbers.front() + 1 == numbers.size(); }

}  // namespace

SnapshotBuilder::SnapshotBuilder(Path path, FileSchemaPtr schema) : table_(std::make_shared<TableSnapshot>()) {
  const bool in_memory = is_memory_path(path);
  table_->shape_ = std::make_shared<TableSnapshot::Shape>(
      std::move(path), in_memory, nullptr,
      arrow::schema({arrow::field(std::string(kIdColumn), arrow::int64(), false)}));
  set_schema(std::move(schema));
}

void SnapshotBuilder::set_schema(FileSchemaPtr schema) {
  const auto shape = std::make_shared<TableSnapshot::Shape>(*table_->shape_);
  arrow::FieldVector fields = shape->arrow_schema->fields();
  fields.resize(1 + schema->columns.size());
  for (size_t index = 1; const SchemaColumn& column : schema->columns) {
    fields[index] = arrow::field(column.name, fields[index] ? fields[index]->type() : arrow_type_of(column.type));
    ++index;
  }
  shape->arrow_schema = arrow::schema(std::move(fields));
  shape->schema = std::move(schema);
  table_->shape_ = shape;
}

void SnapshotBuilder::add_columns_of(const FileSchema& schema) {
  const size_t known = table_->schema()->columns.size();
  if (schema.columns.size() <= known) return;
  const auto wider = std::make_shared<FileSchema>(*table_->schema());
  wider->columns.insert(wider->columns.end(), schema.columns.begin() + known, schema.columns.end());
  set_schema(wider);
}

Status SnapshotBuilder::note_dimension(size_t column, const TypePtr& type) {
  const VectorType* vector = as_vector_type(*type);
  if (!vector || vector->dimension() == 0) return {};
  const std::shared_ptr<arrow::Field>& field = table_->arrow_schema()->field(column + 1);
  const uint32_t dimension = as_vector_type(*field->type())->dimension();
  if (dimension == vector->dimension()) return {};
  if (dimension != 0) {
    return fail(ErrorKind::UnfitValue, "Vector column '", field->name(), "' has dimension ", dimension, ", got ",
                vector->dimension());
  }
  const auto shape = std::make_shared<TableSnapshot::Shape>(*table_->shape_);
  shape->arrow_schema = TRY(shape->arrow_schema->SetField(column + 1, field->WithType(type)));
  table_->shape_ = shape;
  return {};
}

void SnapshotBuilder::set_files(TableFiles files) { table_->files_ = std::make_shared<TableFiles>(std::move(files)); }

void SnapshotBuilder::note_id(RowId id) {
  // Only damage names an id beyond these, and the next ones would not fit the column `_id`.
  constexpr RowId kHighestId = RowId{1} << 62;
  if (id < kHighestId) table_->next_row_id_ = std::max(table_->next_row_id_, id + 1);
}

void SnapshotBuilder::set_segment(size_t index, Segment segment) {
  put(index, std::make_shared<const Segment>(std::move(segment)));
}

void SnapshotBuilder::add_segments(std::vector<Segment> segments) {
  const auto all = std::make_shared<const std::vector<Segment>>(std::move(segments));
  for (const Segment& segment : *all) put(table_->segment_count(), {all, &segment});
}

void SnapshotBuilder::put(size_t index, std::shared_ptr<const Segment> shared) {
  const Segment& segment = *shared;
  TableSnapshot& table = *table_;
  if (index < table.segment_count()) {
    table.row_count_ -= table.segment(index).live_rows();
    table.stored_rows_ -= table.segment(index).rows();
  }
  table.row_count_ += segment.live_rows();
  table.stored_rows_ += segment.rows();
  note_id(segment.max_id());

  // Only the last segment ever gets further ids.
  if (index + 1 >= table.segment_count() && index <= table.ordered_segments_) {
    const bool in_order = index == 0 || table.segment(index - 1).max_id() < segment.min_id();
    table.ordered_segments_ = in_order ? index + 1 : index;
  }
  table.segments_.set(index, std::move(shared));
}

void SnapshotBuilder::remove_segments(Segment::Source source) {
  TableSnapshot& table = *table_;
  size_t count = table.segment_count();
  for (; count > 0 && table.segment(count - 1).source() >= source; --count) {
    table.row_count_ -= table.segment(count - 1).live_rows();
    table.stored_rows_ -= table.segment(count - 1).rows();
  }
  table.segments_.truncate(count);
  table.ordered_segments_ = std::min(table.ordered_segments_, count);
}

Status SnapshotBuilder::append_rows(std::span<const ArrayPtr> columns, int64_t rows, RowGroupIds ids,
                                    Segment::Source source) {
  if (rows == 0) return {};
  const RowId* first_id = std::get_if<RowId>(&ids);
  if (rows > kBlockRows) {
    for (int64_t first = 0; first < rows; first += kBlockRows) {
      const int64_t count = std::min<int64_t>(kBlockRows, rows - first);
      const RowGroupIds some =
          first_id ? RowGroupIds(*first_id + first) : std::get<std::span<const RowId>>(ids).subspan(first, count);
      TRY(append_rows(slices(columns, first, count), count, some, source));
    }
    return {};
  }

  for (size_t column = 0; column < columns.size(); ++column) TRY(note_dimension(column, columns[column]->type()));
  const bool is_large = rows >= kRowsWorthKeeping || RowBlock::byte_size(columns) > kBytesWorthKeeping;
  if (is_large && first_id) {
    add_segment(Segment(RowBlock(columns, rows), *first_id, source));
    return {};
  }

  const size_t count = table_->segment_count();
  const Segment* last = count > 0 ? &table_->segment(count - 1) : nullptr;
  const bool extends_last = !is_large && last && last->source() == source && last->rows() + rows <= kBlockRows &&
                            last->byte_size() < kBlockBytes && last->can_grow();
  Segment segment = extends_last ? *last : Segment(source);
  TRY(segment.append(columns, rows, ids));
  set_segment(count - extends_last, std::move(segment));
  return {};
}

Status SnapshotBuilder::append_rows(const Batches& batches, RowId first_id, Segment::Source source,
                                    std::span<const RowId> listed) {
  for (size_t row = 0; const BatchPtr& batch : batches) {
    const size_t rows = batch->num_rows();
    if (rows == 0) continue;
    RowGroupIds ids = first_id + row;
    if (!listed.empty()) {
      const std::span<const RowId> own = listed.subspan(row, rows);  // ascending
      ids = own.back() - own.front() == rows - 1 ? RowGroupIds(own.front()) : RowGroupIds(own);
    }
    TRY(append_rows(batch->columns(), rows, ids, source));
    row += rows;
  }
  return {};
}

Result<RowId> SnapshotBuilder::change_segments(std::span<const RowId> ids,
                                               FunctionRef<Status(Segment&, const Hits&)> change) {
  RawVector<RowPosition> positions(ids.size());
  const bool is_ordered = table_->ordered_segments_ == table_->segment_count();
  TRY(parallel_ranges(ids.size(), kIdsPerTask, [&](size_t begin, size_t end) -> Status {
    for (uint32_t guess = 0; begin < end;) {
      positions[begin] = TRY(table_->find(ids[begin], guess)).value_or(kNowhere);
      guess = positions[begin++].segment;
      // A look-up takes some 50 times as long as a subtraction, which will do in nearly every segment.
      if (!is_ordered || guess == kNowhere.segment || end - begin < kIdsWorthMeasuring) continue;
      const Segment& segment = table_->segment(guess);
      if (!TRY(segment.has_consecutive_ids())) continue;
      for (; begin < end && ids[begin] - segment.min_id() < segment.rows(); ++begin) {
        positions[begin] = {guess, static_cast<uint32_t>(ids[begin] - segment.min_id())};
      }
    }
    return {};
  }));

  RowId highest_missing = 0;
  using Runs = std::vector<std::pair<size_t, size_t>>;  // begin and end of neighbours among the ids
  std::map<uint32_t, Runs> by_segment;
  for (size_t begin = 0, end; begin < ids.size(); begin = end) {
    const uint32_t segment = positions[begin].segment;
    for (end = begin + 1; end < ids.size() && positions[end].segment == segment;) ++end;
    if (segment != kNowhere.segment) {
      by_segment[segment].emplace_back(begin, end);
    } else {
      highest_missing = std::max(highest_missing, std::ranges::max(ids.subspan(begin, end - begin)));
    }
  }

  const std::vector<std::pair<uint32_t, Runs>> hit(by_segment.begin(), by_segment.end());
  std::vector<std::optional<Segment>> changed(hit.size());
  const size_t segments_per_task = ids.size() > kIdsPerTask ? 1 : hit.size() + 1;
  TRY(parallel_ranges(hit.size(), segments_per_task, [&](size_t first, size_t last) -> Status {
    for (size_t index = first; index < last; ++index) {
      Hits hits;
      for (const auto& [begin, end] : hit[index].second) {
        for (size_t place = begin; place < end; ++place) {
          hits.rows.push_back(positions[place].row);
          hits.places.push_back(place);
        }
      }
      TRY(change(changed[index].emplace(table_->segment(hit[index].first)), hits));
    }
    return {};
  }));
  for (size_t index = 0; index < hit.size(); ++index) set_segment(hit[index].first, std::move(*changed[index]));
  return highest_missing;
}

Result<RowId> SnapshotBuilder::change_cells(const CellChanges& changes) {
  for (size_t index = 0; index < changes.columns.size(); ++index) {
    TRY(note_dimension(changes.columns[index], changes.values[index]->type()));
  }
  return change_segments(changes.ids, [&](Segment& segment, const Hits& hits) -> Status {
    for (size_t index = 0; index < changes.columns.size(); ++index) {
      ArrayPtr values = changes.values[index];
      if (std::ssize(hits.places) < values->length()) {
        values = is_consecutive(hits.places) ? values->Slice(hits.places[0], hits.places.size())
                                             : TRY(take(values, hits.places));
      }
      TRY(segment.change_cells(changes.columns[index] + 1, hits.rows, values));
    }
    return {};
  });
}

Result<RowId> SnapshotBuilder::delete_rows(std::span<const RowId> ids) {
  constexpr size_t kIdsAtOnce = crossover(4 << 20);  // the place of each takes more memory than its id
  RowId highest_missing = 0;
  for (; !ids.empty(); ids = ids.subspan(std::min(ids.size(), kIdsAtOnce))) {
    const RowId missing =
        TRY(change_segments(ids.first(std::min(ids.size(), kIdsAtOnce)), [](Segment& segment, const Hits& hits) {
          segment.delete_rows(hits.rows);
          return Status();
        }));
    highest_missing = std::max(highest_missing, missing);
  }
  return highest_missing;
}

Status SnapshotBuilder::revive_rows(std::span<const RowId> ids) {
  for (size_t index = 0; !ids.empty() && index < table_->segment_count(); ++index) {
    if (table_->segment(index).max_id() < ids.front()) continue;
    Segment segment = table_->segment(index);
    TRY(segment.revive(ids));
    set_segment(index, std::move(segment));
  }
  return {};
}

Status SnapshotBuilder::apply_to_stored_rows(const RowChanges& changes) {
  RowId missing = 0;
  for (const CellChanges& cells : changes.changed) missing = std::max(missing, TRY(change_cells(cells)));
  if (!changes.deleted.empty()) missing = std::max(missing, TRY(delete_rows(changes.deleted)));
  return missing == 0 ? Status() : damaged_ids(*table_);
}

Status SnapshotBuilder::apply(const RowChanges& changes, RowId first_id, Segment::Source new_rows) {
  if (changes.schema) add_columns_of(*changes.schema);
  TRY(apply_to_stored_rows(changes));
  return append_rows(changes.new_rows, first_id, new_rows, changes.new_ids);
}

}  // namespace corvane
