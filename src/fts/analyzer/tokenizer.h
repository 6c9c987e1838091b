// Documents in memory, cut into tokens over one dictionary. Builds, logs and compactions gather them here.
#pragma once

#include "fts/analyzer/term_dictionary.h"
#include "fts/analyzer/word_boundaries.h"

namespace corvane {

// A longer term could not be read back from a snapshot file, so a longer word is passed over.
inline constexpr size_t kLongestTerm = 1 << 20;

// A document is known by its row's `_id`.
using DocumentIds = Vector<uint64_t>;

struct DocumentBatch {
  struct Ngram {
    uint32_t document;
    uint32_t term;
  };

  size_t size() const { return ids.size(); }
  // Makes room once instead of step by step.
  void expect_text(uint64_t text_bytes) { tokens.reserve(text_bytes / 4); }
  // Whether a document with so much text may be added. Normalising it can make it 11 times as long.
  bool has_room_for(uint64_t text_bytes) const { return terms.text_bytes() + 11 * text_bytes <= INT32_MAX; }
  // With what a merge needs beside it: measured as 270 bytes for a term and 16 for a token.
  uint64_t held_bytes() const {
    return 3 * terms.text_bytes() + 270 * terms.size() + 32 * ids.size() + 16 * (tokens.size() + ngrams.size());
  }
  std::span<const uint32_t> tokens_of(size_t document) const {
    const uint64_t begin = document == 0 ? 0 : token_ends[document - 1];
    return {tokens.data() + begin, token_ends[document] - begin};
  }

  TermDictionary terms;
  Vector<uint32_t> term_order;  // by the first document that has the term, then by its bytes: the order of term ids
  DocumentIds ids;              // one for each document
  Vector<uint64_t> token_ends;  // beside `ids`
  RawVector<uint32_t> tokens;   // a term's number + 1, or 0 between two fields
  Vector<Ngram> ngrams;         // terms that are no tokens, by ascending document; some may come twice
};

class Tokenizer {
 public:
  // Appends one document. Where there is no room for all of its text, the rest is passed over. `among_unicode`, also
  // plain text is cut at the word boundaries of Unicode.
  void add_document(DocumentBatch& batch, uint64_t id, std::span<const std::string_view> fields,
                    bool among_unicode = false);

 private:
  void add_ascii(DocumentBatch& batch, std::string_view text);
  void add_unicode(DocumentBatch& batch, std::string_view text);

  // Room that is used again for each text.
  std::string lower_;
  std::vector<std::string_view> words_;
  std::vector<char32_t> characters_;
  std::vector<CharacterClass> classes_;
  std::vector<size_t> offsets_;
};

}  // namespace corvane
