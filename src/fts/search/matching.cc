#include "fts/search/matching.h"

#include "base/parallel.h"

namespace corvane {
namespace {

// The documents of `few` that are also in `many`, which are those with a number in `by_document` unless that is empty.
DocumentNumbers intersection(std::span<const uint32_t> few, std::span<const uint32_t> many,
                             std::span<const uint8_t> by_document) {
  constexpr size_t kSearchFrom = 32;  // times as many: then searching beats stepping through
  DocumentNumbers both(few.size());
  size_t count = 0;
  if (!by_document.empty()) {
    for (const uint32_t document : few) {
      both[count] = document;
      count += by_document[document] != 0;
    }
  } else if (many.size() / kSearchFrom > few.size()) {
    for (const uint32_t document : few) {
      size_t step = 1;
      while (step < many.size() && many[step] < document) step *= 2;
      const auto near = many.subspan(step / 2, std::min(step + 1, many.size()) - step / 2);
      many = many.subspan(step / 2 + (std::ranges::lower_bound(near, document) - near.begin()));
      if (many.empty()) break;
      both[count] = document;
      count += many.front() == document;
    }
  } else {
    // Without branches, since no processor can foresee them.
    for (size_t i = 0, j = 0; i < few.size() && j < many.size();) {
      const uint32_t a = few[i], b = many[j];
      both[count] = a;
      count += a == b;
      i += a <= b;
      j += b <= a;
    }
  }
  both.resize(count);
  return both;
}

class Evaluation {
 public:
  Evaluation(const LayerReader& layer, const SharedBitmap& hidden) : layer_(layer), hidden_(hidden) {}

  Result<DocumentNumbersPtr> evaluate(const FtsQuery& query) const {
    DocumentNumbersPtr found;
    for (const FtsGroup& group : query.groups) {
      DocumentNumbersPtr of_group = TRY(evaluate(group));
      found = found ? either(*found, *of_group) : std::move(of_group);
    }
    if (!found) return std::make_shared<DocumentNumbers>();
    if (!hidden_.empty()) {
      found = TRY(filtered(*found, [&](size_t i) { return !hidden_.contains((*found)[i]); }));
    }
    return found;
  }

 private:
  struct TermDocuments {
    DocumentNumbersPtr documents;
    std::span<const uint8_t> by_document;  // as in `Postings`
  };

  Result<DocumentNumbersPtr> evaluate(const FtsGroup& group) const {
    DocumentNumbersPtr found = TRY(all_terms(group.wanted));
    for (const FtsClause& clause : group.wanted) {
      if (!clause.phrases.empty() && !found->empty()) found = TRY(with_phrase(*found, clause.phrases));
    }
    for (const FtsClause& clause : group.excluded) {
      const DocumentNumbersPtr unwanted = TRY(all_terms({&clause, 1}));
      if (unwanted->empty()) continue;
      const auto rest = std::make_shared<DocumentNumbers>();
      std::ranges::set_difference(*found, *unwanted, std::back_inserter(*rest));
      found = rest;
    }
    return found;
  }

  // The documents that have every term of `clauses`.
  Result<DocumentNumbersPtr> all_terms(std::span<const FtsClause> clauses) const {
    std::vector<TermDocuments> sets;
    for (const FtsClause& clause : clauses) {
      for (const std::vector<std::string>& words : clause.terms) {
        sets.push_back(TRY(any_term(words)));
        if (sets.back().documents->empty()) return sets.back().documents;
      }
    }
    std::ranges::sort(sets, {}, [](const TermDocuments& set) { return set.documents->size(); });
    DocumentNumbersPtr found = sets[0].documents;
    for (size_t i = 1; i < sets.size() && !found->empty(); ++i) {
      found = std::make_shared<DocumentNumbers>(intersection(*found, *sets[i].documents, sets[i].by_document));
    }
    return found;
  }

  // The documents that have one of `words` or more.
  Result<TermDocuments> any_term(std::span<const std::string> words) const {
    TermDocuments found;
    for (const std::string& word : words) {
      const PostingsPtr postings = TRY(layer_.postings(word, false));
      const DocumentNumbersPtr documents(postings, &postings->documents);
      if (words.size() == 1) return TermDocuments(documents, postings->by_document);
      found.documents = found.documents ? either(*found.documents, *documents) : documents;
    }
    if (!found.documents) found.documents = std::make_shared<DocumentNumbers>();
    return found;
  }

  static DocumentNumbersPtr either(const DocumentNumbers& a, const DocumentNumbers& b) {
    auto both = std::make_shared<DocumentNumbers>(a.size() + b.size());
    both->resize(std::ranges::set_union(a, b, both->begin()).out - both->begin());
    return both;
  }

  // The documents that have one of `phrases` or more.
  Result<DocumentNumbersPtr> with_phrase(const DocumentNumbers& documents,
                                         std::span<const std::vector<std::string>> phrases) const {
    std::vector<std::vector<TermSet>> known;
    for (const std::vector<std::string>& words : phrases) {
      std::vector<TermSet> sets;
      for (const std::string& word : words) sets.emplace_back(layer_.term_ids(word));
      if (std::ranges::none_of(sets, &TermSet::empty)) known.push_back(std::move(sets));
    }
    if (known.empty()) return std::make_shared<DocumentNumbers>();
    constexpr size_t kAhead = 16;
    return filtered(documents, [&](size_t i) {
      layer_.prefetch_tokens(documents[std::min(i + kAhead, documents.size() - 1)]);
      const TokenSpan tokens = layer_.tokens(documents[i]);
      return std::ranges::any_of(known, [&](const auto& phrase) { return tokens.contains(phrase); });
    });
  }

  // The documents for whose place `keep` is true.
  Result<DocumentNumbersPtr> filtered(const DocumentNumbers& documents, auto keep) const {
    const size_t grain = layer_.is_snapshot() ? 1 << 13 : std::max<size_t>(documents.size(), 1);
    std::vector<DocumentNumbers> kept((documents.size() + grain - 1) / grain);
    TRY(parallel_ranges(documents.size(), grain, [&](size_t begin, size_t end) -> Status {
      DocumentNumbers& out = kept[begin / grain];
      for (size_t i = begin; i < end; ++i) {
        if (keep(i)) out.push_back(documents[i]);
      }
      return {};
    }));
    auto all = std::make_shared<DocumentNumbers>();
    for (const DocumentNumbers& part : kept) all->insert(all->end(), part.begin(), part.end());
    return all;
  }

  const LayerReader& layer_;
  const SharedBitmap& hidden_;
};

}  // namespace

Result<DocumentNumbersPtr> evaluate_query(const LayerReader& layer, const SharedBitmap& hidden, const FtsQuery& query) {
  return Evaluation(layer, hidden).evaluate(query);
}

}  // namespace corvane
