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

// The columns of the file from the `first` on under `names`, but for those that the table fills in itself.
Result<SourcePtr> rows_to_store(const ExternalFile& file, const Names& names, const FileSchema& table = {},
                                int first = 0) {
  Columns columns, positions;
  arrow::FieldVector fields;
  for (int column = 0; column < std::ssize(names); ++column) {
    if (names[column] == kIdColumn || is_companion(table, names[column])) continue;
    positions.push_back(columns.size());
    columns.push_back(first + column);
    fields.push_back(file.schema()->field(first + column)->WithName(names[column]));
  }
  return pick(TRY(file.scan({columns})), positions, arrow::schema(std::move(fields)));
}

// The table's column for each one of the file.
Result<Names> targets_of(const ExternalFile& file, bool has_names, const FileSchema& table) {
  if (has_names || table.columns.empty()) {
    Names names = file.schema()->field_names();
    for (size_t index = 0; index < names.size(); ++index) {
      if (names[index] == kIdColumn || table.column_index(names[index])) continue;
      const auto meant = std::ranges::find(
          table.columns, names[index], [&](const SchemaColumn& column) { return name_in_header(column.name, index); });
      if (meant != table.columns.end()) names[index] = meant->name;
    }
    return names;
  }
  Names names = TRY(target_columns(table, std::nullopt));
  const size_t width = file.schema()->num_fields();
  if (width > names.size()) return invalid_input("The file has ", width, " columns but the table has ", names.size());
  names.resize(width);
  return names;
}

Result<uint64_t> load_into_existing(std::string_view name, ExternalFilePtr file, bool has_names, Execution& execution) {
  const WriteTarget target = TRY(write_target(name, execution));
  const SnapshotPtr table = TRY(visible_snapshot(target.table, execution));
  const FileSchema& schema = *table->schema();
  const Names targets = TRY(targets_of(*file, has_names, schema));
  int first = 0;
  if (!schema.columns.empty()) {
    std::vector<TypePtr> types;
    for (const std::string& column : targets) {
      const std::shared_ptr<arrow::Field> field = table->arrow_schema()->GetFieldByName(column);
      if (!field) return invalid_input("INSERT target column '", column, "' does not exist");
      types.push_back(logical_type(field->type()));
    }
    file = file->with_twins(types);
    first = types.size();
    execution.statement.may_run_again = false;  // nothing is guessed
  }
  const SourcePtr rows = TRY(rows_to_store(*file, targets, schema, first));
  const CoerceOptions options{
      .add_columns = schema.columns.empty(), .name_rows = true, .exact = true, .from_file = true};
  return TRY(insert_stream(target, *rows, execution.context, options)).rows;
}

// The table comes at once, as with CREATE TABLE, and its rows with the COMMIT.
Result<uint64_t> create_in_transaction(std::string_view name, BatchSource& rows, Execution& execution) {
  KeptRows kept(execution.context);
  Batches batches = TRY(collect(rows, execution.context, kept));
  TRY(create_table_from(name, false, source_of(rows.schema(), {}), execution, ColumnType::Binary));
  const WriteTarget target = TRY(write_target(name, execution));
  target.transaction->table_created(target.table->path());
  const Result<Written> written =
      insert_stream(target, *source_of(rows.schema(), std::move(batches)), execution.context);
  if (!written) {
    std::ignore = drop_table(target.table->path(), target.durability);
    target.transaction->table_cleared(target.table->path());
  }
  return TRY(written).rows;
}

// A file without rows makes no table.
Result<uint64_t> load_into_new(std::string_view name, const ExternalFile& file, Execution& execution) {
  auto rest = std::make_unique<WaveReader>(TRY(rows_to_store(file, file.schema()->field_names())), execution.context);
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

Result<QueryOutput> load_file_into_table(std::string_view name, ExternalFilePtr file, bool has_names,
                                         Execution& execution) {
  const bool exists = TRY(table_exists(TRY(resolve_table_path(name, *execution.state))));
  return QueryOutput::affected(
      TRY(exists ? load_into_existing(name, file, has_names, execution) : load_into_new(name, *file, execution)));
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
  return load_file_into_table(copy.table, TRY(open_parquet(copy.file_path, kWords)), true, execution);
}

Result<QueryOutput> load_temporary_table(std::string_view name, const std::string& path, const OptionList& options,
                                         Execution& execution) {
  const SessionState& state = *execution.state;
  const TableName stored = TRY(resolve_table_name(state.root, state.directory, name));
  if (TRY(table_exists(stored.path)) || TRY(would_be_hidden(name, stored, state)))
    return already_exists("Table '", name, "' already exists");
  const FileSpec spec{path, format_of_ending(path).value_or(FileFormat::Parquet), options};
  const ExternalFilePtr file = TRY(open_file(spec, execution, {.columns = FileNeeds::Columns::All}));
  SourcePtr rows = TRY(rows_to_store(*file, file->schema()->field_names()));
  return QueryOutput::affected(TRY(create_table_from(name, true, std::move(rows), execution, ColumnType::Binary)));
}

}  // namespace corvane
