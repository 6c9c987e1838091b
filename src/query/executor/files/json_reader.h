// JSON Lines, and single documents. A column has the narrowest type that holds its values: boolean, integer, float or
// text, in which other values stand as JSON.
//
// The columns of lines are the keys of the first 100, in the order in which they appear, until a query needs to know
// them all. Those of an array are the
// keys of all its elements, sorted. Both are read piece by piece; only a document that is an object is held whole.
#pragma once

#include "query/executor/files/external_file.h"

namespace corvane {

Result<ExternalFilePtr> open_json(const std::string& path, const QueryContext& context);

}  // namespace corvane
