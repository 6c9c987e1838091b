#include "query/planner/selectivity.h"

#include "base/functional.h"
#include "data/predicates/mirrored.h"

namespace corvane {
namespace {

using enum BinaryOperator;

constexpr double kEqual = 0.01, kRange = 0.33, kBetween = 0.15, kLike = 0.1, kNull = 0.05, kUnknown = 0.5;

double in_unit(double share) { return std::clamp(share, 0.0, 1.0); }

const ColumnStats* find_stats(const TableStats& stats, std::string_view column) {
  const auto found = stats.columns.find(column);
  return found == stats.columns.end() ? nullptr : &found->second;
}

std::optional<double> number_in(const SqlExpr& tree) {
  const auto* literal = tree.get_if<expr::Literal>();
  if (!literal) return std::nullopt;
  switch (literal->value.kind()) {
    case ValueKind::Int64:
      return static_cast<double>(literal->value.as_int64());
    case ValueKind::UInt64:
      return static_cast<double>(literal->value.as_uint64());
    case ValueKind::Float64:
      return literal->value.as_float64();
    default:
      return std::nullopt;
  }
}

// A comparison of a column with a literal, the column first.
struct ColumnComparison {
  const std::string& column;
  Comparison operation;
  const SqlExpr& literal;
};

std::optional<ColumnComparison> as_column_comparison(const expr::BinaryOp& comparison) {
  if (comparison.op > Ge) return std::nullopt;
  const auto written = static_cast<Comparison>(comparison.op);
  const auto *left = comparison.left->get_if<expr::Column>(), *right = comparison.right->get_if<expr::Column>();
  if (left && comparison.right->is<expr::Literal>()) {
    return ColumnComparison{left->name, written, *comparison.right};
  }
  if (right && comparison.left->is<expr::Literal>()) {
    return ColumnComparison{right->name, mirrored(written), *comparison.left};
  }
  return std::nullopt;
}

// The share of the values below `number`.
double share_below(const ColumnStats& column, double number) {
  const double even = in_unit((number - *column.min_numeric) / (*column.max_numeric - *column.min_numeric));
  double total = 0, sum = 0;
  for (const HistogramBucket& bucket : column.histogram) total += static_cast<double>(bucket.count);
  if (total == 0) return even;
  for (const HistogramBucket& bucket : column.histogram) {
    const auto count = static_cast<double>(bucket.count);
    if (number >= bucket.high) {
      sum += count;
      continue;
    }
    if (number <= bucket.low || bucket.high <= bucket.low) return sum / total;
    return (in_unit((number - bucket.low) / (bucket.high - bucket.low)) * count + sum) / total;
  }
  return sum / total;
}

double range_selectivity(const ColumnStats& column, Comparison operation, double number) {
  if (!column.min_numeric || !column.max_numeric) return kRange;
  const bool includes_bound = operation == Comparison::Le || operation == Comparison::Ge;
  if (!(*column.max_numeric > *column.min_numeric)) return includes_bound ? 1 : 0;
  const double below = share_below(column, number);
  return operation == Comparison::Lt || operation == Comparison::Le ? below : 1 - below;
}

double equality_selectivity(const expr::BinaryOp& equality, const TableStats& stats) {
  const auto comparison = as_column_comparison(equality);
  const ColumnStats* column = comparison ? find_stats(stats, comparison->column) : nullptr;
  if (!column) return kEqual;
  const Value& value = comparison->literal.get_if<expr::Literal>()->value;
  const std::string text =
      text_for_statistics(value.kind() == ValueKind::String ? value.as_bytes() : render_sql_expr(value));
  const auto common = std::ranges::find(column->most_common, text, &std::pair<std::string, uint64_t>::first);
  if (common != column->most_common.end()) {
    return std::min(static_cast<double>(common->second) / std::max<uint64_t>(stats.row_count, 1), 1.0);
  }
  return column->ndv > 0 ? 1.0 / column->ndv : kEqual;
}

double comparison_selectivity(const expr::BinaryOp& binary, const TableStats& stats) {
  if (binary.op == Eq) return equality_selectivity(binary, stats);
  if (binary.op == NotEq) {
    const auto* left = binary.left->get_if<expr::Column>();
    const ColumnStats* column = left ? find_stats(stats, left->name) : nullptr;
    return column && column->ndv > 0 ? 1 - 1.0 / column->ndv : 1 - kEqual;
  }
  if (binary.op != Lt && binary.op != Le && binary.op != Gt && binary.op != Ge) return kUnknown;
  const auto comparison = as_column_comparison(binary);
  const std::optional<double> number = comparison ? number_in(comparison->literal) : std::nullopt;
  const ColumnStats* column = number ? find_stats(stats, comparison->column) : nullptr;
  return column ? range_selectivity(*column, comparison->operation, *number) : kRange;
}

double in_selectivity(const expr::In& in, const TableStats& stats) {
  const auto count = static_cast<double>(in.values.size());
  const ColumnStats* column = find_stats(stats, in.column);
  return column && column->ndv > 0 ? std::min(count / column->ndv, 1.0) : std::min(count * kEqual, kUnknown);
}

double between_selectivity(const expr::Between& between, const TableStats& stats) {
  const ColumnStats* column = find_stats(stats, between.column);
  const std::optional<double> low = number_in(*between.low), high = number_in(*between.high);
  if (!column || !low || !high || !column->min_numeric || !column->max_numeric) return kBetween;
  const double least = *column->min_numeric, width = *column->max_numeric - least;
  if (!(width > 0)) return kBetween;
  return in_unit(in_unit((*high - least) / width) - in_unit((*low - least) / width));
}

double null_selectivity(const expr::IsNull& test, const TableStats& stats) {
  const ColumnStats* column = find_stats(stats, test.column);
  const double nulls = !column                ? kNull
                       : stats.row_count == 0 ? 0
                                              : static_cast<double>(column->null_count) / stats.row_count;
  return in_unit(test.negated ? 1 - nulls : nulls);
}

bool is_comparison_for_index(const expr::BinaryOp& binary) { return binary.op <= Ge && binary.op != NotEq; }

}  // namespace

double estimate_selectivity(const SqlExpr& condition, const TableStats& stats) {
  return condition.visit(Overloaded{
      [&](const expr::BinaryOp& binary) {
        if (binary.op != And && binary.op != Or) return comparison_selectivity(binary, stats);
        const double a = estimate_selectivity(*binary.left, stats), b = estimate_selectivity(*binary.right, stats);
        return binary.op == And ? in_unit(a * b) : std::min(a + b - a * b, 1.0);
      },
      [&](const expr::UnaryOp& unary) {
        return unary.op == UnaryOperator::Not ? 1 - estimate_selectivity(*unary.expr, stats) : kUnknown;
      },
      [](const expr::Like&) { return kLike; },
      [&](const expr::In& in) { return in_selectivity(in, stats); },
      [&](const expr::Between& between) { return between_selectivity(between, stats); },
      [&](const expr::IsNull& test) { return null_selectivity(test, stats); },
      [](const auto&) { return kUnknown; },
  });
}

std::string debug_text(const IndexTerm& term) {
  const auto text = std::visit(Overloaded{
                                   [](const lookup::Eq& eq) { return concat("Eq(", eq.value.debug_text(), ")"); },
                                   [](const lookup::Gt& gt) { return concat("Gt(", gt.value.debug_text(), ")"); },
                                   [](const lookup::Gte& gte) { return concat("Gte(", gte.value.debug_text(), ")"); },
                                   [](const lookup::Lt& lt) { return concat("Lt(", lt.value.debug_text(), ")"); },
                                   [](const lookup::Lte& lte) { return concat("Lte(", lte.value.debug_text(), ")"); },
                                   [](const lookup::Range& range) {
                                     return concat("Range { low: ", range.low.debug_text(),
                                                   ", high: ", range.high.debug_text(), " }");
                                   },
                                   [](const lookup::In& in) {
                                     Names values;
                                     for (const Value& value : in.values) values.push_back(value.debug_text());
                                     return concat("In([", join(values, ", "), "])");
                                   },
                               },
                               term.lookup);
  return concat(term.column, "=", text);
}

void collect_index_terms(const SqlExpr& condition, std::vector<IndexTerm>& terms) {
  const auto add = [&](const std::string& column, IndexLookup lookup) {
    if (column != kIdColumn) terms.push_back({column, std::move(lookup)});
  };
  if (const auto* binary = condition.get_if<expr::BinaryOp>()) {
    if (binary->op == And) {
      collect_index_terms(*binary->left, terms);
      return collect_index_terms(*binary->right, terms);
    }
    const auto comparison = as_column_comparison(*binary);
    if (!comparison || !is_comparison_for_index(*binary)) return;
    const Value& value = comparison->literal.get_if<expr::Literal>()->value;
    switch (comparison->operation) {
      case Comparison::Eq:
        return add(comparison->column, lookup::Eq{value});
      case Comparison::Lt:
        return add(comparison->column, lookup::Lt{value});
      case Comparison::Le:
        return add(comparison->column, lookup::Lte{value});
      case Comparison::Gt:
        return add(comparison->column, lookup::Gt{value});
      default:
        return add(comparison->column, lookup::Gte{value});
    }
  }
  if (const auto* in = condition.get_if<expr::In>(); in && !in->negated) return add(in->column, lookup::In{in->values});
  if (const auto* between = condition.get_if<expr::Between>(); between && !between->negated) {
    const auto *low = between->low->get_if<expr::Literal>(), *high = between->high->get_if<expr::Literal>();
    if (low && high) add(between->column, lookup::Range{low->value, high->value});
  }
}

bool is_fully_indexed(const SqlExpr& condition, std::span<const std::string> columns) {
  const auto is_indexed = [&](const std::string& column) { return std::ranges::count(columns, column) > 0; };
  if (const auto* binary = condition.get_if<expr::BinaryOp>()) {
    if (binary->op == And) return is_fully_indexed(*binary->left, columns) && is_fully_indexed(*binary->right, columns);
    const auto comparison = as_column_comparison(*binary);
    return comparison && is_comparison_for_index(*binary) && is_indexed(comparison->column);
  }
  if (const auto* in = condition.get_if<expr::In>())
    return !in->negated && is_indexed(in->column) && !in->values.empty();
  const auto* between = condition.get_if<expr::Between>();
  return between && !between->negated && is_indexed(between->column) && between->low->is<expr::Literal>() &&
         between->high->is<expr::Literal>();
}

}  // namespace corvane
