// Views: named SELECTs, kept per database directory in `.corv_views.json` as {"views": {name: select, …}}.
//
// Names are in lower case. The file is changed under the directory's catalog lock and replaced by rename, so readers
// take no lock. A damaged file holds no views for readers, and nothing overwrites it.
#pragma once

#include "base/file.h"
#include "query/syntax_tree.h"

namespace corvane {

// The body of the view `name`, whose letter case does not count; null when there is none. Tables and views share one
// set of names, so whoever creates a table asks here first.
Result<std::shared_ptr<const SelectStatement>> find_view(const Path& directory, std::string_view name);

}  // namespace corvane
