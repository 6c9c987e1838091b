// PostgreSQL's names for the engine's types.
#pragma once

#include "data/arrays.h"

namespace corvane {

// By its number in a message. Clients may send any other number too.
enum class WireType : uint32_t {
  Bool = 16,
  Bytea = 17,
  Name = 19,
  Int8 = 20,
  Int2 = 21,
  Int4 = 23,
  Text = 25,
  Oid = 26,
  Json = 114,
  Float4 = 700,
  Float8 = 701,
  Unknown = 705,
  Bpchar = 1042,
  Varchar = 1043,
  Date = 1082,
  Timestamp = 1114,
  Timestamptz = 1184,
  Numeric = 1700,
  Uuid = 2950,
  Jsonb = 3802,
};

// "int4"; the number of a type that has no name here.
std::string name_of(WireType type);
// In bytes; -1 for a type whose values differ in length.
int16_t size_of(WireType type);

// The type of lists of such values, and the other way round. Only parameters may have it.
std::optional<WireType> list_type_of(WireType item);
std::optional<WireType> item_type_of(WireType list);

// The type under which a column is sent: `Varchar` wherever there is no better one, for such a column travels as text.
WireType wire_type_of(const arrow::DataType& type);

// The type that SQL calls `name`, in any letter case: "INTEGER", "double precision", "timestamp with time zone".
std::optional<WireType> wire_type_named(std::string_view name);

}  // namespace corvane
