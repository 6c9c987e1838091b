#include "storage/index/index_file.h"

#include "data/array_value.h"
#include "storage/index/key_list.h"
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

Status write_key(ByteWriter& out, const arrow::ArrayVector& columns, int64_t row) {
  if (columns.size() > 1) {
    out.write<uint32_t>(kComposite);
    out.write<uint8_t>(1);
    out.write<uint64_t>(columns.size());
  }
  for (const ArrayPtr& column : columns) write_key(out, TRY(value_at(*column, row)));
  return {};
}

// All rows of a table, numbered through its batches. These stay apart: their text may be more than an array can hold.
struct KeyRows {
  RowIds ids;
  std::vector<arrow::ArrayVector> batches;  // the columns of the key
  std::vector<size_t> begins;               // the first row of each batch
};

Result<KeyRows> read_keys(const SnapshotPtr& table, const KeyColumns& columns) {
  ScanRequest request;
  for (const size_t column : columns) request.columns.push_back(column + 1);
  request.columns.push_back(0);
  KeyRows rows;
  for (const BatchPtr& batch : TRY(collect(*TRY(scan(table, std::move(request))), QueryContext()))) {
    arrow::ArrayVector keys = batch->columns();
    const std::span<const RowId> ids = values_of<RowId>(*keys.back());
    rows.begins.push_back(rows.ids.size());
    rows.ids.insert(rows.ids.end(), ids.begin(), ids.end());
    keys.pop_back();
    for (ArrayPtr& column : keys) {
      // The file has no key for a vector.
      if (as_vector_type(*column->type())) column = std::make_shared<arrow::NullArray>(column->length());
    }
    rows.batches.push_back(std::move(keys));
  }
  return rows;
}

}  // namespace

Status write_index_file(const SnapshotPtr& table, const IndexMeta& index, bool sync) {
  const auto [ids, batches, begins] = TRY(read_keys(table, index.key_columns(*table->schema())));
  KeyList sorted;
  sorted.reserve(ids.size());
  for (size_t i = 0; i < batches.size(); ++i) sorted.add(batches[i], RowId{begins[i]}, KeyList::Nulls::KeepInParts);
  TRY(sorted.sort());

  ByteWriter out;
  TRY(out.text<uint64_t>(index.columns[0], "A name"));
  out.write<uint8_t>(index.unique);
  const size_t key_count_position = out.size();
  uint64_t key_count = 0;
  out.write<uint64_t>(0);
  if (const size_t nulls = ids.size() - sorted.size()) {
    ++key_count;
    out.write<uint32_t>(kNull);
    out.write<uint64_t>(nulls);
    for (size_t i = 0; i < batches.size(); ++i) {
      for (int64_t row = 0; row < batches[i][0]->length(); ++row) {
        if (batches[i][0]->IsNull(row)) out.write<uint64_t>(ids[begins[i] + row]);
      }
    }
  }
  for (size_t first = 0; first < sorted.size(); ++key_count) {
    size_t end = first + 1;
    while (end < sorted.size() && sorted.key(end) == sorted.key(first)) ++end;
    const size_t batch = std::ranges::upper_bound(begins, sorted.id(first)) - begins.begin() - 1;
    TRY(write_key(out, batches[batch], sorted.id(first) - begins[batch]));
    out.write<uint64_t>(end - first);
    for (; first < end; ++first) out.write<uint64_t>(ids[sorted.id(first)]);
  }
  out.patch<uint64_t>(key_count_position, key_count);
  out.write<uint64_t>(ids.size());

  const File file = TRY(File::open(index.file_path(table->path()), OpenMode::Create, table->path()));
  TRY(file.write_at(0, out.view()));
  if (TRY(file.stamp()).size > out.size()) TRY(file.resize(out.size()));
  return sync ? file.sync() : Status();
}

}  // namespace corvane
