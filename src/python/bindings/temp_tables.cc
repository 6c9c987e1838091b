// The methods that make a temporary table of a file, and remove one.
#include "python/bindings/corv_storage.h"
#include "query/executor/context/table_names.h"
#include "query/executor/dml/copy_from.h"
#include "storage/engine/database.h"
#include "txn/transaction.h"

namespace corvane {
namespace {

void register_temp_table(CorvStorage& self, std::string_view name, const PathText& file_path,
                         const std::string& on_bad_lines) {
  const auto load = [&] -> Result<bool> {
    if (TRY(table_exists(TRY(temporary_table_path(name, *self.session.state()))))) return false;
    TRY(self.session.run([&](Execution& execution) {
      return load_temporary_table(name, file_path, {{"on_bad_lines", on_bad_lines}}, execution);
    }));
    return true;
  };
  const Result<bool> loaded = without_interpreter_lock(load);
  if (!loaded) raise(PyExc_OSError, "Failed to register temp table: ", loaded.error().message);
  if (!*loaded) raise(PyExc_ValueError, "Temp table '", name, "' already exists. Use drop_temp_table() first.");
}

void drop_temp_table(CorvStorage& self, std::string_view name) {
  unlocked(Work::Storage, [&] -> Status {
    const std::shared_ptr<const SessionState> before = self.session.state();
    const std::optional<Path> path = find_temporary_table(name, *before);
    if (!path) return {};
    if (Transaction* transaction = before->transaction.get()) {
      if (const Result<Transaction::Turn> turn = transaction->take_turn()) transaction->table_cleared(*path);
    }
    TRY(drop_table(*path, DurabilityLevel::Fast));
    self.session.update([&](SessionState& state) {
      if (state.table && find_temporary_table(*state.table, state) == *path) state.table.reset();
      std::erase_if(state.temporary_tables, [&](const auto& entry) { return entry.second == *path; });
    });
    return {};
  });
}

}  // namespace

Methods temp_table_methods() {
  return {
      method<register_temp_table>(R"(register_temp_table($self, name, file_path, on_bad_lines="error"))"),
      method<drop_temp_table>("drop_temp_table($self, name)"),
  };
}

}  // namespace corvane
