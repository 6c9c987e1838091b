#include "storage/delta/stored_value.h"

#include "base/json_cursor.h"

namespace corvane {
namespace {

using enum ValueKind;

constexpr int kDeepestArray = 128;

// Calls `visit` with a zero of the type in which a number of this kind is stored.
auto with_number_type(ValueKind kind, auto visit) {
  // clang-format off
  switch (kind) {
    case Int8:    return visit(int8_t{});
    case Int16:   return visit(int16_t{});
    case Int32:
    case Date:    return visit(int32_t{});
    case UInt8:   return visit(uint8_t{});
    case UInt16:  return visit(uint16_t{});
    case UInt32:  return visit(uint32_t{});
    case UInt64:  return visit(uint64_t{});
    case Float32: return visit(float{});
    case Float64: return visit(double{});
    default:      return visit(int64_t{});
  }
  // clang-format on
}

// The payload of a `Value` that holds a number stored as `T`.
template <class T>
using Widened =
    std::conditional_t<std::is_floating_point_v<T>, double, std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>>;

bool holds_bytes(ValueKind kind) { return kind >= String && kind <= Json; }

template <class T>
Result<T> or_end(Result<T> read) {
  if (!read) return fail(ErrorKind::UnexpectedEof, "unexpected end of file");
  return read;
}

bool is_json(std::string_view text) {
  JsonCursor json(text);
  json.skip_space();
  if (!json.pass_value()) return false;
  json.skip_space();
  return json.at_end();
}

template <class Kind, class Length>
Result<Value> decode(ByteReader& in, int depth) {
  const auto number = TRY(or_end(in.read<Kind>({})));
  if (number >= std::size(kValueKindNames)) return invalid_data("invalid kind of value: ", number);
  const auto kind = static_cast<ValueKind>(number);

  if (kind == Null) return Value();
  if (kind == Bool) return Value::boolean(TRY(or_end(in.read<uint8_t>({}))));
  if (holds_bytes(kind)) {
    const std::string_view bytes = TRY(or_end(in.text<Length>({})));
    if ((kind == String || kind == Json) && !is_valid_utf8(bytes)) return invalid_data("text is not valid UTF-8");
    if (kind == Json && !is_json(bytes)) return invalid_data("text is not valid JSON");
    return Value(kind, std::string(bytes));
  }
  if (kind == Array) {
    if (depth == kDeepestArray) return invalid_data("arrays are nested too deeply");
    std::vector<Value> items;
    for (Length count = TRY(or_end(in.read<Length>({}))); count > 0; --count) {
      items.push_back(TRY(decode<Kind, Length>(in, depth + 1)));
    }
    return Value::array(std::move(items));
  }
  return with_number_type(kind, [&]<class T>(T) -> Result<Value> {
    const Widened<T> stored = TRY(or_end(in.read<T>({})));
    return Value(kind, stored);
  });
}

template <class Kind, class Length>
void encode(const Value& value, ByteWriter& out) {
  out.write<Kind>(std::to_underlying(value.kind()));
  if (value.kind() == Bool) {
    out.write<uint8_t>(value.as_bool());
  } else if (holds_bytes(value.kind())) {
    out.write<Length>(value.as_bytes().size());
    out.bytes(value.as_bytes());
  } else if (value.kind() == Array) {
    out.write<Length>(value.as_array().size());
    for (const Value& item : value.as_array()) encode<Kind, Length>(item, out);
  } else if (!value.is_null()) {
    with_number_type(value.kind(),
                     [&]<class T>(T) { out.write<T>(static_cast<T>(std::get<Widened<T>>(value.payload()))); });
  }
}

}  // namespace

void encode_stored_value(const Value& value, ValueForm form, ByteWriter& out) {
  form == ValueForm::Log ? encode<uint8_t, uint32_t>(value, out) : encode<uint32_t, uint64_t>(value, out);
}

Result<Value> decode_stored_value(ByteReader& in, ValueForm form) {
  return form == ValueForm::Log ? decode<uint8_t, uint32_t>(in, 0) : decode<uint32_t, uint64_t>(in, 0);
}

}  // namespace corvane
