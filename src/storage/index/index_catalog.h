// The definitions of a table's secondary indexes, `indexes/<table>.idxcat`.
//
// Little-endian; a text or list stands behind its u64 length. A list of entries, each:
//
//   text name   text name again   text first column   u32 kind   u8 unique   u32 type of the first column
//   i64 seconds since 1970   list of text: all columns   u8 key format (older files lack it)
//
// A table in memory keeps its catalog with its state.
#pragma once

#include "base/functional.h"
#include "storage/index/key_changes.h"
#include "storage/table/table_backend.h"

namespace corvane {

enum class IndexKind : uint8_t { BTree, Hash };

struct IndexMeta {
  std::string name;
  IndexKind kind;
  bool unique;
  DataType data_type;
  int64_t created_at;
  std::vector<std::string> columns;  // at least one
  uint8_t key_format;                // 1 for several columns, unless the entry is from an older file

  // For a schema that has them all.
  KeyColumns key_columns(const FileSchema& schema) const;
  Path file_path(const Path& table) const;
};

using IndexCatalog = std::vector<IndexMeta>;

// Every column that it names is in `schema`; a catalog of which that can't be said is damaged.
Result<IndexCatalog> read_index_catalog(TableBackend& table, const FileSchema& schema);
// For a schema that may be from before or after the catalog: without the indexes whose columns it lacks.
Result<IndexCatalog> read_index_catalog_for_any_state(TableBackend& table, const FileSchema& schema);
// Reads the catalog under the lock, and first ends a change of columns that was interrupted.
Result<IndexCatalog> read_index_catalog(WriteScope& scope);

Status write_index_catalog(WriteScope& scope, const IndexCatalog& catalog);

// Calls `change`, which renames or drops a column, and makes `next` the catalog with it. `next` is written first, to
// `<table>.idxcat.next`, and counts from the moment in which the catalog no longer fits the table.
Status change_columns_with_catalog(WriteScope& scope, const IndexCatalog& next, FunctionRef<Status()> change);

Path index_directory(const Path& table);

// The catalog and the index files, which are found by their names, since the catalog may be damaged.
Status remove_indexes(const Path& table);

}  // namespace corvane
