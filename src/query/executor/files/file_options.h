// The options that statements give for a file. Of two with the same key the first counts.
#pragma once

#include "base/result.h"
#include "query/ast/syntax_tree.h"
#include "query/parser/file_format.h"

namespace corvane {

// A file as a statement names it.
struct FileSpec {
  std::string path;
  FileFormat format;
  OptionList options;
  bool operator==(const FileSpec&) const = default;
};

// The file of `FROM 'path'`, whose ending tells its format.
Result<FileSpec> table_function_for_file(const std::string& path);
// The file of READ_CSV, READ_JSON or READ_PARQUET.
Result<FileSpec> file_of(const from::TableFunction& function);

enum class FileUse : uint8_t { Read, Write };
// Fails for an option that would have no effect.
Status check_options(const FileSpec& file, FileUse use);

// Null when there is none.
const std::string* find_option(const OptionList& options, std::string_view key);

Result<bool> has_header(const OptionList& options);

// One character: the option's first, else a tab for the format TSV and a path that ends in ".tsv", else a comma.
Result<std::string> delimiter_of(const FileSpec& file);
// Whether the reader is to guess the delimiter from the text: on demand, and by default where the path ends in ".txt".
bool sniffs_delimiter(const FileSpec& file);

// What becomes of a row with too many or too few fields.
enum class BadLineMode : uint8_t { Error, Skip, Warn };
Result<BadLineMode> parse_bad_line_mode(const OptionList& options);

}  // namespace corvane
