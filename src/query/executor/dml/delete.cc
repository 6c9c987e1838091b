#include "query/executor/dml/delete.h"

#include "query/executor/constraints/foreign_keys.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/dml/find_rows.h"
#include "storage/commit/apply_changes.h"
#include "storage/commit/rewrite.h"
#include "storage/engine/recovery.h"
#include "storage/fts/fts_index.h"
#include "storage/index/index_maintenance.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

// A list of all rows takes more time than a new file without them, and as much memory as it likes. But the new file
// forgets the dimensions of vectors.
bool is_worth_listing(const TableSnapshot& table) {
  constexpr uint64_t kMostRows = crossover(1 << 20);
  return table.row_count() < kMostRows || std::ranges::any_of(table.schema()->columns, is_vector, &SchemaColumn::type);
}

// Needs no list of the rows, but the indexes are built anew.
Result<uint64_t> delete_in_parts(const statement::Delete& statement, const WriteTarget& target, Execution& execution) {
  TableLocks locks = TRY(TableLocks::take(target.table, target.durability));
  WriteScope& scope = locks.scope(target.table);
  TRY(ForeignKeys({}).check_no_children(locks.before(target.table)));  // one may have come since
  TRY(replay_and_truncate_wal(scope));
  if (scope.snapshot()->buffered_rows() > 0) TRY(save_buffered_rows(scope));
  IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope));
  const uint64_t rows_before = scope.snapshot()->row_count();
  TRY(apply_deletions(scope, [&](IdSink sink) -> Status {
    const KeyedTable table = TRY(KeyedTable::of(scope));
    const SourcePtr found = TRY(open_found_rows(table, statement.table, statement.where_clause, {}, execution));
    return for_each_batch(*found, execution.context, [&](const BatchPtr& rows) -> Result<Flow> {
      TRY(sink(values_of<RowId>(*rows->columns().back())));
      return Flow::Continue;
    });
  }));
  upkeep.finish();
  return rows_before - scope.snapshot()->row_count();
}

}  // namespace

Result<uint64_t> delete_all_rows(const TablePtr& table, DurabilityLevel durability, Transaction* transaction) {
  TableLocks locks = TRY(TableLocks::take(table, durability));
  TRY(ForeignKeys({}).check_no_children(locks.before(table)));
  if (transaction) TRY(transaction->check_loss(*table, true));
  TRY(replay_and_truncate_wal(locks.scope(table)));
  IndexMaintenance upkeep = TRY(IndexMaintenance::begin(locks.scope(table)));
  TRY(truncate_table(locks.scope(table)));
  upkeep.finish();
  empty_fts_index(locks.scope(table));
  return locks.before(table).snapshot()->row_count();
}

Result<QueryOutput> run(const statement::Delete& statement, Execution& execution) {
  const WriteTarget target = TRY(write_target(statement.table, execution));
  if (!statement.where_clause && !target.transaction && !is_worth_listing(*TRY(target.table->snapshot()))) {
    auto& time = execution.statement.write_steps.emplace_back("truncate", 0).second;  // first, as it may lack memory
    const auto start = std::chrono::steady_clock::now();
    const uint64_t count = TRY(delete_all_rows(target.table, target.durability));
    time = std::chrono::steady_clock::now() - start;
    return QueryOutput::affected(count);
  }
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    RowIds ids = std::move(TRY(find_rows(table, statement.table, statement.where_clause, {}, execution))[0].ids);
    return TableChange{.changes = {.schema = table.snapshot()->schema(), .deleted = std::move(ids)},
                       .facts = {.deletes_all = !statement.where_clause}};
  };
  const Result<Written> written = change_table(target, make);
  const bool lacks_memory = !written && written.error().kind == ErrorKind::OutOfMemory;
  if (lacks_memory && !target.transaction && TRY(referring_tables(*target.table)).empty()) {
    return QueryOutput::affected(TRY(delete_in_parts(statement, target, execution)));
  }
  return QueryOutput::affected(TRY(written).rows);
}

Result<uint64_t> delete_rows(const WriteTarget& target, std::span<const RowId> ids) {
  RowIds wanted(ids.begin(), ids.end());
  std::ranges::sort(wanted);
  wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    TableChange change{.changes = {.schema = table.snapshot()->schema()}};
    uint32_t segment = 0;
    for (const RowId id : wanted) {
      const std::optional<RowPosition> position = TRY(table.snapshot()->locate(id, segment));
      if (!position) continue;
      segment = position->segment;
      change.changes.deleted.push_back(id);
    }
    return change;
  };
  return TRY(change_table(target, make)).rows;
}

}  // namespace corvane
