#include "query/executor/files/output_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <thread>

#include "base/cancellation.h"
#include "base/numbers.h"
#include "query/executor/files/input_file.h"
#include "storage/catalog/catalog_files.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

namespace fs = std::filesystem;

// Whether a database has, or may come to have, a file of its own at `path`, which is absolute and goes through no link.
bool is_databases_own(const Path& path) {
  const std::string blobs = concat(kTableExtension, suffix::kBlobs);
  if (path.filename().native().contains(kTableExtension)) return true;
  for (Path place = path; place.has_relative_path(); place = place.parent_path()) {
    const std::string name = place.filename();
    if (name == kTemporaryDirectory || name.ends_with(blobs)) return true;
    const bool is_usual = name == kIndexDirectory || name == kFtsDirectory || name == "fts_config.json";
    if (is_usual && may_exist(place.parent_path() / TableCatalog::kFileName)) return true;
  }
  return false;
}

// Waits for somebody to read a pipe.
Result<File> open_stream(const std::string& path, bool is_pipe) {
  for (;;) {
    Result<File> file = File::open(path, OpenMode::Stream);
    if (file || !is_pipe || file.error().system_code != ENXIO) return file;
    TRY(check_cancelled());
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

}  // namespace

Result<OutputFile> OutputFile::create(const std::string& path, DurabilityLevel durability) {
  if (path.empty() || path.contains('\0')) return invalid_input("Invalid file name '", path, "'");
  std::error_code error;
  const fs::file_status old = fs::status(path, error);
  std::optional<File> present;
  if (exists(old)) {
    // Opening it also refuses what may not be written.
    present = TRY(open_stream(path, is_fifo(old)));
    if (!is_regular_file(old)) return OutputFile(std::move(*present), Sync::None);
  }
  // A link stays one, also where its target is still missing.
  const Path descriptors = fs::canonical("/proc/self/fd", error);
  std::optional<uint64_t> descriptor;  // of this process, to which `path` leads, as `/dev/stdout` does
  Path target = fs::absolute(path, error);
  for (int links = 0; links < 40 && fs::is_symlink(fs::symlink_status(target, error)); ++links) {
    if (fs::canonical(target.parent_path(), error) == descriptors)
      descriptor = parse_unsigned(target.filename().native());
    target = target.parent_path() / fs::read_symlink(target, error);
  }
  target = fs::weakly_canonical(target, error);
  if (error) return file_error(error.value(), path);
  if (is_databases_own(target)) {
    return invalid_input("Cannot export to '", path, "': only databases have files of such names");
  }
  // Whoever has opened the file goes on writing behind the export.
  if (present && descriptor) {
    if (dup3(*descriptor, present->descriptor(), O_CLOEXEC) < 0) return file_error(errno, path);
    return OutputFile(std::move(*present), Sync::None);
  }
  Result<AtomicFile> created = AtomicFile::create(target);
  if (!created) return fail(created.error().kind, system_text(created.error()), ": ", path);
  AtomicFile aside = std::move(*created);
  const Sync sync = durability != DurabilityLevel::Fast ? Sync::All : exists(old) ? Sync::Content : Sync::None;
  return OutputFile(std::move(aside), sync);
}

Status OutputFile::write(Bytes bytes) {
  AtomicFile* aside = std::get_if<AtomicFile>(&file_);
  if (!aside) return std::get<File>(file_).write(bytes);
  TRY(aside->file().write_at(size_, bytes));
  if (sync_ != Sync::None) aside->file().start_writeback(size_, bytes.size());
  size_ += bytes.size();
  return {};
}

Status OutputFile::finish() {
  AtomicFile* aside = std::get_if<AtomicFile>(&file_);
  return aside ? aside->replace_target(sync_) : Status();
}

}  // namespace corvane
