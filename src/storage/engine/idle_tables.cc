#include "storage/engine/idle_tables.h"

#include <thread>

#include "base/caught.h"
#include "base/exit.h"
#include "base/fork.h"
#include "storage/index/keyed_table.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/table/backend_cache.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::chrono::seconds kInterval(2);  // a look at an open table is one `stat`

void let_go_of_replaced_file(const TablePtr& table) {
  const SnapshotPtr known = table->known_snapshot();
  if (!known || !known->has_file() || known->files().base->seen.is_at(table->path()).value_or(true)) return;
  // To look for a table makes its lock file anew. Whoever is removing the directory would find that it isn't empty, and
  // whoever is copying a table there would cut the file off.
  if (!may_exist(table->path())) return BackendCache::close(*table, BackendCache::Reason::NotNeeded);
  if (!may_exist(with_suffix(table->path(), suffix::kLock))) return;
  std::ignore = KeyedTable::of(table);  // as the next query would, with the indexes that it will want
}

void watch() {
  for (;;) {
    std::this_thread::sleep_for(kInterval);
    const std::optional<ExitDelay> delay = ExitDelay::begin();
    if (!delay) return;
    // What fails is tried again at the next look.
    std::ignore = caught([]() -> Status {
      for (const TablePtr& table : BackendCache::instance().tables_under("/")) let_go_of_replaced_file(table);
      return {};
    });
  }
}

}  // namespace

void watch_idle_tables() {
  constexpr uint32_t kNone = UINT32_MAX;
  static std::atomic<uint32_t> watched_process = kNone;  // a forked child has no such thread
  const uint32_t process = process_number();
  if (watched_process.exchange(process) == process) return;
  try {
    std::thread(watch).detach();
  } catch (const std::exception&) {
    watched_process = kNone;  // the next call may have more luck
  }
}

}  // namespace corvane
