#include "data/common_type.h"

#include <arrow/compute/cast.h>

namespace corvane {

TypePtr common_type(const TypePtr& a, const TypePtr& b) {
  using Id = arrow::Type;
  const auto are = [&](Id::type one, Id::type other) {
    return (a->id() == one && b->id() == other) || (a->id() == other && b->id() == one);
  };
  if (a->id() == Id::NA) return logical_type(b);
  if (b->id() == Id::NA || logical_type(a)->Equals(*logical_type(b))) return logical_type(a);
  const VectorType *ours = as_vector_type(*a), *theirs = as_vector_type(*b);
  if (ours && theirs && ours->codec() == theirs->codec()) {  // a column without a vector has no dimension yet
    if (ours->dimension() == 0) return b;
    if (theirs->dimension() == 0) return a;
  }
  if (are(Id::INT64, Id::DOUBLE)) return arrow::float64();
  if (are(Id::DATE32, Id::TIMESTAMP)) return timestamp_type();
  return nullptr;
}

Result<ArrayPtr> widen(const ArrayPtr& array, const TypePtr& type) {
  const bool is_without_vectors = as_vector_type(*array->type()) && !array->type()->Equals(*type);
  if (logical_type(array->type())->id() == type->id() && !is_without_vectors) return array;
  if (array->type_id() == arrow::Type::NA || is_without_vectors)
    return to_result(arrow::MakeArrayOfNull(type, array->length()));
  if (array->type_id() != arrow::Type::INT64) return to_result(arrow::compute::Cast(*array, type));
  arrow::compute::CastOptions to_nearest;
  to_nearest.allow_float_truncate = true;
  return to_result(arrow::compute::Cast(*array, type, to_nearest));
}

std::string type_name(const arrow::DataType& type) {
  if (is_text(type)) return "Utf8";
  if (type.id() == arrow::Type::DATE32) return "Date32";
  if (type.id() == arrow::Type::BOOL) return "Boolean";
  if (type.id() == arrow::Type::BINARY) return "Binary";
  if (type.id() == arrow::Type::NA) return "Null";
  if (const VectorType* vector = as_vector_type(type)) return concat("Vector(", vector->dimension(), ')');
  return std::string(name_of(info(column_type_of(type)).reported));
}

std::string type_name(const arrow::DataType& type, const arrow::DataType& other) {
  const VectorType *ours = as_vector_type(type), *theirs = as_vector_type(other);
  if (!ours || !theirs || ours->codec() == theirs->codec()) return type_name(type);
  const bool is_plain = ours->codec() == VectorCodec::Float32;
  const DataType named = is_plain ? DataType::Float32Vector : info(column_type_of(ours->codec())).reported;
  return concat(name_of(named), '(', ours->dimension(), ')');
}

}  // namespace corvane
