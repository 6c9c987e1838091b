// FOREIGN KEY from both sides: a value that a child holds must stand in its parent.
#pragma once

#include "storage/index/keyed_table.h"

namespace corvane {

// Judges writes that happen together. Every table is looked at as it will be after them.
class ForeignKeys {
 public:
  struct Write {
    KeyedTable before;
    const RowChanges* changes;
    std::optional<KeyedTable> after;  // worked out when it is first needed
  };

  explicit ForeignKeys(std::span<Write> writes) : writes_(writes) {}

  // Fails unless the values that `changes` bring stand in the parents. Messages count new rows on from `rows_before`.
  Status check_parents(const KeyedTable& table, const RowChanges& changes, uint64_t rows_before);
  // Fails if a child holds a value that `changes` take away.
  Status check_children(const KeyedTable& table, const RowChanges& changes);
  // Fails if another table holds any value that refers to this one.
  Status check_no_children(const KeyedTable& table);

 private:
  struct Child {
    KeyedTable after;
    size_t column;
    std::string parent_column;

    Failure refusal(std::string_view action, const KeyedTable& parent, std::string_view reason) const;
  };

  Result<KeyedTable> after(const TablePtr& table);
  // The columns that refer to one of `table` which `matters`.
  Result<std::vector<Child>> children(const KeyedTable& table, FunctionRef<bool(std::string_view)> matters);

  std::span<Write> writes_;
};

// Fails for a foreign key of the new table `path` that no value could ever meet. Its parent may still be missing.
Status validate_foreign_keys(const FileSchema& schema, const Path& path);

// The tables of its directory that have a foreign key to `table`, itself included. They may have been dropped since.
Result<std::vector<TablePtr>> referring_tables(TableBackend& table);
// Fails for `action` if another table has a foreign key to `table`.
Status check_no_reference(TableBackend& table, std::string_view action);

}  // namespace corvane
