// The values that a client binds to `$1`, `$2` and so on.
#pragma once

#include "base/bytes.h"
#include "data/value.h"
#include "server/row_writer.h"

namespace corvane {

struct ClientValue {
  Value value;
  bool is_untyped = false;  // a text that is to become what its place in the statement needs
};

// `text` as a value of `type`. Without a declared type, and as NUMERIC, it is untyped. Fails when it is no such value.
Result<ClientValue> value_of_text(std::string_view text, WireType type);

// What a Bind message holds for the parameter `number`, which is not NULL.
Result<ClientValue> decode_parameter(Bytes bytes, WireFormat format, WireType type, size_t number);

// A value that a cast follows, as in `$1::VARCHAR`.
Result<ClientValue> cast_parameter(const ClientValue& parameter, WireType type);

}  // namespace corvane
