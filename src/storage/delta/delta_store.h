// The delta store, `<table file>.deltastore`: deletions and changed cells that the table file does not have yet.
//
//   u64 N, N times u64   the deleted ids, ascending
//   u64 M, M times       u64 id; the column's name as u64 length and bytes; the value (stored_value.h); u64 seq; u64 0
//   u64                  next_seq
//
// Of two records for a cell the later holds. So cells are added in place: their records over `next_seq`, that again
// behind them, and then M, with which they appear. Whatever else changes the store replaces the file. Records that M
// counts and the file lacks were lost to a power cut or taken back, and are passed over.
//
// A blob is its cell. A Float32 vector is a FixedList; any other is a Binary with its stored payload, because coding
// the floats that it stands for would not always give the same payload again.
#pragma once

#include "storage/on_demand/snapshot/file_state.h"
#include "storage/on_demand/snapshot/snapshot_builder.h"

namespace corvane {

// A longer one is folded, whatever that costs: every process that opens the table holds its changes in memory.
inline constexpr uint64_t kLongestDeltaStore = crossover(256 << 20);

// What `path` names now, and how many records it counts. Where that continues `known`, the answer keeps how far it was
// read; otherwise `records_end` is 0.
Result<DeltaStore> look_at_delta_store(const Path& path, const DeltaStore& known);

// Lays over `table` what the file has behind `records_end`, and notes in `store` how far that went.
Status read_delta_store(DeltaStore& store, SnapshotBuilder& table);

// About how many bytes `changes` take in a store.
uint64_t delta_store_bytes(const FileSchema& schema, const RowChanges& changes);

// A change to the store that is on disk, and that nobody sees before `show`. Without that step the room is given back.
class DeltaStoreChange {
 public:
  // Adds `changed` to a store that `ends_cleanly`.
  static Result<DeltaStoreChange> append(const DeltaStore& store, const FileSchema& schema,
                                         std::span<const CellChanges> changed, bool sync);

  // Replaces the store by one with all the deletions and changes that lie over `table`, and the deletion of the ids
  // `hidden`, which ascend. Where that is nothing, the file goes.
  static Result<DeltaStoreChange> replace(const DeltaStore& store, const Path& path, const TableSnapshot& table,
                                          Sync sync, std::span<const RowId> hidden = {});

  DeltaStoreChange(DeltaStoreChange&& other) noexcept;
  ~DeltaStoreChange();

  // Returns the store as it is then.
  Result<DeltaStore> show();
  bool replaces_file() const { return !path_.empty(); }

 private:
  DeltaStoreChange(const DeltaStore& store, Path path, Sync sync)
      : before_(store), after_(store), path_(std::move(path)), sync_(sync) {}
  Status show_appended() const;
  Status show_replaced();

  DeltaStore before_, after_;
  Path path_;
  Sync sync_;
  std::optional<AtomicFile> aside_;
  bool is_pending_ = true;
};

}  // namespace corvane
