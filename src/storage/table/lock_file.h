// The file on which processes take turns at a table.
//
// `<table>.corv.lock` is locked with `flock` by whoever changes the table, and its first 24 bytes are mapped by all who
// read them:
//
//    0  u64  the write epoch: how many writes have finished
//    8  u64  the next row id that nobody has reserved
//   16  u64  when the last write showed, as a `Moment`; all bits are set while it is about to
//
// Every write first sets the epoch's top bit, which raising clears: so a writer that is killed, or leaves its work to a
// replay, cannot go unnoticed. The bit below it says that the table's files are ahead of what shows.
//
// Processes that write without pause take turns of some milliseconds, since each change costs a while. Whoever waits for
// the lock holds a shared record lock (`F_OFD_SETLK`) on its first byte meanwhile, and leaves the lock alone while the epoch
// rises. A writer whose turn is over asks for such record locks, and stands back for a moment if there are any.
//
// Somebody may remove the file while it is locked, and others would make a new one and lock that. So writers lock the
// table's life file (life_file.h) too.
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>

#include "base/file.h"

namespace corvane {

// Nanoseconds of the machine's steady clock, which all processes share.
using Moment = uint64_t;
inline constexpr Moment kUnknownMoment = UINT64_MAX;
inline Moment present_moment() {
  return std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1);
}

class TableFileLock {
 public:
  // Where the file cannot be written it is only watched, and `lock` fails. On a full disk it may have no room for the
  // numbers: then it can be locked, but `check_writable` fails. Where the numbers cannot be had, as in memory, they are
  // this process's own.
  explicit TableFileLock(const Path& table);

  uint64_t epoch() const { return cell(0).load(std::memory_order_acquire) & ~(kUnfinished | kAhead); }
  // Whether no write has finished since `epoch`, and none is unfinished.
  bool is_still_at(uint64_t epoch) const { return cell(0).load(std::memory_order_acquire) == epoch; }
  // Whether a write is under way, or was left so by a writer that is gone.
  bool is_unfinished() const { return cell(0).load(std::memory_order_acquire) & kUnfinished; }
  // The epoch at which a write shows of which the files tell already; nothing if they are not ahead.
  std::optional<uint64_t> epoch_to_come() const {
    const uint64_t now = cell(0).load(std::memory_order_acquire);
    const bool is_ahead = (now & kAhead) || (is_about_to_show() && (now & kUnfinished));
    return is_ahead ? std::optional((now & ~(kUnfinished | kAhead)) + 1) : std::nullopt;
  }
  // Whether a write is coming to show this very moment. It may be one of several tables, so all readers wait.
  bool is_about_to_show() const { return last_shown() == kUnknownMoment; }
  Moment last_shown() const { return cell(2).load(std::memory_order_acquire); }
  uint64_t next_row_id() const { return cell(1).load(std::memory_order_acquire); }

  // Whether a process is writing the table, for those who may not write themselves.
  static bool is_held(const Path& table);

  // False when the path has come to name another file or none, as after the removal of the whole directory.
  bool is_in_place() const;
  // Whether the file has lost its name. At a third of the cost of `is_in_place`, it tells of no directory that was moved.
  bool is_removed() const;
  Status check_writable() const { return failure_ ? Status(Failure(*failure_)) : Status(); }
  // Fails if the numbers could not be had for want of descriptors or memory, which may be over by now.
  Status check_readable() const;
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

    // Afterwards it keeps writers out until the next pause, for a reader who may not write: a busy one would else change
    // the table again before it is read.
    void pause(std::chrono::microseconds length) const;

   private:
    TableFileLock& lock_;
    std::optional<File> readable_;  // has the record lock of a process that may not write
  };

  // Reserves `count` row ids that are at least `least`, and returns the first. With `check_writable`, but without the
  // lock: a transaction gives its rows their ids long before it writes them.
  Result<uint64_t> reserve_row_ids(uint64_t least, uint64_t count);

  // Under the lock. On a full disk these may fail, as a file system that copies on write needs room for each.
  Status note_unfinished() {
    if (is_unfinished()) return {};
    // Its writer was killed when the write had shown. All readers would wait for the end of this one.
    if (is_about_to_show()) TRY(set_cell(2, present_moment()));
    return set_cell(0, cell(0) | kUnfinished);
  }
  Status note_ahead(bool ahead) { return set_cell(0, epoch() | kUnfinished | (ahead ? kAhead : 0)); }
  // Whoever still reads the state before the write has then looked at the clock before the writer does.
  Status begin_to_show() {
    TRY(note_unfinished());
    return set_cell(2, kUnknownMoment);
  }
  // After a write that was undone the epoch passes over the one to come, for those who have read its traces.
  Status raise_epoch(Moment shown = present_moment(), bool was_undone = false) {
    TRY(set_cell(0, epoch() + 1 + was_undone));
    return set_cell(2, shown);
  }
  Status set_next_row_id(uint64_t id) { return set_cell(1, id); }
  // For a new table, whose writes count from `first` on.
  Status begin_epochs(uint64_t first) {
    return set_cell(0, std::max(epoch(), first) | (cell(0) & (kUnfinished | kAhead)));
  }
  Status sync() const;

 private:
  static constexpr uint64_t kUnfinished = uint64_t{1} << 63, kAhead = kUnfinished >> 1;

  std::atomic_ref<uint64_t> cell(size_t index) const { return std::atomic_ref(cells_[index]); }
  Status set_cell(size_t index, uint64_t value);
  Status map(OpenMode mode, const Path& table);
  bool has_waiters() const;

  Path path_;  // empty in memory
  std::optional<File> file_;
  std::optional<File> life_;
  std::optional<FileStamp> identity_;
  std::optional<Error> failure_;
  BufferPtr map_;
  bool stores_in_map_ = false;
  uint64_t own_cells_[3] = {};
  uint64_t* cells_ = own_cells_;
  std::mutex ids_mutex_;
  std::mutex waiting_mutex_;
  int waiting_ = 0;                                 // threads of this process
  std::chrono::steady_clock::time_point turn_end_;  // from then on others that wait come first
};

}  // namespace corvane
