#include "storage/on_demand/write/file_writer.h"

#include <condition_variable>
#include <ctime>
#include <ranges>

#include "base/parallel.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr uint32_t kLeastRowsPerGroup = crossover(1024);
// To read one row, its whole group is decompressed.
constexpr uint32_t kMostCompressedRows = crossover(4096);
// So many bytes of groups are encoded ahead of the one that is written next, at most.
constexpr uint64_t kBytesInFlight = crossover(128 << 20);
constexpr uint64_t kLargeRecord = crossover(256 << 10);

// Makes `count` items in parallel and consumes them in order, one at a time. Whoever finishes the item that is due
// consumes it and those that wait behind it, while the others make more, up to `ahead` items beyond it.
template <class Item>
Status make_and_consume(size_t count, size_t ahead, FunctionRef<Result<Item>(size_t)> make,
                        FunctionRef<Status(Item&)> consume) {
  std::mutex mutex;
  std::condition_variable progress;
  std::vector<std::optional<Item>> made(count);
  size_t due = 0;
  bool failed = false;

  const auto work = [&](size_t index) -> Status {
    std::unique_lock lock(mutex);
    // Tasks begin in order, so the one that is due is never among those that wait.
    progress.wait(lock, [&] { return failed || index < due + ahead; });
    if (failed) return {};
    lock.unlock();
    Item item = TRY(make(index));
    lock.lock();
    made[index] = std::move(item);
    for (; index == due && index < count && made[index]; ++index) {
      lock.unlock();
      TRY(consume(*made[index]));
      made[index].reset();
      lock.lock();
      ++due;
      progress.notify_all();
    }
    return {};
  };
  return parallel_for(count, [&](size_t index) {
    Status outcome;
    try {
      outcome = work(index);
    } catch (...) {
      outcome = from_current_exception();
    }
    const std::lock_guard lock(mutex);
    failed |= !outcome;
    if (failed) progress.notify_all();
    return outcome;
  });
}

void add_rows(std::span<const BatchPtr> batches, std::vector<ColumnTotals>& totals) {
  for (const BatchPtr& batch : batches) {
    for (size_t column = 0; column < totals.size(); ++column) totals[column].add(*batch->column(column));
  }
}

}  // namespace

struct FileWriter::Encoded {
  RowGroupPtr copied;
  std::vector<EncodedRowGroup> records;  // more than one only where a group turned out too large
  std::vector<ColumnTotals> statistics;
};

FileWriter::FileWriter(FileHeader header, FileSchemaPtr schema, bool is_temporary)
    : header_(header),
      footer_{std::move(schema)},
      format_{header.compression(), header.width_fidelity(), is_temporary} {
  header_.modified_at = std::time(nullptr);
}

Result<FileWriter> FileWriter::anew(const Path& path, FileHeader header, FileSchemaPtr schema) {
  FileWriter writer(header, std::move(schema), has_corv_tmp_entry(path));
  if (header.created_at == 0) writer.header_.created_at = writer.header_.modified_at;
  writer.statistics_.resize(writer.footer_.schema->columns.size());
  writer.aside_.emplace(TRY(AtomicFile::create(path)));
  return writer;
}

Result<FileWriter> FileWriter::behind(const TableFiles& files, FileSchemaPtr schema) {
  FileWriter writer(files.base->header, std::move(schema), files.paths->is_temporary);
  writer.start_ = writer.written_back_ = writer.end_ = TRY(TRY(files.base->seen.held->writable())->stamp()).size;
  writer.base_ = files.base;
  return writer;
}

FileWriter::FileWriter(FileWriter&&) = default;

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
    const GroupRows sample =
        TRY(read_planned(table, *std::ranges::max_element(groups, {}, &PlannedGroup::rows), columns));
    const std::vector<Batches> records = cut_into_row_groups(sample.batches, sample.ids.size());
    footer_.schema = std::make_shared<FileSchema>(TRY(choose_text_coding(*footer_.schema, records[0])));
  }

  uint64_t largest = 0;
  for (const PlannedGroup& group : groups) largest = std::max(largest, group.bytes);
  const size_t ahead = std::clamp<size_t>(kBytesInFlight / (largest + 1), 1, 2 * thread_count());
  // Starting the writeback takes a third as long as writing, so it is left to whoever begins the next group.
  std::atomic<uint64_t> written = end_;
  const std::atomic_ref written_back(written_back_);
  const auto make = [&](size_t index) -> Result<Encoded> {
    uint64_t begin = written_back;
    const uint64_t end = written;
    if (end > begin + kLargeRecord && written_back.compare_exchange_strong(begin, end)) {
      file().start_writeback(begin, end - begin);
    }
    return encode(table, groups[index], columns);
  };
  return make_and_consume<Encoded>(groups.size(), ahead, make, [&](Encoded& group) -> Status {
    TRY(place(group));
    written = end_;
    return {};
  });
}

// Where `group` has all rows of one row group, the columns of that in which no cell has changed.
Result<StoredColumns> FileWriter::unchanged_columns(const TableSnapshot& table, const PlannedGroup& group) const {
  const Segment& segment = table.segment(group.pieces[0].segment);
  if (!segment.group() || group.pieces.size() > 1 || group.rows < segment.rows()) return StoredColumns();
  StoredColumns stored{segment.group()};
  stored.view = TRY(segment.group()->view());
  const std::vector<SchemaColumn>&before = table.schema()->columns, &after = footer_.schema->columns;
  for (size_t column = 0; column < before.size(); ++column) {
    const bool is_same = before[column].type == after[column].type && !segment.has_changes(column + 1);
    stored.columns.push_back(is_same ? TRY(stored.view->encoded(column)) : std::nullopt);
  }
  return stored;
}

Result<FileWriter::Encoded> FileWriter::encode(const TableSnapshot& table, const PlannedGroup& group,
                                               const ColumnPlan& columns) const {
  const GroupRows rows = TRY(read_planned(table, group, columns));
  Encoded encoded;
  encoded.statistics.resize(statistics_.size());
  if (!columns && std::ranges::equal(table.schema()->columns, footer_.schema->columns, {}, &SchemaColumn::type,
                                     &SchemaColumn::type)) {
    encoded.copied = untouched_row_group(table, group);
    if (encoded.copied) {
      add_rows(rows.batches, encoded.statistics);
      return encoded;
    }
  }
  const std::vector<Batches> records = cut_into_row_groups(rows.batches, rows.ids.size());
  const bool may_copy = !columns && !rows.is_reordered && records.size() == 1;
  const StoredColumns stored = may_copy ? TRY(unchanged_columns(table, group)) : StoredColumns();
  std::span<const RowId> ids = rows.ids;
  for (const Batches& some : records) {
    const size_t count = count_rows(some);
    add_rows(some, encoded.statistics);
    encoded.records.push_back(TRY(encode_row_group(*footer_.schema, some, ids.first(count), format_, stored)));
    ids = ids.subspan(count);
  }
  return encoded;
}

Status FileWriter::place(Encoded& group) {
  for (size_t column = 0; column < statistics_.size(); ++column) statistics_[column].merge(group.statistics[column]);
  if (group.copied) {
    const Bytes record = TRY(group.copied->record());
    read_ahead(record);
    return write_record(record, group.copied->entry());
  }
  for (EncodedRowGroup& encoded : group.records) TRY(write_record(encoded.record.view(), std::move(encoded.entry)));
  return {};
}

Status FileWriter::write_record(Bytes record, RowGroupEntry entry) {
  entry.offset = std::exchange(end_, end_ + record.size());
  entry.deleted = 0;
  // The kernel caches a long write in pages of up to 2 MiB, and changing one byte of those takes ten times as long as
  // in a small one. So the place of the deletion bits gets a write of its own.
  const uint64_t bits_begin = kRowGroupHeadSize + uint64_t{entry.rows} * sizeof(RowId);
  const uint64_t bits_end = bits_begin + entry.rows / 8;
  uint64_t done = 0;
  for (const uint64_t end : {bits_begin, bits_end, record.size()}) {
    if (end != record.size() && (record.size() < kLargeRecord || bits_end >= record.size())) continue;
    TRY(file().write_at(entry.offset + done, record.subspan(done, end - done)));
    done = end;
  }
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
Result<HeldFilePtr> FileWriter::replace(Sync sync, FunctionRef<void()> before_showing) {
  TRY(sync == Sync::None ? file().write_out() : file().sync());
  before_showing();
  TRY(aside_->replace_target(sync));
  return HeldFile::hold(std::move(aside_->file()));
}

Status FileWriter::switch_header(bool sync_header, FunctionRef<void()> before_showing) {
  const File& table_file = file();
  TRY(table_file.sync());
  before_showing();
  TRY(table_file.write_at(0, header_.to_bytes()));
  const std::shared_ptr<const BaseFile> before = std::move(base_);
  const Status synced = sync_header ? table_file.sync() : Status();
  if (!synced) (void)table_file.write_at(0, before->header_bytes);
  return synced;
}

Status FileWriter::write_statistics(const Path& path, const File& table) {
  return write_statistics_file(path, *footer_.schema, {statistics_.begin(), statistics_.end()}, table);
}

}  // namespace corvane
