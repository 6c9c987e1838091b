// Views: named SELECTs, kept per database directory in `.corv_views.json` as {"views": {name: select, …}}.
//
// Names are in lower case. The file is changed under the directory's catalog lock and replaced by rename, so readers
// take no lock. A damaged file holds no views for readers, and nothing overwrites it.
#pragma once

#include "base/file.h"
#include "query/syntax_tree.h"

namespace corvane {

struct SessionState;

// The body of the view `name`, whose letter case does not count; null when there is none. Tables and views share one
// set of names, so whoever creates a table asks here first.
Result<std::shared_ptr<const SelectStatement>> find_view(const Path& directory, std::string_view name);

// Fails, naming the file, while the views of `directory` cannot be read.
Status check_views(const Path& directory);

// The view `name` as a query in which no view is left; null when there is none. Fails when it needs itself, or grows
// beyond the limits of a syntax tree.
Result<std::shared_ptr<const SqlStatement>> expand_view(std::string_view name, const SessionState& state);

}  // namespace corvane
