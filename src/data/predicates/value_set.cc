#include "data/predicates/value_set.h"

#include "data/predicates/short_text.h"

namespace corvane {
namespace {

template <class Stored>
Bitmap test_values(const arrow::Array& column, auto test) {
  const Stored* values = values_of<Stored>(column).data();
  return Bitmap::from(column.length(), [=](size_t row) { return test(values[row]); });
}

Bitmap test_booleans(const arrow::Array& column, bool false_passes, bool true_passes) {
  if (false_passes == true_passes) return Bitmap(column.length(), true_passes);
  Bitmap bits = Bitmap::copy_of(column.data()->buffers[1]->data(), column.offset(), column.length());
  if (false_passes) bits.invert();
  return bits;
}

template <class T>
Bitmap test_numbers(const arrow::Array& column, auto test) {
  if constexpr (std::is_integral_v<T>) {
    if (column.type_id() == arrow::Type::BOOL) return test_booleans(column, test(0), test(1));
    if (column.type_id() == arrow::Type::DATE32) return test_values<int32_t>(column, test);
  }
  return test_values<T>(column, test);
}

// Comparing with each of a few values vectorises; a hash table does not.
template <size_t kCount, class T>
Bitmap test_few(const arrow::Array& column, const std::vector<T>& values) {
  std::array<T, kCount> few;
  few.fill(values[0]);
  std::ranges::copy(values, few.begin());
  return test_numbers<T>(column, [few](T value) {
    bool found = false;
    for (const T member : few) found |= value == member;
    return found;
  });
}

Bitmap test_texts(const arrow::Array& column, auto test) {
  const auto& texts = static_cast<const arrow::BinaryArray&>(column);
  const int32_t* offsets = texts.raw_value_offsets();
  const char* data = reinterpret_cast<const char*>(texts.raw_data());
  return Bitmap::from(column.length(),
                      [=](size_t row) { return test(std::string_view(data + offsets[row], data + offsets[row + 1])); });
}

// Of a Bloom filter with words of 32 bits: 32 bits of a key, its word, and the three bits of it there. Vector registers
// multiply 32 bits at once, but not 64.
uint32_t folded(int64_t key) {
  return static_cast<uint32_t>(key) ^ static_cast<uint32_t>(static_cast<uint64_t>(key) >> 32) * 0x85ebca6b;
}
uint32_t word_of(uint32_t folded_key, int shift) { return folded_key * 0x9e3779b9 >> shift; }
uint32_t bits_of(uint32_t folded_key) {
  const uint32_t hash = folded_key * 0xc2b2ae35;
  return 1u << (hash >> 27) | 1u << (hash >> 22 & 31) | 1u << (hash >> 17 & 31);
}

// Tests each value by one of `words`: `code_of(value)` has 32 bits, `word_of(code)` is its number, and
// `holds(code, word)` the answer. All but the loads of the words is done in vector registers.
template <class Stored>
Bitmap test_by_word(const arrow::Array& column, const uint32_t* words, auto code_of, auto word_of, auto holds) {
  const Stored* values = values_of<Stored>(column).data();
  return Bitmap::from_blocks(column.length(), [=](size_t first, size_t count, uint8_t* __restrict answers) {
    uint32_t codes[Bitmap::kAnswersAtOnce], numbers[Bitmap::kAnswersAtOnce], found[Bitmap::kAnswersAtOnce];
    for (size_t i = 0; i < count; ++i) {
      codes[i] = code_of(static_cast<int64_t>(values[first + i]));
      numbers[i] = word_of(codes[i]);
    }
    for (size_t i = 0; i < count; ++i) found[i] = words[numbers[i]];
    for (size_t i = 0; i < count; ++i) answers[i] = holds(codes[i], found[i]);
  });
}

// Calls `visit` with each value that is not NULL of an integer, date or timestamp column.
void for_each_integer(const arrow::Array& column, auto visit) {
  const bool has_nulls = column.null_count() > 0;
  const auto visit_all = [&](const auto* values) {
    for (int64_t row = 0; row < column.length(); ++row) {
      if (!has_nulls || column.IsValid(row)) visit(static_cast<int64_t>(values[row]));
    }
  };
  if (column.type_id() == arrow::Type::DATE32) {
    visit_all(values_of<int32_t>(column).data());
  } else {
    visit_all(values_of<int64_t>(column).data());
  }
}

template <class T>
void sort_distinct(std::vector<T>& values) {
  std::ranges::sort(values);
  values.erase(std::unique(values.begin(), values.end()), values.end());
}

}  // namespace

template <class T>
Bitmap NumberRange<T>::members(const arrow::Array& column) const {
  if constexpr (std::is_integral_v<T>) {
    if (column.type_id() == arrow::Type::DATE32) {  // twice as many fit a register as of 64 bits
      if (low > INT32_MAX || high < INT32_MIN) return Bitmap(column.length(), false);
      const int32_t first = std::max<T>(low, INT32_MIN), last = std::min<T>(high, INT32_MAX);
      return test_values<int32_t>(column, [=](int32_t day) -> bool { return (day >= first) & (day <= last); });
    }
  }
  return test_numbers<T>(column,
                         [low = low, high = high](T value) -> bool { return (value >= low) & (value <= high); });
}

template <class T>
NumberList<T>::NumberList(std::vector<T> values) : values_(std::move(values)) {
  if (std::ranges::adjacent_find(values_, std::greater_equal()) != values_.end()) sort_distinct(values_);
  if (values_.size() <= kFew) return;
  make_bits();
  if (bits_.empty()) make_slots();
}

template <class T>
void NumberList<T>::make_bits() {
  if constexpr (std::is_integral_v<T>) {
    const uint64_t least = values_.front(), last_bit = values_.back() - least;
    if (last_bit / 64 >= values_.size()) return;
    bits_.resize(last_bit / 64 + 1);
    for (const uint64_t value : values_) bits_[(value - least) / 64] |= uint64_t{1} << (value - least) % 64;
  }
}

template <class T>
void NumberList<T>::make_slots() {
  slots_.assign(std::bit_ceil(4 * values_.size()), values_[0]);
  hash_shift_ = 64 - std::countr_zero(slots_.size());
  for (const T value : values_) {
    size_t slot = home_slot(value);
    while (slots_[slot] != values_[0]) slot = (slot + 1) & (slots_.size() - 1);
    slots_[slot] = value;
  }
}

template <class T>
size_t NumberList<T>::home_slot(T value) const {
  const auto bits = std::bit_cast<uint64_t>(value + T{0});  // -0.0 becomes 0.0
  return (bits ^ bits >> 32) * 0x9e3779b97f4a7c15 >> hash_shift_;
}

template <class T>
bool NumberList<T>::contains(T value) const {
  for (size_t slot = home_slot(value);; slot = (slot + 1) & (slots_.size() - 1)) {
    if (slots_[slot] == value) return true;
    if (slots_[slot] == values_[0]) return false;
  }
}

template <class T>
Bitmap NumberList<T>::members(const arrow::Array& column) const {
  if (values_.size() <= kFew / 2) return test_few<kFew / 2>(column, values_);
  if (values_.size() <= kFew) return test_few<kFew>(column, values_);
  if constexpr (std::is_integral_v<T>) {
    if (!bits_.empty()) {
      return test_numbers<T>(column, [bits = bits_.data(), count = 64 * bits_.size(), least = values_[0]](T value) {
        const uint64_t bit = static_cast<uint64_t>(value) - static_cast<uint64_t>(least);
        return bit < count && (bits[bit / 64] >> bit % 64 & 1);
      });
    }
  }
  return test_numbers<T>(column, [this](T value) { return value == values_[0] || contains(value); });
}

template <class T>
bool NumberList<T>::meets(T least, T greatest) const {
  const auto next = std::ranges::lower_bound(values_, least);
  return next != values_.end() && *next <= greatest;
}

template struct NumberRange<int64_t>;
template struct NumberRange<double>;
template class NumberList<int64_t>;
template class NumberList<double>;

IntegerKeys::IntegerKeys(std::span<const ArrayPtr> pieces) {
  size_t count = 0;
  for (const ArrayPtr& piece : pieces) {
    for_each_integer(*piece, [&](int64_t value) {
      least_ = std::min(least_, value);
      greatest_ = std::max(greatest_, value);
      ++count;
    });
  }
  if (count == 0) return;
  // Neighbours share a cache line, so a column in order is tested much faster than with a Bloom filter. That is worth
  // more bits for each key, up to 32 MiB.
  constexpr uint64_t kFewBits = 1 << 25, kManyBits = 1 << 28, kMostBits = UINT32_MAX - 64;
  const uint64_t span = static_cast<uint64_t>(greatest_) - static_cast<uint64_t>(least_);
  if (span < std::min(std::max(kFewBits, count * (span < kManyBits ? 256 : 64)), kMostBits)) {
    bits_.resize(span / 32 + 2);
    for (const ArrayPtr& piece : pieces) {
      for_each_integer(*piece, [&](int64_t value) {
        const uint64_t bit = static_cast<uint64_t>(value) - static_cast<uint64_t>(least_);
        bits_[bit / 32] |= 1u << (bit % 32);
      });
    }
    return;
  }
  bits_.resize(std::clamp<size_t>(std::bit_ceil(count), 2, 1u << 31));
  hash_shift_ = 32 - std::countr_zero(bits_.size());
  for (const ArrayPtr& piece : pieces) {
    for_each_integer(*piece, [&](int64_t value) {
      const uint32_t key = folded(value);
      bits_[word_of(key, hash_shift_)] |= bits_of(key);
    });
  }
}

template <class Stored>
Bitmap IntegerKeys::members_of(const arrow::Array& column) const {
  if (is_dense()) {
    const uint64_t least = least_, outside = (bits_.size() - 1) * 32;
    return test_by_word<Stored>(
        column, bits_.data(), [=](uint64_t value) { return std::min(value - least, outside); },
        [](uint32_t bit) { return bit / 32; }, [](uint32_t bit, uint32_t word) { return word >> bit % 32 & 1; });
  }
  return test_by_word<Stored>(
      column, bits_.data(), folded, [shift = hash_shift_](uint32_t key) { return word_of(key, shift); },
      [](uint32_t key, uint32_t word) { return (word & bits_of(key)) == bits_of(key); });
}

Bitmap IntegerKeys::members(const arrow::Array& column) const {
  if (bits_.empty()) return Bitmap(column.length(), false);
  return column.type_id() == arrow::Type::DATE32 ? members_of<int32_t>(column) : members_of<int64_t>(column);
}

bool IntegerKeys::meets(int64_t least, int64_t greatest) const {
  if (least_ > greatest || greatest_ < least || bits_.empty()) return false;
  if (!is_dense()) return true;
  const uint64_t first = static_cast<uint64_t>(std::max(least, least_)) - static_cast<uint64_t>(least_);
  const uint64_t last = static_cast<uint64_t>(std::min(greatest, greatest_)) - static_cast<uint64_t>(least_);
  // Whole words: a neighbour outside the range may be taken for one inside.
  return std::any_of(bits_.begin() + first / 32, bits_.begin() + last / 32 + 1,
                     [](uint32_t word) { return word != 0; });
}

Bitmap TextRange::members(const arrow::Array& column) const {
  const uint64_t low_word = leading_word(low), high_word = high ? leading_word(*high) : UINT64_MAX;
  return test_texts(column, [=, this](std::string_view text) -> bool {
    const uint64_t word = leading_word(text);
    if (word == low_word || word == high_word) [[unlikely]]
      return text >= low && (!high || text < *high);
    return (word > low_word) & (word < high_word);
  });
}

bool TextRange::meets(std::string_view least, std::string_view greatest) const {
  return greatest >= low && (!high || least < *high);
}

TextList::TextList(std::vector<std::string> values) : values_(std::move(values)) {
  sort_distinct(values_);
  if (values_.size() <= 2) return;
  lookup_.insert(values_.begin(), values_.end());
  filter_.resize(std::bit_ceil(std::max<size_t>(values_.size(), 64)));
  filter_shift_ = 64 - std::countr_zero(64 * filter_.size());
  for (const std::string_view value : values_) {
    const uint64_t bit = hash_of(value) >> filter_shift_;
    filter_[bit / 64] |= uint64_t{1} << bit % 64;
    lengths_ |= uint64_t{1} << value.size() % 64;
  }
}

uint64_t TextList::hash_of(std::string_view text) {
  const uint64_t end = text.size() > 8 ? load<uint64_t>(text.data() + text.size() - 8) : text.size();
  return (leading_word(text) ^ std::rotl(end, 31)) * 0x9e3779b97f4a7c15;
}

Bitmap TextList::members(const arrow::Array& column) const {
  if (!lookup_.empty()) {
    return test_texts(column, [this, filter = filter_.data(), shift = filter_shift_](std::string_view text) {
      if ((lengths_ >> text.size() % 64 & 1) == 0) return false;
      const uint64_t bit = hash_of(text) >> shift;
      return (filter[bit / 64] >> bit % 64 & 1) != 0 && lookup_.contains(text);
    });
  }
  Bitmap found(column.length(), false);
  for (const std::string_view value : values_) {
    if (value.empty()) {
      const int32_t* offsets = static_cast<const arrow::BinaryArray&>(column).raw_value_offsets();
      found.add(Bitmap::from(column.length(), [=](size_t row) { return offsets[row] == offsets[row + 1]; }));
      continue;
    }
    found.add(test_texts(column, [value](std::string_view text) {
      return text.size() == value.size() && stands_at(value, text.data());
    }));
  }
  return found;
}

bool TextList::meets(std::string_view least, std::string_view greatest) const {
  const auto next = std::lower_bound(values_.begin(), values_.end(), least);
  return next != values_.end() && *next <= greatest;
}

Bitmap TextPattern::members(const arrow::Array& column) const {
  const auto& texts = static_cast<const arrow::BinaryArray&>(column);
  return pattern.match_all({texts.raw_value_offsets(), static_cast<size_t>(texts.length()) + 1},
                           reinterpret_cast<const char*>(texts.raw_data()));
}

bool TextPattern::meets(std::string_view least, std::string_view greatest) const {
  const std::string_view prefix = pattern.prefix();
  return greatest >= prefix && least.substr(0, prefix.size()) <= prefix;
}

}  // namespace corvane
