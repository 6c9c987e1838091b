#include "fts/analyzer/analyzer.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <numeric>

#include "base/check.h"
#include "base/unicode.h"
#include "fts/analyzer/tokenizer.h"
#include "fts/analyzer/unicode_16.h"
#include "fts/analyzer/word_boundaries.h"

namespace corvane {
namespace {

constexpr size_t kMaxNgram = 3;     // characters in the longest n-gram of CJK text
constexpr size_t kMinTokenLen = 2;  // characters in the shortest token, but for CJK text

constexpr bool is_cjk_char(char32_t c) {
  return (c >= 0x3040 && c <= 0x30FF) || (c >= 0x31F0 && c <= 0x31FF) || (c >= 0x3400 && c <= 0x4DBF) ||
         (c >= 0x4E00 && c <= 0x9FFF) || (c >= 0xAC00 && c <= 0xD7AF) || (c >= 0xF900 && c <= 0xFAFF);
}

// A letter or digit in lower case, '_' as it is, and 0 for every other character.
constexpr auto kWordLetters = [] {
  std::array<char, 256> letters{};
  for (int c = 0; c < 128; ++c) {
    const auto letter = static_cast<char>(c);
    if (is_letter(letter) || is_digit(letter) || letter == '_') letters[c] = ascii_lower(letter);
  }
  return letters;
}();

// ICU sets it up at the first call, and no fork begins while a static is made.
const icu::Normalizer2& nfkc() {
  UErrorCode status = U_ZERO_ERROR;
  static const icu::Normalizer2* const instance = icu::Normalizer2::getNFKCInstance(status);
  return instance ? *instance : throw std::bad_alloc();
}

// `text` in the Stream-Safe form of UAX #15: a joiner parts the marks behind a character after every 30. Normalising
// sorts them, in the square of their number. Empty where nothing needs to be parted.
std::string with_marks_parted(std::string_view text) {
  constexpr int kMostMarks = 30;
  constexpr std::string_view kJoiner = "\u034F";
  std::string parted;
  size_t copied = 0;
  int marks = 0;
  for (size_t at = 0; at < text.size();) {
    const size_t begin = at;
    UChar32 character;
    U8_NEXT_OR_FFFD(text.data(), at, text.size(), character);
    marks = character < 0x300 || nfkc().getCombiningClass(character) == 0 ? 0 : marks + 1;
    if (marks <= kMostMarks) continue;
    parted.append(text.substr(copied, begin - copied)).append(kJoiner);
    copied = begin;
    marks = 1;
  }
  return copied == 0 ? parted : parted.append(text.substr(copied));
}

// NFKC, then each character in lower case. Without rules for its neighbours, so Σ is always σ.
std::string normalized(std::string_view text) {
  const std::string parted = with_marks_parted(text);
  if (!parted.empty()) text = parted;
  UErrorCode status = U_ZERO_ERROR;
  std::string composed;
  icu::StringByteSink<std::string> sink(&composed, static_cast<int32_t>(text.size()));
  nfkc().normalizeUTF8(0, icu::StringPiece(text.data(), static_cast<int32_t>(text.size())), sink, nullptr, status);
  if (U_FAILURE(status)) throw std::bad_alloc();  // all that can go wrong is a result beyond 2 GiB

  std::string lower;
  lower.reserve(composed.size());
  char32_t previous = 0;
  size_t previous_at = 0;
  for (size_t at = 0; at < composed.size();) {
    UChar32 character;
    U8_NEXT_OR_FFFD(composed.data(), at, composed.size(), character);
    if (character == 0x130) {
      lower += "i\u0307";  // the one character whose lower case is two
      continue;
    }
    if (const char32_t pair = newer_composition(previous, character)) {
      lower.resize(previous_at);
      character = static_cast<UChar32>(pair);
    }
    previous = newer_lower(static_cast<char32_t>(u_tolower(character)));
    previous_at = lower.size();
    append_utf8(lower, previous);
  }
  return lower;
}

// ASCII characters that are in no word of a plain text, those first that may join letters or digits in any other.
constexpr std::string_view kOutsideWords = ".,:;'\"!#$%&()*+-/<=>?@[\\]^`{|}~ \t\r\n";
constexpr std::string_view kJoining = kOutsideWords.substr(0, 6);

// A longer text is cut into tokens in parts, so that working memory stays small, and one text needs less room.
constexpr size_t kLongestPart = 16 << 20;

// Takes the next part off `text`. It ends before a character that is in no word, if there is any, and never inside a
// character.
std::string_view take_part(std::string_view& text, bool is_plain) {
  size_t size = text.size();
  if (size > kLongestPart) {
    size = text.find_last_of(kOutsideWords.substr(is_plain ? 0 : kJoining.size()), kLongestPart);
    if (size == text.npos || size == 0) {
      for (size = kLongestPart; size > 1 && (text[size] & 0xC0) == 0x80;) --size;
    }
  }
  const std::string_view part = text.substr(0, size);
  text.remove_prefix(size);
  return part;
}

bool normalizes_to_ascii(std::string_view text) {
  while (!text.empty()) {
    if (!is_ascii(normalized(take_part(text, false)))) return false;
  }
  return true;
}

void add_token(DocumentBatch& batch, std::string_view term) {
  if (term.size() <= kLongestTerm) batch.tokens.push_back(batch.terms.intern(term) + 1);
}

}  // namespace

void Tokenizer::add_ascii(DocumentBatch& batch, std::string_view text) {
  constexpr size_t kWordsAtOnce = 16;
  const auto flush_words = [&] {
    for (const std::string_view word : words_) add_token(batch, word);
    words_.clear();
  };
  lower_.resize(text.size());
  for (size_t i = 0; i < text.size(); ++i) lower_[i] = kWordLetters[static_cast<uint8_t>(text[i])];
  const char* const end = lower_.data() + lower_.size();
  for (const char* at = lower_.data(); at < end;) {
    if (*at == 0) {
      ++at;
      continue;
    }
    const char* const begin = at;
    do ++at;
    while (at < end && *at != 0);
    if (at - begin < static_cast<ptrdiff_t>(kMinTokenLen)) continue;
    words_.emplace_back(begin, at);
    batch.terms.prefetch(words_.back());
    if (words_.size() == kWordsAtOnce) flush_words();
  }
  flush_words();
}

void Tokenizer::add_unicode(DocumentBatch& batch, std::string_view text) {
  characters_.clear();
  classes_.clear();
  offsets_.clear();
  for (size_t at = 0; at < text.size();) {
    offsets_.push_back(at);
    UChar32 character;
    U8_NEXT_OR_FFFD(text.data(), at, text.size(), character);
    characters_.push_back(character);
    classes_.push_back(classify(character));
  }
  offsets_.push_back(text.size());
  const auto substring = [&](size_t begin, size_t end) {
    return text.substr(offsets_[begin], offsets_[end] - offsets_[begin]);
  };

  // Adds the words of a stretch without CJK characters, which lies within one segment.
  const auto flush_words = [&](size_t begin, size_t end) {
    while (begin < end) {
      const size_t word_end = segment_end(std::span(classes_).first(end), begin);
      const auto word = std::span(classes_).subspan(begin, word_end - begin);
      if (word.size() >= kMinTokenLen && std::ranges::any_of(word, [](auto c) { return c.is_alphanumeric; })) {
        add_token(batch, substring(begin, word_end));
      }
      begin = word_end;
    }
  };
  for (size_t begin = 0, end; begin < characters_.size(); begin = end) {
    end = segment_end(classes_, begin);
    size_t pending = begin;
    for (size_t i = begin; i < end; ++i) {
      if (!is_cjk_char(characters_[i])) continue;
      flush_words(pending, i);
      add_token(batch, substring(i, i + 1));
      pending = i + 1;
    }
    flush_words(pending, end);
  }

  const auto document = static_cast<uint32_t>(batch.size());
  for (size_t begin = 0, end; begin < characters_.size(); begin = end + 1) {
    end = begin;
    while (end < characters_.size() && is_cjk_char(characters_[end])) ++end;
    for (size_t size = 2; size <= std::min(kMaxNgram, end - begin); ++size) {
      for (size_t i = begin; i + size <= end; ++i) {
        batch.ngrams.push_back({document, batch.terms.intern(substring(i, i + size))});
      }
    }
  }
}

void Tokenizer::add_document(DocumentBatch& batch, uint64_t id, std::span<const std::string_view> fields,
                             bool among_unicode) {
  DCHECK(batch.has_room_for(0));
  const size_t known_terms = batch.terms.size();
  const size_t first = batch.tokens.size();
  for (const std::string_view field : fields) {
    const size_t before = batch.tokens.size();
    if (before > first) batch.tokens.push_back(0);
    const size_t begin = batch.tokens.size();
    const bool is_plain = !among_unicode && is_ascii(field), has_parts = field.size() > kLongestPart;
    // One rule holds for all parts.
    const bool becomes_plain = has_parts && !is_plain && normalizes_to_ascii(field);
    for (std::string_view rest = field; !rest.empty();) {
      const std::string_view part = take_part(rest, is_plain);
      if (!batch.has_room_for(part.size())) break;
      if (is_plain) {
        add_ascii(batch, part);
      } else {
        const std::string text = normalized(part);
        const bool is_plain_now = has_parts ? becomes_plain : is_ascii(text);
        is_plain_now && !among_unicode ? add_ascii(batch, text) : add_unicode(batch, text);
      }
    }
    if (batch.tokens.size() == begin) batch.tokens.resize(before);
  }
  batch.ids.push_back(id);
  batch.token_ends.push_back(batch.tokens.size());

  for (size_t term = known_terms; term < batch.terms.size(); ++term) batch.term_order.push_back(term);
  std::ranges::sort(std::span(batch.term_order).subspan(known_terms), {},
                    [&](uint32_t term) { return batch.terms[term]; });
}

namespace {

AnalyzedDocument analyze(std::span<const std::string_view> fields, bool among_unicode) {
  DocumentBatch batch;
  Tokenizer().add_document(batch, 0, fields, among_unicode);
  AnalyzedDocument document;
  std::vector<uint32_t> position(batch.terms.size());
  for (const uint32_t term : batch.term_order) {
    document.terms.emplace_back(batch.terms[term]);
    position[term] = document.terms.size();
  }
  for (const uint32_t token : batch.tokens) document.tokens.push_back(token == 0 ? 0 : position[token - 1]);
  return document;
}

}  // namespace

AnalyzedDocument analyze_document(std::span<const std::string_view> fields) { return analyze(fields, false); }

AnalyzedDocument analyze_text(std::string_view text) { return analyze({&text, 1}, false); }

void for_each_inner_word(std::string_view term, FunctionRef<void(std::string_view)> visit) {
  constexpr std::string_view kApostrophe = "\u2019";
  size_t begin = 0;
  const auto end_word = [&](size_t end) {
    if (end - begin >= kMinTokenLen) visit(term.substr(begin, end - begin));
  };
  for (size_t at = 0; at < term.size(); ++at) {
    if (kWordLetters[static_cast<uint8_t>(term[at])] != 0) continue;
    const bool is_apostrophe = term.substr(at).starts_with(kApostrophe);
    if (!is_apostrophe && !kJoining.contains(term[at])) continue;
    end_word(at);
    if (is_apostrophe) at += kApostrophe.size() - 1;
    begin = at + 1;
  }
  if (begin > 0) end_word(term.size());
}

AnalyzedDocument analyze_among_unicode(std::string_view text) {
  // Both ways give the same where nothing may join two parts of a word.
  return analyze({&text, 1}, text.find_first_of(kJoining) != text.npos);
}

}  // namespace corvane
