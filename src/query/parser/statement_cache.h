// Parsed queries, kept by their text for all sessions of the process.
#pragma once

#include "base/result.h"
#include "query/ast/syntax_tree.h"

namespace corvane {

using ParsedStatements = std::shared_ptr<const std::vector<SqlStatement>>;

// Somebody who only looks at a text leaves it to others to run it, so that each run counts once.
enum class ParsedFor : uint8_t { Run, Look };

// The statements of `sql`. A query that is run again and again is parsed only until the cache has noticed.
Result<ParsedStatements> parse_cached(std::string_view sql, ParsedFor purpose = ParsedFor::Run);

}  // namespace corvane
