#include "base/file.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <atomic>
#include <system_error>
#include <thread>

#include "base/cancellation.h"
#include "base/open_directory.h"
#include "base/work_slot.h"

namespace corvane {
namespace {

using Kind = FileChange::Kind;

std::atomic<FileHook> file_hook = nullptr;

// Runs a system call until no signal interrupts it.
Result<int64_t> checked(const Path& path, auto call) {
  for (;;) {
    if (const int64_t answer = call(); answer >= 0) return answer;
    if (errno != EINTR) return file_error(errno, path);
  }
}

Status announce(const FileChange& change) {
  const FileHook hook = file_hook.load(std::memory_order_relaxed);
  if (const int number = hook ? hook(change) : 0) return file_error(number, change.path);
  return {};
}

Status make_change(const FileChange& change, auto call) {
  TRY(announce(change));
  TRY(checked(change.path, call));
  return {};
}

bool is_missing(int number) { return number == ENOENT || number == ENOTDIR; }

FileStamp to_stamp(const struct stat& status) {
  return {status.st_dev, status.st_ino, static_cast<uint64_t>(status.st_size),
          status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

// Creates a file that did not exist. Nobody can open it whom `like` keeps out.
int create_like(const char* path, const Path& like, int flags) {
  struct stat model;
  if (like.empty() || stat(like.c_str(), &model) != 0) return ::open(path, flags | O_CREAT | O_EXCL, 0666);
  const int descriptor = ::open(path, flags | O_CREAT | O_EXCL, model.st_mode & 0700);
  if (descriptor < 0) return descriptor;
  // Only root gives files away, but whoever belongs to a group may give them to it.
  const bool has_group =
      fchown(descriptor, model.st_uid, model.st_gid) == 0 || fchown(descriptor, -1, model.st_gid) == 0;
  std::ignore = fchmod(descriptor, model.st_mode & (has_group ? 0777 : 0707));
  return descriptor;
}

// The log of btrfs brings a synced file to disk without names that were changed before, and a name without the content
// that was only written out.
bool syncs_out_of_order(const File& file) {
  struct statfs system;
  return fstatfs(file.descriptor(), &system) == 0 && system.f_type == BTRFS_SUPER_MAGIC;
}

class MappedBuffer : public arrow::Buffer {
 public:
  MappedBuffer(void* address, uint64_t size) : Buffer(static_cast<const uint8_t*>(address), size) {}
  ~MappedBuffer() override { munmap(const_cast<uint8_t*>(data_), size_); }
};

}  // namespace

void set_file_hook(FileHook hook) { file_hook = hook; }

Failure file_error(int number, const Path& path) {
  const ErrorKind kind = is_missing(number)                    ? ErrorKind::NotFound
                         : number == EEXIST                    ? ErrorKind::AlreadyExists
                         : number == EACCES || number == EPERM ? ErrorKind::PermissionDenied
                         : number == ENOMEM                    ? ErrorKind::OutOfMemory
                                                               : ErrorKind::Other;
  Error error{kind, "", number};
  error.message = concat(system_text(error), ": ", path);
  return Failure(std::move(error));
}

std::string system_text(const Error& error) {
  const int number = error.system_code;
  return number ? concat(std::generic_category().message(number), " (os error ", number, ")") : error.message;
}

bool is_out_of_space(const Error& error) { return error.system_code == ENOSPC || error.system_code == EDQUOT; }

Result<File> File::open(const Path& path, OpenMode mode, const Path& like) {
  constexpr int kFlags[] = {O_RDONLY, O_RDWR, O_RDWR, O_RDWR, O_RDONLY, O_WRONLY | O_NONBLOCK};
  const bool follows_links = mode == OpenMode::Input || mode == OpenMode::Stream;
  // Nor does a pipe among the files of a database hold anybody up.
  const int flags = kFlags[std::to_underlying(mode)] | O_CLOEXEC | (follows_links ? 0 : O_NOFOLLOW | O_NONBLOCK);
  if (path.native().contains('\0')) return invalid_input("file name contains a NUL byte");
  if (mode == OpenMode::Create || mode == OpenMode::CreateNew) TRY(announce({Kind::Create, path}));
  const auto open = [&] {
    if (mode == OpenMode::CreateNew) return create_like(path.c_str(), like, flags);
    int number = ::open(path.c_str(), flags);
    if (mode != OpenMode::Create || number >= 0 || errno != ENOENT) return number;
    number = create_like(path.c_str(), like, flags);
    // Another has just created it, and may have removed it again.
    return number < 0 && errno == EEXIST ? ::open(path.c_str(), flags | O_CREAT, 0666) : number;
  };
  for (;;) {
    Descriptor descriptor(open);
    if (descriptor) return File(path, std::move(descriptor));
    if (errno != EINTR) return file_error(errno, path);
  }
}

Result<std::optional<File>> File::open_if_present(const Path& path, OpenMode mode) {
  Result<File> file = open(path, mode);
  if (!file && file.error().kind == ErrorKind::NotFound) return std::nullopt;
  return TRY(std::move(file));
}

Result<FileStamp> File::stamp() const {
  struct stat status;
  TRY(checked(path_, [&] { return fstat(descriptor(), &status); }));
  return to_stamp(status);
}

bool File::is_layered() const {
  struct statfs system;
  return fstatfs(descriptor(), &system) == 0 && system.f_type == OVERLAYFS_SUPER_MAGIC;
}

Result<size_t> File::read_at(uint64_t offset, std::span<uint8_t> out) const {
  size_t done = 0;
  while (done < out.size()) {
    const int64_t count =
        TRY(checked(path_, [&] { return pread(descriptor(), out.data() + done, out.size() - done, offset + done); }));
    if (count == 0) break;
    done += count;
  }
  return done;
}

Result<BufferPtr> File::read_from(uint64_t offset) const {
  const uint64_t size = std::max(TRY(stamp()).size, offset) - offset;
  const BufferPtr buffer = TRY(allocate<uint8_t>(size));
  const size_t count = TRY(read_at(offset, {buffer->mutable_data(), size}));
  return arrow::SliceBuffer(buffer, 0, count);
}

Result<BufferPtr> File::map(uint64_t size) const {
  if (size == 0) return allocate<uint8_t>(0);
  void* address = mmap(nullptr, size, PROT_READ, MAP_SHARED, descriptor(), 0);
  if (address == MAP_FAILED) return file_error(errno, path_);
  return std::make_shared<MappedBuffer>(address, size);
}

void read_sparsely(const BufferPtr& map) { madvise(const_cast<uint8_t*>(map->data()), map->size(), MADV_RANDOM); }

void read_ahead(Bytes mapped) {
  constexpr uintptr_t kMostAtOnce = 512 << 10;  // of a longer range, many systems read no more than a beginning
  static const uintptr_t page_size = sysconf(_SC_PAGESIZE);
  const uintptr_t end = reinterpret_cast<uintptr_t>(mapped.data() + mapped.size());
  for (uintptr_t at = reinterpret_cast<uintptr_t>(mapped.data()) & ~(page_size - 1); at < end; at += kMostAtOnce) {
    madvise(reinterpret_cast<void*>(at), std::min(end - at, kMostAtOnce), MADV_WILLNEED);
  }
}

void put_aside(Bytes mapped) {
  static const uintptr_t page_size = sysconf(_SC_PAGESIZE);
  const uintptr_t first = (reinterpret_cast<uintptr_t>(mapped.data()) + page_size - 1) & ~(page_size - 1);
  const uintptr_t end = reinterpret_cast<uintptr_t>(mapped.data() + mapped.size()) & ~(page_size - 1);
  if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_DONTNEED);
}

Status File::write_at(uint64_t offset, Bytes bytes) const {
  TRY(announce({.kind = Kind::Write, .path = path_, .offset = offset, .bytes = bytes}));
  for (size_t done = 0; done < bytes.size();) {
    done += TRY(checked(path_, [&] { return pwrite(descriptor(), &bytes[done], bytes.size() - done, offset + done); }));
  }
  return {};
}

Status File::write(Bytes bytes) const {
  constexpr int kLongestWait = 100;  // ms
  TRY(announce({.kind = Kind::Write, .path = path_, .bytes = bytes}));
  for (size_t done = 0; done < bytes.size();) {
    TRY(check_cancelled());
    pollfd room{descriptor(), POLLOUT, 0};
    poll(&room, 1, kLongestWait);
    done += TRY(checked(path_, [&] {
      const ssize_t count = ::write(descriptor(), &bytes[done], bytes.size() - done);
      return count < 0 && errno == EAGAIN ? 0 : count;
    }));
  }
  return {};
}

Status File::resize(uint64_t size) const {
  return make_change({.kind = Kind::Resize, .path = path_, .size = size},
                     [&] { return ftruncate(descriptor(), size); });
}

Status File::punch_hole(uint64_t offset, uint64_t size) const {
  return make_change({Kind::PunchHole, path_, offset, size},
                     [&] { return fallocate(descriptor(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, size); });
}

void File::start_writeback(uint64_t offset, uint64_t size) const {
  sync_file_range(descriptor(), offset, size, SYNC_FILE_RANGE_WRITE);
}

Status File::write_out() const {
  constexpr unsigned kWait = SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
  return make_change({Kind::WriteOut, path_}, [&] {
    // In a file system of layers it would do nothing.
    const int answer = is_layered() ? fdatasync(descriptor()) : sync_file_range(descriptor(), 0, 0, kWait);
    return answer != 0 && errno == ENOSYS ? fdatasync(descriptor()) : answer;
  });
}

Status File::sync() const {
  return make_change({Kind::Sync, path_}, [&] { return fdatasync(descriptor()); });
}

Status File::lock(std::chrono::milliseconds patience, FunctionRef<bool()> may_try) const {
  constexpr std::chrono::microseconds kFirstPause(100), kLongestPause(500);
  const auto start = std::chrono::steady_clock::now();
  std::optional<LentSlot> lent;
  for (auto pause = kFirstPause;; pause = std::min(2 * pause, kLongestPause)) {
    if (!may_try()) {
      pause = kFirstPause;
      errno = EWOULDBLOCK;
    } else if (flock(descriptor(), LOCK_EX | LOCK_NB) == 0) {
      return {};
    }
    const std::string reason = file_error(errno, path_).error().message;
    if (patience.count() == 0) return fail(ErrorKind::WouldBlock, "Database is locked: ", reason);
    const auto waited = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
    if (waited >= patience) {
      return fail(ErrorKind::WouldBlock, "Database is locked (waited ", waited.count(), "ms): ", reason);
    }
    if (!lent) lent.emplace();
    std::this_thread::sleep_for(pause);
  }
}

void File::unlock() const { flock(descriptor(), LOCK_UN); }

Result<AtomicFile> AtomicFile::create(const Path& target, const Path& like) {
  static std::atomic<uint64_t> counter = 0;
  constexpr size_t kLongestStem = 200;
  const Path stem = target.filename().native().size() > kLongestStem ? target.parent_path() / "" : target;
  const Path& model = may_exist(target) ? target : like;
  for (;;) {  // a killed process with the same id may have left the name behind
    const Path path = concat(stem, '.', getpid(), '.', counter++, ".tmp");
    Result<File> file = File::open(path, OpenMode::CreateNew, model);
    if (!file && file.error().kind == ErrorKind::AlreadyExists) continue;
    if (!file) return Failure(file.error());
    // Another process that found the file before it was locked has taken it for an abandoned one.
    const bool is_locked = flock(file->descriptor(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
    if (is_locked && may_exist(path)) return AtomicFile(std::move(*file), target);
  }
}

AtomicFile::AtomicFile(AtomicFile&& other) noexcept
    : file_(std::move(other.file_)), target_(std::move(other.target_)), placed_(std::exchange(other.placed_, true)) {}

AtomicFile::~AtomicFile() {
  if (!placed_) (void)remove_file(file_.path());
}

Status AtomicFile::replace_target(Sync sync) { return place(sync, true); }
Status AtomicFile::create_target(Sync sync) { return place(sync, false); }

Status AtomicFile::place(Sync sync, bool replace) {
  if (sync != Sync::Unordered) {
    TRY(sync == Sync::None && !syncs_out_of_order(file_) ? file_.write_out() : file_.sync());
  }
  std::optional<OpenDirectory> directory;
  if (sync == Sync::All) directory = TRY(OpenDirectory::open(target_.parent_path()));
  const char* from = file_.path().c_str();
  TRY(make_change({.kind = Kind::Rename, .path = file_.path(), .target = &target_}, [&] {
    if (replace) return rename(from, target_.c_str());
    // Each of the two is missing in some file systems.
    if (renameat2(AT_FDCWD, from, AT_FDCWD, target_.c_str(), RENAME_NOREPLACE) == 0) return 0;
    const int answer = errno == EEXIST ? -1 : link(from, target_.c_str());
    if (answer == 0) unlink(from);
    return answer;
  }));
  placed_ = true;
  file_.unlock();
  file_.path_ = target_;
  return directory ? directory->sync() : Status();
}

bool may_exist(const std::string& path) { return access(path.c_str(), F_OK) == 0 || !is_missing(errno); }

Result<std::optional<FileStamp>> stamp_of(const Path& path) {
  struct stat status;
  if (stat(path.c_str(), &status) == 0) return to_stamp(status);
  if (is_missing(errno)) return std::nullopt;
  return file_error(errno, path);
}

Result<std::optional<BufferPtr>> read_file(const Path& path) {
  const std::optional<File> file = TRY(File::open_if_present(path, OpenMode::Read));
  if (!file) return std::nullopt;
  return TRY(file->read_from(0));
}

Status replace_file(const Path& path, Bytes content, Sync sync, const Path& like) {
  AtomicFile aside = TRY(AtomicFile::create(path, like));
  TRY(aside.file().write_at(0, content));
  return aside.replace_target(sync);
}

Status rename_file(const Path& from, const Path& to) {
  return make_change({.kind = Kind::Rename, .path = from, .target = &to},
                     [&] { return rename(from.c_str(), to.c_str()); });
}

Status sync_directory(const Path& directory) { return TRY(OpenDirectory::open(directory)).sync(); }

Result<OpenDirectory> OpenDirectory::open(const Path& directory) {
  return OpenDirectory(directory, TRY(File::open(directory.empty() ? "." : directory, OpenMode::Input)));
}

Status OpenDirectory::sync() const {
  return make_change({Kind::SyncDirectory, path_}, [&] { return fsync(file_.descriptor()); });
}

Status settle_removals(const Path& directory) {
  const std::optional<File> open = TRY(File::open_if_present(directory, OpenMode::Input));
  return open && syncs_out_of_order(*open) ? sync_directory(directory) : Status();
}

Status make_directories(const Path& directory) {
  std::error_code error;
  if (std::filesystem::is_directory(directory, error)) return {};
  TRY(announce({Kind::MakeDirectory, directory}));
  std::filesystem::create_directories(directory, error);
  return error ? file_error(error.value(), directory) : Status();
}

Status refuse_link(const Path& folder) {
  struct stat status;
  const bool is_link = lstat(folder.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
  return is_link ? file_error(ELOOP, folder) : Status();
}

Status make_folder(const Path& folder) {
  TRY(refuse_link(folder));
  return make_directories(folder);
}

Status remove_file(const Path& path) {
  return make_change({Kind::Remove, path}, [&] { return unlink(path.c_str()) == 0 || is_missing(errno) ? 0 : -1; });
}

Status remove_tree(const Path& path) {
  TRY(announce({Kind::Remove, path}));
  std::error_code error;
  std::filesystem::remove_all(path, error);
  return error && !is_missing(error.value()) ? file_error(error.value(), path) : Status();
}

Status remove_directory_if_empty(const Path& directory) {
  return make_change({Kind::Remove, directory},
                     [&] { return rmdir(directory.c_str()) == 0 || is_missing(errno) || errno == ENOTEMPTY ? 0 : -1; });
}

Result<std::vector<DirectoryEntry>> list_directory(const Path& directory) {
  std::vector<DirectoryEntry> entries;
  std::error_code error, vanished;
  for (std::filesystem::directory_iterator at(directory, error), end; !error && at != end; at.increment(error)) {
    entries.push_back({at->path().filename(), at->is_directory(vanished)});
  }
  if (error && !is_missing(error.value())) return file_error(error.value(), directory);
  std::ranges::sort(entries, {}, &DirectoryEntry::name);
  return entries;
}

}  // namespace corvane
