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

  // After a table has been opened, or many names were asked for: closes the tables used least recently while too many
  // are open, and forgets what nobody uses. Tables in memory, with buffered rows or in the middle of a write stay.
  void trim();

  // Lets go of a table's files, and of all that was derived from them. Buffered rows and a write keep it as it is.
  enum class Reason : uint8_t { NotNeeded, DatabaseClosed };
  static void close(TableBackend& table, Reason reason);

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
  size_t most_tables_ = 0;  // with more, it is time for `trim`
  Map<DatabaseState> databases_;
  std::atomic<uint64_t> clock_ = 0;
};

}  // namespace corvane
