#include "query/executor/windows/first_rows.h"

#include "testing.h"

namespace corvane {
namespace {

TEST_CASE("a sample tells how many rows come first in their partitions") {
  constexpr int64_t kRows = 1 << 15;
  struct Case {
    const char* partitions;
    int64_t (*partition_of)(int64_t row);
    uint64_t most;
    double first_rows;
  };
  const Case cases[] = {
      {"ten", [](int64_t row) { return row % 10; }, 3, 30},
      {"one for each row", [](int64_t row) { return row; }, 3, kRows},
      {"one for 16 rows in no order", [](int64_t row) { return row * 7919 % kRows / 16; }, 1, kRows / 16},
      {"one for 16 neighbours", [](int64_t row) { return row / 16; }, 1, kRows / 16},
      {"a large one, and one for each other row", [](int64_t row) { return row % 4 ? row : 0; }, 2, kRows * 3 / 4},
  };
  for (const Case& test : cases) {
    CAPTURE(test.partitions);
    Vector<int64_t> values(kRows);
    for (int64_t row = 0; row < kRows; ++row) values[row] = test.partition_of(row);
    const arrow::ArrayVector whole = {make_array(arrow::int64(), std::move(values))};
    const std::vector<arrow::ArrayVector> batches = {{whole[0]->Slice(0, 5)}, {whole[0]->Slice(5)}};
    const Expression key = Expression::column(0, arrow::int64());
    const double estimate = must(estimate_first_rows({&key, 1}, batches, 1024, test.most));
    CHECK(estimate > test.first_rows / 2);
    CHECK(estimate < test.first_rows * 2);
  }
}

}  // namespace
}  // namespace corvane
