// Which tables a query of the catalogs is about.
#pragma once

#include <set>

#include "query/ast/syntax_tree.h"

namespace corvane {

// The names and numbers of the only tables whose columns `query` can show; nothing when it may show those of all. Tools
// ask for one table after the other, as by `table_name = 't'` or `a.attrelid = c.oid AND c.relname IN ('t')`.
std::optional<std::set<std::string>> described_tables(const SqlStatement& query);

}  // namespace corvane
