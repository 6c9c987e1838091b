#include "storage/on_demand/format/row_group_writer.h"

#include "base/parallel.h"
#include "data/bitmap.h"
#include "data/stream/batch_source.h"
#include "data/text_size.h"
#include "storage/on_demand/format/column_encoding.h"
#include "storage/on_demand/format/zone_map.h"

namespace corvane {
namespace {

// Offsets have 32 bits in the file, and 31 in Arrow's text.
constexpr uint64_t kLargestGroupBody = 1 << 30;
constexpr size_t kCodecOffset = 28, kVersionOffset = 29;

// Not less than what the rows take in a body, however their text will be stored.
uint64_t stored_size(const arrow::RecordBatch& batch) {
  return byte_size(batch) + coded_text_size(batch) + (sizeof(RowId) + 5 * batch.num_columns()) * batch.num_rows();
}

// One column of each batch. Where a batch has no vector yet, its rows get the others' dimension.
Result<arrow::ArrayVector> pieces_of(const SchemaColumn& column, int index, const Batches& batches) {
  uint32_t dimension = 0;
  for (const BatchPtr& batch : batches) {
    const VectorType* vectors =
        index < batch->num_columns() ? as_vector_type(*batch->column_data(index)->type) : nullptr;
    if (vectors) dimension = std::max(dimension, vectors->dimension());
  }
  const TypePtr type = arrow_type_of(column.type, dimension);
  arrow::ArrayVector pieces;
  for (const BatchPtr& batch : batches) {
    const ArrayPtr piece = index < batch->num_columns() ? batch->column(index) : nullptr;
    if (!piece || piece->null_count() == piece->length()) {
      pieces.push_back(TRY(arrow::MakeArrayOfNull(type, batch->num_rows())));
    } else if (logical_type(piece->type())->Equals(*type)) {
      pieces.push_back(piece);
    } else {
      return invalid_input("column '", column.name, "' cannot store values of type ", piece->type()->ToString());
    }
  }
  return pieces;
}

// The column of all batches as one array, which is dictionary-encoded exactly where the column is. There is at least
// one batch.
Result<ArrayPtr> whole_column(const SchemaColumn& column, int index, const Batches& batches) {
  const arrow::ArrayVector pieces = TRY(pieces_of(column, index, batches));
  if (column.type == ColumnType::StringDict) return dictionary_encoded(pieces);
  return plain(TRY(concatenate(pieces[0]->type(), pieces)));
}

// Fills in the range of ids, and says whether they are consecutive.
bool measure_ids(const RowGroupIds& ids, RowGroupEntry& entry) {
  if (const RowId* first = std::get_if<RowId>(&ids)) {
    entry.min_id = *first;
    entry.max_id = *first + entry.rows - 1;
    return true;
  }
  const auto list = std::get<std::span<const RowId>>(ids);
  const auto [least, greatest] = std::ranges::minmax(list);
  entry.min_id = least;
  entry.max_id = greatest;
  return std::ranges::adjacent_find(list, [](RowId id, RowId next) { return next != id + 1; }) == list.end();
}

void write_head(const RowGroupEntry& entry, size_t columns, bool implicit_ids, ByteWriter& out) {
  out.bytes(kRowGroupMagic);
  out.write<uint32_t>(entry.rows);
  out.write<uint32_t>(columns);
  out.write<uint64_t>(entry.min_id);
  out.write<uint64_t>(entry.max_id);
  out.write<uint8_t>(std::to_underlying(Compression::None));
  out.write<uint8_t>(1);
  out.write<uint8_t>(implicit_ids);
  out.write<uint8_t>(0);
}

void write_ids(const RowGroupIds& ids, size_t rows, ByteWriter& out) {
  uint8_t* target = out.extend(rows * sizeof(RowId));
  if (const auto* list = std::get_if<std::span<const RowId>>(&ids)) {
    std::memcpy(target, list->data(), list->size_bytes());
    return;
  }
  RowId id = std::get<RowId>(ids);
  for (size_t row = 0; row < rows; ++row, ++id) std::memcpy(target + row * sizeof id, &id, sizeof id);
}

void write_null_bits(const arrow::Array& values, ByteWriter& out) {
  const size_t size = (values.length() + 7) / 8;
  if (values.null_count() == 0) return out.zeros(size);
  Bitmap nulls = Bitmap::validity_of(values);
  nulls.invert();
  out.bytes(Bytes(nulls.bytes(), size));
}

// Takes the entries of `column`, and those of columns before it, off a zone map in the order of its columns.
Bytes take_entries(Bytes& zone_map, size_t column) {
  const auto end_of = [&](auto belongs) {
    size_t end = 0;
    while (end < zone_map.size() && belongs(load<uint16_t>(&zone_map[end]))) end += kZoneMapEntrySize;
    return std::min(end, zone_map.size());
  };
  zone_map = zone_map.subspan(end_of([=](uint16_t other) { return other < column; }));
  const Bytes entries = zone_map.first(end_of([=](uint16_t other) { return other == column; }));
  zone_map = zone_map.subspan(entries.size());
  return entries;
}

// Appends the columns to the record, and gives the entry its two lists.
Status write_columns(const FileSchema& schema, const Batches& rows, bool width_fidelity, const StoredColumns& stored,
                     EncodedRowGroup& group) {
  ByteWriter offsets, zone_map;
  Bytes stored_zone_map = stored.group ? stored.group->entry().zone_map : Bytes();
  uint8_t version = 1;
  for (size_t index = 0; index < schema.columns.size(); ++index) {
    const SchemaColumn& column = schema.columns[index];
    offsets.write<uint32_t>(group.record.size() - kRowGroupHeadSize);
    if (index < stored.columns.size() && stored.columns[index]) {
      group.record.bytes(stored.columns[index]->bytes);
      version = std::max(version, stored.columns[index]->version);
      zone_map.bytes(take_entries(stored_zone_map, index));
    } else {
      const ArrayPtr values = TRY(whole_column(column, index, rows));
      write_null_bits(*values, group.record);
      const size_t encoding = group.record.size();
      TRY(write_column_encoded(*values, column.type, width_fidelity, group.record));
      version = std::max(version, version_of(static_cast<ColumnEncoding>(group.record.view()[encoding])));
      if (index <= UINT16_MAX && column.type != ColumnType::Null) write_zone_map(index, *values, zone_map);
    }
    if (group.record.size() > UINT32_MAX) return invalid_input("a row group cannot hold more than 4 GiB");
  }
  group.record.patch<uint8_t>(kVersionOffset, version);
  RowGroupEntry& entry = group.entry;
  entry.lists_owner = arrow::Buffer::FromString(concat(as_text(offsets.view()), as_text(zone_map.view())));
  entry.column_offsets = entry.lists_owner->span_as<uint8_t>().first(offsets.size());
  entry.zone_map = entry.lists_owner->span_as<uint8_t>().subspan(offsets.size());
  return {};
}

Status compress_body(Compression compression, ByteWriter& record) {
  const BufferPtr stored = TRY(compress_block(compression, record.view().subspan(kRowGroupHeadSize)));
  if (!stored) return {};
  ByteWriter compressed;
  compressed.bytes(record.view().first(kRowGroupHeadSize));
  compressed.patch<uint8_t>(kCodecOffset, std::to_underlying(compression));
  compressed.bytes(stored->span_as<uint8_t>());
  record = std::move(compressed);
  return {};
}

}  // namespace

std::vector<Batches> cut_into_row_groups(const Batches& batches, uint32_t rows_per_group) {
  std::vector<Batches> groups;
  int64_t room_rows = 0;
  uint64_t size = 0;
  for (const BatchPtr& batch : batches) {
    for (int64_t first = 0; first < batch->num_rows();) {
      if (room_rows == 0) {
        groups.emplace_back();
        room_rows = std::max(rows_per_group, 1u);
        size = 0;
      }
      BatchPtr slice = batch->Slice(first, room_rows);
      uint64_t slice_size = stored_size(*slice);
      while (size + slice_size > kLargestGroupBody && slice->num_rows() > 1) {
        room_rows = slice->num_rows() / 2;
        slice = slice->Slice(0, room_rows);
        slice_size = stored_size(*slice);
      }
      if (size + slice_size > kLargestGroupBody && size > 0) {
        room_rows = 0;
        continue;
      }
      size += slice_size;
      first += slice->num_rows();
      room_rows -= slice->num_rows();
      groups.back().push_back(std::move(slice));
    }
  }
  return groups;
}

Result<FileSchema> choose_text_coding(FileSchema schema, const Batches& rows) {
  const size_t columns_per_task = count_rows(rows) > kBatchRows / 4 ? 1 : schema.columns.size() + 1;
  TRY(parallel_ranges(schema.columns.size(), columns_per_task, [&](size_t begin, size_t end) -> Status {
    for (size_t index = begin; index < end; ++index) {
      SchemaColumn& column = schema.columns[index];
      if (info(column.type).storage != StorageClass::String) continue;
      const arrow::ArrayVector texts = TRY(pieces_of(column, index, rows));
      column.type = TRY(pays_to_code(texts)) ? ColumnType::StringDict : ColumnType::String;
    }
    return {};
  }));
  return schema;
}

Result<EncodedRowGroup> encode_row_group(const FileSchema& schema, const Batches& rows, RowGroupIds ids,
                                         const RowGroupFormat& format, const StoredColumns& stored) {
  EncodedRowGroup group;
  RowGroupEntry& entry = group.entry;
  entry.rows = count_rows(rows);
  const bool implicit_ids = entry.rows > 0 && measure_ids(ids, entry) && format.implicit_ids;

  uint64_t likely_size = kRowGroupHeadSize + (sizeof(RowId) + schema.columns.size()) * entry.rows;
  for (const BatchPtr& batch : rows) likely_size += byte_size(*batch);
  group.record.reserve(likely_size);
  write_head(entry, schema.columns.size(), implicit_ids, group.record);
  if (entry.rows > 0) {
    if (!implicit_ids) write_ids(ids, entry.rows, group.record);
    group.record.zeros((entry.rows + size_t{7}) / 8);
    TRY(write_columns(schema, rows, format.width_fidelity, stored, group));
    TRY(compress_body(format.compression, group.record));
  }
  entry.length = group.record.size();
  return group;
}

}  // namespace corvane
