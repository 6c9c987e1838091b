#include "query/executor/joins/partner_rules.h"

#include "base/parallel.h"
#include "data/array_value.h"
#include "data/predicates/mirrored.h"
#include "query/executor/aggregation/aggregation.h"

namespace corvane {
namespace {

// A condition on a pair that bounds a value of the build side.
std::optional<JoinBound> as_bound(const Expression& condition, const Join& join) {
  const int probe_width = join.probe_width;
  if (condition.is_random() || condition.has_subquery()) return std::nullopt;
  std::optional<ComparedValues> compared = condition.as_comparison();
  if (!compared || compared->comparison == Comparison::NotEq) return std::nullopt;
  const auto is_of_build = [&](const Expression& value) -> std::optional<bool> {
    const std::vector<int> columns = value.columns();
    if (columns.empty() || (columns.front() < probe_width && columns.back() >= probe_width)) return std::nullopt;
    return columns.front() >= probe_width;
  };
  auto& [left, comparison, right] = *compared;
  if (is_of_build(left) == false && is_of_build(right) == true) {
    std::swap(left, right);
    comparison = mirrored(comparison);
  }
  if (is_of_build(left) != true || is_of_build(right) != false) return std::nullopt;
  std::vector<int> own(left.columns().back() + 1);
  std::iota(own.begin(), own.end(), -probe_width);
  return JoinBound{left.remapped(own), comparison, std::move(right), condition.can_fail() && !join.may_fail_early};
}

bool fails_on_some(const Expression& value, const Batches& rows) {
  return value.can_fail() &&
         std::ranges::any_of(rows, [&](const BatchPtr& batch) { return !value.evaluate(batch).has_value(); });
}

}  // namespace

// The lists can be in the order of one value: that by which partners are wanted, or one with a lower and an upper bound.
// Bounds on another one are tested by its marks.
PartnerRules take_rules(Join& join, const Batches& build) {
  PartnerRules rules{.order = join.partner_order};
  std::vector<Expression> conditions;
  if (join.residual) conditions = join.residual->conjuncts();
  std::vector<std::optional<JoinBound>> bounds;
  for (const Expression& condition : conditions) {
    std::optional<JoinBound>& bound = bounds.emplace_back(as_bound(condition, join));
    if (bound && bound->is_hint && fails_on_some(bound->build, build)) bound.reset();
  }

  constexpr size_t kMostValues = 2;
  std::vector<Expression> values;
  if (!rules.order.empty()) values.push_back(rules.order[0].value);
  const auto is_chosen = [&](const std::optional<JoinBound>& bound) {
    return bound &&
           std::ranges::any_of(values, [&](const Expression& value) { return value.is_copy_of(bound->build); });
  };
  while (values.size() < kMostValues) {
    size_t most = 0;
    std::optional<Expression> best;
    for (const auto& bound : bounds) {
      if (!bound || is_chosen(bound)) continue;
      const size_t count = std::ranges::count_if(
          bounds, [&](const auto& other) { return other && other->build.is_copy_of(bound->build); });
      if (count > most) best = bound->build;
      most = std::max(most, count);
    }
    if (!best) break;
    values.push_back(std::move(*best));
  }

  std::vector<Expression> others;
  for (size_t i = 0; i < bounds.size(); ++i) {
    const bool is_taken = is_chosen(bounds[i]);
    if (!is_taken || bounds[i]->is_hint) others.push_back(conditions[i]);
    if (is_taken) rules.bounds.push_back(std::move(*bounds[i]));
  }
  // The lists are in the order of the first bound's value.
  std::ranges::stable_partition(rules.bounds,
                                [&](const JoinBound& bound) { return bound.build.is_copy_of(values[0]); });
  join.residual.reset();
  if (!others.empty()) join.residual = Expression::all_of(std::move(others));
  if (!join.residual) rules.most = join.most_partners;
  return rules;
}

Result<PartnerTests> tests_by_key(std::span<const Expression> sought, std::span<const arrow::ArrayVector> keys,
                                  MemoryReservation& reservation) {
  std::vector<std::optional<ColumnPredicate>> found(sought.size());
  TRY(parallel_for(sought.size(), [&](size_t key) -> Status {
    arrow::ArrayVector pieces;
    for (const arrow::ArrayVector& batch : keys) pieces.push_back(batch[key]);
    found[key] = ColumnPredicate::among_keys(sought[key].type(), pieces);
    return found[key] ? reservation.grow(found[key]->byte_size()) : Status();
  }));
  PartnerTests tests;
  for (size_t key = 0; key < sought.size(); ++key) {
    if (found[key]) tests.push_back({sought[key], *std::move(found[key])});
  }
  return tests;
}

Result<PartnerTests> tests_by_bound(const Join& join, bool of_probe, const SchemaPtr& schema, const Batches& rows,
                                    QueryContext& context) {
  struct Range {
    Expression sought;
    std::optional<int> low, high;  // which of the extremes
  };
  std::vector<Range> ranges;
  Aggregation extremes;
  for (const Expression& condition : join.residual ? join.residual->conjuncts() : std::vector<Expression>()) {
    const std::optional<JoinBound> bound = as_bound(condition, join);
    if (!bound) continue;
    const Expression &known = of_probe ? bound->build : bound->probe, &sought = of_probe ? bound->probe : bound->build;
    const Comparison comparison = of_probe ? mirrored(bound->comparison) : bound->comparison;
    const bool is_low = comparison == Comparison::Gt || comparison == Comparison::Ge;
    auto call = aggregate_call(is_low ? "MIN" : "MAX", {known});
    if (!call) continue;
    const auto end_of = [&](Range& range) -> std::optional<int>& { return is_low ? range.low : range.high; };
    auto range =
        std::ranges::find_if(ranges, [&](Range& other) { return other.sought.is_copy_of(sought) && !end_of(other); });
    if (range == ranges.end()) range = ranges.insert(range, Range{.sought = sought});
    end_of(*range) = static_cast<int>(extremes.calls.size());
    extremes.calls.push_back(std::move(*call));
  }
  PartnerTests tests;
  if (ranges.empty()) return tests;
  const SourcePtr source = aggregate(source_of(schema, rows), std::move(extremes), context);
  const Result<Batches> found = collect(*source, context);
  if (!found) return tests;  // a value that may fail is computed again where that matters
  for (const auto& [sought, low, high] : ranges) {
    const auto extreme = [&](int number) { return value_at(*(*found)[0]->column(number), 0); };
    const Value from = low ? TRY(extreme(*low)) : Value(), to = high ? TRY(extreme(*high)) : Value();
    ColumnPredicate test = TRY(low && high ? ColumnPredicate::between(sought.type(), from, to)
                               : low       ? ColumnPredicate::compare(sought.type(), Comparison::Ge, from)
                                           : ColumnPredicate::compare(sought.type(), Comparison::Le, to));
    tests.push_back({sought, std::move(test)});
  }
  return tests;
}

}  // namespace corvane
