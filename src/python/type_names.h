// The names that Python callers give to column types and codecs. An unknown one is a ValueError.
#pragma once

#include "data/column_type.h"

namespace corvane {

// In CREATE TABLE "int" and "float" have 32 bits.
ColumnType type_for_new_table(std::string_view name, std::string_view column);
// In an added column they have 64, for want of narrower numbers.
DataType type_for_added_column(std::string_view name, std::string_view column);

VectorCodec codec_named(std::string_view name);

}  // namespace corvane
