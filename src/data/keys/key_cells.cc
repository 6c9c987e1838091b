#include "data/keys/key_cells.h"

#include <array>

#include "base/bytes.h"
#include "data/keys/key_table.h"

namespace corvane {
namespace {

constexpr size_t kLongestInline = 15;
constexpr KeyCell kNullCell = {0, uint64_t{0xFE} << 56};

constexpr auto kInlineMasks = [] {
  std::array<KeyCell, kLongestInline + 1> masks{};
  for (size_t length = 0; length <= kLongestInline; ++length) {
    for (size_t i = 0; i < length; ++i) (i < 8 ? masks[length].low : masks[length].high) |= uint64_t{0xFF} << i % 8 * 8;
  }
  return masks;
}();

void fill_column(const ComparableColumn& column, RowSpan rows, KeyCell* __restrict cells, size_t width, auto cell_of) {
  for (size_t i = 0; i < rows.size(); ++i) cells[i * width] = column.is_null(rows[i]) ? kNullCell : cell_of(rows[i]);
}

uint64_t hash_long_text(std::string_view text, uint64_t seed, uint64_t state) {
  const auto mix = [&](const char* block) {
    state = folded_product(load<uint64_t>(block) ^ seed, load<uint64_t>(block + 8) ^ state);
  };
  state = folded_product(state ^ text.size(), kHashMultiplier);
  const char* last = text.data() + text.size() - 16;
  for (const char* block = text.data(); block < last; block += 16) mix(block);
  mix(last);
  return state;
}

}  // namespace

KeyCell KeyCell::of_text(std::string_view text, const char* readable_end) {
  if (text.size() > kLongestInline) return {reinterpret_cast<uint64_t>(text.data()), kLongMark | text.size()};
  KeyCell cell = {};
  if (readable_end - text.data() >= static_cast<ptrdiff_t>(sizeof cell)) [[likely]] {
    cell = load<KeyCell>(text.data());
  } else {
    char padded[sizeof cell] = {};
    text.copy(padded, text.size());
    cell = load<KeyCell>(padded);
  }
  const KeyCell& mask = kInlineMasks[text.size()];
  return {cell.low & mask.low, (cell.high & mask.high) | uint64_t{text.size()} << 56};
}

// For most of them a call of memcmp would take longer than all the rest.
bool KeyCell::has_text_of(const KeyCell& other) const {
  const std::string_view one = text(), two = other.text();
  if (one.size() > 128) return one == two;
  const size_t last = one.size() - sizeof(uint64_t);
  const auto difference_at = [&](size_t at) {
    return load<uint64_t>(one.data() + at) ^ load<uint64_t>(two.data() + at);
  };
  uint64_t difference = difference_at(last);
  for (size_t at = 0; at < last; at += sizeof(uint64_t)) difference |= difference_at(at);
  return difference == 0;
}

void make_cells(std::span<const ComparableColumn> columns, RowSpan rows, KeyCell* cells) {
  for (const ComparableColumn& column : columns) {
    const auto fill = [&](auto cell_of) { fill_column(column, rows, cells, columns.size(), cell_of); };
    switch (column.kind()) {
      case ComparableColumn::Kind::Integer:
        fill([&](uint32_t row) { return KeyCell{static_cast<uint64_t>(column.integers()[row]), 0}; });
        break;
      case ComparableColumn::Kind::Float:
        fill([&](uint32_t row) { return KeyCell{canonical_bits(column.floats()[row]), 0}; });
        break;
      case ComparableColumn::Kind::Bytes:
        fill([&](uint32_t row) { return KeyCell::of_text(column.bytes(row), column.bytes_end()); });
        break;
    }
    ++cells;
  }
}

void hash_cells(std::span<const KeyCell> cells, size_t width, uint64_t seed, uint64_t* __restrict hashes) {
  const size_t rows = cells.size() / width;
  if (seed == 0) return void(std::fill_n(hashes, rows, 0));
  std::fill_n(hashes, rows, folded_product(seed, kHashMultiplier));
  for (size_t column = 0; column < width; ++column) {
    for (size_t row = 0; row < rows; ++row) {
      const KeyCell& cell = cells[row * width + column];
      hashes[row] = cell.is_long() ? hash_long_text(cell.text(), seed, hashes[row])
                                   : folded_product(cell.low ^ seed, cell.high ^ hashes[row]);
    }
  }
}

bool confirm_numbers(std::span<const KeyCell> cells, size_t width, const KeyCell* known, uint32_t* numbers) {
  constexpr size_t kPrefetched = 24;  // a processor drops those that it can't begin at once
  const size_t rows = cells.size() / width;
  bool all_right = true;
  for (size_t row = 0; row < rows; ++row) {
    const uint32_t ahead = numbers[std::min(row + kPrefetched, rows - 1)];
    __builtin_prefetch(known + (ahead == kNoKey ? 0 : ahead) * width);
    if (numbers[row] == kNoKey) continue;
    const KeyCell* const cell = cells.data() + row * width;
    if (std::equal(cell, cell + width, known + numbers[row] * width)) continue;
    numbers[row] = kNoKey;
    all_right = false;
  }
  return all_right;
}

size_t long_text_bytes(std::span<const KeyCell> cells) {
  size_t bytes = 0;
  for (const KeyCell& cell : cells) bytes += cell.is_long() ? cell.text().size() : 0;
  return bytes;
}

void move_long_texts(std::span<KeyCell> cells, char* room) {
  for (KeyCell& cell : cells) {
    if (!cell.is_long()) continue;
    const std::string_view text = cell.text();
    cell.low = reinterpret_cast<uint64_t>(room);
    room += text.copy(room, text.size());
  }
}

}  // namespace corvane
