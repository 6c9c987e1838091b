#include "query/executor/dml/table_change.h"

#include "query/executor/context/table_names.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

using MakeChanges = FunctionRef<Result<TableChange>(size_t, const KeyedTable&)>;

class StepClock {
 public:
  // Takes the memory for all steps, as the last one ends when the write has happened and may not fail any more.
  explicit StepClock(const WriteTarget& target) : statement_(target.statement) {
    if (statement_) statement_->write_steps.reserve(statement_->write_steps.size() + kMostSteps);
  }

  // Notes the time since the step before.
  void end(std::string_view step) {
    const auto now = std::chrono::steady_clock::now();
    if (statement_) statement_->write_steps.emplace_back(step, now - start_);
    start_ = now;
  }

 private:
  static constexpr size_t kMostSteps = 3;  // of one change

  StatementState* const statement_;
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

uint64_t count_of(const TableChange& change) { return change.count.value_or(rows_of(change.changes)); }

Result<uint64_t> collect_changes(std::span<const WriteTarget> targets, MakeChanges make) {
  Transaction& transaction = *targets[0].transaction;
  const Transaction::Mark mark = transaction.mark();
  uint64_t count = 0;
  for (size_t i = 0; i < targets.size(); ++i) {
    const Result<Written> added = change_table(targets[i], [&](const KeyedTable& table) { return make(i, table); });
    if (!added) {
      transaction.rollback_to(mark);
      return Failure(added.error());
    }
    count = added->rows;
  }
  return count;
}

std::expected<uint64_t, CommitFailure> write_at_once(std::span<const WriteTarget> targets, MakeChanges make) {
  std::vector<TablePtr> tables;
  for (const WriteTarget& target : targets) tables.push_back(target.table);
  TableLocks locks = TRY(TableLocks::take(tables, targets[0].durability));

  std::map<TablePtr, ChangeList> lists;
  uint64_t count = 0;
  for (size_t i = 0; i < tables.size(); ++i) {
    ChangeList& list = lists.try_emplace(tables[i], locks.before(tables[i])).first->second;
    TableChange change = TRY(make(i, list.laid()));
    count = count_of(change);
    TRY(ConstraintSet::number_rows(list.laid(), change.changes, nullptr));
    TRY(list.add(std::move(change.changes)));
  }
  std::vector<TableWrite> writes;
  for (const auto& [table, list] : lists) {
    RowChanges changes = TRY(list.net());
    if (rows_of(changes) > 0) writes.push_back({&locks.scope(table), std::move(changes)});
  }
  if (writes.empty()) return count;
  const uint64_t id = TxnManager::instance().next_id();
  const auto written = write_together(writes, id, &ConstraintSet::check_together);
  if (written) return count;
  if (!written.error().may_have_happened) return std::unexpected(written.error());
  return std::unexpected(CommitFailure(commit_error(id, written.error()).error(), true));
}

}  // namespace

Result<WriteTarget> write_target(std::string_view name, Execution& execution) {
  const SessionState& state = *execution.state;
  TablePtr table = TRY(resolve_table_to_lock(name, state));
  return WriteTarget{std::move(table), state.durability, state.transaction.get(), &execution.statement};
}

Result<Written> change_table(const WriteTarget& target, MakeChange make) {
  StepClock clock(target);
  if (target.transaction) {
    const KeyedTable table = TRY(target.transaction->view(target.table));
    TableChange change = TRY(make(table));
    TRY(ConstraintSet::number_rows(table, change.changes, target.transaction));
    clock.end("find");
    const uint64_t count = count_of(change);
    const bool relies_on_key = !change.new_key.empty() && !change.changes.new_rows.empty();
    const RowId first_id = TRY(target.transaction->add(target.table, std::move(change.changes), count));
    if (relies_on_key) target.transaction->rely_on_new_keys(target.table, std::move(change.new_key));
    clock.end("buffer");
    return Written{first_id, count};
  }
  TableLocks locks = TRY(TableLocks::take(target.table, target.durability));
  clock.end("lock");
  const KeyedTable& table = locks.before(target.table);
  TableChange change = TRY(make(table));
  clock.end("find");
  const uint64_t count = count_of(change);
  ConstraintSet constraints(std::move(change.facts));
  const auto check = [&](WriteScope&, RowChanges& changes) { return constraints.check(table, changes); };
  const Written written = TRY(write_rows(locks.scope(target.table), std::move(change.changes), check, change.mode));
  { const TableLocks released = std::move(locks); }  // which makes the rows visible, and has upkeep of its own
  clock.end("write");
  return Written{written.first_id, count};
}

std::expected<uint64_t, CommitFailure> change_tables(std::span<const WriteTarget> targets, MakeChanges make) {
  if (targets.empty()) return 0;
  return targets[0].transaction ? collect_changes(targets, make) : write_at_once(targets, make);
}

}  // namespace corvane
