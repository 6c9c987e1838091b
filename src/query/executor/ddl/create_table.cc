#include "query/executor/ddl/create_table.h"

#include "query/executor/context/views.h"
#include "storage/engine/database.h"

namespace corvane {
namespace {

// A literal of a kind that the schema cannot store counts as NULL.
Value stored_constant(const Value& literal) {
  using enum ValueKind;
  return std::ranges::count(std::array{Int64, Float64, Bool, String, Timestamp, Date}, literal.kind()) ? literal
                                                                                                       : Value();
}

// Where a constraint is given twice, the first holds.
ColumnConstraints constraints_of(const ColumnDef& column) {
  ColumnConstraints constraints;
  const auto set = [](auto& place, auto value) {
    if (!place) place = std::move(value);
  };
  for (const ColumnConstraintKind& kind : column.constraints) {
    kind.visit(Overloaded{
        [&](const constraint::NotNull&) { constraints.not_null = true; },
        [&](const constraint::PrimaryKey&) { constraints.primary_key = true; },
        [&](const constraint::Unique&) { constraints.unique = true; },
        [&](const constraint::Autoincrement&) { constraints.autoincrement = true; },
        [&](const constraint::Default& given) { set(constraints.default_value, stored_constant(given.value)); },
        [&](const constraint::DefaultFunction& given) { set(constraints.default_value, given.kind); },
        [&](const constraint::Check& given) { set(constraints.check, given.condition); },
        [&](const constraint::ForeignKey& given) {
          set(constraints.foreign_key, ForeignKey{given.ref_table, given.ref_column});
        },
    });
  }
  return constraints;
}

FileSchema schema_of(const std::vector<ColumnDef>& columns) {
  FileSchema schema;
  for (const ColumnDef& column : columns) {
    schema.columns.push_back({column.name, column_type_of(column.data_type), constraints_of(column)});
  }
  return schema;
}

Result<bool> create_stored(const statement::CreateTable& create, const SessionState& state) {
  const TableName table = TRY(resolve_table_name(state.root, state.directory, create.table));
  if (TRY(find_view(table.path.parent_path(), table.name))) return false;
  return create_table(table, schema_of(create.columns), state.durability);
}

Result<bool> create_temporary(const statement::CreateTable& create, Execution& execution) {
  const SessionState& state = *execution.state;
  const TableName table{TRY(temporary_table_path(create.table, state)), std::string(unquoted(create.table))};
  if (!TRY(create_table(table, schema_of(create.columns), state.durability))) return false;
  execution.session.update([&](SessionState& next) { next.temporary_tables[table.name] = table.path; });
  return true;
}

}  // namespace

Result<QueryOutput> run(const statement::CreateTable& create, Execution& execution) {
  const bool created = TRY(create.temp ? create_temporary(create, execution) : create_stored(create, *execution.state));
  if (!created && !create.if_not_exists) return already_exists("Table '", create.table, "' already exists");
  return QueryOutput::affected(0);
}

}  // namespace corvane
