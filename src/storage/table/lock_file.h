// The file on which processes take turns at a table.
//
// `<table>.corv.lock` is locked with `flock` by whoever changes the table, and its first 16 bytes are mapped by all:
//
//   0  u64  the write epoch: how many writes have finished
//   8  u64  the next row id that nobody has reserved
//
// A deletion bit changes neither the size of a file nor a header. So that its writer can't be killed unnoticed before
// it raises the epoch, it first sets the epoch's top bit, which raising clears.
#pragma once

#include <atomic>
#include <chrono>

#include "base/file.h"

namespace corvane {

class TableFileLock {
 public:
  // Where the file cannot be written it is only watched, and `lock` fails. Where it cannot be had at all, as in
  // memory, the two numbers are this process's own.
  explicit TableFileLock(const Path& table);

  uint64_t epoch() const { return cell(0).load(std::memory_order_acquire) & ~kUnfinished; }
  // Whether no write has finished since `epoch`, and none is unfinished.
  bool is_still_at(uint64_t epoch) const { return cell(0).load(std::memory_order_acquire) == epoch; }
  uint64_t next_row_id() const { return cell(1).load(std::memory_order_acquire); }

  // False when the path has come to name another file or none, as after the removal of the whole directory.
  bool is_in_place() const;
  bool is_writable() const { return !failure_; }
  // Whether the epoch tells of the writes of other processes.
  bool is_shared() const { return map_ != nullptr; }

  // The lock belongs to this object, so its threads must take turns by other means. Fails as `WouldBlock` when another
  // process has held it for as long as the caller has `patience`.
  Status lock(std::chrono::seconds patience);
  void unlock();

  // Under the lock.
  void note_unfinished() { cell(0).store(epoch() | kUnfinished, std::memory_order_release); }
  void raise_epoch() { cell(0).store(epoch() + 1, std::memory_order_release); }
  void set_next_row_id(uint64_t id) { cell(1).store(id, std::memory_order_release); }
  Status sync() const;

  // In a forked child, which would otherwise share the lock with its parent, and keep it alive beyond its death.
  void close_inherited() { file_.reset(); }

 private:
  static constexpr uint64_t kUnfinished = uint64_t{1} << 63;

  std::atomic_ref<uint64_t> cell(size_t index) const { return std::atomic_ref(cells_[index]); }
  Status map(OpenMode mode);

  Path path_;  // empty in memory
  std::optional<File> file_;
  std::optional<FileStamp> identity_;
  std::optional<Error> failure_;
  BufferPtr map_;
  uint64_t own_cells_[2] = {};
  uint64_t* cells_ = own_cells_;
};

}  // namespace corvane
