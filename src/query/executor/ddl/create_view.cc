#include "query/executor/ddl/create_view.h"

#include "base/unicode.h"
#include "query/executor/bind/cte.h"
#include "query/executor/context/table_names.h"
#include "query/executor/context/views.h"
#include "storage/engine/database.h"

namespace corvane {
namespace {

// A view answers to its name in any letter case, so it would also hide a table that is spelled otherwise.
Result<bool> names_a_table(std::string_view name, const SessionState& state) {
  if (TRY(table_exists(TRY(resolve_table_path(name, state))))) return true;
  const Names tables = TRY(database_state(state.directory)->catalog()->taken_names());
  return std::ranges::count(tables, unicode_lower(name),
                            [](const std::string& table) { return unicode_lower(table); }) > 0;
}

}  // namespace

Result<QueryOutput> run(const statement::CreateView& create, Execution& execution) {
  const SessionState& state = *execution.state;
  if (equals_ignoring_case(create.name, "default")) return invalid_input("View name conflicts with default table");
  TRY(list_tables(state.directory));  // which ends what was interrupted, and so frees names

  // The stored body holds what its names mean now, and so outlives the WITH entries and views that it was made of.
  SqlStatement body = statement::Select{create.stmt};
  TRY(inline_common_tables(body, execution));
  TRY(expand_views(body, state));
  TRY(change_views(state, [&](ViewMap& views) -> Result<bool> {
    if (TRY(names_a_table(create.name, state))) return invalid_input("View name conflicts with existing table");
    views.insert_or_assign(unicode_lower(create.name), std::move(body.get_if<statement::Select>()->select));
    return true;
  }));
  return QueryOutput::affected(0);
}

Result<QueryOutput> run(const statement::DropView& drop, Execution& execution) {
  TRY(change_views(*execution.state, [&](ViewMap& views) { return views.erase(unicode_lower(drop.name)) > 0; }));
  return QueryOutput::affected(0);
}

}  // namespace corvane
