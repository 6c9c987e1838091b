#include "query/executor/utility/show.h"

#include "query/executor/context/table_names.h"
#include "storage/engine/database.h"

namespace corvane {
namespace {

// A folder that has only been made, or that belongs to somebody else, is not shown.
Result<bool> holds_database(const Path& directory) {
  if (is_memory_path(directory)) return !TRY(list_tables(directory)).empty();
  bool has_catalog = false;
  for (const DirectoryEntry& entry : TRY(list_directory(directory))) {
    if (!entry.is_directory && (entry.name.ends_with(kTableExtension) || entry.name == "fts_config.json")) return true;
    has_catalog |= entry.name == ".corv_tables";
  }
  return has_catalog && !TRY(list_tables(directory)).empty();
}

using Rows = std::vector<std::vector<Value>>;

Result<QueryOutput> list_of(const std::string& column, const Names& names) {
  Rows rows;
  for (const std::string& name : names) rows.push_back({Value::string(name)});
  return QueryOutput::of_rows(arrow::schema({arrow::field(column, arrow::utf8(), false)}), rows);
}

Result<QueryOutput> describe(std::string_view name, const Execution& execution) {
  const SnapshotPtr table = TRY(TRY(resolve_table(name, *execution.state))->snapshot());
  Rows rows;
  for (const SchemaColumn& column : table->schema()->columns) {
    rows.push_back({Value::string(column.name), Value::string(std::string(name_of(info(column.type).reported)))});
  }
  return QueryOutput::of_rows(arrow::schema({arrow::field("column_name", arrow::utf8(), false),
                                             arrow::field("data_type", arrow::utf8(), false)}),
                              rows);
}

}  // namespace

Result<QueryOutput> run(const statement::ShowTables&, Execution& execution) {
  return list_of("table_name", TRY(list_tables(execution.state->directory)));
}

Result<QueryOutput> run(const statement::ShowDatabases&, Execution& execution) {
  const Path& root = execution.state->root;
  Names databases = {"main"};
  for (std::string& name : list_databases(root)) {
    if (name != kDefaultDatabase && is_valid_utf8(name) && TRY(holds_database(root / name))) {
      databases.push_back(std::move(name));
    }
  }
  std::ranges::sort(databases);
  return list_of("database_name", databases);
}

Result<QueryOutput> run(const statement::ShowColumns& show, Execution& execution) {
  return describe(show.table, execution);
}

Result<QueryOutput> run(const statement::Describe& show, Execution& execution) {
  return describe(show.table, execution);
}

}  // namespace corvane
