#include "query/executor/files/file_options.h"

#include "base/unicode.h"
#include "data/text_value.h"

namespace corvane {
namespace {

using enum FileFormat;

Result<bool> parse_bool_option(std::string_view key, std::string_view value) {
  if (const std::optional<bool> truth = parse_boolean(value)) return *truth;
  return invalid_input("The option '", key, "' is true or false, and not '", value, '\'');
}

std::string_view given_delimiter(const OptionList& options) {
  for (const auto& [key, value] : options) {
    if (key == "sep" || key == "delim" || key == "delimiter") return value;
  }
  return {};
}

}  // namespace

Result<FileSpec> table_function_for_file(const std::string& path) {
  if (const std::optional<FileFormat> format = format_of_ending(path)) return FileSpec{path, *format};
  return unsupported("Unsupported file format for '", path,
                     "'. Supported: .csv, .tsv, .txt, .json, .jsonl, .ndjson, .parquet, .csv.gz");
}

Result<FileSpec> file_of(const from::TableFunction& function) {
  const std::string name = ascii_upper(function.func);
  if (name == "READ_CSV") return FileSpec{function.file, Csv, function.options};
  if (name == "READ_JSON") return FileSpec{function.file, Json, function.options};
  if (name == "READ_PARQUET") return FileSpec{function.file, Parquet, function.options};
  return unsupported("Unknown table function: ", name);
}

Status check_options(const FileSpec& file, FileUse use) {
  std::vector<std::string> known;
  if (file.format == Csv || file.format == Tsv) known = {"sep", "delim", "delimiter", "header"};
  if (use == FileUse::Read) known.insert(known.end(), {"on_bad_lines", "ignore_errors"});
  if (use == FileUse::Read && !is_json(file.format)) known.insert(known.end(), {"filter", "columns"});
  for (const auto& [key, value] : file.options) {
    if (std::ranges::count(known, key) == 0) {
      return invalid_input("Unknown option '", key, "' for the file '", file.path, '\'',
                           known.empty() ? "" : "; it takes " + join(known, ", "));
    }
  }
  const BadLineMode bad_lines = TRY(parse_bad_line_mode(file.options));
  if (bad_lines != BadLineMode::Error && file.format != Csv && file.format != Tsv) {
    return invalid_input("Bad lines can be passed over in CSV files only, and '", file.path, "' is none");
  }
  return {};
}

const std::string* find_option(const OptionList& options, std::string_view key) {
  const auto found = std::ranges::find(options, key, &OptionList::value_type::first);
  return found == options.end() ? nullptr : &found->second;
}

Result<bool> has_header(const OptionList& options) {
  const std::string* value = find_option(options, "header");
  return value ? parse_bool_option("header", *value) : true;
}

Result<std::string> delimiter_of(const FileSpec& file) {
  const std::string_view given = first_characters(given_delimiter(file.options), 1);
  if (given.empty() || sniffs_delimiter(file)) {
    return file.format == Tsv || format_of_ending(file.path) == Tsv ? "\t" : ",";
  }
  if (given_delimiter(file.options) == "\\t") return "\t";  // as a tab is written, though SQL's texts have no escapes
  if (given == "\"" || given == "\n" || given == "\r" || given[0] == '\0' || std::string_view("null").contains(given)) {
    return invalid_input("The delimiter cannot be a double quote, a line break, NUL or a letter of 'null'");
  }
  return std::string(given);
}

bool sniffs_delimiter(const FileSpec& file) {
  const std::string_view given = given_delimiter(file.options);
  return given.empty() ? file.format == Csv && ending_of(file.path) == "txt" : equals_ignoring_case(given, "auto");
}

Result<BadLineMode> parse_bad_line_mode(const OptionList& options) {
  for (const auto& [key, value] : options) {
    if (equals_ignoring_case(key, "ignore_errors") && TRY(parse_bool_option(key, value))) return BadLineMode::Skip;
  }
  for (const auto& [key, value] : options) {
    if (!equals_ignoring_case(key, "on_bad_lines")) continue;
    if (equals_ignoring_case(value, "error")) return BadLineMode::Error;
    if (equals_ignoring_case(value, "skip")) return BadLineMode::Skip;
    if (equals_ignoring_case(value, "warn")) return BadLineMode::Warn;
    return invalid_input("on_bad_lines must be 'error', 'skip', or 'warn'");
  }
  return BadLineMode::Error;
}

}  // namespace corvane
