#include "query/executor/dml/create_table_as.h"

#include "query/executor/context/table_names.h"
#include "query/executor/dml/new_rows.h"
#include "storage/engine/database.h"
#include "txn/transaction.h"

namespace corvane {
namespace {

Result<TableName> new_table_name(std::string_view name, bool temporary, const SessionState& state) {
  return temporary ? new_temporary_table(name, state) : resolve_table_name(state.root, state.directory, name);
}

Result<bool> is_taken(std::string_view name, const TableName& table, bool temporary, const SessionState& state) {
  return TRY(table_exists(table.path)) || (!temporary && TRY(would_be_hidden(name, table, state)));
}

Result<FileSchema> schema_for(const arrow::Schema& result, ColumnType binaries) {
  FileSchema schema;
  for (const auto& field : result.fields()) {
    if (schema.column_index(field->name())) return already_exists("Column '", field->name(), "' already exists");
    const arrow::DataType& type = *field->type();
    schema.columns.push_back({field->name(), type.id() == arrow::Type::BINARY ? binaries : column_type_of(type)});
  }
  return schema;
}

// Nothing when the name is taken.
Result<std::optional<uint64_t>> create_filled(const TableName& table, bool temporary, SourcePtr source,
                                              Execution& execution, ColumnType binaries) {
  const SourcePtr rows = TRY(without_ids(std::move(source)));
  uint64_t count = 0;
  const auto fill = [&](WriteScope& scope) -> Status {
    const auto accept = [](auto&...) { return Status(); };
    count = TRY(write_stream(scope, *rows, execution.context, {}, accept, accept)).rows;
    return {};
  };
  FileSchema schema = TRY(schema_for(*rows->schema(), binaries));
  const auto check = [&] { return check_name(table.name, table); };
  if (!TRY(create_table(table, std::move(schema), execution.state->durability, check, fill))) return std::nullopt;
  if (temporary)
    execution.session.update([&](SessionState& state) { state.temporary_tables[table.name] = table.path; });
  return count;
}

Failure name_taken(std::string_view name) { return already_exists("Table '", name, "' already exists"); }

}  // namespace

Result<uint64_t> create_table_from(std::string_view name, bool temporary, SourcePtr source, Execution& execution,
                                   ColumnType binaries) {
  const TableName table = TRY(new_table_name(name, temporary, *execution.state));
  if (TRY(is_taken(name, table, temporary, *execution.state))) return name_taken(name);
  const std::optional<uint64_t> count = TRY(create_filled(table, temporary, std::move(source), execution, binaries));
  if (!count) return name_taken(name);
  return *count;
}

Result<NewTable> create_before_rows(std::string_view name, const SchemaPtr& schema, Execution& execution,
                                    ColumnType binaries) {
  TRY(create_table_from(name, false, source_of(schema, {}), execution, binaries));
  TablePtr table = open_table(TRY(resolve_table_path(name, *execution.state)));
  if (Transaction* const transaction = execution.state->transaction.get()) transaction->table_created(table->path());
  const Moment since = table->state().value_or(TableState()).since;
  return NewTable{std::move(table), since};
}

void take_back(const NewTable& created, Execution& execution) {
  const auto& [table, since] = created;
  const auto check_unchanged = [&]() -> Status {
    const TableState present = TRY(table->state());
    if (present.since == since && present.snapshot->row_count() == 0) return {};
    return already_exists("Another uses the table");
  };
  std::ignore = drop_table(table->path(), execution.state->durability, check_unchanged);
  if (Transaction* const transaction = execution.state->transaction.get()) transaction->table_cleared(table->path());
}

Result<QueryOutput> run(const statement::CreateTableAs& create, Execution& execution) {
  const TableName table = TRY(new_table_name(create.table, create.temp, *execution.state));
  std::optional<uint64_t> count;
  if (!TRY(is_taken(create.table, table, create.temp, *execution.state))) {
    SourcePtr source = TRY(open_source(*create.query, "CTAS query must return a result set", execution));
    count = TRY(create_filled(table, create.temp, std::move(source), execution, ColumnType::Blob));
  }
  if (!count && !create.if_not_exists) return name_taken(create.table);
  return QueryOutput::affected(count.value_or(0));
}

}  // namespace corvane
