// The methods that concern a database as a whole: which tables it has, which is current, and closing it.
#include "python/bindings/corv_storage.h"
#include "python/input.h"
#include "python/type_names.h"
#include "query/executor/context/table_names.h"
#include "storage/engine/database.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

void use_database_named(CorvStorage& self, std::string_view name) {
  const Path directory = unlocked(Work::Storage, [&] {
    return prefixed(use_database(self.session.state()->root, name), "Cannot create database '", name, "': ");
  });
  self.session.update([&](SessionState& state) {
    state.database = name;
    state.directory = directory;
    state.table.reset();
  });
}

std::string current_database(CorvStorage& self) { return self.session.state()->database; }

std::vector<std::string> database_names(CorvStorage& self) {
  return without_interpreter_lock([&] { return list_databases(self.session.state()->root); });
}

void select_table(CorvStorage& self, std::string_view name) {
  self.session.update([&](SessionState& state) { state.table = name; });
}

void use_table(CorvStorage& self, std::string_view name) {
  self.table_named(name);
  select_table(self, name);
}

std::string current_table_name(CorvStorage& self) { return self.session.state()->table.value_or(""); }

void create_table_named(CorvStorage& self, std::string_view name, const std::optional<nb::dict>& columns) {
  FileSchema schema;
  if (columns) {
    for_each_entry(*columns, [&](nb::handle key, nb::handle type) {
      const auto column = read<std::string>(key);
      schema.columns.push_back({column, type_for_new_table(read<std::string_view>(type), column)});
    });
  }
  const auto state = self.session.state();
  const auto create = [&] -> Result<bool> {
    const TableName table = TRY(resolve_table_name(state->root, state->directory, name));
    if (TRY(would_be_hidden(name, table, *state))) return false;
    return create_table(table, std::move(schema), state->durability, [&] { return check_name(name, table); });
  };
  if (!unlocked(Work::Storage, [&] { return prefixed(create(), "Failed to create table: "); })) {
    raise(PyExc_ValueError, "Table already exists: ", name);
  }
  select_table(self, name);
}

void drop_table_named(CorvStorage& self, std::string_view name) {
  const Result<QueryOutput> dropped = without_interpreter_lock(
      [&] { return self.session.execute(statement::DropTable{.table = std::string(name), .if_exists = false}); });
  if (name.empty() || (!dropped && dropped.error().kind == ErrorKind::NotFound)) {
    raise(PyExc_ValueError, "Table not found: ", name);
  }
  or_raise(dropped, Work::Storage);
}

std::vector<std::string> table_names(CorvStorage& self) {
  return unlocked(Work::Storage, [&] { return list_tables(self.session.state()->directory); });
}

std::string_view get_durability(CorvStorage& self) {
  return kDurabilityNames[std::to_underlying(self.session.state()->durability)];
}

// Every call has stored what it was given, or left it for `flush` on purpose.
void save(CorvStorage&) {}

void close(CorvStorage& self) {
  self.unflushed_state.reset();
  unlocked(Work::Storage, [&] {
    self.session.drop_temporary_tables();
    const std::shared_ptr<const SessionState> state = self.session.state();
    return close_database(state->root, state->durability);
  });
}

}  // namespace

Methods database_methods() {
  return {
      method<use_database_named>("use_database_($self, db_name)"),
      method<current_database>("current_database_($self)"),
      method<database_names>("list_databases_($self)"),
      method<use_table>("use_table($self, name)"),
      method<current_table_name>("current_table($self)"),
      method<create_table_named>("create_table($self, name, schema=None)"),
      method<drop_table_named>("drop_table($self, name)"),
      method<table_names>("list_tables($self)"),
      method<get_durability>("get_durability($self)"),
      method<save>("save($self)"),
      method<close>("close($self)"),
  };
}

}  // namespace corvane
