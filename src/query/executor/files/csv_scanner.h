// Finds the records and fields of delimited text, for sampling, counting and reading alike.
//
// A record ends at a line feed; a carriage return before that is dropped. A field that begins with a double quote may
// hold delimiters, line breaks and doubled quotes, and ends with its closing quote. If it doesn't, its record is
// broken: that ends with the line on which the field begins, since the quote was hardly meant to open one. Any other
// quote is a character like all others.
#pragma once

#include "query/executor/files/fields.h"

namespace corvane {

class CsvRecords {
 public:
  // The whole records that begin before `stop` in `text`, which begins with one and is padded as a `FileText` is. With
  // `has_last_quote`, no other quote follows the text.
  CsvRecords(std::span<char> text, size_t stop, std::string_view delimiter, bool has_last_quote);

  size_t count() const { return firsts_.size() - 1; }
  // Where a record begins; `count()` gives the end of the last.
  size_t offset(size_t record) const { return starts_[firsts_[record]]; }
  size_t width(size_t record) const { return firsts_[record + 1] - firsts_[record]; }
  bool is_blank(size_t record) const { return width(record) == 1 && raw(record, 0).empty(); }

  // What is wrong with a broken record, or null. It has one field, which is the whole of it.
  const char* flaw(size_t record) const {
    if (flaws_.empty()) [[likely]]
      return nullptr;
    const auto found = std::ranges::lower_bound(flaws_, record, {}, &Flaw::record);
    return found == flaws_.end() || found->record != record ? nullptr : found->text;
  }
  // Whether the text has ended inside quotes that may still be closed.
  bool has_open_quote() const { return has_open_quote_; }
  // Whether a quote has been seen that neither begins a field nor stands in one that began so.
  bool has_stray_quote() const { return has_stray_quote_; }

  // The field as it is written, quotes included.
  std::span<char> raw(size_t record, size_t column) const {
    const bool is_last = column + 1 == width(record);
    return raw_at(firsts_[record] + column, is_last);
  }
  // Quotes are taken out where the text lies, so each field may be asked for once.
  Field field(size_t record, size_t column);
  // Appends the fields of one column of `records`, which all have the same width.
  void fields(RowSpan records, size_t column, Fields& out);

 private:
  std::span<char> raw_at(size_t index, bool is_last) const {
    char *begin = text_ + starts_[index], *end = text_ + starts_[index + 1] - (is_last ? 1 : delimiter_size_);
    return {begin, end - (is_last && end > begin && end[-1] == '\r')};
  }
  static Field field_of(std::span<char> raw);
  std::optional<size_t> end_broken_record(size_t field, std::span<const char> text, size_t stop, const char* flaw,
                                          size_t& records);
  char* text_;
  size_t delimiter_size_;
  RawVector<uint32_t> starts_;  // of all fields, and of the one that would come next
  RawVector<uint32_t> firsts_;  // the first field of each record, and of the one that would come next
  struct Flaw {
    size_t record;
    const char* text;
  };
  std::vector<Flaw> flaws_;
  bool has_open_quote_ = false;
  bool has_stray_quote_ = false;
};

// The records that `CsvRecords` would find, for a count of rows.
struct CsvCount {
  size_t records;
  size_t end;  // of the last
};
// `nullopt` unless each record is whole, has `width` fields, and none is blank.
std::optional<CsvCount> count_records(std::span<const char> text, size_t stop, std::string_view delimiter,
                                      size_t width);

// The most frequent of comma, tab, semicolon and bar in the first record, or the first of the most frequent.
char sniff_delimiter(std::string_view text);

}  // namespace corvane
