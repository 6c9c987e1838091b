#include "storage/fts/documents.h"

#include <map>
#include <mutex>

#include "base/parallel.h"
#include "fts/storage/wal.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/on_demand/snapshot/difference.h"
#include "storage/rows/cells.h"
#include "storage/rows/value_conversion.h"

namespace corvane {
namespace {

// A task's share of a large write: its documents take far longer than starting it does.
constexpr int64_t kRowsPerTask = crossover(4096);

// A cell without a text, such as a vector, is NULL.
Result<ArrayPtr> as_text(const ArrayPtr& cells) {
  if (is_text(*cells->type())) return plain(cells);
  static const SchemaColumn kText{.type = ColumnType::String};
  if (Result<ArrayPtr> all = convert_array(cells, kText, arrow::utf8(), {})) return all;
  arrow::ArrayVector pieces;
  for (int64_t row = 0; row < cells->length(); ++row) {
    const Result<ArrayPtr> text = convert_array(cells->Slice(row, 1), kText, arrow::utf8(), {});
    const bool has_none = !text && text.error().kind == ErrorKind::UnfitValue;
    pieces.push_back(has_none ? TRY(arrow::MakeArrayOfNull(arrow::utf8(), 1)) : TRY(text));
  }
  return concatenate(arrow::utf8(), pieces);
}

Status add_documents(FtsWalWriter& log, std::span<const RowId> ids, const DocumentTexts& texts) {
  std::vector<std::string_view> fields;
  for (size_t row = 0; row < ids.size(); ++row) {
    texts.read_row(row, fields);
    TRY(log.upsert(ids[row], fields));
  }
  return {};
}

// Rows of a write, each task with a log of its own.
class RowTasks {
 public:
  void add(RowIds ids, const arrow::ArrayVector& cells) {
    for (int64_t first = 0; first < std::ssize(ids); first += kRowsPerTask) {
      const int64_t rows = std::min(kRowsPerTask, std::ssize(ids) - first);
      Task& task = tasks_.emplace_back();
      task.ids.assign(ids.begin() + first, ids.begin() + first + rows);
      for (const ArrayPtr& column : cells) task.cells.push_back(column->Slice(first, rows));
    }
  }

  Status write(DocumentRecords& records) {
    TRY(parallel_for(tasks_.size(), [&](size_t index) -> Status {
      Task& task = tasks_[index];
      return add_documents(task.log, task.ids, TRY(DocumentTexts::of(task.cells)));
    }));
    for (const Task& task : tasks_) records.add(task.log.view(), task.log.record_count());
    return {};
  }

 private:
  struct Task {
    RowIds ids;
    arrow::ArrayVector cells;
    FtsWalWriter log;
  };

  std::vector<Task> tasks_;
};

// Of some rows of a segment, those that really differ between two states that have it in the same place.
Result<Selection> differing_rows(const TableSnapshot& before, const TableSnapshot& after, const RowsOfSegment& some,
                                 std::span<const int> fields) {
  constexpr size_t kRowsAtOnce = 64;
  const Segment &earlier = before.segment(some.segment), &later = after.segment(some.segment);
  Selection differing, others;
  const auto sort_out = [&](uint32_t row) {
    const bool stays = row < std::min(earlier.rows(), later.rows()) && earlier.is_deleted(row) == later.is_deleted(row);
    (stays ? others : differing).push_back(row);
  };
  if (some.rows) {
    std::ranges::for_each(*some.rows, sort_out);
  } else {
    for (uint32_t row = 0; row < std::max(earlier.rows(), later.rows()); ++row) sort_out(row);
  }
  for (RowSpan rest = others; !rest.empty();) {
    const RowSpan part = rest.first(std::min<size_t>(rest.size(), kRowsPerTask));
    rest = rest.subspan(part.size());
    const bool is_run = part.back() - part.front() + 1 == part.size();
    const RowChoice chosen = is_run ? RowChoice(part.front(), part.size()) : RowChoice(part);
    std::vector<std::pair<ArrayPtr, ArrayPtr>> columns;
    for (const int field : fields) {
      const TypePtr& type = after.arrow_schema()->field(field)->type();
      columns.emplace_back(TRY(plain(TRY(earlier.column(field, type, chosen)))),
                           TRY(plain(TRY(later.column(field, type, chosen)))));
    }
    const auto are_same = [&](size_t begin, size_t end) {
      return std::ranges::all_of(
          columns, [&](const auto& column) { return column.first->RangeEquals(begin, end, begin, *column.second); });
    };
    for (size_t begin = 0, end; begin < part.size(); begin = end) {
      end = std::min(begin + kRowsAtOnce, part.size());
      if (are_same(begin, end)) continue;
      for (size_t i = begin; i < end; ++i) {
        if (!are_same(i, i + 1)) differing.push_back(part[i]);
      }
    }
  }
  std::ranges::sort(differing);
  return differing;
}

// The ids of the live ones among some rows, sorted.
Result<RowIds> live_ids(const TableSnapshot& table, std::span<const RowsOfSegment> rows) {
  RowIds ids;
  for (const RowsOfSegment& some : rows) {
    const Selection live = some.live_in(table);
    if (live.empty()) continue;
    const ArrayPtr cells = TRY(table.column(some.segment, 0, RowSpan(live)));
    std::ranges::copy(values_of<RowId>(*cells), std::back_inserter(ids));
  }
  if (!std::ranges::is_sorted(ids)) std::ranges::sort(ids);
  return ids;
}

}  // namespace

std::vector<size_t> indexed_positions(const FileSchema& schema, const IndexedColumns& columns) {
  std::vector<size_t> positions;
  if (columns) {
    for (const std::string& name : *columns) {
      const std::optional<size_t> position = schema.column_index(name);
      if (position && std::ranges::count(positions, *position) == 0) positions.push_back(*position);
    }
    return positions;
  }
  for (size_t position = 0; position < schema.columns.size(); ++position) {
    const ColumnType type = schema.columns[position].type;
    if (type == ColumnType::String || type == ColumnType::StringDict) positions.push_back(position);
  }
  return positions;
}

Result<DocumentTexts> DocumentTexts::of(const arrow::ArrayVector& cells) {
  DocumentTexts texts;
  for (const ArrayPtr& column : cells) {
    texts.cells_.push_back(TRY(as_text(column)));
    const auto& strings = static_cast<const arrow::StringArray&>(*texts.cells_.back());
    std::vector<std::string_view>& values = texts.texts_.emplace_back(strings.length());
    for (int64_t row = 0; row < strings.length(); ++row) {
      if (strings.IsValid(row)) values[row] = strings.GetView(row);
    }
  }
  texts.columns_.assign(texts.texts_.begin(), texts.texts_.end());
  return texts;
}

void DocumentTexts::read_row(size_t row, std::vector<std::string_view>& out) const {
  out.clear();
  for (const auto& column : columns_) out.push_back(column[row]);
}

Status read_documents(const SnapshotPtr& table, RowId first_id, RowId end_id, const IndexedColumns& columns,
                      DocumentSink consume, ReadingPace pace) {
  ScanRequest request;
  for (const size_t position : indexed_positions(*table->schema(), columns)) request.columns.push_back(position + 1);
  request.columns.push_back(0);
  if (first_id > 0 || end_id < INT64_MAX) {
    const Value first = Value::int64(first_id), last = Value::int64(end_id - 1);
    request.filter = ScanPredicate::test(0, TRY(ColumnPredicate::between(arrow::int64(), first, last)));
  }
  const SourcePtr source = TRY(scan(table, std::move(request)));
  size_t before_run = 0;
  while (const size_t morsels = TRY(source->next_run())) {
    for (size_t begin = 0, end; begin < morsels; begin = end) {
      end = begin + std::min(TRY(pace(before_run + begin)), morsels - begin);
      TRY(parallel_for(end - begin, [&](size_t index) {
        return source->read(begin + index, [&](const BatchPtr& rows) -> Status {
          const DocumentTexts texts = TRY(DocumentTexts::of({rows->columns().begin(), rows->columns().end() - 1}));
          return consume(before_run + begin + index, values_of<RowId>(*rows->columns().back()), texts);
        });
      }));
    }
    before_run += morsels;
  }
  return {};
}

Result<DocumentRecords> record_changes(const TableSnapshot& table, const RowChanges& changes, RowId first_id,
                                       const IndexedColumns& columns) {
  FtsWalWriter removals;
  for (const RowId id : changes.deleted) removals.remove(id);
  DocumentRecords records;
  records.add(removals.view(), removals.record_count());

  const ColumnPositions positions = indexed_positions(*table.schema(), columns);
  RowTasks tasks;
  for (const CellChanges& changed : changes.changed) {
    if (touches(changed, positions)) tasks.add(changed.ids, TRY(stored_cells(table, changed.ids, positions)));
  }
  const RowIds new_ids = ids_of_new_rows(changes, first_id);
  for (auto next = new_ids.begin(); const BatchPtr& rows : changes.new_rows) {
    const auto end = next + rows->num_rows();
    tasks.add(RowIds(std::exchange(next, end), end), columns_of(*rows, positions));
  }
  TRY(tasks.write(records));
  return records;
}

Result<DocumentRecords> record_difference(const TableSnapshot& before, const TableSnapshot& after,
                                          const IndexedColumns& columns) {
  const ColumnPositions positions = indexed_positions(*after.schema(), columns);
  std::vector<int> fields;
  for (const size_t position : positions) fields.push_back(position + 1);
  SnapshotDifference rows = difference(before, after, fields);
  fields.push_back(0);
  // It also has rows that were only copied, as all of the last block when that outgrows its memory or after a rollback.
  for (RowsOfSegment& come : rows.after) {
    const auto gone = std::ranges::lower_bound(rows.before, come.segment, {}, &RowsOfSegment::segment);
    if (gone == rows.before.end() || gone->segment != come.segment || gone->rows != come.rows) continue;
    come.rows = gone->rows = TRY(differing_rows(before, after, come, fields));
  }

  const RowIds gone = TRY(live_ids(before, rows.before)), come = TRY(live_ids(after, rows.after));
  FtsWalWriter removals;
  for (const RowId id : gone) {
    if (!std::ranges::binary_search(come, id)) removals.remove(id);
  }
  DocumentRecords records;
  records.add(removals.view(), removals.record_count());
  RowTasks tasks;
  for (std::span<const RowId> rest = come; !rest.empty();) {
    const RowIds ids(rest.begin(), rest.begin() + std::min<int64_t>(rest.size(), kBatchRows));
    tasks.add(ids, TRY(stored_cells(after, ids, positions)));
    rest = rest.subspan(ids.size());
  }
  TRY(tasks.write(records));
  return records;
}

Result<DocumentRecords> record_rows(const SnapshotPtr& table, RowId first_id, RowId end_id,
                                    const IndexedColumns& columns) {
  std::mutex mutex;
  std::map<size_t, FtsWalWriter> logs;  // by morsel
  const auto write = [&](size_t morsel, std::span<const RowId> ids, const DocumentTexts& texts) {
    std::unique_lock lock(mutex);
    FtsWalWriter& log = logs[morsel];
    lock.unlock();
    return add_documents(log, ids, texts);
  };
  TRY(read_documents(table, first_id, end_id, columns, write, [](size_t) { return Result<size_t>(SIZE_MAX); }));
  DocumentRecords records;
  for (const auto& [morsel, log] : logs) records.add(log.view(), log.record_count());
  return records;
}

}  // namespace corvane
