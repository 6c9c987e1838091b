#include "data/keys/key_codes.h"

#include <atomic>

#include "data/bitmap.h"
#include "data/keys/key_runs.h"
#include "data/keys/row_keys.h"

namespace corvane {
namespace {

constexpr size_t kFewestRowsForCodes = crossover(256);

// The values of a column are `lowest` to `lowest + count - 1`.
struct Digit {
  uint64_t lowest;
  uint64_t count;
};

std::optional<Digit> digit_of(const ComparableColumn& column, uint64_t most) {
  if (column.codes()) return Digit{0, column.dictionary_size()};
  if (column.kind() != ComparableColumn::Kind::Integer) return {};
  int64_t lowest = INT64_MAX, highest = INT64_MIN;
  const int64_t* values = column.integers();
  for (size_t row = 0, rows = column.size(); row < rows; ++row) {
    lowest = std::min(lowest, values[row]);
    highest = std::max(highest, values[row]);
  }
  const uint64_t spread = static_cast<uint64_t>(highest) - static_cast<uint64_t>(lowest);
  if (spread >= most) return {};
  return Digit{static_cast<uint64_t>(lowest), spread + 1};
}

void add_digit(Selection& codes, const ComparableColumn& column, Digit digit, const auto* values) {
  const auto lowest = static_cast<uint32_t>(digit.lowest), null = static_cast<uint32_t>(digit.count);
  const uint32_t base = null + column.has_nulls();
  for (size_t row = 0; row < codes.size(); ++row) {
    codes[row] = codes[row] * base + (static_cast<uint32_t>(values[row]) - lowest);
  }
  if (!column.has_nulls()) return;
  // A test of each row would be mispredicted wherever NULLs are common.
  for (const uint32_t row : null_rows(*column.array()))
    codes[row] += null - (static_cast<uint32_t>(values[row]) - lowest);
}

}  // namespace

std::optional<KeyCodes> KeyCodes::of(std::span<const ComparableColumn> columns) {
  if (std::optional<KeyCodes> result = of_values(columns)) return result;
  return of_runs(columns);
}

std::optional<KeyCodes> KeyCodes::of_runs(std::span<const ComparableColumn> columns) {
  std::optional<KeyRuns> runs = find_runs(columns);
  if (!runs) return {};
  KeyCodes result;
  result.possible_ = runs->first_rows.size();
  result.combined_ = runs->run_of_row(columns[0].size());
  result.first_rows_ = std::move(runs->first_rows);
  return result;
}

std::optional<KeyCodes> KeyCodes::of_values(std::span<const ComparableColumn> columns) {
  const size_t rows = columns[0].size(), most = rows / 2;
  if (rows < kFewestRowsForCodes) return {};
  KeyCodes result;
  std::vector<Digit> digits;
  for (const ComparableColumn& column : columns) {
    const std::optional<Digit> digit = digit_of(column, most);
    if (!digit) return {};
    result.possible_ *= digit->count + column.has_nulls();
    if (result.possible_ > most) return {};
    digits.push_back(*digit);
  }

  if (columns.size() == 1 && columns[0].codes() && !columns[0].has_nulls()) {
    result.dictionary_codes_ = columns[0].codes();
  } else {
    result.combined_.resize(rows);
    for (size_t i = 0; i < columns.size(); ++i) {
      columns[i].codes() ? add_digit(result.combined_, columns[i], digits[i], columns[i].codes())
                         : add_digit(result.combined_, columns[i], digits[i], columns[i].integers());
    }
  }

  result.find_first_rows(rows);
  return result;
}

void KeyCodes::find_first_rows(size_t rows) {
  const uint32_t* codes = this->codes();
  Vector<uint8_t> seen(possible_);
  uint32_t seen_bits = 0;  // of the codes below 32
  for (size_t begin = 0, end; begin < rows && first_rows_.size() < possible_; begin = end) {
    end = std::min(begin + 256, rows);
    if (possible_ <= 32) {
      // Nearly always a few codes have all shown in the first rows, and a vectorised loop finds nothing new.
      uint32_t bits = 0;
      for (size_t row = begin; row < end; ++row) bits |= uint32_t{1} << codes[row];
      if ((bits & ~seen_bits) == 0) continue;
      seen_bits |= bits;
    }
    for (size_t row = begin; row < end; ++row) {
      if (seen[codes[row]]) continue;
      seen[codes[row]] = true;
      first_rows_.push_back(row);
    }
  }
}

void KeyCodes::spread(std::span<uint32_t> numbers) const {
  const uint32_t* codes = this->codes();
  RawVector<uint32_t> number_of_code(possible_);
  for (const uint32_t row : first_rows_) number_of_code[codes[row]] = numbers[row];
  for (size_t row = 0; row < numbers.size(); ++row) numbers[row] = number_of_code[codes[row]];
}

void EntryNumbers::consider(std::span<const ComparableColumn> one, std::span<const ComparableColumn> other,
                            size_t rows) {
  if (one.size() != 1 || !one[0].codes() || is_for(one)) return;
  const std::shared_ptr<arrow::ArrayData>& dictionary = one[0].array()->data()->dictionary;
  const size_t entries = dictionary->length;
  if (dictionary != other[0].array()->data()->dictionary || entries <= one[0].size() / 2 || entries > 16 * rows) return;
  dictionary_ = dictionary;
  numbers_.assign(entries, kNoKey);
}

bool EntryNumbers::is_for(std::span<const ComparableColumn> columns) const {
  return dictionary_ && columns[0].array()->data()->dictionary == dictionary_;
}

Selection EntryNumbers::recall(const ComparableColumn& column, std::span<uint32_t> numbers) const {
  Selection open(numbers.size());
  size_t count = 0;
  for (size_t row = 0; row < numbers.size(); ++row) {
    numbers[row] =
        column.is_null(row) ? kNoKey : std::atomic_ref(numbers_[column.codes()[row]]).load(std::memory_order_relaxed);
    open[count] = row;
    count += numbers[row] == kNoKey;
  }
  open.resize(count);
  return open;
}

void EntryNumbers::remember(const ComparableColumn& column, RowSpan rows, RowSpan numbers) const {
  for (const uint32_t row : rows) {
    if (column.is_null(row) || numbers[row] == kNoKey) continue;
    std::atomic_ref(numbers_[column.codes()[row]]).store(numbers[row], std::memory_order_relaxed);
  }
}

}  // namespace corvane
