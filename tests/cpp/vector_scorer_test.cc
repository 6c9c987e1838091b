#include "compute/vector_scorer.h"

#include "testing.h"

namespace corvane {

TEST_CASE("scores have the same bits on every processor, whatever is scored beside them") {
  uint32_t checksum = 0, state = 1;
  const auto next = [&] { return static_cast<int32_t>(state = state * 1664525 + 1013904223) * 0x1p-30f; };
  for (const uint32_t dimension : {1, 3, 16, 37, 100}) {
    std::vector<float> queries(5 * dimension), vector(dimension);
    std::ranges::generate(queries, next);
    for (uint8_t codec = 0; codec <= 8; ++codec) {
      ByteWriter payloads;
      for (int row = 0; row < 11; ++row) {
        std::ranges::generate(vector, next);
        REQUIRE(encode_quantized_vector(VectorCodec(codec), vector, payloads));
      }
      VectorRows rows;
      for (uint32_t row = 0; row < 11; ++row) {
        rows.rows.push_back(row);
        rows.payloads.push_back(&payloads.view()[row * payloads.size() / 11]);
      }
      for (uint8_t metric = 0; metric < 8; ++metric) {
        std::vector<float> together(5 * 11), alone(5 * 11);
        REQUIRE(
            VectorScorer(DistanceMetric(metric), VectorCodec(codec), dimension, queries).score(rows, together.data()));
        for (size_t query = 0; query < 5; ++query) {
          const std::span wanted = std::span(queries).subspan(query * dimension, dimension);
          REQUIRE(VectorScorer(DistanceMetric(metric), VectorCodec(codec), dimension, wanted)
                      .score(rows, &alone[query * 11]));
        }
        CHECK(together == alone);
        checksum = crc32({reinterpret_cast<const uint8_t*>(alone.data()), alone.size() * sizeof(float)}, checksum);
      }
    }
  }
  CHECK(checksum == 3705514335);
}

}  // namespace corvane
