// The file on which processes take turns at a table.
//
// `<table>.corv.lock` is locked with `flock` by whoever changes the table, and its first 16 bytes are mapped by all who
// read them:
//
//   0  u64  the write epoch: how many writes have finished
//   8  u64  the next row id that nobody has reserved
//
// Every write first sets the epoch's top bit, which raising clears: so a writer that is killed, or leaves its work to a
// replay, cannot go unnoticed.
//
// Whoever waits for the lock holds a shared record lock (`F_OFD_SETLK`) on its first byte meanwhile. Writers ask for such
// locks now and then, and stand back for a moment. Without that, a process that writes without pause would keep all
// others out.
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>

#include "base/file.h"

namespace corvane {

class TableFileLock {
 public:
  // Where the file cannot be written it is only watched, and `lock` fails. On a full disk it may have no room for the
  // numbers: then it can be locked, but `check_writable` fails. Where the numbers cannot be had, as in memory, they are
  // this process's own.
  explicit TableFileLock(const Path& table);

  uint64_t epoch() const { return cell(0).load(std::memory_order_acquire) & ~kUnfinished; }
  // Whether no write has finished since `epoch`, and none is unfinished.
  bool is_still_at(uint64_t epoch) const { return cell(0).load(std::memory_order_acquire) == epoch; }
  // Whether a write is under way, or was left so by a writer that is gone.
  bool is_unfinished() const { return cell(0).load(std::memory_order_acquire) & kUnfinished; }
  uint64_t next_row_id() const { return cell(1).load(std::memory_order_acquire); }

  // Whether a process is writing the table, for those who may not write themselves.
  static bool is_held(const Path& table);

  // False when the path has come to name another file or none, as after the removal of the whole directory.
  bool is_in_place() const;
  Status check_writable() const { return failure_ ? Status(Failure(*failure_)) : Status(); }
  // Whether the epoch tells of the writes of other processes.
  bool is_shared() const { return map_ != nullptr; }

  // The lock belongs to this object, so its threads must take turns by other means. Fails as `WouldBlock` when another
  // process has held it for as long as the caller has `patience`.
  Status lock(std::chrono::seconds patience);
  void unlock();

  // While one lives, writers of other processes stand back now and then.
  class Waiting {
   public:
    explicit Waiting(TableFileLock& lock);
    ~Waiting();
    Waiting(const Waiting&) = delete;

   private:
    TableFileLock& lock_;
  };

  // Reserves `count` row ids that are at least `least`, and returns the first. With `check_writable`, but without the
  // lock: a transaction gives its rows their ids long before it writes them.
  Result<uint64_t> reserve_row_ids(uint64_t least, uint64_t count);

  // Under the lock. On a full disk these may fail, as a file system that copies on write needs room for each.
  Status note_unfinished() { return is_unfinished() ? Status() : set_cell(0, epoch() | kUnfinished); }
  Status raise_epoch() { return set_cell(0, epoch() + 1); }
  Status set_next_row_id(uint64_t id) { return set_cell(1, id); }
  Status sync() const;

 private:
  static constexpr uint64_t kUnfinished = uint64_t{1} << 63;

  std::atomic_ref<uint64_t> cell(size_t index) const { return std::atomic_ref(cells_[index]); }
  Status set_cell(size_t index, uint64_t value);
  Status map(OpenMode mode, const Path& table);
  bool has_waiters() const;
  void stand_back();

  Path path_;  // empty in memory
  std::optional<File> file_;
  std::optional<FileStamp> identity_;
  std::optional<Error> failure_;
  BufferPtr map_;
  bool stores_in_map_ = false;
  uint64_t own_cells_[2] = {};
  uint64_t* cells_ = own_cells_;
  std::mutex ids_mutex_;
  std::mutex waiting_mutex_;
  int waiting_ = 0;  // threads of this process
  std::chrono::steady_clock::time_point last_asked_;
};

}  // namespace corvane
