#include "fts/storage/token_store.h"

#include <numeric>

#include "base/parallel.h"
#include "fts/analyzer/fts_error.h"

namespace corvane {

Result<TokenStore> TokenStore::open(Bytes section) {
  constexpr std::string_view kTooLong = "CorvFTS index error: token record exceeds snapshot bounds";
  constexpr size_t kRecordHead = 12;
  ByteReader reader(section);
  const auto count = TRY(reader.read<uint64_t>("CorvFTS index error: truncated CorvFTS v3 metadata"));
  if (count > reader.remaining() / kRecordHead) return invalid_data(kTooLong);
  if (count >= UINT32_MAX) return damaged_index("more than ", UINT32_MAX - 1, " documents");

  TokenStore store;
  store.section_ = section;
  store.offsets_.resize(count + 1);
  store.ids_.resize(count);
  for (size_t i = 0; i < count; ++i) {
    store.offsets_[i] = reader.position();
    const Bytes head = TRY(reader.bytes(kRecordHead, kTooLong));
    store.ids_[i] = load<uint64_t>(head.data());
    if (i > 0 && store.ids_[i] <= store.ids_[i - 1]) return damaged_index("token records are not sorted");
    TRY(reader.items(load<uint32_t>(head.data() + 8), 4, kTooLong));
  }
  store.offsets_[count] = reader.position();
  if (!reader.at_end()) return damaged_index("unexpected bytes after token records");

  store.lengths_.resize(count);
  constexpr size_t kGrain = crossover(1 << 16);
  TRY(parallel_ranges(count, kGrain, [&](size_t begin, size_t end) -> Status {
    for (size_t i = begin; i < end; ++i) {
      const TokenSpan tokens = store.tokens(i);
      store.lengths_[i] = tokens.size() - tokens.count(0);
    }
    return {};
  }));
  store.total_tokens_ = std::accumulate(store.lengths_.begin(), store.lengths_.end(), uint64_t{0});
  if (count > 0 && store.ids_.back() - store.ids_.front() == count - 1) {
    store.first_id_ = store.ids_.front();
    store.ids_ = {};
  }
  return store;
}

size_t TokenStore::lower_bound(uint64_t id) const {
  if (!ids_.empty()) return std::ranges::lower_bound(ids_, id) - ids_.begin();
  return id <= first_id_ ? 0 : std::min<uint64_t>(id - first_id_, size());
}

std::optional<uint32_t> TokenStore::find(uint64_t wanted) const {
  const size_t position = lower_bound(wanted);
  if (position == size() || id(position) != wanted) return {};
  return position;
}

}  // namespace corvane
