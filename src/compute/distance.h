// How far apart two vectors are.
#pragma once

#include <cstdint>
#include <span>

namespace corvane {

enum class DistanceMetric : uint8_t {
  L2,
  L2Squared,
  L1,
  LInf,  // passes over a difference that is NaN
  InnerProduct,
  NegativeInnerProduct,
  CosineSimilarity,  // 0 when either vector has no length
  CosineDistance,    // 1 minus that, from 0 to 2
};

// In single precision. The vectors have the same dimension.
float distance(DistanceMetric metric, std::span<const float> a, std::span<const float> b);

}  // namespace corvane
