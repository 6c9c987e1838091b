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

// `_id`, then the columns of the key.
Result<BatchPtr> read_keys(const SnapshotPtr& table, const KeyColumns& columns) {
  ScanRequest request{.columns = {0}};
  for (const size_t column : columns) request.columns.push_back(column + 1);
  const SourcePtr rows = TRY(scan(table, std::move(request)));
  return concatenate(rows->schema(), TRY(collect(*rows, QueryContext())));
}

}  // namespace

Status write_index_file(const SnapshotPtr& table, const IndexMeta& index, bool sync) {
  const BatchPtr rows = TRY(read_keys(table, index.key_columns(*table->schema())));
  const std::span<const RowId> ids = values_of<RowId>(*rows->column(0));
  arrow::ArrayVector columns(rows->columns().begin() + 1, rows->columns().end());
  for (ArrayPtr& column : columns) {
    // The file has no key for a vector.
    if (as_vector_type(*column->type())) column = std::make_shared<arrow::NullArray>(column->length());
  }
  KeyList sorted;
  sorted.reserve(ids.size());
  sorted.add(columns, RowId{0}, KeyList::Nulls::KeepInParts);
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
    for (size_t row = 0; row < ids.size(); ++row) {
      if (columns[0]->IsNull(row)) out.write<uint64_t>(ids[row]);
    }
  }
  for (size_t first = 0; first < sorted.size(); ++key_count) {
    size_t end = first + 1;
    while (end < sorted.size() && sorted.key(end) == sorted.key(first)) ++end;
    TRY(write_key(out, columns, sorted.id(first)));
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
