#include "query/executor/context/table_names.h"

#include "query/executor/context/views.h"
#include "storage/engine/database.h"
#include "txn/transaction.h"

namespace corvane {
namespace {

Result<TablePtr> open_written_name(std::string_view name, const SessionState& state) {
  if (const std::optional<Path> temporary = find_temporary_table(name, state)) return open_table(*temporary);
  return open_table(state.root, state.directory, name);
}

// Whether there is a table or not.
Result<TablePtr> open_name(std::string_view name, const SessionState& state) {
  TablePtr table = TRY(open_written_name(name, state));
  if (!state.table || !equals_ignoring_case(unquoted(name), "default") || TRY(table->exists())) return table;
  return open_written_name(*state.table, state);
}

Failure no_such_table(std::string_view name) { return not_found("Table '", name, "' does not exist"); }

Result<NamedSource> look_up(std::string_view name, const Execution& execution) {
  const SessionState& state = *execution.state;
  NamedSource source{.name = std::string(name), .temporary = find_temporary_table(name, state).has_value()};
  if (!source.temporary) source.view = TRY(expand_view(name, state));
  if (source.view) return source;

  source.table = TRY(open_name(name, state));
  Result<SnapshotPtr> snapshot = visible_snapshot(source.table, execution);
  if (!snapshot && snapshot.error().kind == ErrorKind::NotFound && !TRY(source.table->exists())) {
    const Failure missing = no_such_table(table_name_of_path(source.table->path()));
    // It may be one of the views that cannot be read.
    TRY(prefixed(check_views(state.directory), missing.error().message, ", and "));
    return missing;
  }
  source.snapshot = TRY(std::move(snapshot));
  return source;
}

}  // namespace

Result<Path> resolve_table_path(std::string_view name, const SessionState& state) {
  return TRY(open_name(name, state))->path();
}

Result<TablePtr> resolve_table(std::string_view name, const SessionState& state) {
  TablePtr table = TRY(open_name(name, state));
  if (!TRY(table->exists())) return no_such_table(name);
  return table;
}

bool same_table(std::string_view a, std::string_view b, const SessionState& state) {
  const Result<TablePtr> first = open_written_name(a, state), second = open_written_name(b, state);
  return first && second && *first == *second;
}

Result<NamedSource> resolve_source(std::string_view name, const Execution& execution) {
  StatementState& statement = execution.statement;
  {
    const std::lock_guard lock(statement.mutex);
    const auto known = std::ranges::find(statement.sources, name, &NamedSource::name);
    if (known != statement.sources.end()) return *known;
  }
  NamedSource source = TRY(look_up(name, execution));
  const std::lock_guard lock(statement.mutex);
  // Another name may have led to the same table.
  const auto same = std::ranges::find(statement.sources, source.table, &NamedSource::table);
  if (same != statement.sources.end()) source.snapshot = same->snapshot;
  return statement.sources.emplace_back(std::move(source));
}

Result<SnapshotPtr> visible_snapshot(const TablePtr& table, const Execution& execution) {
  Transaction* const transaction = execution.state->transaction.get();
  return transaction ? TRY(transaction->view(table)).snapshot() : table->snapshot();
}

Result<bool> would_be_hidden(std::string_view name, const TableName& table, const SessionState& state) {
  return find_temporary_table(name, state) || TRY(find_view(table.path.parent_path(), table.name));
}

}  // namespace corvane
