#include "base/file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <system_error>

#include "base/open_directory.h"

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

class MappedBuffer : public arrow::Buffer {
 public:
  MappedBuffer(void* address, uint64_t size, bool writable) : Buffer(static_cast<const uint8_t*>(address), size) {
    is_mutable_ = writable;
  }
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

Result<File> File::open(const Path& path, OpenMode mode) {
  constexpr int kFlags[] = {O_RDONLY, O_RDWR, O_RDWR | O_CREAT, O_RDWR | O_CREAT | O_EXCL, O_RDONLY, O_WRONLY};
  const bool follows_links = mode == OpenMode::Input || mode == OpenMode::Stream;
  // Nor does a pipe among the files of a database hold anybody up.
  const int flags = kFlags[std::to_underlying(mode)] | O_CLOEXEC | (follows_links ? 0 : O_NOFOLLOW | O_NONBLOCK);
  if (path.native().contains('\0')) return invalid_input("file name contains a NUL byte");
  if (flags & O_CREAT) TRY(announce({Kind::Create, path}));
  const int64_t descriptor = TRY(checked(path, [&] { return ::open(path.c_str(), flags, 0666); }));
  return File(path, static_cast<int>(descriptor));
}

Result<std::optional<File>> File::open_if_present(const Path& path, OpenMode mode) {
  Result<File> file = open(path, mode);
  if (!file && file.error().kind == ErrorKind::NotFound) return std::nullopt;
  return TRY(std::move(file));
}

File& File::operator=(File&& other) noexcept {
  std::swap(path_, other.path_);
  std::swap(descriptor_, other.descriptor_);
  return *this;
}

File::~File() {
  if (descriptor_ >= 0) close(descriptor_);
}

Result<FileStamp> File::stamp() const {
  struct stat status;
  TRY(checked(path_, [&] { return fstat(descriptor_, &status); }));
  return to_stamp(status);
}

Result<size_t> File::read_at(uint64_t offset, std::span<uint8_t> out) const {
  size_t done = 0;
  while (done < out.size()) {
    const int64_t count =
        TRY(checked(path_, [&] { return pread(descriptor_, out.data() + done, out.size() - done, offset + done); }));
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

Result<BufferPtr> File::map(uint64_t size, bool writable) const {
  if (size == 0) return allocate<uint8_t>(0);
  void* address = mmap(nullptr, size, PROT_READ | (writable ? PROT_WRITE : 0), MAP_SHARED, descriptor_, 0);
  if (address == MAP_FAILED) return file_error(errno, path_);
  // Around each page that is missing the system would read megabytes, most of them of other columns.
  madvise(address, size, MADV_RANDOM);
  return std::make_shared<MappedBuffer>(address, size, writable);
}

void read_ahead(Bytes mapped) {
  static const uintptr_t page_size = sysconf(_SC_PAGESIZE);
  const uintptr_t begin = reinterpret_cast<uintptr_t>(mapped.data()) & ~(page_size - 1);
  madvise(reinterpret_cast<void*>(begin), reinterpret_cast<uintptr_t>(mapped.data() + mapped.size()) - begin,
          MADV_WILLNEED);
}

Status File::write_at(uint64_t offset, Bytes bytes) const {
  TRY(announce({.kind = Kind::Write, .path = path_, .offset = offset, .bytes = bytes}));
  for (size_t done = 0; done < bytes.size();) {
    done += TRY(checked(path_, [&] { return pwrite(descriptor_, &bytes[done], bytes.size() - done, offset + done); }));
  }
  return {};
}

Status File::write(Bytes bytes) const {
  TRY(announce({.kind = Kind::Write, .path = path_, .bytes = bytes}));
  for (size_t done = 0; done < bytes.size();) {
    done += TRY(checked(path_, [&] { return ::write(descriptor_, &bytes[done], bytes.size() - done); }));
  }
  return {};
}

Status File::resize(uint64_t size) const {
  return make_change({.kind = Kind::Resize, .path = path_, .size = size}, [&] { return ftruncate(descriptor_, size); });
}

Status File::punch_hole(uint64_t offset, uint64_t size) const {
  return make_change({Kind::PunchHole, path_, offset, size},
                     [&] { return fallocate(descriptor_, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, size); });
}

void File::start_writeback(uint64_t offset, uint64_t size) const {
  sync_file_range(descriptor_, offset, size, SYNC_FILE_RANGE_WRITE);
}

Status File::sync() const {
  return make_change({Kind::Sync, path_}, [&] { return fdatasync(descriptor_); });
}

Result<AtomicFile> AtomicFile::create(const Path& target) {
  static std::atomic<uint64_t> counter = 0;
  constexpr size_t kLongestStem = 200;
  const Path stem = target.filename().native().size() > kLongestStem ? target.parent_path() / "" : target;
  for (;;) {  // a killed process with the same id may have left the name behind
    Result<File> file = File::open(concat(stem, '.', getpid(), '.', counter++, ".tmp"), OpenMode::CreateNew);
    if (file) return AtomicFile(std::move(*file), target);
    if (file.error().kind != ErrorKind::AlreadyExists) return Failure(file.error());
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
  if (sync != Sync::None) TRY(file_.sync());
  std::optional<OpenDirectory> directory;
  if (sync == Sync::All) directory = TRY(OpenDirectory::open(target_.parent_path()));
  const char* from = file_.path().c_str();
  TRY(make_change({.kind = Kind::Rename, .path = file_.path(), .target = &target_}, [&] {
    if (replace) return rename(from, target_.c_str());
    const int answer = link(from, target_.c_str());
    if (answer == 0) unlink(from);
    return answer;
  }));
  placed_ = true;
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

Status replace_file(const Path& path, Bytes content, Sync sync) {
  AtomicFile aside = TRY(AtomicFile::create(path));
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

Status make_directories(const Path& directory) {
  std::error_code error;
  if (std::filesystem::is_directory(directory, error)) return {};
  TRY(announce({Kind::MakeDirectory, directory}));
  std::filesystem::create_directories(directory, error);
  return error ? file_error(error.value(), directory) : Status();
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
