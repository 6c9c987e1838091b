#include "data/column_type.h"

#include <bit>

#include "base/text.h"

namespace corvane {
namespace {

using Id = arrow::Type;

constexpr ColumnTypeInfo kInteger = {StorageClass::Int64, DataType::Int64, Id::INT64};
constexpr ColumnTypeInfo kFloat = {StorageClass::Float64, DataType::Float64, Id::DOUBLE};
constexpr ColumnTypeInfo kText = {StorageClass::String, DataType::String, Id::STRING};
constexpr ColumnTypeInfo vector_info(DataType reported, VectorCodec codec) {
  return {StorageClass::Vector, reported, Id::EXTENSION, codec};
}

// clang-format off
constexpr ColumnTypeInfo kColumnTypes[kColumnTypeCount] = {
    {StorageClass::Int64, DataType::String, Id::STRING},  // Null: holds no values
    {StorageClass::Bool, DataType::Bool, Id::BOOL},
    kInteger, kInteger, kInteger, kInteger, kInteger, kInteger, kInteger, kInteger,
    kFloat, kFloat,
    kText,
    {StorageClass::Binary, DataType::Binary, Id::BINARY},
    kText,
    {StorageClass::Int64, DataType::Timestamp, Id::TIMESTAMP},
    {StorageClass::Int64, DataType::Date, Id::DATE32},
    vector_info(DataType::Binary, VectorCodec::Float32),
    vector_info(DataType::Float16Vector, VectorCodec::Float16),
    {StorageClass::Binary, DataType::Blob, Id::BINARY},
    vector_info(DataType::BFloat16Vector, VectorCodec::BFloat16),
    vector_info(DataType::Int8Vector, VectorCodec::Int8),
    vector_info(DataType::UInt8Vector, VectorCodec::UInt8),
    vector_info(DataType::Bit1Vector, VectorCodec::Bit1),
    vector_info(DataType::TurboQuant2Vector, VectorCodec::TurboQuant2),
    vector_info(DataType::TurboQuant3Vector, VectorCodec::TurboQuant3),
    vector_info(DataType::TurboQuant4Vector, VectorCodec::TurboQuant4),
};
// clang-format on

// The first column type whose entry passes `test`, else text.
ColumnType find_column_type(auto test) {
  const auto* found = std::ranges::find_if(kColumnTypes, test);
  return found == std::end(kColumnTypes) ? ColumnType::String : static_cast<ColumnType>(found - kColumnTypes);
}

}  // namespace

const ColumnTypeInfo& info(ColumnType type) { return kColumnTypes[static_cast<size_t>(type)]; }

std::string_view sql_name_of(DataType type) {
  // clang-format off
  static constexpr std::string_view kNames[] = {
    "NULL", "BOOLEAN", "TINYINT", "SMALLINT", "INTEGER", "BIGINT", "UTINYINT", "USMALLINT", "UINTEGER", "UBIGINT",
    "FLOAT", "DOUBLE", "VARCHAR", "BINARY", "JSON", "TIMESTAMP", "DATE", "ARRAY", "DECIMAL", "FLOAT16_VECTOR", "BLOB",
    "FLOAT32_VECTOR", "BFLOAT16_VECTOR", "INT8_VECTOR", "UINT8_VECTOR", "BIT1_VECTOR", "TURBOQUANT2_VECTOR",
    "TURBOQUANT3_VECTOR", "TURBOQUANT4_VECTOR",
  };
  // clang-format on
  static_assert(std::size(kNames) == std::size(kDataTypeNames));
  return kNames[static_cast<size_t>(type)];
}

ColumnType column_type_of(DataType type) {
  if (type >= DataType::Int8 && type <= DataType::Int64) return ColumnType::Int64;
  if (type >= DataType::UInt8 && type <= DataType::UInt64) return static_cast<ColumnType>(type);
  if (type == DataType::Float32 || type == DataType::Float64) return ColumnType::Float64;
  if (type == DataType::Float32Vector) return ColumnType::Float32Vector;
  if (type == DataType::String) return ColumnType::String;
  return find_column_type([&](const ColumnTypeInfo& entry) { return entry.reported == type; });
}

ColumnType column_type_of(VectorCodec codec) {
  return find_column_type(
      [&](const ColumnTypeInfo& entry) { return entry.storage == StorageClass::Vector && entry.codec == codec; });
}

ColumnType column_type_of(const arrow::DataType& type) {
  if (const VectorType* vector = as_vector_type(type)) return column_type_of(vector->codec());
  if (type.id() == Id::BINARY) return ColumnType::Blob;
  const auto* found = std::ranges::find(kColumnTypes, type.id(), &ColumnTypeInfo::arrow_id);
  return found == std::end(kColumnTypes) ? ColumnType::String : column_type_of(found->reported);
}

TypePtr arrow_type_of(ColumnType type, uint32_t dimension) {
  switch (info(type).arrow_id) {
    case Id::BOOL:
      return arrow::boolean();
    case Id::INT64:
      return arrow::int64();
    case Id::DOUBLE:
      return arrow::float64();
    case Id::BINARY:
      return type == ColumnType::Blob ? blob_type() : arrow::binary();
    case Id::TIMESTAMP:
      return timestamp_type();
    case Id::DATE32:
      return arrow::date32();
    case Id::EXTENSION:
      return std::make_shared<VectorType>(info(type).codec, dimension);
    default:
      return arrow::utf8();
  }
}

const TypePtr& timestamp_type() {
  static const TypePtr type = arrow::timestamp(arrow::TimeUnit::MICRO);
  return type;
}

const TypePtr& dictionary_text_type() {
  static const TypePtr type = arrow::dictionary(arrow::uint32(), arrow::utf8());
  return type;
}

const TypePtr& blob_type() {
  static const TypePtr type = std::make_shared<arrow::BinaryType>();
  return type;
}

uint64_t quantized_vector_byte_len(VectorCodec codec, uint32_t dimension) {
  const uint64_t n = dimension;
  if (n == 0) return 0;
  const uint64_t padded = std::bit_ceil(n);
  const auto bits = [](uint64_t count) { return (count + 7) / 8; };
  const uint64_t sizes[] = {
      4 * n, 2 * n, 2 * n, 4 + n, 8 + n, 4 + bits(n), 4 + bits(2 * padded), 4 + bits(3 * padded), 4 + bits(4 * padded)};
  return sizes[static_cast<size_t>(codec)];
}

VectorType::VectorType(VectorCodec codec, uint32_t dimension)
    : ExtensionType(arrow::fixed_size_binary(static_cast<int32_t>(quantized_vector_byte_len(codec, dimension)))),
      codec_(codec),
      dimension_(dimension) {}

bool VectorType::ExtensionEquals(const arrow::ExtensionType& other) const {
  return other.extension_name() == extension_name() && other.Serialize() == Serialize();
}

std::shared_ptr<arrow::Array> VectorType::MakeArray(std::shared_ptr<arrow::ArrayData> data) const {
  return std::make_shared<arrow::ExtensionArray>(data);
}

std::string VectorType::Serialize() const { return concat(static_cast<int>(codec_), ':', dimension_); }

arrow::Result<TypePtr> VectorType::Deserialize(TypePtr, const std::string&) const {
  return arrow::Status::NotImplemented("stored vectors do not leave the engine");
}

}  // namespace corvane
