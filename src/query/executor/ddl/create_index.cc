#include "query/executor/ddl/create_index.h"

#include "base/calendar.h"
#include "query/executor/context/table_names.h"
#include "storage/engine/database.h"
#include "storage/index/index_maintenance.h"
#include "storage/table_paths.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

Result<IndexKind> index_kind(const OptionalName& word) {
  if (!word || word == "HASH") return IndexKind::Hash;
  if (word == "BTREE" || word == "B-TREE" || word == "B_TREE") return IndexKind::BTree;
  return invalid_input("Unknown index type: ", *word, ". Use HASH or BTREE");
}

// Two names with one file are one index.
Result<OptionalName> find_index(const KeyedTable& table, std::string_view name) {
  const IndexCatalogPtr indexes = TRY(table.secondary_indexes());
  for (const IndexMeta& index : *indexes) {
    if (sanitized_name(index.name) == sanitized_name(name)) return index.name;
  }
  return std::nullopt;
}

}  // namespace

Result<QueryOutput> run(const statement::CreateIndex& create, Execution& execution) {
  if (create.columns.empty()) return invalid_input("CREATE INDEX requires at least one column");
  const IndexKind kind = TRY(index_kind(create.index_type));
  const TablePtr table = TRY(resolve_table(create.table, *execution.state));
  TableLocks locks = TRY(TableLocks::take(table, execution.state->durability));
  const KeyedTable& before = locks.before(table);
  if (TRY(find_index(before, create.name))) {
    if (create.if_not_exists) return QueryOutput::affected(0);
    return invalid_input("Index '", create.name, "' already exists on table '", create.table, "'");
  }
  const FileSchema& schema = before.schema();
  for (const std::string& column : create.columns) {
    if (!schema.column_index(column)) return not_found("Column '", column, "' not found in table '", create.table, "'");
  }
  TRY(create_index(locks.scope(table),
                   {.name = create.name,
                    .kind = kind,
                    .unique = create.unique,
                    .data_type = info(schema.columns[*schema.column_index(create.columns[0])].type).reported,
                    .created_at = now_micros() / 1'000'000,
                    .columns = create.columns,
                    .key_format = create.columns.size() > 1}));
  return QueryOutput::affected(before.snapshot()->row_count());
}

Result<QueryOutput> run(const statement::DropIndex& drop, Execution& execution) {
  const Result<TablePtr> table = resolve_table(drop.table, *execution.state);
  if (table || table.error().kind != ErrorKind::NotFound) {
    TableLocks locks = TRY(TableLocks::take(TRY(table), execution.state->durability));
    if (const OptionalName name = TRY(find_index(locks.before(*table), drop.name))) {
      TRY(drop_index(locks.scope(*table), *name));
      return QueryOutput::affected(0);
    }
  }
  if (!drop.if_exists) return not_found("Index '", drop.name, "' not found on table '", drop.table, "'");
  return QueryOutput::affected(0);
}

Result<std::string> table_with_index(std::string_view index, const SessionState& state) {
  OptionalName found;
  for (std::string& name : TRY(list_tables(state.directory))) {
    const Result<KeyedTable> table = KeyedTable::of(TRY(open_table(state.root, state.directory, name)));
    if (!table && table.error().kind == ErrorKind::NotFound) continue;  // it has been dropped meanwhile
    if (!TRY(find_index(TRY(table), index))) continue;
    if (found) return invalid_input("Tables '", *found, "' and '", name, "' have an index '", index, "': add ON table");
    found = std::move(name);
  }
  if (!found) return not_found("Index '", index, "' does not exist");
  return *std::move(found);
}

Result<QueryOutput> run(const statement::Reindex& reindex, Execution& execution) {
  const TablePtr table = TRY(resolve_table(reindex.table, *execution.state));
  TableLocks locks = TRY(TableLocks::take(table, execution.state->durability));
  return QueryOutput::affected(TRY(rebuild_indexes(locks.scope(table))));
}

}  // namespace corvane
