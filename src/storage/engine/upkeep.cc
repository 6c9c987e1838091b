#include "storage/engine/upkeep.h"

#include "base/caught.h"
#include "storage/commit/apply_changes.h"
#include "storage/commit/file_commit.h"
#include "storage/engine/recovery.h"
#include "storage/fts/fts_engine.h"
#include "storage/fts/fts_index.h"
#include "storage/fts/fts_settings.h"
#include "storage/index/index_maintenance.h"
#include "storage/table/given_numbers.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

// A longer log isn't left to the next write, which may be long in coming.
constexpr uint64_t kLongestIdleLog = crossover(1 << 20);

std::shared_ptr<FtsEngine> text_index(const WriteScope& scope) { return scope.table().slot<FtsEngine>(); }

// Every writer makes sure of an empty log before he changes the table, so nothing is synced here.
Status empty_long_log(WalWriter& log) {
  const bool is_long = log.has_records() && TRY(log.size()) > kLongestIdleLog;
  return is_long && TRY(log.is_applied()) ? log.empty(false) : Status();
}

class Upkeep final : public TableUpkeep {
 public:
  Status begin(WriteScope& scope) const override {
    text_index(scope)->enter(scope);
    // A dead writer may have been about to sync what others see from now on.
    if (scope.has_hidden_files()) TRY(sync_table(*scope.snapshot()));
    return replay_and_truncate_wal(scope);
  }

  Status admit_buffered_rows(WriteScope& scope) const override { return corvane::admit_buffered_rows(scope); }

  void follow_move(WriteScope& scope, const TableSnapshot& from, const SnapshotPtr& to) const override {
    std::ignore = caught([&] { return KeyedTable::follow_move(scope.table(), from, to), Status(); });
  }

  // The write has happened by now. What fails, as for want of memory, is left to the next search.
  void follow(WriteScope& scope) const override {
    std::ignore = caught([&] { return text_index(scope)->keep_state(scope), Status(); });
  }

  void tidy(WriteScope& scope) const override {
    // What fails is done when it is next needed.
    std::ignore = caught([&]() -> Status {
      if (!needs_maintenance(*scope.snapshot(), scope.durability())) return {};
      return FileCommit::run(scope, [](FileCommit& commit) { return commit.run_maintenance(); });
    });
    // Before the indexes follow: readers that still had the state from before would take them back to it.
    scope.reveal(scope.unchanged_since());
    std::ignore = caught([&] { return tidy_indexes(scope), Status(); });
    std::ignore = caught([&] { return empty_long_log(scope.log()); });
  }

  void end(WriteScope& scope, bool is_present) const override {
    if (is_present) {
      follow(scope);  // a write that was refused has left the index as it was
      std::ignore = caught([&] { return compact_long_fts_log(scope), Status(); });
    }
    // Where either has yet to be made, nothing is left to do, and there may be no memory for it.
    std::ignore = caught([&] { return text_index(scope)->leave(), Status(); });
    std::ignore = caught([&] { return scope.table().slot<GivenNumbers>()->clear(), Status(); });
  }

  void enter_child(TableBackend& table) const override { table.slot<FtsEngine>()->enter_child(); }

  // The text index is marked first, so that other processes notice.
  Status begin_removal(WriteScope& scope) const override {
    const std::shared_ptr<FtsEngine> text = text_index(scope);
    text->enter(scope);
    return text->remove(scope);
  }

  Status end_removal(WriteScope& scope) const override {
    const Path& table = scope.table().path();
    if (!scope.table().in_memory()) TRY(remove_index_files(table));
    // Else the next table of this name would have a text index. A damaged file lists none.
    const Status unlisted = remove_fts_config(table, scope.durability());
    return unlisted || unlisted.error().kind == ErrorKind::InvalidInput ? Status() : unlisted;
  }
};

}  // namespace

const TableUpkeep& table_upkeep() {
  static constexpr Upkeep kUpkeep;
  return kUpkeep;
}

}  // namespace corvane
