#include "storage/index/index_file.h"

#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {
namespace {

enum KeyCode : uint32_t { kNull, kBool, kInt, kUInt, kFloat, kStr, kBytes, kComposite };

void write_key(ByteWriter& out, const Value& value) {
  std::visit(Overloaded{[&](bool truth) { out.write<uint32_t>(kBool), out.write<uint8_t>(truth); },
                        [&](int64_t number) { out.write<uint32_t>(kInt), out.write<int64_t>(number); },
                        [&](double number) { out.write<uint32_t>(kFloat), out.write<double>(number); },
                        [&](const std::string& bytes) {
                          out.write<uint32_t>(value.kind() == ValueKind::String ? kStr : kBytes);
                          out.write<uint64_t>(bytes.size());
                          out.bytes(bytes);
                        },
                        [&](const auto&) { out.write<uint32_t>(kNull); }},
             value.payload());
}

void write_key(ByteWriter& out, std::span<const Value> parts) {
  if (parts.size() > 1) {
    out.write<uint32_t>(kComposite);
    out.write<uint8_t>(1);
    out.write<uint64_t>(parts.size());
  }
  for (const Value& part : parts) write_key(out, part);
}

// The list of keys on its way to the file. Its first bytes are written while the last ones are still to come, so a count
// is filled in where it lies by then.
class KeyWriter {
 public:
  KeyWriter(const File& file, ByteWriter head) : file_(file), bytes_(std::move(head)), key_count_at_(bytes_.size()) {
    bytes_.write<uint64_t>(0);
  }

  Status begin_key(std::span<const Value> parts) {
    TRY(end_key());
    ++key_count_;
    write_key(bytes_, parts);
    row_count_at_ = begin_ + bytes_.size();
    bytes_.write<uint64_t>(0);
    return {};
  }

  Status add(RowId id) {
    constexpr size_t kBytesAtOnce = crossover(1 << 20);
    bytes_.write<uint64_t>(id);
    ++rows_of_key_;
    return bytes_.size() < kBytesAtOnce ? Status() : flush();
  }

  // Returns the length of the file.
  Result<uint64_t> finish() {
    TRY(end_key());
    TRY(fill_in(key_count_at_, key_count_));
    bytes_.write<uint64_t>(row_count_);
    TRY(flush());
    return begin_;
  }

 private:
  Status end_key() {
    row_count_ += rows_of_key_;
    return key_count_ > 0 ? fill_in(row_count_at_, std::exchange(rows_of_key_, 0)) : Status();
  }

  Status fill_in(uint64_t at, uint64_t count) {
    if (at < begin_) return file_.write_at(at, std::bit_cast<std::array<uint8_t, sizeof count>>(count));
    bytes_.patch<uint64_t>(at - begin_, count);
    return {};
  }

  Status flush() {
    TRY(file_.write_at(begin_, bytes_.view()));
    begin_ += bytes_.size();
    bytes_.truncate(0);
    return {};
  }

  const File& file_;
  ByteWriter bytes_;
  uint64_t begin_ = 0;  // where in the file `bytes_` will lie
  uint64_t key_count_at_, row_count_at_ = 0;
  uint64_t key_count_ = 0, row_count_ = 0, rows_of_key_ = 0;
};

// The rows without a key, which come first. Where several columns make a key, every row has one.
Status write_nulls(const SnapshotPtr& table, size_t column, KeyWriter& out) {
  ScanRequest request{.columns = {0}};
  // The file has no key for a vector.
  if (!is_vector(table->schema()->columns[column].type)) {
    request.filter = ScanPredicate::test(column + 1, ColumnPredicate::is_null());
  }
  bool has_begun = false;
  return for_each_batch(*TRY(scan(table, std::move(request))), QueryContext(),
                        [&](const BatchPtr& rows) -> Result<Flow> {
                          if (rows->num_rows() > 0 && !std::exchange(has_begun, true)) TRY(out.begin_key({{Value()}}));
                          for (const RowId id : values_of<RowId>(*rows->column(0))) TRY(out.add(id));
                          return Flow::Continue;
                        });
}

}  // namespace

Status write_index_file(const KeyedTable& table, const IndexMeta& index, bool sync) {
  const SnapshotPtr& snapshot = table.snapshot();
  const KeyColumns columns = index.key_columns(table.schema());
  const KeyIndexPtr keys = TRY(table.index_for_file(columns));
  ByteWriter head;
  TRY(head.text<uint64_t>(index.columns[0], "A name"));
  head.write<uint8_t>(index.unique);

  const File file = TRY(File::open(index.file_path(snapshot->path()), OpenMode::Create, snapshot->path()));
  KeyWriter out(file, std::move(head));
  if (columns.size() == 1) TRY(write_nulls(snapshot, columns[0], out));
  std::vector<TypePtr> types;
  for (const size_t column : columns) types.push_back(snapshot->arrow_schema()->field(column + 1)->type());
  std::vector<Value> parts;
  std::optional<Key> last;
  TRY(keys->for_each([&](Key key, RowId id) -> Result<Flow> {
    if (std::exchange(last, key) != key) {
      read_parts(key, types, parts);
      TRY(out.begin_key(parts));
    }
    TRY(out.add(id));
    return Flow::Continue;
  }));
  const uint64_t size = TRY(out.finish());
  if (TRY(file.stamp()).size > size) TRY(file.resize(size));
  return sync ? file.sync() : Status();
}

}  // namespace corvane
