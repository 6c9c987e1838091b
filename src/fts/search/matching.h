// Which documents of one layer match a query.
#pragma once

#include "fts/search/layer_reader.h"
#include "fts/search/query.h"

namespace corvane {

using DocumentNumbers = RawVector<uint32_t>;
using DocumentNumbersPtr = std::shared_ptr<const DocumentNumbers>;

// Ascending, without those in `hidden`.
Result<DocumentNumbersPtr> evaluate_query(const LayerReader& layer, const SharedBitmap& hidden, const FtsQuery& query);

}  // namespace corvane
