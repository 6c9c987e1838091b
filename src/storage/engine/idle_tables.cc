#include "storage/engine/idle_tables.h"

#include <set>
#include <thread>

#include "base/caught.h"
#include "base/exit.h"
#include "base/fork.h"
#include "base/signals.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/table/backend_cache.h"

namespace corvane {
namespace {

constexpr std::chrono::seconds kInterval(1);  // a look at an open table is one `stat`

using Replaced = std::set<const TableSnapshot*>;

// Closes the tables whose file has been replaced and that nobody has used since the last look, which found `known`.
// Whoever still uses a table takes up its new file himself, and brings the indexes along. Here nothing is read or made:
// somebody may just be copying the table there, or removing its directory.
Replaced let_go_of_replaced_files(const Replaced& known) {
  Replaced found;
  for (const TablePtr& table : BackendCache::instance().tables_under("/")) {
    const SnapshotPtr state = table->known_snapshot();
    if (!state || !state->has_file() || state->files().base->seen.is_at(table->path()).value_or(true)) continue;
    if (known.contains(state.get())) {
      BackendCache::close(*table, BackendCache::Reason::NotNeeded);
    } else {
      found.insert(state.get());
    }
  }
  return found;
}

void watch() {
  for (Replaced replaced;;) {
    std::this_thread::sleep_for(kInterval);
    const std::optional<ExitDelay> delay = ExitDelay::begin();
    if (!delay) return;
    // What fails is tried again at the next look.
    std::ignore = caught([&]() -> Status {
      replaced = let_go_of_replaced_files(replaced);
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
  const BlockedSignals in_thread;
  try {
    std::thread(watch).detach();
  } catch (const std::exception&) {
    watched_process = kNone;  // the next call may have more luck
  }
}

}  // namespace corvane
