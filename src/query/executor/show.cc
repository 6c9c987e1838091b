#include "query/executor/show.h"

#include "query/executor/statements.h"
#include "query/executor/table_names.h"
#include "storage/database.h"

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

Result<QueryOutput> describe(std::string_view name, const Execution& execution) {
  const SnapshotPtr table = TRY(TRY(resolve_table(name, *execution.state))->snapshot());
  Names names, types;
  for (const SchemaColumn& column : table->schema()->columns) {
    names.push_back(column.name);
    types.emplace_back(name_of(info(column.type).reported));
  }
  return text_output({{"column_name", std::move(names)}, {"data_type", std::move(types)}});
}

}  // namespace

Result<QueryOutput> text_output(const std::vector<std::pair<std::string, Names>>& columns) {
  arrow::FieldVector fields;
  arrow::ArrayVector arrays;
  for (const auto& [name, texts] : columns) {
    arrow::StringBuilder builder;
    TRY(builder.AppendValues(texts));
    arrays.push_back(TRY(builder.Finish()));
    fields.push_back(arrow::field(name, arrow::utf8(), false));
  }
  return QueryOutput(
      make_batch(arrow::schema(std::move(fields)), std::ssize(columns.front().second), std::move(arrays)));
}

Result<QueryOutput> run(const statement::ShowTables&, Execution& execution) {
  Names tables = TRY(list_tables(execution.state->directory));
  return text_output({{"table_name", std::move(tables)}});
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
  return text_output({{"database_name", std::move(databases)}});
}

Result<QueryOutput> run(const statement::ShowColumns& show, Execution& execution) {
  return describe(show.table, execution);
}

Result<QueryOutput> run(const statement::Describe& show, Execution& execution) {
  return describe(show.table, execution);
}

}  // namespace corvane
