#include "fts/search/query.h"

#include <algorithm>
#include <unordered_set>

#include "base/text.h"
#include "base/unicode.h"
#include "fts/analyzer/analyzer.h"
#include "fts/analyzer/fts_error.h"

namespace corvane {
namespace {

std::vector<std::string_view> split_words(std::string_view text) {
  std::vector<std::string_view> words;
  while (!(text = trim_start(text)).empty()) {
    size_t end = 0;
    do end += first_characters(text.substr(end), 1).size();
    while (end < text.size() && trim_start(text.substr(end)).size() == text.size() - end);
    words.push_back(text.substr(0, end));
    text.remove_prefix(end);
  }
  return words;
}

std::vector<std::string> terms_in_order(const AnalyzedDocument& words) {
  std::vector<std::string> terms;
  for (const uint32_t token : words.tokens) terms.push_back(words.terms[token - 1]);
  return terms;
}

// The words of a term as a plain text has them: none for "3.5" or "n'a". The apostrophe of phones parts them too.
std::vector<std::string> words_in(const std::string& term) {
  constexpr std::string_view kApostrophe = "\u2019";
  std::string plain;
  for (const auto part : std::views::split(term, kApostrophe)) plain.append(part.begin(), part.end()) += ' ';
  return is_ascii(plain) ? terms_in_order(analyze_text(plain)) : std::vector{term};
}

struct AnalyzedClause {
  FtsClause clause;
  std::vector<std::string> scored;
  bool is_in_plain_texts;
};

AnalyzedClause analyze_clause(std::string_view text, bool is_phrase) {
  const AnalyzedDocument whole = analyze_among_unicode(text);
  AnalyzedClause result;
  auto& [terms, phrases] = result.clause;
  for (const std::string& term : whole.terms) {
    for (const std::string& word : words_in(term)) terms.push_back({word});
  }
  result.is_in_plain_texts = !terms.empty();
  if (terms.empty()) {
    for (const std::string& term : whole.terms) terms.push_back({term});
  }

  const std::vector<std::string> in_order = terms_in_order(whole);
  std::vector<std::string> words;
  for (const std::string& term : in_order) {
    const std::vector<std::string> of_term = words_in(term);
    words.insert(words.end(), of_term.begin(), of_term.end());
    if (of_term.empty()) result.scored.push_back(term);
  }
  result.scored.insert(result.scored.end(), words.begin(), words.end());
  if (is_phrase) {
    phrases = {in_order};
    if (!words.empty() && words != in_order) phrases.push_back(std::move(words));
  }
  return result;
}

class QueryBuilder {
 public:
  void want(std::string_view text, bool is_phrase = false) {
    AnalyzedClause words = analyze_clause(text, is_phrase);
    if (words.clause.terms.empty()) return;
    (words.is_in_plain_texts ? group_.wanted : only_whole_).push_back(std::move(words.clause));
    for (std::string& term : words.scored) {
      if (scored_.insert(term).second) query_.scored_terms.push_back(std::move(term));
    }
  }

  void exclude(std::string_view text) {
    AnalyzedClause words = analyze_clause(text, false);
    if (!words.clause.terms.empty()) group_.excluded.push_back(std::move(words.clause));
  }

  void finish_group() {
    if (group_.wanted.empty()) group_.wanted = std::move(only_whole_);
    if (!group_.wanted.empty()) query_.groups.push_back(std::move(group_));
    group_ = {};
    only_whole_.clear();
  }

  FtsQuery finish() && {
    finish_group();
    return std::move(query_);
  }

 private:
  FtsQuery query_;
  FtsGroup group_;
  std::vector<FtsClause> only_whole_;  // wanted only where nothing else is: plain texts can't be found by them
  std::unordered_set<std::string> scored_;
};

bool is_phrase(std::string_view text) { return text.size() >= 2 && text.starts_with('"') && text.ends_with('"'); }

}  // namespace

FtsQuery parse_plain_query(std::string_view text) {
  text = trim_both(text);
  QueryBuilder query;
  is_phrase(text) ? query.want(text.substr(1, text.size() - 2), true) : query.want(text);
  return std::move(query).finish();
}

Result<FtsQuery> parse_fts_query(std::string_view text) {
  const auto is = [](std::string_view word, std::string_view name) { return equals_ignoring_case(word, name); };
  const std::vector<std::string_view> words = split_words(text);
  const bool has_operators = std::ranges::any_of(words, [&](std::string_view word) {
    return word.starts_with('-') || is(word, "or") || is(word, "and") || is(word, "not");
  });
  const std::string_view trimmed = trim_both(text);
  const bool is_one_phrase = is_phrase(trimmed) && std::ranges::count(trimmed, '"') == 2;
  if (!has_operators || is_one_phrase) return parse_plain_query(text);

  QueryBuilder query;
  bool group_has_words = false;
  bool negated = false;
  for (std::string_view word : words) {
    if (is(word, "or")) {
      if (!group_has_words) return unusable_text("FTS query has OR without a left operand");
      query.finish_group();
      group_has_words = negated = false;
    } else if (is(word, "not")) {
      negated = true;
    } else if (!is(word, "and")) {
      if (word.find_first_of("*?:") != word.npos)
        return unusable_text("Unsupported FTS query operator in '", word, "'");
      if (word.starts_with('-')) negated = true;
      if (word.starts_with('-') || word.starts_with('+')) word.remove_prefix(1);
      if (word.empty()) return unusable_text("Empty FTS query term");
      negated ? query.exclude(word) : query.want(word);
      group_has_words = true;
      negated = false;
    }
  }
  if (negated || !group_has_words) return unusable_text("FTS query ends with an operator");
  return std::move(query).finish();
}

}  // namespace corvane
