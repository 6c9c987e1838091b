// Views: named SELECTs, kept per database directory in `.corv_views.json` as {"views": {name: select, …}}.
//
// Names are in lower case. The file is changed under the directory's catalog lock and replaced by rename, so readers
// take no lock. A damaged file holds no views for readers, and nothing overwrites it.
#pragma once

#include "base/file.h"
#include "base/functional.h"
#include "query/ast/syntax_tree.h"
#include "query/ast/tree_json.h"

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

// Puts the bodies of views in place of their names in `query`, for one that is to be stored.
Status expand_views(SqlStatement& query, const SessionState& state);

// Changes the views of the session's database under the catalog lock. `change` returns whether it has changed any.
Status change_views(const SessionState& state, FunctionRef<Result<bool>(ViewMap&)> change);

}  // namespace corvane
