// Parsed queries, kept by their text for all sessions of the process.
#pragma once

#include "base/result.h"
#include "query/ast/syntax_tree.h"

namespace corvane {

using ParsedStatements = std::shared_ptr<const std::vector<SqlStatement>>;

// The statements of `sql`. A query that comes again and again is parsed only until the cache has noticed.
Result<ParsedStatements> parse_cached(std::string_view sql);

}  // namespace corvane
