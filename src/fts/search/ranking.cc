#include "fts/search/ranking.h"

#include <cmath>
#include <tuple>

#include "base/check.h"

namespace corvane {
namespace {

constexpr size_t kBlock = 1024;

uint64_t count_visible(const Postings& postings, const SharedBitmap& hidden) {
  if (hidden.empty()) return postings.documents.size();
  return std::ranges::count_if(postings.documents, [&](uint32_t document) { return !hidden.contains(document); });
}

// Where a term stands in the sum of a score: by layer and number, but among the changes of a transaction by its first
// document. The log of the table numbers them so, and COMMIT leaves the digits of a score as they are.
using TermOrder = std::tuple<size_t, uint64_t, std::string_view>;

TermOrder order_in(const FtsIndex::Version& index, size_t layer, const Postings& postings, std::string_view text) {
  if (layer < index.first_own_layer) return {layer, postings.term_id, {}};
  const std::unique_ptr<LayerReader> reader = index.read(layer);
  uint64_t first = UINT64_MAX;
  for (const uint32_t document : postings.documents) {
    if (!index.hidden_in(layer).contains(document)) first = std::min(first, reader->id(document));
  }
  return {layer, first, text};
}

// How often each of `documents` has the term.
void find_frequencies(const Postings& postings, std::span<const uint32_t> documents, float* frequencies) {
  if (!postings.by_document.empty()) {
    for (size_t i = 0; i < documents.size(); ++i) frequencies[i] = postings.by_document[documents[i]];
    return;
  }
  const RawVector<uint32_t>& all = postings.documents;
  size_t at = std::ranges::lower_bound(all, documents[0]) - all.begin();
  for (size_t i = 0; i < documents.size(); ++i) {
    while (at < all.size() && all[at] < documents[i]) ++at;
    frequencies[i] = at < all.size() && all[at] == documents[i] ? postings.frequencies[at] : 0;
  }
}

}  // namespace

Result<Ranking> Ranking::of(const FtsIndex::Version& index, std::span<const std::string> terms) {
  const auto documents = static_cast<float>(std::max<uint64_t>(index.documents, 1));
  Ranking ranking;
  ranking.average_length_ = std::max(static_cast<float>(index.tokens) / documents, 1.0F);

  std::vector<std::pair<TermOrder, Term>> ordered;
  for (const std::string& text : terms) {
    std::pair<TermOrder, Term> term;
    uint64_t holders = 0;
    for (size_t layer = 0; layer < index.layer_count(); ++layer) {
      term.second.postings.push_back(TRY(index.read(layer)->postings(text, true)));
      const Postings& postings = *term.second.postings.back();
      holders += count_visible(postings, index.hidden_in(layer));
      if (term.first == TermOrder() && postings.term_id != 0) term.first = order_in(index, layer, postings, text);
    }
    if (holders == 0) continue;
    const auto df = static_cast<float>(holders);
    term.second.idf = std::log((documents - df + 0.5F) / (df + 0.5F) + 1.0F);
    ordered.push_back(std::move(term));
  }
  std::ranges::sort(ordered, {}, [](const auto& term) { return term.first; });
  for (auto& [order, term] : ordered) ranking.terms_.push_back(std::move(term));
  return ranking;
}

void Ranking::score(size_t layer, const uint32_t* lengths, std::span<const uint32_t> documents, size_t begin,
                    std::span<float> scores) const {
  DCHECK(begin + scores.size() <= documents.size());
  float norms[kBlock], found[kBlock];
  for (size_t first = 0; first < scores.size(); first += kBlock) {
    const std::span<float> sums = scores.subspan(first, std::min(kBlock, scores.size() - first));
    const std::span<const uint32_t> block = documents.subspan(begin + first, sums.size());
    for (size_t i = 0; i < block.size(); ++i) {
      norms[i] = (static_cast<float>(lengths[block[i]]) * 0.75F / average_length_ + 0.25F) * 1.2F;
    }
    std::ranges::fill(sums, 0.0F);
    for (const Term& term : terms_) {
      const Postings& postings = *term.postings[layer];
      const float* frequencies = found;
      if (documents.data() == postings.documents.data()) {
        frequencies = postings.frequencies.data() + begin + first;
      } else {
        find_frequencies(postings, block, found);
      }
      for (size_t i = 0; i < block.size(); ++i) {
        sums[i] += term.idf * frequencies[i] * 2.2F / (norms[i] + frequencies[i]);
      }
    }
  }
}

}  // namespace corvane
