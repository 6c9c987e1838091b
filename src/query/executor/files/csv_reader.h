// Delimited text. Its columns are integers, floats or text, guessed from the first 100 records.
#pragma once

#include "query/executor/files/external_file.h"
#include "query/executor/files/file_options.h"

namespace corvane {

Result<ExternalFilePtr> open_csv(const FileSpec& spec);

}  // namespace corvane
