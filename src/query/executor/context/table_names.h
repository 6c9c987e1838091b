// What a table's name means in a statement: a WITH entry, else a temporary table, else a view, else a stored table.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/statement_state.h"
#include "storage/table_paths.h"

namespace corvane {

// The file that `name` stands for, whether it exists or not: that of a temporary table, else of a stored one.
// `default`, in any letter case, is the table of that name if there is one, else the current table.
Result<Path> resolve_table_path(std::string_view name, const SessionState& state);

// The table at that path, for a statement that changes or describes it. WITH entries and views do not count: they can
// only be read. Fails as "Table '…' does not exist".
Result<TablePtr> resolve_table(std::string_view name, const SessionState& state);
// The same for a statement that takes the table's lock next. That tells whether somebody has removed the files by hand.
Result<TablePtr> resolve_table_to_lock(std::string_view name, const SessionState& state);

// What a name in FROM stands for when no WITH entry has it. Within a statement it is the same at every mention, and a
// table has the same rows: those that the open transaction sees.
Result<NamedSource> resolve_source(std::string_view name, const Execution& execution);

// All tables whose rows a statement reads to find its answer or its changes, wherever it names them. One that does not
// exist may be among them.
std::vector<TablePtr> tables_read_by(const SqlStatement& statement, const SessionState& state);

// What `topk_distance` in FROM searches: the current table.
std::string name_of_searched_table(const SessionState& state);

// Whether two names lead to one file. Here `default` is a name like any other.
bool same_table(std::string_view a, std::string_view b, const SessionState& state);

// A table as this statement sees it: now, or as at BEGIN and with the transaction's own changes.
Result<SnapshotPtr> visible_snapshot(const TablePtr& table, const Execution& execution);

// Whether a temporary table or a view goes by `name`, and so would hide the new `table`.
Result<bool> would_be_hidden(std::string_view name, const TableName& table, const SessionState& state);
// Fails if a view would hide the new `table`, which a statement calls `name`. The last word has the one who creates it.
Status check_name(std::string_view name, const TableName& table);

}  // namespace corvane
