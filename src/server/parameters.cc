#include "server/parameters.h"

#include <cmath>

#include "base/calendar.h"
#include "base/numbers.h"
#include "data/text_value.h"
#include "server/message_stream.h"
#include "server/refusal.h"

namespace corvane {
namespace {

constexpr int64_t kEpochMicros = int64_t{kWireEpochDay} * kMicrosPerDay;

template <class T>
std::optional<Value> value_if(const std::optional<T>& parsed, Value (*make)(T)) {
  return parsed ? std::optional(make(*parsed)) : std::nullopt;
}

template <class T>
std::optional<Value> integer_of(std::string_view text) {
  const std::optional<int64_t> number = parse_integer(trim(text));
  return number && std::in_range<T>(*number) ? std::optional(Value::int64(*number)) : std::nullopt;
}

// "6f1c0e2a-0d5b-4c1e-8f3a-2b9d7e5c1a40", whatever the letter case and the hyphens of `text`.
std::optional<Value> uuid_of(std::string text) {
  std::erase_if(text, [](char letter) { return letter == '-' || letter == '{' || letter == '}'; });
  if (text.size() != 32 || !parse_bytes("\\x" + text)) return std::nullopt;
  for (const size_t hyphen : {8, 13, 18, 23}) text.insert(hyphen, 1, '-');
  return Value::string(ascii_lower(text));
}

// As the same number is in the text of a statement.
std::optional<Value> numeric_of(std::string_view text) {
  const std::optional<double> number = parse_float(text);
  return number ? std::optional(written_number(text, *number)) : std::nullopt;
}

std::optional<Value> parse_value(std::string_view text, WireType type) {
  switch (type) {
    case WireType::Int2:
      return integer_of<int16_t>(text);
    case WireType::Int4:
      return integer_of<int32_t>(text);
    case WireType::Int8:
      return integer_of<int64_t>(text);
    case WireType::Oid:
      return integer_of<uint32_t>(text);
    case WireType::Float4: {
      const std::optional<double> number = parse_float(trim(text));
      const auto narrow = static_cast<float>(number.value_or(0));
      const bool fits = number && std::isinf(narrow) == std::isinf(*number);
      return fits ? std::optional(Value::float64(narrow)) : std::nullopt;
    }
    case WireType::Float8:
      return value_if(parse_float(trim(text)), Value::float64);
    case WireType::Bool:
      return value_if(parse_boolean(trim(text)), Value::boolean);
    case WireType::Date:
    case WireType::Timestamp: {
      const Value value = typed_as(Value::untyped(std::string(text)), arrow::Type::TIMESTAMP);
      if (value.is_untyped()) return std::nullopt;
      return type == WireType::Date ? Value::date(day_of(value.as_int64())) : value;
    }
    case WireType::Timestamptz:
      return value_if(parse_timestamp(text), Value::timestamp);
    case WireType::Bytea:
      return value_if(parse_bytes(text), Value::binary);
    case WireType::Numeric:
      return numeric_of(trim(text));
    case WireType::Uuid:
      return uuid_of(std::string(text));
    case WireType::Unknown:
      return Value::untyped(std::string(text));
    default:
      return Value::string(std::string(text));
  }
}

bool is_text_type(WireType type) {
  return type == WireType::Text || type == WireType::Varchar || type == WireType::Bpchar || type == WireType::Name ||
         type == WireType::Json || type == WireType::Unknown;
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

// Python's first and last day, which its clients send as the protocol's infinities.
constexpr CivilDate kFirstDay{1, 1, 1}, kLastDay{9999, 12, 31};

std::optional<Value> timestamp_of(Bytes bytes) {
  const std::optional<int64_t> micros = read_exactly<int64_t>(bytes);
  if (micros == INT64_MIN) return Value::timestamp(*day_number(kFirstDay) * kMicrosPerDay);
  if (micros == INT64_MAX) return Value::timestamp((*day_number(kLastDay) + 1) * kMicrosPerDay - 1);
  int64_t since_1970;
  if (!micros || __builtin_add_overflow(*micros, kEpochMicros, &since_1970)) return std::nullopt;
  return Value::timestamp(since_1970);
}

std::optional<Value> date_of(Bytes bytes) {
  const std::optional<int32_t> days = read_exactly<int32_t>(bytes);
  if (days == INT32_MIN || days == INT32_MAX) return Value::date(*day_number(days < 0 ? kFirstDay : kLastDay));
  int32_t since_1970;
  if (!days || __builtin_add_overflow(*days, kWireEpochDay, &since_1970)) return std::nullopt;
  return Value::date(since_1970);
}

// A count, a weight, a sign and a scale; then groups of four decimal digits, of which the first counts 10000^weight.
// All are u16, and `scale` digits stand behind the point.
std::optional<Value> decimal_of(Bytes bytes) {
  constexpr int kMostGroups = 256;  // a few bytes may announce 130,000 digits
  constexpr uint16_t kNegative = 0x4000;
  const auto number = [&](size_t place) { return big_endian(load<uint16_t>(bytes.data() + place * sizeof(uint16_t))); };
  if (bytes.size() < 8 || bytes.size() != 8 + number(0) * sizeof(uint16_t)) return std::nullopt;
  const int count = number(0), weight = static_cast<int16_t>(number(1)), scale = number(3);
  if ((number(2) | kNegative) != kNegative || std::abs(weight) > kMostGroups || scale > kMostGroups)
    return std::nullopt;

  std::string digits;
  for (int power = std::max(weight, 0); power >= -((scale + 3) / 4); --power) {
    const int group = weight - power;
    if (power == -1) digits += '.';
    digits += std::to_string(10'000 + (group >= 0 && group < count ? number(4 + group) % 10'000 : 0)).substr(1);
  }
  for (int end = scale; end % 4 != 0; ++end) digits.pop_back();
  const size_t leading_zeros = std::min(digits.find_first_not_of('0'), digits.size());
  if (leading_zeros > 0) digits.erase(0, leading_zeros - !is_digit((digits + '.')[leading_zeros]));
  return numeric_of((number(2) == kNegative ? "-" : "") + digits);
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
    case WireType::Numeric:
      return decimal_of(bytes);
    case WireType::Uuid:
      return bytes.size() == 16 ? uuid_of(hex_text(as_text(bytes)).substr(2)) : std::nullopt;
    case WireType::Jsonb: {
      // Behind the number of its version.
      const std::string_view text = as_text(bytes).substr(std::min<size_t>(bytes.size(), 1));
      const bool is_valid = !bytes.empty() && bytes[0] == 1 && is_valid_utf8(text);
      return is_valid ? std::optional(Value::string(std::string(text))) : std::nullopt;
    }
    default:
      return std::nullopt;
  }
}

// As a cast to text writes it.
std::string text_of(const Value& value) {
  switch (value.kind()) {
    case ValueKind::Date:
      return date_text(value.as_int64());
    case ValueKind::Timestamp:
      return timestamp_text(value.as_int64(), TimePrecision::Exact);
    case ValueKind::Binary:
      return hex_text(value.as_bytes());
    default:
      return render_sql_expr(value);
  }
}

// The text of a list, as `{"1",NULL}`. In binary it is the number of dimensions, flags, the type of the items, their
// count and the first one's place; then the items, each behind its size, which is -1 for NULL. All numbers are u32.
Result<Value> decode_list(MessageBody body) {
  const auto dimensions = TRY(body.read<uint32_t>());
  TRY(body.read<uint32_t>());
  const auto type = static_cast<WireType>(TRY(body.read<uint32_t>()));
  if (dimensions > 1 || !list_type_of(type)) return refuse(SqlState::Unsupported, "unsupported items of a list");
  std::string text = "{";
  uint32_t count = 0;
  if (dimensions == 1) {
    count = TRY(body.read<uint32_t>());
    TRY(body.read<uint32_t>());
  }
  for (; count > 0; --count) {
    if (text.size() > 1) text += ',';
    const auto size = TRY(body.read<uint32_t>());
    if (size == UINT32_MAX) {
      text += "NULL";
      continue;
    }
    const Value item = TRY(decode_parameter(TRY(body.bytes(size)), WireFormat::Binary, type, 0));
    text += '"';
    for (const char letter : text_of(item)) {
      if (letter == '"' || letter == '\\') text += '\\';
      text += letter;
    }
    text += '"';
  }
  return Value::string(text + '}');
}

}  // namespace

Result<Value> value_of_text(std::string_view text, WireType type) {
  std::optional<Value> value = parse_value(text, type);
  if (!value) return refuse(SqlState::InvalidValue, "invalid input syntax for type ", name_of(type), ": \"", text, '"');
  return *std::move(value);
}

Value typed_null(WireType type) {
  switch (type) {
    case WireType::Int2:
    case WireType::Int4:
    case WireType::Int8:
    case WireType::Oid:
      return Value::null_of(ValueKind::Int64);
    case WireType::Float4:
    case WireType::Float8:
    case WireType::Numeric:
      return Value::null_of(ValueKind::Float64);
    case WireType::Bool:
      return Value::null_of(ValueKind::Bool);
    case WireType::Date:
      return Value::null_of(ValueKind::Date);
    case WireType::Timestamp:
    case WireType::Timestamptz:
      return Value::null_of(ValueKind::Timestamp);
    case WireType::Bytea:
      return Value::null_of(ValueKind::Binary);
    case WireType::Unknown:
      return {};
    default:
      return Value::null_of(ValueKind::String);
  }
}

WireType as_sent(WireType type, int32_t size) {
  if (type == WireType::Int8) return size == 2 ? WireType::Int2 : size == 4 ? WireType::Int4 : type;
  return type == WireType::Float8 && size == 4 ? WireType::Float4 : type;
}

Result<Value> decode_parameter(Bytes bytes, WireFormat format, WireType type, size_t number) {
  const std::string_view text = as_text(bytes);
  if (format == WireFormat::Text || is_text_type(type)) {
    if (is_valid_utf8(text)) return value_of_text(text, type);
    if (format == WireFormat::Text) {
      return refuse(SqlState::InvalidText, "Invalid UTF-8 in parameter $", number, ": invalid utf-8 sequence");
    }
  }
  if (is_list_type(type)) return decode_list(MessageBody(bytes));
  std::optional<Value> value = decode_binary(bytes, type);
  if (!value) return refuse(SqlState::InvalidText, "Cannot decode binary parameter of type ", name_of(type));
  return *std::move(value);
}

Result<Value> cast_parameter(const Value& value, WireType type) {
  if (value.is_null()) return typed_null(type);
  if (value.kind() == ValueKind::String) return value_of_text(value.as_bytes(), type);
  return value_of_text(text_of(value), type);
}

}  // namespace corvane
