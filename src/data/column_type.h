// The engine's type systems, and the one table that leads from each to the others.
//
// Inside the engine a column is an Arrow array of one of these kinds and no other:
//
//   Boolean  Int64  Float64  Date32  Timestamp(µs)  Binary
//   Utf8, or Dictionary<UInt32, Utf8>   one logical type: a schema says Utf8, and each batch may hold either
//   VectorType                          vectors as they are stored
//   List<T>, Null                       only as the results of expressions
#pragma once

#include <arrow/api.h>
#include <arrow/extension_type.h>

#include <optional>
#include <string_view>

namespace corvane {

using TypePtr = std::shared_ptr<arrow::DataType>;

// clang-format off
// A type as SQL names it.
enum class DataType : uint8_t {
  Null, Bool, Int8, Int16, Int32, Int64, UInt8, UInt16, UInt32, UInt64, Float32, Float64, String, Binary, Json,
  Timestamp, Date, Array, Decimal, Float16Vector, Blob, Float32Vector, BFloat16Vector, Int8Vector, UInt8Vector,
  Bit1Vector, TurboQuant2Vector, TurboQuant3Vector, TurboQuant4Vector,
};
inline constexpr std::string_view kDataTypeNames[] = {
  "Null", "Bool", "Int8", "Int16", "Int32", "Int64", "UInt8", "UInt16", "UInt32", "UInt64", "Float32", "Float64",
  "String", "Binary", "Json", "Timestamp", "Date", "Array", "Decimal", "Float16Vector", "Blob", "Float32Vector",
  "BFloat16Vector", "Int8Vector", "UInt8Vector", "Bit1Vector", "TurboQuant2Vector", "TurboQuant3Vector",
  "TurboQuant4Vector",
};

// A type as a table file stores it; the numbers are its codes there.
enum class ColumnType : uint8_t {
  Null, Bool, Int8, Int16, Int32, Int64, UInt8, UInt16, UInt32, UInt64, Float32, Float64, String, Binary, StringDict,
  Timestamp, Date, Float32Vector, Float16Vector, Blob, BFloat16Vector, Int8Vector, UInt8Vector, Bit1Vector,
  TurboQuant2Vector, TurboQuant3Vector, TurboQuant4Vector,
};
inline constexpr size_t kColumnTypeCount = 27;

enum class VectorCodec : uint8_t { Float32, Float16, BFloat16, Int8, UInt8, Bit1, TurboQuant2, TurboQuant3, TurboQuant4 };
// clang-format on

// How the values of a column lie in a row group.
enum class StorageClass : uint8_t { Bool, Int64, Float64, String, Binary, Vector };

struct ColumnTypeInfo {
  StorageClass storage;
  DataType reported;  // what DESCRIBE and its kin say of the column
  arrow::Type::type arrow_id;
  VectorCodec codec = VectorCodec::Float32;  // of vectors only
};

const ColumnTypeInfo& info(ColumnType type);
inline bool is_vector(ColumnType type) { return info(type).storage == StorageClass::Vector; }
inline std::string_view name_of(DataType type) { return kDataTypeNames[static_cast<size_t>(type)]; }
// As messages and listings spell it: "BIGINT", "VARCHAR", "FLOAT16_VECTOR".
std::string_view sql_name_of(DataType type);

ColumnType column_type_of(DataType type);
ColumnType column_type_of(VectorCodec codec);
// The column that holds arrays of `type`: binaries become Blob, lists and bare NULLs text.
ColumnType column_type_of(const arrow::DataType& type);
// `dimension` counts for vectors only; 0 is that of a column which has no vector yet.
TypePtr arrow_type_of(ColumnType type, uint32_t dimension = 0);

const TypePtr& timestamp_type();
const TypePtr& dictionary_text_type();
// Binary in every respect but its address, which tells at the engine's door that a schema's field holds blobs.
const TypePtr& blob_type();
inline bool is_text(const arrow::DataType& type) {
  return type.id() == arrow::Type::STRING || type.id() == arrow::Type::DICTIONARY;
}
// Utf8 for dictionary text, any other type itself.
inline const TypePtr& logical_type(const TypePtr& type) { return is_text(*type) ? arrow::utf8() : type; }

// The bytes that one stored vector takes.
uint64_t quantized_vector_byte_len(VectorCodec codec, uint32_t dimension);

// Vectors in their stored form: FixedSizeBinary that knows its codec and dimension, wherever the array travels.
class VectorType : public arrow::ExtensionType {
 public:
  VectorType(VectorCodec codec, uint32_t dimension);

  VectorCodec codec() const { return codec_; }
  uint32_t dimension() const { return dimension_; }

  std::string extension_name() const override { return "corvane.vector"; }
  bool ExtensionEquals(const arrow::ExtensionType& other) const override;
  std::shared_ptr<arrow::Array> MakeArray(std::shared_ptr<arrow::ArrayData> data) const override;
  std::string Serialize() const override;
  arrow::Result<TypePtr> Deserialize(TypePtr storage, const std::string& serialized) const override;

 private:
  VectorCodec codec_;
  uint32_t dimension_;
};

// Null when `type` is no vector.
inline const VectorType* as_vector_type(const arrow::DataType& type) {
  return type.id() == arrow::Type::EXTENSION ? static_cast<const VectorType*>(&type) : nullptr;
}

}  // namespace corvane
