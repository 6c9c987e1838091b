// WITH entries. One that is mentioned once is bound where it is mentioned, like a derived table. Any other is held in
// memory until its statement ends, unless it costs less to compute it anew for each mention (`plan/shared_rows.h`).
#pragma once

#include "query/executor/bind/binding.h"

namespace corvane {

// `execution` as the statement behind `entry` sees it.
Execution with_entry(const statement::Cte& entry, const Execution& execution);

// Lets `execution` read `source` under `name` as if a WITH entry gave its rows.
void add_common_table(std::string name, BoundQuery source, Execution& execution);

// All tables whose rows the entries in sight read, mentioned or not.
std::vector<TablePtr> tables_read_by_entries(const Execution& execution);

// Lets go of the rows that the entries in sight hold. Whoever mentions one next reads its tables anew.
void forget_rows_of_entries(const Execution& execution);

// The innermost entry of that name, ASCII case ignored; nothing when there is none in sight.
Result<std::optional<BoundQuery>> bind_common_table(std::string_view name, const Binding& binding);

// Puts the entries that are in sight in place of their names, for a query that is to outlive the statement.
Status inline_common_tables(SqlStatement& query, const Execution& execution);

}  // namespace corvane
