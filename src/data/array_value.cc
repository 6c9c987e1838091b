#include "data/array_value.h"

#include "data/bitmap.h"
#include "data/vector_codec.h"

namespace corvane {
namespace {

using Id = arrow::Type;
using Values = std::span<const Value>;

Failure wrong_kind(const arrow::DataType& type, const Value& value) {
  return invalid_data("a value of type ", value.kind_name(), " does not fit a column of type ", type.ToString());
}

// The payload of each value that is not NULL is a `Payload`. Unsigned values are integers like all others.
template <class Payload>
Status check_payloads(const arrow::DataType& type, Values values) {
  for (const Value& value : values) {
    if (value.is_null() || std::holds_alternative<Payload>(value.payload())) continue;
    if (!std::same_as<Payload, int64_t> || !value.is_unsigned() || value.as_uint64() > INT64_MAX) {
      return wrong_kind(type, value);
    }
  }
  return {};
}

BufferPtr validity_of(Values values) {
  if (std::ranges::none_of(values, &Value::is_null)) return nullptr;
  return Bitmap::from(values.size(), [&](size_t row) { return !values[row].is_null(); }).into_buffer();
}

template <class T, class Payload>
Result<ArrayPtr> numbers_of(const TypePtr& type, Values values) {
  TRY(check_payloads<Payload>(*type, values));
  Vector<T> numbers(values.size());
  for (size_t row = 0; row < values.size(); ++row) {
    const Value& value = values[row];
    if (value.is_null()) continue;
    numbers[row] = value.is_unsigned() ? static_cast<Payload>(value.as_uint64()) : std::get<Payload>(value.payload());
  }
  return make_array(type, std::move(numbers), validity_of(values));
}

Result<ArrayPtr> booleans_of(Values values) {
  TRY(check_payloads<bool>(*arrow::boolean(), values));
  Bitmap bits =
      Bitmap::from(values.size(), [&](size_t row) { return !values[row].is_null() && values[row].as_bool(); });
  return std::make_shared<arrow::BooleanArray>(values.size(), std::move(bits).into_buffer(), validity_of(values));
}

Result<ArrayPtr> texts_of(const TypePtr& type, Values values) {
  TRY(check_payloads<std::string>(*type, values));
  Vector<int32_t> offsets(values.size() + 1);
  size_t size = 0;
  for (size_t row = 0; row < values.size(); ++row) {
    if (!values[row].is_null()) size += values[row].as_bytes().size();
    offsets[row + 1] = size;
  }
  if (size > INT32_MAX) return invalid_input("the values of one column in one batch exceed 2 GiB");
  BufferPtr data = TRY(allocate<char>(size));
  for (size_t row = 0; row < values.size(); ++row) {
    if (!values[row].is_null()) std::ranges::copy(values[row].as_bytes(), data->mutable_data_as<char>() + offsets[row]);
  }
  return arrow::MakeArray(arrow::ArrayData::Make(
      type, values.size(), {validity_of(values), to_buffer(std::move(offsets)), std::move(data)}));
}

Result<ArrayPtr> vectors_of(const TypePtr& type, Values values) {
  TRY(check_payloads<std::string>(*type, values));
  const VectorType& vector = *as_vector_type(*type);
  const size_t size = size_t{vector.dimension()} * sizeof(float);
  Vector<float> floats(values.size() * vector.dimension());
  for (size_t row = 0; row < values.size(); ++row) {
    if (values[row].is_null()) continue;
    const std::string& bytes = values[row].as_bytes();
    if (bytes.size() != size) return invalid_data("vector row has ", bytes.size(), " bytes, expected ", size);
    std::ranges::copy(bytes, reinterpret_cast<char*>(floats.data()) + row * size);
  }
  if (vector.codec() != VectorCodec::Float32) {
    return encode_vectors(vector.codec(), vector.dimension(), values.size(), floats, validity_of(values));
  }
  return arrow::MakeArray(
      arrow::ArrayData::Make(type, values.size(), {validity_of(values), to_buffer(std::move(floats))}));
}

}  // namespace

Result<Value> vector_value(const VectorType& type, Bytes payload) {
  if (type.codec() == VectorCodec::Float32) return Value::fixed_list(std::string(as_text(payload)));
  std::vector<float> floats(type.dimension());
  TRY(decode_quantized_vector(type.codec(), payload, floats));
  return Value::fixed_list(std::string(reinterpret_cast<const char*>(floats.data()), floats.size() * sizeof(float)));
}

Result<Value> value_at(const arrow::Array& array, int64_t row) {
  if (array.IsNull(row)) return Value();
  switch (array.type_id()) {
    case Id::BOOL:
      return Value::boolean(static_cast<const arrow::BooleanArray&>(array).Value(row));
    case Id::INT64:
      return Value::int64(values_of<int64_t>(array)[row]);
    case Id::DOUBLE:
      return Value::float64(values_of<double>(array)[row]);
    case Id::DATE32:
      return Value::date(values_of<int32_t>(array)[row]);
    case Id::TIMESTAMP:
      return Value::timestamp(values_of<int64_t>(array)[row]);
    case Id::STRING:
      return Value::string(static_cast<const arrow::BinaryArray&>(array).GetString(row));
    case Id::BINARY:
      return Value::binary(static_cast<const arrow::BinaryArray&>(array).GetString(row));
    case Id::DICTIONARY: {
      const auto& encoded = static_cast<const arrow::DictionaryArray&>(array);
      return value_at(*encoded.dictionary(), encoded.GetValueIndex(row));
    }
    case Id::EXTENSION:
      return vector_value(*as_vector_type(*array.type()), vector_payload(array, row));
    default:
      return unsupported("no column of the engine has the type ", array.type()->ToString());
  }
}

TypePtr arrow_type_of(const Value& value) {
  const ValueKind kind = value.is_null() ? value.meaning() : value.kind();
  switch (kind) {
    case ValueKind::Null:
      return arrow::null();
    case ValueKind::Bool:
      return arrow::boolean();
    case ValueKind::String:
    case ValueKind::Json:
      return arrow::utf8();
    case ValueKind::Binary:
    case ValueKind::Blob:
      return arrow::binary();
    case ValueKind::FixedList:
      return std::make_shared<VectorType>(VectorCodec::Float32, value.as_bytes().size() / sizeof(float));
    case ValueKind::Timestamp:
      return timestamp_type();
    case ValueKind::Date:
      return arrow::date32();
    default:
      return kind == ValueKind::Float32 || kind == ValueKind::Float64 ? arrow::float64() : arrow::int64();
  }
}

Result<ArrayPtr> array_of(const TypePtr& type, Values values) {
  switch (type->id()) {
    case Id::NA:
      TRY(check_payloads<std::monostate>(*type, values));
      return std::make_shared<arrow::NullArray>(values.size());
    case Id::BOOL:
      return booleans_of(values);
    case Id::INT64:
    case Id::TIMESTAMP:
      return numbers_of<int64_t, int64_t>(type, values);
    case Id::DATE32:
      return numbers_of<int32_t, int64_t>(type, values);
    case Id::DOUBLE:
      return numbers_of<double, double>(type, values);
    case Id::STRING:
    case Id::DICTIONARY:
    case Id::BINARY:
      return texts_of(logical_type(type), values);
    case Id::EXTENSION:
      return vectors_of(type, values);
    default:
      return unsupported("no column of the engine has the type ", type->ToString());
  }
}

TypePtr exported_type(const TypePtr& type) {
  if (const VectorType* vector = as_vector_type(*type)) {
    return arrow::fixed_size_list(arrow::field("item", arrow::float32(), false), vector->dimension());
  }
  return type->id() == Id::NA ? arrow::int64() : logical_type(type);
}

Result<ArrayPtr> exported(const ArrayPtr& array) {
  if (const VectorType* vector = as_vector_type(*array->type())) {
    const BufferPtr floats = TRY(decode_vectors(*array));
    return std::make_shared<arrow::FixedSizeListArray>(
        exported_type(array->type()), array->length(),
        std::make_shared<arrow::FloatArray>(array->length() * vector->dimension(), floats), validity_buffer(*array));
  }
  if (array->type_id() == Id::NA) return to_result(arrow::MakeArrayOfNull(arrow::int64(), array->length()));
  return plain(array);
}

SchemaPtr exported_schema(const arrow::Schema& schema) {
  arrow::FieldVector fields = schema.fields();
  for (auto& field : fields) {
    TypePtr type = field->type() == blob_type() ? arrow::large_binary() : exported_type(field->type());
    if (type != field->type()) field = field->WithType(std::move(type));
  }
  return arrow::schema(std::move(fields));
}

}  // namespace corvane
