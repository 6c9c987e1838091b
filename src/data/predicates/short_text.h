// Comparing texts with a constant, row after row. Most are short, and calling `memcmp` costs more than comparing them.
#pragma once

#include <bit>

#include "base/bytes.h"

namespace corvane {

// The first eight bytes, padded with zeros, as a number. Where two of these differ, their texts order as they do.
inline uint64_t leading_word(std::string_view text) {
  const size_t size = text.size();
  const auto bytes_at = [&]<class T>(T, size_t offset) {
    return uint64_t{load<T>(text.data() + offset)} << 8 * offset;
  };
  uint64_t word = 0;
  if (size >= 8) {
    word = load<uint64_t>(text.data());
  } else if (size >= 4) {
    word = bytes_at(uint32_t(), 0) | bytes_at(uint32_t(), size - 4);
  } else if (size > 0) {
    word = bytes_at(uint8_t(), 0) | bytes_at(uint8_t(), size / 2) | bytes_at(uint8_t(), size - 1);
  }
  return std::byteswap(word);
}

// Whether `text` stands at `place`, where there are as many bytes. It branches only on the length of `text`.
inline bool stands_at(std::string_view text, const char* place) {
  const size_t size = text.size();
  if (size <= 8) return leading_word(text) == leading_word({place, size});
  const auto same_word = [&](size_t offset) { return load<uint64_t>(&text[offset]) == load<uint64_t>(place + offset); };
  return (same_word(0) & same_word(size - 8)) && (size <= 16 || std::memcmp(text.data(), place, size) == 0);
}

}  // namespace corvane
