#include "storage/engine/temporary_folder.h"

#include <sys/file.h>
#include <unistd.h>

#include <atomic>
#include <set>

#include "storage/table/backend_cache.h"
#include "storage/table/table_lifecycle.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

std::atomic<uint64_t> last_number = 0;

Path lock_path(const Path& folder) { return with_suffix(folder, suffix::kLock); }

// The lock file of `folder`, locked. Nothing while another process has it, or once it has been removed.
Result<std::optional<File>> try_lock(const Path& folder) {
  File file = TRY(File::open(lock_path(folder), OpenMode::Create));
  if (flock(file.descriptor(), LOCK_EX | LOCK_NB) != 0) {
    if (errno == EWOULDBLOCK || errno == EINTR) return std::nullopt;
    return file_error(errno, file.path());
  }
  const std::optional<FileStamp> present = TRY(stamp_of(file.path()));
  if (!present || !present->same_file(TRY(file.stamp()))) return std::nullopt;
  return file;
}

void remove_locked(const Path& folder) {
  if (remove_tree(folder)) std::ignore = remove_file(lock_path(folder));
}

}  // namespace

TemporaryFolder::TemporaryFolder(Path root) : parent_(std::move(root) / kTemporaryDirectory), number_(++last_number) {}

Path TemporaryFolder::path() const { return parent_ / concat(getpid(), '-', number_.load()); }

Status TemporaryFolder::prepare() {
  const std::lock_guard guard(mutex_);
  if (is_memory_path(parent_) || (lock_ && process_ == getpid())) return {};
  remove_dead_temporary_folders(parent_.parent_path());
  // Others may be removing the directory around it, which was empty.
  constexpr int kMostRounds = 1000;
  Status made;
  for (int round = 0; round < kMostRounds; ++round) {
    const Path folder = path();
    made = make_folder(parent_);
    Result<std::optional<File>> lock = made ? try_lock(folder) : std::nullopt;
    if (!lock) made = Failure(lock.error());
    if (lock && *lock) {
      TRY(remove_tree(folder));
      TRY(make_directories(folder));
      lock_.emplace(std::move(**lock));
      process_ = getpid();
      return {};
    }
    if (!made && made.error().kind != ErrorKind::NotFound) return made;
    // In another container a process may have the same id.
    if (made) number_ = ++last_number;
    usleep(100);
  }
  return made ? fail(ErrorKind::WouldBlock, "other processes keep the folders in ", parent_, " locked") : made;
}

void TemporaryFolder::remove() {
  const std::lock_guard guard(mutex_);
  const Path folder = path();
  if (!is_memory_path(folder) && process_ != getpid()) return;
  for (const TablePtr& table : BackendCache::instance().tables_under(folder)) {
    if (table->exists().value_or(true)) std::ignore = TableLifecycle::wipe(table);
  }
  BackendCache::instance().evict(folder);
  if (is_memory_path(folder)) return;
  remove_locked(folder);
  lock_.reset();
  process_ = 0;
  std::ignore = remove_directory_if_empty(parent_);
}

void remove_dead_temporary_folders(const Path& root) {
  std::set<std::string> folders;
  const Path parent = root / kTemporaryDirectory;
  if (!refuse_link(parent)) return;
  for (const DirectoryEntry& entry : list_directory(parent).value_or(std::vector<DirectoryEntry>())) {
    const std::string name = entry.is_directory ? entry.name : Path(entry.name).stem().native();
    if (name.find_first_not_of("0123456789-") == name.npos &&
        (entry.is_directory || entry.name.ends_with(suffix::kLock)))
      folders.insert(name);
  }
  for (const std::string& name : folders) {
    const Result<std::optional<File>> lock = try_lock(parent / name);
    if (lock && *lock) remove_locked(parent / name);
  }
}

}  // namespace corvane
