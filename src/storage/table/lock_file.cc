#include "storage/table/lock_file.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <thread>

#include "storage/table/life_file.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr uint64_t kCellBytes = 24;
// A turn is twice as long as the wait for it was. So it stays short beside one who writes now and then, and grows where
// two write without pause: the first write after a change of turns takes up what the others have written.
constexpr std::chrono::milliseconds kShortestTurn(1), kLongestTurn(20);
// How long others have their turns before a writer that waits takes the lock wherever it is free.
constexpr std::chrono::milliseconds kLongestPatience(25);
// How long a writer whose turn is over leaves the lock to those that wait, at most.
constexpr std::chrono::milliseconds kLongestStep(6);

// Gives the numbers room on disk, as zeros where there was nothing. Nothing is written, since another process may have
// stored its numbers meanwhile. Nor does the file grow without that room: who may only read it would map a hole, and
// reading one on a full tmpfs ends the process.
Status reserve_cells(const File& file) {
  int answer;
  do answer = fallocate(file.descriptor(), 0, 0, kCellBytes);
  while (answer != 0 && errno == EINTR);
  if (answer == 0) return {};
  Failure failure = file_error(errno, file.path());
  if (is_out_of_space(failure.error())) return failure;
  // Where the system can't fill a hole, it keeps none.
  return TRY(file.stamp()).size < kCellBytes ? file.resize(kCellBytes) : Status();
}

// Whether a store into a map of the file needs no new room, at a quarter of the cost of a one-row write.
bool writes_in_place(const File& file) {
  struct statfs system;
  return fstatfs(file.descriptor(), &system) == 0 &&
         (system.f_type == EXT4_SUPER_MAGIC || system.f_type == TMPFS_MAGIC);
}

// The bytes of the file whose record locks processes use.
constexpr off_t kWaitRecord = 0, kIdRecord = 8;

struct flock record(off_t byte, short type) {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = byte, .l_len = 1};
}

}  // namespace

TableFileLock::TableFileLock(const Path& table) {
  if (is_memory_path(table)) return;
  path_ = with_suffix(table, suffix::kLock);
  if (Status mapped = map(OpenMode::Create, table); !mapped) {
    failure_ = std::move(mapped).error();
    if (!file_) (void)map(OpenMode::Read, table);
  }
}

Status TableFileLock::map(OpenMode mode, const Path& table) {
  const bool writable = mode != OpenMode::Read;
  File file = TRY(File::open(path_, mode, table));
  identity_ = TRY(file.stamp());
  if (identity_->size > kCellBytes) return invalid_data("Not a lock file: ", path_);
  // A map keeps its open file alive, and with it a lock. So the lock gets an open file of its own.
  if (writable) file_ = TRY(File::open_if_present(path_, OpenMode::Write));
  if (writable && !file_) return map(mode, table);  // a DROP has just removed it
  if (writable) life_ = TRY(File::open(life_path(table), OpenMode::Create, table));
  // A page without room on disk would end the process that touches it.
  if (writable) TRY(reserve_cells(file));
  if (!writable && (identity_->size < kCellBytes || file.is_layered())) return {};
  map_ = TRY(file.map(kCellBytes));
  if (writable && writes_in_place(file)) {
    stores_in_map_ = mprotect(const_cast<uint8_t*>(map_->data()), kCellBytes, PROT_READ | PROT_WRITE) == 0;
  }
  cells_ = reinterpret_cast<uint64_t*>(const_cast<uint8_t*>(map_->data()));
  return {};
}

Status TableFileLock::set_cell(size_t index, uint64_t value) {
  if (map_ && !stores_in_map_)
    return file_->write_at(index * sizeof value, {reinterpret_cast<const uint8_t*>(&value), sizeof value});
  cell(index).store(value, std::memory_order_seq_cst);
  return {};
}

Status TableFileLock::check_readable() const {
  const int reason = failure_ && !map_ ? failure_->system_code : 0;
  return reason == EMFILE || reason == ENFILE || reason == ENOMEM ? Status(Failure(*failure_)) : Status();
}

bool TableFileLock::is_in_place() const {
  if (path_.empty()) return true;
  const std::optional<FileStamp> stamp = stamp_of(path_).value_or(std::nullopt);
  if (!stamp || !identity_) return !stamp && !identity_;
  // Others may have given the file room since it was found without.
  return stamp->same_file(*identity_) && (map_ || stamp->size == identity_->size);
}

bool TableFileLock::is_removed() const {
  struct stat status;
  return file_ ? fstat(file_->descriptor(), &status) == 0 && status.st_nlink == 0 : !is_in_place();
}

Status TableFileLock::lock(std::chrono::seconds patience) {
  if (failure_ && !file_) return Failure(*failure_);
  if (!file_) return {};
  const auto lock_both = [&](std::chrono::seconds patience, FunctionRef<bool()> may_try) -> Status {
    TRY(file_->lock(patience, may_try));
    const Status alone = life_ ? life_->lock(patience) : Status();
    if (!alone) file_->unlock();
    return alone;
  };
  const bool may_wait = patience > std::chrono::seconds(0);
  const auto start = std::chrono::steady_clock::now();
  bool stands_back = false;
  if (may_wait && start >= turn_end_) {
    turn_end_ = start + kShortestTurn;
    stands_back = has_waiters();
  }
  if (!stands_back) {
    Status locked = lock_both({}, [] { return true; });
    if (locked || !may_wait) return locked;
  }

  // Whoever stands back does not count as waiting yet: two would else wait for each other beside a free lock.
  std::optional<Waiting> waiting;
  uint64_t last_seen = epoch();
  const auto may_try = [&] {
    const uint64_t before = std::exchange(last_seen, epoch());
    const auto waited = std::chrono::steady_clock::now() - start;
    stands_back = stands_back && waited < kLongestStep && has_waiters();
    if (stands_back) return false;
    if (!waiting) waiting.emplace(*this);
    // In the middle of another's turn the lock is free for some microseconds after each write.
    return last_seen == before || waited >= kLongestPatience;
  };
  const Status locked = lock_both(patience, may_try);
  const auto now = std::chrono::steady_clock::now();
  turn_end_ = now + std::clamp<std::chrono::nanoseconds>(2 * (now - start), kShortestTurn, kLongestTurn);
  return locked;
}

void TableFileLock::unlock() {
  if (life_) life_->unlock();
  if (file_) file_->unlock();
}

Result<uint64_t> TableFileLock::reserve_row_ids(uint64_t least, uint64_t count) {
  const std::atomic_ref<uint64_t> next = cell(1);
  if (map_ && !stores_in_map_) {
    const std::lock_guard threads(ids_mutex_);
    struct flock processes = record(kIdRecord, F_WRLCK);
    while (fcntl(file_->descriptor(), F_OFD_SETLKW, &processes) != 0) {
      if (errno != EINTR) return file_error(errno, path_);
    }
    const uint64_t first = std::max(next.load(std::memory_order_acquire), least);
    const Status stored = first + count == next ? Status() : set_next_row_id(first + count);
    processes.l_type = F_UNLCK;
    fcntl(file_->descriptor(), F_OFD_SETLK, &processes);
    TRY(stored);
    return first;
  }
  uint64_t known = next.load(std::memory_order_acquire), first;
  do first = std::max(known, least);
  while (!next.compare_exchange_weak(known, first + count, std::memory_order_acq_rel));
  return first;
}

bool TableFileLock::is_held(const Path& table) {
  const Result<File> file = File::open(with_suffix(table, suffix::kLock), OpenMode::Read);
  return file && flock(file->descriptor(), LOCK_SH | LOCK_NB) != 0;  // closing the file gives the lock back
}

bool TableFileLock::has_waiters() const {
  struct flock others = record(kWaitRecord, F_WRLCK);
  return fcntl(file_->descriptor(), F_OFD_GETLK, &others) == 0 && others.l_type != F_UNLCK;
}

TableFileLock::Waiting::Waiting(TableFileLock& lock) : lock_(lock) {
  const std::lock_guard guard(lock_.waiting_mutex_);
  struct flock shared = record(kWaitRecord, F_RDLCK);
  if (lock_.waiting_++ == 0 && lock_.file_) fcntl(lock_.file_->descriptor(), F_OFD_SETLK, &shared);
  if (lock_.file_) return;
  if (Result<File> readable = File::open(lock_.path_, OpenMode::Read)) {
    fcntl(readable->descriptor(), F_OFD_SETLK, &shared);
    readable_ = *std::move(readable);
  }
}

TableFileLock::Waiting::~Waiting() {
  const std::lock_guard guard(lock_.waiting_mutex_);
  struct flock none = record(kWaitRecord, F_UNLCK);
  if (--lock_.waiting_ == 0 && lock_.file_) fcntl(lock_.file_->descriptor(), F_OFD_SETLK, &none);
}

void TableFileLock::Waiting::pause(std::chrono::microseconds length) const {
  if (readable_) readable_->unlock();
  std::this_thread::sleep_for(length);
  if (readable_) flock(readable_->descriptor(), LOCK_SH | LOCK_NB);
}

Status TableFileLock::sync() const { return file_ ? file_->sync() : Status(); }

}  // namespace corvane
