// Files. Every write, sync, rename and removal of the engine goes through here, so that a test can make any one of
// them fail or end the process before it. Errors name the file.
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/descriptor.h"
#include "base/functional.h"
#include "base/memory.h"
#include "base/result.h"

namespace corvane {

using Path = std::filesystem::path;

// What tells one state of a file from another without reading it.
struct FileStamp {
  uint64_t device = 0;
  uint64_t inode = 0;
  uint64_t size = 0;
  int64_t modified_ns = 0;

  bool same_file(const FileStamp& other) const { return device == other.device && inode == other.inode; }
  bool operator==(const FileStamp&) const = default;
};

// Only the last two follow a link: the databases of others may hold links to files that are no part of them.
enum class OpenMode : uint8_t {
  Read,
  Write,      // reading and writing; the file must exist
  Create,     // reading and writing; created when missing
  CreateNew,  // reading and writing; the file must not exist
  Input,      // reading a directory, or a file that the user names
  Stream,     // writing alone, for a pipe or a device; a pipe without a reader is an error, ENXIO
};

// An open file.
class File {
 public:
  // A file that this creates gets the mode, and where that is allowed the owner, of the file `like`, if there is one.
  static Result<File> open(const Path& path, OpenMode mode, const Path& like = {});
  static Result<std::optional<File>> open_if_present(const Path& path, OpenMode mode);

  const Path& path() const { return path_; }
  int descriptor() const { return descriptor_.number(); }
  Result<FileStamp> stamp() const;
  // Whether the file lies in a file system of layers, as a container's does. Opening it for writing may copy it: whoever
  // has mapped it before goes on seeing the old one, under the same inode number.
  bool is_layered() const;

  // Reads into `out` up to the end of the file, and returns the number of bytes read.
  Result<size_t> read_at(uint64_t offset, std::span<uint8_t> out) const;
  // Everything from `offset` to the present end.
  Result<BufferPtr> read_from(uint64_t offset) const;
  // The first `size` bytes as a shared map that lives as long as the buffer. The file must never be shortened. The map
  // is only for reading: when a store finds no room on disk, the process ends.
  Result<BufferPtr> map(uint64_t size) const;

  Status write_at(uint64_t offset, Bytes bytes) const;
  // Writes at the position of a `Stream`. Waits while a pipe is full, until the thread's work is cancelled.
  Status write(Bytes bytes) const;
  Status resize(uint64_t size) const;
  // Gives the blocks of a range back to the file system; the range then reads as zeros.
  Status punch_hole(uint64_t offset, uint64_t size) const;
  // Asks the system to begin writing a range to disk, so that a later `sync` has less to wait for.
  void start_writeback(uint64_t offset, uint64_t size) const;
  // Waits until all that was written is on its way to the disk: whatever the system commits later, as a new name, finds
  // it there after a power cut. Costs far less than `sync`, since the disk keeps its cache.
  Status write_out() const;
  Status sync() const;

  // Takes the file's `flock` for this object. Fails as `WouldBlock` when another one has it for as long as the caller
  // has `patience`. `may_try` is asked before each try.
  Status lock(
      std::chrono::milliseconds patience, FunctionRef<bool()> may_try = [] { return true; }) const;
  void unlock() const;

 private:
  friend class AtomicFile;
  File(Path path, Descriptor descriptor) : path_(std::move(path)), descriptor_(std::move(descriptor)) {}

  Path path_;
  Descriptor descriptor_;
};

// How safe a file is once it has its name. But for `Unordered`, no name replaces another, or takes a free one, before
// its content is written: many file systems commit names within seconds and content after half a minute, so a power cut
// would leave an empty file where a whole one was.
enum class Sync : uint8_t {
  Unordered,  // after a power cut the name may lead to an empty file, or to one of zeros; nothing waits for the disk
  None,       // the content is written before the name is, but no disk has to empty its cache
  Content,    // after a power cut the name has the old content or the new, never a part of it
  All,        // after a power cut the name has the new content
};

// A file that is written under a temporary name beside its target, and removed unless it is put in place. Until then it
// is locked, so that others can tell it from one whose writer has died.
class AtomicFile {
 public:
  // The name is the target's with ".{pid}.{counter}.tmp" behind it, or, where that may be too long, the latter alone.
  // Mode and owner are those of the target, or without one of `like`.
  static Result<AtomicFile> create(const Path& target, const Path& like = {});

  AtomicFile(AtomicFile&& other) noexcept;
  ~AtomicFile();

  // Stays open, and usable under the target's name, once the file is in place.
  File& file() { return file_; }

  Status replace_target(Sync sync);
  // Fails as `AlreadyExists` when the target is there.
  Status create_target(Sync sync);

 private:
  AtomicFile(File file, Path target) : file_(std::move(file)), target_(std::move(target)) {}
  Status place(Sync sync, bool replace);

  File file_;
  Path target_;
  bool placed_ = false;
};

// Returns false only if there surely is no such file. Takes a text because nearly every query asks for some files that
// are mostly missing, and making a `Path` costs more than the look.
bool may_exist(const std::string& path);

// `nullopt` when there is no such file.
Result<std::optional<FileStamp>> stamp_of(const Path& path);
Result<std::optional<BufferPtr>> read_file(const Path& path);

// Gives the file all of the new content or leaves all of the old.
Status replace_file(const Path& path, Bytes content, Sync sync, const Path& like = {});
// For a file that was written as an `AtomicFile` before: the rename doesn't wait for its content.
Status rename_file(const Path& from, const Path& to);
Status sync_directory(const Path& directory);
Status make_directories(const Path& directory);
// For the folders inside a database. They are no links, as their files are none: what a link leads to is not the
// database's, and nothing there may be written or removed.
Status refuse_link(const Path& folder);
Status make_folder(const Path& folder);

// To the next four functions, a missing file or directory is an empty one.
Status remove_file(const Path& path);
Status remove_tree(const Path& path);
Status remove_directory_if_empty(const Path& directory);
struct DirectoryEntry {
  std::string name;
  bool is_directory;
};
Result<std::vector<DirectoryEntry>> list_directory(const Path& directory);  // sorted by name

// The system's error `number` as an error about `path`.
Failure file_error(int number, const Path& path);
// The text of the system's error inside `error`, for messages that name the file in their own way.
std::string system_text(const Error& error);
// Whether `error` says that the disk is full.
bool is_out_of_space(const Error& error);

// A change to the file system that is about to be made.
struct FileChange {
  enum class Kind : uint8_t {
    Create,
    Write,
    Resize,
    PunchHole,
    WriteOut,
    Sync,
    SyncDirectory,
    Rename,
    Remove,
    MakeDirectory,
  };
  Kind kind;
  const Path& path;
  uint64_t offset = 0;           // Write, PunchHole
  uint64_t size = 0;             // Resize, PunchHole
  Bytes bytes;                   // Write
  const Path* target = nullptr;  // Rename
};

// For tests: `hook` is asked before every change, and answers 0 or the `errno` with which the change fails.
using FileHook = int (*)(const FileChange&);
void set_file_hook(FileHook hook);

// Has the system read no more of a map than the pages that are touched. It would else read up to megabytes around each
// that is missing.
void read_sparsely(const BufferPtr& map);
// Begins to read a part of a map into memory, all of it at once. Doesn't wait.
void read_ahead(Bytes mapped);
// Takes the whole pages of a part of a map out of the process's memory. Whoever reads them again gets them back.
void put_aside(Bytes mapped);

}  // namespace corvane
