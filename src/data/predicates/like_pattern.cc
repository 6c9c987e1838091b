#include "data/predicates/like_pattern.h"

#include <bit>
#include <ranges>

#include "base/bytes.h"
#include "base/text.h"
#include "data/predicates/short_text.h"

#ifdef __AVX2__
#include <immintrin.h>
#endif

namespace corvane {
namespace {

constexpr size_t kNoMatch = std::string_view::npos;

// `text.find(needle, position)`. Three bytes of the needle are tested at 32 places at once, which is several times as
// fast as `memmem` for the short needles of LIKE.
size_t find_text(std::string_view text, std::string_view needle, size_t position) {
#ifdef __AVX2__
  if (!needle.empty()) {
    const size_t last = needle.size() - 1;
    const auto equal_at = [&](size_t offset) {
      return _mm256_cmpeq_epi8(load<__m256i>(text.data() + position + offset), _mm256_set1_epi8(needle[offset]));
    };
    for (; position + last + 32 <= text.size(); position += 32) {
      for (uint32_t hits = _mm256_movemask_epi8(equal_at(0) & equal_at(last / 2) & equal_at(last)); hits;
           hits &= hits - 1) {
        const size_t hit = position + std::countr_zero(hits);
        if (last < 3 || std::memcmp(text.data() + hit, needle.data(), last) == 0) return hit;
      }
    }
  }
#endif
  return text.find(needle, position);
}

size_t skip_characters(std::string_view text, size_t position, size_t count) {
  for (; count > 0; --count) {
    if (position == text.size()) return kNoMatch;
    do ++position;
    while (position < text.size() && is_utf8_continuation(text[position]));
  }
  return position;
}

}  // namespace

LikePattern::LikePattern(std::string_view pattern) : segments_(1) {
  const bool open_start = pattern.starts_with('%');
  std::string_view inner = pattern.substr(open_start);
  const bool open_end = inner.ends_with('%');
  inner.remove_suffix(open_end);

  const bool has_underscore = inner.contains('_');
  if (inner.contains('%') || (open_start && has_underscore)) {
    parse(pattern, true);
  } else {
    if (open_start) segments_.emplace_back();
    parse(inner, has_underscore);
    if (open_end) segments_.emplace_back();
  }

  for (size_t i = 1; i + 1 < segments_.size(); ++i) {
    for (const Step& step : segments_[i]) {
      if (step.literal.size() > required_.size()) required_ = step.literal;
    }
  }
}

void LikePattern::parse(std::string_view pattern, bool escapes) {
  for (size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] == '%') {
      if (segments_.size() == 1 || !segments_.back().empty()) segments_.emplace_back();
      continue;
    }
    Segment& segment = segments_.back();
    if (segment.empty() || (pattern[i] == '_' && !segment.back().literal.empty())) segment.emplace_back();
    if (pattern[i] == '_') {
      ++segment.back().any_characters;
      continue;
    }
    if (escapes && pattern[i] == '\\' && i + 1 < pattern.size() && std::string_view("%_\\").contains(pattern[i + 1])) {
      ++i;
    }
    segment.back().literal += pattern[i];
  }
}

// Where a match of `steps` that begins at `position` ends.
size_t LikePattern::match_at(std::span<const Step> steps, std::string_view text, size_t position) {
  for (const Step& step : steps) {
    position = skip_characters(text, position, step.any_characters);
    if (position == kNoMatch || !text.substr(position).starts_with(step.literal)) return kNoMatch;
    position += step.literal.size();
  }
  return position;
}

// Where the first match from `position` on ends. A segment has a fixed number of characters, so no later match could
// leave more room for the segments behind it, and none need be tried.
size_t LikePattern::match_first(std::span<const Step> steps, std::string_view text, size_t position) {
  if (steps.empty()) return position;
  const std::string& literal = steps[0].literal;
  position = skip_characters(text, position, steps[0].any_characters);
  for (; position != kNoMatch && (position = find_text(text, literal, position)) != kNoMatch; ++position) {
    const size_t end = match_at(steps.subspan(1), text, position + literal.size());
    if (end != kNoMatch) return end;
  }
  return kNoMatch;
}

bool LikePattern::match_end(std::span<const Step> steps, std::string_view text) {
  for (const Step& step : steps | std::views::reverse) {
    if (!text.ends_with(step.literal)) return false;
    text.remove_suffix(step.literal.size());
    for (size_t characters = 0; characters < step.any_characters; text.remove_suffix(1)) {
      if (text.empty()) return false;
      characters += !is_utf8_continuation(text.back());
    }
  }
  return true;
}

bool LikePattern::matches(std::string_view text) const {
  size_t position = match_at(segments_.front(), text, 0);
  if (segments_.size() == 1) return position == text.size();
  for (size_t i = 1; i + 1 < segments_.size() && position != kNoMatch; ++i) {
    position = match_first(segments_[i], text, position);
  }
  return position != kNoMatch && match_end(segments_.back(), text.substr(position));
}

Bitmap LikePattern::match_all(std::span<const int32_t> offsets, const char* data) const {
  const size_t rows = offsets.size() - 1;
  const auto text_of = [=](size_t row) { return std::string_view(data + offsets[row], data + offsets[row + 1]); };
  const auto is_literal = [](const Segment& segment) {
    return segment.empty() || (segment.size() == 1 && segment[0].any_characters == 0);
  };
  if (segments_.size() == 2 && is_literal(segments_[0]) && is_literal(segments_[1])) {
    const std::string_view head = prefix(), tail = segments_[1].empty() ? std::string_view() : segments_[1][0].literal;
    return Bitmap::from(rows, [=](size_t row) {
      const std::string_view text = text_of(row);
      return text.size() >= head.size() + tail.size() &&
             (stands_at(head, text.data()) & stands_at(tail, text.end() - tail.size()));
    });
  }
  if (required_.empty()) return Bitmap::from(rows, [&](size_t row) { return matches(text_of(row)); });

  // One search through all texts finds the rows that are worth a look; a search for each takes seven times as long.
  const bool hit_is_match =
      segments_.size() == 3 && segments_[0].empty() && is_literal(segments_[1]) && segments_[2].empty();
  Bitmap found(rows, false);
  const std::string_view all(data, offsets[rows]);
  for (size_t row = 0, hit; (hit = find_text(all, required_, offsets[row])) != kNoMatch; ++row) {
    const auto ends_before_hit = [&](size_t candidate) { return static_cast<size_t>(offsets[candidate + 1]) <= hit; };
    while (row + 32 < rows && ends_before_hit(row + 32)) row += 32;
    while (ends_before_hit(row)) ++row;
    const bool lies_inside = hit + required_.size() <= static_cast<size_t>(offsets[row + 1]);
    if (lies_inside && (hit_is_match || matches(text_of(row)))) found.set(row);
  }
  return found;
}

std::string_view LikePattern::prefix() const {
  const Segment& first = segments_.front();
  return first.empty() || first[0].any_characters > 0 ? std::string_view() : first[0].literal;
}

}  // namespace corvane
