#include "query/executor/context/table_names.h"

#include "query/ast/tree_walk.h"
#include "query/executor/context/views.h"
#include "query/parser/classify.h"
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

// Those in WITH entries too, and the names of such entries, which does no harm.
void for_each_table_name(NodePointer node, FunctionRef<void(const std::string&)> visit) {
  if (const auto* const item = std::get_if<const FromItem*>(&node)) {
    if (const auto* const named = (*item)->get_if<from::Table>()) visit(named->table);
  }
  for_each_child_pointer(node, [&](NodePointer child) { for_each_table_name(child, visit); });
}

void add_tables_read_by(const SqlStatement& statement, const SessionState& state, std::vector<TablePtr>& tables) {
  for_each_table_name(&statement, [&](const std::string& name) {
    if (!find_temporary_table(name, state)) {
      if (const auto view = expand_view(name, state).value_or(nullptr)) return add_tables_read_by(*view, state, tables);
    }
    const Result<TablePtr> table = open_name(name, state);
    if (table && std::ranges::count(tables, *table) == 0) tables.push_back(*table);
  });
}

// `first` is what the first name has turned out to be.
bool may_read_several_tables(const NamedSource& first, const Execution& execution) {
  const StatementState& statement = execution.statement;
  if (!statement.tree || execution.state->transaction) return false;
  size_t names = 0;
  for_each_table_name(statement.tree, [&](const std::string&) { ++names; });
  return first.view || names > 1;
}

Status take_snapshots(const Execution& execution) {
  StatementState& statement = execution.statement;
  std::vector<TablePtr> tables = tables_read_by(*statement.tree, *execution.state);
  if (tables.size() < 2) return {};
  // While a transaction is open, a COMMIT of this process hands over the states before it.
  Transaction reader(true);
  TRY(reader.keep(tables, is_query(*statement.tree)));
  for (TablePtr& table : tables) {
    const Result<KeyedTable> state = reader.view(table);
    if (state) statement.snapshots.emplace_back(std::move(table), state->snapshot());
  }
  return {};
}

Result<NamedSource> look_up(std::string_view name, bool is_first, const Execution& execution) {
  const SessionState& state = *execution.state;
  NamedSource source{.name = std::string(name), .temporary = find_temporary_table(name, state).has_value()};
  if (!source.temporary) source.view = TRY(expand_view(name, state));
  StatementState& statement = execution.statement;
  if (is_first && may_read_several_tables(source, execution)) {
    std::call_once(statement.snapshots_taken, [&] { statement.snapshots_outcome = take_snapshots(execution); });
    TRY(statement.snapshots_outcome);
  }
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
  const bool is_in_use = state.transaction && state.transaction->changes_to(table);
  if (!is_in_use && !TRY(table->exists())) return no_such_table(name);
  return table;
}

std::vector<TablePtr> tables_read_by(const SqlStatement& statement, const SessionState& state) {
  std::vector<TablePtr> tables;
  add_tables_read_by(statement, state, tables);
  return tables;
}

bool same_table(std::string_view a, std::string_view b, const SessionState& state) {
  const Result<TablePtr> first = open_written_name(a, state), second = open_written_name(b, state);
  return first && second && *first == *second;
}

Result<NamedSource> resolve_source(std::string_view name, const Execution& execution) {
  StatementState& statement = execution.statement;
  bool is_first;
  {
    const std::lock_guard lock(statement.mutex);
    const auto known = std::ranges::find(statement.sources, name, &NamedSource::name);
    if (known != statement.sources.end()) return *known;
    is_first = statement.sources.empty();
  }
  NamedSource source = TRY(look_up(name, is_first, execution));
  const std::lock_guard lock(statement.mutex);
  // Another name may have led to the same table.
  const auto same = std::ranges::find(statement.sources, source.table, &NamedSource::table);
  if (same != statement.sources.end()) source.snapshot = same->snapshot;
  return statement.sources.emplace_back(std::move(source));
}

Result<SnapshotPtr> visible_snapshot(const TablePtr& table, const Execution& execution) {
  if (Transaction* const transaction = execution.state->transaction.get()) {
    return TRY(transaction->view(table)).snapshot();
  }
  const auto& taken = execution.statement.snapshots;
  const auto known = std::ranges::find(taken, table, &std::pair<TablePtr, SnapshotPtr>::first);
  return known == taken.end() ? table->snapshot() : known->second;
}

Result<bool> would_be_hidden(std::string_view name, const TableName& table, const SessionState& state) {
  return find_temporary_table(name, state) || TRY(find_view(table.path.parent_path(), table.name));
}

}  // namespace corvane
