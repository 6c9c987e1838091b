#include "fts/search/document_set.h"

#include <algorithm>

#include "base/check.h"

namespace corvane {

DocumentSet::DocumentSet(DocumentIds ids) : ids_(std::move(ids)) {
  constexpr uint64_t kBitsPerId = 64;  // as many as the id itself takes
  DCHECK(std::ranges::adjacent_find(ids_, std::greater_equal()) == ids_.end());
  if (ids_.empty()) return;
  const uint64_t words = (ids_.back() - ids_.front()) / 64 + 1;
  if (words > ids_.size() * (kBitsPerId / 64)) return;
  bits_.resize(words);
  for (const uint64_t id : ids_) bits_[(id - ids_.front()) / 64] |= uint64_t{1} << (id - ids_.front()) % 64;
}

bool DocumentSet::contains_sparse(uint64_t id) const { return std::ranges::binary_search(ids_, id); }

bool DocumentSet::meets(uint64_t least, uint64_t greatest) const {
  const auto first = std::ranges::lower_bound(ids_, least);
  return first != ids_.end() && *first <= greatest;
}

void DocumentScores::look_up(std::span<const uint64_t> wanted, float* out) const {
  size_t at = ids.size();  // where the last id stands, or would stand
  for (size_t i = 0; i < wanted.size(); ++i) {
    if (at < ids.size() && ids[at] < wanted[i]) ++at;
    const bool near = at < ids.size() && ids[at] >= wanted[i] && (at == 0 || ids[at - 1] < wanted[i]);
    if (!near) at = std::ranges::lower_bound(ids, wanted[i]) - ids.begin();
    out[i] = at < ids.size() && ids[at] == wanted[i] ? scores[at] : 0.0F;
  }
}

}  // namespace corvane
