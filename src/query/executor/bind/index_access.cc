#include "query/executor/bind/index_access.h"

#include <map>
#include <ranges>

#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/context/table_names.h"
#include "query/executor/expressions/comparison.h"
#include "query/planner/access_path.h"
#include "query/planner/rewrites.h"
#include "txn/transaction.h"

namespace corvane {
namespace {

// From some thousand rows on, those that a scan passes over cost next to nothing.
constexpr size_t kFewRows = crossover(1000), kScannedRowsForOneOfMany = crossover(500);

// How many rows may be found before a scan is the better way.
size_t most_ids(uint64_t table_rows) {
  const double most = (static_cast<double>(table_rows) - kCostOfLookup) / kCostOfIndexedRow;
  if (most <= 1) return 0;
  const size_t below = static_cast<size_t>(std::ceil(most)) - 1;
  return std::min(below, std::max<size_t>(kFewRows, table_rows / kScannedRowsForOneOfMany));
}

// Text beside a number or a date stands for that.
void coerce_constants(const TableSnapshot& table, IndexTerm& term) {
  const std::optional<size_t> column = table.schema()->column_index(term.column);
  if (!column) return;
  const TypePtr type = logical_type(table.arrow_schema()->field(static_cast<int>(*column) + 1)->type());
  const auto coerce = [&](Value& value) { value = coerce_literal(value, *type, "").value_or(value); };
  std::visit(Overloaded{[&](lookup::In& in) { std::ranges::for_each(in.values, coerce); },
                        [&](lookup::Range& range) {
                          coerce(range.low);
                          coerce(range.high);
                        },
                        [&](auto& comparison) { coerce(comparison.value); }},
             term.lookup);
}

// `k = -5` with the sign in the literal.
SqlExpr with_signed_literals(const SqlExpr& condition) {
  const auto signed_literal = [](const SqlExpr& tree) -> std::optional<Value> {
    const auto* minus = tree.get_if<expr::UnaryOp>();
    const auto* literal = minus && minus->op == UnaryOperator::Minus ? minus->expr->get_if<expr::Literal>() : nullptr;
    return literal ? negated(literal->value) : std::nullopt;
  };
  SqlExpr joined = condition;
  for_each_child(joined, [&](SqlExpr& operand) {
    if (const std::optional<Value> value = signed_literal(operand)) operand = expr::Literal{*value};
  });
  return joined;
}

void sort_unique(RowIds& ids) {
  std::ranges::sort(ids);
  ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
}

class IndexReader {
 public:
  IndexReader(const KeyedTable& table, const Scope& scope, IndexCatalogPtr indexes)
      : table_(table),
        scope_(scope),
        indexes_(std::move(indexes)),
        limits_{.most_ids = most_ids(table.snapshot()->row_count()), .builds_index = false, .any_keys = true} {}

  ScanOutcome<RowIds> find(const SqlExpr& condition) const {
    if (limits_.most_ids == 0) return std::nullopt;
    if (const auto* paren = condition.get_if<expr::Paren>()) return find(*paren->inner);
    if (const auto* binary = condition.get_if<expr::BinaryOp>(); binary && binary->op == BinaryOperator::Or) {
      std::optional<RowIds> left = TRY(find(*binary->left));
      std::optional<RowIds> right = left ? TRY(find(*binary->right)) : std::nullopt;
      if (!right) return std::nullopt;
      left->insert(left->end(), right->begin(), right->end());
      return left->size() <= limits_.most_ids ? std::move(left) : std::nullopt;
    }
    const std::vector<const SqlExpr*> conjuncts = conjuncts_of(condition);
    std::vector<IndexTerm> terms;
    for (const SqlExpr* conjunct : conjuncts) collect_terms(with_signed_literals(*conjunct), terms);
    for (IndexTerm& term : terms) coerce_constants(*table_.snapshot(), term);

    std::optional<RowIds> found = TRY(find_by_composite(terms));
    for (const IndexTerm& term : terms) {
      if (found && found->size() <= 1) return found;
      intersect(found, TRY(range_lookup(table_, term.column, term.lookup, limits_)));
    }
    for (const SqlExpr* conjunct : conjuncts) {
      const auto* binary = conjunct->get_if<expr::BinaryOp>();
      const bool is_or = conjunct->is<expr::Paren>() || (binary && binary->op == BinaryOperator::Or);
      if (is_or && conjuncts.size() > 1) intersect(found, TRY(find(*conjunct)));
    }
    return found;
  }

 private:
  // Under the names of the columns that the condition means: beside a column called "b.v", `b.v` may be the column `v`.
  void collect_terms(const SqlExpr& condition, std::vector<IndexTerm>& terms) const {
    const size_t first_new = terms.size();
    collect_index_terms(condition, terms);
    const auto is_foreign = [&](IndexTerm& term) {
      const ScopeColumn* column = scope_.find(term.column);
      if (column) term.column = column->name;
      return !column || column->name == kIdColumn;
    };
    terms.erase(std::remove_if(terms.begin() + first_new, terms.end(), is_foreign), terms.end());
  }

  static void intersect(std::optional<RowIds>& found, std::optional<RowIds> other) {
    if (!other) return;
    sort_unique(*other);
    if (!found) {
      found = std::move(other);
      return;
    }
    sort_unique(*found);
    RowIds both;
    std::ranges::set_intersection(*found, *other, std::back_inserter(both));
    found = std::move(both);
  }

  // By the index on several columns of which the most equal a constant.
  ScanOutcome<RowIds> find_by_composite(const std::vector<IndexTerm>& terms) const {
    std::map<std::string, Value> equal;
    std::map<std::string, lookup::Range> ranges;
    for (const IndexTerm& term : terms) {
      if (const auto* eq = std::get_if<lookup::Eq>(&term.lookup)) equal.try_emplace(term.column, eq->value);
      if (const auto* range = std::get_if<lookup::Range>(&term.lookup)) ranges.try_emplace(term.column, *range);
    }
    const auto names_of = [](const auto& map) {
      return Names(std::views::keys(map).begin(), std::views::keys(map).end());
    };
    const std::optional<CompositeMatch> best = best_composite_match(*indexes_, names_of(equal), names_of(ranges));
    if (!best) return std::nullopt;
    std::vector<Value> values;
    for (const std::string& column : best->index.columns | std::views::take(best->equal_columns))
      values.push_back(equal.at(column));
    const lookup::Range* const range = best->next_is_range ? &ranges.at(best->index.columns[values.size()]) : nullptr;
    return composite_lookup(table_, best->index, values, range, limits_);
  }

  const KeyedTable& table_;
  const Scope& scope_;
  const IndexCatalogPtr indexes_;
  const LookupLimits limits_;
};

// Without an index the planner has no choice, but a key still finds its rows.
bool has_key_or_index(const KeyedTable& table, const IndexCatalog& indexes) {
  return !indexes.empty() || std::ranges::any_of(table.schema().columns, [](const SchemaColumn& column) {
    return column.constraints.primary_key || column.constraints.unique;
  });
}

}  // namespace

ScanOutcome<RowIds> find_ids(const KeyedTable& table, const SqlExpr& condition, const Scope& scope) {
  IndexCatalogPtr indexes = TRY(table.secondary_indexes());
  if (!has_key_or_index(table, *indexes)) return std::nullopt;
  return IndexReader(table, scope, std::move(indexes)).find(condition);
}

Result<Expression> has_id_among(const RowIds& ids) {
  std::vector<Value> values;
  values.reserve(ids.size());
  for (const RowId id : ids) values.push_back(Value::int64(static_cast<int64_t>(id)));
  return Expression::column(0, arrow::int64()).meets(TRY(ColumnPredicate::in_list(arrow::int64(), values)));
}

ScanOutcome<Expression> choose_rows(const SelectStatement& select, const BoundQuery& source, const Scope& scope,
                                    const Binding& binding) {
  if (!source.table || !select.where_clause || !select.joins.empty() || !rewrites_enabled() ||
      binding.execution.statement.only_described) {
    return std::nullopt;
  }
  Transaction* const transaction = binding.execution.state->transaction.get();
  const KeyedTable table =
      transaction ? TRY(transaction->view(source.table)) : TRY(KeyedTable::of(source.table, source.snapshot));
  if (table.snapshot() != source.snapshot) return std::nullopt;
  const Result<IndexCatalogPtr> catalog = table.secondary_indexes();
  if (!catalog) return std::nullopt;  // a damaged one keeps nobody from reading the table
  const IndexCatalogPtr& indexes = *catalog;
  bool chose_index = false;
  if (!indexes->empty()) {
    const AccessPlan plan = choose_access_path(select, *source.table, *source.snapshot, *indexes);
    if (plan.route.kind == QueryRouteKind::OltpPrimaryKey) return std::nullopt;  // the scan goes to its row
    chose_index = plan.route.kind == QueryRouteKind::OltpIndexLookup;
  }
  // Whatever it has chosen, too many ids lead to a scan.
  const std::optional<RowIds> ids = TRY(find_ids(table, *select.where_clause, scope));
  if (chose_index) {
    if (ids)
      note_route(binding.context(), "index_accelerated_read");
    else
      binding.execution.statement.index_was_unavailable = true;
  }
  if (!ids) return std::nullopt;
  return TRY(has_id_among(*ids));
}

}  // namespace corvane
