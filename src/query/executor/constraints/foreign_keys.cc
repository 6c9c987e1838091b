#include "query/executor/constraints/foreign_keys.h"

#include <set>

#include "query/executor/constraints/key_rename.h"
#include "storage/catalog/catalog.h"
#include "storage/engine/database.h"
#include "storage/on_demand/format/schema_bytes.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

// Who was created with a foreign key to whom in one directory. It holds as long as the catalog does.
struct References {
  ForkSafeMutex mutex;
  std::optional<uint64_t> catalog_version;
  std::multimap<std::string, Path> children;  // by the path of the parent
};

// By the stems of their files.
Result<std::set<std::string>> tables_in(const Path& directory) {
  std::set<std::string> tables;
  if (is_temporary_directory(directory)) {
    for (const DirectoryEntry& entry :
         is_memory_path(directory) ? std::vector<DirectoryEntry>() : TRY(list_directory(directory))) {
      if (entry.name.ends_with(kTableExtension)) tables.insert(table_name_of_path(entry.name));
    }
    return tables;
  }
  for (const std::string& name : TRY(database_state(directory)->catalog()->taken_names())) {
    tables.insert(sanitized_name(name));
  }
  return tables;
}

Result<std::multimap<std::string, Path>> read_references(const Path& directory) {
  const std::unordered_map<std::string, std::string> recorded = TRY(database_state(directory)->catalog()->schemas());
  std::set<std::string> tables = TRY(tables_in(directory));
  // One that is being created has its record, which raises the catalog's version, before it is listed.
  for (const auto& [table, schema] : recorded) tables.insert(table);
  const auto path_of = [&](const std::string& table) { return directory / concat(table, kTableExtension); };
  // As the table was created, if that is on record; opening it costs many times as much. A table that is withdrawn has an
  // empty record, which is no definition.
  const auto definition_of = [&](const std::string& table) -> Result<FileSchema> {
    const auto record = recorded.find(table);
    if (record != recorded.end()) return parse_schema(as_bytes(record->second));
    return *TRY(open_table(path_of(table))->snapshot())->schema();
  };
  std::multimap<std::string, Path> children;
  for (const std::string& table : tables) {
    const Result<FileSchema> schema = definition_of(table);
    // A damaged neighbour doesn't stop every DELETE. One that only can't be read now would be passed over for good.
    constexpr ErrorKind kOfItself[] = {ErrorKind::InvalidData, ErrorKind::UnexpectedEof, ErrorKind::NotFound};
    if (!schema && std::ranges::count(kOfItself, schema.error().kind) > 0) continue;
    if (!TRY(schema).has_foreign_keys()) continue;
    const Path path = path_of(table);
    std::set<std::string> parents;
    for (const SchemaColumn& column : schema->columns) {
      if (column.constraints.foreign_key) parents.insert(parent_path(path, *column.constraints.foreign_key));
    }
    for (const std::string& parent : parents) children.emplace(parent, path);
  }
  return children;
}

Result<std::vector<TablePtr>> tables_created_with_key_to(TableBackend& table) {
  const Path directory = table.path().parent_path();
  const std::shared_ptr<DatabaseState> database = database_state(directory);
  const uint64_t version = TRY(database->catalog()->version());
  const auto references = database->slot<References>();
  std::unique_lock lock(references->mutex);
  if (references->catalog_version != version || is_temporary_directory(directory)) {
    lock.unlock();
    std::multimap<std::string, Path> children = TRY(read_references(directory));
    lock.lock();
    references->children = std::move(children);
    references->catalog_version = version;
  }
  std::vector<TablePtr> tables;
  const auto [first, end] = references->children.equal_range(table.path().native());
  for (auto entry = first; entry != end; ++entry) tables.push_back(open_table(entry->second));
  return tables;
}

// Whether a column of `child` refers to `parent`. One that can't be read may have such a column.
bool may_refer_to(TableBackend& child, const Path& parent) {
  const Result<SnapshotPtr> present = child.snapshot();
  return !present || std::ranges::any_of((*present)->schema()->columns, [&](const SchemaColumn& column) {
    const std::optional<ForeignKey>& key = column.constraints.foreign_key;
    return key && parent_path(child.path(), *key) == parent;
  });
}

// The first row of `values` that is not NULL, and of which `wanted` holds.
std::optional<int64_t> find_value(const ArrayPtr& values, FunctionRef<bool(Key)> wanted) {
  KeyList keys;
  keys.add({values}, RowId{0}, KeyList::Nulls::Skip);
  for (size_t position = 0; position < keys.size(); ++position) {
    if (wanted(keys.key(position))) return keys.id(position);
  }
  return std::nullopt;
}

// The first row of `values` that `column` of `parent` lacks. Values of two types are never equal.
Result<std::optional<int64_t>> first_orphan(const KeyedTable& parent, std::string_view column, const ArrayPtr& values) {
  const std::optional<size_t> position = parent.schema().column_index(column);
  if (column == kIdColumn && values->type_id() == arrow::Type::INT64) {
    return find_value(values,
                      [&](Key key) { return !parent.snapshot()->locate(integer_of(key)).value_or(std::nullopt); });
  }
  if (!position || !parent.type_of(*position)->Equals(logical_type(values->type()))) {
    return find_value(values, [](Key) { return true; });
  }
  const KeyIndexPtr index = TRY(parent.index_for({*position}, {{values}}));
  return find_value(values, [&](Key key) { return !index->find(key); });
}

// The values of a parent's column in the rows `ids`.
Result<ArrayPtr> parent_values(const KeyedTable& parent, std::optional<size_t> column, const RowIds& ids) {
  if (!column) return make_array(arrow::int64(), ids);
  return TRY(stored_cells(*parent.snapshot(), ids, {*column}))[0];
}

}  // namespace

Status validate_foreign_keys(const FileSchema& schema, const Path& path) {
  for (const SchemaColumn& column : schema.columns) {
    const std::optional<ForeignKey>& key = column.constraints.foreign_key;
    if (!key) continue;
    const Path parent = parent_path(path, *key), directory = path.parent_path();
    if (TRY(table_path(directory, directory, key->table)) != parent) {
      return invalid_input("FOREIGN KEY of column '", column.name, "': '", key->table, "' is in another database");
    }
    const Result<SnapshotPtr> stored = parent == path ? SnapshotPtr() : open_table(parent)->snapshot();
    if (!stored && has_corv_tmp_entry(path)) {
      return invalid_input("FOREIGN KEY of column '", column.name, "': '", key->table, "' is no temporary table");
    }
    if (!stored) continue;
    const FileSchema& columns = *stored ? *(*stored)->schema() : schema;
    const std::string name = *stored ? TRY(referenced_column(**stored, *key)) : key->column;
    const std::optional<size_t> position = columns.column_index(name);
    if (!position && name != kIdColumn) {
      return invalid_input("FOREIGN KEY of column '", column.name, "': table '", key->table, "' has no column '", name,
                           "'");
    }
    const ColumnType type = position ? columns.columns[*position].type : ColumnType::Int64;
    if (!logical_type(arrow_type_of(type))->Equals(logical_type(arrow_type_of(column.type)))) {
      return invalid_input("FOREIGN KEY of column '", column.name, "': it is ", sql_name_of(info(column.type).reported),
                           ", but ", key->table, ".", name, " is ", sql_name_of(info(type).reported));
    }
  }
  return {};
}

Result<std::vector<TablePtr>> referring_tables(TableBackend& table) {
  std::vector<TablePtr> tables = TRY(tables_created_with_key_to(table));
  std::erase_if(tables, [&](const TablePtr& child) { return !may_refer_to(*child, table.path()); });
  return tables;
}

Status check_no_reference(TableBackend& table, std::string_view action) {
  for (const TablePtr& child : TRY(referring_tables(table))) {
    if (child.get() == &table || !TRY(child->exists())) continue;
    return invalid_input("Cannot ", action, " '", table_name_of_path(table.path()), "': a foreign key of '",
                         table_name_of_path(child->path()), "' refers to it");
  }
  return {};
}

Failure ForeignKeys::Child::refusal(std::string_view action, const KeyedTable& parent, std::string_view reason) const {
  return invalid_input("FOREIGN KEY constraint violated: cannot ", action, " '",
                       table_name_of_path(parent.table()->path()), "' — ", reason, " by '",
                       table_name_of_path(after.table()->path()), ".", after.schema().columns[column].name, "'");
}

Result<KeyedTable> ForeignKeys::after(const TablePtr& table) {
  for (Write& write : writes_) {
    if (write.before.table() != table) continue;
    if (!write.after)
      write.after = TRY(write.before.with_changes(*write.changes, write.before.snapshot()->next_row_id()));
    return *write.after;
  }
  return KeyedTable::of(table);
}

Status ForeignKeys::check_parents(const KeyedTable& table, const RowChanges& changes, uint64_t rows_before) {
  for (size_t column = 0; column < table.schema().columns.size(); ++column) {
    const SchemaColumn& definition = table.schema().columns[column];
    const std::optional<ForeignKey>& key = definition.constraints.foreign_key;
    if (!key) continue;
    const auto orphan_in = [&](const ArrayPtr& values) -> Result<std::optional<int64_t>> {
      if (values->null_count() == values->length()) return std::nullopt;
      const TablePtr parent = open_table(parent_path(table.table()->path(), *key));
      if (!TRY(parent->exists())) return not_found("FOREIGN KEY: referenced table '", key->table, "' does not exist");
      const KeyedTable state = TRY(after(parent));
      return first_orphan(state, TRY(referenced_column(*state.snapshot(), *key)), values);
    };
    const auto violation = [&](const auto&... place) {
      return invalid_input("FOREIGN KEY constraint violated: value in column '", definition.name, "' not found in ",
                           key->table, ".", key->column, place...);
    };
    uint64_t first_row = rows_before + 1;
    for (const BatchPtr& rows : changes.new_rows) {
      if (const auto row = TRY(orphan_in(rows->column(column)))) return violation(" (row ", first_row + *row, ")");
      first_row += rows->num_rows();
    }
    for (const CellChanges& changed : changes.changed) {
      if (!touches(changed, {column})) continue;
      if (TRY(orphan_in(TRY(finished_cells(*table.snapshot(), changed, {column}))[0]))) return violation();
    }
  }
  return {};
}

Result<std::vector<ForeignKeys::Child>> ForeignKeys::children(const KeyedTable& table,
                                                              FunctionRef<bool(std::string_view)> matters) {
  std::vector<Child> found;
  for (const TablePtr& child : TRY(tables_created_with_key_to(*table.table()))) {
    const Result<SnapshotPtr> present = child->snapshot();
    if (!present && present.error().kind == ErrorKind::NotFound) continue;
    const std::vector<SchemaColumn>& columns = TRY(present)->schema()->columns;
    for (size_t column = 0; column < columns.size(); ++column) {
      const std::optional<ForeignKey>& key = columns[column].constraints.foreign_key;
      if (!key || parent_path(child->path(), *key) != table.table()->path()) continue;
      const std::string parent_column = TRY(referenced_column(*table.snapshot(), *key));
      if (!matters(parent_column)) continue;
      Result<KeyedTable> state = after(child);
      if (!state && state.error().kind == ErrorKind::NotFound) break;  // dropped since the look at its columns
      if (const auto position = TRY(state).schema().column_index(columns[column].name)) {
        found.push_back({std::move(*state), *position, parent_column});
      }
    }
  }
  return found;
}

Status ForeignKeys::check_children(const KeyedTable& table, const RowChanges& changes) {
  if (changes.deleted.empty() && changes.changed.empty()) return {};
  const auto loses_values = [&](std::string_view name) {
    const std::optional<size_t> column = table.schema().column_index(name);
    if (!column) return name == kIdColumn && !changes.deleted.empty();
    const auto writes_column = [&](const CellChanges& changed) { return touches(changed, {*column}); };
    return !changes.deleted.empty() || std::ranges::any_of(changes.changed, writes_column);
  };
  for (const Child& child : TRY(children(table, loses_values))) {
    const std::optional<size_t> column = table.schema().column_index(child.parent_column);
    KeyChanges keys{.leaving = changes.deleted};
    if (column) keys = TRY(KeyChanges::of(*table.snapshot(), changes, 0, {*column}, KeyList::Nulls::Skip));
    const ArrayPtr values = TRY(parent_values(table, column, keys.leaving));
    if (!child.after.type_of(child.column)->Equals(logical_type(values->type()))) continue;

    const KeyIndex returning = KeyIndex(table.table()->path()).with({}, std::move(keys.entering));
    const KeyIndexPtr held = TRY(child.after.index_for({child.column}, {{values}}));
    const auto is_missed = [&](Key key) { return held->find(key) && !returning.find(key); };
    if (!find_value(values, is_missed)) continue;

    if (find_value(TRY(parent_values(table, column, changes.deleted)), is_missed)) {
      return child.refusal("delete from", table, "value referenced");
    }
    // A cell may change as long as another row keeps its value.
    const KeyIndexPtr stored = TRY(table.index_for({*column}, {{values}}));
    if (find_value(values, [&](Key key) { return is_missed(key) && !stored->find(key, keys.leaving); })) {
      return child.refusal("update", table, "value referenced");
    }
  }
  return {};
}

Status ForeignKeys::check_no_children(const KeyedTable& table) {
  for (const Child& child : TRY(children(table, [](std::string_view) { return true; }))) {
    if (child.after.table() == table.table()) continue;
    const ScanPredicate holds_value = ScanPredicate::test(child.column + 1, ColumnPredicate::is_null().negated());
    const SourcePtr rows = TRY(scan(child.after.snapshot(), {.columns = {0}, .filter = holds_value, .row_bound = 1}));
    if (!TRY(collect(*rows, QueryContext(), 1)).empty()) return child.refusal("delete from", table, "referenced");
  }
  return {};
}

}  // namespace corvane
