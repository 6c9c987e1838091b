// Row groups, footer and header on their way into a table file.
#pragma once

#include "base/functional.h"
#include "storage/on_demand/format/stats_file.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/on_demand/write/group_plan.h"

namespace corvane {

// Writes a new file beside the table, or behind the end of the present one. Nobody sees any of it before the last
// step, `create`, `replace` or `switch_header`; without that step the room is given back.
class FileWriter {
 public:
  // `header` gives the settings; the file counts as created now unless it says when.
  static Result<FileWriter> anew(const Path& path, FileHeader header, FileSchemaPtr schema);
  static Result<FileWriter> behind(const TableFiles& files, FileSchemaPtr schema);

  FileWriter(FileWriter&&);
  ~FileWriter();

  bool is_anew() const { return aside_.has_value(); }
  const File& file() { return aside_ ? aside_->file() : **base_->seen.held->writable(); }
  uint32_t rows_per_group() const { return rows_per_group(header_); }
  static uint32_t rows_per_group(const FileHeader& header);

  // The directory of the new footer so far.
  std::vector<RowGroupEntry>& entries() { return footer_.row_groups; }

  // Encodes groups of `table` in parallel, writes them in order and adds their entries. A new file codes its text as
  // suits the largest group of the first call.
  Status write_groups(const TableSnapshot& table, std::span<const PlannedGroup> groups, const ColumnPlan& columns = {});
  Status write_footer(Trailers trailers);

  Status create(Sync sync);
  // The next two first bring what was written to the disk, which may take long. Then they call `before_showing`.

  // Returns the new file, which is still open: the write has happened, and opening it anew might fail.
  Result<HeldFilePtr> replace(Sync sync, FunctionRef<void()> before_showing);
  // Lets the header point at what was written.
  Status switch_header(bool sync_header, FunctionRef<void()> before_showing);

  // The statistics file for `table`, which `replace` has put in place.
  Status write_statistics(const Path& path, const File& table);

 private:
  struct Encoded;

  FileWriter(FileHeader header, FileSchemaPtr schema, bool is_temporary);
  Result<StoredColumns> unchanged_columns(const TableSnapshot& table, const PlannedGroup& group) const;
  Result<Encoded> encode(const TableSnapshot& table, const PlannedGroup& group, const ColumnPlan& columns) const;
  Status place(Encoded& group);
  Status write_record(Bytes record, RowGroupEntry entry);

  std::optional<AtomicFile> aside_;
  std::shared_ptr<const BaseFile> base_;  // to be written behind; null once the header may name what was written
  FileHeader header_;
  FileFooter footer_;
  RowGroupFormat format_;
  uint64_t start_ = kFileHeaderSize;
  uint64_t end_ = kFileHeaderSize;
  uint64_t written_back_ = 0;  // up to here the disk has been asked to begin
  std::vector<ColumnTotals> statistics_;
};

}  // namespace corvane
