// Delimited text. Its columns are integers, floats or text, guessed from the first 100 records.
#pragma once

#include "query/executor/files/external_file.h"
#include "query/executor/files/file_options.h"

namespace corvane {

Result<ExternalFilePtr> open_csv(const FileSpec& spec, const QueryContext& context);

// What a column called `name` is called once it has gone through a header: without the white space around it, and never
// the empty text.
std::string name_in_header(std::string_view name, size_t column);

}  // namespace corvane
