#include "storage/commit/rewrite.h"

#include "storage/commit/file_commit.h"
#include "storage/on_demand/format/schema_bytes.h"
#include "storage/on_demand/write/memory_table.h"
#include "storage/table/table_backend.h"

namespace corvane {
namespace {

constexpr uint16_t kCodecVersion = 1;

Status check_name_is_free(const FileSchema& schema, std::string_view name) {
  if (name == kIdColumn || schema.column_index(name)) return already_exists("Column '", name, "' already exists");
  return {};
}

Result<size_t> find_column(const FileSchema& schema, std::string_view name) {
  if (const std::optional<size_t> index = schema.column_index(name)) return *index;
  return not_found("Column '", name, "' not found");
}

std::vector<ColumnSource> all_columns(const FileSchema& schema) {
  std::vector<ColumnSource> columns;
  for (size_t index = 0; index < schema.columns.size(); ++index) columns.push_back({index});
  return columns;
}

Status rewrite_columns(WriteScope& scope, FileSchema schema, const ColumnPlan& columns) {
  const auto shared = std::make_shared<const FileSchema>(std::move(schema));
  if (scope.snapshot()->in_memory()) {
    scope.publish(TRY(rebuild_blocks(*scope.snapshot(), shared, columns)));
    return {};
  }
  return FileCommit::run(scope, [&](FileCommit& commit) -> Status {
    TRY(commit.fold_first());
    const SnapshotPtr table = TRY(commit.table());
    return commit.rewrite(*table, table->files().base->header, shared, columns);
  });
}

// The table without its rows, and so without the dimensions of its vectors.
SnapshotPtr emptied(const TableSnapshot& table) {
  SnapshotBuilder empty(table.path(), table.schema());
  empty.note_id(table.next_row_id() - 1);
  return empty.finish();
}

Status rewrite_without_rows(WriteScope& scope, Compression compression) {
  return FileCommit::run(scope, [&](FileCommit& commit) -> Status {
    // After a kill, the rows of the side file would be all that the table has. What the store names is gone by then.
    TRY(commit.fold_first(FileCommit::Extent::NewRows));
    const SnapshotPtr table = TRY(commit.table());
    FileHeader header = table->files().base->header;
    header.set_compression(compression);
    return commit.rewrite(*emptied(*table), header, table->schema());
  });
}

}  // namespace

Status fold_table(WriteScope& scope) {
  const TableSnapshot& table = *scope.snapshot();
  if (!table.has_file() || (table.buffered_rows() == 0 && !has_changes_beside_file(table))) return {};
  return FileCommit::run(scope, [](FileCommit& commit) { return commit.fold(); });
}

Status truncate_table(WriteScope& scope) {
  const TableSnapshot& table = *scope.snapshot();
  if (table.has_file()) return rewrite_without_rows(scope, compression_of(table));
  scope.publish(emptied(table));
  return {};
}

Status replace_all_rows(WriteScope& scope, const RowChanges& changes, RowId first_id) {
  const auto with_new_rows = [&](const TableSnapshot& table) -> Result<SnapshotPtr> {
    SnapshotBuilder next(*emptied(table));
    TRY(next.append_rows(changes.new_rows, first_id, Segment::Source::Memory, changes.new_ids));
    return next.finish();
  };
  if (scope.snapshot()->in_memory()) {
    scope.publish(TRY(with_new_rows(*scope.snapshot())));
    return {};
  }
  return FileCommit::run(scope, [&](FileCommit& commit) -> Status {
    TRY(commit.fold_first());
    const SnapshotPtr table = TRY(commit.table());
    return commit.rewrite(*TRY(with_new_rows(*table)), table->files().base->header, table->schema());
  });
}

bool has_other_dimension(const TableSnapshot& table, const Batches& rows) {
  const size_t columns = table.schema()->columns.size();
  const auto differs = [&](const BatchPtr& batch) {
    for (size_t column = 0; column < columns; ++column) {
      const VectorType* given = as_vector_type(*batch->column(column)->type());
      const VectorType* present = as_vector_type(*table.arrow_schema()->field(column + 1)->type());
      if (!given || !present || given->dimension() == 0 || present->dimension() == 0) continue;
      if (present->dimension() != given->dimension()) return true;
    }
    return false;
  };
  return std::ranges::any_of(rows, differs);
}

Status change_schema(WriteScope& scope, FileSchema schema) {
  const auto with_schema = [&](const TableSnapshot& table) {
    // A fold on the way may have changed how text is dictionary-encoded.
    const std::vector<SchemaColumn>& columns = table.schema()->columns;
    for (size_t index = 0; index < columns.size(); ++index) schema.columns[index].type = columns[index].type;
    SnapshotBuilder next(table);
    next.set_schema(std::make_shared<const FileSchema>(schema));
    return next.finish();
  };
  if (scope.snapshot()->in_memory()) {
    scope.publish(with_schema(*scope.snapshot()));
    return {};
  }
  return FileCommit::run(scope, [&](FileCommit& commit) -> Status {
    const std::vector<SchemaColumn>& columns = scope.snapshot()->schema()->columns;
    const auto same_name = [](const SchemaColumn& a, const SchemaColumn& b) { return a.name == b.name; };
    if (!std::equal(columns.begin(), columns.end(), schema.columns.begin(), same_name)) TRY(commit.fold_first());
    const SnapshotPtr table = TRY(commit.table());
    FileWriter file = TRY(FileWriter::behind(table->files(), with_schema(*table)->schema()));
    file.entries() = present_entries(*table);
    return commit.finish(file);
  });
}

Status add_column(WriteScope& scope, SchemaColumn column) {
  FileSchema schema = *scope.snapshot()->schema();
  TRY(check_name_is_free(schema, column.name));
  schema.columns.push_back(std::move(column));
  return change_schema(scope, std::move(schema));
}

Result<FileSchema> with_column_renamed(FileSchema schema, std::string_view name, std::string_view new_name) {
  const size_t index = TRY(find_column(schema, name));
  if (new_name != name) TRY(check_name_is_free(schema, new_name));
  for (VectorDerivation& derivation : schema.derivations) {
    if (derivation.source == name) derivation.source = new_name;
    if (derivation.target == name) derivation.target = new_name;
  }
  schema.columns[index].name = new_name;
  return schema;
}

Status drop_column(WriteScope& scope, std::string_view name) {
  FileSchema schema = *scope.snapshot()->schema();
  std::vector<std::string> companions;
  for (const VectorDerivation& derivation : schema.derivations) {
    if (derivation.source == name) companions.push_back(derivation.target);
  }
  if (!companions.empty()) {
    return invalid_input("Cannot drop source vector column '", name,
                         "'; quantized columns depend on it: ", join(companions, ", "));
  }
  const size_t index = TRY(find_column(schema, name));
  std::vector<ColumnSource> columns = all_columns(schema);
  columns.erase(columns.begin() + index);
  std::erase_if(schema.derivations, [&](const VectorDerivation& derivation) { return derivation.target == name; });
  schema.columns.erase(schema.columns.begin() + index);
  TRY(scope.begin_to_drop(index));
  TRY(rewrite_columns(scope, std::move(schema), columns));
  if (!scope.has_dropped_view()) std::ignore = scope.count_dropped_column();
  return {};
}

Status add_companion(WriteScope& scope, std::string_view source, std::string_view target, VectorCodec codec) {
  FileSchema schema = *scope.snapshot()->schema();
  std::vector<ColumnSource> columns = all_columns(schema);
  // What is wrong with the source is said first, so that is tried with a name which no column has.
  FileSchema trial = schema;
  trial.columns.push_back({std::string(kIdColumn), column_type_of(codec)});
  if (source == kIdColumn) return not_found("source vector column '", source, "' not found");
  TRY(validate_quantized_column_pair(trial, {std::string(source), std::string(kIdColumn), kCodecVersion}));
  TRY(check_name_is_free(schema, target));

  columns.push_back({*schema.column_index(source), codec});
  schema.columns.push_back({std::string(target), column_type_of(codec)});
  schema.derivations.push_back({std::string(source), std::string(target), kCodecVersion});
  return rewrite_columns(scope, std::move(schema), columns);
}

Result<bool> set_compression(WriteScope& scope, Compression compression) {
  const TableSnapshot& table = *scope.snapshot();
  if (table.row_count() > 0) return false;
  if (!table.in_memory()) TRY(rewrite_without_rows(scope, compression));
  return true;
}

Compression compression_of(const TableSnapshot& table) {
  return table.has_file() ? table.files().base->header.compression() : Compression::None;
}

}  // namespace corvane
