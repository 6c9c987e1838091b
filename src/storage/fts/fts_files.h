// The files of a table's text index, in the folder `fts_indexes` beside the table:
//
//   t.cfts         the index as it was last built or compacted (fts/storage/snapshot.h)
//   t.cfts.wal     the documents added and removed since (fts/storage/wal.h)
//   t.cfts.state   how much of the log counts, and for which state of the table
//
// Every process that writes or searches the table reads the first 64 bytes of `t.cfts.state`:
//
//    0  8 bytes  "CORVFTST"
//    8  u64      epoch of the table whose rows the index holds; all ones while the index is stale
//   16  u64      generation: a random number for each `t.cfts`
//   24  u64      bytes of the log that count; what lies behind them is the rest of a write that was killed
//   32  u64      records among them
//   40  u32      size of the list of columns
//   44  u32      its CRC-32
//   48  u32      CRC-32 of the bytes 8 to 48, XOR the next number
//   52  u32      a print of the table's files at that epoch. After a power cut, this file and the one that counts the
//                epochs may be older than the table, and agree all the same
//   64           the list of columns: u32 count, all ones for every text column; then each name behind its u32 length
//
// The list never changes: other columns come with another state file. An in-memory table has the same in memory.
#pragma once

#include "base/functional.h"
#include "fts/storage/index_builder.h"
#include "storage/fts/documents.h"

namespace corvane {

struct FtsState {
  static constexpr uint64_t kStale = UINT64_MAX;
  // The generation of an index without documents, whatever lies in its other files.
  static constexpr uint64_t kEmptied = 2;

  uint64_t epoch = kStale;
  uint64_t generation = 0;
  uint64_t log_bytes = 0;
  uint64_t log_records = 0;
  uint32_t table_print = 0;

  bool is_stale() const { return epoch == kStale; }
  bool operator==(const FtsState&) const = default;
};

// Whoever changes a file holds the table's lock. Any thread may read.
class FtsFiles {
 public:
  // Null when the table has no state file.
  static Result<std::shared_ptr<FtsFiles>> open(const Path& table);
  static Result<std::shared_ptr<FtsFiles>> create(const Path& table, const IndexedColumns& columns, bool sync);

  virtual ~FtsFiles() = default;

  // False once another state file has taken the place of this one, or none.
  virtual bool is_in_place() const = 0;
  virtual FtsState state() const = 0;
  virtual void set_state(const FtsState& state) = 0;
  virtual Status sync_state() const = 0;
  // State and log.
  virtual Status sync() const = 0;

  // Those that the documents are made of.
  const IndexedColumns& columns() const { return columns_; }
  // Takes the place of this state file, with the same state and documents.
  virtual Result<std::shared_ptr<FtsFiles>> with_columns(const IndexedColumns& columns, bool sync) const = 0;

  // Part of the log that belongs to `state`; `InvalidData` when the log is shorter.
  virtual Result<BufferPtr> read_log(const FtsState& state, uint64_t begin, uint64_t end) const = 0;
  // Everything that the file holds.
  virtual Result<BufferPtr> read_whole_log() const = 0;
  virtual Status append_to_log(const FtsState& state, Bytes records, bool sync) = 0;
  // The log of a new generation begins with `records`.
  virtual Status replace_log(Bytes records, bool sync) = 0;

  // `t.cfts`, if there is one.
  virtual Result<std::optional<BufferPtr>> snapshot() const = 0;
  // Its size; 0 when there is none.
  virtual uint64_t snapshot_bytes() const = 0;
  // The next `t.cfts`, which is gone again unless it is installed. Needs no lock.
  struct NextSnapshot {
    BufferPtr content;
    std::optional<AtomicFile> file;
  };
  static Result<NextSnapshot> in_memory(FunctionRef<Status(ByteSink)> write);
  virtual Result<NextSnapshot> write_snapshot(FunctionRef<Status(ByteSink)> write, bool sync) const = 0;
  virtual Status install_snapshot(NextSnapshot next, bool sync) = 0;
  virtual Status remove_snapshot() = 0;
  // Renames an unreadable `t.cfts` to `t.cfts.incompatible`.
  virtual Status put_snapshot_aside() = 0;

  // Excludes other builds and compactions, of this process and of others. It is taken before the table's lock, and
  // held until the answer is let go.
  using BuildLock = std::shared_ptr<void>;
  virtual Result<BuildLock> lock_build() = 0;
  // In a forked child, for files in memory: no thread is left that builds.
  virtual void enter_child() {}

 protected:
  explicit FtsFiles(IndexedColumns columns) : columns_(std::move(columns)) {}

 private:
  const IndexedColumns columns_;
};

// For DROP TABLE and DROP FTS INDEX, after the state has been set to `kEmptied`.
Status remove_fts_files(const Path& table);

}  // namespace corvane
