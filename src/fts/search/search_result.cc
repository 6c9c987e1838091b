#include "fts/search/search_result.h"

#include <algorithm>

namespace corvane {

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
