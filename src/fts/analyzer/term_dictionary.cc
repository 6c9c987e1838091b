#include "fts/analyzer/term_dictionary.h"

#include "base/bytes.h"
#include "data/keys/key_table.h"

namespace corvane {
namespace {

constexpr size_t kLongestInline = 15;
constexpr size_t kFewSlots = 1 << 16;
constexpr uint64_t kLongMark = uint64_t{0xFF} << 56;

uint64_t seed() {
  static const uint64_t seed = hash_seed();
  return seed;
}

}  // namespace

TermDictionary::Key TermDictionary::key_of(std::string_view term) {
  const char* const text = term.data();
  const size_t size = term.size();
  if (size > kLongestInline) {
    uint64_t state = seed();
    for (size_t at = 0; at + 16 < size; at += 16) {
      state = folded_product(load<uint64_t>(text + at) ^ state, load<uint64_t>(text + at + 8) ^ kHashMultiplier);
    }
    state = folded_product(load<uint64_t>(text + size - 16) ^ state, load<uint64_t>(text + size - 8) ^ kHashMultiplier);
    return {state, kLongMark | size};
  }
  const uint64_t length = uint64_t{size} << 56;
  if (size >= 8) {
    // The last 8 bytes, without those that the first 8 have.
    return {load<uint64_t>(text), size == 8 ? length : load<uint64_t>(text + size - 8) >> (16 - size) * 8 | length};
  }
  uint64_t low = 0;
  if (size >= 4) {
    low = load<uint32_t>(text) | uint64_t{load<uint32_t>(text + size - 4)} << (size - 4) * 8;
  } else if (size > 0) {
    low = uint64_t{static_cast<uint8_t>(text[0])} | uint64_t{static_cast<uint8_t>(text[size / 2])} << size / 2 * 8 |
          uint64_t{static_cast<uint8_t>(text[size - 1])} << (size - 1) * 8;
  }
  return {low, length};
}

size_t TermDictionary::home_slot(const Key& key) const {
  return folded_product(key.low ^ seed(), key.high ^ kHashMultiplier) & (slots_.size() - 1);
}

void TermDictionary::prefetch(std::string_view term) const {
  if (!slots_.empty()) __builtin_prefetch(&slots_[home_slot(key_of(term))]);
}

size_t TermDictionary::slot_of(std::string_view term, const Key& key) const {
  for (size_t slot = home_slot(key);; slot = (slot + 1) & (slots_.size() - 1)) {
    const Slot& known = slots_[slot];
    if (known.end == 0) return slot;
    // Field by field, because slots are not aligned.
    const bool is_same = known.key.low == key.low && known.key.high == key.high;
    if (is_same && (key.high < kLongMark || (*this)[known.end - 1] == term)) return slot;
  }
}

uint32_t TermDictionary::intern(std::string_view term) {
  if (2 * size() >= slots_.size()) grow();
  const Key key = key_of(term);
  Slot& slot = slots_[slot_of(term, key)];
  if (slot.end == 0) {
    texts_.insert(texts_.end(), term.begin(), term.end());
    offsets_.push_back(static_cast<int32_t>(texts_.size()));
    slot = {key, static_cast<uint32_t>(size())};
  }
  return slot.end - 1;
}

std::optional<uint32_t> TermDictionary::find(std::string_view term) const {
  if (slots_.empty()) return {};
  const uint32_t end = slots_[slot_of(term, key_of(term))].end;
  if (end == 0) return {};
  return end - 1;
}

void TermDictionary::clear() {
  std::ranges::fill(slots_, Slot{});
  offsets_.resize(1);
  texts_.clear();
}

void TermDictionary::grow() {
  const Vector<Slot> old =
      std::exchange(slots_, Vector<Slot>(std::max<size_t>(64, (slots_.size() < kFewSlots ? 4 : 2) * slots_.size())));
  for (const Slot& slot : old) {
    if (slot.end != 0) slots_[slot_of((*this)[slot.end - 1], {slot.key.low, slot.key.high})] = slot;
  }
}

Result<ArrayPtr> TermDictionary::to_array(std::span<const uint32_t> numbers) const {
  arrow::StringBuilder builder;
  TRY(builder.Reserve(static_cast<int64_t>(numbers.size())));
  TRY(builder.ReserveData(static_cast<int64_t>(texts_.size())));
  for (const uint32_t number : numbers) builder.UnsafeAppend((*this)[number]);
  return TRY(builder.Finish());
}

}  // namespace corvane
