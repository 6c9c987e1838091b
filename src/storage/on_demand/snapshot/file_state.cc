#include "storage/on_demand/snapshot/file_state.h"

#include <fcntl.h>
#include <unistd.h>

#include "storage/table_paths.h"

namespace corvane {

Result<HeldFilePtr> HeldFile::open(const Path& path) {
  Result<std::optional<File>> for_writing = File::open_if_present(path, OpenMode::Write);
  std::optional<File> file = for_writing ? std::move(*for_writing) : TRY(File::open_if_present(path, OpenMode::Read));
  if (!file) return nullptr;
  const FileStamp identity = TRY(file->stamp());
  const auto held = std::make_shared<HeldFile>(std::move(*file), identity);
  held->is_read_only_ = !for_writing;
  return held;
}

Result<HeldFilePtr> HeldFile::hold(File file) {
  const FileStamp identity = TRY(file.stamp());
  return std::make_shared<HeldFile>(std::move(file), identity);
}

Result<const File*> HeldFile::writable() const {
  if (!is_read_only_) return &file_;
  const File again = TRY(File::open(file_.path(), OpenMode::Write));
  if (!is(TRY(again.stamp()))) return file_error(ESTALE, file_.path());
  // The descriptor stays the same for threads that read by it meanwhile.
  if (dup3(again.descriptor(), file_.descriptor(), O_CLOEXEC) < 0) return file_error(errno, file_.path());
  is_read_only_ = false;
  return &file_;
}

Result<SeenFile> SeenFile::look(const Path& path, const HeldFilePtr& known) {
  const std::optional<FileStamp> stamp = TRY(stamp_of(path));
  if (!stamp) return SeenFile();
  if (known && known->is(*stamp)) return SeenFile{known, stamp->size};
  const HeldFilePtr held = TRY(HeldFile::open(path));
  const uint64_t size = held ? TRY(held->file().stamp()).size : 0;
  return SeenFile{held, size};
}

Result<bool> SeenFile::is_at(const Path& path) const {
  const std::optional<FileStamp> stamp = TRY(stamp_of(path));
  return stamp ? held && held->is(*stamp) : !held;
}

Result<bool> SeenFile::is_unchanged_at(const Path& path) const {
  const std::optional<FileStamp> stamp = TRY(stamp_of(path));
  return stamp ? held && held->is(*stamp) && stamp->size == size : !held;
}

bool SeenFile::has_same_size() const {
  // A third of the cost of `fstat`; all reads and writes state their own offsets.
  return !held || lseek(held->file().descriptor(), 0, SEEK_END) == static_cast<off_t>(size);
}

FilePaths::FilePaths(const Path& table_path)
    : table(table_path),
      directory(table.parent_path()),
      side(with_suffix(table, suffix::kSideFile)),
      side_meta(with_suffix(table, suffix::kSideFileMeta)),
      store(with_suffix(table, suffix::kDeltaStore)),
      statistics(with_suffix(table, suffix::kStatistics)),
      is_temporary(has_corv_tmp_entry(table)) {}

}  // namespace corvane
