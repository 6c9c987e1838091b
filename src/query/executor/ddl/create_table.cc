#include "query/executor/ddl/create_table.h"

#include <set>

#include "base/calendar.h"
#include "data/text_value.h"
#include "query/executor/constraints/constraint_set.h"
#include "query/executor/context/table_names.h"
#include "storage/engine/database.h"
#include "storage/rows/value_conversion.h"
#include "storage/table/table_lifecycle.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

// Gives a column a constraint that it can have once.
Status set_once(auto& place, auto value, std::string_view constraint, const ColumnDef& column) {
  if (place) return invalid_input("Column '", column.name, "' has more than one ", constraint);
  place = std::move(value);
  return {};
}

Result<ColumnConstraints> constraints_of(const ColumnDef& column) {
  ColumnConstraints constraints;
  const auto set_default = [&](StoredDefault value) {
    return set_once(constraints.default_value, std::move(value), "DEFAULT", column);
  };
  for (const ColumnConstraintKind& kind : column.constraints) {
    TRY(kind.visit(Overloaded{
        [&](const constraint::NotNull&) { return constraints.not_null = true, Status(); },
        [&](const constraint::PrimaryKey&) { return constraints.primary_key = true, Status(); },
        [&](const constraint::Unique&) { return constraints.unique = true, Status(); },
        [&](const constraint::Autoincrement&) { return constraints.autoincrement = true, Status(); },
        [&](const constraint::Default& given) -> Status {
          using enum ValueKind;
          constexpr std::array kStorable = {Null, Int64, Float64, Bool, String, Timestamp, Date};
          // Where it is stored, nothing tells a text that takes the type of its place.
          const Value value = typed_as(given.value, info(column_type_of(column.data_type)).arrow_id);
          if (std::ranges::count(kStorable, value.kind()) > 0) return set_default(value);
          return unsupported("DEFAULT of column '", column.name, "' cannot be a ", value.kind_name());
        },
        [&](const constraint::DefaultFunction& given) { return set_default(given.kind); },
        [&](const constraint::Check& given) -> Status {
          std::optional<std::string>& check = constraints.check;
          check = check ? concat('(', *check, ") AND (", given.condition, ')') : given.condition;
          return {};
        },
        [&](const constraint::ForeignKey& given) {
          return set_once(constraints.foreign_key, ForeignKey{given.ref_table, given.ref_column}, "REFERENCES", column);
        },
    }));
  }
  return constraints;
}

// `_id BIGINT`, as a copy of `SELECT *` defines it. Every table has that column.
bool is_row_number(const ColumnDef& column) {
  return column.name == kIdColumn && info(column_type_of(column.data_type)).arrow_id == arrow::Type::INT64 &&
         std::ranges::all_of(column.constraints, [](const ColumnConstraintKind& kind) {
           return kind.is<constraint::NotNull>() || kind.is<constraint::PrimaryKey>() || kind.is<constraint::Unique>();
         });
}

Result<FileSchema> schema_of(const statement::CreateTable& create) {
  FileSchema schema;
  std::set<std::string_view> names;
  for (const ColumnDef& column : create.columns) {
    if (is_row_number(column)) continue;
    // Before any CHECK is bound to the names.
    if (!names.insert(column.name).second) return already_exists("Column '", column.name, "' already exists");
    schema.columns.push_back({column.name, column_type_of(column.data_type)});
    const SchemaColumn& added = schema.columns.back();
    schema.columns.back().constraints = TRY(constraints_of(column));
    const Value fallback = convert_insert_value(added, now_micros());
    TRY(prefixed(convert_cells({&fallback, 1}, added, arrow_type_of(added.type), {}), "DEFAULT: "));
    if (added.constraints.autoincrement && info(added.type).arrow_id != arrow::Type::INT64) {
      return invalid_input("AUTOINCREMENT of column '", column.name, "' needs an integer type");
    }
  }
  return schema;
}

// The locks of the new table and of those that its foreign keys name, so that these keep the columns until it is there.
Result<std::vector<WriteScope>> lock_with_parents(const TableName& table, const FileSchema& schema,
                                                  DurabilityLevel durability) {
  std::set<std::string> paths;
  for (const SchemaColumn& column : schema.columns) {
    if (column.constraints.foreign_key) paths.insert(parent_path(table.path, *column.constraints.foreign_key));
  }
  std::vector<WriteScope> locks;
  if (paths.empty()) return locks;
  paths.insert(table.path);
  for (const std::string& path : paths) {
    const TablePtr locked = open_table(path);
    Result<WriteScope> lock =
        path == table.path ? TableLifecycle::claim(locked, durability) : WriteScope::begin(locked, durability);
    if (!lock && lock.error().kind == ErrorKind::NotFound) continue;  // a parent may come later
    locks.push_back(TRY(std::move(lock)));
  }
  return locks;
}

Result<bool> create_new(const statement::CreateTable& create, const TableName& table, const SessionState& state) {
  FileSchema schema = TRY(schema_of(create));
  TRY(validate_checks(schema, table.path));
  TRY(validate_foreign_keys(schema, table.path));  // before there is a lock file
  const std::vector<WriteScope> locks = TRY(lock_with_parents(table, schema, state.durability));
  if (!locks.empty()) TRY(validate_foreign_keys(schema, table.path));
  return create_table(table, std::move(schema), state.durability, [&] { return check_name(create.table, table); });
}

Result<bool> create_stored(const statement::CreateTable& create, const SessionState& state) {
  const TableName table = TRY(resolve_table_name(state.root, state.directory, create.table));
  if (TRY(would_be_hidden(create.table, table, state))) return false;
  if (create.if_not_exists && TRY(table_exists(table.path))) return false;
  return create_new(create, table, state);
}

Result<bool> create_temporary(const statement::CreateTable& create, Execution& execution) {
  const SessionState& state = *execution.state;
  const TableName table = TRY(new_temporary_table(create.table, state));
  if (!TRY(create_new(create, table, state))) return false;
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
