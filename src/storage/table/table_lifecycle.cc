#include "storage/table/table_lifecycle.h"

#include <unistd.h>

#include <set>

#include "base/open_directory.h"
#include "storage/on_demand/format/schema_bytes.h"
#include "storage/table/table_internals.h"
#include "storage/table/table_upkeep.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

Sync sync_for(DurabilityLevel durability) { return durability == DurabilityLevel::Fast ? Sync::Content : Sync::All; }

bool is_temporary(const TableBackend& table) { return is_temporary_directory(table.path().parent_path()); }

// The last step of a removal: from here on another process can make a table of this name. Whoever waits for the lock sees
// that its file is gone, and takes the new one.
Status remove_locked_files(const TableBackend& table) {
  if (table.in_memory()) return {};
  TRY(remove_file(life_path(table.path())));
  return remove_file(with_suffix(table.path(), suffix::kLock));
}

// Its removal alone gives back no room, since the lock holds it open.
Status empty_life_file(const Path& table) { return TRY(File::open(life_path(table), OpenMode::Write)).resize(0); }

Status check_definition(std::string_view name, const FileSchema& schema) {
  if (name.size() > kLongestTableName) return invalid_input("Table name is longer than ", kLongestTableName, " bytes");
  if (!is_valid_utf8(name)) return invalid_input("Table name is not UTF-8");
  std::set<std::string_view> names = {kIdColumn};
  for (const SchemaColumn& column : schema.columns) {
    if (!names.insert(column.name).second) return already_exists("Column '", column.name, "' already exists");
  }
  return {};
}

// A table that is created without columns has no record.
Result<std::optional<std::string>> record_of(const FileSchema& schema) {
  if (schema.columns.empty()) return std::nullopt;
  ByteWriter bytes;
  TRY(write_schema(schema, bytes));
  return std::string(as_text(bytes.view()));
}

// Whoever keeps answers by a table's epoch would take those of an earlier table for the new one's. So epochs begin with
// the time, but for the first table of a database.
Result<uint64_t> first_epoch(const TableBackend& table, Catalog& catalog) {
  const bool has_records = !table.in_memory() && !is_temporary(table);
  if (has_records && TRY(catalog.version()) == 0) return 0;
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::microseconds(1);
}

}  // namespace

Result<WriteScope> TableLifecycle::claim(const TablePtr& table, DurabilityLevel durability) {
  if (!table->in_memory()) TRY(make_directories(table->path().parent_path()));
  return *TRY(WriteScope::claim(table, durability, true));
}

Status TableLifecycle::remove_files(WriteScope& scope) {
  TableBackend& table = scope.table();
  TableBackend::Impl& state = *table.impl_;
  scope.adopt({.lock = state.locked, .epoch = state.locked->epoch()});
  scope.publish(nullptr);
  TRY(table.upkeep_.begin_removal(scope));
  ++table.life_;
  Slots slots;
  {
    const std::lock_guard lock(table.mutex_);
    std::swap(slots, table.slots_);
    state.flush_failure.reset();
  }
  if (!table.in_memory()) {
    state.log.forget();
    TRY(remove_table_files(table.path()));
  }
  return table.upkeep_.end_removal(scope);
}

Status TableLifecycle::erase(WriteScope& scope) {
  TableBackend& table = scope.table();
  TRY(remove_files(scope));
  table.impl_->catalog->sweep();
  TRY(table.impl_->catalog->remove(table_name_of_path(table.path()), sync_for(scope.durability())));
  return remove_locked_files(table);
}

Status TableLifecycle::enter(WriteScope& scope, std::string_view name, NameCheck check, const Fill* fill) {
  TableBackend& table = scope.table();
  Catalog& catalog = *table.impl_->catalog;
  const Sync sync = sync_for(scope.durability());
  const std::optional<std::string> record = TRY(record_of(*scope.snapshot()->schema()));
  if (fill) {
    TRY(catalog.add(name, "", sync, &check));
    TRY((*fill)(scope));
  }
  if (is_temporary(table) && !table.in_memory() && !scope.snapshot()->has_file()) {
    TRY(create_table_file(table.path(), *scope.snapshot()->schema(), scope.durability()));
  }
  return catalog.add(name, record, sync, fill ? nullptr : &check);
}

Result<bool> TableLifecycle::create(const TablePtr& table, std::string_view name, FileSchema schema,
                                    DurabilityLevel durability, NameCheck check, const Fill* fill) {
  const Result<bool> present = table->exists();
  if (!present || !*present) TRY(check_definition(name, schema));
  WriteScope scope = TRY(claim(table, durability));
  TableBackend::Impl& state = *table->impl_;
  const std::string stem = table_name_of_path(table->path());

  if (table->in_memory() ? state.working != nullptr : TRY(table_is_present(table->path(), *state.catalog))) {
    // A file that the catalog did not know, as after a restore from a backup.
    if (name.size() <= kLongestTableName) TRY(state.catalog->list(name, sync_for(durability)));
    return false;
  }
  TRY(check_definition(name, schema));
  TRY(state.locked->check_writable());
  TRY(state.locked->begin_epochs(TRY(first_epoch(*table, *state.catalog))));
  TRY(remove_files(scope));
  if (TRY(state.catalog->is_withdrawn(stem))) TRY(state.catalog->remove(stem, sync_for(durability)));
  TRY(state.locked->set_next_row_id(0));
  TRY(scope.change_life({.number = random_token()}));

  scope.publish(TableSnapshot::empty(table->path(), std::make_shared<const FileSchema>(std::move(schema))));
  if (Status entered = enter(scope, name, check, fill); !entered) {
    // When only the last sync has failed the table is there, and stays whole unless it can be withdrawn again.
    const bool is_present = table_is_present(table->path(), *state.catalog).value_or(false);
    if (!is_present || state.catalog->withdraw({&stem, 1}, sync_for(durability))) (void)erase(scope);
    return Failure(std::move(entered).error());
  }
  return true;
}

Result<bool> TableLifecycle::drop(const TablePtr& table, DurabilityLevel durability, FunctionRef<Status()> check) {
  Catalog& catalog = *table->impl_->catalog;
  const std::string stem = table_name_of_path(table->path());
  if (!TRY(table->exists())) {
    if (TRY(catalog.is_withdrawn(stem))) finish_interrupted(table);
    return false;
  }
  WriteScope scope = TRY(claim(table, durability));
  TableBackend::Impl& state = *table->impl_;
  if (table->in_memory() ? !state.working : !TRY(table_is_present(table->path(), catalog))) return false;
  TRY(check());
  if (table->in_memory() || is_temporary(*table)) {
    TRY(erase(scope));
    return true;
  }

  // A damaged catalog must refuse the drop while the files are still there.
  TRY(catalog.find(stem));
  // Were this process killed, other writers would else go on from their views, into a table that is withdrawn.
  std::ignore = state.locked->raise_epoch();  // on a full disk too, a table can be dropped
  const Status withdrawn = catalog.withdraw({&stem, 1}, sync_for(durability));
  if (!withdrawn && !TRY(catalog.is_withdrawn(stem))) {
    const bool has_no_room = is_out_of_space(withdrawn.error()) || withdrawn.error().kind == ErrorKind::OutOfMemory;
    if (!has_no_room) return Failure(withdrawn.error());
    // The files give room for the rest. A kill before the name is gone leaves an empty table.
    if (!erase(scope)) {
      // Where a file system copies on write, that room is free once everything has reached the disk.
      syncfs(TRY(File::open(table->path().parent_path(), OpenMode::Read)).descriptor());
      TRY(erase(scope));
    }
    return true;
  }
  // The table is gone now. What can't be removed is left to whoever finds the empty record.
  (void)erase(scope);
  return true;
}

void TableLifecycle::drop_all(std::span<const TablePtr> tables, Catalog& catalog) {
  const size_t most_locks = most_open_tables();
  std::vector<WriteScope> locked;
  std::vector<std::string> stems;
  const auto drop_locked = [&] {
    for (const WriteScope& scope : locked) std::ignore = scope.table().impl_->locked->raise_epoch();  // as in `drop`
    const Status withdrawn = locked.empty() ? Status() : catalog.withdraw(stems, Sync::None);
    for (WriteScope& scope : locked) {
      std::ignore = remove_files(scope);
      // On a full disk, a table without rows has no other room to give the catalog.
      if (!withdrawn) std::ignore = empty_life_file(scope.table().path());
    }
    std::ignore = catalog.clear(std::exchange(stems, {}));
    for (const WriteScope& scope : locked) std::ignore = remove_locked_files(scope.table());
    locked.clear();
  };
  for (auto next = tables.begin(); next != tables.end();) {
    // This process waits for a lock only while it holds no other, so that nobody waits for it in turn.
    Result<std::optional<WriteScope>> scope = WriteScope::claim(*next, DurabilityLevel::Fast, locked.empty());
    if (!locked.empty() && (!scope || !*scope)) {
      drop_locked();
      continue;
    }
    if (scope) {
      locked.push_back(*std::move(*scope));
      // A stray file, as "a b.corv", is not that of the table "a b".
      std::string stem = table_name_of_path((*next)->path());
      if (sanitized_name(stem) == stem) stems.push_back(std::move(stem));
    }
    if (locked.size() == most_locks) drop_locked();
    ++next;
  }
  drop_locked();
}

Status TableLifecycle::redefine(WriteScope& scope, FileSchema schema) {
  TableBackend& table = scope.table();
  const std::string stem = table_name_of_path(table.path());
  TRY(check_definition("", schema));
  TRY(table.impl_->locked->raise_epoch());  // as before a drop
  TRY(table.impl_->catalog->add(stem, TRY(record_of(schema)), sync_for(scope.durability())));
  scope.publish(TableSnapshot::empty(table.path(), std::make_shared<const FileSchema>(std::move(schema))));
  return {};
}

Status TableLifecycle::wipe(const TablePtr& table) {
  WriteScope scope = TRY(claim(table, DurabilityLevel::Fast));
  TRY(remove_files(scope));
  return remove_locked_files(*table);
}

void TableLifecycle::finish_interrupted(const TablePtr& table) {
  // Opening the table does the work, and then fails for want of a table.
  (void)WriteScope::try_begin(table, DurabilityLevel::Fast);
}

}  // namespace corvane
