#include "server/parameters.h"

#include <cmath>

#include "base/calendar.h"
#include "base/numbers.h"
#include "server/refusal.h"

namespace corvane {
namespace {

constexpr int64_t kEpochMicros = int64_t{kWireEpochDay} * kMicrosPerDay;

std::optional<std::string> decode_hex(std::string_view digits) {
  const auto value_of = [](char digit) {
    const char lower = ascii_lower(digit);
    return is_digit(digit) ? digit - '0' : lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
  };
  if (digits.size() % 2 != 0) return std::nullopt;
  std::string bytes;
  for (size_t at = 0; at < digits.size(); at += 2) {
    const int high = value_of(digits[at]), low = value_of(digits[at + 1]);
    if (high < 0 || low < 0) return std::nullopt;
    bytes += static_cast<char>(high << 4 | low);
  }
  return bytes;
}

// `\x01ff`, or the older form in which `\\` is a backslash and `\001` a byte in octal.
std::optional<std::string> parse_bytea(std::string_view text) {
  if (text.starts_with("\\x")) return decode_hex(text.substr(2));
  const auto octal = [&](size_t at) { return at < text.size() && text[at] >= '0' && text[at] <= '7'; };
  std::string bytes;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] != '\\') {
      bytes += text[at];
    } else if (text.substr(at + 1).starts_with('\\')) {
      bytes += text[++at];
    } else if (octal(at + 1) && octal(at + 2) && octal(at + 3)) {
      bytes += static_cast<char>((text[at + 1] - '0') << 6 | (text[at + 2] - '0') << 3 | (text[at + 3] - '0'));
      at += 3;
    } else {
      return std::nullopt;
    }
  }
  return bytes;
}

// The offset at the end of "2024-03-01 12:30:00+02:30", in minutes; it is cut off.
int64_t take_zone(std::string_view& text) {
  const size_t sign = text.find_first_of("+-", std::min<size_t>(text.size(), 10));
  if (sign == text.npos) return 0;
  const std::string_view zone = text.substr(sign + 1);
  const auto hours = parse_unsigned(zone.substr(0, 2));
  const auto minutes = parse_unsigned(zone.size() > 3 ? zone.substr(3, 2) : "0");
  if (!hours || !minutes || *hours > 15 || *minutes > 59) return 0;  // what stays behind is then no timestamp
  const int64_t offset = *hours * 60 + *minutes;
  const bool is_west = text[sign] == '-';
  text = text.substr(0, sign);
  return is_west ? -offset : offset;
}

template <class T>
std::optional<Value> value_if(const std::optional<T>& parsed, Value (*make)(T)) {
  return parsed ? std::optional(make(*parsed)) : std::nullopt;
}

std::optional<Value> parse_value(std::string_view text, WireType type) {
  switch (type) {
    case WireType::Int2:
    case WireType::Int4:
    case WireType::Int8:
    case WireType::Oid:
      return value_if(parse_integer(trim(text)), Value::int64);
    case WireType::Float4:
    case WireType::Float8:
      return value_if(parse_float(trim(text)), Value::float64);
    case WireType::Bool:
      return Value::boolean(text == "1" || equals_ignoring_case(text, "t") || equals_ignoring_case(text, "true"));
    case WireType::Date:
      return value_if(parse_date(text), Value::date);
    case WireType::Timestamp:
      return value_if(parse_timestamp(text), Value::timestamp);
    case WireType::Timestamptz: {
      const int64_t offset = take_zone(text);
      const std::optional<int64_t> local = parse_timestamp(text);
      return local ? std::optional(Value::timestamp(*local - offset * 60 * kMicrosPerSecond)) : std::nullopt;
    }
    case WireType::Bytea:
      return value_if(parse_bytea(text), Value::binary);
    default:
      return Value::string(std::string(text));
  }
}

bool is_text_type(WireType type) {
  return type == WireType::Text || type == WireType::Varchar || type == WireType::Bpchar || type == WireType::Name ||
         type == WireType::Unknown;
}

template <class T>
std::optional<T> read_exactly(Bytes bytes) {
  return bytes.size() == sizeof(T) ? std::optional(big_endian(load<T>(bytes.data()))) : std::nullopt;
}

template <class T>
std::optional<Value> number_of(Bytes bytes) {
  const std::optional<T> number = read_exactly<T>(bytes);
  if (!number) return std::nullopt;
  if constexpr (std::is_floating_point_v<T>) return Value::float64(*number);
  return Value::int64(*number);
}

std::optional<Value> timestamp_of(Bytes bytes) {
  const std::optional<int64_t> micros = read_exactly<int64_t>(bytes);
  int64_t since_1970;
  if (!micros || __builtin_add_overflow(*micros, kEpochMicros, &since_1970)) return std::nullopt;
  return Value::timestamp(since_1970);
}

std::optional<Value> date_of(Bytes bytes) {
  const std::optional<int32_t> days = read_exactly<int32_t>(bytes);
  int32_t since_1970;
  if (!days || __builtin_add_overflow(*days, kWireEpochDay, &since_1970)) return std::nullopt;
  return Value::date(since_1970);
}

std::optional<Value> decode_binary(Bytes bytes, WireType type) {
  switch (type) {
    case WireType::Bool:
      return bytes.size() == 1 ? std::optional(Value::boolean(bytes[0] != 0)) : std::nullopt;
    case WireType::Int2:
      return number_of<int16_t>(bytes);
    case WireType::Int4:
      return number_of<int32_t>(bytes);
    case WireType::Oid:
      return number_of<uint32_t>(bytes);
    case WireType::Int8:
      return number_of<int64_t>(bytes);
    case WireType::Float4:
      return number_of<float>(bytes);
    case WireType::Float8:
      return number_of<double>(bytes);
    case WireType::Date:
      return date_of(bytes);
    case WireType::Timestamp:
    case WireType::Timestamptz:
      return timestamp_of(bytes);
    case WireType::Bytea:
      return Value::binary(std::string(as_text(bytes)));
    default:
      return std::nullopt;
  }
}

}  // namespace

Result<ClientValue> value_of_text(std::string_view text, WireType type) {
  std::optional<Value> value = parse_value(text, type);
  if (!value) return refuse(SqlState::InvalidValue, "invalid input syntax for type ", name_of(type), ": \"", text, '"');
  return ClientValue{std::move(*value), type == WireType::Unknown || type == WireType::Numeric};
}

Result<ClientValue> decode_parameter(Bytes bytes, WireFormat format, WireType type, size_t number) {
  const std::string_view text = as_text(bytes);
  if (format == WireFormat::Text || is_text_type(type)) {
    if (is_valid_utf8(text)) return value_of_text(text, type);
    if (format == WireFormat::Text) {
      return refuse(SqlState::InvalidText, "Invalid UTF-8 in parameter $", number, ": invalid utf-8 sequence");
    }
  }
  std::optional<Value> value = decode_binary(bytes, type);
  if (!value) return refuse(SqlState::InvalidText, "Cannot decode binary parameter of type ", name_of(type));
  return ClientValue{std::move(*value)};
}

Result<ClientValue> cast_parameter(const ClientValue& parameter, WireType type) {
  const Value& value = parameter.value;
  if (value.kind() == ValueKind::String) return value_of_text(value.as_bytes(), type);
  const bool to_float = type == WireType::Float4 || type == WireType::Float8;
  if (value.is_signed() && to_float) return ClientValue{Value::float64(static_cast<double>(value.as_int64()))};
  if (value.is_null() || !is_text_type(type)) return parameter;
  return ClientValue{Value::string(render_sql_expr(value))};
}

}  // namespace corvane
