// Turns text into terms, the same way for documents and for queries: a query finds a document only when both give the
// same terms.
//
//   "Hello, World! Hello"  →  terms  hello, world      tokens  1 2 1
//   "東京"                  →  terms  京, 東, 東京         tokens  2 1
//
// ASCII text is cut into runs of letters, digits and '_'. All other text is normalised (NFKC, lower case) and cut at
// the word boundaries of UAX #29; each CJK character is a token, and its n-grams are terms without being tokens.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/functional.h"
#include "base/result.h"

namespace corvane {

struct AnalyzedDocument {
  std::vector<std::string> terms;  // ascending by bytes, each once
  std::vector<uint32_t> tokens;    // positions in `terms`, counted from 1; 0 between two fields
};

AnalyzedDocument analyze_text(std::string_view text);
// `text` as it stands in a document with characters beyond ASCII: `don't` and `3.50` are one term each.
AnalyzedDocument analyze_among_unicode(std::string_view text);
// The words within such a term: "option" in "l'option", "www", "example" and "com" in "www.example.com".
void for_each_inner_word(std::string_view term, FunctionRef<void(std::string_view)> visit);

// A row as a document: its indexed columns in order, "" for NULL. A row without words is a document too.
AnalyzedDocument analyze_document(std::span<const std::string_view> fields);

}  // namespace corvane
