// Tests of one column against constants. Scans and expressions run the same ones, so that moving a condition into the
// scan cannot change its answer.
#pragma once

#include "data/arrays.h"
#include "data/value.h"

namespace corvane {

enum class Comparison : uint8_t { Eq, NotEq, Lt, Le, Gt, Ge };

// A test compiled for a column's type: constants have become bounds of that type, so on integers `x > 2.5` is
// `x >= 3`. Numbers compare by true value, booleans as 0 and 1. The constants are of a kind that can meet the column:
// text beside a date or a number has been converted before.
class ColumnTest {
 public:
  static Result<ColumnTest> compare(const TypePtr& type, Comparison comparison, const Value& constant);
  static Result<ColumnTest> between(const TypePtr& type, const Value& low, const Value& high);
  static Result<ColumnTest> in_list(const TypePtr& type, std::span<const Value> constants);
  static ColumnTest like(std::string_view pattern);
  static ColumnTest is_null();

  ColumnTest negated() const;

  // A Boolean per row: NULL where the value is NULL or NaN, but for `is_null`. Coded text is tested once per entry.
  Result<ArrayPtr> evaluate(const ArrayPtr& column) const;
};

}  // namespace corvane
