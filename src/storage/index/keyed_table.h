// A snapshot whose rows can be found by their keys.
#pragma once

#include <chrono>

#include "storage/index/index_catalog.h"
#include "storage/index/key_index.h"
#include "storage/rows/cells.h"

namespace corvane {

using KeyIndexPtr = std::shared_ptr<const KeyIndex>;
using IndexCatalogPtr = std::shared_ptr<const IndexCatalog>;
// Each piece has an array for each column of a key.
using KeyPieces = std::vector<arrow::ArrayVector>;

// Cheap to copy, and safe to use from many threads. A key index is built from the table when it is worth it. From then on
// it follows the table: whoever needs it for another state brings it there by the difference between the two, whichever
// process has written it.
class KeyedTable {
 public:
  // The table's present state, with all that is known of it.
  static Result<KeyedTable> of(const TablePtr& table);
  static Result<KeyedTable> of(WriteScope& scope);
  // The state that a reader has, which may be an earlier one. What is known of the present state stays.
  static Result<KeyedTable> of(const TablePtr& table, const SnapshotPtr& read);

  const TablePtr& table() const { return table_; }
  const SnapshotPtr& snapshot() const { return snapshot_; }
  const FileSchema& schema() const { return *snapshot_->schema(); }
  const TypePtr& type_of(size_t column) const { return snapshot_->arrow_schema()->field(column + 1)->type(); }

  Result<IndexCatalogPtr> secondary_indexes() const;

  // All rows by their key in `columns`.
  Result<KeyIndexPtr> index(const KeyColumns& columns) const;
  // The same for an index file, which knows vectors only as NULL. What is built for it is not kept.
  Result<KeyIndexPtr> index_for_file(const KeyColumns& columns) const;
  // All rows by their key in `columns`, or null when one more scan is cheaper than building the index. Writers hold the
  // table's lock, so for them it is built in the background.
  enum class Building : uint8_t { HoldsUpCaller, HoldsUpNobody };
  Result<KeyIndexPtr> index_if_worthwhile(const KeyColumns& columns, Building building = Building::HoldsUpCaller) const;
  // At least the rows that have one of `keys`, which are of the columns' types.
  Result<KeyIndexPtr> index_for(const KeyColumns& columns, const KeyPieces& keys) const;
  // The greatest value of an integer column, the rows in the sorted list `except` aside.
  Result<std::optional<int64_t>> greatest(size_t column, std::span<const RowId> except) const;

  // Whether two rows have one key in `columns`, now or after `changes`. A key that holds a NULL is like no other.
  Result<bool> repeats_key(const KeyColumns& columns) const;
  Result<bool> would_repeat_key(const KeyColumns& columns, const RowChanges& changes) const;

  // For a transaction: the last state on the way to this one, or this one itself, that was indexed for a text search. Null
  // when there is none.
  SnapshotPtr last_searched() const;
  void note_searched() const;

  // As `TableSnapshot::with_changes`.
  Result<KeyedTable> with_changes(const RowChanges& changes, RowId first_id) const;
  // A write has moved the rows of `from`, which now lie in `to`. So nobody need read them again to bring an index there,
  // once the write shows.
  static void follow_move(TableBackend& table, const TableSnapshot& from, const SnapshotPtr& to);
  // After a write: sees to it that no index keeps what the write has replaced.
  static void follow(WriteScope& scope);
  // Says what the index catalog is about to be. Rows that are saved on the way have to meet that.
  void expect_catalog(const IndexCatalog& catalog) const;
  // Drops all that is known.
  static void forget(WriteScope& scope);

 private:
  struct Knowledge;
  struct Slot;

  KeyedTable(TablePtr table, SnapshotPtr snapshot, std::shared_ptr<Knowledge> known);
  static KeyedTable of_present(TablePtr table, SnapshotPtr snapshot);

  // Nothing where this is it. What is known of another state, as that of a transaction, goes with it. So what follows the
  // table there has to follow it to the latest state too, or the next transaction would have a longer way.
  std::optional<KeyedTable> latest_state() const;
  // Null where none is known, or it can't follow.
  KeyIndexPtr known_index(const KeyColumns& columns) const;
  // The same for `greatest`.
  std::optional<int64_t> known_greatest(size_t column) const;
  // That a scan has stood in for the index.
  void count_scan(const KeyColumns& columns, std::chrono::nanoseconds taken) const;
  // So that nothing of these keeps a file or memory that the table has let go.
  void take_indexes_along() const;

  TablePtr table_;
  SnapshotPtr snapshot_;
  std::shared_ptr<Knowledge> known_;
};

// The keys that a write gives to some columns of a table. It may come in any number of parts: what is too long for
// memory lies in files, as in a `KeyIndex`.
class WrittenKeys {
 public:
  WrittenKeys(const KeyedTable& table, KeyColumns columns)
      : table_(table), columns_(std::move(columns)), entering_(table.table()->path()) {}

  Status add(const RowChanges& part);
  // To be asked once, after the last part: whether two rows will have one key. One that holds a NULL is like no other.
  Result<bool> repeat();

 private:
  KeyedTable table_;  // before the write
  KeyColumns columns_;
  RowIds leaving_;
  KeyIndex entering_;
  KeyList latest_;        // of the entering keys, not in `entering_` yet
  KeyPieces first_keys_;  // of those that enter; as many as show that they are not few
  int64_t rows_ = 0;
};

}  // namespace corvane
