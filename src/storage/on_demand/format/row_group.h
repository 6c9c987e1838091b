// A row group in a table file, and how it is read. row_group_writer.h writes it.
//
//   offset  width  head (little-endian)
//        0      4  "CRVG"
//        4      4  rows n
//        8      4  columns K; those of the schema behind them are NULL
//       12      8  least id
//       20      8  greatest id
//       28      1  how the body is stored (compression.h)
//       29      1  0: all columns are plain. Else each begins with its encoding byte, and this is the greatest
//                  `version_of` these encodings
//       30      1  1: row k has the least id plus k; 0: the body lists the ids
//       31      1  zero
//
//   body           n times u64: the ids, where they are listed
//                  ceil(n / 8) bytes: a set bit is a deleted row. These are all that ever changes in place.
//                  K times: ceil(n / 8) bytes in which a set bit is NULL, then the values (column_encoding.h)
//
// A row group without rows is a bare head.
#pragma once

#include <atomic>
#include <mutex>

#include "base/file.h"
#include "data/cell.h"
#include "data/predicates/column_predicate.h"
#include "storage/on_demand/format/footer.h"
#include "storage/on_demand/format/row_choice.h"
#include "storage/row_changes.h"

namespace corvane {

inline constexpr size_t kRowGroupHeadSize = 32;
inline constexpr std::string_view kRowGroupMagic = "CRVG";
inline constexpr uint8_t kNewestEncodingVersion = 1;

class BodyCache;
class StoredColumn;

struct EncodedColumn {
  Bytes bytes;      // NULL bits, encoding byte and payload
  uint8_t version;  // not less than that of its encoding
};

// Keeps the newest 64 MiB of decompressed row groups. One serves all maps and snapshots of a table file.
std::shared_ptr<BodyCache> make_body_cache();

// Puts the file behind the message of a failure.
template <class T>
Result<T> naming(const auto& path, Result<T> result) {
  if (!result) result.error().message += concat(": ", path);
  return result;
}

// What the row groups of one map of a table file share.
struct MappedTable {
  Path path;
  BufferPtr map;                      // from the first byte of the file
  FileSchemaPtr schema;               // of a footer that names these row groups; later ones may have more columns
  std::shared_ptr<BodyCache> bodies;  // null keeps none
};

// A row group whose head has been checked and whose body is at hand. Bytes and cells from it live only as long as the
// view: once a cache lets go of a compressed row group, nobody else owns its body. Each column is checked when it is
// first asked for. Columns are numbered as in the `FileSchema`. Errors name the file. Safe for many threads.
class RowGroupView {
 public:
  static Result<std::shared_ptr<const RowGroupView>> open(const MappedTable& table, const RowGroupEntry& entry);
  ~RowGroupView();

  uint32_t rows() const { return rows_; }
  uint64_t body_size() const { return body_->size(); }

  RowId id_at(uint32_t row) const {
    return id_order_ == IdOrder::Consecutive ? min_id_ + row : load<RowId>(&ids_[size_t{row} * 8]);
  }
  // The ids of `rows`, as Int64.
  Result<ArrayPtr> ids(RowChoice rows) const;
  // The last row that has `id`, deleted or not, of those before row `end`.
  std::optional<uint32_t> find_id(RowId id, uint32_t end = UINT32_MAX) const;
  bool has_consecutive_ids() const { return id_order() == IdOrder::Consecutive; }

  // The bits as they are now. In a map they may change at any moment, so a snapshot copies them.
  Bytes deletion_bits() const { return deletion_bits_; }
  // Where the deletion bits lie in the file; `nullopt` when the body is compressed.
  std::optional<uint64_t> deletion_bits_offset() const { return deletion_bits_offset_; }

  // Null for a column that has no values here.
  Result<const StoredColumn*> column(size_t column) const;
  // A column for copying, as it is stored. Nothing where it lacks values, an encoding byte or a place in the directory.
  Result<std::optional<EncodedColumn>> encoded(size_t column) const;
  // The dimension of a vector column; 0 when it has no vector here.
  Result<uint32_t> vector_dimension(size_t column) const;

  // Whether many rows of a column have been read, counted as in `Segment`: the ids are column 0.
  bool has_read_ahead(int column) const {
    return std::cmp_less(column, read_ahead_.size()) && read_ahead_[column].load(std::memory_order_relaxed);
  }

  // Whether a column of floats has a NaN. The first call reads the whole column.
  Result<bool> has_nan(size_t column) const;

  // An array of `type`, which is that of the column in the table. Dictionary-encoded text stays dictionary-encoded, a
  // blob is its descriptor.
  Result<ArrayPtr> decode(size_t column, const TypePtr& type, RowChoice rows) const;

  // See `StoredColumn`.
  Result<std::optional<Bitmap>> passing_by_code(size_t column, const ColumnPredicate& test, uint32_t first,
                                                uint32_t count) const;

  // One cell. Several are read sooner when `prefetch` was called for all of them first.
  Result<Cell> cell(size_t column, uint32_t row) const;
  void prefetch(size_t column, uint32_t row) const;

 private:
  enum class IdOrder : uint8_t { Unknown, Consecutive, Ascending, Other };

  RowGroupView() = default;
  Status read_record(const MappedTable& table, const RowGroupEntry& entry);
  Result<const StoredColumn*> parse_column(size_t column) const;
  IdOrder id_order() const;
  // Has a column, or the ids, read into memory before many of its rows are touched one page after the other.
  void read_ahead_once(size_t part, size_t begin, size_t end) const;
  void read_column_ahead(size_t column) const;

  std::string file_name_;
  FileSchemaPtr schema_;
  BufferPtr body_;
  uint32_t rows_ = 0;
  uint8_t encoding_version_ = 0;
  RowId min_id_ = 0;
  Bytes ids_;
  Bytes deletion_bits_;
  std::optional<uint64_t> deletion_bits_offset_;
  std::vector<uint32_t> column_offsets_;
  mutable std::vector<std::atomic<const StoredColumn*>> columns_;  // owned; null until parsed
  mutable std::atomic<IdOrder> id_order_ = IdOrder::Unknown;
  mutable std::vector<std::atomic<bool>> read_ahead_;  // the ids, then the columns
  mutable std::atomic<uint32_t> lookups_ = 0;          // while the order is unknown
};

using RowGroupViewPtr = std::shared_ptr<const RowGroupView>;

// A row group that is opened when somebody first reads it. Snapshots share it, and with it all that has been checked.
class RowGroup {
 public:
  RowGroup(std::shared_ptr<const MappedTable> table, RowGroupEntry entry)
      : table_(std::move(table)), entry_(std::move(entry)) {}

  // Its count of deleted rows is that of the footer it came from.
  const RowGroupEntry& entry() const { return entry_; }
  Result<RowGroupViewPtr> view() const;
  // Head and stored body, for copying.
  Result<Bytes> record() const;
  // Begins to read those of `columns` that `earlier`, a row group of the same scan, has been read for. Once for each
  // row group, so that it costs nothing where all is in memory.
  void read_ahead_as(const RowGroupView& earlier, std::span<const int> columns) const;

 private:
  const std::shared_ptr<const MappedTable> table_;
  const RowGroupEntry entry_;
  mutable std::mutex mutex_;
  mutable RowGroupViewPtr mapped_view_;
  mutable std::weak_ptr<const RowGroupView> decompressed_view_;  // the `BodyCache` owns it
  mutable std::atomic<bool> has_read_ahead_ = false;
};

using RowGroupPtr = std::shared_ptr<const RowGroup>;

}  // namespace corvane
