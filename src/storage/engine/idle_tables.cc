#include "storage/engine/idle_tables.h"

#include <thread>

#include "base/exit.h"
#include "base/fork.h"
#include "storage/index/keyed_table.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/table/backend_cache.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

// A look at an open table is one `stat`. At a directory it reads all names.
constexpr std::chrono::seconds kInterval(2);
constexpr int kLooksPerDirectory = 16;

void let_go_of_replaced_file(const TablePtr& table) {
  const SnapshotPtr known = table->known_snapshot();
  if (!known || !known->has_file() || known->files().base->seen.is_at(table->path()).value_or(true)) return;
  std::ignore = KeyedTable::of(table);  // as the next query would, with the indexes that it will want
}

void watch() {
  for (int look = 1;; ++look) {
    std::this_thread::sleep_for(kInterval);
    const std::optional<ExitDelay> delay = ExitDelay::begin();
    if (!delay) return;
    for (const TablePtr& table : BackendCache::instance().tables_under("/")) let_go_of_replaced_file(table);
    if (look % kLooksPerDirectory != 0) continue;
    for (const std::string& directory : BackendCache::instance().directories_under("/")) {
      remove_stale_temp_files(directory);
    }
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
