#include "storage/on_demand/snapshot/file_state.h"

#include <fcntl.h>
#include <unistd.h>

#include "storage/table_paths.h"

namespace corvane {
namespace {

// Of a table's files, only the table file itself may be a link.
Path without_table_link(const Path& path) {
  std::error_code error;
  if (!path.native().ends_with(kTableExtension) || !std::filesystem::is_symlink(path, error)) return path;
  Path target = std::filesystem::canonical(path, error);
  return error ? path : target;
}

}  // namespace

Result<HeldFilePtr> HeldFile::open(const Path& path, const HeldFilePtr& known) {
  std::optional<File> file = TRY(File::open_if_present(path, OpenMode::Read));
  if (!file) return nullptr;
  const FileStamp identity = TRY(file->stamp());
  const auto held = std::make_shared<HeldFile>(std::move(*file), identity);
  held->is_writable_ = false;
  const bool was_copied = known && known->is_layered() && known->identity_.same_file(identity);
  held->is_layered_ = !was_copied && held->file_.is_layered();
  return held;
}

Result<HeldFilePtr> HeldFile::hold(File file) {
  const FileStamp identity = TRY(file.stamp());
  return std::make_shared<HeldFile>(std::move(file), identity);
}

Result<HeldFilePtr> HeldFile::create(const Path& path, const Path& table) {
  return hold(TRY(File::open(path, OpenMode::Create, table)));
}

Result<const File*> HeldFile::writable() const {
  if (is_writable_) return &file_;
  if (!for_writing_) {
    File file = TRY(File::open(file_.path(), OpenMode::Write));
    if (!identity_.same_file(TRY(file.stamp()))) return invalid_data("The file has been replaced: ", file_.path());
    for_writing_ = std::move(file);
    is_left_behind_ = is_layered_;
  }
  return &*for_writing_;
}

Result<SeenFile> SeenFile::look(const Path& path, const HeldFilePtr& known) {
  const std::optional<FileStamp> stamp = TRY(stamp_of(path));
  if (!stamp) return SeenFile();
  if (known && known->is(*stamp)) return SeenFile{known, stamp->size};
  const HeldFilePtr held = TRY(HeldFile::open(without_table_link(path), known));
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

Result<bool> make_writable(const TableFiles& files) {
  bool had_been = true;
  for (const HeldFilePtr& held : {files.base->seen.held, files.side.seen.held, files.store.seen.held}) {
    if (!held || !held->is_layered()) continue;
    TRY(held->writable());
    had_been = false;
  }
  return had_been;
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
