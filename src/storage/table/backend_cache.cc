#include "storage/table/backend_cache.h"

#include <pthread.h>

#include "storage/table/table_internals.h"
#include "storage/table/table_upkeep.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr size_t kFewNames = 1024;

std::string normalised(std::string_view text) {
  if (text.starts_with(kMemoryPrefix)) return std::string(text);
  std::error_code error;
  const Path absolute = std::filesystem::absolute(text, error);
  return normal_path(error ? Path(text) : absolute);
}

bool is_under(std::string_view path, std::string_view directory) {
  if (!path.starts_with(directory)) return false;
  return path.size() == directory.size() || directory.ends_with('/') || path[directory.size()] == '/';
}

// The state under `key`, which `make` makes if there is none. No empty entry stays behind when memory runs out.
template <class Map>
Map::mapped_type find_or_make(Map& states, const std::string& key, auto make) {
  const auto found = states.find(key);
  return found != states.end() ? found->second : states.emplace(key, make()).first->second;
}

[[maybe_unused]] const BackendCache& kMadeWhenLoaded = BackendCache::instance();

}  // namespace

DatabaseState::DatabaseState(const Path& directory) : catalog_(std::make_shared<Catalog>(directory)) {}

std::shared_ptr<DatabaseState> database_state(const Path& directory) {
  return BackendCache::instance().database(directory.native());
}

BackendCache& BackendCache::instance() {
  // Never destroyed: other threads may still be at work while the process exits.
  static BackendCache& registry = *new BackendCache;
  return registry;
}

BackendCache::BackendCache() {
  pthread_atfork(nullptr, nullptr, [] { instance().enter_child(); });
}

TablePtr BackendCache::table(std::string_view path, const TableUpkeep& upkeep) {
  std::unique_lock lock(mutex_);
  if (const auto found = tables_.find(path); found != tables_.end()) return found->second;
  const Path normal = normalised(path);
  const TablePtr table = find_or_make(tables_, normal.native(), [&] {
    return std::make_shared<TableBackend>(normal, database_locked(normal.parent_path())->catalog(), upkeep);
  });
  if (tables_.size() + databases_.size() <= most_names_) return table;
  lock.unlock();
  trim();
  return table;
}

std::shared_ptr<DatabaseState> BackendCache::database(std::string_view directory) {
  const std::lock_guard lock(mutex_);
  if (const auto found = databases_.find(directory); found != databases_.end()) return found->second;
  return database_locked(normalised(directory));
}

std::shared_ptr<DatabaseState> BackendCache::database_locked(const std::string& directory) {
  return find_or_make(databases_, directory, [&] { return std::make_shared<DatabaseState>(directory); });
}

std::vector<TablePtr> BackendCache::tables_under(const Path& directory) {
  const std::lock_guard lock(mutex_);
  std::vector<TablePtr> tables;
  for (const auto& [path, table] : tables_) {
    if (is_under(path, directory.native())) tables.push_back(table);
  }
  std::ranges::sort(tables, {}, &TableBackend::path);
  return tables;
}

std::vector<std::string> BackendCache::directories_under(const Path& directory) {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> directories;
  for (const auto& [path, database] : databases_) {
    if (is_under(path, directory.native())) directories.push_back(path);
  }
  return directories;
}

bool BackendCache::close(TableBackend& table, Reason reason, uint64_t last_use) {
  TableView view;  // both are let go after the mutex
  Slots slots;
  const std::lock_guard lock(table.mutex_);
  TableBackend::Impl& state = *table.impl_;
  if (state.last_use > last_use) return false;
  if (state.holder != std::thread::id() || (state.view.snapshot && state.view.snapshot->buffered_rows())) return true;
  std::swap(view, state.view);
  state.log.close();
  std::swap(slots, table.slots_);
  ++state.view_changes;
  if (reason == Reason::DatabaseClosed) state.auto_flush = {};
  return true;
}

void BackendCache::note_opened() {
  const size_t most = most_open_tables();
  std::unique_lock lock(mutex_);
  if (++open_ <= most) return;
  while (!least_used_.empty()) {
    const auto [last_use, known] = std::move(least_used_.back());
    least_used_.pop_back();
    --open_;
    lock.unlock();
    const TablePtr table = known.lock();
    if (!table || close(*table, Reason::NotNeeded, last_use)) return;
    lock.lock();
    ++open_;
  }
  lock.unlock();
  trim();
}

void BackendCache::trim() {
  const size_t most = most_open_tables();
  std::vector<std::pair<uint64_t, TablePtr>> open;  // the least recently used last
  {
    const std::lock_guard lock(mutex_);
    const bool are_many = tables_.size() + databases_.size() > most_names_;
    std::erase_if(tables_, [&](const auto& entry) {
      const TablePtr& table = entry.second;
      const std::lock_guard table_lock(table->mutex_);
      const TableBackend::Impl& state = *table->impl_;
      if (state.view.lock && !table->in_memory()) open.emplace_back(state.last_use, table);
      if (table.use_count() > 1 || (table->in_memory() && state.view.snapshot)) return false;
      return !state.auto_flush.rows && !state.auto_flush.bytes && !state.flush_failure;
    });
    if (are_many) {
      std::erase_if(databases_, [](const auto& entry) {
        const auto& [path, database] = entry;
        const bool is_in_use = database.use_count() > 1 || database->catalog().use_count() > 1;
        return !is_in_use && !is_memory_path(path) && !may_exist(path);
      });
      most_names_ = std::max(kFewNames, 2 * (tables_.size() + databases_.size()));
    }
    std::ranges::sort(open, std::greater());
    open_ = std::min(open.size(), most);
    least_used_.assign(open.begin(), open.begin() + open_);
  }
  for (; open.size() > most; open.pop_back()) close(*open.back().second, Reason::NotNeeded, open.back().first);
}

void BackendCache::evict(const Path& directory) {
  for (const TablePtr& table : tables_under(directory)) close(*table, Reason::DatabaseClosed);

  std::vector<Slots> slots;  // let go after the mutex
  const std::lock_guard lock(mutex_);
  least_used_.clear();  // as fewer are open than were counted
  std::erase_if(tables_, [&](const auto& entry) {
    const auto& [path, table] = entry;
    if (!is_under(path, directory.native()) || table.use_count() > 1) return false;
    const std::lock_guard table_lock(table->mutex_);
    return !table->impl_->view.lock;
  });
  std::erase_if(databases_, [&](const auto& entry) {
    const auto& [path, database] = entry;
    if (!is_under(path, directory.native())) return false;
    database->catalog()->release();
    const std::lock_guard database_lock(database->mutex_);
    slots.push_back(std::exchange(database->slots_, {}));
    return database.use_count() == 1 && database->catalog().use_count() == 1;
  });
}

void BackendCache::enter_child() {
  for (const auto& [path, table] : tables_) {
    // The old state is left as it is, since a writer of the parent may have been in the middle of changing it.
    // Buffered rows stay behind with it: they are the parent's to save.
    TableBackend::Impl& inherited = *table->impl_.release();
    table->impl_.reset(new TableBackend::Impl(table->path_, inherited.catalog));
    table->impl_->auto_flush = inherited.auto_flush;
    if (table->in_memory()) {
      table->impl_->view = inherited.view;
      // Nobody is left who would show the write that was about to.
      if (inherited.view.lock && inherited.view.lock->is_unfinished()) std::ignore = inherited.view.lock->raise_epoch();
      table->upkeep_.enter_child(*table);
    } else {
      std::construct_at(&table->slots_);
    }
  }
}

}  // namespace corvane
