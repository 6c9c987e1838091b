#include "query/executor/context/views.h"

#include "base/stack.h"
#include "base/unicode.h"
#include "query/ast/tree_json.h"
#include "query/ast/tree_walk.h"
#include "query/executor/context/execution.h"
#include "storage/catalog/catalog.h"
#include "storage/engine/database.h"
#include "storage/final_stamp.h"

namespace corvane {
namespace {

using Views = std::shared_ptr<const ViewMap>;  // null for none

// The views of a directory as last read; in memory, the views themselves.
struct ViewCatalog {
  ForkSafeMutex mutex;
  Views views;
  BufferPtr text;                  // of the file, from which they were parsed
  std::optional<FileStamp> stamp;  // once it is sure to change with the file
};

std::shared_ptr<ViewCatalog> catalog_of(const Path& directory) {
  return database_state(directory)->slot<ViewCatalog>();
}

Result<Views> parse_views(std::string_view text, const Path& path) {
  ViewMap stored = TRY(prefixed(read_view_catalog(text), "views file ", path, " is damaged: "));
  ViewMap views;
  for (auto& [name, body] : stored) views.insert_or_assign(unicode_lower(name), std::move(body));
  return std::make_shared<const ViewMap>(std::move(views));
}

Result<Views> load_views(const Path& directory) {
  if (is_memory_path(directory)) {
    const auto catalog = catalog_of(directory);
    const std::lock_guard lock(catalog->mutex);
    return catalog->views;
  }
  // Every query comes by here, and most databases have no views.
  const std::string name = concat(directory, '/', kViewsFile);
  if (!may_exist(name)) return nullptr;

  const Path path(name);
  const auto catalog = catalog_of(directory);
  const auto now = std::chrono::system_clock::now();
  if (const std::optional<FileStamp> stamp = TRY(stamp_of(path))) {
    const std::lock_guard lock(catalog->mutex);
    if (catalog->stamp == stamp) return catalog->views;
  }
  std::optional<File> file = TRY(File::open_if_present(path, OpenMode::Read));
  if (!file) return nullptr;
  const FileStamp stamp = TRY(file->stamp());
  const BufferPtr text = TRY(file->read_from(0));
  std::unique_lock lock(catalog->mutex);
  // The stamp of a new file is not final yet, so every statement reads it. Parsing it would cost many times as much.
  if (!catalog->text || !catalog->text->Equals(*text)) {
    lock.unlock();  // a fork would wait for the parser
    Views views = TRY(parse_views(std::string_view(*text), path));
    lock.lock();
    catalog->views = std::move(views);
    catalog->text = text;
  }
  catalog->stamp = is_stamp_final(stamp, now) ? std::optional(stamp) : std::nullopt;
  return catalog->views;
}

// Puts the bodies of views in place of their names.
class ViewExpander {
 public:
  ViewExpander(const ViewMap& views, const SessionState& state) : views_(views), state_(state) {}

  Status expand(SqlStatement& query) {
    return rewrite_table_sources(query, [&](const std::string& table) -> Result<std::optional<TableReplacement>> {
      const auto view = TRY(expanded(table));
      if (!view) return std::nullopt;
      return TableReplacement{view.get(), table};
    });
  }

  Result<std::shared_ptr<const SqlStatement>> expanded(std::string_view table) {
    const auto view = views_.find(unicode_lower(table));
    if (view == views_.end() || find_temporary_table(table, state_)) return nullptr;
    const auto [known, is_new] = expanded_.try_emplace(view->first);
    if (!is_new && !known->second) return invalid_input("View '", view->first, "' refers to itself");
    if (!is_new) return known->second;

    // The way down to the innermost view recurses through all the bodies around it.
    const size_t levels = measure(&view->second).depth;
    if ((depth_ += levels) > most_levels_) return invalid_input("Statement is nested too deeply");
    auto body = std::make_shared<SqlStatement>(statement::Select{view->second});
    TRY(expand(*body));
    depth_ -= levels;
    return known->second = std::move(body);
  }

 private:
  const ViewMap& views_;
  const SessionState& state_;
  std::map<std::string, std::shared_ptr<const SqlStatement>> expanded_;  // null while it is being expanded
  const size_t most_levels_ = affordable_levels(2 * kMaxTreeDepth, kStackOfQuery);
  size_t depth_ = 0;
};

}  // namespace

Result<std::shared_ptr<const SelectStatement>> find_view(const Path& directory, std::string_view name) {
  const Views views = load_views(directory).value_or(nullptr);
  if (!views) return nullptr;
  const auto view = views->find(unicode_lower(name));
  if (view == views->end()) return nullptr;
  return std::shared_ptr<const SelectStatement>(views, &view->second);
}

Status check_views(const Path& directory) {
  TRY(load_views(directory));
  return {};
}

Result<std::shared_ptr<const SqlStatement>> expand_view(std::string_view name, const SessionState& state) {
  const Views views = load_views(state.directory).value_or(nullptr);
  if (!views) return nullptr;
  return ViewExpander(*views, state).expanded(name);
}

Status change_views(const SessionState& state, FunctionRef<Result<bool>(ViewMap&)> change) {
  const CatalogLock lock = TRY(CatalogLock::acquire(state.directory));
  const Views before = TRY(load_views(state.directory));
  ViewMap views = before ? *before : ViewMap();
  if (!TRY(change(views))) return {};

  const Path path = concat(state.directory, '/', kViewsFile);
  const bool durable = state.durability == DurabilityLevel::Max;
  if (is_memory_path(state.directory)) {
    const auto catalog = catalog_of(state.directory);
    const std::lock_guard catalog_lock(catalog->mutex);
    catalog->views = std::make_shared<const ViewMap>(std::move(views));
  } else if (views.empty()) {
    TRY(remove_file(path));
    if (durable) TRY(sync_directory(state.directory));
  } else {
    const std::string json = TRY(write_view_catalog(views));
    TRY(replace_file(path, as_bytes(json), durable ? Sync::All : Sync::Content,
                     state.directory / TableCatalog::kFileName));
  }
  return {};
}

Status expand_views(SqlStatement& query, const SessionState& state) {
  const Views views = TRY(load_views(state.directory));
  return views ? ViewExpander(*views, state).expand(query) : Status();
}

}  // namespace corvane
