// The measures of how far apart two vectors are, and how they rank.
//
// A *score* is what rows are ranked by: the smaller, the nearer. L2 is ranked by its square; inner products and the
// cosine similarity are negated. NaN ranks last by every metric, and is always the same NaN.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace corvane {

enum class DistanceMetric : uint8_t {
  L2,
  L2Squared,
  L1,
  LInf,  // passes over a difference that is NaN
  InnerProduct,
  NegativeInnerProduct,
  CosineSimilarity,  // 0 when either vector has no length
  CosineDistance,    // 1 minus the cosine similarity, from 0 to 2
};

// As searches name it, in any letter case.
std::optional<DistanceMetric> parse_distance_metric(std::string_view name);

// The distance that a search reports for a score. An inner product stays negated.
float reported_distance(DistanceMetric metric, float score);
// The value that the metric's SQL function returns for a score.
float function_value(DistanceMetric metric, float score);

}  // namespace corvane
