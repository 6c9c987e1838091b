#include "data/keys/row_lists.h"

#include "base/parallel.h"
#include "data/bitmap.h"

namespace corvane {
namespace {

// The rows that have a key which can equal another.
Bitmap keyed_rows(const ComparableColumns& columns) {
  Bitmap rows(columns[0].size(), true);
  for (const ComparableColumn& column : columns) {
    if (column.has_nulls()) rows.keep(Bitmap::validity_of(*column.array()));
    if (column.kind() != ComparableColumn::Kind::Float) continue;
    rows.keep(Bitmap::from(rows.size(), [values = column.floats()](size_t row) { return values[row] == values[row]; }));
  }
  return rows;
}

// The numbers of keys as keys themselves.
ComparableColumns as_columns(const Selection& numbers) {
  Bitmap known = Bitmap::from(numbers.size(), [values = numbers.data()](size_t row) { return values[row] != kNoKey; });
  const BufferPtr validity = known.count() < numbers.size() ? std::move(known).into_buffer() : nullptr;
  return {ComparableColumn(make_array(arrow::int64(), Vector<int64_t>(numbers.begin(), numbers.end()), validity))};
}

}  // namespace

Result<RowLists> RowLists::of(std::vector<TypePtr> types, std::span<const arrow::ArrayVector> batches,
                              QueryMemoryBudget& budget) {
  RowLists lists(std::move(types), budget);
  std::vector<ComparableColumns> columns(batches.size());
  TRY(parallel_for(batches.size(), [&](size_t i) -> Status {
    columns[i] = TRY(comparable_columns(batches[i], lists.types_));
    return {};
  }));
  if (!are_numbers(lists.types_)) lists.packing_ = TRY(KeyPacking::of(columns));
  if (!are_numbers(lists.types_) && !lists.packing_) {
    lists.keys_.emplace(lists.types_, KeyEquality::Comparison);
    lists.keys_->charge_to(budget);
    const std::vector<KeyBatch> numbered = TRY(lists.keys_->insert_all(batches));
    TRY(lists.keys_->prepare_to_find());
    TRY(parallel_for(batches.size(), [&](size_t i) {
      columns[i] = as_columns(numbered[i].numbers);
      return Status();
    }));
  }
  TRY(lists.insert(columns));
  return lists;
}

Status RowLists::insert(std::span<const ComparableColumns> batches) {
  struct Words {
    RawVector<uint64_t> room;
    Selection rows;
  };
  std::vector<Words> kept(batches.size());
  std::vector<KeyTable::ListedRows> runs(batches.size());
  for (size_t i = 1; i < runs.size(); ++i) {
    runs[i].first_row = runs[i - 1].first_row + static_cast<uint32_t>(batches[i - 1][0].size());
  }
  TRY(parallel_for(batches.size(), [&](size_t i) {
    auto& [room, rows] = kept[i];
    std::span<const uint64_t> words = words_of(batches[i], room);
    const Bitmap keyed = keyed_rows(batches[i]);
    if (keyed.count() < keyed.size()) {
      rows = keyed.rows();
      RawVector<uint64_t> of_keyed(rows.size());
      std::ranges::transform(rows, of_keyed.begin(), [&](uint32_t row) { return words[row]; });
      room = std::move(of_keyed);
      words = room;
    }
    runs[i] = {.words = words, .rows = rows, .first_row = runs[i].first_row};
    return Status();
  }));
  longest_ = TRY(table_.insert_lists(runs, lists_, reservation_));
  return reservation_.resize(byte_size());
}

std::span<const uint64_t> RowLists::words_of(const ComparableColumns& columns, RawVector<uint64_t>& room) const {
  if (!packing_) return columns[0].words(room);
  room.resize(columns[0].size());
  packing_->pack(columns, room.data());
  return room;
}

Result<Selection> RowLists::find(const arrow::ArrayVector& arrays) const {
  const ComparableColumns columns =
      keys_ ? as_columns(TRY(keys_->find(arrays))) : TRY(comparable_columns(arrays, types_));
  Selection lists(columns[0].size());
  RawVector<uint64_t> room;
  table_.find(words_of(columns, room), lists.data());
  for (const ComparableColumn& column : columns) {
    if (!column.has_nulls()) continue;
    for (const uint32_t row : null_rows(*column.array())) lists[row] = kNoKey;
  }
  return lists;
}

RawVector<uint32_t> RowLists::first_rows(size_t rows) const {
  RawVector<uint32_t> first(rows);
  std::iota(first.begin(), first.end(), 0);
  for (size_t begin = 0; begin < lists_.size(); begin += 1 + lists_[begin]) {
    for (size_t i = 1; i <= lists_[begin]; ++i) first[lists_[begin + i]] = lists_[begin + 1];
  }
  return first;
}

RawVector<uint32_t> RowLists::positions_of_rows(size_t rows) const {
  RawVector<uint32_t> positions(rows);
  std::iota(positions.begin(), positions.end(), 0);
  for (size_t begin = 0; begin < lists_.size(); begin += 1 + lists_[begin]) {
    for (size_t i = 1; i <= lists_[begin]; ++i) positions[lists_[begin + i]] = kManyRows + begin + i;
  }
  return positions;
}

}  // namespace corvane
