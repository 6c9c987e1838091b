#include "query/executor/dml/copy_from.h"

#include "data/stream/wave_reader.h"
#include "query/executor/context/table_names.h"
#include "query/executor/dml/create_table_as.h"
#include "query/executor/dml/insert.h"
#include "query/executor/dml/new_rows.h"
#include "query/executor/files/csv_reader.h"
#include "query/executor/files/file_source.h"
#include "query/executor/files/parquet_reader.h"
#include "query/executor/plan/relation.h"
#include "storage/engine/database.h"
#include "storage/rows/cells.h"
#include "txn/transaction.h"

namespace corvane {
namespace {

// A column of a file, and the one of the table into which it goes.
struct LoadedColumn {
  int column;
  std::string target;
};

// But for those columns that the table fills in itself.
Result<SourcePtr> rows_to_store(const FileSource& source, std::span<const LoadedColumn> loaded,
                                const FileSchema& table = {}) {
  Columns columns, positions;
  arrow::FieldVector fields;
  for (const auto& [column, target] : loaded) {
    if (is_companion(table, target)) continue;
    positions.push_back(columns.size());
    columns.push_back(column);
    fields.push_back(source.file->schema()->field(column)->WithName(target));
  }
  return without_ids(pick(TRY(source.scan({columns})), positions, arrow::schema(std::move(fields))));
}

std::vector<LoadedColumn> named_columns(const FileSource& source) {
  std::vector<LoadedColumn> columns;
  for (const int column : source.columns) columns.push_back({column, source.file->schema()->field(column)->name()});
  return columns;
}

// The table's column for each one of the file.
Result<std::vector<LoadedColumn>> targets_of(const FileSource& source, bool has_names, const FileSchema& table) {
  std::vector<LoadedColumn> loaded = named_columns(source);
  if (has_names || table.columns.empty()) {
    for (size_t index = 0; index < loaded.size(); ++index) {
      std::string& name = loaded[index].target;
      if (name == kIdColumn || table.column_index(name)) continue;
      const auto meant = std::ranges::find(
          table.columns, name, [&](const SchemaColumn& column) { return name_in_header(column.name, index); });
      if (meant != table.columns.end()) name = meant->name;
    }
    return loaded;
  }
  const Names names = TRY(target_columns(table, std::nullopt));
  const size_t width = loaded.size();
  if (width > names.size()) return invalid_input("The file has ", width, " columns but the table has ", names.size());
  for (size_t index = 0; index < width; ++index) loaded[index].target = names[index];
  return loaded;
}

Result<uint64_t> load_into_existing(std::string_view name, FileSource source, bool has_names, Execution& execution) {
  const WriteTarget target = TRY(write_target(name, execution));
  const SnapshotPtr table = TRY(visible_snapshot(target.table, execution));
  const FileSchema& schema = *table->schema();
  std::vector<LoadedColumn> loaded = TRY(targets_of(source, has_names, schema));
  if (!schema.columns.empty()) {
    source.file = source.file->read_as(types_in(*table));
    for (auto& [column, into] : loaded) {
      const std::shared_ptr<arrow::Field> field = table->arrow_schema()->GetFieldByName(into);
      if (!field) return invalid_input("INSERT target column '", into, "' does not exist");
      if (into != kIdColumn) column = *source.file->column_as(column, logical_type(field->type()));
    }
    // Then nothing is guessed.
    if (!std::ranges::count(loaded, kIdColumn, &LoadedColumn::target)) execution.statement.may_run_again = false;
  }
  const SourcePtr rows = TRY(rows_to_store(source, loaded, schema));
  const CoerceOptions options{
      .add_columns = schema.columns.empty(), .name_rows = true, .exact = true, .from_file = true};
  return TRY(insert_stream(target, *rows, execution.context, options)).rows;
}

// The table comes at once, as with CREATE TABLE, and its rows with the COMMIT.
Result<uint64_t> create_in_transaction(std::string_view name, BatchSource& rows, Execution& execution) {
  KeptRows kept(execution.context);
  Batches batches = TRY(collect(rows, execution.context, kept));
  const NewTable created = TRY(create_before_rows(name, rows.schema(), execution, ColumnType::Binary));
  const WriteTarget target = TRY(write_target(name, execution));
  const Result<Written> written =
      insert_stream(target, *source_of(rows.schema(), std::move(batches)), execution.context);
  if (!written) take_back(created, execution);
  return TRY(written).rows;
}

// A file without rows makes no table.
Result<uint64_t> load_into_new(std::string_view name, const FileSource& source, Execution& execution) {
  auto rest = std::make_unique<WaveReader>(TRY(rows_to_store(source, named_columns(source))), execution.context);
  std::optional<Batches> first;
  do {
    first = TRY(rest->next_wave());
    if (!first) return 0;
  } while (first->empty());
  const SchemaPtr schema = rest->schema();
  SourcePtr rows = chain(source_of(schema, std::move(*first)), std::move(rest));
  if (execution.state->transaction) return create_in_transaction(name, *rows, execution);
  return create_table_from(name, false, std::move(rows), execution, ColumnType::Binary);
}

Result<QueryOutput> load_file_into_table(std::string_view name, const FileSource& source, bool has_names,
                                         Execution& execution) {
  const bool exists = TRY(table_exists(TRY(resolve_table_path(name, *execution.state))));
  return QueryOutput::affected(
      TRY(exists ? load_into_existing(name, source, has_names, execution) : load_into_new(name, source, execution)));
}

}  // namespace

Result<QueryOutput> run(const statement::CopyImport& copy, Execution& execution) {
  const std::optional<FileFormat> format = format_named(copy.format);
  if (!format) return unsupported("Unsupported COPY FROM format: ", ascii_upper(copy.format));
  const FileSpec spec{copy.file_path, *format, copy.options};
  const bool is_delimited = spec.format == FileFormat::Csv || spec.format == FileFormat::Tsv;
  return load_file_into_table(copy.table, TRY(open_file(spec, execution, {.columns = FileNeeds::Columns::All})),
                              !is_delimited || TRY(has_header(spec.options)), execution);
}

Result<QueryOutput> run(const statement::CopyFromParquet& copy, Execution& execution) {
  constexpr ParquetWords kWords{"parquet", "Parquet reader error: ", "Parquet read error: "};
  return load_file_into_table(copy.table, FileSource(TRY(open_parquet(copy.file_path, kWords))), true, execution);
}

Result<QueryOutput> load_temporary_table(std::string_view name, const std::string& path, const OptionList& options,
                                         Execution& execution) {
  const SessionState& state = *execution.state;
  const TableName stored = TRY(resolve_table_name(state.root, state.directory, name));
  if (TRY(table_exists(stored.path)) || TRY(would_be_hidden(name, stored, state)))
    return already_exists("Table '", name, "' already exists");
  const FileSpec spec{path, format_of_ending(path).value_or(FileFormat::Parquet), options};
  const FileSource source = TRY(open_file(spec, execution, {.columns = FileNeeds::Columns::All}));
  SourcePtr rows = TRY(rows_to_store(source, named_columns(source)));
  return QueryOutput::affected(TRY(create_table_from(name, true, std::move(rows), execution, ColumnType::Binary)));
}

}  // namespace corvane
