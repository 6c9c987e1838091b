// The tables list where the data of Unicode 16.0 differ from those of 15.0.
#include "fts/analyzer/unicode_16.h"

#include <algorithm>

namespace corvane {
namespace {

struct Range {
  char32_t first;
  char32_t last;
  WordBreak word_break;
  bool is_alphanumeric;
};

constexpr Range kClasses[] = {
    {0x363, 0x36F, WordBreak::Extend, true},       {0x600, 0x605, WordBreak::Numeric, false},
    {0x6DD, 0x6DD, WordBreak::Numeric, false},     {0x70F, 0x70F, WordBreak::Letter, false},
    {0x890, 0x891, WordBreak::Numeric, false},     {0x897, 0x897, WordBreak::Extend, true},
    {0x8E2, 0x8E2, WordBreak::Numeric, false},     {0x19DA, 0x19DA, WordBreak::Numeric, true},
    {0x1C89, 0x1C8A, WordBreak::Letter, true},     {0x1DD3, 0x1DE6, WordBreak::Extend, true},
    {0xA7CB, 0xA7CD, WordBreak::Letter, true},     {0xA7DA, 0xA7DC, WordBreak::Letter, true},
    {0xFE10, 0xFE10, WordBreak::Other, false},     {0xFE14, 0xFE14, WordBreak::Other, false},
    {0x105C0, 0x105F3, WordBreak::Letter, true},   {0x10D40, 0x10D49, WordBreak::Numeric, true},
    {0x10D4A, 0x10D65, WordBreak::Letter, true},   {0x10D69, 0x10D69, WordBreak::Extend, true},
    {0x10D6A, 0x10D6D, WordBreak::Extend, false},  {0x10D6F, 0x10D85, WordBreak::Letter, true},
    {0x10EC2, 0x10EC4, WordBreak::Letter, true},   {0x10EFC, 0x10EFC, WordBreak::Extend, true},
    {0x110BD, 0x110BD, WordBreak::Numeric, false}, {0x110CD, 0x110CD, WordBreak::Numeric, false},
    {0x11380, 0x11389, WordBreak::Letter, true},   {0x1138B, 0x1138B, WordBreak::Letter, true},
    {0x1138E, 0x1138E, WordBreak::Letter, true},   {0x11390, 0x113B5, WordBreak::Letter, true},
    {0x113B7, 0x113B7, WordBreak::Letter, true},   {0x113B8, 0x113C0, WordBreak::Extend, true},
    {0x113C2, 0x113C2, WordBreak::Extend, true},   {0x113C5, 0x113C5, WordBreak::Extend, true},
    {0x113C7, 0x113CA, WordBreak::Extend, true},   {0x113CC, 0x113CD, WordBreak::Extend, true},
    {0x113CE, 0x113D0, WordBreak::Extend, false},  {0x113D1, 0x113D1, WordBreak::Letter, true},
    {0x113D2, 0x113D2, WordBreak::Extend, false},  {0x113D3, 0x113D3, WordBreak::Letter, true},
    {0x113E1, 0x113E2, WordBreak::Extend, false},  {0x116D0, 0x116E3, WordBreak::Numeric, true},
    {0x11BC0, 0x11BE0, WordBreak::Letter, true},   {0x11BF0, 0x11BF9, WordBreak::Numeric, true},
    {0x11F5A, 0x11F5A, WordBreak::Extend, false},  {0x13460, 0x143FA, WordBreak::Letter, true},
    {0x16100, 0x1611D, WordBreak::Letter, true},   {0x1611E, 0x1612E, WordBreak::Extend, true},
    {0x1612F, 0x1612F, WordBreak::Extend, false},  {0x16130, 0x16139, WordBreak::Numeric, true},
    {0x16D40, 0x16D6C, WordBreak::Letter, true},   {0x16D70, 0x16D79, WordBreak::Numeric, true},
    {0x18CFF, 0x18CFF, WordBreak::Other, true},    {0x1CCF0, 0x1CCF9, WordBreak::Numeric, true},
    {0x1E5D0, 0x1E5ED, WordBreak::Letter, true},   {0x1E5EE, 0x1E5EF, WordBreak::Extend, false},
    {0x1E5F0, 0x1E5F0, WordBreak::Letter, true},   {0x1E5F1, 0x1E5FA, WordBreak::Numeric, true},
    {0x2EBF0, 0x2EE5D, WordBreak::Other, true},
};

struct Mapping {
  char32_t first;
  char32_t last;
  char32_t target;  // of `first`; the others follow in order
};

constexpr Mapping kLower[] = {
    {0x1C89, 0x1C89, 0x1C8A}, {0xA7CB, 0xA7CB, 0x264},     {0xA7CC, 0xA7CC, 0xA7CD}, {0xA7DA, 0xA7DA, 0xA7DB},
    {0xA7DC, 0xA7DC, 0x19B},  {0x10D50, 0x10D65, 0x10D70}, {0x1CCD6, 0x1CCEF, 'a'},  {0x1CCF0, 0x1CCF9, '0'},
};

struct Composition {
  char32_t first;
  char32_t second;
  char32_t composed;
};

constexpr Composition kCompositions[] = {
    {0x105D2, 0x307, 0x105C9},   {0x105DA, 0x307, 0x105E4},   {0x11382, 0x113C9, 0x11383}, {0x11384, 0x113BB, 0x11385},
    {0x1138B, 0x113C2, 0x1138E}, {0x11390, 0x113C9, 0x11391}, {0x113C2, 0x113C2, 0x113C5}, {0x113C2, 0x113B8, 0x113C7},
    {0x113C2, 0x113C9, 0x113C8}, {0x1611E, 0x1611E, 0x16121}, {0x1611E, 0x16129, 0x16122}, {0x1611E, 0x1611F, 0x16123},
    {0x16129, 0x1611F, 0x16124}, {0x1611E, 0x16120, 0x16125}, {0x16121, 0x1611F, 0x16126}, {0x16122, 0x1611F, 0x16127},
    {0x16121, 0x16120, 0x16128}, {0x16D67, 0x16D67, 0x16D68}, {0x16D63, 0x16D67, 0x16D69}, {0x16D69, 0x16D67, 0x16D6A},
};

}  // namespace

std::optional<CharacterClass> newer_class(char32_t character) {
  const Range* const range = std::ranges::lower_bound(kClasses, character, {}, &Range::last);
  if (range == std::end(kClasses) || character < range->first) return {};
  CharacterClass result = {};
  result.word_break = range->word_break;
  result.is_alphanumeric = range->is_alphanumeric;
  return result;
}

char32_t newer_lower(char32_t character) {
  const Mapping* const found = std::ranges::lower_bound(kLower, character, {}, &Mapping::last);
  if (found == std::end(kLower) || character < found->first) return character;
  return found->target + (character - found->first);
}

char32_t newer_composition(char32_t first, char32_t second) {
  if (first < kCompositions[0].first) return 0;
  const auto is_pair = [&](const Composition& pair) { return pair.first == first && pair.second == second; };
  const Composition* const found = std::ranges::find_if(kCompositions, is_pair);
  return found == std::end(kCompositions) ? 0 : found->composed;
}

}  // namespace corvane
