#include "query/executor/context/execution.h"

#include "storage/table_paths.h"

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

const Path* find_temporary_table(std::string_view name, const SessionState& state) {
  if (state.temporary_tables.empty()) return nullptr;
  const std::string stem = sanitized_name(unquoted(name));
  for (const auto& [given, path] : state.temporary_tables) {
    if (sanitized_name(given) == stem) return &path;
  }
  return nullptr;
}

}  // namespace corvane
