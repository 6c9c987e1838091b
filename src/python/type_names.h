// The names that Python callers give to column types and codecs. An unknown one is a ValueError.
#pragma once

#include "data/column_type.h"

namespace corvane {

// "int" and "float" have 32 bits here,
ColumnType type_for_new_table(std::string_view name, std::string_view column);
// and 64 here, where there are no narrower numbers.
DataType type_for_added_column(std::string_view name, std::string_view column);

VectorCodec codec_named(std::string_view name);

}  // namespace corvane
