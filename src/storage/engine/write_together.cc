// The write of a transaction, in the order that `WriteScope` gives.
#include "base/caught.h"
#include "base/spare_descriptors.h"
#include "storage/engine/pending_write.h"
#include "storage/table/life_file.h"
#include "storage/table_paths.h"
#include "storage/wal/decision_file.h"

namespace corvane {
namespace {

// At `fast`, logging more than this costs more than the second replacement of the store that it saves.
constexpr uint64_t kMostLoggedAtFast = crossover(1 << 20);

using Writes = std::span<PendingWrite* const>;
using Outcome = std::expected<void, CommitFailure>;

std::unexpected<CommitFailure> unknown(const Error& error) { return std::unexpected(CommitFailure{error, true}); }

// Nobody has seen anything of the writes. Where that cannot be ensured for later, the outcome is unknown.
Outcome undo(Writes writes, const Error& error) {
  bool is_undone = true;
  for (PendingWrite* const write : writes) is_undone &= write->undo().has_value();
  return std::unexpected(CommitFailure{error, !is_undone});
}

Outcome commit_one(PendingWrite& write, uint64_t transaction, bool is_fast) {
  const bool is_logged = is_fast ? write.is_mixed() && write.can_be_logged(kMostLoggedAtFast) : write.can_be_logged();
  PendingWrite* const writes[] = {&write};
  const auto log = [&]() -> Status {
    TRY(write.scope().begin_guarded());
    return write.log_transaction(transaction, std::nullopt);
  };
  if (const Status logged = is_logged ? caught(log) : Status(); !logged) return undo(writes, logged.error());
  if (const Status applied = write.apply(); !applied) {
    // Once a part can be seen, a replay must bring the rest.
    if (is_logged && write.scope().has_partial_write()) return unknown(applied.error());
    return undo(writes, applied.error());
  }
  write.conclude();
  return {};
}

// A share that the log cannot hold is made just before the decision.
Status apply_unlogged(Writes writes, bool& has_begun) {
  for (PendingWrite* const write : writes) {
    if (write->is_logged()) continue;
    const Status applied = write->apply();
    has_begun |= applied || write->scope().has_partial_write();
    TRY(applied);
  }
  return {};
}

// After the decision, a table that found no descriptor for its files would leave the outcome unknown.
Status check_descriptors(Writes writes) {
  constexpr size_t kMostOfEach = 3, kMostAtOnce = 3;
  if (has_spare_descriptors(writes.size() * kMostOfEach + kMostAtOnce)) return {};
  return file_error(errno, writes[0]->scope().table().path());
}

Outcome commit_several(Writes writes, uint64_t transaction, bool syncs) {
  const uint64_t token = random_token();
  std::vector<Path> logged;
  std::optional<DecisionFile> decision;
  bool has_begun = false;
  const auto decide = [&]() -> Status {
    for (PendingWrite* const write : writes) TRY(write->scope().begin_guarded(token));
    for (PendingWrite* const write : writes) {
      if (!write->can_be_logged()) continue;
      TRY(write->log_transaction(transaction, token));
      // A temporary table goes with its process, and lies where no other would look for the decision.
      const Path& table = write->scope().table().path();
      if (!is_temporary_directory(table.parent_path())) logged.push_back(table);
    }
    TRY(check_descriptors(writes));
    if (!logged.empty()) decision.emplace(TRY(DecisionFile::prepare(logged, token, syncs)));
    TRY(apply_unlogged(writes, has_begun));
    return decision ? decision->place() : Status();
  };
  if (const Status decided = caught(decide); !decided) {
    if (decision && decision->is_placed()) return unknown(decided.error());
    Outcome undone = undo(writes, decided.error());
    undone.error().may_have_happened |= has_begun;
    return undone;
  }

  // From here on the transaction is committed, and a replay finishes what fails.
  std::optional<Error> failure;
  const auto note = [&](const Status& status) {
    if (!status && !failure) failure = status.error();
    return status.has_value();
  };
  for (PendingWrite* const write : writes) {
    if (write->is_logged() && !note(caught([&] { return write->log_commit(transaction); }))) return unknown(*failure);
  }
  if (decision) std::ignore = decision->remove();
  for (PendingWrite* const write : writes) {
    if (!write->is_logged() || note(write->apply())) write->conclude();
  }
  if (failure) return unknown(*failure);
  return {};
}

}  // namespace

std::expected<std::vector<Written>, CommitFailure> write_together(std::span<TableWrite> tables, uint64_t transaction,
                                                                  CommitCheck check) {
  if (Status judged = check(tables); !judged) return std::unexpected(CommitFailure{judged.error(), false});
  std::vector<PendingWrite> writes;
  writes.reserve(tables.size());
  std::vector<PendingWrite*> stored, in_memory;
  std::vector<Written> written;
  for (TableWrite& table : tables) {
    PendingWrite& write = writes.emplace_back(*table.scope, table.changes);
    if (!write.is_empty()) (table.scope->table().in_memory() ? in_memory : stored).push_back(&write);
    if (const Status ready = write.prepare(); !ready) return std::unexpected(CommitFailure{ready.error(), false});
    written.push_back(write.written());
  }

  const DurabilityLevel durability = tables.empty() ? DurabilityLevel::Fast : tables[0].scope->durability();
  Outcome outcome;
  try {
    if (stored.size() == 1) outcome = commit_one(*stored[0], transaction, durability == DurabilityLevel::Fast);
    if (stored.size() > 1) outcome = commit_several(stored, transaction, durability == DurabilityLevel::Max);
  } catch (...) {
    outcome = unknown(from_current_exception().error());
  }
  if (!outcome && !outcome.error().may_have_happened) return std::unexpected(outcome.error());

  for (PendingWrite* const write : in_memory) {
    if (const Status applied = write->apply(); !applied && outcome) outcome = unknown(applied.error());
  }
  for (PendingWrite& write : writes) write.follow();
  if (!outcome) return std::unexpected(outcome.error());
  return written;
}

}  // namespace corvane
