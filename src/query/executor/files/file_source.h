// The way to an external file, for FROM, COPY FROM and temporary tables alike.
//
// A text file tells its columns and types only by its rows. A statement that reads all of them begins with what the first
// ones show. If it fails, the whole file is surveyed, and where that shows other columns or types, the statement runs
// again. One that may stop early would never notice a wrong guess, so there the survey comes first.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/files/external_file.h"
#include "query/executor/files/file_options.h"

namespace corvane {

struct FileNeeds {
  bool stops_early = false;  // a LIMIT may leave rows unread
  // Of the columns that only later rows of JSON Lines have, a query may name some; `SELECT *` shows those of the rows
  // that it reads; and beside other sources a name may mean one.
  enum class Columns : uint8_t { Named, Shown, All } columns = Columns::Named;
  // Those that the query takes for something else as long as no row has them.
  std::set<std::string> disputed = {};
};

// A file as its mention in a statement shows it.
struct FileSource {
  explicit FileSource(ExternalFilePtr file);

  // The rows of some of its columns. `request` may have a filter of its own.
  Result<SourcePtr> scan(ScanRequest request) const;

  ExternalFilePtr file;
  std::vector<int> columns;  // which the option `columns` has left
  ScanPredicate filter;      // of the option `filter`
};

// Within a statement it is the same file at every mention.
Result<FileSource> open_file(const FileSpec& spec, const Execution& execution, FileNeeds needs);

// After a statement has failed with `error`: whether a guess at the types or columns of a file was wrong. Then
// `open_file` gives the true ones from now on, and the statement may be run again.
bool correct_guesses(const Error& error, const Execution& execution);

// Compares the values of a column of texts that spell numbers, or of Booleans as 1 and 0, by true value; no other text
// passes.
Result<ScanPredicate> spelled_numbers(int column, Comparison comparison, const Value& number);

}  // namespace corvane
