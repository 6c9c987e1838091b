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

Bitmap keyed_rows(const Selection& numbers) {
  return Bitmap::from(numbers.size(), [values = numbers.data()](size_t row) { return values[row] != kNoKey; });
}

}  // namespace

Result<RowLists> RowLists::of(std::vector<TypePtr> types, std::span<const arrow::ArrayVector> batches,
                              QueryMemoryBudget& budget) {
  RowLists lists(std::move(types), budget);
  size_t rows = 0;
  for (const arrow::ArrayVector& batch : batches) rows += batch[0]->length();
  const size_t grain = rows < KeyTable::kParallelWords ? batches.size() : 1;
  std::vector<ComparableColumns> columns(batches.size());
  TRY(parallel_ranges(batches.size(), grain, [&](size_t begin, size_t end) -> Status {
    for (size_t i = begin; i < end; ++i) columns[i] = TRY(comparable_columns(batches[i], lists.types_));
    return {};
  }));
  std::vector<KeyBatch> numbered;
  if (!are_numbers(lists.types_)) lists.packing_ = TRY(KeyPacking::of(columns));
  if (!are_numbers(lists.types_) && !lists.packing_) {
    lists.keys_.emplace(lists.types_, KeyEquality::Comparison);
    lists.keys_->charge_to(budget);
    numbered = TRY(lists.keys_->insert_all(batches));
    TRY(lists.keys_->prepare_to_find());
  }

  struct Words {
    RawVector<uint64_t> room;
    Selection rows;
  };
  std::vector<Words> kept(batches.size());
  std::vector<KeyTable::ListedRows> runs(batches.size());
  for (size_t i = 1; i < runs.size(); ++i) {
    runs[i].first_row = runs[i - 1].first_row + static_cast<uint32_t>(batches[i - 1][0]->length());
  }
  TRY(parallel_ranges(batches.size(), grain, [&](size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) {
      auto& [room, keyed] = kept[i];
      std::span<const uint64_t> words;
      if (lists.keys_) {
        room.assign(numbered[i].numbers.begin(), numbered[i].numbers.end());
        words = room;
      } else {
        words = lists.words_of(columns[i], room);
      }
      const Bitmap rows = lists.keys_ ? keyed_rows(numbered[i].numbers) : keyed_rows(columns[i]);
      if (rows.count() < rows.size()) {
        keyed = rows.rows();
        RawVector<uint64_t> of_keyed(keyed.size());
        std::ranges::transform(keyed, of_keyed.begin(), [&](uint32_t row) { return words[row]; });
        room = std::move(of_keyed);
        words = room;
      }
      runs[i] = {.words = words, .rows = keyed, .first_row = runs[i].first_row};
    }
    return Status();
  }));
  lists.longest_ = TRY(lists.table_.insert_lists(runs, lists.lists_, lists.reservation_));
  TRY(lists.reservation_.resize(lists.byte_size()));
  return lists;
}

std::span<const uint64_t> RowLists::words_of(const ComparableColumns& columns, RawVector<uint64_t>& room) const {
  if (!packing_) return columns[0].words(room);
  room.resize(columns[0].size());
  packing_->pack(columns, room.data());
  return room;
}

Result<Selection> RowLists::find(const arrow::ArrayVector& arrays) const {
  Selection lists(arrays[0]->length());
  RawVector<uint64_t> room;
  if (keys_) {
    const Selection numbers = TRY(keys_->find(arrays));
    room.assign(numbers.begin(), numbers.end());
    table_.find(room, lists.data());
    return lists;
  }
  const ComparableColumns columns = TRY(comparable_columns(arrays, types_));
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

}  // namespace corvane
