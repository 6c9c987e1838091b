// Tests of one column against constants. Scans and expressions run the same ones, so that moving a condition into the
// scan cannot change its answer.
#pragma once

#include "data/arrays.h"
#include "data/bitmap.h"
#include "data/value.h"

namespace corvane {

enum class Comparison : uint8_t { Eq, NotEq, Lt, Le, Gt, Ge };

// A test compiled for a column's type: constants have become bounds of that type, so on integers `x > 2.5` is
// `x >= 3`. Numbers compare by true value, booleans as 0 and 1. The constants are of a kind that can meet the column:
// text beside a date or a number has been converted before; any other is invalid input. A constant that is NULL or
// NaN has SQL's meaning: `x IN (1, NULL)` is true or NULL.
class ColumnPredicate {
 public:
  static Result<ColumnPredicate> compare(const TypePtr& type, Comparison comparison, const Value& constant);
  static Result<ColumnPredicate> between(const TypePtr& type, const Value& low, const Value& high);
  static Result<ColumnPredicate> in_list(const TypePtr& type, std::span<const Value> constants);
  // Of an integer column; the values ascend, each once.
  static ColumnPredicate one_of(std::vector<int64_t> values);
  static ColumnPredicate like(std::string_view pattern);
  static ColumnPredicate is_null();
  // Holds for all keys of a join's build side, given in `pieces`, and for few other values. It must not be negated.
  // Null where it would cost more than it saves: for texts and floats, unless they are few.
  static std::optional<ColumnPredicate> among_keys(const TypePtr& type, std::span<const ArrayPtr> pieces);
  // The memory of a list of keys.
  size_t byte_size() const;

  ColumnPredicate negated() const;
  // One test for the values that pass both, where that is a range of numbers as both of them are.
  std::optional<ColumnPredicate> intersected(const ColumnPredicate& other) const;
  // Whether it tests integers, booleans, dates, timestamps or floats.
  bool is_of_numbers() const;
  bool is_number_range() const;
  // Whether it is `is_null`, negated or not.
  bool is_about_null() const { return !members_; }

  // A Boolean per row: NULL where the value is NULL or NaN, but for `is_null`. Dictionary-encoded text is tested once
  // per entry.
  Result<ArrayPtr> evaluate(const ArrayPtr& column) const;
  // The rows for which it is true.
  Result<Bitmap> passing(const arrow::Array& column) const;

  // False only when it is true for no value from `least` to `greatest`, nor for NULL.
  bool may_match(const Value& least, const Value& greatest) const;
  // True only when it is true for every value from `least` to `greatest`, NULL and NaN aside.
  bool must_match(const Value& least, const Value& greatest) const;
  // The integers for which it is true, ascending, where it names them one by one.
  std::optional<std::span<const int64_t>> listed_integers() const;

 private:
  enum class Truth : uint8_t { False, True, Unknown };
  struct Members;

  ColumnPredicate(std::shared_ptr<const Members> members, Truth inside, Truth outside)
      : members_(std::move(members)), inside_(inside), outside_(outside) {}

  // Every test is a set of values, one answer for those in it and one for the others.
  std::shared_ptr<const Members> members_;  // null for `is_null`
  Truth inside_;
  Truth outside_;
};

}  // namespace corvane
