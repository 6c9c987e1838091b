#include "fts/analyzer/word_boundaries.h"

#include <unicode/uchar.h>

#include <array>
#include <memory>

#include "base/unicode.h"
#include "fts/analyzer/unicode_16.h"

namespace corvane {
namespace {

WordBreak word_break_of(char32_t character) {
  switch (u_getIntPropertyValue(static_cast<UChar32>(character), UCHAR_WORD_BREAK)) {
    case U_WB_CR:
      return WordBreak::CR;
    case U_WB_LF:
      return WordBreak::LF;
    case U_WB_NEWLINE:
      return WordBreak::Newline;
    case U_WB_EXTEND:
      return WordBreak::Extend;
    case U_WB_FORMAT:
      return WordBreak::Extend;
    case U_WB_ZWJ:
      return WordBreak::ZWJ;
    case U_WB_ALETTER:
      return WordBreak::Letter;
    case U_WB_HEBREW_LETTER:
      return WordBreak::HebrewLetter;
    case U_WB_NUMERIC:
      return WordBreak::Numeric;
    case U_WB_KATAKANA:
      return WordBreak::Katakana;
    case U_WB_EXTENDNUMLET:
      return WordBreak::ExtendNumLet;
    case U_WB_MIDLETTER:
      return WordBreak::MidLetter;
    case U_WB_MIDNUM:
      return WordBreak::MidNum;
    case U_WB_MIDNUMLET:
      return WordBreak::MidNumLet;
    case U_WB_SINGLE_QUOTE:
      return WordBreak::SingleQuote;
    case U_WB_DOUBLE_QUOTE:
      return WordBreak::DoubleQuote;
    case U_WB_REGIONAL_INDICATOR:
      return WordBreak::RegionalIndicator;
    case U_WB_WSEGSPACE:
      return WordBreak::WSegSpace;
    default:
      return WordBreak::Other;
  }
}

CharacterClass class_of(char32_t character) {
  if (const std::optional<CharacterClass> newer = newer_class(character)) return *newer;
  CharacterClass result;
  result.word_break = word_break_of(character);
  result.is_alphanumeric = is_alphanumeric(character);
  result.is_pictographic = u_hasBinaryProperty(static_cast<UChar32>(character), UCHAR_EXTENDED_PICTOGRAPHIC);
  return result;
}

constexpr bool is_letter(WordBreak value) { return value == WordBreak::Letter || value == WordBreak::HebrewLetter; }
constexpr bool is_line_end(WordBreak value) {
  return value == WordBreak::CR || value == WordBreak::LF || value == WordBreak::Newline;
}
// Belongs to the character before it (WB4).
constexpr bool is_attached(WordBreak value) { return value == WordBreak::Extend || value == WordBreak::ZWJ; }
constexpr bool joins_both(WordBreak value) { return value == WordBreak::MidNumLet || value == WordBreak::SingleQuote; }
constexpr bool joins_letters(WordBreak value) { return value == WordBreak::MidLetter || joins_both(value); }
constexpr bool joins_digits(WordBreak value) { return value == WordBreak::MidNum || joins_both(value); }
constexpr bool is_word_part(WordBreak value) {
  return is_letter(value) || value == WordBreak::Numeric || value == WordBreak::Katakana;
}

}  // namespace

CharacterClass classify(char32_t character) {
  // Asking ICU for three properties takes 30 ns.
  constexpr char32_t kTabulated = 0x10000;
  static const auto table = [] {
    auto classes = std::make_unique<std::array<CharacterClass, kTabulated>>();
    for (char32_t c = 0; c < kTabulated; ++c) (*classes)[c] = class_of(c);
    return classes;
  }();
  return character < kTabulated ? (*table)[character] : class_of(character);
}

size_t segment_end(std::span<const CharacterClass> text, size_t begin) {
  const auto following = [&](size_t at) {
    do ++at;
    while (at < text.size() && is_attached(text[at].word_break));
    return at < text.size() ? text[at].word_break : WordBreak::Other;
  };

  WordBreak before = WordBreak::Other;  // the last two characters of the segment, without attached ones
  WordBreak last = text[begin].word_break;
  bool indicator_open = last == WordBreak::RegionalIndicator;  // the first half of a flag
  size_t end = begin + 1;
  for (; end < text.size(); ++end) {
    const WordBreak next = text[end].word_break;
    const WordBreak adjacent = text[end - 1].word_break;
    if (is_line_end(adjacent) || is_line_end(next)) {
      if (adjacent == WordBreak::CR && next == WordBreak::LF) continue;
      break;
    }
    if (is_attached(next)) continue;
    const bool joined =
        (adjacent == WordBreak::ZWJ && text[end].is_pictographic) ||
        (adjacent == WordBreak::WSegSpace && next == WordBreak::WSegSpace) ||
        (is_word_part(last) && next == WordBreak::ExtendNumLet) ||
        (last == WordBreak::ExtendNumLet && (is_word_part(next) || next == WordBreak::ExtendNumLet)) ||
        (last == WordBreak::Katakana && next == WordBreak::Katakana) ||
        (last == WordBreak::RegionalIndicator && next == WordBreak::RegionalIndicator && indicator_open) ||
        ((is_letter(last) || last == WordBreak::Numeric) && (is_letter(next) || next == WordBreak::Numeric)) ||
        (is_letter(last) && joins_letters(next) && is_letter(following(end))) ||
        (is_letter(before) && joins_letters(last) && is_letter(next)) ||
        (last == WordBreak::Numeric && joins_digits(next) && following(end) == WordBreak::Numeric) ||
        (before == WordBreak::Numeric && joins_digits(last) && next == WordBreak::Numeric) ||
        (last == WordBreak::HebrewLetter && next == WordBreak::SingleQuote) ||
        (last == WordBreak::HebrewLetter && next == WordBreak::DoubleQuote &&
         following(end) == WordBreak::HebrewLetter) ||
        (before == WordBreak::HebrewLetter && last == WordBreak::DoubleQuote && next == WordBreak::HebrewLetter);
    if (!joined) break;
    indicator_open = next == WordBreak::RegionalIndicator && !indicator_open;
    before = last;
    last = next;
  }
  return end;
}

}  // namespace corvane
