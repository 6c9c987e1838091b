// The states of all tables and directories that the process has met.
#pragma once

#include <unordered_map>

#include "storage/table/database_state.h"

namespace corvane {

class BackendCache {
 public:
  static BackendCache& instance();

  TablePtr table(std::string_view path, const TableUpkeep& upkeep);
  std::shared_ptr<DatabaseState> database(std::string_view directory);

  // Component by component: "data/db" is above "data/db/sales/t.corv" and not above "data/db2/t.corv".
  std::vector<TablePtr> tables_under(const Path& directory);
  std::vector<std::string> directories_under(const Path& directory);

  // Orders the uses of tables.
  uint64_t tick() { return ++clock_; }

  // After a table on disk has been opened: where that is one too many, closes the one that was used least recently.
  void note_opened();
  // The same after many were opened that could not be closed, or many names were asked for: looks at all tables, and
  // forgets what nobody uses. Tables with buffered rows or in the middle of a write stay open.
  void trim();

  // Lets go of a table's files, and of all that was derived from them. Buffered rows and a write keep it as it is. False
  // if it has been used since `last_use`: then nothing is done.
  enum class Reason : uint8_t { NotNeeded, DatabaseClosed };
  static bool close(TableBackend& table, Reason reason, uint64_t last_use = UINT64_MAX);

  // Closes the tables and directories under `directory`, and forgets those that nobody else holds.
  void evict(const Path& directory);

 private:
  struct TextHash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  template <class State>
  using Map = std::unordered_map<std::string, std::shared_ptr<State>, TextHash, std::equal_to<>>;

  BackendCache();
  std::shared_ptr<DatabaseState> database_locked(const std::string& directory);

  // In a forked child, which opens its own files.
  void enter_child();

  ForkSafeMutex mutex_;  // taken before those of tables and directories
  Map<TableBackend> tables_;
  Map<DatabaseState> databases_;
  size_t most_names_ = 0;  // with more of both, it is time for `trim`
  size_t open_ = 0;        // at least as many as tables on disk are open, but for those that could not be closed
  // The open tables at the last `trim` and when each had been used, the least recently used last. Of those that have not
  // been used since, the last one still is.
  std::vector<std::pair<uint64_t, std::weak_ptr<TableBackend>>> least_used_;
  std::atomic<uint64_t> clock_ = 0;
};

}  // namespace corvane
