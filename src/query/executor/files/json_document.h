// A JSON document that is no array of objects, as a table. The first of these shapes that fits decides:
//
//   {"a": {"0": 1, "1": 2}, "b": {…}}             each member is a column, keyed by row numbers
//   {"columns": ["a", "b"], "data": [[1, 2], …]}  names, and rows by position
//   {"0": {"a": 1}, "1": {"a": 2}}                each member is a row, keyed by its number
//   {"a": 1, "b": 2}                              one row
#pragma once

#include "query/executor/files/external_file.h"
#include "query/executor/files/input_file.h"
#include "query/executor/files/json_values.h"

namespace corvane {

inline constexpr std::string_view kJsonRowName = "JSON row ";

// The text of one value, which has been split.
struct JsonText {
  FileText text;
  char first = '[';  // its first byte; no value at all is as an empty array
  JsonSplitter splitter;
};

Result<ExternalFilePtr> read_json_document(const InputFile& file, JsonText source);

}  // namespace corvane
