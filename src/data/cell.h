// Single cells where they lie, in an array or in a file: the way from scattered rows to an array or to values.
#pragma once

#include <bit>

#include "data/arrays.h"
#include "data/value.h"

namespace corvane {

// Owns nothing, and means something only together with the type of its column.
struct Cell {
  const char* bytes = nullptr;  // of text, binary and a vector's payload
  int64_t number = 0;           // their length; else the integer, the boolean or the bits of the float
  bool valid = false;

  static Cell of_integer(int64_t value) { return {nullptr, value, true}; }
  static Cell of_float(double value) { return of_integer(std::bit_cast<int64_t>(value)); }
  static Cell of_bytes(std::string_view bytes) { return {bytes.data(), std::ssize(bytes), true}; }

  std::string_view view() const { return {bytes, static_cast<size_t>(number)}; }
};

// `array` is of a type that a table's column can have.
Cell cell_at(const arrow::ArrayData& array, int64_t row);

// As `value_at` gives it.
Result<Value> value_of(const Cell& cell, const arrow::DataType& type);

Result<ArrayPtr> array_of(const TypePtr& type, std::span<const Cell> cells);

}  // namespace corvane
