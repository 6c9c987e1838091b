// One cell outside a column: a literal, a default, a variable, a changed cell.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace corvane {

// clang-format off
enum class ValueKind : uint8_t {
  Null, Bool, Int8, Int16, Int32, Int64, UInt8, UInt16, UInt32, UInt64, Float32, Float64,
  String, Binary, Blob, FixedList, Json, Timestamp, Date, Array,
};
inline constexpr std::string_view kValueKindNames[] = {
  "Null", "Bool", "Int8", "Int16", "Int32", "Int64", "UInt8", "UInt16", "UInt32", "UInt64", "Float32", "Float64",
  "String", "Binary", "Blob", "FixedList", "Json", "Timestamp", "Date", "Array",
};
// clang-format on

// A value and its kind. Kinds that differ only in width or meaning share a payload.
class Value {
 public:
  using Payload = std::variant<std::monostate,       // Null
                               bool,                 // Bool
                               int64_t,              // Int8 to Int64, Timestamp (microseconds), Date (days)
                               uint64_t,             // UInt8 to UInt64
                               double,               // Float32, Float64
                               std::string,          // String, Binary, Blob, FixedList (packed floats), Json (its text)
                               std::vector<Value>>;  // Array

  Value() = default;
  // Kind by kind, as libstdc++ 12 destroys a variant that it has not made when memory runs out on the way.
  Value(const Value& other)
      : payload_(std::visit([](const auto& content) { return Payload(content); }, other.payload_)),
        kind_(other.kind_),
        meaning_(other.meaning_) {}
  Value(Value&&) = default;
  Value& operator=(const Value&) = default;
  Value& operator=(Value&&) = default;
  Value(ValueKind kind, Payload payload) : Value(kind, std::move(payload), kind) {}

  static Value boolean(bool value) { return {ValueKind::Bool, value}; }
  static Value int64(int64_t value) { return {ValueKind::Int64, value}; }
  static Value uint64(uint64_t value) { return {ValueKind::UInt64, value}; }
  static Value float64(double value) { return {ValueKind::Float64, value}; }
  static Value string(std::string text) { return {ValueKind::String, std::move(text)}; }
  static Value binary(std::string bytes) { return {ValueKind::Binary, std::move(bytes)}; }
  static Value fixed_list(std::string floats) { return {ValueKind::FixedList, std::move(floats)}; }
  static Value timestamp(int64_t microseconds) { return {ValueKind::Timestamp, microseconds}; }
  static Value date(int32_t days) { return {ValueKind::Date, int64_t{days}}; }
  static Value array(std::vector<Value> items) { return {ValueKind::Array, std::move(items)}; }

  // What a client binds may say more of its type than its kind does, or less:
  static Value null_of(ValueKind kind) { return {ValueKind::Null, {}, kind}; }
  // A text that takes the type of its place.
  static Value untyped(std::string text) { return {ValueKind::String, std::move(text), ValueKind::Null}; }
  // A number, of which a text column keeps the digits as they are.
  static Value decimal(std::string digits) { return {ValueKind::String, std::move(digits), ValueKind::Float64}; }

  ValueKind kind() const { return kind_; }
  // The kind that decides the value's type in SQL.
  ValueKind meaning() const { return meaning_; }
  bool is_untyped() const { return kind_ == ValueKind::String && meaning_ == ValueKind::Null; }
  bool is_decimal() const { return kind_ == ValueKind::String && meaning_ == ValueKind::Float64; }
  std::string_view kind_name() const { return kValueKindNames[static_cast<size_t>(kind_)]; }
  bool is_null() const { return kind_ == ValueKind::Null; }
  bool is_signed() const { return kind_ >= ValueKind::Int8 && kind_ <= ValueKind::Int64; }
  bool is_unsigned() const { return kind_ >= ValueKind::UInt8 && kind_ <= ValueKind::UInt64; }
  bool is_float() const { return kind_ == ValueKind::Float32 || kind_ == ValueKind::Float64; }
  bool is_number() const { return is_signed() || is_unsigned() || is_float(); }

  const Payload& payload() const { return payload_; }
  bool as_bool() const { return std::get<bool>(payload_); }
  int64_t as_int64() const { return std::get<int64_t>(payload_); }
  uint64_t as_uint64() const { return std::get<uint64_t>(payload_); }
  double as_float64() const { return std::get<double>(payload_); }
  const std::string& as_bytes() const { return std::get<std::string>(payload_); }
  const std::vector<Value>& as_array() const { return std::get<std::vector<Value>>(payload_); }

  // `Int64(5)`, `String("abc")`, `Null`.
  std::string debug_text() const;
  // `{"Int64":5}`, `"Null"`: the form in which stored views hold their literals.
  void serialize_json(std::string& out) const;
  // `5`, `"abc"`, `null`: the value as a JSON document.
  void to_json(std::string& out) const;

  // Of structure, not of SQL: Int64(1) is not Float64(1.0), and Null is Null.
  bool operator==(const Value& other) const { return kind_ == other.kind_ && payload_ == other.payload_; }

 private:
  Value(ValueKind kind, Payload payload, ValueKind meaning)
      : payload_(std::move(payload)), kind_(kind), meaning_(meaning) {}

  Payload payload_;
  ValueKind kind_ = ValueKind::Null;
  ValueKind meaning_ = ValueKind::Null;
};

// The value as users read it: `5`, `1.5`, `abc`, `null`, `[1, 2]`. Dates and timestamps show their number.
std::string render_sql_expr(const Value& value);

// `text` as debug texts show it: in double quotes, with backslash escapes.
void append_debug_string(std::string& out, std::string_view text);

}  // namespace corvane
