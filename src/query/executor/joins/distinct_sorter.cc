#include "query/executor/joins/distinct_sorter.h"

#include <bit>

#include "base/check.h"

namespace corvane {

void DistinctSorter::sort(Selection& numbers) {
  constexpr size_t kFew = 16, kFarApart = 1024;
  if (numbers.size() < kFew) return void(std::ranges::sort(numbers));
  uint32_t least = UINT32_MAX, greatest = 0;
  for (const uint32_t number : numbers) {
    least = std::min(least, number);
    greatest = std::max(greatest, number);
  }
  if ((greatest - least) / numbers.size() > kFarApart) return void(std::ranges::sort(numbers));
  const uint32_t first_word = least / 64;
  const size_t words = greatest / 64 - first_word + 1, regions = (words - 1) / 64 + 1;
  if (words_.size() < words) words_.resize(words);
  if (regions_.size() < regions) regions_.resize(regions);
  for (const uint32_t number : numbers) {
    const uint32_t word = number / 64 - first_word;
    words_[word] |= uint64_t{1} << number % 64;
    regions_[word / 64] |= uint64_t{1} << word % 64;
  }
  uint32_t* sorted = numbers.data();
  for (size_t region = 0; region < regions; ++region) {
    for (uint64_t used = std::exchange(regions_[region], 0); used != 0; used &= used - 1) {
      const size_t word = region * 64 + std::countr_zero(used);
      for (uint64_t bits = std::exchange(words_[word], 0); bits != 0; bits &= bits - 1) {
        *sorted++ = (first_word + word) * 64 + std::countr_zero(bits);
      }
    }
  }
  DCHECK(sorted == numbers.data() + numbers.size());
}

}  // namespace corvane
