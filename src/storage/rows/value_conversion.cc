#include "storage/rows/value_conversion.h"

#include <arrow/util/bitmap_ops.h>

#include <cfloat>
#include <cmath>

#include "base/calendar.h"
#include "base/unicode.h"
#include "data/array_value.h"
#include "data/text_value.h"
#include "data/vector_codec.h"

namespace corvane {
namespace {

using enum ValueKind;
using Converted = std::optional<Value>;

// The SQL type that a value of this kind has by nature.
DataType natural_type(ValueKind kind) {
  if (kind <= Binary) return static_cast<DataType>(kind);
  constexpr DataType kOthers[] = {DataType::Blob,      DataType::Binary, DataType::Json,
                                  DataType::Timestamp, DataType::Date,   DataType::Array};
  return kOthers[std::to_underlying(kind) - std::to_underlying(Blob)];
}

bool is_bytes(ValueKind kind) { return kind == Binary || kind == Blob || kind == FixedList; }

std::optional<double> number_of(const Value& value) {
  if (value.is_signed()) return static_cast<double>(value.as_int64());
  if (value.is_unsigned()) return static_cast<double>(value.as_uint64());
  return value.is_float() ? std::optional(value.as_float64()) : std::nullopt;
}

std::optional<int64_t> exact_integer_of(const Value& value) {
  if (value.is_signed()) return value.as_int64();
  if (value.is_unsigned() && value.as_uint64() <= INT64_MAX) return value.as_uint64();
  return std::nullopt;
}

std::string packed(std::span<const float> floats) {
  return {reinterpret_cast<const char*>(floats.data()), floats.size_bytes()};
}

Converted to_integer(const Value& value) {
  if (value.kind() == Date || value.kind() == Timestamp) return Value::int64(value.as_int64());
  if (const auto integer = exact_integer_of(value)) return Value::int64(*integer);
  const std::optional<double> number = number_of(value);
  if (!number || !(std::abs(*number) <= 0x1p63)) return std::nullopt;
  return Value::int64(*number == 0x1p63 ? INT64_MAX : static_cast<int64_t>(*number));
}

Converted to_float(const Value& value) {
  const std::optional<double> number = number_of(value);
  return number ? Converted(Value::float64(*number)) : std::nullopt;
}

Converted to_text(const Value& value) {
  if (value.kind() == Date) return Value::string(date_text(value.as_int64()));
  if (value.kind() == Timestamp) return Value::string(timestamp_text(value.as_int64(), TimePrecision::Exact));
  if (!is_bytes(value.kind())) return Value::string(render_sql_expr(value));
  if (value.kind() == FixedList || !is_valid_utf8(value.as_bytes())) return std::nullopt;
  return Value::string(value.as_bytes());
}

Converted to_nothing(const Value&) { return std::nullopt; }

Converted to_timestamp(const Value& value) {
  std::optional<int64_t> micros;
  if (value.kind() == String) micros = parse_timestamp_micros_text(value.as_bytes());
  if (value.kind() == Date) micros = midnight_of(value.as_int64());
  if (const auto number = exact_integer_of(value)) micros = timestamp_of_number(*number);
  return micros ? Converted(Value::timestamp(*micros)) : std::nullopt;
}

Converted to_date(const Value& value) {
  if (value.kind() == Timestamp) return Value::date(day_of(value.as_int64()));
  std::optional<int32_t> days;
  if (value.kind() == String) days = parse_date32_text(value.as_bytes());
  if (const auto number = exact_integer_of(value)) days = date_of_number(*number);
  return days ? Converted(Value::date(*days)) : std::nullopt;
}

Converted to_binary(const Value& value) {
  if (is_bytes(value.kind())) return Value::binary(value.as_bytes());
  const auto floats = value.kind() == String ? parse_vector_text(value.as_bytes()) : std::nullopt;
  return floats ? Converted(Value::binary(packed(*floats))) : std::nullopt;
}

Converted to_blob(const Value& value) {
  return is_bytes(value.kind()) || value.kind() == String ? Converted(Value::binary(value.as_bytes())) : std::nullopt;
}

Converted to_vector(const Value& value) {
  if (value.kind() != Array) return to_binary(value);
  std::vector<float> floats;
  for (const Value& item : value.as_array()) {
    const std::optional<double> number = number_of(item);
    if (!number) return std::nullopt;
    floats.push_back(static_cast<float>(*number));
  }
  return Value::binary(packed(floats));
}

// A column's line of the table: the kind that it takes as it is, and what makes one of that from any other.
struct Conversion {
  ValueKind kind;
  Converted (*convert)(const Value&);
};

Conversion conversion_for(ColumnType type) {
  switch (info(type).arrow_id) {
    case arrow::Type::BOOL:
      return {Bool, to_nothing};
    case arrow::Type::INT64:
      return {Int64, to_integer};
    case arrow::Type::DOUBLE:
      return {Float64, to_float};
    case arrow::Type::TIMESTAMP:
      return {Timestamp, to_timestamp};
    case arrow::Type::DATE32:
      return {Date, to_date};
    case arrow::Type::BINARY:
      return {Binary, type == ColumnType::Blob ? to_blob : to_binary};
    case arrow::Type::EXTENSION:
      return {FixedList, to_vector};
    default:
      return {String, to_text};
  }
}

std::string refusal(ValueKind given, const SchemaColumn& column, bool is_update) {
  const std::string_view kind = sql_name_of(natural_type(given));
  const DataType type = info(column.type).reported;
  if (type == DataType::Int64) return concat("Cannot safely assign ", kind, " to integer column '", column.name, "'");
  if (type == DataType::Float64) return concat("Cannot assign ", kind, " to numeric column '", column.name, "'");
  if (type == DataType::Bool) return concat("Column '", column.name, "' requires BOOL");
  if (!is_update && (type == DataType::Binary || type == DataType::Blob)) {
    return concat("Column '", column.name, "' requires BINARY, got ", kind);
  }
  return concat("Cannot assign ", kind, " to ", sql_name_of(type), " column '", column.name, "'");
}

Failure unfit(const std::string& message, size_t row, const ConversionRules& rules) {
  return fail(ErrorKind::UnfitValue, message, rules.name_rows ? concat(" (row ", rules.first_row + row, ")") : "");
}

// Gathers the vectors of one column, whose first decides the dimension unless the table has.
class VectorColumn {
 public:
  VectorColumn(const SchemaColumn& column, const VectorType& type, const ConversionRules& rules)
      : name_(column.name), type_(type), rules_(rules), dimension_(type.dimension()) {}

  Status add(std::string_view bytes, size_t row) {
    if (bytes.empty() || bytes.size() % sizeof(float) != 0 || bytes.size() > INT32_MAX) {
      return unfit(concat("Vector column '", name_, "' requires non-empty float32 vectors"), row, rules_);
    }
    const uint32_t dimension = bytes.size() / sizeof(float);
    if (dimension_ == 0) dimension_ = dimension;
    if (dimension != dimension_) return mismatch(dimension, row);

    floats_.resize(dimension);
    std::memcpy(floats_.data(), bytes.data(), bytes.size());
    pad_to(row);
    const Status encoded = encode_quantized_vector(type_.codec(), floats_, payloads_);
    if (!encoded) return unfit(concat("Vector column '", name_, "': ", encoded.error().message), row, rules_);
    validity_.resize(row / 8 + 1);
    validity_[row / 8] |= 1 << row % 8;
    return {};
  }

  Result<ArrayPtr> finish(size_t rows) {
    pad_to(rows);
    validity_.resize(rows / 8 + 1);
    const BufferPtr payloads = to_buffer(Vector<uint8_t>(payloads_.view().begin(), payloads_.view().end()));
    const TypePtr type = std::make_shared<VectorType>(type_.codec(), dimension_);
    return arrow::MakeArray(arrow::ArrayData::Make(type, rows, {to_buffer(std::move(validity_)), payloads}));
  }

 private:
  // A NULL has its slot too.
  void pad_to(size_t rows) {
    payloads_.zeros(rows * quantized_vector_byte_len(type_.codec(), dimension_) - payloads_.size());
  }

  Failure mismatch(uint32_t dimension, size_t row) const {
    if (type_.dimension() != 0) {
      return fail(ErrorKind::UnfitValue, "column '", name_, "' stores ", dimension_, "-dimension vectors; row ",
                  rules_.first_row + row, " has ", dimension);
    }
    return fail(ErrorKind::UnfitValue, "Vector column '", name_, "' dimension mismatch: expected ", dimension_,
                ", got ", dimension, " at row ", rules_.first_row + row);
  }

  const std::string& name_;
  const VectorType& type_;
  const ConversionRules& rules_;
  uint32_t dimension_;
  std::vector<float> floats_;
  ByteWriter payloads_;
  Vector<uint8_t> validity_;
};

Result<ArrayPtr> convert_vector_cells(std::span<const Value> cells, const SchemaColumn& column, const VectorType& type,
                                      const ConversionRules& rules) {
  VectorColumn vectors(column, type, rules);
  for (size_t row = 0; row < cells.size(); ++row) {
    if (cells[row].is_null()) continue;
    const Converted converted = is_bytes(cells[row].kind()) ? std::nullopt : to_vector(cells[row]);
    const Value& vector = converted ? *converted : cells[row];
    if (!is_bytes(vector.kind())) return unfit(refusal(vector.kind(), column, rules.is_update), row, rules);
    TRY(vectors.add(vector.as_bytes(), row));
  }
  return vectors.finish(cells.size());
}

Result<ArrayPtr> convert_vectors(const ArrayPtr& array, const SchemaColumn& column, const VectorType& type) {
  const VectorType& given = *as_vector_type(*array->type());
  if (type.dimension() != 0 && given.dimension() != type.dimension()) {
    return fail(ErrorKind::UnfitValue, "column '", column.name, "' stores ", type.dimension(),
                "-dimension vectors; got a ", given.dimension(), "-dimension batch");
  }
  if (given.codec() == type.codec()) return array;
  Result<ArrayPtr> recoded = recode_vectors(array, type.codec());
  if (recoded || recoded.error().kind == ErrorKind::OutOfMemory) return recoded;
  return fail(ErrorKind::UnfitValue, "Vector column '", column.name, "': ", recoded.error().message);
}

// The numbers of `array`, each through `convert`.
template <class Given>
Result<ArrayPtr> map_to_floats(const arrow::Array& array, auto convert) {
  const std::span<const Given> given = values_of<Given>(array);
  const BufferPtr floats = TRY(allocate<double>(given.size()));
  std::ranges::transform(given, floats->mutable_data_as<double>(), convert);
  BufferPtr validity;
  if (array.null_count() > 0) {
    validity = TRY(arrow::internal::CopyBitmap(arrow::default_memory_pool(), array.null_bitmap_data(), array.offset(),
                                               array.length()));
  }
  return std::make_shared<arrow::DoubleArray>(array.length(), floats, validity, array.null_count());
}

// Row groups keep 32 bits only where no value changes by it. Rounded here, 0.1 reads the same wherever its row lies.
Result<ArrayPtr> with_column_precision(ArrayPtr array, const SchemaColumn& column, const ConversionRules& rules) {
  if (column.type != ColumnType::Float32 || !rules.width_fidelity) return array;
  const std::span<const double> values = values_of<double>(*array);
  for (size_t row = 0; row < values.size(); ++row) {
    if (std::abs(values[row]) > FLT_MAX && std::isfinite(values[row]) && array->IsValid(row)) return array;
  }
  return map_to_floats<double>(*array, [](double value) { return static_cast<float>(value); });
}

Value clock_default(DefaultFunctionKind kind, DataType type, int64_t now) {
  const int32_t today = day_of(now);
  const int64_t seconds = now / kMicrosPerSecond;
  if (type == DataType::Date) return Value::date(today);
  if (kind == DefaultFunctionKind::CurrentDate)
    return type == DataType::Float64 ? Value::int64(today) : Value::date(today);
  const bool is_unix = kind == DefaultFunctionKind::UnixTimestamp;
  if (type == DataType::Timestamp) return Value::timestamp(is_unix ? seconds * kMicrosPerSecond : now);
  return type == DataType::String && !is_unix ? Value::string(timestamp_text(now)) : Value::int64(seconds);
}

// A default that is a time may stand in a column of floats, where a value may not.
Value constant_default(const Value& value, DataType type) {
  const bool is_time = value.kind() == Date || value.kind() == Timestamp;
  return is_time && type == DataType::Float64 ? Value::int64(value.as_int64()) : value;
}

ColumnType own_column_type(const Value& value) {
  if (value.is_number()) return value.is_float() ? ColumnType::Float64 : ColumnType::Int64;
  if (value.is_decimal()) return ColumnType::Float64;
  return value.kind() == FixedList ? ColumnType::Float32Vector : column_type_of(natural_type(value.kind()));
}

ColumnType common_column_type(ColumnType a, ColumnType b) {
  using Type = ColumnType;
  const auto are = [&](Type x, Type y) { return (a == x && b == y) || (a == y && b == x); };
  if (are(Type::Int64, Type::Float64)) return Type::Float64;
  if (are(Type::Date, Type::Timestamp)) return Type::Timestamp;
  if (are(Type::Binary, Type::Blob)) return Type::Blob;
  // Nothing holds bytes and other values alike: the first decides, and what doesn't fit is refused.
  const auto has_text = [](Type type) { return info(type).storage != StorageClass::Binary && !is_vector(type); };
  return a != b && has_text(a) && has_text(b) ? Type::String : a;
}

}  // namespace

Result<ArrayPtr> convert_cells(std::span<const Value> cells, const SchemaColumn& column, const TypePtr& type,
                               const ConversionRules& rules) {
  if (const VectorType* vectors = as_vector_type(*type)) return convert_vector_cells(cells, column, *vectors, rules);

  const Conversion conversion = conversion_for(column.type);
  const auto fits = [&](const Value& cell) { return cell.kind() == conversion.kind || cell.is_null(); };
  const auto loses_fraction = [&](const Value& cell) {
    return conversion.kind == Int64 && cell.is_float() && std::trunc(cell.as_float64()) != cell.as_float64();
  };
  std::vector<Value> converted;
  if (!std::ranges::all_of(cells, fits)) {
    converted.reserve(cells.size());
    const bool takes_nan_for_null =
        rules.nan_is_missing && (conversion.kind == String || conversion.kind == Date || conversion.kind == Timestamp);
    const auto convert = [&](const Value& cell) -> Converted {
      if (rules.exact && loses_fraction(cell)) return std::nullopt;
      if (takes_nan_for_null && cell.is_float() && std::isnan(cell.as_float64())) return Value();
      return fits(cell) ? cell : conversion.convert(cell);
    };
    for (const Value& cell : cells) {
      const bool is_final = cell.kind() == cell.meaning();
      Converted value = is_final ? convert(cell) : convert(typed_as(cell, type->id()));
      if (!value) {
        const std::string given = cell.kind() == String ? concat(": ", quoted_start(cell.as_bytes())) : "";
        return unfit(refusal(natural_kind(cell), column, rules.is_update) + given, converted.size(), rules);
      }
      converted.push_back(std::move(*value));
    }
    cells = converted;
  }
  return with_column_precision(TRY(array_of(type, cells)), column, rules);
}

Result<ArrayPtr> convert_array(const ArrayPtr& array, const SchemaColumn& column, const TypePtr& type,
                               const ConversionRules& rules) {
  const arrow::Type::type given = logical_type(array->type())->id();
  const VectorType* vectors = as_vector_type(*type);
  if (given == type->id() && !vectors) return with_column_precision(array, column, rules);
  if (array->null_count() == array->length()) return TRY(arrow::MakeArrayOfNull(type, array->length()));
  if (given == type->id()) return convert_vectors(array, column, *vectors);
  if (given == arrow::Type::INT64 && type->id() == arrow::Type::DOUBLE) {
    const auto widen = [](int64_t value) { return static_cast<double>(value); };
    return with_column_precision(TRY(map_to_floats<int64_t>(*array, widen)), column, rules);
  }

  std::vector<Value> cells(array->length());
  for (size_t row = 0; row < cells.size(); ++row) cells[row] = TRY(value_at(*array, row));
  return convert_cells(cells, column, type, rules);
}

Value convert_insert_value(const SchemaColumn& column, int64_t now) {
  const std::optional<StoredDefault>& stored = column.constraints.default_value;
  if (!stored) return {};
  const DataType type = info(column.type).reported;
  if (const Value* constant = std::get_if<Value>(&*stored)) return constant_default(*constant, type);
  return clock_default(std::get<DefaultFunctionKind>(*stored), type, now);
}

ColumnType column_type_for(std::span<const Value> cells) {
  std::optional<ColumnType> type;
  ValueKind last = Null;
  for (const Value& cell : cells) {
    const ValueKind kind = natural_kind(cell);
    if (cell.is_null() || std::exchange(last, kind) == kind) continue;
    type = type ? common_column_type(*type, own_column_type(cell)) : own_column_type(cell);
  }
  return type.value_or(ColumnType::String);
}

}  // namespace corvane
