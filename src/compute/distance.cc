#include "compute/distance.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

namespace corvane {
namespace {

using Floats = std::span<const float>;

// `combine` over `term(a[i], b[i])`. The compiler may not reorder a sum of floats, so the lanes are written out.
float reduce(Floats a, Floats b, auto term, auto combine) {
  constexpr size_t kLanes = 16;
  float lanes[kLanes] = {};
  size_t i = 0;
  for (; i + kLanes <= a.size(); i += kLanes) {
#pragma GCC unroll 1
    for (size_t lane = 0; lane < kLanes; ++lane) lanes[lane] = combine(lanes[lane], term(a[i + lane], b[i + lane]));
  }
  float result = i > 0 ? std::accumulate(lanes, lanes + kLanes, 0.0f, combine) : 0;
  for (; i < a.size(); ++i) result = combine(result, term(a[i], b[i]));
  return result;
}

constexpr auto kGap = [](float x, float y) { return std::abs(x - y); };
constexpr auto kSquaredGap = [](float x, float y) { return (x - y) * (x - y); };
constexpr auto kLarger = [](float largest, float value) { return value > largest ? value : largest; };

float inner_product(Floats a, Floats b) { return reduce(a, b, std::multiplies(), std::plus()); }

float cosine_similarity(Floats a, Floats b) {
  const double squared_norms = static_cast<double>(inner_product(a, a)) * inner_product(b, b);
  return squared_norms == 0 ? 0 : static_cast<float>(inner_product(a, b) / std::sqrt(squared_norms));
}

}  // namespace

float distance(DistanceMetric metric, Floats a, Floats b) {
  switch (metric) {
    case DistanceMetric::L2:
      return std::sqrt(reduce(a, b, kSquaredGap, std::plus()));
    case DistanceMetric::L2Squared:
      return reduce(a, b, kSquaredGap, std::plus());
    case DistanceMetric::L1:
      return reduce(a, b, kGap, std::plus());
    case DistanceMetric::LInf:
      return reduce(a, b, kGap, kLarger);
    case DistanceMetric::InnerProduct:
      return inner_product(a, b);
    case DistanceMetric::NegativeInnerProduct:
      return -inner_product(a, b);
    case DistanceMetric::CosineSimilarity:
      return cosine_similarity(a, b);
    case DistanceMetric::CosineDistance:
      return std::clamp(1 - cosine_similarity(a, b), 0.0f, 2.0f);
  }
  __builtin_unreachable();
}

}  // namespace corvane
