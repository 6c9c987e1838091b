#include "storage/on_demand/format/row_group.h"

#include <arrow/util/bit_util.h>

#include <deque>
#include <ranges>

#include "storage/on_demand/format/compression.h"
#include "storage/on_demand/format/stored_column.h"

namespace corvane {

// First in, first out: a hit would otherwise need the lock.
class BodyCache {
 public:
  void keep(RowGroupViewPtr view) {
    if (view->body_size() > kCapacity) return;
    const std::lock_guard lock(mutex_);
    size_ += view->body_size();
    views_.push_back(std::move(view));
    for (; size_ > kCapacity; views_.pop_front()) size_ -= views_.front()->body_size();
  }

 private:
  static constexpr uint64_t kCapacity = 64 << 20;

  std::mutex mutex_;
  std::deque<RowGroupViewPtr> views_;
  uint64_t size_ = 0;
};

namespace {

// To learn the order of all ids takes about as long as one guess for so many rows.
constexpr uint32_t kLookupsByGuess = 100, kRowsPerGuess = 256;
// So few rows are read page by page.
constexpr uint32_t kFewRows = 64;

Result<Bytes> record_of(const MappedTable& table, const RowGroupEntry& entry) {
  ByteReader reader(table.map->span_as<uint8_t>());
  TRY(reader.bytes(entry.offset, "RG extends past EOF"));
  return reader.bytes(entry.length, "RG extends past EOF");
}

}  // namespace

std::shared_ptr<BodyCache> make_body_cache() { return std::make_shared<BodyCache>(); }

Result<RowGroupViewPtr> RowGroupView::open(const MappedTable& table, const RowGroupEntry& entry) {
  const std::shared_ptr<RowGroupView> view(new RowGroupView);
  view->file_name_ = table.path.native();
  view->schema_ = table.schema;
  TRY(naming(table.path, view->read_record(table, entry)));
  return view;
}

RowGroupView::~RowGroupView() {
  for (const StoredColumn* column : columns_) delete column;
}

Status RowGroupView::read_record(const MappedTable& table, const RowGroupEntry& entry) {
  ByteReader record(TRY(record_of(table, entry)));
  const Bytes head = TRY(record.bytes(kRowGroupHeadSize, "RG head truncated")), stored = record.rest();
  const uint8_t codec = head[28], version = head[29];
  if (!as_text(head).starts_with(kRowGroupMagic)) return invalid_data("Invalid row group magic");
  if (version > kNewestEncodingVersion) {
    return invalid_data("row group encoding version ", version, " is newer than this build supports (",
                        kNewestEncodingVersion, ")");
  }
  if (load<uint32_t>(&head[4]) != entry.rows) return invalid_data("RG head and directory count different rows");
  if (entry.rows > 0 && (load<RowId>(&head[12]) != entry.min_id || load<RowId>(&head[20]) != entry.max_id)) {
    return invalid_data("RG head and directory name different rows");
  }
  rows_ = entry.rows;
  min_id_ = entry.min_id;
  encoding_version_ = version;

  const uint64_t body_offset = entry.offset + kRowGroupHeadSize;
  if (codec != 0) read_ahead(stored);
  const bool is_padded = entry.offset + entry.length + kBodyPadding <= static_cast<uint64_t>(table.map->size());
  body_ = codec == 0 && is_padded ? arrow::SliceBuffer(table.map, body_offset, stored.size())
                                  : TRY(decompress_block(codec, stored));
  ByteReader body(body_->span_as<uint8_t>());
  if (head[30] != 1) ids_ = TRY(body.items(rows_, sizeof(RowId), "RG ID section truncated"));
  if (ids_.empty()) id_order_ = IdOrder::Consecutive;
  if (ids_.empty() && rows_ > 0 && min_id_ + (rows_ - 1) < min_id_) return invalid_data("RG ID section truncated");
  deletion_bits_ = TRY(body.bytes((rows_ + size_t{7}) / 8, "RG deletion vector truncated"));
  if (codec == 0) deletion_bits_offset_ = body_offset + ids_.size();

  // Head and footer each say how many columns there are. Columns must not turn NULL because one of them is damaged.
  const size_t listed = entry.column_offsets.size() / sizeof(uint32_t), stated = load<uint32_t>(&head[8]);
  if (rows_ == 0) return {};
  if (listed > stated) return invalid_data("RG head counts fewer columns than the footer lists");
  columns_ = std::vector<std::atomic<const StoredColumn*>>(std::min(stated, schema_->columns.size()));
  read_ahead_ = std::vector<std::atomic<bool>>(columns_.size() + 1);
  column_offsets_.push_back(body.position());
  for (size_t i = 1; i < listed; ++i) column_offsets_.push_back(load<uint32_t>(&entry.column_offsets[4 * i]));
  return {};
}

void RowGroupView::read_ahead_once(size_t part, size_t begin, size_t end) const {
  if (!deletion_bits_offset_ || read_ahead_[part].load(std::memory_order_relaxed)) return;
  const Bytes body = body_->span_as<uint8_t>();
  const bool is_sound = begin < end && end <= body.size();
  if (!read_ahead_[part].exchange(true) && is_sound) read_ahead(body.subspan(begin, end - begin));
}

void RowGroupView::read_column_ahead(size_t column) const {
  if (column >= columns_.size()) return;
  const size_t listed = std::min(column, column_offsets_.size() - 1), next = listed + 1;
  read_ahead_once(next, column_offsets_[listed], next < column_offsets_.size() ? column_offsets_[next] : body_->size());
}

Result<ArrayPtr> RowGroupView::ids(RowChoice rows) const {
  if (rows.size() > kFewRows && !ids_.empty()) read_ahead_once(0, 0, ids_.size());
  const uint8_t* stored = ids_.data();
  BufferPtr buffer;
  if (!ids_.empty() && rows.is_range() && reinterpret_cast<uintptr_t>(stored) % sizeof(RowId) == 0) {
    buffer = arrow::SliceBuffer(body_, rows.first() * sizeof(RowId), rows.size() * sizeof(RowId));
  } else {
    buffer = TRY(allocate<RowId>(rows.size()));
    RowId* __restrict out = buffer->mutable_data_as<RowId>();
    if (id_order_ == IdOrder::Consecutive) {
      rows.for_each([=, first = min_id_](size_t index, size_t row) { out[index] = first + row; });
    } else {
      rows.for_each([=](size_t index, size_t row) { out[index] = load<RowId>(stored + row * sizeof(RowId)); });
    }
  }
  return std::make_shared<arrow::Int64Array>(rows.size(), std::move(buffer));
}

RowGroupView::IdOrder RowGroupView::id_order() const {
  if (id_order_ == IdOrder::Unknown) {
    read_ahead_once(0, 0, ids_.size());
    uint64_t disorder = 0;
    for (size_t offset = 8; offset < ids_.size(); offset += 8) {
      disorder |= load<RowId>(&ids_[offset - 8]) >= load<RowId>(&ids_[offset]);
    }
    const bool has_gaps = id_at(0) != min_id_ || id_at(rows_ - 1) != min_id_ + (rows_ - 1);
    id_order_ = disorder ? IdOrder::Other : has_gaps ? IdOrder::Ascending : IdOrder::Consecutive;
  }
  return id_order_;
}

std::optional<uint32_t> RowGroupView::find_id(RowId id, uint32_t end) const {
  end = std::min(end, rows_);
  const uint64_t distance = id - min_id_;
  // Most ids lie at their distance from the first, and only that of a deleted row can stand a second time. Once the
  // order of all is known, not even that need be looked at; but for a few lookups it is not worth reading all.
  if (id_order_ == IdOrder::Unknown && ++lookups_ <= std::max(kLookupsByGuess, rows_ / kRowsPerGuess) &&
      distance < end && id_at(distance) == id && !arrow::bit_util::GetBit(deletion_bits_.data(), distance)) {
    return distance;
  }
  if (id_order() == IdOrder::Consecutive) return distance < end ? std::optional<uint32_t>(distance) : std::nullopt;
  if (id_order() == IdOrder::Ascending) {
    // Gaps move a row forward, by no more than there are.
    const uint64_t gaps = id_at(rows_ - 1) - min_id_ - (rows_ - 1);
    const uint32_t last = distance < end ? distance + 1 : end;
    const uint32_t first = std::min<uint64_t>(distance - std::min(distance, gaps), last);
    const auto rows = std::views::iota(first, last);
    const auto found = std::ranges::partition_point(rows, [&](uint32_t row) { return id_at(row) < id; });
    return found != rows.end() && id_at(*found) == id ? std::optional(*found) : std::nullopt;
  }
  while (end-- > 0) {
    if (id_at(end) == id) return end;
  }
  return std::nullopt;
}

Result<const StoredColumn*> RowGroupView::parse_column(size_t column) const {
  // Without its offset, a column begins where the one before it ends.
  size_t index = std::min(column, column_offsets_.size() - 1), offset = column_offsets_[index];
  for (;; ++index) {
    const StoredColumn* known = columns_[index].load(std::memory_order_acquire);
    if (!known) {
      auto parsed =
          TRY(StoredColumn::parse(body_, offset, rows_, schema_->columns[index].type, encoding_version_ >= 1));
      if (index + 1 < column_offsets_.size() && parsed->end() != column_offsets_[index + 1]) {
        return invalid_data("column '", schema_->columns[index].name, "' does not end where the next begins");
      }
      if (columns_[index].compare_exchange_strong(known, parsed.get())) known = parsed.release();
    }
    if (index == column) return known;
    offset = known->end();
  }
}

Result<const StoredColumn*> RowGroupView::column(size_t column) const {
  if (column >= columns_.size()) return nullptr;
  const StoredColumn* stored = columns_[column].load(std::memory_order_acquire);
  if (!stored) stored = TRY(naming(file_name_, parse_column(column)));
  return stored->has_values() ? stored : nullptr;
}

Result<std::optional<EncodedColumn>> RowGroupView::encoded(size_t index) const {
  const StoredColumn* stored = TRY(column(index));
  if (!stored || encoding_version_ == 0 || index >= column_offsets_.size()) return std::nullopt;
  const size_t begin = column_offsets_[index];
  return EncodedColumn{body_->span_as<uint8_t>().subspan(begin, stored->end() - begin), encoding_version_};
}

Result<uint32_t> RowGroupView::vector_dimension(size_t index) const {
  const StoredColumn* stored = TRY(column(index));
  return stored ? stored->vector_dimension() : 0;
}

Result<bool> RowGroupView::has_nan(size_t index) const {
  read_column_ahead(index);
  const StoredColumn* stored = TRY(column(index));
  return stored && stored->has_nan();
}

Result<ArrayPtr> RowGroupView::decode(size_t index, const TypePtr& type, RowChoice rows) const {
  if (rows.size() > kFewRows) read_column_ahead(index);
  const StoredColumn* stored = TRY(column(index));
  if (!stored) return to_result(arrow::MakeArrayOfNull(type, rows.size()));
  if (const VectorType* vectors = as_vector_type(*type);
      vectors && vectors->dimension() != stored->vector_dimension()) {
    return invalid_data("vectors of dimension ", stored->vector_dimension(), " stand in a column of dimension ",
                        vectors->dimension(), ": ", file_name_);
  }
  return naming(file_name_, stored->decode(type, rows));
}

Result<std::optional<Bitmap>> RowGroupView::passing_by_code(size_t index, const ColumnPredicate& test, uint32_t first,
                                                            uint32_t count) const {
  if (count > kFewRows) read_column_ahead(index);
  const StoredColumn* stored = TRY(column(index));
  if (!stored) return std::nullopt;
  return naming(file_name_, stored->passing_by_code(test, first, count));
}

Result<Cell> RowGroupView::cell(size_t index, uint32_t row) const {
  const StoredColumn* stored = TRY(column(index));
  return stored ? naming(file_name_, stored->cell(row)) : Cell();
}

void RowGroupView::prefetch(size_t column, uint32_t row) const {
  const StoredColumn* stored = column < columns_.size() ? columns_[column].load(std::memory_order_acquire) : nullptr;
  if (stored) stored->prefetch(row);
}

Result<RowGroupViewPtr> RowGroup::view() const {
  {
    const std::lock_guard lock(mutex_);
    if (RowGroupViewPtr known = mapped_view_ ? mapped_view_ : decompressed_view_.lock()) return known;
  }
  const RowGroupViewPtr view = TRY(RowGroupView::open(*table_, entry_));
  const bool is_mapped = view->deletion_bits_offset().has_value();
  if (!is_mapped && table_->bodies) table_->bodies->keep(view);
  const std::lock_guard lock(mutex_);
  if (!is_mapped) {
    decompressed_view_ = view;
    return view;
  }
  if (!mapped_view_) mapped_view_ = view;
  return mapped_view_;
}

Result<Bytes> RowGroup::record() const { return naming(table_->path, record_of(*table_, entry_)); }

void RowGroup::read_ahead_as(const RowGroupView& earlier, std::span<const int> columns) const {
  if (has_read_ahead_.load(std::memory_order_relaxed) || has_read_ahead_.exchange(true)) return;
  const Bytes record = record_of(*table_, entry_).value_or(Bytes());
  if (record.size() < kRowGroupHeadSize) return;
  if (!earlier.deletion_bits_offset()) return read_ahead(record);  // compressed
  read_ahead(record.first(kRowGroupHeadSize));
  const Bytes body = record.subspan(kRowGroupHeadSize);
  const size_t listed = entry_.column_offsets.size() / sizeof(uint32_t);
  const auto offset = [&](size_t column) -> size_t {
    return column < listed ? load<uint32_t>(&entry_.column_offsets[4 * column]) : body.size();
  };
  for (const int column : columns) {
    if (!earlier.has_read_ahead(column)) continue;
    const size_t begin = column == 0 ? 0 : offset(column - 1);
    const size_t end = std::min(column == 0 ? entry_.rows * sizeof(RowId) : offset(column), body.size());
    if (begin < end) read_ahead(body.subspan(begin, end - begin));
  }
}

}  // namespace corvane
