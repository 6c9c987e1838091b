// FTS_SCORE, once its query has been searched.
#pragma once

#include "fts/search/search_result.h"
#include "query/executor/expressions/node.h"

namespace corvane {

// The score of each row by its `id`; 0 for a row that has none.
NodePtr text_score(NodePtr id, std::shared_ptr<const DocumentScores> scores);

}  // namespace corvane
