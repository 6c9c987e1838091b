// A table's schema as the footer and the schema registry store it. A text is its u16 length and its UTF-8 bytes.
//
//   u32 C, C times   name, u8 `ColumnType`
//   C bytes          bit 0 NOT NULL, 1 PRIMARY KEY, 2 UNIQUE, 3 has a default, 4 AUTOINCREMENT
//   0xDF, C times    optional: the default, as a kind and its payload
//                      0 none    1 i64 integer   2 f64 float   3 text        4 u8 boolean      5 NULL
//                      6 current date   7 current timestamp   8 Unix timestamp   9 i32 date   10 i64 timestamp
//   0xCE, C times    optional: the CHECK condition, empty for none
//   0xFC, C times    optional: the referenced table and, unless that is empty, the referenced column
//   0xA7, u16 D      optional; D times: source column, companion column, u16 codec version
#pragma once

#include "base/bytes.h"
#include "storage/schema.h"

namespace corvane {

Result<FileSchema> parse_schema(Bytes bytes);

// Fails as invalid input where a name or text is too long for its length.
Status write_schema(const FileSchema& schema, ByteWriter& out);

// Adds `derivation` to `schema`, if its source can have a quantised companion and its target can be one.
Status validate_quantized_column_pair(FileSchema& schema, VectorDerivation derivation);

}  // namespace corvane
