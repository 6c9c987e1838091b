// The functions of text. Lengths and positions count characters from 1; only LOCATE counts bytes.
#include "base/unicode.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/functions/list.h"
#include "query/executor/functions/registry.h"

namespace corvane {
namespace {

using Text = std::string_view;
using OptionalText = std::optional<Text>;
using OptionalInteger = std::optional<int64_t>;

// `find` is quicker for what is short, but may take the product of both lengths.
size_t find_text(Text text, Text sought) {
  if (sought.size() <= 32) return text.find(sought);
  const void* found = text.empty() ? nullptr : memmem(text.data(), text.size(), sought.data(), sought.size());
  return found ? static_cast<const char*>(found) - text.data() : Text::npos;
}

int64_t length(Text text) { return count_characters(text); }
int64_t code_point(Text text) { return text.empty() ? 0 : first_code_point(text); }

bool character(std::string& out, int64_t code) {
  if (code < 0 || code > 0x10FFFF || (code >= 0xD800 && code <= 0xDFFF)) return false;
  append_utf8(out, static_cast<char32_t>(code));
  return true;
}

// A column of texts in which each character is one byte, so that the offsets say all about lengths and positions. Long
// ones are left to `TextWriter`, which charges what is made of them.
struct AsciiTexts {
  std::span<const int32_t> offsets;
  Text bytes;  // from the first offset on
};

std::optional<AsciiTexts> as_ascii(const Operand& operand, size_t rows) {
  const arrow::Array& array = *operand.array;
  if (operand.is_constant || array.type_id() != arrow::Type::STRING) return std::nullopt;
  const std::span<const int32_t> offsets(array.data()->GetValues<int32_t>(1), rows + 1);
  const Text bytes(array.data()->GetValues<char>(2, offsets.front()), offsets.back() - offsets.front());
  constexpr size_t kMostBytes = 16 << 20;
  return bytes.size() <= kMostBytes && is_ascii(bytes) ? std::optional(AsciiTexts{offsets, bytes}) : std::nullopt;
}

template <bool kUpper>
Result<ArrayPtr> case_kernel(const Arguments& arguments) {
  const std::optional<AsciiTexts> texts = as_ascii(arguments[0], arguments.rows);
  if (!texts) return map_rows(arguments, kUpper ? &append_upper : &append_lower);
  const auto& [offsets, bytes] = *texts;
  const BufferPtr letters = TRY(allocate<char>(bytes.size())), moved = TRY(allocate<int32_t>(offsets.size()));
  std::ranges::transform(bytes, letters->mutable_data(),
                         [](char c) { return kUpper ? ascii_upper(c) : ascii_lower(c); });
  std::ranges::transform(offsets, moved->mutable_data_as<int32_t>(),
                         [first = offsets[0]](int32_t at) { return at - first; });
  return std::make_shared<arrow::StringArray>(arguments.rows, moved, letters, arguments.common_validity());
}

Result<ArrayPtr> length_kernel(const Arguments& arguments) {
  const std::optional<AsciiTexts> texts = as_ascii(arguments[0], arguments.rows);
  if (!texts) return map_rows(arguments, &length);
  const BufferPtr lengths = TRY(allocate<int64_t>(arguments.rows));
  int64_t* const out = lengths->mutable_data_as<int64_t>();
  const int32_t* const offsets = texts->offsets.data();
  for (size_t row = 0, rows = arguments.rows; row < rows; ++row) out[row] = offsets[row + 1] - offsets[row];
  return std::make_shared<arrow::Int64Array>(arguments.rows, lengths, arguments.common_validity());
}

template <bool kUpper>
Result<NodePtr> change_case(Call& call) {
  const NodePtr& text = call.arguments[0];
  const bool fits = is_text(*text) || is_temporal(*text) || text->type_id() == arrow::Type::NA;
  if (!fits) return invalid_data(call.name, " requires string argument");
  call.arguments = {as_text(text)};
  return text_from<case_kernel<kUpper>>(call);
}

void capitalize_words(std::string& out, Text text) {
  bool begins_word = true;
  for (Text letter; !text.empty(); text.remove_prefix(letter.size())) {
    if (const char c = text[0]; static_cast<uint8_t>(c) < 0x80) {
      letter = text.substr(0, 1);
      out += begins_word ? ascii_upper(c) : ascii_lower(c);
      begins_word = !is_letter(c) && !is_digit(c);
      continue;
    }
    letter = first_characters(text, 1);
    const bool in_word = is_alphanumeric(first_code_point(letter));
    if (!in_word) {
      out += letter;
    } else if (begins_word) {
      append_upper(out, letter);
    } else {
      append_lower(out, letter);
    }
    begins_word = !in_word;
  }
}

Text substring(Text text, int64_t start, OptionalInteger count) {
  if (start > 1) text.remove_prefix(first_characters(text, start - 1).size());
  return count ? first_characters(text, *count) : text;
}

// `SUBSTR(column, 3, 5)`: the same bytes of each row.
Result<ArrayPtr> substring_kernel(const Arguments& arguments) {
  const Operand &start = arguments[1], &count = arguments[2];
  const bool is_fixed = start.is_constant && start.array->null_count() == 0 && count.is_constant;
  const std::optional<AsciiTexts> texts = is_fixed ? as_ascii(arguments[0], arguments.rows) : std::nullopt;
  if (!texts) return map_rows(arguments, &substring);
  const int64_t skipped = std::max<int64_t>(Cells<int64_t>(start)[0], 1) - 1;
  const Cells<int64_t> counts(count);
  const int64_t most = counts.is_null(0) ? INT64_MAX : std::max<int64_t>(counts[0], 0);
  const auto& [offsets, bytes] = *texts;
  const BufferPtr ends = TRY(allocate<int32_t>(offsets.size()));
  int32_t* const end = ends->mutable_data_as<int32_t>();
  end[0] = 0;
  for (size_t row = 0; row < arguments.rows; ++row) {
    const int64_t size = offsets[row + 1] - offsets[row];
    end[row + 1] = end[row] + static_cast<int32_t>(std::min(size - std::min(size, skipped), most));
  }
  const BufferPtr kept = TRY(allocate<char>(end[arguments.rows]));
  char* const out = kept->mutable_data_as<char>();
  for (size_t row = 0; row < arguments.rows; ++row) {
    const int32_t size = end[row + 1] - end[row];
    if (size > 0) std::copy_n(bytes.data() + (offsets[row] - offsets[0]) + skipped, size, out + end[row]);
  }
  const Arguments text{arguments.operands.first(1), arguments.rows, {}};  // a length of NULL is none
  return std::make_shared<arrow::StringArray>(arguments.rows, ends, kept, text.common_validity());
}

Result<NodePtr> length_of(Call& call) { return apply_kernel(length_kernel, arrow::int64(), std::move(call.arguments)); }

void reverse(std::string& out, Text text) {
  if (is_ascii(text)) {
    out += text;
    return std::reverse(out.end() - text.size(), out.end());
  }
  for (Text last; !text.empty(); text.remove_suffix(last.size())) out += last = last_characters(text, 1);
}

Status repeat(TextWriter& writer, Text text, int64_t count) {
  if (count <= 0 || text.empty()) return {};
  const uint64_t size = std::min<uint64_t>(count, UINT32_MAX) * text.size();
  TRY(writer.make_room(size));
  std::string& out = writer.text();
  const size_t begin = out.size();
  out += text;
  for (size_t done; (done = out.size() - begin) < size;) out.append(out, begin, std::min(done, size - done));
  return {};
}

Status spaces(TextWriter& out, int64_t count) { return repeat(out, " ", count); }

template <bool kBefore>
Status pad(TextWriter& out, Text text, int64_t width, OptionalText optional_fill) {
  const Text fill = optional_fill.value_or(" ");
  const int64_t text_length = length(text), fill_length = length(fill);
  if (text_length >= width || fill_length == 0) return out.append(first_characters(text, width));
  if (!kBefore) out.text() += text;
  TRY(repeat(out, fill, (width - text_length) / fill_length));
  out.text() += first_characters(fill, (width - text_length) % fill_length);
  if (kBefore) out.text() += text;
  return {};
}

// The empty text is found at every boundary of characters.
Status replace(TextWriter& out, Text text, Text from, OptionalText optional_to) {
  const Text to = optional_to.value_or("");
  for (size_t found; (found = find_text(text, from)) != Text::npos;) {
    TRY(out.make_room(found + to.size()));
    out.text().append(text.substr(0, found)).append(to);
    if (text.empty()) break;
    const Text passed = from.empty() ? first_characters(text, 1) : "";
    out.text() += passed;
    text.remove_prefix(found + from.size() + passed.size());
  }
  return out.append(text);
}

Status split_into_list(TextWriter& out, Text text, Text separator) {
  return replace(out, text, separator, Text(&kElementSeparator, 1));
}

int64_t position_in_characters(Text text, Text sought) {
  const size_t found = text.empty() ? Text::npos : find_text(text, sought);
  return found == Text::npos ? 0 : length(text.substr(0, found)) + 1;
}

int64_t position_in_bytes(Text sought, Text text, OptionalInteger start) {
  const size_t offset = std::max<int64_t>(start.value_or(1), 1) - 1;
  const size_t found = offset < text.size() ? find_text(text.substr(offset), sought) : Text::npos;
  return found == Text::npos ? 0 : offset + found + 1;
}

Result<ArrayPtr> concat_kernel(const Arguments& arguments) {
  const std::vector<TextCells> pieces(arguments.operands.begin(), arguments.operands.end());
  TextWriter writer(arguments);
  for (size_t row = 0; row < arguments.rows; ++row) {
    for (const TextCells& piece : pieces) {
      if (!piece.is_null(row)) TRY(writer.append(piece[row]));
    }
    TRY(writer.end_row());
  }
  return std::move(writer).finish();
}

// The elements of a list are pieces of their own.
Result<ArrayPtr> concat_separated_kernel(const Arguments& arguments) {
  const TextCells separators(arguments[0]);
  const std::vector<TextCells> pieces(arguments.operands.begin() + 1, arguments.operands.end());
  TextWriter writer(arguments);
  for (size_t row = 0; row < arguments.rows; ++row) {
    const Text separator = separators.is_null(row) ? "" : separators[row];
    bool is_first = true;
    for (const TextCells& piece : pieces) {
      if (piece.is_null(row)) continue;
      if (!std::exchange(is_first, false)) TRY(writer.append(separator));
      TRY(replace(writer, piece[row], Text(&kElementSeparator, 1), separator));
    }
    TRY(writer.end_row());
  }
  return std::move(writer).finish();
}

constexpr Text kString = "{} requires string argument", kStrings = "{} requires string arguments";

// clang-format off
constexpr FunctionEntry kStringFunctions[] = {
    {"LENGTH LEN CHAR_LENGTH CHARACTER_LENGTH", 1, 1, "LENGTH requires 1 argument", "T",
     "LENGTH requires string argument", length_of},
    {"UPPER UCASE", 1, 1, "", "*", "", change_case<true>},
    {"LOWER LCASE", 1, 1, "", "*", "", change_case<false>},
    {"INITCAP", 1, 1, "", "T", kString, per_row<capitalize_words>},
    {"TRIM", 1, 1, "TRIM requires exactly 1 argument", "T", kString, per_row<trim_both>},
    {"LTRIM", 1, 1, "", "T", kString, per_row<trim_start>},
    {"RTRIM", 1, 1, "", "T", kString, per_row<trim_end>},
    {"LPAD", 3, 3, "", "TIT", kTypeError, per_row<pad<true>>},
    {"RPAD", 3, 3, "", "TIT", kTypeError, per_row<pad<false>>},
    {"LEFT", 2, 2, "", "TI", kTypeError, per_row<first_characters>},
    {"RIGHT", 2, 2, "", "TI", kTypeError, per_row<last_characters>},
    {"SUBSTR SUBSTRING", 2, 3, "SUBSTR requires 2 or 3 arguments", "TIi", "SUBSTR type mismatch",
     text_from<substring_kernel>},
    {"MID", 2, 3, "SUBSTR requires 2-3 arguments", "TIi", "SUBSTR requires string and integer arguments",
     text_from<substring_kernel>},
    {"CONCAT", 0, kMany, "", "t", "", text_from<concat_kernel>},
    {"CONCAT_WS", 2, kMany, "CONCAT_WS requires 2+ arguments", "t", "", text_from<concat_separated_kernel>},
    {"REPLACE", 3, 3, "", "T", kStrings, per_row<replace>},
    {"REVERSE", 1, 1, "", "T", kString, per_row<reverse>},
    {"REPEAT", 2, 2, "", "TI", kTypeError, per_row<repeat>},
    {"SPACE", 1, 1, "", "I", "SPACE requires int argument", per_row<spaces>},
    {"INSTR", 2, 2, "", "T", kStrings, per_row<position_in_characters>},
    {"LOCATE", 2, 3, "LOCATE requires 2 or 3 arguments", "TTi", kStrings, per_row<position_in_bytes>},
    {"ASCII", 1, 1, "", "T", kString, per_row<code_point>},
    {"CHR CHAR", 1, 1, "CHR requires 1 argument", "I", "CHR requires int argument", per_row<character>},
    {"SPLIT", 2, 2, "", "T", kStrings, per_row<split_into_list>},
};
// clang-format on

}  // namespace

Family string_functions() { return kStringFunctions; }

}  // namespace corvane
