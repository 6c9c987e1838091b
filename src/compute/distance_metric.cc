#include "compute/distance_metric.h"

#include <algorithm>
#include <cmath>

#include "base/unicode.h"

namespace corvane {
namespace {

struct MetricName {
  std::string_view name;
  DistanceMetric metric;
};

using enum DistanceMetric;

// clang-format off
constexpr MetricName kNames[] = {
    {"L2", L2}, {"EUCLIDEAN", L2}, {"L2_DISTANCE", L2}, {"ARRAY_DISTANCE", L2},
    {"L2_SQUARED", L2Squared}, {"SQUARED_L2", L2Squared},
    {"L1", L1}, {"MANHATTAN", L1}, {"L1_DISTANCE", L1},
    {"LINF", LInf}, {"CHEBYSHEV", LInf}, {"LINF_DISTANCE", LInf},
    {"DOT", InnerProduct}, {"INNER_PRODUCT", InnerProduct}, {"ARRAY_INNER_PRODUCT", InnerProduct},
    {"NEG_INNER_PRODUCT", NegativeInnerProduct}, {"NEGATIVE_INNER_PRODUCT", NegativeInnerProduct},
    {"ARRAY_NEGATIVE_INNER_PRODUCT", NegativeInnerProduct},
    {"COSINE_SIMILARITY", CosineSimilarity}, {"ARRAY_COSINE_SIMILARITY", CosineSimilarity},
    {"COSINE", CosineDistance}, {"COSINE_DISTANCE", CosineDistance}, {"ARRAY_COSINE_DISTANCE", CosineDistance},
};
// clang-format on

}  // namespace

std::optional<DistanceMetric> parse_distance_metric(std::string_view name) {
  std::string upper;
  append_upper(upper, name);
  const auto* found = std::ranges::find(kNames, upper, &MetricName::name);
  return found == std::end(kNames) ? std::nullopt : std::optional(found->metric);
}

float reported_distance(DistanceMetric metric, float score) {
  if (std::isnan(score)) return score;
  return metric == L2 ? std::sqrt(score) : metric == CosineSimilarity ? -score : score;
}

float function_value(DistanceMetric metric, float score) {
  return metric == InnerProduct && !std::isnan(score) ? -score : reported_distance(metric, score);
}

}  // namespace corvane
