#include "fts/search/fuzzy.h"

#include <unicode/utf8.h>

#include <numeric>

#include "base/parallel.h"
#include "fts/analyzer/analyzer.h"

namespace corvane {
namespace {

std::u32string characters_of(std::string_view text) {
  std::u32string characters;
  for (size_t at = 0; at < text.size();) {
    UChar32 character;
    U8_NEXT_OR_FFFD(text.data(), at, text.size(), character);
    characters += static_cast<char32_t>(character);
  }
  return characters;
}

// Levenshtein distances from one word to many.
class EditDistance {
 public:
  explicit EditDistance(std::string_view word) : word_(characters_of(word)) {
    if (word_.size() > 64) return;
    for (size_t i = 0; i < word_.size(); ++i) {
      const uint64_t bit = uint64_t{1} << i;
      if (word_[i] < 128) {
        ascii_places_[word_[i]] |= bit;
      } else {
        other_places_[word_[i]] |= bit;
      }
    }
  }

  size_t length() const { return word_.size(); }

  // Where it is beyond `most`, the answer may be any number beyond that.
  size_t to(std::string_view other, size_t most) const {
    if (word_.empty() || word_.size() > 64) return by_rows(characters_of(other), most);
    // A column of the table of distances is two words of bits: where it goes up from one row to the next, and where
    // down. Each character of `other` turns a column into the next (Myers 1999, in the form of Hyyrö 2003).
    const uint64_t last = uint64_t{1} << (word_.size() - 1);
    uint64_t up = ~uint64_t{0}, down = 0;
    size_t distance = word_.size();
    for (size_t at = 0; at < other.size();) {
      uint64_t equal;
      if (static_cast<int8_t>(other[at]) >= 0) {
        equal = ascii_places_[static_cast<size_t>(other[at++])];
      } else {
        UChar32 character;
        U8_NEXT_OR_FFFD(other.data(), at, other.size(), character);
        const auto found = other_places_.find(static_cast<char32_t>(character));
        equal = found == other_places_.end() ? 0 : found->second;
      }
      const uint64_t diagonal = (((equal & up) + up) ^ up) | equal | down;
      uint64_t right_up = down | ~(diagonal | up);
      uint64_t right_down = up & diagonal;
      distance += (right_up & last) != 0;
      distance -= (right_down & last) != 0;
      right_up = right_up << 1 | 1;
      right_down <<= 1;
      up = right_down | ~(diagonal | right_up);
      down = right_up & diagonal;
    }
    return distance;
  }

 private:
  // Row by row of the table of distances. A way to so small a distance never leaves the cells around the diagonal.
  size_t by_rows(const std::u32string& other, size_t most) const {
    most = std::min(most, std::max(word_.size(), other.size()));
    std::vector<size_t> row(other.size() + 1, most + 1);
    std::iota(row.begin(), row.begin() + std::min(most, other.size()) + 1, 0);
    for (size_t i = 1; i <= word_.size(); ++i) {
      const size_t first = i > most ? i - most : 1, last = std::min(i + most, other.size());
      size_t diagonal = std::exchange(row[first - 1], first == 1 && i <= most ? i : most + 1);
      size_t least = row[first - 1];
      for (size_t j = first; j <= last; ++j) {
        const size_t replaced = diagonal + (word_[i - 1] != other[j - 1]);
        diagonal = row[j];
        row[j] = std::min({replaced, diagonal + 1, row[j - 1] + 1});
        least = std::min(least, row[j]);
      }
      if (least > most) return least;
    }
    return row.back();
  }

  std::u32string word_;
  std::array<uint64_t, 128> ascii_places_{};  // a bit for each place where the character stands
  std::unordered_map<char32_t, uint64_t> other_places_;
};

}  // namespace

Result<std::vector<SimilarWord>> similar_words(const FtsIndex::Version& index, std::string_view word,
                                               uint64_t max_distance) {
  const EditDistance distance_from_word(word);
  const auto consider = [&](std::string_view text, std::vector<SimilarWord>& similar) {
    const size_t length = count_characters(text), own_length = distance_from_word.length();
    if (std::max(length, own_length) - std::min(length, own_length) > max_distance) return;
    const size_t distance = distance_from_word.to(text, max_distance);
    if (distance > max_distance) return;
    const auto longest = static_cast<double>(std::max({length, own_length, size_t{1}}));
    similar.push_back({std::string(text), distance, 1 - static_cast<double>(distance) / longest});
  };

  const auto consider_term = [&](std::string_view term, std::vector<SimilarWord>& similar) {
    consider(term, similar);
    for_each_inner_word(term, [&](std::string_view inner) { consider(inner, similar); });
  };

  const MappedTermDirectory& stored = index.snapshot->terms();
  constexpr size_t kGrain = crossover(1 << 13);
  std::vector<std::vector<SimilarWord>> parts(stored.size() / kGrain + 1);
  TRY(parallel_ranges(stored.size(), kGrain, [&](size_t begin, size_t end) -> Status {
    for (size_t i = begin; i < end; ++i) consider_term(stored.term(i), parts[begin / kGrain]);
    return {};
  }));
  for (size_t layer = 1; layer < index.layer_count(); ++layer) {
    index.read(layer)->for_each_term([&](std::string_view text) { consider_term(text, parts.back()); });
  }

  std::vector<SimilarWord> similar;
  for (std::vector<SimilarWord>& part : parts) std::ranges::move(part, std::back_inserter(similar));
  std::ranges::sort(similar, {}, [](const SimilarWord& found) {
    return std::tuple(found.distance, -found.similarity, std::string_view(found.text));
  });
  const auto repeated = std::ranges::unique(similar, {}, &SimilarWord::text);
  similar.erase(repeated.begin(), repeated.end());
  return similar;
}

}  // namespace corvane
