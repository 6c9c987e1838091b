#include "storage/on_demand/snapshot/blob_store.h"

#include <atomic>
#include <chrono>

#include "base/md5.h"
#include "data/bitmap.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::string_view kMagicAndVersion = "CBLB\1";
constexpr size_t kHeadSize = 22;
constexpr uint64_t kLargestInline = 65'536;
constexpr uint64_t kLargestPacked = 4'194'304;
constexpr std::string_view kPackedFile = "packed.blob";
constexpr std::string_view kObjectDirectory = "objects";
constexpr std::string_view kObjectExtension = ".blob";

// Whatever its mode.
std::optional<BlobDescriptor> parse_head(std::string_view cell) {
  if (cell.size() < kHeadSize || !cell.starts_with(kMagicAndVersion)) return std::nullopt;
  const auto payload_length = load<uint32_t>(&cell[18]);
  if (payload_length > cell.size() - kHeadSize) return std::nullopt;
  return BlobDescriptor{static_cast<BlobMode>(cell[5]), load<uint64_t>(&cell[6]), load<uint32_t>(&cell[14]),
                        cell.substr(kHeadSize, payload_length)};
}

// Nothing else may become a path: `../../x` would read any file.
bool is_object_name(std::string_view name) {
  if (!name.ends_with(kObjectExtension)) return false;
  name.remove_suffix(kObjectExtension.size());
  return !name.empty() && name.find_first_not_of("0123456789abcdef-") == name.npos;
}

std::string hexadecimal(uint64_t number, size_t digits) {
  std::string text(digits, '0');
  for (; number > 0; number /= 16) text[--digits] = "0123456789abcdef"[number % 16];
  return text;
}

// The size is checked first, so that a damaged length reserves no memory.
Status read_exactly(const File& file, uint64_t start, uint64_t offset, uint64_t count, ByteWriter& out) {
  const uint64_t size = TRY(file.stamp()).size;
  const bool fits = start <= size && offset <= size - start && count <= size - start - offset;
  if (fits && TRY(file.read_at(start + offset, {out.extend(count), count})) == count) return {};
  return fail(ErrorKind::UnexpectedEof, "Blob reaches past the end of its file: ", file.path());
}

// A Binary array in which `write` has made each cell that is not NULL out of the one in `cells`.
Result<ArrayPtr> map_cells(const ArrayPtr& cells, FunctionRef<Status(std::string_view, ByteWriter&)> write) {
  if (cells->null_count() == cells->length()) return cells;
  const auto& binary = static_cast<const arrow::BinaryArray&>(*cells);
  struct Written : arrow::Buffer {
    explicit Written(ByteWriter owned) : Buffer(owned.view().data(), owned.size()), bytes(std::move(owned)) {}
    ByteWriter bytes;
  };

  ByteWriter data;
  data.reserve(binary.total_values_length() + kHeadSize * binary.length());
  Vector<int32_t> offsets(1, 0);
  for (int64_t row = 0; row < binary.length(); ++row) {
    if (binary.IsValid(row)) TRY(write(binary.GetView(row), data));
    if (data.size() > INT32_MAX) return invalid_input("more than 2 GiB of blobs in one batch");
    offsets.push_back(data.size());
  }
  return std::make_shared<arrow::BinaryArray>(binary.length(), to_buffer(std::move(offsets)),
                                              std::make_shared<Written>(std::move(data)),
                                              Bitmap::validity_of(binary).into_buffer(), binary.null_count());
}

BlobDescriptor inline_descriptor(std::string_view blob) {
  return {BlobMode::Inline, blob.size(), crc32(as_bytes(blob)), blob};
}

// Writes the blobs of one column, and syncs at the end what they went into.
class BlobWriter {
 public:
  BlobWriter(const Path& table_path, bool alone)
      : table_(table_path), directory_(with_suffix(table_path, suffix::kBlobs)), alone_(alone) {}

  Status write(std::string_view content, ByteWriter& cell) {
    BlobDescriptor blob = inline_descriptor(content);
    std::string payload;
    if (content.size() > kLargestInline) {
      blob.mode = content.size() > kLargestPacked ? BlobMode::Dedicated : BlobMode::Packed;
      payload = blob.mode == BlobMode::Packed ? TRY(pack(content)) : TRY(write_object(content, blob.checksum));
      blob.payload = payload;
    }
    blob.encode(cell);
    return {};
  }

  Status finish() const {
    if (packed_) TRY(packed_->sync());
    if (has_objects_) TRY(sync_directory(directory_ / kObjectDirectory));
    if (!has_objects_ && !packed_is_new_) return {};
    TRY(sync_directory(directory_));
    return sync_directory(directory_.parent_path());
  }

 private:
  Result<std::string> pack(std::string_view content) {
    if (!packed_) {
      TRY(make_folder(directory_));
      packed_ = TRY(File::open(directory_ / kPackedFile, OpenMode::Create, table_));
      packed_end_ = TRY(packed_->stamp()).size;
      packed_is_new_ = packed_end_ == 0;
    }
    const uint64_t offset = packed_end_;
    if (const Status written = packed_->write_at(offset, as_bytes(content)); !written) {
      (void)packed_->resize(offset);  // or a full disk stays full
      return Failure(written.error());
    }
    packed_end_ += content.size();
    return std::string(reinterpret_cast<const char*>(&offset), sizeof offset);
  }

  Result<std::string> write_object(std::string_view content, uint32_t checksum) {
    static std::atomic<uint64_t> counter = 0;
    const Path objects = directory_ / kObjectDirectory;
    if (!std::exchange(has_objects_, true)) {
      TRY(make_folder(directory_));
      TRY(make_folder(objects));
    }
    const std::string ending = concat('-', hexadecimal(checksum, 8), '-', content.size(), kObjectExtension);
    for (;;) {
      const std::string name =
          (alone_ ? md5_hex(content) : concat(hexadecimal(time_, 32), '-', hexadecimal(counter++, 16))) + ending;
      const std::optional<FileStamp> present = TRY(stamp_of(objects / name));
      if (present && !alone_) continue;
      if (!present || present->size != content.size()) {
        TRY(replace_file(objects / name, as_bytes(content), Sync::Content, table_));
      }
      return name;
    }
  }

  const Path table_, directory_;
  const bool alone_;
  const uint64_t time_ =
      std::max<int64_t>(std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count(), 0);
  std::optional<File> packed_;
  uint64_t packed_end_ = 0;
  bool packed_is_new_ = false;
  bool has_objects_ = false;
};

}  // namespace

std::optional<BlobDescriptor> BlobDescriptor::parse(std::string_view cell) {
  const std::optional<BlobDescriptor> blob = parse_head(cell);
  return blob && blob->mode <= BlobMode::External ? blob : std::nullopt;
}

void BlobDescriptor::encode(ByteWriter& out) const {
  out.bytes(kMagicAndVersion);
  out.write<uint8_t>(std::to_underlying(mode));
  out.write<uint64_t>(blob_length);
  out.write<uint32_t>(checksum);
  out.write<uint32_t>(payload.size());
  out.bytes(payload);
}

Status BlobReader::read(std::string_view cell, std::optional<BlobRange> range, ByteWriter& out) {
  const std::optional<BlobDescriptor> head = parse_head(cell);
  const BlobDescriptor blob = head.value_or(BlobDescriptor{BlobMode::Inline, cell.size(), 0, cell});
  if (range) {
    if (range->offset >= blob.blob_length) return {};
    const uint64_t rest = blob.blob_length - range->offset;
    TRY(read_payload(blob, range->offset, std::min(rest, range->length.value_or(rest)), out));
    return {};
  }

  const size_t start = out.size();
  const Path& source = *TRY(read_payload(blob, 0, std::nullopt, out));
  if (out.size() - start != blob.blob_length) return invalid_data("Blob length mismatch: ", source);
  if (head && crc32(out.view().subspan(start)) != blob.checksum)
    return invalid_data("Blob checksum mismatch: ", source);
  return {};
}

Result<const Path*> BlobReader::read_payload(const BlobDescriptor& blob, uint64_t offset, std::optional<uint64_t> count,
                                             ByteWriter& out) {
  switch (blob.mode) {
    case BlobMode::Inline:
      if (offset + count.value_or(0) > blob.payload.size()) return invalid_data("Blob length mismatch: ", table_path_);
      out.bytes(blob.payload.substr(offset, count.value_or(blob.payload.size())));
      return &table_path_;
    case BlobMode::Packed:
      if (blob.payload.size() != sizeof(uint64_t)) return invalid_data("Invalid packed blob descriptor: ", table_path_);
      if (!packed_) packed_ = TRY(File::open(with_suffix(table_path_, suffix::kBlobs) / kPackedFile, OpenMode::Read));
      TRY(read_exactly(*packed_, load<uint64_t>(blob.payload.data()), offset, count.value_or(blob.blob_length), out));
      return &packed_->path();
    case BlobMode::Dedicated:
      if (!is_object_name(blob.payload)) return invalid_data("Invalid dedicated blob object id: ", table_path_);
      object_ =
          TRY(File::open(with_suffix(table_path_, suffix::kBlobs) / kObjectDirectory / blob.payload, OpenMode::Read));
      TRY(read_exactly(*object_, 0, offset, count ? *count : TRY(object_->stamp()).size, out));
      return &object_->path();
    case BlobMode::External:
      return invalid_data("External blob URI descriptors are not materialized locally: ", table_path_);
  }
  return invalid_data("Unknown blob descriptor mode: ", table_path_);
}

Result<ArrayPtr> resolve_blobs(const Path& table_path, const ArrayPtr& cells) {
  BlobReader reader(table_path);
  return map_cells(cells, [&](std::string_view cell, ByteWriter& out) { return reader.read(cell, std::nullopt, out); });
}

Result<std::optional<std::string>> read_blob_cell(const TableSnapshot& table, std::string_view column, RowId id) {
  const std::optional<size_t> index = table.schema()->column_index(column);
  if (!index || table.schema()->columns[*index].type != ColumnType::Blob) return std::nullopt;
  const std::optional<RowPosition> position = TRY(table.locate(id));
  if (!position) return std::nullopt;
  const ArrayPtr cell = TRY(table.column(position->segment, *index + 1, {position->row, 1}));
  if (cell->IsNull(0)) return std::nullopt;
  return static_cast<const arrow::BinaryArray&>(*cell).GetString(0);
}

Result<ArrayPtr> store_blobs(const Path& table_path, const ArrayPtr& contents) {
  BlobWriter writer(table_path, contents->length() == 1);
  ArrayPtr cells =
      TRY(map_cells(contents, [&](std::string_view content, ByteWriter& cell) { return writer.write(content, cell); }));
  TRY(writer.finish());
  return cells;
}

Result<ArrayPtr> inline_blobs(const ArrayPtr& contents) {
  return map_cells(contents, [](std::string_view content, ByteWriter& cell) {
    inline_descriptor(content).encode(cell);
    return Status();
  });
}

Result<std::optional<RowChanges>> with_blob_cells(const TableSnapshot& table, const RowChanges& changes,
                                                  FunctionRef<Result<ArrayPtr>(const ArrayPtr&)> to_cells) {
  const bool is_wider = changes.schema && changes.schema->columns.size() > table.schema()->columns.size();
  const FileSchema& schema = is_wider ? *changes.schema : *table.schema();
  const auto is_blob = [](const SchemaColumn& column) { return column.type == ColumnType::Blob; };
  if (std::ranges::none_of(schema.columns, is_blob)) return std::nullopt;

  RowChanges stored = changes;
  for (BatchPtr& batch : stored.new_rows) {
    arrow::ArrayVector columns = batch->columns();
    for (size_t index = 0; index < columns.size(); ++index) {
      if (is_blob(schema.columns[index])) columns[index] = TRY(to_cells(columns[index]));
    }
    batch = arrow::RecordBatch::Make(batch->schema(), batch->num_rows(), std::move(columns));
  }
  for (CellChanges& cells : stored.changed) {
    for (size_t index = 0; index < cells.columns.size(); ++index) {
      if (is_blob(schema.columns[cells.columns[index]])) cells.values[index] = TRY(to_cells(cells.values[index]));
    }
  }
  return stored;
}

}  // namespace corvane
