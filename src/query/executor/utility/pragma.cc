#include "query/executor/utility/pragma.h"

#include <numeric>

#include "base/unicode.h"
#include "query/executor/context/table_names.h"
#include "query/planner/table_statistics.h"
#include "storage/commit/rewrite.h"
#include "storage/engine/database.h"
#include "storage/index/index_catalog.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/table/load_snapshot.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

constexpr uint64_t kSmallestTableFile = 128;

using Rows = std::vector<std::vector<Value>>;

SchemaPtr columns(std::initializer_list<std::pair<const char*, TypePtr>> names_and_types) {
  arrow::FieldVector fields;
  for (const auto& [name, type] : names_and_types) fields.push_back(arrow::field(name, type, false));
  return arrow::schema(std::move(fields));
}

Result<QueryOutput> table_info(const OptionalName& name, Execution& execution) {
  if (!name) return invalid_input("PRAGMA table_info requires a table name argument");
  const SnapshotPtr table = TRY(TRY(resolve_table(*name, *execution.state))->snapshot());
  Rows rows;
  for (const SchemaColumn& column : table->schema()->columns) {
    const std::string type(name_of(info(column.type).reported));
    rows.push_back({Value::int64(std::ssize(rows)), Value::string(column.name), Value::string(type)});
  }
  return QueryOutput::of_rows(columns({{"cid", arrow::int64()}, {"name", arrow::utf8()}, {"type", arrow::utf8()}}),
                              rows);
}

Result<QueryOutput> stats(const std::string& name, const SessionState& state) {
  const TablePtr table = open_table(TRY(resolve_table_path(name, state)));
  const auto stats = table->snapshot() ? load_table_stats(*table) : nullptr;
  if (!stats) return QueryOutput::affected(0);
  const SchemaPtr schema = columns({{"table", arrow::utf8()},
                                    {"row_count", arrow::int64()},
                                    {"columns", arrow::int64()},
                                    {"collected_at", arrow::int64()}});
  return QueryOutput::of_rows(schema, {{Value::string(name), Value::int64(stats->row_count),
                                        Value::int64(std::ssize(stats->columns)), Value::int64(stats->collected_at)}});
}

// A table that was never written gets its file.
Status ensure_file(const TablePtr& table, DurabilityLevel durability) {
  if (table->in_memory() || TRY(stamp_of(table->path())) || !TRY(table->exists())) return {};
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  return scope.snapshot()->has_file() ? Status() : change_schema(scope, *scope.snapshot()->schema());
}

// From its files, not from what the process keeps of them, but with the rows that only the process has.
Result<SnapshotPtr> open_afresh(TableBackend& table) {
  SnapshotPtr present = TRY(table.snapshot());
  if (!present->has_file()) return present;
  const ReadHints hints{.begins_anew = true, .life = {.dropped_columns = present->files().dropped_columns}};
  return TRY(read_table(table.path(), present, Writers::Possible, hints)).value_or(present);
}

// Damage shows only where it lies: each column of each row group is checked when it is read.
Result<std::string> read_all_rows(const SnapshotPtr& table, const QueryContext& context) {
  ScanRequest request{.columns = std::vector<int>(table->arrow_schema()->num_fields())};
  std::iota(request.columns.begin(), request.columns.end(), 0);
  const SourcePtr rows = TRY(scan(table, std::move(request)));
  TRY(for_each_batch(*rows, context, [](const BatchPtr&) { return Result<Flow>(Flow::Continue); }));
  return concat("ok (", rows->schema()->num_fields(), " columns in batch)");
}

std::string log_status(const TableBackend& table) {
  if (table.in_memory()) return "ok (no WAL file)";
  const Result<std::optional<File>> file =
      File::open_if_present(with_suffix(table.path(), suffix::kLog), OpenMode::Read);
  if (!file) return concat("WARN: WAL open error: ", file.error().message);
  if (!*file) return "ok (no WAL file)";
  const Result<LogContent> log = read_log(table.path());
  return log ? concat("ok (", log->records.size(), " records)") : concat("WARN: WAL read error: ", log.error().message);
}

Result<Rows> integrity_checks(const std::string& name, Execution& execution) {
  Rows rows;
  const auto report = [&](const char* check, const auto&... status) -> Rows& {
    rows.push_back({Value::string(check), Value::string(concat(status...))});
    return rows;
  };
  const TablePtr table = open_table(TRY(resolve_table_path(name, *execution.state)));
  TRY(ensure_file(table, execution.state->durability));
  const std::optional<FileStamp> file = table->in_memory() ? std::nullopt : TRY(stamp_of(table->path()));
  if (table->in_memory() ? !TRY(table->exists()) : !file)
    return report("file_exists", "FAIL: Table '", name, "' file not found");
  report("file_exists", "ok");
  if (file && file->size < kSmallestTableFile) {
    return report("header_valid", "FAIL: File too small (", file->size, " bytes, minimum ", kSmallestTableFile, ")");
  }
  report("header_valid", "ok");
  const Result<SnapshotPtr> opened = open_afresh(*table);
  if (!opened) return report("storage_open", "FAIL: ", opened.error().message);
  const SnapshotPtr& snapshot = *opened;
  report("storage_open", "ok");
  report("schema_valid", "ok (", snapshot->schema()->columns.size(), " columns)");
  report("row_count", "ok (", snapshot->row_count(), " rows)");
  const Result<std::string> readable = read_all_rows(snapshot, execution.context);
  report("data_readable", readable ? *readable : "FAIL: " + readable.error().message);
  report("wal_valid", log_status(*table));
  const Result<IndexCatalog> indexes = read_index_catalog(*table, *snapshot->schema());
  return report("indexes", indexes ? concat("ok (", indexes->size(), " indexes)") : "FAIL: " + indexes.error().message);
}

}  // namespace

Result<QueryOutput> run(const statement::Pragma& pragma, Execution& execution) {
  const std::string name = unicode_lower(pragma.name);
  if (name == "version")
    return QueryOutput::of_rows(columns({{"version", arrow::utf8()}}), {{Value::string("Corvane 1.0")}});
  if (name == "table_info") return table_info(pragma.arg, execution);
  if (name == "stats") return stats(pragma.arg.value_or("default"), *execution.state);
  if (name == "integrity_check") {
    const Rows rows = TRY(integrity_checks(pragma.arg.value_or("default"), execution));
    return QueryOutput::of_rows(columns({{"check", arrow::utf8()}, {"status", arrow::utf8()}}), rows);
  }
  return invalid_input("Unknown PRAGMA: ", pragma.name, ". Supported: integrity_check, table_info, version, stats");
}

}  // namespace corvane
