// The state of a `CorvStorage`: one session and little else. What is known of a table belongs to its `TableBackend`.
#pragma once

#include "python/arguments.h"
#include "query/executor/dml/table_change.h"
#include "query/executor/session.h"

namespace corvane {

inline constexpr std::string_view kDurabilityNames[] = {"fast", "safe", "max"};

// A table as one call works on it. Its failures are OSErrors; that it has been dropped is a ValueError.
class CalledTable {
 public:
  CalledTable(std::string name, TablePtr table, DurabilityLevel durability)
      : name_(std::move(name)), target_{std::move(table), durability} {}

  const std::string& name() const { return name_; }
  const WriteTarget& target() const { return target_; }
  TableBackend& state() const { return *target_.table; }

  // Runs `engine_work`, which gives a `Result` and touches no Python object, while other Python threads go on.
  auto run(auto&& engine_work, Work work = Work::Storage) const {
    auto result = without_interpreter_lock(engine_work);
    if (!result) raise_failure(result.error(), work);
    return detail::value_of(result);
  }

  // Runs `reader` on the table's present snapshot, as `run` does.
  auto read(auto&& reader, Work work = Work::Storage) const {
    return run([&] -> decltype(reader(SnapshotPtr())) { return reader(TRY(state().snapshot())); }, work);
  }

  SnapshotPtr snapshot() const {
    return run([&] { return state().snapshot(); });
  }

  // What a column holds; nothing if the table lacks it.
  std::optional<ColumnType> type_of(std::string_view column) const;

  // The schema, if the table has columns but neither constraints nor indexes; else null.
  FileSchemaPtr plain_schema() const;

  void require_existence() const;

 private:
  [[noreturn]] void raise_failure(const Error& error, Work work) const;

  std::string name_;
  WriteTarget target_;
};

// Threads share the object. The session guards itself; the rest is touched only under the interpreter lock.
class CorvStorage {
 public:
  CorvStorage(const Path& root, DurabilityLevel durability);

  // ValueError when none is selected.
  CalledTable current_table();
  // ValueError when there is none.
  CalledTable table_named(std::string_view name);

  // Whether the current table has rows in memory, or a change that counts as pending (see `unflushed_state`).
  bool has_pending_overlay_writes();

  // A session like the object's own, but outside its transaction. What it changes of itself is lost with it.
  Session session_apart() const;

  Session session;
  AutoFlush auto_flush;
  // What the last `replace` or delete at `fast` has made of its table. The change counts as pending until `flush`,
  // `close` or the table's next write.
  std::weak_ptr<const TableSnapshot> unflushed_state;
  // Set by `_init_fts`, with the columns that it was given for each table.
  bool has_fts = false;
  std::map<std::string, Names> fts_fields;

 private:
  // Finding a table by its name would cost a good part of reading a row.
  std::weak_ptr<const SessionState> resolved_state_;
  TablePtr resolved_table_;
};

// The class.
nb::object make_storage_type();

}  // namespace corvane
