#include "query/executor/files/cell_texts.h"

#include "base/calendar.h"
#include "base/numbers.h"
#include "data/array_value.h"
#include "query/executor/files/byte_marks.h"
#include "query/executor/files/input_file.h"

namespace corvane {
namespace {

constexpr std::string_view kNull = "null";

// `write(row, place)` makes the cells that are not NULL, of at most `most` bytes in all.
void add_valid_rows(const arrow::Array& array, size_t most, CellTexts& out, auto write) {
  const bool has_nulls = array.null_count() > 0;
  out.add_each(array.length(), most + kNull.size() * array.null_count(), [&, has_nulls](size_t row, char* place) {
    return has_nulls && array.IsNull(row) ? std::ranges::copy(kNull, place).out : write(row, place);
  });
}

char* write_with_doubled_quotes(std::string_view text, char* out) {
  for (const char byte : text) {
    *out++ = byte;
    if (byte == '"') *out++ = byte;
  }
  return out;
}

std::string vector_text(std::string_view floats) {
  std::string text = "[";
  for (size_t at = 0; at < floats.size(); at += sizeof(float)) {
    append_float(at ? text += ',' : text, readable(load<float>(floats.data() + at)), FloatStyle::Json);
  }
  return text += ']';
}

bool is_refused_timestamp(int64_t micros) { return !timestamp_of_number(micros); }

bool is_finite(double number) { return std::isfinite(number); }

// Of what isn't written as a number.
std::optional<std::string> text_of_number(const Value& value, bool is_json) {
  if (is_json && value.is_float() && !is_finite(value.as_float64())) {
    return std::isnan(value.as_float64()) ? "NaN" : value.as_float64() > 0 ? "Infinity" : "-Infinity";
  }
  if (value.kind() == ValueKind::Date && !date_of_number(value.as_int64())) return date_text(value.as_int64());
  if (value.kind() != ValueKind::Timestamp || !is_refused_timestamp(value.as_int64())) return std::nullopt;
  return timestamp_text(value.as_int64(), TimePrecision::Exact);
}

}  // namespace

void CellTexts::add(std::string_view text) {
  add_each(1, text.size(), [&](size_t, char* place) { return std::ranges::copy(text, place).out; });
}

char* CellTexts::make_room(size_t more) {
  if (const size_t needed = bytes() + more + kCopyBlock; needed > text_.size())
    text_.resize(std::max(needed, 2 * bytes()));
  return text_.data();
}

void add_dictionary_rows(const arrow::Array& array, const CellTexts& entries, CellTexts& out) {
  const std::span<const uint32_t> keys = values_of<uint32_t>(array);
  const bool has_nulls = array.null_count() > 0;
  size_t bytes = 0;
  for (size_t row = 0; row < keys.size(); ++row)
    bytes += has_nulls && array.IsNull(row) ? 0 : entries[keys[row]].size();
  add_valid_rows(array, bytes, out,
                 [&, keys](size_t row, char* place) { return CellTexts::copy(entries[keys[row]], place); });
}

// A block can be read behind `padded`.
inline char* CellWriter::write_text(std::string_view padded, char* out) const {
  uint64_t quotes = 0, breaks = 0, delimiters = 0;
  for (size_t at = 0; at < padded.size(); at += kBlock) {
    const char* block = padded.data() + at;
    const uint64_t inside = UINT64_MAX >> (kBlock - std::min(kBlock, padded.size() - at));
    quotes |= matches(block, '"') & inside;
    breaks |= (matches(block, '\n') | matches(block, '\r')) & inside;
    delimiters |= matches(block, delimiter_[0]) & inside;
  }
  const bool has_delimiter = delimiters && (delimiter_.size() == 1 || padded.contains(delimiter_));
  // A byte order mark at the beginning of a file would be none of its text.
  const bool is_plain = padded.empty() ? !fills_line_ : padded != kNull && !padded.starts_with(kByteOrderMark);
  if (!quotes && !breaks && !has_delimiter && is_plain) return CellTexts::copy(padded, out);
  *out++ = '"';
  out = quotes ? write_with_doubled_quotes(padded, out) : CellTexts::copy(padded, out);
  *out++ = '"';
  return out;
}

void CellWriter::add_text(std::string_view text, CellTexts& out) {
  scratch_.clear();
  if (is_json()) {
    append_json_string(scratch_, text);
    return out.add(scratch_);
  }
  scratch_.append(text).append(kBlock, '\0');
  out.add_each(1, 2 * text.size() + 2, [&](size_t, char* place) {
    return write_text({scratch_.data(), text.size()}, place);
  });
}

void CellWriter::add_texts(const arrow::StringArray& texts, CellTexts& out) {
  if (is_json() || texts.total_values_length() == 0) {
    for (int64_t row = 0; row < texts.length(); ++row)
      texts.IsNull(row) ? out.add(kNull) : add_text(texts.GetView(row), out);
    return;
  }
  const int32_t* offsets = texts.raw_value_offsets();
  scratch_.assign(reinterpret_cast<const char*>(texts.raw_data()) + offsets[0], texts.total_values_length());
  scratch_.append(kBlock, '\0');
  add_valid_rows(
      texts, 2 * (scratch_.size() + texts.length()), out, [=, this, bytes = scratch_.data()](size_t row, char* place) {
        return write_text({bytes + (offsets[row] - offsets[0]), bytes + (offsets[row + 1] - offsets[0])}, place);
      });
}

Status CellWriter::add_value(const Value& value, CellTexts& out) {
  if (const std::optional<std::string> number = text_of_number(value, is_json()))
    return add_text(*number, out), Status();
  std::string text;
  if (value.kind() == ValueKind::FixedList) {
    text = vector_text(value.as_bytes());
  } else if (is_json()) {
    value.to_json(text);
  } else if (value.kind() == ValueKind::Binary || value.kind() == ValueKind::Blob) {
    text = value.as_bytes();
    if (!is_valid_utf8(text)) return invalid_data("Delimited text cannot hold bytes that are not UTF-8");
  } else {
    text = render_sql_expr(value);
  }
  is_json() || value.is_null() ? out.add(text) : add_text(text, out);
  return {};
}

Status CellWriter::add_rows(const arrow::Array& array, CellTexts& out) {
  const arrow::Type::type id = array.type_id();
  const bool numbers_are_bare =
      (is_json() || !std::string_view("0123456789.-Nainf").contains(delimiter_[0])) &&
      (id != arrow::Type::TIMESTAMP || std::ranges::none_of(values_of<int64_t>(array), is_refused_timestamp));
  if (id == arrow::Type::STRING) {
    add_texts(static_cast<const arrow::StringArray&>(array), out);
  } else if ((id == arrow::Type::INT64 || id == arrow::Type::TIMESTAMP) && numbers_are_bare) {
    add_valid_rows(
        array, kIntegerTextRoom * array.length(), out,
        [values = values_of<int64_t>(array)](size_t row, char* place) { return print_integer(place, values[row]); });
  } else if (id == arrow::Type::DOUBLE && numbers_are_bare &&
             (!is_json() || std::ranges::all_of(values_of<double>(array), is_finite))) {
    const FloatStyle style = is_json() ? FloatStyle::Json : FloatStyle::Plain;
    add_valid_rows(array, kFloatTextRoom * array.length(), out,
                   [style, values = values_of<double>(array)](size_t row, char* place) {
                     return print_float(place, values[row], style);
                   });
  } else {
    for (int64_t row = 0; row < array.length(); ++row) TRY(add_value(TRY(value_at(array, row)), out));
  }
  return {};
}

}  // namespace corvane
