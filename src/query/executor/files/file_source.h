// The way to a external file, for FROM, COPY FROM and temporary tables alike.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/files/external_file.h"
#include "query/executor/files/file_options.h"

namespace corvane {

// What the first rows of a text file don't tell. Where it matters, the whole file is looked through before it is read;
// but of a large one, no reader that stops early has to wait for that.
struct FileNeeds {
  bool stops_early = false;  // a LIMIT may leave rows unread, and so the value that proves a guess at the types wrong
  // Of the columns that only later rows of JSON Lines have, a query may name some; `SELECT *` shows those of the rows
  // that it reads; and beside other sources a name may mean one.
  enum class Columns : uint8_t { Named, Shown, All } columns = Columns::Named;
};

// As the options `filter` and `columns` leave it. Within a statement it is the same file at every mention.
Result<ExternalFilePtr> open_file(const FileSpec& spec, const Execution& execution, FileNeeds needs);

// Without columns, the objects of a JSON file of which a member compares so with `number`, as `bind_json_count` says.
// Its name is `reference`, or what stands there behind the last dot.
Result<ExternalFilePtr> open_json_where(const FileSpec& spec, const std::string& reference, Comparison comparison,
                                        const Value& number, const QueryContext& context);

// After a statement has failed with `error`: whether a guess at the types or columns of a file was wrong. Then
// `open_file` gives the true ones from now on, and the statement may be run again.
bool correct_guesses(const Error& error, const Execution& execution);

}  // namespace corvane
