#include "query/executor/ddl/create_fts_index.h"

#include "query/executor/context/table_names.h"
#include "storage/engine/database.h"
#include "storage/fts/fts_index.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

Result<QueryOutput> status(const auto&... pieces) {
  return QueryOutput::of_rows(fts_status_schema(), {{Value::string(concat(pieces...))}});
}

using Rows = std::vector<std::vector<Value>>;

Status add_rows(const Path& directory, const std::string& database, Rows& rows) {
  const Result<FtsConfigPtr> config = load_fts_config(directory);
  if (!config) return config.error().kind == ErrorKind::InvalidInput ? Status() : Failure(config.error());
  for (const auto& [table, settings] : (*config)->tables) {
    const std::string fields = settings.index_fields ? join(*settings.index_fields, ", ") : "(all string cols)";
    const uint64_t cache_size = settings.cache_size <= INT64_MAX ? settings.cache_size : FtsSettings().cache_size;
    rows.push_back({Value::string(database), Value::string(table), Value::boolean(settings.enabled),
                    Value::string(fields), Value::boolean(settings.lazy_load), Value::int64(cache_size)});
  }
  return {};
}

}  // namespace

SchemaPtr fts_status_schema() { return arrow::schema({arrow::field("status", arrow::utf8(), false)}); }

Result<QueryOutput> run(const statement::CreateFtsIndex& create, Execution& execution) {
  const TablePtr table = TRY(resolve_table(create.table, *execution.state));
  const DurabilityLevel durability = execution.state->durability;
  const auto create_under_lock = [&]() -> Result<SnapshotPtr> {
    const WriteScope scope = TRY(WriteScope::begin(table, durability));
    TRY(check_fts_columns(scope, create.fields, create.table));
    TRY(create_fts_index(table, {true, create.fields, create.lazy_load, create.cache_size}, durability));
    return scope.snapshot();
  };
  const SnapshotPtr rows = TRY(create_under_lock());
  // What goes wrong here, the next search meets again.
  std::ignore = build_fts_index(table, MissingIndex::BuildIfListed, durability);
  return status("FTS index created on '", create.table,
                "' (fields: ", create.fields ? join(*create.fields, ", ") : "all string cols", ", ", rows->row_count(),
                " rows indexed)");
}

Result<QueryOutput> run(const statement::AlterFtsIndexEnable& enable, Execution& execution) {
  const TablePtr table = TRY(resolve_table(enable.table, *execution.state));
  const DurabilityLevel durability = execution.state->durability;
  const uint64_t rows = TRY(table->snapshot())->row_count();
  TRY(set_fts_enabled(table->path(), true, durability));
  std::ignore = build_fts_index(table, MissingIndex::BuildIfListed, durability);
  return status("FTS index enabled for '", enable.table, "' (", rows, " rows indexed)");
}

Result<QueryOutput> run(const statement::AlterFtsIndexDisable& disable, Execution& execution) {
  const TablePtr table = open_table(TRY(resolve_table_path(disable.table, *execution.state)));
  TRY(disable_fts_index(table, execution.state->durability));
  return status("FTS index disabled for table '", disable.table, "' (index files kept)");
}

Result<QueryOutput> run(const statement::DropFtsIndex& drop, Execution& execution) {
  const TablePtr table = open_table(TRY(resolve_table_path(drop.table, *execution.state)));
  TRY(drop_fts_index(table, execution.state->durability));
  return status("FTS index dropped for table '", drop.table, "'");
}

Result<QueryOutput> run(const statement::ShowFtsIndexes&, Execution& execution) {
  const Path& root = execution.state->root;
  Rows rows;
  TRY(add_rows(root, "default", rows));
  for (const std::string& name : TRY(fts_enabled_databases(root))) TRY(add_rows(root / name, name, rows));
  return QueryOutput::of_rows(
      arrow::schema({arrow::field("database", arrow::utf8(), false), arrow::field("table", arrow::utf8(), false),
                     arrow::field("enabled", arrow::boolean(), false), arrow::field("fields", arrow::utf8(), false),
                     arrow::field("lazy_load", arrow::boolean(), false),
                     arrow::field("cache_size", arrow::int64(), false)}),
      rows);
}

}  // namespace corvane
