// What a snapshot knows of the files that it was read from: enough to tell what has changed since, and to write behind
// their ends without looking first.
#pragma once

#include <atomic>

#include "base/file.h"
#include "storage/on_demand/format/row_group.h"
#include "storage/on_demand/format/row_group_writer.h"

namespace corvane {

// An open file. While it is held its inode number is given to no other, so that number tells whether a path still
// names it.
class HeldFile {
 public:
  // For reading. Null when there is no such file. `known` is what the path has named before.
  static Result<std::shared_ptr<const HeldFile>> open(const Path& path,
                                                      const std::shared_ptr<const HeldFile>& known = nullptr);
  static Result<std::shared_ptr<const HeldFile>> hold(File file);
  // Opens a file of `table`, and makes it if it is missing.
  static Result<std::shared_ptr<const HeldFile>> create(const Path& path, const Path& table);

  HeldFile(File file, FileStamp identity) : file_(std::move(file)), identity_(identity) {}

  const File& file() const { return file_; }
  // The same file, open for writing. For the holder of the table's lock.
  Result<const File*> writable() const;
  bool is(const FileStamp& stamp) const {
    return identity_.same_file(stamp) && !(is_layered_ && (is_left_behind_ || stamp != identity_));
  }
  bool is_same_file(const HeldFile& other) const { return identity_.same_file(other.identity_); }
  // Whether the first write leaves this file behind and goes into a copy. See `File::is_layered`.
  bool is_layered() const { return is_layered_; }

 private:
  File file_;
  FileStamp identity_;
  bool is_layered_ = false;
  bool is_writable_ = true;
  mutable std::optional<File> for_writing_;  // unless `file_` is
  mutable std::atomic<bool> is_left_behind_ = false;
};
using HeldFilePtr = std::shared_ptr<const HeldFile>;

// A file and its size at one moment; or no file.
struct SeenFile {
  HeldFilePtr held;
  uint64_t size = 0;

  // What `path` names now. That is `known` again, not opened anew, where it still does.
  static Result<SeenFile> look(const Path& path, const HeldFilePtr& known);
  // Whether `path` still names this file, or still none.
  Result<bool> is_at(const Path& path) const;
  Result<bool> is_unchanged_at(const Path& path) const;
  bool has_same_size() const;

  explicit operator bool() const { return held != nullptr; }
  bool operator==(const SeenFile&) const = default;
};

// The table file as one header and its footer describe it.
struct BaseFile {
  SeenFile seen;
  std::array<uint8_t, kFileHeaderSize> header_bytes;
  FileHeader header;
  FileFooter footer;         // without the row groups that have no rows: the entries are the snapshot's first segments
  uint64_t stored_rows = 0;  // of these
  uint64_t row_group_bytes = 0;
  BufferPtr map;  // may reach beyond the end, so that a file that grows is seldom mapped anew
  std::shared_ptr<BodyCache> bodies;
};

struct SideFileState {
  SeenFile seen;
  uint64_t end = 0;  // of the last whole record
  // By these a reader notices that the last record was taken back, as its write has failed.
  uint64_t last_record = 0;
  RowId last_record_id = 0;
  bool has_folded_rows = false;  // some of its rows are in row groups too: a fold was interrupted
  HeldFilePtr meta;              // opened by the first append
};

struct DeltaStore {
  SeenFile seen;
  uint64_t count_offset = 0;  // where the number of records stands
  uint64_t count = 0;         // what it says
  uint64_t records = 0;       // the whole ones among those
  uint64_t records_end = 0;
  uint64_t next_seq = 1;
  RowId highest_unplaced_id = 0;  // of those that it names and the table does not hold

  // What this process has spent on the store, in bytes written or their equal in time.
  uint64_t cost = 0;
  uint64_t cost_of_deletions = 0;  // since they last became bits
  uint64_t cost_of_fold = 0;       // when that was last worked out; it only grows

  bool ends_cleanly() const { return seen && records == count && seen.size == records_end + sizeof next_seq; }
};

struct TableFiles;
// Under the table's lock: sees to it that writes leave no file of `files` behind. False if the files must be read again.
Result<bool> make_writable(const TableFiles& files);

// Made once for a table, since making a `Path` costs as much as a system call.
struct FilePaths {
  explicit FilePaths(const Path& table_path);

  Path table, directory, side, side_meta, store, statistics;
  bool is_temporary;
};

struct TableFiles {
  std::shared_ptr<const FilePaths> paths;
  std::shared_ptr<const BaseFile> base;
  SideFileState side;
  DeltaStore store;

  bool counts_behind = false;        // this process has set deletion bits that header and footer do not count yet
  bool found_counts_behind = false;  // another did, and has ended without counting them
  bool names_synced = false;         // the table file and all the names are on stable storage
  uint32_t dropped_columns = 0;      // while this stays, the columns keep their places, whatever they are called
};

}  // namespace corvane
