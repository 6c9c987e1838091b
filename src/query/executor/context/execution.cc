#include "query/executor/context/execution.h"

#include "storage/engine/database.h"
#include "storage/engine/temporary_folder.h"

namespace corvane {

std::shared_ptr<const SessionState> CurrentState::state() const {
  const std::lock_guard lock(mutex_);
  return state_;
}

void CurrentState::update(FunctionRef<void(SessionState&)> change) {
  std::shared_ptr<const SessionState> before;  // ends after the lock: a transaction may end with it
  const std::lock_guard lock(mutex_);
  auto next = std::make_shared<SessionState>(*state_);
  change(*next);
  before = std::exchange(state_, std::move(next));
}

std::optional<Path> find_temporary_table(std::string_view name, const SessionState& state) {
  if (!state.temp_dir.empty()) {
    const Result<Path> path = temporary_table_path(name, state);
    // Where that can't be told, whoever opens it learns why. The table that it may hide is not touched.
    if (path && table_exists(*path).value_or(true)) return *path;
  }
  if (state.temporary_tables.empty()) return std::nullopt;
  const std::string stem = sanitized_name(unquoted(name));
  for (const auto& [given, path] : state.temporary_tables) {
    if (sanitized_name(given) == stem) return path;
  }
  return std::nullopt;
}

Result<Path> temporary_table_path(std::string_view name, const SessionState& state) {
  return temp_table_path(state.temp_dir.empty() ? state.temporary_folder->path() : state.temp_dir, name);
}

Result<TableName> new_temporary_table(std::string_view name, const SessionState& state) {
  if (state.temp_dir.empty()) TRY(state.temporary_folder->prepare());
  Path path = TRY(temporary_table_path(name, state));
  return TableName{std::move(path), std::string(unquoted(name))};
}

}  // namespace corvane
