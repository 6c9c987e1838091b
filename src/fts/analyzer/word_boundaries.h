// Where words begin and end in Unicode text (UAX #29, default rules of Unicode 16.0), and what else the analyzer asks
// of a character.
#pragma once

#include <cstdint>
#include <span>

namespace corvane {

enum class WordBreak : uint8_t {
  Other,
  CR,
  LF,
  Newline,
  Extend,  // also Format, which behaves alike
  ZWJ,
  Letter,  // ALetter
  HebrewLetter,
  Numeric,
  Katakana,
  ExtendNumLet,
  MidLetter,
  MidNum,
  MidNumLet,
  SingleQuote,
  DoubleQuote,
  RegionalIndicator,
  WSegSpace,
};

struct CharacterClass {
  WordBreak word_break : 5;
  bool is_alphanumeric : 1;  // Alphabetic, or of a Numeric general category
  bool is_pictographic : 1;  // Extended_Pictographic
};

CharacterClass classify(char32_t character);

// The end of the segment that begins at `begin`. Segments cover the whole text, white space and punctuation included.
size_t segment_end(std::span<const CharacterClass> text, size_t begin);

}  // namespace corvane
