#include "data/keys/key_packing.h"

#include <bit>

#include "base/parallel.h"

namespace corvane {

Result<std::optional<KeyPacking>> KeyPacking::of(std::span<const std::vector<ComparableColumn>> batches) {
  const auto is_integer = [](const ComparableColumn& column) {
    return column.kind() == ComparableColumn::Kind::Integer;
  };
  if (batches.empty() || !std::ranges::all_of(batches[0], is_integer)) return std::nullopt;
  std::vector<std::vector<Field>> fields(batches.size());
  TRY(parallel_for(batches.size(), [&](size_t i) {
    for (const ComparableColumn& column : batches[i]) {
      int64_t lowest = INT64_MAX, highest = INT64_MIN;
      for_each_valid_run(*column.array(), [&, values = column.integers()](int64_t first, int64_t count) {
        for (int64_t row = first; row < first + count; ++row) {
          lowest = std::min(lowest, values[row]);
          highest = std::max(highest, values[row]);
        }
      });
      fields[i].push_back({lowest, highest});
    }
    return Status();
  }));

  KeyPacking packing;
  int bits = 0;
  for (size_t column = 0; column < batches[0].size(); ++column) {
    Field field{.first_bit = bits};
    for (const std::vector<Field>& of_batch : fields) {
      field.lowest = std::min(field.lowest, of_batch[column].lowest);
      field.highest = std::max(field.highest, of_batch[column].highest);
    }
    if (field.lowest <= field.highest) {
      bits += std::bit_width(static_cast<uint64_t>(field.highest) - static_cast<uint64_t>(field.lowest));
    }
    if (bits > 63) return std::nullopt;
    packing.fields_.push_back(field);
  }
  return packing;
}

void KeyPacking::pack(std::span<const ComparableColumn> columns, uint64_t* words) const {
  constexpr uint64_t kOutside = uint64_t{1} << 63;
  const size_t rows = columns[0].size();
  std::fill_n(words, rows, 0);
  for (size_t column = 0; column < columns.size(); ++column) {
    const auto [lowest, highest, first_bit] = fields_[column];
    const int64_t* values = columns[column].integers();
    for (size_t row = 0; row < rows; ++row) {
      const uint64_t distance = static_cast<uint64_t>(values[row]) - static_cast<uint64_t>(lowest);
      words[row] |= (values[row] < lowest) | (values[row] > highest) ? kOutside : distance << first_bit;
    }
  }
}

}  // namespace corvane
