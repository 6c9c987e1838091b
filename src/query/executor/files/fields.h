// The values of CSV and JSON files while they are still text, and the one builder that makes columns of them.
#pragma once

#include "data/arrays.h"

namespace corvane {

// So many bytes can be read after the end of every field, whatever they hold.
inline constexpr size_t kFieldPadding = 32;

// One value, without its quotes and escapes.
struct Field {
  enum class Form : uint8_t {
    Null,
    Spelled,  // of delimited text, where only the spelling tells a number; when empty, it is NULL unless it is text
    Number,   // this and the following are JSON's
    Boolean,
    String,
    Nested,
  };

  std::string_view text() const { return {data, size}; }

  const char* data;
  uint32_t size;
  Form form;
};

inline constexpr char kNoText[kFieldPadding] = {};
inline constexpr Field kNullField = {kNoText, 0, Field::Form::Null};

using Fields = RawVector<Field>;

// The narrowest type that holds the values seen so far.
enum class Guess : uint8_t { Nothing, Boolean, Integer, Float, Text };

Guess widened(Guess a, Guess b);
Guess widened(Guess guess, const Field& field);

// How the fields of one column are read.
struct FieldColumn {
  TypePtr type() const;

  std::string name;
  Guess guess = Guess::Nothing;
  TypePtr declared;  // that of the table's column into which they go; then the guess does not count
};

SchemaPtr schema_of(std::span<const FieldColumn> columns);

// `columns`, and behind them each once more, with its type of `types`, which may be null.
std::vector<FieldColumn> with_twin_columns(std::vector<FieldColumn> columns, std::span<const TypePtr> types);

// A field that its column cannot take.
struct Misfit {
  size_t row;
  std::string reason;  // a sentence that names the column
};

// Text with few values comes dictionary-encoded. Vectors come as the bytes of their floats.
std::expected<ArrayPtr, Misfit> build_column(std::span<const Field> fields, const FieldColumn& column);

}  // namespace corvane
