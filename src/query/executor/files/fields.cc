#include "query/executor/files/fields.h"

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

constexpr int64_t kShownCharacters = 40;

bool is_missing(const Field& field) { return field.size == 0 && field.form <= Form::Spelled; }
bool may_be_number(const Field& field) { return field.form <= Form::Number; }

// Its digits would be lost in a float.
bool is_overlong_integer(std::string_view text) {
  if (text.size() < 19) return false;
  const std::string_view digits = text.substr(text[0] == '-' || text[0] == '+');
  return std::ranges::all_of(digits, is_digit) && !parse_integer(text);
}

std::optional<int64_t> guessed_integer(const Field& field) {
  return may_be_number(field) ? integer_in(field) : std::nullopt;
}

std::optional<double> any_float(const Field& field) {
  const std::optional<double> value = short_decimal_in(field);
  return value ? value : parse_float(field.text());
}

std::optional<double> guessed_float(const Field& field) {
  return may_be_number(field) && !is_overlong_integer(field.text()) ? any_float(field) : std::nullopt;
}

// Writers that have no NULL for integers write 3 as 3.0.
std::optional<int64_t> declared_integer(const Field& field) {
  if (const std::optional<int64_t> integer = integer_in(field)) return integer;
  const std::optional<double> number = any_float(field);
  return number && std::abs(*number) < 0x1p53 && *number == std::trunc(*number) ? std::optional<int64_t>(*number)
                                                                                : std::nullopt;
}

std::optional<uint8_t> declared_boolean(const Field& field) {
  if (field.text() == "1" || equals_ignoring_case(field.text(), "true")) return true;
  if (field.text() == "0" || equals_ignoring_case(field.text(), "false")) return false;
  return std::nullopt;
}

std::optional<uint8_t> guessed_boolean(const Field& field) {
  return field.form == Form::Boolean ? std::optional<uint8_t>(field.data[0] == 't') : std::nullopt;
}

std::optional<int32_t> declared_date(const Field& field) { return parse_date32_text(field.text()); }
std::optional<int64_t> declared_timestamp(const Field& field) { return parse_timestamp_micros_text(field.text()); }

template <auto parse>
Built fixed_width(const TypePtr& type, FieldSpan fields) {
  using T = decltype(parse(Field()))::value_type;
  Vector<T> values(fields.size());
  bool has_nulls = false;
  for (size_t row = 0; row < fields.size(); ++row) {
    const Field field = fields[row];
    if (is_missing(field)) {
      values[row] = 0;
      has_nulls = true;
    } else if (const std::optional<T> value = parse(field)) [[likely]] {
      values[row] = *value;
    } else {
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
      return fixed_width<guessed_boolean>(type, fields);
    case Guess::Integer:
      return fixed_width<guessed_integer>(type, fields);
    case Guess::Float:
      return fixed_width<guessed_float>(type, fields);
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
      return fixed_width<declared_boolean>(type, fields);
    case arrow::Type::INT64:
      return fixed_width<declared_integer>(type, fields);
    case arrow::Type::DOUBLE:
      return fixed_width<any_float>(type, fields);
    case arrow::Type::DATE32:
      return fixed_width<declared_date>(type, fields);
    case arrow::Type::TIMESTAMP:
      return fixed_width<declared_timestamp>(type, fields);
    case arrow::Type::STRING:
      return text_column(fields);
    default:
      return binaries(fields, as_vector_type(*type));
  }
}

std::string reason_for(const Field& field, const FieldColumn& column) {
  if (!is_valid_utf8(field.text())) return concat("column '", column.name, "' holds bytes that are not UTF-8");
  const std::string_view shown = first_characters(field.text(), kShownCharacters);
  const TypePtr type = column.declared ? column.declared : column.type();
  const ColumnType stored = type->id() == arrow::Type::BINARY ? ColumnType::Binary : column_type_of(*type);
  return concat(sql_name_of(info(stored).reported), " column '", column.name, "' cannot take '", shown,
                shown.size() < field.size ? "...'" : "'");
}

}  // namespace

Guess widened(Guess a, Guess b) {
  const auto [narrow, wide] = std::minmax(a, b);
  return narrow == Guess::Boolean && wide != narrow ? Guess::Text : wide;
}

Guess widened(Guess guess, const Field& field) {
  if (guess == Guess::Text || is_missing(field)) return guess;
  if (field.form == Form::Boolean) return widened(guess, Guess::Boolean);
  if (guess != Guess::Float && guessed_integer(field)) return widened(guess, Guess::Integer);
  return widened(guess, guessed_float(field) ? Guess::Float : Guess::Text);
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

std::vector<FieldColumn> with_declared_types(std::vector<FieldColumn> columns, std::span<const TypePtr> types) {
  for (size_t column = 0; column < columns.size(); ++column) columns[column].declared = types[column];
  return columns;
}

std::expected<ArrayPtr, Misfit> build_column(FieldSpan fields, const FieldColumn& column) {
  const Built built =
      column.declared ? declared_column(fields, column.declared) : guessed_column(fields, column.guess, column.type());
  if (built) return *built;
  return std::unexpected(Misfit{built.error(), reason_for(fields[built.error()], column)});
}

}  // namespace corvane
