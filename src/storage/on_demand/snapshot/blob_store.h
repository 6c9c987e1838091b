// Blobs. The cell of a Blob column is a descriptor, little-endian:
//
//    0  "CBLB"
//    4  u8   version, 1
//    5  u8   mode
//    6  u64  length of the blob
//   14  u32  its CRC-32
//   18  u32  length of the payload
//   22  payload, by mode:
//         0 inline     the blob, of up to 64 KiB
//         1 packed     u64 offset in `<table file>.blobs/packed.blob`, where blobs of up to 4 MiB lie back to back
//         2 dedicated  the name of a file in `<table file>.blobs/objects/`: `<md5>-<crc>-<length>.blob` for a blob
//                      that was written alone, `<time>-<counter>-<crc>-<length>.blob` for one of a batch
//         3 external   a URI, which is never fetched
//
// Any other cell is the blob itself. Blob files only grow, so a cell stays good for as long as the table exists.
#pragma once

#include "base/file.h"
#include "base/functional.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

enum class BlobMode : uint8_t { Inline, Packed, Dedicated, External };
inline constexpr std::string_view kBlobModeNames[] = {"inline", "packed", "dedicated", "external"};

struct BlobDescriptor {
  BlobMode mode;
  uint64_t blob_length;
  uint32_t checksum;
  std::string_view payload;

  // `nullopt` for a cell that is no descriptor or has an unknown mode.
  static std::optional<BlobDescriptor> parse(std::string_view cell);
  void encode(ByteWriter& out) const;
};

struct BlobRange {
  uint64_t offset = 0;
  std::optional<uint64_t> length;  // else to the end
};

// Turns the cells of one table into bytes. It keeps `packed.blob` open, and serves one thread.
class BlobReader {
 public:
  explicit BlobReader(Path table_path) : table_path_(std::move(table_path)) {}

  // A whole blob is checked against its length and checksum, a range is not. Both are added to `out`.
  Status read(std::string_view cell, std::optional<BlobRange> range, ByteWriter& out);

 private:
  // Without a count, all that is stored. Answers the file that the bytes came from.
  Result<const Path*> read_payload(const BlobDescriptor& blob, uint64_t offset, std::optional<uint64_t> count,
                                   ByteWriter& out);

  Path table_path_;
  std::optional<File> packed_;
  std::optional<File> object_;
};

// Turns the cells of a Blob column into the blobs themselves.
Result<ArrayPtr> resolve_blobs(const Path& table_path, const ArrayPtr& cells);

// The stored cell of a row; nothing when it is NULL, the row isn't there or the column is no Blob column.
Result<std::optional<std::string>> read_blob_cell(const TableSnapshot& table, std::string_view column, RowId id);

// Turns a column of blobs into cells. Large blobs are written to the table's blob files, under the table's lock. They
// are synced at every durability, as the row groups are that will name them.
Result<ArrayPtr> store_blobs(const Path& table_path, const ArrayPtr& contents);
// Turns a column of blobs into cells, with every blob inside its cell.
Result<ArrayPtr> inline_blobs(const ArrayPtr& contents);

// `changes` with the contents of Blob columns turned into cells by `to_cells`, which is `store_blobs` or
// `inline_blobs`; `nullopt` when there are none.
Result<std::optional<RowChanges>> with_blob_cells(const TableSnapshot& table, const RowChanges& changes,
                                                  FunctionRef<Result<ArrayPtr>(const ArrayPtr&)> to_cells);

}  // namespace corvane
