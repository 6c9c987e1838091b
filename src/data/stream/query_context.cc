#include "data/stream/query_context.h"

#include <chrono>

#include "base/environment.h"
#include "base/exit.h"
#include "base/idle_memory.h"
#include "base/numbers.h"
#include "base/unicode.h"

namespace corvane {
namespace {

// The allocators may keep what a query has charged; less is not worth giving back.
constexpr uint64_t kMuchMemory = 4 << 20;

// Enough for the batches that all threads have in work, however little a query may keep.
constexpr uint64_t kLeastForTexts = 128 << 20;

}  // namespace

Status QueryMemoryBudget::charge(uint64_t bytes) {
  uint64_t before = charged_.load(std::memory_order_relaxed);
  uint64_t total;
  do {
    if (__builtin_add_overflow(before, bytes, &total)) total = UINT64_MAX;
    if (limit_ != 0 && total > limit_) {
      return fail(ErrorKind::OutOfMemory, "query memory budget exceeded: operator state would use ", total, " bytes (",
                  before, " already charged, limit ", limit_,
                  "); increase CORV_QUERY_MEMORY_MB or reduce the result size / group cardinality");
    }
  } while (!charged_.compare_exchange_weak(before, before + bytes, std::memory_order_relaxed));
  if (total > kMuchMemory) note_much_memory();
  return {};
}

uint64_t query_memory_limit_from_env() {
  const std::string setting = environment_variable("CORV_QUERY_MEMORY_MB").value_or("");
  const uint64_t megabytes = parse_unsigned(trim(setting)).value_or(1024);
  return megabytes > (UINT64_MAX >> 20) ? UINT64_MAX : megabytes << 20;
}

QueryContext::QueryContext()
    : budget(query_memory_limit_from_env()),
      texts(budget.limit() == 0 ? 0 : std::max(budget.limit(), kLeastForTexts)),
      now(std::chrono::system_clock::now().time_since_epoch() / std::chrono::microseconds(1)) {}

Status QueryContext::check_cancelled() const {
  if (is_exiting() || (cancelled && cancelled->load(std::memory_order_relaxed)))
    return fail(ErrorKind::Interrupted, "query cancelled");
  return {};
}

const Value* QueryContext::find_variable(std::string_view name) const {
  if (!variables) return nullptr;
  const auto found = variables->find(unicode_lower(name));
  return found == variables->end() ? nullptr : &found->second;
}

}  // namespace corvane
