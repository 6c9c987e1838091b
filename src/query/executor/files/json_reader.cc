#include "query/executor/files/json_reader.h"

#include "base/json_cursor.h"
#include "query/executor/files/json_document.h"
#include "query/executor/files/record_file.h"

namespace corvane {
namespace {

constexpr std::string_view kSpace = " \t\r\n";

// A fault so near the end of a text may be the end itself, in the middle of a word or an escape.
constexpr ptrdiff_t kLongestToken = 16;

// How the records follow each other: with white space between them, or as the elements of an array.
enum class Series : uint8_t { Lines, Array };

// Passes the value at the beginning of `text`. What is no valid one is left to a splitter, which tells the fault.
std::optional<JsonSplitter::Outcome> pass_value(std::span<char> text) {
  JsonCursor json({text.data(), text.size()});
  if (!json.pass_value()) return std::nullopt;
  return JsonSplitter::Outcome{text.data() + (json.position() - text.data()), {}};
}

// Hands the members of up to `most` records to `visit`. An element that is no object has none, and with `only_count` no
// record has.
void for_each_record(Series series, PieceText text, uint64_t most, bool only_count, JsonSplitter& splitter,
                     ParsedPiece& piece, FunctionRef<void(std::span<const JsonMember>)> visit) {
  char *const begin = text.bytes.data(), *const end = begin + text.bytes.size();
  const auto refuse = [&](const char* place, const auto&... reason) {
    if (text.ends_file || end - place > kLongestToken) piece.error = {concat(reason..., " at row "), piece.records};
  };
  while (piece.size < text.stop && !piece.has_enough) {
    char* const record = begin + piece.size;
    const char first = *record;
    const auto passed = only_count ? pass_value({record, end}) : std::nullopt;
    const auto [behind, fault] = passed ? *passed : splitter.split(record);
    if (!fault.empty()) return refuse(behind, "Not valid JSON: ", fault);
    char* next = skip_json_space(behind);
    if (series == Series::Lines) {
      if (first != '{') return refuse(next, "Expected JSON record to be an object, found ", json_kind_name(first));
    } else if (*next == ',') {
      next = skip_json_space(next + 1);
      if (next == end) return refuse(next, "Not valid JSON: The array does not end");
    } else if (*next == ']') {
      next = skip_json_space(next + 1);
      if (next != end) return refuse(next, "Not valid JSON: Something follows the array, which ends");
    } else {
      return refuse(next, "Not valid JSON: Missing a comma or ']' after an array element");
    }
    if (next == end && !text.ends_file) return;
    visit(first == '{' && !only_count ? splitter.members() : std::span<const JsonMember>());
    piece.size = next - begin;
    piece.has_enough = ++piece.records == most;
  }
}

size_t guess_record_start(Series series, std::span<char> bytes) {
  const std::string_view text(bytes.data(), bytes.size());
  if (series == Series::Lines) return std::min(text.find_first_not_of(kSpace, text.find('\n')), text.size());
  for (size_t brace = text.find('}'); brace != text.npos; brace = text.find('}', brace + 1)) {
    char* const comma = skip_json_space(&bytes[brace] + 1);
    if (*comma == ',' && *skip_json_space(comma + 1) == '{') return skip_json_space(comma + 1) - bytes.data();
  }
  return text.size();
}

class JsonFields final : public PieceFields {
 public:
  JsonFields(std::span<const std::string_view> keys, FieldColumns known, const std::set<std::string>& new_keys)
      : gathered(keys, known, new_keys) {}

  size_t rows() const override { return gathered.rows(); }
  uint64_t record_of(size_t row) const override { return row; }
  std::span<const Field> column(size_t index) override { return gathered.column(index); }
  bool has_new_column() const override { return gathered.has_new_key(); }

  JsonSplitter splitter;
  JsonRows gathered;
};

class JsonFormat final : public RecordFormat {
 public:
  explicit JsonFormat(Series series, std::set<std::string> new_keys = {})
      : series_(series), new_keys_(std::move(new_keys)) {}

  std::string_view row_name() const override { return kJsonRowName; }
  size_t guess_start(std::span<char> text) const override { return guess_record_start(series_, text); }

  std::unique_ptr<PieceFields> split(PieceText text, FieldColumns known, std::span<const int> wanted,
                                     uint64_t most_rows, ParsedPiece& piece) const override {
    std::vector<std::string_view> keys;
    for (const int column : wanted) keys.push_back(known[column].name);
    auto fields = std::make_unique<JsonFields>(keys, known, new_keys_);
    const bool only_count = wanted.empty() && new_keys_.empty();
    for_each_record(series_, text, most_rows, only_count, fields->splitter, piece,
                    [&](std::span<const JsonMember> members) { fields->gathered.add(members); });
    return fields;
  }

  ParsedPiece survey(PieceText text, FieldColumns, uint64_t& rows_left) const override {
    JsonSplitter splitter;
    ColumnSurvey found;
    ParsedPiece piece;
    for_each_record(series_, text, rows_left, /*only_count=*/false, splitter, piece,
                    [&](std::span<const JsonMember> members) { corvane::survey(members, found); });
    rows_left -= piece.records;
    if (piece.error) piece.error->before.insert(0, "JSON schema inference: ");
    piece.guesses = std::move(found.columns());
    return piece;
  }

  bool may_add_columns() const override { return true; }
  std::shared_ptr<const RecordFormat> with_new_columns(std::set<std::string> names) const override {
    return std::make_shared<JsonFormat>(series_, std::move(names));
  }

 private:
  Series series_;
  std::set<std::string> new_keys_;
};

Result<ExternalFilePtr> open_series(const InputFile& file, Series series, uint64_t first_record,
                                    const QueryContext& context) {
  const RecordText text{file, first_record, std::make_shared<JsonFormat>(series)};
  const bool whole = series == Series::Array;
  std::vector<FieldColumn> columns = TRY(survey(text, {}, context, whole ? std::optional(UINT64_MAX) : std::nullopt));
  if (whole) std::ranges::sort(columns, {}, &FieldColumn::name);
  return record_file(text, std::move(columns), whole);
}

}  // namespace

// Reads more and more of the beginning, until that shows what the file is.
Result<ExternalFilePtr> open_json(const FileSpec& spec, const QueryContext& context) {
  constexpr uint64_t kBytesOfValue = 64;  // what is kept of one, beside its text
  const bool has_lines = spec.format == FileFormat::JsonLines || format_of_ending(spec.path) == FileFormat::JsonLines;
  MemoryReservation held(context.budget);
  const InputFile file = TRY(InputFile::open(spec.path, "JSON"));
  TextInput input = TRY(TextInput::open(file));
  for (uint64_t size = kSmallestWindow;; size *= 8) {
    JsonText source{TRY(input.fetch(0, size))};
    FileText& text = source.text;
    char *const begin = text.bytes().data(), *const end = begin + text.bytes().size();
    char* const value = skip_json_space(begin + (text.view().starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0));
    if (value == end && text.ends_file) return read_json_document(file, std::move(source));
    source.first = *value;
    if (source.first == '[') {
      if (char* element = skip_json_space(value + 1); *element == '{')
        return open_series(file, Series::Array, element - begin, context);
    }

    if (source.first == '{' && has_lines) return open_series(file, Series::Lines, value - begin, context);

    // Before each value but the first stands a comma.
    TRY(held.resize(text.view().size() + kBytesOfValue * std::ranges::count(text.view(), ',')));
    const auto [behind, fault] = source.splitter.split(value);
    const bool is_all = fault.empty() ? skip_json_space(behind) == end : end - behind <= kLongestToken;
    if (is_all && !text.ends_file) continue;
    if (!fault.empty() || !is_all) return open_series(file, Series::Lines, value - begin, context);
    held.leave_charged();
    return read_json_document(file, std::move(source));
  }
}

}  // namespace corvane
