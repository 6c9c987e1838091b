#include "data/stream/read_morsels.h"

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

}  // namespace corvane
