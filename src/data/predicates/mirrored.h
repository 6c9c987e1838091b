#pragma once

#include <utility>

#include "data/predicates/column_predicate.h"

namespace corvane {

// The comparison with its sides exchanged: `5 < x` is `x > 5`.
constexpr Comparison mirrored(Comparison comparison) {
  using enum Comparison;
  constexpr Comparison kMirrors[] = {Eq, NotEq, Gt, Ge, Lt, Le};
  return kMirrors[std::to_underlying(comparison)];
}

}  // namespace corvane
