// Delimited text. Its columns are integers, floats or text, guessed from the first 100 records.
#pragma once

#include "query/executor/files/file_options.h"
#include "query/executor/files/foreign_file.h"

namespace corvane {

Result<ForeignFilePtr> open_csv(const FileSpec& spec);

}  // namespace corvane
