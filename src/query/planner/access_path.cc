#include "query/planner/access_path.h"

#include <cmath>

#include "data/predicates/column_predicate.h"
#include "query/parser/classify.h"
#include "storage/on_demand/format/zone_map.h"

namespace corvane {
namespace {

using enum QueryRouteKind;

constexpr double kRowsWithoutStatistics = 10'000;

bool compares_column_with_literal(const expr::BinaryOp& comparison) {
  const SqlExpr &left = *comparison.left, &right = *comparison.right;
  return (left.is<expr::Column>() && right.is<expr::Literal>()) ||
         (left.is<expr::Literal>() && right.is<expr::Column>());
}

// The columns that a condition compares with constants, and the share of the rows that it keeps by rules of thumb.
struct ConditionProfile {
  Names equality_columns, range_columns;
  double share = 1;
  bool has_or = false;

  void add(const SqlExpr& condition) {
    using enum BinaryOperator;
    if (const auto* in = condition.get_if<expr::In>()) {
      equality_columns.push_back(in->column);
      share *= std::min(0.01 * in->values.size(), 0.5);
    } else if (const auto* between = condition.get_if<expr::Between>()) {
      range_columns.push_back(between->column);
      share *= 0.2;
    }
    const auto* binary = condition.get_if<expr::BinaryOp>();
    if (!binary) return;
    if (binary->op == And || binary->op == Or) {
      add(*binary->left);
      add(*binary->right);
      if (binary->op == Or) {
        has_or = true;
        share = std::min(2 * share, 1.0);
      }
    } else if (compares_column_with_literal(*binary)) {
      const auto* left = binary->left->get_if<expr::Column>();
      const std::string& column = left ? left->name : binary->right->get_if<expr::Column>()->name;
      if (binary->op == Eq) {
        equality_columns.push_back(column);
        share *= 0.01;
      } else if (binary->op >= Lt && binary->op <= Ge) {
        range_columns.push_back(column);
        share *= 0.3;
      }
    }
  }
};

// What the zone maps say of `column BETWEEN low AND high`.
struct ZoneMapEstimate {
  uint64_t kept_rows = 0;
  uint32_t kept_groups = 0, groups = 0;
};

std::optional<ZoneMapEstimate> estimate_by_zone_maps(const TableSnapshot& table, const SqlExpr& condition) {
  const auto* between = condition.get_if<expr::Between>();
  const std::optional<size_t> column =
      between && !between->negated ? table.schema()->column_index(between->column) : std::nullopt;
  const auto *low = column ? between->low->get_if<expr::Literal>() : nullptr,
             *high = column ? between->high->get_if<expr::Literal>() : nullptr;
  if (!low || !high || !low->value.is_number() || !high->value.is_number()) return std::nullopt;
  const TypePtr type = logical_type(table.arrow_schema()->field(static_cast<int>(*column) + 1)->type());
  const Result<ColumnPredicate> range = ColumnPredicate::between(type, low->value, high->value);
  if (!range) return std::nullopt;
  ZoneMapEstimate estimate;
  for (size_t index = 0; index < table.segment_count(); ++index) {
    const RowGroupPtr& group = table.segment(index).group();
    if (!group) continue;
    const auto extremes = zone_extremes(group->entry().zone_map, *column, table.schema()->columns[*column].type);
    if (!extremes) return std::nullopt;
    ++estimate.groups;
    if (!range->may_match(extremes->first, extremes->second)) continue;
    ++estimate.kept_groups;
    estimate.kept_rows += group->entry().rows;
  }
  return estimate.groups > 0 ? std::optional(estimate) : std::nullopt;
}

bool contains(const Names& names, std::string_view name) { return std::ranges::count(names, name) > 0; }

bool has_index(const IndexCatalog& indexes, std::string_view column, bool for_range) {
  return std::ranges::any_of(indexes, [&](const IndexMeta& index) {
    return index.columns.size() == 1 && index.columns[0] == column && (!for_range || index.kind == IndexKind::BTree);
  });
}

// How many of its columns, from the first on, are in `names`.
size_t leading_columns(const IndexMeta& index, const Names& names) {
  return std::ranges::find_if_not(index.columns, [&](const std::string& column) { return contains(names, column); }) -
         index.columns.begin();
}

IndexAccessPlan plan_index_access(const SqlExpr& condition, const IndexCatalog& indexes,
                                  const std::optional<CompositeMatch>& match) {
  IndexAccessPlan plan;
  collect_index_terms(condition, plan.terms);
  Names equal, indexed;
  for (const IndexTerm& term : plan.terms) {
    if (std::holds_alternative<lookup::Eq>(term.lookup)) equal.push_back(term.column);
    if (has_index(indexes, term.column, false)) indexed.push_back(term.column);
  }
  if (match) {
    plan.composite = match->index.columns;
    std::ranges::copy(*plan.composite, std::back_inserter(indexed));
  }
  const bool is_matched = match && leading_columns(match->index, equal) == plan.composite->size();
  const bool is_served = is_fully_indexed(condition, indexed);
  plan.covering_scan = is_served && (!match || is_matched);
  plan.skip_residual_filter = is_served && is_matched;
  return plan;
}

PlanCandidate composite_candidate(const CompositeMatch& match) {
  const Names& columns = match.index.columns;
  const size_t equal = match.equal_columns;
  const auto named = [&](std::string_view kind, size_t count) {
    return concat(kind, "(", join(Names(columns.begin(), columns.begin() + count), ","), ")");
  };
  if (equal == columns.size()) {
    return {named("composite-index-scan", equal), {OltpIndexLookup, columns[0], IndexLookupType::Equality}};
  }
  if (match.next_is_range) {
    return {named("composite-prefix-range", equal + 1),
            {OltpIndexLookup, columns[equal], IndexLookupType::CompositeRange}};
  }
  return {named("composite-prefix-scan", equal), {OltpIndexLookup, columns[equal], IndexLookupType::CompositePrefix}};
}

void add_index_candidates(const ConditionProfile& profile, const IndexCatalog& indexes,
                          const std::optional<CompositeMatch>& match, const TableStats* stats, double table_rows,
                          double rows, std::vector<PlanCandidate>& candidates) {
  const auto add = [&](std::string name, const std::string& column, IndexLookupType type, double found, double extra) {
    candidates.push_back({std::move(name),
                          {OltpIndexLookup, column, type},
                          found * kCostOfIndexedRow + kCostOfLookup + found * extra,
                          found});
  };
  Names equal, ranges;
  for (const std::string& column : profile.equality_columns) {
    if (has_index(indexes, column, false)) equal.push_back(column);
  }
  for (const std::string& column : profile.range_columns) {
    if (has_index(indexes, column, true)) ranges.push_back(column);
  }
  if (profile.has_or) {
    const bool all = equal.size() == profile.equality_columns.size() && ranges.size() == profile.range_columns.size();
    if (!all || equal.size() + ranges.size() == 0) return;
    return add("index-union(deduplicated)", equal.empty() ? ranges[0] : equal[0], IndexLookupType::Union, rows, 0.15);
  }
  for (const std::string& column : equal) {
    const auto known =
        stats ? stats->columns.find(column) : std::map<std::string, ColumnStats, std::less<>>::const_iterator();
    const bool has_values = stats && known != stats->columns.end() && known->second.ndv > 0;
    add(concat("index-scan(", column, ")"), column, IndexLookupType::Equality,
        has_values ? table_rows / known->second.ndv : rows, 0);
  }
  for (const std::string& column : ranges) {
    add(concat("index-range-scan(", column, ")"), column, IndexLookupType::Range, rows, 0);
  }
  if (equal.size() + ranges.size() > 1) {
    add("index-intersection", profile.equality_columns.empty() ? "" : profile.equality_columns[0],
        IndexLookupType::Intersection, rows, 0.05);
  }
  if (match) {
    PlanCandidate& composite = candidates.emplace_back(composite_candidate(*match));
    composite.cost = rows * kCostOfIndexedRow + kCostOfLookup;
    composite.rows = rows;
  }
}

// Whether the index alone has all that the select list names.
bool covers_select_list(const SelectStatement& select, const Names& equality_columns) {
  return std::ranges::all_of(select.columns, [&](const SelectColumn& item) {
    const auto* column = item.get_if<item::Column>();
    const auto* renamed = item.get_if<item::ColumnAlias>();
    const std::string* name = column ? &column->name : renamed ? &renamed->column : nullptr;
    return name && (*name == kIdColumn || contains(equality_columns, *name));
  });
}

// Puts the width of the result, its order and its LIMIT into cost and rows.
void adjust(PlanCandidate& candidate, const SelectStatement& select, const Names& equality_columns) {
  const bool has_star = std::ranges::any_of(select.columns, is_star);
  const double width = has_star ? 8 : std::clamp<size_t>(select.columns.size(), 1, 8);
  const bool names_index = candidate.name.contains("index");
  if (candidate.name.starts_with("sequential") || candidate.name.starts_with("zone-map")) {
    candidate.cost *= std::clamp(width * 0.0875 + 0.3, 0.3, 1.0);
  } else if (names_index) {
    const bool is_covered = !has_star && covers_select_list(select, equality_columns);
    const double factor = is_covered ? 0.55 : std::min(width * 0.0625 + 0.75, 1.25);
    candidate.cost = kCostOfLookup + std::max(candidate.cost - kCostOfLookup, 0.0) * factor;
  }
  if (!select.order_by.empty()) {
    const IndexLookupType type = candidate.route.lookup_type;
    const bool comes_in_order = select.order_by.size() == 1 && !select.order_by[0].descending &&
                                candidate.route.kind == OltpIndexLookup &&
                                (type == IndexLookupType::Range || type == IndexLookupType::CompositePrefix ||
                                 type == IndexLookupType::CompositeRange) &&
                                select.order_by[0].column == candidate.route.column;
    const double rows = std::max(candidate.rows, 1.0);
    if (!comes_in_order) candidate.cost += 0.1 * rows * std::log(rows);
  }
  if (select.limit) {
    const double page = static_cast<double>(*select.limit) + static_cast<double>(select.offset.value_or(0));
    if (names_index && candidate.rows > page) {
      candidate.cost = kCostOfLookup + (candidate.cost - kCostOfLookup) * page / std::max(candidate.rows, 1.0);
    }
    candidate.rows = std::min(candidate.rows, page);
  }
}

// What earlier runs of the statement took.
bool apply_feedback(const PlanFeedback& feedback, std::vector<PlanCandidate>& candidates) {
  bool applied = false;
  if (feedback.executions > 0 && feedback.mean_estimated_rows > 0) {
    const double ratio = std::clamp(feedback.mean_actual_rows / feedback.mean_estimated_rows, 0.25, 4.0);
    for (PlanCandidate& candidate : candidates) {
      if (is_same_route(candidate.route, feedback.chosen_plan)) candidate.cost *= ratio;
    }
    applied = true;
  }
  for (PlanCandidate& candidate : candidates) {
    const RunMeans& means = is_index_route(candidate.route) ? feedback.index : feedback.scan;
    if (!(means.cost > 0) || !(means.micros > 0) || means.runs == 0) continue;
    candidate.cost *= means.micros / means.cost;
    applied = true;
  }
  return applied;
}

}  // namespace

std::optional<int64_t> sought_id(const SqlExpr& condition) {
  const auto* equality = condition.get_if<expr::BinaryOp>();
  if (!equality || equality->op != BinaryOperator::Eq) return std::nullopt;
  const auto* column = equality->left->get_if<expr::Column>();
  const auto* literal = equality->right->get_if<expr::Literal>();
  if (!column || column->name != kIdColumn || !literal) return std::nullopt;
  const Value& value = literal->value;
  if (value.is_signed()) return value.as_int64();
  if (value.is_unsigned() && value.as_uint64() <= INT64_MAX) return static_cast<int64_t>(value.as_uint64());
  return std::nullopt;
}

std::optional<CompositeMatch> best_composite_match(const IndexCatalog& indexes, const Names& equality_columns,
                                                   const Names& range_columns) {
  const IndexMeta* best = nullptr;
  std::pair<size_t, bool> best_use;
  for (const IndexMeta& index : indexes) {
    const size_t count = index.columns.size(), leading = count > 1 ? leading_columns(index, equality_columns) : 0;
    if (leading == 0 || (leading < count && index.kind == IndexKind::Hash)) continue;
    const std::pair use(leading, leading < count && contains(range_columns, index.columns[leading]));
    if (use < best_use) continue;
    best = &index;
    best_use = use;
  }
  if (!best) return std::nullopt;
  return CompositeMatch{*best, best_use.first, best_use.second};
}

AccessPlan choose_access_path(const SelectStatement& select, TableBackend& table, const TableSnapshot& snapshot,
                              const IndexCatalog& indexes) {
  AccessPlan plan;
  const std::shared_ptr<const TableStats> stats = load_table_stats(table);
  plan.has_statistics = stats != nullptr;
  if (!select.group_by.empty() || std::ranges::any_of(select.columns, &SelectColumn::is<item::Aggregate>)) {
    plan.route = {OlapAggregation};
    return plan;
  }
  if (!select.joins.empty()) return plan;
  const std::optional<SqlExpr>& where = select.where_clause;
  if (const auto id = where ? sought_id(*where) : std::nullopt) {
    plan.route = {.kind = OltpPrimaryKey, .id_value = *id};
    return plan;
  }

  ConditionProfile profile;
  if (where) profile.add(*where);
  const double table_rows = stats ? std::max<double>(stats->row_count, 1) : kRowsWithoutStatistics;
  const double share = !where ? 1 : std::clamp(stats ? estimate_selectivity(*where, *stats) : profile.share, 0.0, 1.0);
  const double rows = table_rows * share;
  const std::optional<ZoneMapEstimate> zones = where ? estimate_by_zone_maps(snapshot, *where) : std::nullopt;
  const bool is_filtered = where && (share < 0.1 || select.limit || snapshot.rows_outside_row_groups() == 0);
  plan.candidates.push_back({zones ? concat("zone-map-scan(", zones->kept_groups, "/", zones->groups, ")")
                                   : std::string(where ? "sequential-filtered-scan" : "sequential-scan"),
                             {is_filtered ? OlapFilteredScan : OlapFullScan},
                             zones ? std::min<double>(zones->kept_rows, table_rows) : table_rows,
                             rows});
  const std::optional<CompositeMatch> match =
      profile.has_or ? std::nullopt : best_composite_match(indexes, profile.equality_columns, profile.range_columns);
  if (where) add_index_candidates(profile, indexes, match, stats.get(), table_rows, rows, plan.candidates);
  for (PlanCandidate& candidate : plan.candidates) adjust(candidate, select, profile.equality_columns);

  if (const auto feedback = load_plan_feedback(table, select)) {
    plan.feedback_applied = apply_feedback(*feedback, plan.candidates);
  }
  const PlanCandidate& chosen = *std::ranges::min_element(plan.candidates, {}, &PlanCandidate::cost);
  plan.route = chosen.route;
  plan.cost = chosen.cost;
  plan.rows = chosen.rows;
  if (chosen.route.kind == OltpIndexLookup) plan.index_access = plan_index_access(*where, indexes, match);
  return plan;
}

bool is_same_route(const ChosenPlan& a, const ChosenPlan& b) {
  if (a.kind != b.kind) return false;
  if (a.kind == OltpPrimaryKey) return a.id_value == b.id_value;
  return a.kind != OltpIndexLookup || (a.column == b.column && a.lookup_type == b.lookup_type);
}

bool is_index_route(const ChosenPlan& route) { return route.kind == OltpIndexLookup || route.kind == OltpPrimaryKey; }

std::string route_text(const ChosenPlan& route) {
  constexpr std::string_view kNames[] = {"OltpIndexLookup", "OltpPrimaryKey", "OlapFullScan", "OlapFilteredScan",
                                         "OlapAggregation", "DirectWrite",    "Ddl"};
  constexpr std::string_view kLookups[] = {"Equality", "Range",           "InList",        "Intersection",
                                           "Union",    "CompositePrefix", "CompositeRange"};
  const std::string_view name = kNames[std::to_underlying(route.kind)];
  if (route.kind == OltpPrimaryKey) return concat(name, " { id_value: ", route.id_value, " }");
  if (route.kind != OltpIndexLookup) return std::string(name);
  return concat(name, " { column: \"", route.column,
                "\", lookup_type: ", kLookups[std::to_underlying(route.lookup_type)], " }");
}

}  // namespace corvane
