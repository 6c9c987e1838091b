// The fold and the rewrite of a table in memory.
#pragma once

#include "storage/on_demand/write/group_plan.h"

namespace corvane {

// `table` with those blocks built anew that are mostly deleted or changed; itself where there are none.
Result<SnapshotPtr> tidy_blocks(const SnapshotPtr& table);

// The live rows of `table` in new blocks, with the columns of `schema`.
Result<SnapshotPtr> rebuild_blocks(const TableSnapshot& table, FileSchemaPtr schema, const ColumnPlan& columns = {});

}  // namespace corvane
