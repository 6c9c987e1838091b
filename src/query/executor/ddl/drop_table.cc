#include "query/executor/ddl/drop_table.h"

#include "query/executor/constraints/foreign_keys.h"
#include "storage/engine/database.h"
#include "txn/transaction.h"

namespace corvane {

// A temporary table hides a stored one. `default` is a table of that name here, never the current one.
Result<QueryOutput> run(const statement::DropTable& drop, Execution& execution) {
  const SessionState& state = *execution.state;
  const std::string stem = sanitized_name(unquoted(drop.table));
  const auto is_that = [&](const auto& entry) { return sanitized_name(entry.first) == stem; };
  const auto temporary = std::ranges::find_if(state.temporary_tables, is_that);
  const bool is_temporary = temporary != state.temporary_tables.end();

  const Path path = is_temporary ? temporary->second : TRY(table_path(state.root, state.directory, drop.table));
  // What a forked session has from its parent is the parent's to drop.
  const bool is_inherited = is_temporary && path != TRY(temporary_table_path(drop.table, state));
  // A child that is being created holds the lock of its parents.
  const auto check = [&]() -> Status {
    const TablePtr table = open_table(path);
    TRY(check_no_reference(*table, "drop table"));
    return state.transaction ? state.transaction->check_loss(*table, true) : Status();
  };
  const bool dropped = is_inherited || TRY(drop_table(path, state.durability, check));
  if (is_temporary)
    execution.session.update([&](SessionState& next) { std::erase_if(next.temporary_tables, is_that); });
  if (!dropped && !drop.if_exists) return not_found("Table '", drop.table, "' does not exist");
  return QueryOutput::affected(0);
}

}  // namespace corvane
