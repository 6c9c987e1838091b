// What a table's name means in a statement: a WITH entry, else a temporary table, else a view, else a stored table.
#pragma once

#include "query/executor/session.h"

namespace corvane {

// The file that `name` stands for, whether it exists or not: that of a temporary table, else of a stored one.
// `default`, in any letter case, is the table of that name if there is one, else the current table.
Result<Path> resolve_table_path(std::string_view name, const SessionState& state);

// The table at that path, for a statement that changes or describes it. WITH entries and views do not count: they can
// only be read. Fails as "Table '…' does not exist".
Result<TablePtr> resolve_table(std::string_view name, const SessionState& state);

// The rows of `table` as this statement sees them: through the open transaction, and the same at every mention.
Result<SnapshotPtr> statement_snapshot(const TablePtr& table, Execution& execution);

}  // namespace corvane
