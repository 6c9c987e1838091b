// Finds bytes in a block of text, as a word with a bit for each.
#pragma once

#ifdef __AVX2__
#include <immintrin.h>
#endif

#include "base/bytes.h"

namespace corvane {

// A block has as many bytes as a word has bits.
inline constexpr size_t kBlock = 64;

// Bit i is set where byte i is `wanted`.
inline uint64_t matches(const char* block, char wanted) {
  uint64_t mask = 0;
#ifdef __AVX2__
  for (size_t at = 0; at < kBlock; at += 32) {
    const __m256i equal = _mm256_cmpeq_epi8(load<__m256i>(block + at), _mm256_set1_epi8(wanted));
    mask |= uint64_t{static_cast<uint32_t>(_mm256_movemask_epi8(equal))} << at;
  }
#else
  constexpr uint64_t kEachByte = 0x0101010101010101, kLowBits = 0x7F * kEachByte;
  for (size_t at = 0; at < kBlock; at += 8) {
    const uint64_t others = load<uint64_t>(block + at) ^ static_cast<uint8_t>(wanted) * kEachByte;
    const uint64_t equal = ~(((others & kLowBits) + kLowBits) | others | kLowBits);
    mask |= ((equal >> 7) * 0x0102040810204080 >> 56) << at;
  }
#endif
  return mask;
}

// The bits of `mask` that are set in `bits`, moved together: the i-th tells of the i-th one in `mask`.
inline uint64_t gathered(uint64_t bits, uint64_t mask) {
#ifdef __BMI2__
  return _pext_u64(bits, mask);
#else
  uint64_t found = 0;
  for (uint64_t next = 1; mask; next <<= 1, mask &= mask - 1) {
    if (bits & mask & -mask) found |= next;
  }
  return found;
#endif
}

}  // namespace corvane
