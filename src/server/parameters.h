// The values that a client binds to `$1`, `$2` and so on.
#pragma once

#include "base/bytes.h"
#include "data/value.h"
#include "server/row_writer.h"

namespace corvane {

// `text` as a value of `type`, and untyped without one. Fails when it is no such value.
Result<Value> value_of_text(std::string_view text, WireType type);

// NULL of `type`.
Value typed_null(WireType type);

// The type of `size` bytes that a client sends for a column of `type`: numbers may be narrower.
WireType as_sent(WireType type, int32_t size);

// What a Bind message holds for the parameter `number`, which is not NULL.
Result<Value> decode_parameter(Bytes bytes, WireFormat format, WireType type, size_t number);

// The type that a cast names, and the numbers in parentheses behind it: `varchar(20)`, `numeric(10, 2)`, `timestamp(3)`.
struct CastTarget {
  WireType type;
  std::optional<int64_t> size = {};
  int64_t scale = 0;
  bool drops_fraction = false;  // of a number that becomes an integer, as the engine's own cast does
};

// A value that a cast follows, as in `$1::VARCHAR`.
Result<Value> cast_parameter(const Value& parameter, const CastTarget& target);

}  // namespace corvane
