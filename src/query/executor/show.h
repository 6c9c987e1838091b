// The answers of SHOW, DESCRIBE and their kin.
#pragma once

#include "query/executor/query_output.h"
#include "query/syntax_tree.h"

namespace corvane {

// Columns of text without NULLs, each a name and its rows. There is at least one, and all are equally long.
Result<QueryOutput> text_output(const std::vector<std::pair<std::string, Names>>& columns);

}  // namespace corvane
