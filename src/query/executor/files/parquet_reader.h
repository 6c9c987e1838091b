// Parquet files. A row group is a morsel, a column is read only if it is needed, and a count reads the footer alone.
#pragma once

#include "query/executor/files/external_file.h"

namespace corvane {

// Statements differ in how they word the same failures.
struct ParquetWords {
  std::string_view kind = "Parquet";  // in "Cannot open Parquet file"
  std::string_view before_footer_error;
  std::string_view before_read_error;
};

Result<ExternalFilePtr> open_parquet(const std::string& path, const ParquetWords& words = {});

}  // namespace corvane
