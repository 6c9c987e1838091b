#include "query/executor/dml/delete.h"

#include "query/executor/dml/find_rows.h"
#include "query/executor/dml/table_change.h"

namespace corvane {

Result<QueryOutput> run(const statement::Delete& statement, Execution& execution) {
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    RowIds ids = std::move(TRY(find_rows(table, statement.table, statement.where_clause, {}, execution))[0].ids);
    return TableChange{.changes = {.schema = table.snapshot()->schema(), .deleted = std::move(ids)},
                       .facts = {.deletes_all = !statement.where_clause}};
  };
  return QueryOutput::affected(TRY(change_table(TRY(write_target(statement.table, execution)), make)).rows);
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
