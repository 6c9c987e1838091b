#include "fts/analyzer/term_dictionary.h"

#include "base/bytes.h"
#include "data/keys/key_table.h"

namespace corvane {
namespace {

uint32_t hash_of(std::string_view term) {
  static const uint64_t seed = hash_seed();
  const char* text = term.data();
  size_t size = term.size();
  uint64_t state = seed ^ size;
  for (; size > 16; text += 16, size -= 16) {
    state = folded_product(load<uint64_t>(text) ^ seed, load<uint64_t>(text + 8) ^ state);
  }
  uint64_t low = 0, high = 0;  // the last 16 bytes at most, some of them perhaps twice
  if (size >= 8) {
    low = load<uint64_t>(text);
    high = load<uint64_t>(text + size - 8);
  } else if (size >= 4) {
    low = load<uint32_t>(text);
    high = load<uint32_t>(text + size - 4);
  } else if (size > 0) {
    low = static_cast<uint8_t>(text[0]) << 16 | static_cast<uint8_t>(text[size / 2]) << 8 |
          static_cast<uint8_t>(text[size - 1]);
  }
  return static_cast<uint32_t>(folded_product(low ^ kHashMultiplier, high ^ state));
}

}  // namespace

size_t TermDictionary::slot_of(std::string_view term, uint32_t hash) const {
  const size_t mask = slots_.size() - 1;
  for (size_t slot = hash & mask;; slot = (slot + 1) & mask) {
    const auto [known, end] = slots_[slot];
    if (end == 0 || (known == hash && (*this)[end - 1] == term)) return slot;
  }
}

uint32_t TermDictionary::intern(std::string_view term) {
  if (2 * size() >= slots_.size()) grow();
  const uint32_t hash = hash_of(term);
  Slot& slot = slots_[slot_of(term, hash)];
  if (slot.end == 0) {
    texts_.insert(texts_.end(), term.begin(), term.end());
    offsets_.push_back(static_cast<int32_t>(texts_.size()));
    slot = {hash, static_cast<uint32_t>(size())};
  }
  return slot.end - 1;
}

std::optional<uint32_t> TermDictionary::find(std::string_view term) const {
  if (slots_.empty()) return {};
  const uint32_t end = slots_[slot_of(term, hash_of(term))].end;
  if (end == 0) return {};
  return end - 1;
}

void TermDictionary::clear() {
  std::ranges::fill(slots_, Slot{});
  offsets_.resize(1);
  texts_.clear();
}

void TermDictionary::grow() {
  Vector<Slot> slots(std::max<size_t>(64, 4 * slots_.size()));
  const size_t mask = slots.size() - 1;
  for (const Slot& old : slots_) {
    if (old.end == 0) continue;
    size_t slot = old.hash & mask;
    while (slots[slot].end != 0) slot = (slot + 1) & mask;
    slots[slot] = old;
  }
  slots_ = std::move(slots);
}

Result<ArrayPtr> TermDictionary::to_array(std::span<const uint32_t> numbers) const {
  arrow::StringBuilder builder;
  TRY(builder.Reserve(static_cast<int64_t>(numbers.size())));
  TRY(builder.ReserveData(static_cast<int64_t>(texts_.size())));
  for (const uint32_t number : numbers) builder.UnsafeAppend((*this)[number]);
  return TRY(builder.Finish());
}

}  // namespace corvane
