// JSON Lines, and single documents. One object alone is a line if the format or the ending says so, else a document. A
// column has the narrowest type that holds its values: boolean, integer, float or text, in which other values stand as
// JSON.
//
// The columns of lines are the keys of the first 100, in the order in which they appear, until a query needs to know
// them all. Those of an array are the keys of all its elements, sorted. Both are read piece by piece; only a document
// that is an object is held whole.
#pragma once

#include "query/executor/files/external_file.h"
#include "query/executor/files/file_options.h"

namespace corvane {

Result<ExternalFilePtr> open_json(const FileSpec& spec, const QueryContext& context);

}  // namespace corvane
