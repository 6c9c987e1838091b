#include "data/keys/key_grid.h"

#include <atomic>

namespace corvane {
namespace {

constexpr uint64_t kMostPlaces = 1 << 20;
constexpr size_t kMostEntries = 4096;
constexpr size_t kMostColumns = 8;
// In the place of a value that the axis lacks: more than all places, and the sum for all columns still fits 32 bits.
constexpr uint32_t kOutside = 1 << 28;

bool is_suitable(const ComparableColumn& column) {
  return column.codes() ? column.dictionary_size() <= kMostEntries : column.kind() == ComparableColumn::Kind::Integer;
}

ArrayPtr dictionary_of(const ComparableColumn& column) { return arrow::MakeArray(column.array()->data()->dictionary); }

void add_places(Selection& places, const ComparableColumn& column, auto place_of) {
  for (size_t row = 0; row < places.size(); ++row) places[row] += place_of(row);
  if (!column.has_nulls()) return;
  for (size_t row = 0; row < places.size(); ++row) places[row] -= column.is_null(row) ? place_of(row) : 0;
}

}  // namespace

Status KeyGrid::extend(std::span<const ComparableColumn> columns) {
  if (has_too_many_ || columns.size() > kMostColumns || !std::ranges::all_of(columns, is_suitable)) return {};
  axes_.resize(columns.size());
  bool has_room = !numbers_.empty();
  for (size_t i = 0; i < columns.size(); ++i) {
    const ComparableColumn& column = columns[i];
    Axis& axis = axes_[i];
    if (column.codes()) {
      if (!axis.texts) axis.texts.emplace(std::vector{arrow::utf8()});
      TRY(axis.texts->insert({dictionary_of(column)}));
      has_room &= axis.texts->size() <= axis.length;
      continue;
    }
    for (size_t row = 0; row < column.size(); ++row) {
      if (column.is_null(row)) continue;
      axis.lowest = std::min(axis.lowest, column.integers()[row]);
      axis.highest = std::max(axis.highest, column.integers()[row]);
    }
    const bool has_values = axis.lowest <= axis.highest;
    has_room &=
        !has_values || (axis.distance_of(axis.lowest) < axis.length && axis.distance_of(axis.highest) < axis.length);
  }
  if (!has_room) lay_out();
  return {};
}

void KeyGrid::lay_out() {
  uint64_t places = 1;
  for (Axis& axis : axes_) {
    const uint64_t lowest = axis.lowest, highest = axis.highest;
    const uint64_t values = axis.texts ? axis.texts->size() : axis.lowest > axis.highest ? 0 : highest - lowest + 1;
    const uint64_t room = values / 8 + 1;
    axis.first = axis.texts ? 0 : static_cast<int64_t>(lowest - room);
    axis.length = values + 2 * room;
    axis.stride = places;
    has_too_many_ |= values > kMostPlaces || places * (axis.length + 1) > kMostPlaces;
    if (has_too_many_) break;
    places *= axis.length + 1;
  }
  numbers_.assign(has_too_many_ ? 0 : places + 1, kNoKey);
}

Result<std::optional<Selection>> KeyGrid::places(std::span<const ComparableColumn> columns) const {
  if (numbers_.empty() || !std::ranges::all_of(columns, is_suitable)) return std::nullopt;
  Selection places(columns[0].size());
  for (size_t i = 0; i < columns.size(); ++i) {
    const Axis& axis = axes_[i];
    const ComparableColumn& column = columns[i];
    if (!column.codes() != !axis.texts) return std::nullopt;
    if (column.codes()) {
      Selection offsets = TRY(axis.texts->find({dictionary_of(column)}));
      for (uint32_t& number : offsets) number = number < axis.length ? (number + 1) * axis.stride : kOutside;
      // The code of a NULL row may be anything.
      const uint32_t beyond = offsets.size();
      offsets.push_back(0);
      add_places(places, column, [&](size_t row) { return offsets[std::min(column.codes()[row], beyond)]; });
    } else {
      add_places(places, column, [&, values = column.integers()](size_t row) {
        const uint64_t distance = axis.distance_of(values[row]);
        return distance < axis.length ? static_cast<uint32_t>(distance + 1) * axis.stride : kOutside;
      });
    }
  }
  const uint32_t outside = numbers_.size() - 1;
  for (uint32_t& place : places) place = std::min(place, outside);
  return places;
}

void KeyGrid::recall(RowSpan places, std::span<uint32_t> numbers) const {
  for (size_t row = 0; row < places.size(); ++row) {
    numbers[row] = std::atomic_ref(numbers_[places[row]]).load(std::memory_order_relaxed);
  }
}

void KeyGrid::remember(RowSpan places, RowSpan rows, RowSpan numbers) const {
  const uint32_t outside = numbers_.size() - 1;
  for (const uint32_t row : rows) {
    if (places[row] == outside) continue;
    std::atomic_ref(numbers_[places[row]]).store(numbers[row], std::memory_order_relaxed);
  }
}

}  // namespace corvane
