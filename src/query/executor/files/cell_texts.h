// The cells of a column as they stand in an exported file.
//
// They have the text that `render_sql_expr` or `Value::to_json` gives them, but a vector is the list of its numbers,
// and a date or timestamp whose number would be refused on the way back is its own text. In delimited text NULL is
// `null`, and so the text null stands in quotes. JSON has no numbers for NaN and the infinities, so their names are
// texts.
#pragma once

#include "base/bytes.h"
#include "data/arrays.h"
#include "data/value.h"

namespace corvane {

// Texts one after the other in one buffer, which has some room to spare: they are copied in blocks, which reach beyond
// their end.
class CellTexts {
 public:
  static constexpr size_t kCopyBlock = 32;

  static char* copy(std::string_view cell, char* out) {
    size_t at = 0;
    do {
      std::memcpy(out + at, cell.data() + at, kCopyBlock);
    } while ((at += kCopyBlock) < cell.size());
    return out + cell.size();
  }

  size_t bytes() const { return ends_.back(); }
  const char* text() const { return text_.data(); }
  // Cell i lies between entries i and i + 1.
  const size_t* ends() const { return ends_.data(); }
  std::string_view operator[](size_t index) const { return {text() + ends_[index], ends_[index + 1] - ends_[index]}; }

  void clear() { ends_.resize(1); }
  void add(std::string_view text);
  // Adds `count` cells of at most `most` bytes in all. `write(index, place)` answers with the end of what it wrote.
  void add_each(size_t count, size_t most, auto write) {
    char *const text = make_room(most), *next = text + bytes();
    ends_.resize(ends_.size() + count);
    size_t* const ends = &ends_.back() + 1 - count;
    for (size_t index = 0; index < count; ++index) ends[index] = (next = write(index, next)) - text;
  }

 private:
  char* make_room(size_t more);

  RawVector<char> text_;
  RawVector<size_t> ends_{0};
};

// Keeps its buffers from call to call; for one thread.
class CellWriter {
 public:
  // Without a delimiter, cells are JSON. An empty text that `fills_line` gets quotes, as an empty line is no row.
  CellWriter(std::string_view delimiter, bool fills_line) : delimiter_(delimiter), fills_line_(fills_line) {}

  void add_text(std::string_view text, CellTexts& out);
  // Rows of any array but dictionary-encoded text.
  Status add_rows(const arrow::Array& array, CellTexts& out);

 private:
  bool is_json() const { return delimiter_.empty(); }

  void add_texts(const arrow::StringArray& texts, CellTexts& out);
  char* write_text(std::string_view padded, char* out) const;
  Status add_value(const Value& value, CellTexts& out);

  std::string_view delimiter_;
  bool fills_line_;
  std::string scratch_;
};

// An infinity in a vector is a number too large for FLOAT16_VECTOR. No reader takes it, but this, which becomes it
// again.
inline float readable(float number) { return std::isinf(number) ? std::copysign(65536.0f, number) : number; }

// Dictionary-encoded text, given the cells of its dictionary's entries.
void add_dictionary_rows(const arrow::Array& array, const CellTexts& entries, CellTexts& out);

}  // namespace corvane
