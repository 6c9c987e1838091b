#include "storage/on_demand/file_writer.h"

#include <condition_variable>
#include <ctime>

#include "base/parallel.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr uint32_t kLeastRowsPerGroup = 1024;
// To read one row, its whole group is decompressed.
constexpr uint32_t kMostCompressedRows = 4096;
// Threads work side by side on so many bytes of groups at most.
constexpr uint64_t kBytesInFlight = 256 << 20;
constexpr uint64_t kWorthWritingBack = 256 << 10;

// Lets the tasks of a parallel loop do one thing in their order. None waits for ever, since they begin in that order.
class Turns {
 public:
  // Runs `step` once all lower indexes have had their turn, unless one of them has failed.
  Status take(size_t index, FunctionRef<Status()> step) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return next_ == index; });
    const Status outcome = failed_ ? Status() : caught(step);
    failed_ |= !outcome;
    ++next_;
    changed_.notify_all();
    return outcome;
  }

  // An exception must not keep a task from taking its turn.
  static auto caught(auto&& step) -> decltype(step()) {
    try {
      return step();
    } catch (...) {
      return from_current_exception();
    }
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  size_t next_ = 0;
  bool failed_ = false;
};

// How many of `groups` one parallel loop may take. A thread holds one group at a time, so only large ones count.
size_t wave_length(std::span<const PlannedGroup> groups) {
  uint64_t largest = groups[0].bytes;
  for (size_t count = 1; count < groups.size(); ++count) {
    largest = std::max(largest, groups[count].bytes);
    if (std::min(count + 1, thread_count()) * largest > kBytesInFlight) return count;
  }
  return groups.size();
}

}  // namespace

struct FileWriter::Encoded {
  const RowGroup* copied = nullptr;
  std::vector<EncodedRowGroup> records;  // more than one only where a group turned out too large
  std::vector<ColumnStatsAccumulator> statistics;
};

FileWriter::FileWriter(FileHeader header, FileSchemaPtr schema, bool is_temporary)
    : header_(header), footer_{std::move(schema)}, format_{header.compression(), header.width_fidelity(), is_temporary} {
  header_.modified_at = std::time(nullptr);
}

Result<FileWriter> FileWriter::anew(const Path& path, FileHeader header, FileSchemaPtr schema) {
  FileWriter writer(header, std::move(schema), has_corv_tmp_entry(path));
  if (header.created_at == 0) writer.header_.created_at = writer.header_.modified_at;
  writer.statistics_.resize(writer.footer_.schema->columns.size());
  writer.aside_.emplace(TRY(AsideFile::create(path)));
  return writer;
}

Result<FileWriter> FileWriter::behind(const TableFiles& files, FileSchemaPtr schema) {
  FileWriter writer(files.base->header, std::move(schema), files.paths->is_temporary);
  writer.start_ = writer.end_ = TRY(TRY(files.base->seen.held->writable())->stamp()).size;
  writer.base_ = files.base;
  return writer;
}

FileWriter::~FileWriter() {
  // The file is never shortened, for it is mapped. But the room must come back, or a full disk stays full.
  if (base_ && end_ > start_) (void)file().punch_hole(start_, end_ - start_);
}

uint32_t FileWriter::rows_per_group(const FileHeader& header) {
  const uint32_t rows = std::max(header.rows_per_row_group, kLeastRowsPerGroup);
  return header.compression() == Compression::None ? rows : std::min(rows, kMostCompressedRows);
}

Status FileWriter::write_groups(const TableSnapshot& table, std::span<const PlannedGroup> groups,
                                const ColumnPlan& columns) {
  if (is_anew() && entries().empty() && !groups.empty()) {
    const GroupRows sample = TRY(read_planned(table, *std::ranges::max_element(groups, {}, &PlannedGroup::rows), columns));
    footer_.schema = std::make_shared<FileSchema>(TRY(choose_text_coding(*footer_.schema, sample.batches)));
  }

  while (!groups.empty()) {
    const size_t count = wave_length(groups);
    Turns turns;
    TRY(parallel_for(count, [&](size_t index) -> Status {
      Result<Encoded> encoded = Turns::caught([&] { return encode(table, groups[index], columns); });
      uint64_t begin = 0, end = 0;
      TRY(turns.take(index, [&]() -> Status {
        if (!encoded) return Failure(encoded.error());
        begin = end_;
        TRY(place(*encoded));
        end = end_;
        return {};
      }));
      if (end - begin >= kWorthWritingBack) file().start_writeback(begin, end - begin);
      return {};
    }));
    groups = groups.subspan(count);
  }
  return {};
}

Result<FileWriter::Encoded> FileWriter::encode(const TableSnapshot& table, const PlannedGroup& group,
                                               const ColumnPlan& columns) const {
  const GroupRows rows = TRY(read_planned(table, group, columns));
  Encoded encoded;
  encoded.statistics.resize(statistics_.size());
  for (const BatchPtr& batch : rows.batches) {
    for (size_t column = 0; column < statistics_.size(); ++column) encoded.statistics[column].add(*batch->column(column));
  }

  if (!columns && std::ranges::equal(table.schema()->columns, footer_.schema->columns, {}, &SchemaColumn::type,
                                     &SchemaColumn::type)) {
    encoded.copied = untouched_row_group(table, group);
    if (encoded.copied) return encoded;
  }
  std::span<const RowId> ids = rows.ids;
  for (const Batches& some : cut_into_row_groups(rows.batches, ids.size())) {
    const size_t count = count_rows(some);
    encoded.records.push_back(TRY(encode_row_group(*footer_.schema, some, ids.first(count), format_)));
    ids = ids.subspan(count);
  }
  return encoded;
}

Status FileWriter::place(Encoded& group) {
  for (size_t column = 0; column < statistics_.size(); ++column) statistics_[column].merge(group.statistics[column]);
  if (group.copied) return write_record(TRY(group.copied->record()), group.copied->entry());
  for (EncodedRowGroup& encoded : group.records) TRY(write_record(encoded.record.view(), std::move(encoded.entry)));
  return {};
}

Status FileWriter::write_record(Bytes record, RowGroupEntry entry) {
  entry.offset = std::exchange(end_, end_ + record.size());
  entry.deleted = 0;
  TRY(file().write_at(entry.offset, record));
  entries().push_back(std::move(entry));
  return {};
}

Status FileWriter::write_footer(Trailers trailers) {
  if (entries().empty()) {
    const EncodedRowGroup bare = TRY(encode_row_group(*footer_.schema, {}, RowId{0}, format_));
    TRY(write_record(bare.record.view(), bare.entry));
  }
  ByteWriter bytes;
  TRY(write_v4_footer(footer_, bytes, trailers));
  header_.point_at(footer_, end_);
  TRY(file().write_at(std::exchange(end_, end_ + bytes.size()), bytes.view()));
  return is_anew() ? file().write_at(0, header_.to_bytes()) : Status();
}

Status FileWriter::create(Sync sync) { return aside_->create_target(sync); }
Status FileWriter::replace(Sync sync) { return aside_->replace_target(sync); }

Status FileWriter::switch_header(bool sync_header) {
  const File& table_file = file();
  TRY(table_file.sync());
  TRY(table_file.write_at(0, header_.to_bytes()));
  const std::shared_ptr<const BaseFile> before = std::move(base_);
  const Status synced = sync_header ? table_file.sync() : Status();
  if (!synced) (void)table_file.write_at(0, before->header_bytes);
  return synced;
}

Status FileWriter::write_statistics(const Path& path) const {
  ByteWriter bytes;
  TRY(write_column_stats(*footer_.schema, statistics_, bytes));
  return replace_file(path, bytes.view(), Sync::None);
}

}  // namespace corvane
