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

// The table or view whose rows the statement reads beside those that its queries name.
const std::string* name_read_by(const SqlStatement& statement) {
  if (statement.is<statement::Cte>() || traits_of(statement).own_rows == StatementTraits::Ignored) return nullptr;
  return statement.visit([](const auto& node) -> const std::string* {
    if constexpr (requires { node.table; }) return &node.table;
    return nullptr;
  });
}

// Calls `visit` with every name under which the tree reads rows. Those of WITH entries too, which does no harm.
void for_each_name_read(NodePointer node, const SessionState& state, FunctionRef<void(const std::string&)> visit) {
  if (const auto* const item = std::get_if<const FromItem*>(&node)) {
    if (const auto* const named = (*item)->get_if<from::Table>()) visit(named->table);
    if ((*item)->is<from::TopkDistance>()) visit(name_of_searched_table(state));
  }
  if (const auto* const statement = std::get_if<const SqlStatement*>(&node)) {
    if ((*statement)->is<statement::Insert>()) return;  // it reads none, and may have many values
    if (const std::string* const name = name_read_by(**statement)) visit(*name);
  }
  for_each_child_pointer(node, [&](NodePointer child) { for_each_name_read(child, state, visit); });
}

void add_tables_read_by(const SqlStatement& statement, const SessionState& state, std::vector<TablePtr>& tables) {
  for_each_name_read(&statement, state, [&](const std::string& name) {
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
  for_each_name_read(statement.tree, *execution.state, [&](const std::string&) { ++names; });
  return first.view || names > 1;
}

Status take_states(const Execution& execution, CommonMoment& moment) {
  const StatementState& statement = execution.statement;
  const std::vector<TablePtr> tables = tables_read_by(*statement.tree, *execution.state);
  if (tables.size() < 2) return {};
  const bool holds_lock = traits_of(acting_part(*statement.tree)).own_rows == StatementTraits::ReadUnderLock;
  for (const KeyedTable& state : TRY(Transaction::present_states(tables, !holds_lock))) {
    moment.states.emplace_back(state.table(), state.snapshot());
  }
  return {};
}

Result<NamedSource> look_up(std::string_view name, bool is_first, const Execution& execution) {
  const SessionState& state = *execution.state;
  NamedSource source{.name = std::string(name), .temporary = find_temporary_table(name, state).has_value()};
  if (!source.temporary) source.view = TRY(expand_view(name, state));
  if (is_first && may_read_several_tables(source, execution)) {
    CommonMoment& moment = *execution.statement.moment;
    std::call_once(moment.taken, [&] { moment.outcome = take_states(execution, moment); });
    TRY(moment.outcome);
  }
  if (source.view) return source;

  source.table = TRY(open_name(name, state));
  Result<SnapshotPtr> snapshot = visible_snapshot(source.table, execution);
  if (!snapshot && snapshot.error().kind == ErrorKind::NotFound && !TRY(source.table->exists())) {
    const bool is_default = equals_ignoring_case(unquoted(name), "default");
    const Failure missing = is_default ? no_such_table(table_name_of_path(source.table->path())) : no_such_table(name);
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

Result<TablePtr> resolve_table_to_lock(std::string_view name, const SessionState& state) {
  TablePtr table = TRY(open_name(name, state));
  return table->certain_epoch() ? std::move(table) : resolve_table(name, state);
}

std::vector<TablePtr> tables_read_by(const SqlStatement& statement, const SessionState& state) {
  std::vector<TablePtr> tables;
  add_tables_read_by(statement, state, tables);
  return tables;
}

std::string name_of_searched_table(const SessionState& state) { return state.table.value_or("default"); }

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
  const auto& taken = execution.statement.moment->states;
  const auto known = std::ranges::find(taken, table, &std::pair<TablePtr, SnapshotPtr>::first);
  return known == taken.end() ? table->snapshot() : known->second;
}

Result<bool> would_be_hidden(std::string_view name, const TableName& table, const SessionState& state) {
  return find_temporary_table(name, state) || TRY(find_view(table.path.parent_path(), table.name));
}

Status check_name(std::string_view name, const TableName& table) {
  if (!TRY(find_view(table.path.parent_path(), table.name))) return {};
  return already_exists("Table '", name, "' already exists");
}

}  // namespace corvane
