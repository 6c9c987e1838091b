// The way to a foreign file, for FROM, COPY FROM and temporary tables alike.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/files/file_options.h"
#include "query/executor/files/foreign_file.h"

namespace corvane {

// As the options `filter` and `columns` leave it. Within a statement it is the same file at every mention. A value that
// proves a guess at the types wrong would not be seen by a reader that `stops_early`, so for that one the whole of a
// file that isn't large is looked through first.
Result<ForeignFilePtr> open_file(const FileSpec& spec, const Execution& execution, bool stops_early = false);

// Without columns, the objects of a JSON file of which `member` compares so with `number`, as `bind_json_count` says.
Result<ForeignFilePtr> open_json_where(const FileSpec& spec, const std::string& member, Comparison comparison,
                                       const Value& number);

// After a statement has failed with `error`: whether a guess at the types of a file was wrong. Then `open_file` gives
// the true types from now on, and the statement may be run again.
bool correct_guessed_types(const Error& error, const Execution& execution);

}  // namespace corvane
