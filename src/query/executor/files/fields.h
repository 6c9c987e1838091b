// The values of CSV and JSON files while they are still text, and the one builder that makes columns of them.
//
// A column has the type that its reader names, as one does who stores its values in a table (`declared`). For all others
// it has the narrowest that holds its values (`Guess`), which a survey of the records finds out. The first records stand
// for all until a value proves them wrong: `file_source.h` says what happens then.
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
  TypePtr declared = nullptr;  // then the guess does not count
};

SchemaPtr schema_of(std::span<const FieldColumn> columns);
// Fails for a name that is not UTF-8.
Status check_names(std::span<const FieldColumn> columns);

// `columns`, and behind them all once more for each of `types`, read as that.
std::vector<FieldColumn> read_as(std::vector<FieldColumn> columns, std::span<const TypePtr> types);

// What records have shown of a file's columns, which stand in the order in which their names first appear.
class ColumnSurvey {
 public:
  explicit ColumnSurvey(std::span<const FieldColumn> known = {});

  std::vector<FieldColumn>& columns() { return columns_; }

  // Widens the guess at a column, which may be new. `likely` is its position in most files. Returns its position.
  size_t add(std::string_view name, size_t likely, const Field& field);
  // Widens the guesses by what other records have shown.
  void merge(std::span<const FieldColumn> found);

 private:
  size_t position_of(std::string_view name, size_t likely);

  std::vector<FieldColumn> columns_;
  std::map<std::string, size_t, std::less<>> positions_;
};

// A field that its column cannot take.
struct Misfit {
  size_t row;
  std::string reason;  // a sentence that names the column
};

// Text with few values comes dictionary-encoded. Vectors come as the bytes of their floats.
std::expected<ArrayPtr, Misfit> build_column(std::span<const Field> fields, const FieldColumn& column);

}  // namespace corvane
