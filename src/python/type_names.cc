#include "python/type_names.h"

#include "python/errors.h"

namespace corvane {
namespace {

template <class T>
struct Named {
  T value;
  std::string_view names[4];
};

using enum DataType;

constexpr Named<DataType> kCommonTypes[] = {
    {Bool, {"bool", "boolean"}},
    {Int64, {"i64", "int64", "integer"}},
    {Float64, {"f64", "double", "float64"}},
    {String, {"str", "text", "string"}},
    {Binary, {"bytes", "binary"}},
    {Timestamp, {"datetime", "timestamp"}},
    {Date, {"date"}},
    {Blob, {"blob", "largebinary", "large_binary"}},
    {Float32Vector, {"f32_vector", "float32_vector"}},
    {Float16Vector, {"f16_vector", "float16vector", "float16_vector"}},
    {BFloat16Vector, {"bf16_vector", "bfloat16_vector"}},
    {Int8Vector, {"i8_vector", "int8_vector"}},
    {UInt8Vector, {"u8_vector", "uint8_vector"}},
    {Bit1Vector, {"bit1_vector", "binary1_vector"}},
    {TurboQuant2Vector, {"tq2_vector", "turboquant2_vector"}},
    {TurboQuant3Vector, {"tq3_vector", "turboquant3_vector"}},
    {TurboQuant4Vector, {"tq4_vector", "turboquant4_vector"}},
};

constexpr Named<DataType> kNewTableTypes[] = {
    {Int8, {"i8", "int8"}},      {Int16, {"i16", "int16"}},   {Int32, {"i32", "int", "int32"}},
    {UInt8, {"u8", "uint8"}},    {UInt16, {"u16", "uint16"}}, {UInt32, {"u32", "uint32"}},
    {UInt64, {"u64", "uint64"}}, {String, {"varchar"}},       {Float32, {"f32", "float", "float32"}},
};

constexpr Named<DataType> kAddedColumnTypes[] = {{Int64, {"int"}}, {Float64, {"float"}}};

constexpr Named<VectorCodec> kCodecs[] = {
    {VectorCodec::Float16, {"f16", "float16"}},
    {VectorCodec::BFloat16, {"bf16", "bfloat16"}},
    {VectorCodec::Int8, {"i8", "int8"}},
    {VectorCodec::UInt8, {"u8", "uint8"}},
    {VectorCodec::Bit1, {"1bit", "bit1", "binary1"}},
    {VectorCodec::TurboQuant2, {"tq2", "turboquant2"}},
    {VectorCodec::TurboQuant3, {"tq3", "turboquant3"}},
    {VectorCodec::TurboQuant4, {"tq4", "turboquant4"}},
};

template <class T, size_t kCount>
std::optional<T> look_up(const Named<T> (&table)[kCount], std::string_view name) {
  const std::string lower = ascii_lower(name);
  for (const auto& [value, names] : table) {
    if (!lower.empty() && std::ranges::count(names, lower)) return value;
  }
  return std::nullopt;
}

}  // namespace

ColumnType type_for_new_table(std::string_view name, std::string_view column) {
  for (const auto type : {look_up(kCommonTypes, name), look_up(kNewTableTypes, name)}) {
    if (!type) continue;
    // Unlike in SQL, numbers keep their widths.
    return *type >= DataType::Int8 && *type <= DataType::Float64 ? static_cast<ColumnType>(*type)
                                                                 : column_type_of(*type);
  }
  raise(PyExc_ValueError, "Unknown column type '", name, "' for column '", column,
        "'. Supported: int8, int16, int32, int64, uint8, uint16, uint32, uint64, float32, float64, bool, string, "
        "binary, blob, float32_vector, float16_vector, bfloat16_vector, int8_vector, uint8_vector, bit1_vector, "
        "turboquant2_vector, turboquant3_vector, turboquant4_vector, timestamp, date");
}

DataType type_for_added_column(std::string_view name, std::string_view column) {
  for (const auto type : {look_up(kCommonTypes, name), look_up(kAddedColumnTypes, name)}) {
    if (type) return *type;
  }
  raise(PyExc_ValueError, "Unknown column type '", ascii_lower(name), "' for column '", column,
        "'. Supported: int, int64, i64, integer, float, float64, f64, double, bool, boolean, str, string, text, bytes, "
        "binary, blob, large_binary, float16_vector, float32_vector, bfloat16_vector, int8_vector, uint8_vector, "
        "bit1_vector, turboquant2_vector, turboquant3_vector, turboquant4_vector, timestamp, datetime, date");
}

VectorCodec codec_named(std::string_view name) {
  std::string letters(name);
  std::erase_if(letters, [](char c) { return c == '-' || c == '_'; });
  if (const auto codec = look_up(kCodecs, letters)) return *codec;
  raise(PyExc_ValueError, "Unsupported vector codec '", name,
        "'. Expected float16, bfloat16, int8, uint8, 1bit, or turboquant2/3/4");
}

}  // namespace corvane
