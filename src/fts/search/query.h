// The query language of MATCH:
//
//   red fox              both words
//   "red fox"            one after the other; the whole query stands in quotes
//   red fox -den         both, but not "den"; the same as `red AND fox NOT den`
//   red fox OR hare      (both) or the third
//
// There is an operator when a word is OR, AND or NOT in any letter case, or begins with '-', but for those in a phrase.
//
// Of "don't", "3.50" or "example.com" a plain text has the parts as terms, "don", "50", "example" and "com", and a text
// with characters beyond ASCII the whole. A query looks for the parts, and finds them within such a whole too. So "don't"
// finds whatever "don" does, and -don't leaves that out.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace corvane {

// A document must have at least one word of every entry of `terms`.
struct FtsClause {
  std::vector<std::vector<std::string>> terms;  // one word each, until fuzzy search adds those like it
  // Words of which those of one list must follow one another; empty for a clause without quotes.
  std::vector<std::vector<std::string>> phrases;
};

struct FtsGroup {
  std::vector<FtsClause> wanted;  // at least one
  std::vector<FtsClause> excluded;
};

// The groups are joined by OR. Words that hold no term, such as "a", are left out, and so are groups that want nothing.
struct FtsQuery {
  std::vector<FtsGroup> groups;
  std::vector<std::string> scored_terms;  // the wanted words that count for the ranking, each once
};

// Fails as `InvalidInput`.
Result<FtsQuery> parse_fts_query(std::string_view text);
// Without operators, for ranked search: all words, or a phrase.
FtsQuery parse_plain_query(std::string_view text);

}  // namespace corvane
