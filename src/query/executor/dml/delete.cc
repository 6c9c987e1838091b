#include "query/executor/dml/delete.h"

#include "query/executor/dml/find_rows.h"
#include "query/executor/dml/table_change.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

Result<uint64_t> delete_matching(const WriteTarget& target, std::string_view name,
                                 const std::optional<SqlExpr>& condition, Execution& execution) {
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    RowIds ids = TRY(find_rows(table, name, condition, {}, execution)).ids;
    return TableChange{.changes = {.schema = table.snapshot()->schema(), .deleted = std::move(ids)},
                       .facts = {.deletes_all = !condition}};
  };
  return TRY(change_table(target, make)).rows;
}

}  // namespace

Result<QueryOutput> run(const statement::Delete& statement, Execution& execution) {
  const WriteTarget target = TRY(write_target(statement.table, execution));
  return QueryOutput::affected(TRY(delete_matching(target, statement.table, statement.where_clause, execution)));
}

Result<uint64_t> delete_where(const WriteTarget& target, const std::optional<SqlExpr>& condition,
                              Execution& execution) {
  // Subqueries see what the DELETE sees.
  auto state = std::make_shared<SessionState>(*execution.state);
  if (!target.transaction) state->transaction = nullptr;
  Execution own{execution.session, std::move(state), execution.context, execution.statement};
  return delete_matching(target, table_name_of_path(target.table->path()), condition, own);
}

Result<uint64_t> delete_rows(const WriteTarget& target, std::span<const RowId> ids) {
  RowIds wanted(ids.begin(), ids.end());
  std::ranges::sort(wanted);
  wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    TableChange change{.changes = {.schema = table.snapshot()->schema()}};
    uint32_t segment = 0;
    for (const RowId id : wanted) {
      const std::optional<RowPosition> position = TRY(table.snapshot()->locate(id, segment));
      if (!position) continue;
      segment = position->segment;
      change.changes.deleted.push_back(id);
    }
    return change;
  };
  return TRY(change_table(target, make)).rows;
}

}  // namespace corvane
