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

// Adds a clause to `wanted`, and its words to those that are scored, also where they are there already.
void add_wanted(FtsQuery& query, FtsGroup& group, std::string_view text, bool is_phrase) {
  const AnalyzedDocument words = analyze_text(text);
  if (words.terms.empty()) return;
  FtsClause& clause = group.wanted.emplace_back();
  for (const std::string& term : words.terms) clause.terms.push_back({term});
  for (const uint32_t token : words.tokens) {
    const std::string& term = words.terms[token - 1];
    if (is_phrase) clause.phrase.push_back(term);
    query.scored_terms.push_back(term);
  }
}

void add_excluded(FtsGroup& group, std::string_view text) {
  const AnalyzedDocument words = analyze_text(text);
  if (words.terms.empty()) return;
  FtsClause& clause = group.excluded.emplace_back();
  for (const std::string& term : words.terms) clause.terms.push_back({term});
}

FtsQuery with_each_scored_once(FtsQuery query) {
  std::unordered_set<std::string> known;
  std::erase_if(query.scored_terms, [&](const std::string& term) { return !known.insert(term).second; });
  return query;
}

}  // namespace

FtsQuery parse_plain_query(std::string_view text) {
  text = trim_both(text);
  const bool is_phrase = text.size() >= 2 && text.starts_with('"') && text.ends_with('"');
  FtsQuery query;
  FtsGroup group;
  add_wanted(query, group, is_phrase ? text.substr(1, text.size() - 2) : text, is_phrase);
  if (!group.wanted.empty()) query.groups.push_back(std::move(group));
  return with_each_scored_once(std::move(query));
}

Result<FtsQuery> parse_fts_query(std::string_view text) {
  const auto is = [](std::string_view word, std::string_view name) { return equals_ignoring_case(word, name); };
  const std::vector<std::string_view> words = split_words(text);
  const bool has_operators = std::ranges::any_of(words, [&](std::string_view word) {
    return word.starts_with('-') || is(word, "or") || is(word, "and") || is(word, "not");
  });
  if (!has_operators) return parse_plain_query(text);

  FtsQuery query;
  FtsGroup group;
  bool group_has_words = false;
  bool negated = false;
  const auto finish_group = [&] {
    if (!group.wanted.empty()) query.groups.push_back(std::move(group));
    group = {};
    group_has_words = false;
  };
  for (std::string_view word : words) {
    if (is(word, "or")) {
      if (!group_has_words) return unusable_text("FTS query has OR without a left operand");
      finish_group();
      negated = false;
    } else if (is(word, "not")) {
      negated = true;
    } else if (!is(word, "and")) {
      if (word.find_first_of("*?:") != word.npos)
        return unusable_text("Unsupported FTS query operator in '", word, "'");
      if (word.starts_with('-')) negated = true;
      if (word.starts_with('-') || word.starts_with('+')) word.remove_prefix(1);
      if (word.empty()) return unusable_text("Empty FTS query term");
      negated ? add_excluded(group, word) : add_wanted(query, group, word, false);
      group_has_words = true;
      negated = false;
    }
  }
  if (negated || !group_has_words) return unusable_text("FTS query ends with an operator");
  finish_group();
  return with_each_scored_once(std::move(query));
}

}  // namespace corvane
