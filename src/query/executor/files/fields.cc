#include "query/executor/files/fields.h"

#include "base/numbers.h"
#include "base/unicode.h"
#include "data/bitmap.h"
#include "data/text_value.h"
#include "query/executor/files/field_numbers.h"
#include "query/executor/files/field_texts.h"

namespace corvane {
namespace {

using Form = Field::Form;
using FieldSpan = std::span<const Field>;
// An array, or the row that stands in its way.
using Built = std::expected<ArrayPtr, size_t>;

bool is_blank(char character) { return character == ' ' || character == '\t'; }

// Delimited text may have blanks around a value that is no text, as in `39, Private, 77516`, or in place of one.
std::string_view bare_text(const Field& field) {
  std::string_view text = field.text();
  if (field.form != Form::Spelled) return text;
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
  return text;
}

bool is_missing(const Field& field) {
  return field.form <= Form::Spelled && (field.size == 0 || (is_blank(*field.data) && bare_text(field).empty()));
}
bool may_be_number(const Field& field) { return field.form <= Form::Number; }

// JSON has no such numbers. Writers that keep them give their names.
bool is_infinite_or_nan(const Field& field) {
  const std::string_view text = field.text();
  return field.form == Form::String && (text == "NaN" || text == "Infinity" || text == "-Infinity");
}

// An integer whose digits would be lost in the float `value`.
bool is_overlong_integer(std::string_view text, double value) {
  const std::string_view digits = text.substr(text[0] == '-' || text[0] == '+');
  return std::ranges::all_of(digits, is_digit) && !parse_integer(text) && float_text(std::abs(value)) != digits;
}

// The ways to read a field. Each answers whether it could.

template <class T>
bool assign(std::optional<T> parsed, T& value) {
  value = parsed.value_or(T());
  return parsed.has_value();
}

inline bool any_integer(const Field& field, int64_t& value) {
  return read_short_integer(field, value) || assign(parse_integer(bare_text(field)), value);
}

inline bool any_float(const Field& field, double& value) {
  return read_short_decimal(field, value) || assign(parse_float(bare_text(field)), value);
}

inline bool guessed_integer(const Field& field, int64_t& value) {
  return may_be_number(field) && any_integer(field, value);
}

inline bool guessed_float(const Field& field, double& value) {
  return (may_be_number(field) || is_infinite_or_nan(field)) && any_float(field, value) &&
         (std::abs(value) < 0x1p63 || !is_overlong_integer(bare_text(field), value));
}

bool guessed_boolean(const Field& field, uint8_t& value) {
  value = field.data[0] == 't';
  return field.form == Form::Boolean;
}

// Writers that have no NULL for integers write 3 as 3.0.
inline bool declared_integer(const Field& field, int64_t& value) {
  if (any_integer(field, value)) return true;
  const double number = parse_float(bare_text(field)).value_or(NAN);
  if (!(std::abs(number) < 0x1p53)) return false;
  value = static_cast<int64_t>(number);
  return value == number;
}

bool declared_boolean(const Field& field, uint8_t& value) {
  const std::optional<bool> truth = parse_boolean(bare_text(field));
  value = truth.value_or(false);
  return truth.has_value();
}

bool declared_date(const Field& field, int32_t& value) { return assign(parse_date32_text(bare_text(field)), value); }
bool declared_timestamp(const Field& field, int64_t& value) {
  return assign(parse_timestamp_micros_text(bare_text(field)), value);
}

template <class T, bool (*read)(const Field&, T&)>
Built fixed_width(const TypePtr& type, FieldSpan fields) {
  Vector<T> values(fields.size());
  bool has_nulls = false;
  for (size_t row = 0; row < fields.size(); ++row) {
    if (is_missing(fields[row])) {
      has_nulls = true;
    } else if (!read(fields[row], values[row])) [[unlikely]] {
      return std::unexpected(row);
    }
  }
  BufferPtr validity, data;
  if (has_nulls)
    validity = Bitmap::from(fields.size(), [&](size_t row) { return !is_missing(fields[row]); }).into_buffer();
  if constexpr (sizeof(T) == 1) {
    data = Bitmap::from(values.size(), [&](size_t row) { return values[row]; }).into_buffer();
  } else {
    data = to_buffer(std::move(values));
  }
  return arrow::MakeArray(arrow::ArrayData::Make(type, fields.size(), {std::move(validity), std::move(data)}));
}

// JSON holds bytes as a list of numbers.
bool append_bytes(std::string& out, const Field& field) {
  if (field.form != Form::Nested) return out += field.text(), true;
  const std::optional<std::vector<float>> numbers = parse_vector_text(field.text());
  const auto is_byte = [](float number) { return number >= 0 && number <= 255 && number == std::trunc(number); };
  if (!numbers || !std::ranges::all_of(*numbers, is_byte)) return false;
  for (const float number : *numbers) out += static_cast<char>(static_cast<uint8_t>(number));
  return true;
}

bool append_vector(std::string& out, const Field& field, uint32_t dimension) {
  const std::optional<std::vector<float>> floats = parse_vector_text(field.text());
  if (!floats || floats->empty() || (dimension != 0 && floats->size() != dimension)) return false;
  out.append(reinterpret_cast<const char*>(floats->data()), floats->size() * sizeof(float));
  return true;
}

// `vector` is null for plain bytes.
Built binaries(FieldSpan fields, const VectorType* vector) {
  const auto is_null = [&](size_t row) { return vector ? is_missing(fields[row]) : fields[row].form == Form::Null; };
  std::string bytes;
  Vector<int32_t> offsets{0};
  for (size_t row = 0; row < fields.size(); ++row) {
    const bool fits = is_null(row) || (vector ? append_vector(bytes, fields[row], vector->dimension())
                                              : append_bytes(bytes, fields[row]));
    if (!fits || bytes.size() > INT32_MAX) return std::unexpected(row);
    offsets.push_back(bytes.size());
  }
  return std::make_shared<arrow::BinaryArray>(
      fields.size(), to_buffer(std::move(offsets)), arrow::Buffer::FromString(std::move(bytes)),
      Bitmap::from(fields.size(), [&](size_t row) { return !is_null(row); }).into_buffer());
}

Built guessed_column(FieldSpan fields, Guess guess, const TypePtr& type) {
  switch (guess) {
    case Guess::Boolean:
      return fixed_width<uint8_t, guessed_boolean>(type, fields);
    case Guess::Integer:
      return fixed_width<int64_t, guessed_integer>(type, fields);
    case Guess::Float:
      return fixed_width<double, guessed_float>(type, fields);
    case Guess::Nothing:
      if (const auto value = std::ranges::find_if_not(fields, is_missing); value != fields.end()) {
        return std::unexpected(value - fields.begin());
      }
      [[fallthrough]];
    default:
      return text_column(fields);
  }
}

Built declared_column(FieldSpan fields, const TypePtr& type) {
  switch (type->id()) {
    case arrow::Type::BOOL:
      return fixed_width<uint8_t, declared_boolean>(type, fields);
    case arrow::Type::INT64:
      return fixed_width<int64_t, declared_integer>(type, fields);
    case arrow::Type::DOUBLE:
      return fixed_width<double, any_float>(type, fields);
    case arrow::Type::DATE32:
      return fixed_width<int32_t, declared_date>(type, fields);
    case arrow::Type::TIMESTAMP:
      return fixed_width<int64_t, declared_timestamp>(type, fields);
    case arrow::Type::STRING:
      return text_column(fields);
    default:
      return binaries(fields, as_vector_type(*type));
  }
}

std::string reason_for(const Field& field, const FieldColumn& column) {
  if (!is_valid_utf8(field.text())) return concat("column '", column.name, "' holds bytes that are not UTF-8");
  const TypePtr type = column.declared ? column.declared : column.type();
  const ColumnType stored = type->id() == arrow::Type::BINARY ? ColumnType::Binary : column_type_of(*type);
  return concat(sql_name_of(info(stored).reported), " column '", column.name, "' cannot take ",
                quoted_start(field.text()));
}

}  // namespace

Guess widened(Guess a, Guess b) {
  const auto [narrow, wide] = std::minmax(a, b);
  return narrow == Guess::Boolean && wide != narrow ? Guess::Text : wide;
}

Guess widened(Guess guess, const Field& field) {
  if (guess == Guess::Text || is_missing(field)) return guess;
  if (field.form == Form::Boolean) return widened(guess, Guess::Boolean);
  if (int64_t whole; guess != Guess::Float && guessed_integer(field, whole)) return widened(guess, Guess::Integer);
  double number;
  return widened(guess, guessed_float(field, number) ? Guess::Float : Guess::Text);
}

TypePtr FieldColumn::type() const {
  if (declared) return as_vector_type(*declared) ? arrow::binary() : declared;
  return guess == Guess::Boolean   ? arrow::boolean()
         : guess == Guess::Integer ? arrow::int64()
         : guess == Guess::Float   ? arrow::float64()
                                   : arrow::utf8();
}

SchemaPtr schema_of(std::span<const FieldColumn> columns) {
  arrow::FieldVector fields;
  for (const FieldColumn& column : columns) fields.push_back(arrow::field(column.name, column.type()));
  return arrow::schema(std::move(fields));
}

Status check_names(std::span<const FieldColumn> columns) {
  if (std::ranges::all_of(columns, is_valid_utf8, &FieldColumn::name)) return {};
  return invalid_data("Not valid JSON: A key is not UTF-8");
}

std::vector<FieldColumn> read_as(std::vector<FieldColumn> columns, std::span<const TypePtr> types) {
  const size_t width = columns.size();
  columns.reserve(width * (1 + types.size()));
  for (const TypePtr& type : types) {
    for (size_t column = 0; column < width; ++column) {
      columns.push_back({columns[column].name, columns[column].guess, type});
    }
  }
  return columns;
}

ColumnSurvey::ColumnSurvey(std::span<const FieldColumn> known) : columns_(known.begin(), known.end()) {
  for (size_t position = 0; position < known.size(); ++position) positions_.emplace(known[position].name, position);
}

size_t ColumnSurvey::position_of(std::string_view name, size_t likely) {
  if (likely < columns_.size() && columns_[likely].name == name) return likely;
  if (const auto known = positions_.find(name); known != positions_.end()) return known->second;
  columns_.push_back({std::string(name)});
  return positions_[std::string(name)] = columns_.size() - 1;
}

size_t ColumnSurvey::add(std::string_view name, size_t likely, const Field& field) {
  const size_t position = position_of(name, likely);
  columns_[position].guess = widened(columns_[position].guess, field);
  return position;
}

void ColumnSurvey::merge(std::span<const FieldColumn> found) {
  for (size_t index = 0; index < found.size(); ++index) {
    Guess& guess = columns_[position_of(found[index].name, index)].guess;
    guess = widened(guess, found[index].guess);
  }
}

std::expected<ArrayPtr, Misfit> build_column(FieldSpan fields, const FieldColumn& column) {
  const Built built =
      column.declared ? declared_column(fields, column.declared) : guessed_column(fields, column.guess, column.type());
  if (built) return *built;
  return std::unexpected(Misfit{built.error(), reason_for(fields[built.error()], column)});
}

}  // namespace corvane
