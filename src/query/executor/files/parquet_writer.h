// Rows as a Parquet file, compressed with Snappy and with their Arrow schema in its metadata.
#pragma once

#include "data/stream/batch_source.h"
#include "query/executor/files/output_file.h"

namespace corvane {

// Answers with the number of rows. `file` is left to be finished.
Result<uint64_t> write_parquet_file(BatchSource& rows, const QueryContext& context, OutputFile& file);

}  // namespace corvane
