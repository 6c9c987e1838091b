// Scores stored vectors against query vectors. SQL functions and searches share it, and so agree to the last bit.
//
// A score is that of the floats which `decode_quantized_vector` gives. Bit1 and TurboQuant are scored by their codes,
// which is the same up to rounding. No score depends on the processor, nor on the rows and queries scored beside it.
#pragma once

#include <atomic>

#include "compute/distance_metric.h"
#include "data/vector_codec.h"

namespace corvane {

// The rows of an array that hold a vector, and where each lies.
struct VectorRows {
  Selection rows;
  Vector<const uint8_t*> payloads;      // beside `rows`
  Vector<std::atomic<float>*> squares;  // the same, where they are remembered (data/vector_squares.h); else empty
};

// The rows of `vectors` that hold a vector of this `dimension`. It is a `VectorType` array, or has binaries, of which those
// count that are as long as so many packed floats.
VectorRows find_vectors(const arrow::Array& vectors, uint32_t dimension);

// The metric's SQL function for two vectors of one dimension.
float distance(DistanceMetric metric, std::span<const float> a, std::span<const float> b);

// Immutable, so threads may share it.
class VectorScorer {
 public:
  // For stored vectors of `codec`. `queries` holds one or more vectors, one behind the other.
  VectorScorer(DistanceMetric metric, VectorCodec codec, uint32_t dimension, std::span<const float> queries);

  size_t query_count() const { return squares_.size(); }

  // scores[query * row count + row], as distance_metric.h describes them.
  Status score(const VectorRows& vectors, float* scores) const;

 private:
  const float* query(size_t index) const { return &queries_[index * dimension_]; }
  Status decode(const uint8_t* payload, std::span<float> out) const;
  // Turns the sums of a row's codes with some queries, `stride` floats apart, into those of the vector.
  Status decode_sums(const VectorRows& vectors, size_t row, size_t first_query, size_t queries, float* sums,
                     float& square) const;

  DistanceMetric metric_;
  VectorCodec codec_;
  uint32_t dimension_;
  size_t coordinates_;  // in each sum
  std::vector<float> queries_;
  std::vector<float> summed_queries_;  // as the sums take them
  std::vector<float> squares_;         // the product of each query with itself
};

}  // namespace corvane
