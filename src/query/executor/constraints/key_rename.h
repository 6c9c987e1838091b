// Renaming a column that foreign keys of other tables name.
//
// Parent and children are separate files, and the rename happens with the parent's. Until the last child has followed,
// `<parent>.corv.rename` says what the old name has become:
//
//   u16 + old name   u16 + new name
//
// After a kill it stays until the parent's columns are next changed.
#pragma once

#include "query/ast/syntax_tree.h"
#include "txn/table_locks.h"

namespace corvane {

// The name that the column which `key` refers to has in `parent` now.
Result<std::string> referenced_column(const TableSnapshot& parent, const ForeignKey& key);

// Whether any foreign key in `schema`, which is that of `child`, named the column.
bool rename_in_foreign_keys(FileSchema& schema, const Path& child, const Path& parent,
                            const alter::RenameColumn& rename);

// `rename_in_parent`, and the same in the keys of `children`. `locks` hold them all.
Status rename_with_children(const TablePtr& parent, std::span<const TablePtr> children, TableLocks& locks,
                            const alter::RenameColumn& rename, FunctionRef<Status()> rename_in_parent);

Result<bool> has_interrupted_rename(const TableBackend& parent);
Status finish_interrupted_rename(const TablePtr& parent, std::span<const TablePtr> children, TableLocks& locks);

}  // namespace corvane
