// Changes to a table as a whole. They keep the promises of apply_changes.h.
//
//   fold      row groups anew behind the end → footer → header → side file removed → store removed
//   rewrite   new file → rename → side file removed → store removed
//
// Side file and store name columns by text, so they are folded before a column is renamed or dropped.
#pragma once

#include "storage/on_demand/format/header.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

class WriteScope;

// Brings buffered rows, side file and delta store into the table file, at the cost of the row groups they touch.
Status fold_table(WriteScope& scope);

// Removes all rows and keeps the schema. Ids go on where they were.
Status truncate_table(WriteScope& scope);
// The same, and writes the new rows of `changes`, whose vectors may have another dimension.
Status replace_all_rows(WriteScope& scope, const RowChanges& changes, RowId first_id);
// Whether a column of `rows` has vectors of another dimension than the table, where also deleted rows count.
bool has_other_dimension(const TableSnapshot& table, const Batches& rows);

// A new footer. `schema` has the table's columns at their places and with their types, and may have further ones
// behind them, which are NULL in the stored rows. Names and constraints are free.
Status change_schema(WriteScope& scope, FileSchema schema);

Status add_column(WriteScope& scope, SchemaColumn column);
// `schema` with the column renamed, in its derivations too; refuses a name that is missing or taken.
Result<FileSchema> with_column_renamed(FileSchema schema, std::string_view name, std::string_view new_name);

// Refuses the source of a companion. A companion takes its derivation along.
Status drop_column(WriteScope& scope, std::string_view name);

// Adds `target` as a quantised companion of `source`, filled for every row.
Status add_companion(WriteScope& scope, std::string_view source, std::string_view target, VectorCodec codec);

// False, and nothing changes, when the table has rows.
Result<bool> set_compression(WriteScope& scope, Compression compression);
Compression compression_of(const TableSnapshot& table);

}  // namespace corvane
