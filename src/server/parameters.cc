#include "server/parameters.h"

#include <charconv>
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

bool is_text_type(WireType type) {
  return type == WireType::Text || type == WireType::Varchar || type == WireType::Bpchar || type == WireType::Name ||
         type == WireType::Json || type == WireType::Unknown;
}

// How the items of a list are read. Clients name one type for all of them: a text may stand for anything, and a time
// may have a zone.
std::optional<WireType> item_type_in(WireType list) {
  const std::optional<WireType> item = item_type_of(list);
  if (item == WireType::Timestamp) return WireType::Timestamptz;
  return item && is_text_type(*item) ? WireType::Unknown : item;
}

// A decimal is a number or a text, as the column has it.
Value as_item(Value value) {
  return value.is_float() || value.is_decimal() ? Value::untyped(number_text(render_sql_expr(value))) : value;
}

std::optional<Value> parse_value(std::string_view text, WireType type);

// An array such as `{1,NULL,"a,b"}`; nothing for other texts, nor for an array of arrays.
std::optional<Value> parse_list(std::string_view array, WireType item_type) {
  if (!array.starts_with('{') || !array.ends_with('}')) return std::nullopt;
  std::vector<Value> items;
  std::string item;
  bool is_quoted = false, is_open = false;
  for (size_t at = 1; at < array.size(); ++at) {
    if (array[at] == '\\' && at + 1 < array.size()) {
      item += array[++at];
    } else if (array[at] == '"') {
      is_quoted = true;
      is_open = !is_open;
    } else if (!is_open && (array[at] == '{' || (array[at] == '}' && at + 1 < array.size()))) {
      return std::nullopt;
    } else if (is_open || (array[at] != ',' && array[at] != '}')) {
      item += array[at];
    } else {
      const std::string_view written = is_quoted ? item : trim(item);
      if (!is_quoted && equals_ignoring_case(written, "null")) {
        items.emplace_back();
      } else if (is_quoted || !written.empty()) {
        std::optional<Value> value = parse_value(written, item_type);
        if (!value) return std::nullopt;
        items.push_back(as_item(*std::move(value)));
      }
      item.clear();
      is_quoted = false;
    }
  }
  if (is_quoted || !item.empty()) return std::nullopt;  // the last brace belongs to an item
  return Value::array(std::move(items));
}

std::optional<Value> parse_value(std::string_view text, WireType type) {
  if (const std::optional<WireType> item = item_type_in(type)) return parse_list(text, *item);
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

// A list is the number of dimensions, flags, the type of the items, their count and the first one's place; then the
// items, each behind its size, which is -1 for NULL. All numbers are u32.
Result<Value> decode_list(MessageBody body) {
  const auto dimensions = TRY(body.read<uint32_t>());
  TRY(body.read<uint32_t>());
  const std::optional<WireType> list = list_type_of(static_cast<WireType>(TRY(body.read<uint32_t>())));
  if (dimensions > 1 || !list) return refuse(SqlState::Unsupported, "unsupported items of a list");
  std::vector<Value> items;
  uint32_t count = 0;
  if (dimensions == 1) {
    count = TRY(body.read<uint32_t>());
    TRY(body.read<uint32_t>());
  }
  for (; count > 0; --count) {
    const auto size = TRY(body.read<uint32_t>());
    if (size == UINT32_MAX) {
      items.emplace_back();
    } else {
      const Bytes item = TRY(body.bytes(size));
      items.push_back(as_item(TRY(decode_parameter(item, WireFormat::Binary, *item_type_in(*list), 0))));
    }
  }
  return Value::array(std::move(items));
}

std::string first_letters(std::string_view text, int64_t count) {
  const auto begins_letter = [](char byte) { return (byte & 0xC0) != 0x80; };
  const auto end = std::ranges::find_if(text, [&](char byte) { return begins_letter(byte) && count-- == 0; });
  return {text.begin(), end};
}

// The text of a number that its cast reads. PostgreSQL makes a decimal of 15 digits before it rounds, so that
// 3.3449999999999998 becomes 3.35.
std::string text_to_cast(const Value& number, const CastTarget& target) {
  const bool is_integer =
      target.type == WireType::Int2 || target.type == WireType::Int4 || target.type == WireType::Int8;
  const bool drops_fraction = is_integer && target.drops_fraction;
  if (number.is_decimal()) return number.as_bytes().substr(0, drops_fraction ? number.as_bytes().find('.') : SIZE_MAX);
  if (!drops_fraction && !(target.type == WireType::Numeric && target.size)) return render_sql_expr(number);
  std::array<char, 320> text;  // for the digits of any integer
  const double value = number.as_float64();
  const auto written = drops_fraction
                           ? std::to_chars(text.begin(), text.end(), std::trunc(value), std::chars_format::fixed, 0)
                           : std::to_chars(text.begin(), text.end(), value, std::chars_format::general, 15);
  return {text.begin(), written.ptr};
}

// To so many digits of a second. Halves go away from the year 2000, from which PostgreSQL counts.
int64_t round_time(int64_t micros, int64_t digits) {
  int64_t unit = 1;
  for (; digits < 6; ++digits) unit *= 10;
  const int64_t since_2000 = micros - kEpochMicros, half = since_2000 < 0 ? -unit / 2 : unit / 2;
  return (since_2000 + half) / unit * unit + kEpochMicros;
}

// To `scale` digits behind the point, of `precision` in all. Halves go away from zero.
Result<Value> round_number(const Value& number, int64_t precision, int64_t scale) {
  constexpr int64_t kMostDigits = 1000;
  if (precision < 1 || precision > kMostDigits || scale > kMostDigits)
    return refuse(SqlState::InvalidSetting, "NUMERIC takes between 1 and ", kMostDigits, " digits");
  if (number.is_float() && std::isnan(number.as_float64())) return number;
  std::string digits = without_exponent(render_sql_expr(number));
  const std::string_view sign = digits.starts_with('-') ? "-" : "";
  digits.replace(0, sign.size(), "0");  // which takes a carry
  const bool is_finite = digits.find_first_not_of("0123456789.") == digits.npos;
  const size_t point = std::min(digits.find('.'), digits.size());
  digits.erase(point, 1).resize(point + scale + 1, '0');
  const bool rounds_up = digits.back() >= '5';
  digits.pop_back();
  if (rounds_up) {
    const size_t last = digits.find_last_not_of('9');
    ++digits[last];
    std::fill(digits.begin() + last + 1, digits.end(), '0');
  }
  const size_t zeros = std::min(digits.find_first_not_of('0'), digits.size());
  if (!is_finite || std::cmp_greater(digits.size() - zeros, precision)) {
    return refuse(SqlState::TooLargeNumber, "numeric field overflow: a field with precision ", precision, ", scale ",
                  scale, " must round to an absolute value less than 10^", precision - scale);
  }
  if (zeros == digits.size()) return Value::float64(0);
  digits.erase(0, std::min(zeros, point - 1));
  if (scale > 0) digits.insert(digits.size() - scale, 1, '.');
  return *numeric_of(concat(sign, digits));
}

// `value` within the numbers that stand behind its type.
Result<Value> fit(const Value& value, const CastTarget& target) {
  switch (target.type) {
    case WireType::Varchar:
    case WireType::Bpchar:
      return Value::string(first_letters(value.as_bytes(), *target.size));
    case WireType::Timestamp:
    case WireType::Timestamptz:
      return Value::timestamp(round_time(value.as_int64(), *target.size));
    case WireType::Numeric:
      return round_number(value, *target.size, target.scale);
    default:
      return value;
  }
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
      return item_type_of(type) ? Value() : Value::null_of(ValueKind::String);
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
  if (item_type_of(type)) return decode_list(MessageBody(bytes));
  std::optional<Value> value = decode_binary(bytes, type);
  if (!value) return refuse(SqlState::InvalidText, "Cannot decode binary parameter of type ", name_of(type));
  return *std::move(value);
}

Result<Value> cast_parameter(const Value& value, const CastTarget& target) {
  if (value.is_null()) return typed_null(target.type);
  if (const auto item = item_type_in(target.type); item && value.kind() == ValueKind::Array) {
    std::vector<Value> items;
    for (const Value& given : value.as_array()) items.push_back(as_item(TRY(cast_parameter(given, {*item}))));
    return Value::array(std::move(items));
  }
  if (target.type == WireType::Bool && value.is_signed()) return Value::boolean(value.as_int64() != 0);
  const bool is_text = value.kind() == ValueKind::String && !value.is_decimal();
  const bool has_fraction = value.is_float() || value.is_decimal();
  const std::string shown = is_text ? "" : has_fraction ? text_to_cast(value, target) : text_of(value);
  Result<Value> cast = value_of_text(is_text ? value.as_bytes() : shown, target.type);
  if (cast && target.size) return fit(*cast, target);
  return cast;
}

}  // namespace corvane
