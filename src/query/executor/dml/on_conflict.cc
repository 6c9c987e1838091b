// INSERT ... ON CONFLICT: the proposed rows are split into new rows and changes to those that hold their key.
#include "data/array_value.h"
#include "query/executor/dml/insert.h"
#include "query/executor/dml/new_rows.h"
#include "query/executor/dml/set_list.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "txn/change_list.h"

namespace corvane {
namespace {

// The columns by which rows conflict, `_id` aside.
Result<KeyColumns> conflict_key(const FileSchema& schema, const Names& names) {
  KeyColumns key;
  for (const std::string& name : names) {
    if (name == kIdColumn) continue;
    const std::optional<size_t> column = schema.column_index(name);
    if (!column) return not_found("Column '", name, "' not found");
    if (std::ranges::count(key, *column) == 0) key.push_back(*column);
  }
  return key;
}

// The `_id` that each proposed row was given, or NULL for one that the table doesn't have yet. New rows get numbers of
// their own, which later rows don't mean.
Result<ArrayPtr> given_ids(const TableSnapshot& table, const statement::InsertOnConflict& statement) {
  std::vector<Value> ids(statement.values.size());
  const Names columns = statement.columns.value_or(Names());
  const size_t column = std::ranges::find(columns, kIdColumn) - columns.begin();
  for (size_t row = 0; row < ids.size() && column < columns.size(); ++row) {
    const auto* given = statement.values[row][column].get_if<cell::Value>();
    if (!given || !given->value.is_signed()) continue;
    const int64_t id = given->value.as_int64();
    if (std::cmp_less(id, table.next_row_id())) ids[row] = Value::int64(id);
  }
  return array_of(arrow::int64(), ids);
}

// The rows that have one of `ids`, by their id and `columns`.
Result<KeyIndexPtr> index_for_ids(const TableSnapshot& table, const arrow::Array& ids, const KeyColumns& columns) {
  std::vector<int> fields = {0};
  for (const size_t column : columns) fields.push_back(column + 1);
  const BatchPtr rows = TRY(gather(table, TRY(locate(table, values_of<RowId>(ids))), fields));
  KeyList entries;
  entries.add(rows->columns(), values_of<RowId>(*rows->column(0)), KeyList::Nulls::Skip);
  KeyIndex index(table.path());
  TRY(index.add(std::move(entries)));
  return std::make_shared<const KeyIndex>(std::move(index));
}

// Whether no two rows may be equal in all of `key`.
Result<bool> is_unique(const KeyedTable& table, const KeyColumns& key) {
  const auto is_in_key = [&](size_t column) { return std::ranges::count(key, column) > 0; };
  const auto is_unique_column = [&](size_t column) {
    const ColumnConstraints& constraints = table.schema().columns[column].constraints;
    return constraints.primary_key || constraints.unique;
  };
  if (std::ranges::any_of(key, is_unique_column)) return true;
  return std::ranges::any_of(*TRY(table.secondary_indexes()), [&](const IndexMeta& index) {
    return index.unique && std::ranges::all_of(index.key_columns(table.schema()), is_in_key);
  });
}

// Proposed rows that meet different rows of the table.
struct Round {
  Selection proposed;
  RowIds ids;
};

struct Split {
  Selection new_rows;
  // A row that is met several times is changed once in each round, in the order of the statement. The new rows have
  // the ids that follow those of the table.
  std::vector<Round> rounds;
  bool meets_new_row = false;
};

// With `ids`, those that the proposed rows were given, the rows that they meet have these too.
Result<Split> split_rows(const KeyedTable& table, const KeyColumns& key, const ArrayPtr& ids,
                         const arrow::RecordBatch& rows) {
  struct Fate {
    RowId stored = 0;                      // the stored row that it meets
    std::optional<uint32_t> earlier = {};  // else the proposed one
    uint32_t round = 0;
  };
  Vector<Fate> fates(rows.num_rows());
  arrow::ArrayVector cells = columns_of(rows, key);
  if (ids) cells.insert(cells.begin(), ids);
  KeyList keys;
  keys.add(cells, RowId{0}, KeyList::Nulls::Skip);
  TRY(keys.sort());
  const KeyIndexPtr index = TRY(ids ? index_for_ids(*table.snapshot(), *ids, key) : table.index_for(key, {cells}));
  const bool unique = !ids && TRY(is_unique(table, key));
  for (size_t first = 0, next = 0; first < keys.size(); first = next) {
    const std::optional<RowId> stored = index->find(keys.key(first));
    for (; next < keys.size() && keys.key(next) == keys.key(first); ++next) {
      const auto before = static_cast<uint32_t>(next - first);
      if (stored) {
        fates[keys.id(next)] = {.stored = *stored, .round = before};
      } else if (unique && before > 0) {
        fates[keys.id(next)] = {.earlier = keys.id(first), .round = before - 1};
      }
    }
  }

  Split split;
  RowIds new_ids(fates.size());
  for (uint32_t row = 0; row < fates.size(); ++row) {
    const Fate& fate = fates[row];
    if (!fate.stored && !fate.earlier) {
      new_ids[row] = table.snapshot()->next_row_id() + split.new_rows.size();
      split.new_rows.push_back(row);
      continue;
    }
    if (fate.round == split.rounds.size()) split.rounds.emplace_back();
    split.rounds[fate.round].proposed.push_back(row);
    split.rounds[fate.round].ids.push_back(fate.earlier ? new_ids[*fate.earlier] : fate.stored);
    split.meets_new_row |= fate.earlier.has_value();
  }
  return split;
}

Result<CellChanges> changed_cells(const TableSnapshot& table, const SetList& assignments, Round round,
                                  const BatchPtr& proposed) {
  arrow::ArrayVector stored;
  if (!assignments.stored_fields().empty()) {
    stored = TRY(gather(table, TRY(locate(table, round.ids)), assignments.stored_fields()))->columns();
  }
  return without_recoding(table,
                          TRY(assignments.apply(std::move(round.ids), stored, TRY(take(proposed, round.proposed)))));
}

Result<TableChange> upsert(const statement::InsertOnConflict& statement, const KeyedTable& table,
                           Transaction* transaction) {
  const SnapshotPtr& snapshot = table.snapshot();
  TableChange change = TRY(rows_of_values(*snapshot, statement.columns, statement.values));
  Batches& new_rows = change.changes.new_rows;
  if (new_rows.empty()) return change;
  BatchPtr proposed = TRY(concatenate(new_rows[0]->schema(), new_rows));
  const KeyColumns key = TRY(conflict_key(table.schema(), statement.conflict_columns));
  const bool by_id = std::ranges::count(statement.conflict_columns, kIdColumn) > 0;
  const ArrayPtr ids = by_id ? TRY(given_ids(*snapshot, statement)) : nullptr;
  if (!by_id) change.new_key = statement.conflict_columns;
  std::optional<SetList> set;  // also bound where no row needs it, since it may be wrong
  if (statement.do_update) set = TRY(SetList::bind(*statement.do_update, snapshot, statement.table, true));
  Split split = TRY(split_rows(table, key, ids, *proposed));
  if (split.rounds.empty()) return change;
  new_rows.clear();
  if (!split.new_rows.empty()) new_rows.push_back(TRY(take(proposed, split.new_rows)));
  if (!set) return change;

  change.count = proposed->num_rows();
  const SetList& assignments = *set;
  const bool may_move_key = assignments.may_change(key) && proposed->num_rows() > 1;
  if (split.rounds.size() == 1 && !split.meets_new_row && !may_move_key) {
    change.changes.changed.push_back(TRY(changed_cells(*snapshot, assignments, std::move(split.rounds[0]), proposed)));
    return change;
  }

  // Two rows of one key are refused by the table's constraints: in a transaction at its COMMIT, and only if they remain.
  const bool ends_at_repeated_key = may_move_key && !transaction && TRY(is_unique(table, key));
  bool repeats_key = false;
  ChangeList steps(table);
  const auto apply = [&](Split part, const BatchPtr& rows) -> Status {
    RowChanges added{.schema = snapshot->schema()};
    if (!part.new_rows.empty()) added.new_rows.push_back(TRY(take(rows, part.new_rows)));
    TRY(ConstraintSet::number_rows(steps.laid(), added, transaction));  // the changes may read these numbers
    TRY(steps.add(std::move(added)));
    for (Round& round : part.rounds) {
      CellChanges changed = TRY(changed_cells(*steps.laid().snapshot(), assignments, std::move(round), rows));
      RowChanges change{.schema = snapshot->schema(), .changed = {std::move(changed)}};
      repeats_key |= ends_at_repeated_key && TRY(steps.laid().would_repeat_key(key, change));
      TRY(steps.add(std::move(change)));
    }
    return {};
  };
  if (!may_move_key) TRY(apply(std::move(split), proposed));
  // Else a row may take the key of one that comes later, or leave its own to that.
  for (int64_t row = 0; may_move_key && row < proposed->num_rows() && !repeats_key; ++row) {
    const BatchPtr one = proposed->Slice(row, 1);
    TRY(apply(TRY(split_rows(steps.laid(), key, ids ? ids->Slice(row, 1) : nullptr, *one)), one));
  }
  change.changes = TRY(steps.net());
  return change;
}

}  // namespace

Result<QueryOutput> run(const statement::InsertOnConflict& statement, Execution& execution) {
  const WriteTarget target = TRY(write_target(statement.table, execution));
  const auto make = [&](const KeyedTable& table) { return upsert(statement, table, target.transaction); };
  return QueryOutput::affected(TRY(change_table(target, make)).rows);
}

}  // namespace corvane
