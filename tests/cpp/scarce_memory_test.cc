// Arrow's pool without memory for a moment. `main` has it take its memory from `posix_memalign`.
#include <arrow/memory_pool.h>

#include <atomic>
#include <cerrno>

#include "base/caught.h"
#include "query/executor/session.h"
#include "storage/engine/database.h"
#include "testing.h"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
namespace {
constinit std::atomic<int64_t> allocations_left = -1;
}

extern "C" [[gnu::visibility("default")]] int posix_memalign(void** place, size_t alignment, size_t size) noexcept {
  if (allocations_left >= 0 && allocations_left-- == 0) return ENOMEM;
  *place = aligned_alloc(alignment, size);
  return *place ? 0 : ENOMEM;
}

namespace corvane {
namespace {

TEST_CASE("a statement that gets no memory fails, and does not end the process") {
  REQUIRE(arrow::default_memory_pool()->backend_name() == "system");
  const TemporaryDirectory directory;
  Session session({.root = directory.path, .directory = directory.path});
  must(
      session.execute_sql("WITH RECURSIVE n(v) AS (SELECT 1 UNION ALL SELECT v + 1 FROM n WHERE v < 100) "
                          "CREATE TABLE t AS SELECT CONCAT('text ', x.v % 7) AS s FROM n x, n y"));
  const std::string file = directory.path / "t.parquet";
  for (const std::string& sql : {std::string("SELECT UPPER(s) AS u, COUNT(*) FROM t GROUP BY UPPER(s)"),
                                 concat("COPY t TO '", file, "'"), concat("SELECT DISTINCT s FROM '", file, "'")}) {
    CAPTURE(sql);
    bool has_failed = true;
    for (int64_t number = 0; has_failed; ++number) {
      allocations_left = number;
      const auto answer = caught([&] { return session.execute_sql(sql); });
      has_failed = allocations_left.exchange(-1) < 0;
      CHECK((answer || has_failed));
    }
  }
  must(close_database(directory.path));
}

}  // namespace
}  // namespace corvane
#endif
