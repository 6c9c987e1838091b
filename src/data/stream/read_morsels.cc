#include "data/stream/read_morsels.h"

#include <mutex>

#include "base/parallel.h"

namespace corvane {

Status read_morsels(std::vector<Batches>& morsels, FunctionRef<Status(size_t morsel)> read) {
  std::vector<uint8_t> is_read(morsels.size());
  Status status = parallel_for(morsels.size(), [&](size_t morsel) -> Status {
    TRY(read(morsel));
    is_read[morsel] = true;
    return {};
  });
  if (!status) morsels.resize(std::ranges::find(is_read, false) - is_read.begin());
  return status;
}

Result<size_t> read_what_fits(size_t count, const QueryMemoryBudget& budget, FunctionRef<Status(size_t)> read) {
  const uint64_t most = budget.half_full();
  std::mutex mutex;
  size_t begun = 0, end = count;
  // Calls begin in order, but may come to the question out of it. No morsel is left out before one that is read.
  const auto may_begin = [&](size_t morsel) {
    const std::lock_guard lock(mutex);
    if (morsel > 0 && morsel >= begun && budget.charged() > most) end = std::min(end, morsel);
    if (morsel >= end) return false;
    begun = std::max(begun, morsel + 1);
    return true;
  };
  TRY(parallel_for(count, [&](size_t morsel) { return may_begin(morsel) ? read(morsel) : Status(); }));
  return end;
}

}  // namespace corvane
