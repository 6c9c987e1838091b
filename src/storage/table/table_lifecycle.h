// How a table comes to be and ends, so that a kill at any step leaves it whole or not at all.
//
//   create            leftovers removed → schema record → name
//   create with rows  leftovers removed → empty record → name → rows → schema record
//   drop              empty record → files → name → record;  without room for the empty record it begins with the files
//
// While its record is empty a table does not exist, and whoever finds such a record and gets the table's lock finishes
// the drop. A temporary table has neither record nor name: it exists while its file does.
#pragma once

#include "storage/catalog/catalog.h"
#include "storage/table/table_backend.h"

namespace corvane {

class TableLifecycle {
 public:
  using Fill = FunctionRef<Status(WriteScope&)>;

  static Result<bool> create(const TablePtr& table, std::string_view name, FileSchema schema,
                             DurabilityLevel durability, NameCheck check, const Fill* fill);
  // `check` is asked under the table's lock.
  static Result<bool> drop(const TablePtr& table, DurabilityLevel durability, FunctionRef<Status()> check);
  // Gives a listed table that has neither file nor rows another schema.
  static Status redefine(WriteScope& scope, FileSchema schema);

  // Drops tables of one directory, even if its catalog is damaged. What fails is passed over.
  static void drop_all(std::span<const TablePtr> tables, Catalog& catalog);

  // Removes the files of a table that is in no catalog, or in one that is about to go.
  static Status wipe(const TablePtr& table);

  // For a table that was found withdrawn. Does nothing unless the lock is free.
  static void finish_interrupted(const TablePtr& table);
  // The steps of a drop that follow the empty record.
  static Status erase(WriteScope& scope);

  // The locks of a table that may have yet to be created.
  static Result<WriteScope> claim(const TablePtr& table, DurabilityLevel durability);

 private:
  static Status remove_files(WriteScope& scope);
  static Status enter(WriteScope& scope, std::string_view name, NameCheck check, const Fill* fill);
};

}  // namespace corvane
