// A subquery runs by one of four plans.
//
//   1. It refers to no column of the outer rows: once.
//   2. Once for each distinct set of outer values, with those values put in. This says what the answer is.
//   3. Once for all these sets together: they are one more source in its FROM, so they take part in the order of joins
//      and their keys filter its tables. Its rows say to which set they belong. A query in that FROM which refers to
//      outer columns gets them in the same way, and is joined by the number of the set. Where it can, IN is asked there
//      as EXISTS, with its operand as one more outer column.
//   4. Where `decorrelate` can rewrite it, and the outer rows are very many or its own rows few: once, for all keys,
//      and the outer rows are looked up.
//
// If plan 3 or 4 fails, the cause may lie in a row that the answer for no outer row needs, so plan 2 decides.
#include "query/executor/bind/subquery.h"

#include "data/stream/wave_reader.h"
#include "query/executor/bind/decorrelation.h"
#include "query/executor/bind/subquery_plans.h"
#include "query/executor/expressions/comparison.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

// The children are the outer columns that the subquery refers to, and for IN its operand behind them.
class SubqueryNode final : public Node {
 public:
  SubqueryNode(Nodes children, Subquery subquery)
      : Node(subquery.type(), std::move(children), Effort::Query,
             subquery.is_correlated() && !subquery.rows_for_all_keys ? Kind::Correlated : Kind::Other, true),
        subquery_(std::move(subquery)) {}

  void prepare() const override {
    if (!subquery_.is_correlated()) once_.prepare();
  }

  QueryContext* context() const override {
    return kind() == Kind::Correlated && !by_keys_.has_answers() ? &subquery_.context : nullptr;
  }

  Result<Operand> evaluate(const Rows& rows) const override {
    arrow::ArrayVector outer = TRY(arrays_of(children(), rows));
    ArrayPtr operand;
    if (subquery_.use == SubqueryUse::In) {
      operand = std::move(outer.back());
      outer.pop_back();
    }

    if (!subquery_.is_correlated()) return once_.answer(operand);
    if (rewrites_enabled() && (rows.size() > kFewOuterRows || by_keys_.has_answers())) {
      std::optional<ArrayPtr> answers;
      // A full chunk: more rows probably follow, so plan 4 pays.
      const bool is_full_chunk = std::cmp_greater_equal(rows.size(), kChunkRows);
      if (is_full_chunk || pays_for_all_keys(rows.size()) || by_keys_.has_answers())
        answers = TRY(by_keys_.answer(rows, operand));
      if (!answers) answers = TRY(together_.answer(outer, operand));
      if (!answers) answers = TRY(by_keys_.answer(rows, operand));
      if (answers) return Operand{std::move(*answers)};
    }
    return Operand{TRY(for_each_.answer(outer, operand))};
  }

 private:
  // Whether so many outer rows have come by now that their answers cost more than those for all keys.
  bool pays_for_all_keys(size_t more_rows) const {
    constexpr double kRowsReadForOne = 16;
    const double rows = static_cast<double>(outer_rows_ += more_rows);
    return subquery_.rows_for_all_keys && *subquery_.rows_for_all_keys <= kRowsReadForOne * rows;
  }

  const Subquery subquery_;
  const SubqueryOnce once_{subquery_};
  const SubqueryForEach for_each_{subquery_};
  const SubqueryTogether together_{subquery_, for_each_};
  const SubqueryByKeys by_keys_{subquery_};
  mutable std::atomic<uint64_t> outer_rows_ = 0;
};

// A correlated subquery that calls RAND: no plan may count on the same answer for the same row.
class RandomSubquery final : public Node {
 public:
  explicit RandomSubquery(NodePtr subquery)
      : Node(subquery->type(), {subquery}, Effort::Query, Kind::Random, subquery->can_fail()) {}

  Result<Operand> evaluate(const Rows& rows) const override { return children()[0]->evaluate(rows); }
};

// See `Subquery::rows_for_all_keys`. This is done whenever a subquery is bound, so it must be cheap.
std::optional<double> count_rows_for_all_keys(const Subquery& subquery, const Scope& scope) {
  constexpr double kFewRows = 1 << 17;
  const SelectStatement& select = subquery.select;
  const bool is_exists = subquery.use == SubqueryUse::Exists;
  const std::optional<Decorrelated> rewritten = decorrelate(select, subquery.references.names, is_exists);
  if (!rewritten || (rewritten->is_one_group && select.having)) return std::nullopt;
  References left;
  ReferenceFinder finder(scope, left);
  const SelectStatement sources = for_existence({.from = select.from, .joins = select.joins});
  const Result<double> rows = scope.estimate_subquery()(sources, &finder);
  if (!rows || *rows > kFewRows || !scope.open_subquery()(rewritten->select, &finder)) return std::nullopt;
  return left.columns.empty() ? std::optional(*rows) : std::nullopt;
}

// `operand` is that of IN, else null.
Result<NodePtr> bind_subquery(SubqueryUse use, NodePtr operand, const SelectStatement& select, const Scope& scope,
                              QueryContext& context) {
  if (!scope.open_subquery()) {
    return unsupported("Subqueries require storage path - use evaluate_predicate_with_storage");
  }
  References references;
  ReferenceFinder finder(scope, references);
  const size_t random_calls = context.random_calls, fallible_conditions = context.fallible_conditions;
  const SchemaPtr schema = TRY(scope.open_subquery()(select, &finder))->schema();
  const bool is_random = context.random_calls != random_calls;
  bool can_fail = context.fallible_conditions != fallible_conditions;
  Nodes children = references.columns;
  NodePtr value;
  if (use != SubqueryUse::Exists) {
    if (schema->num_fields() == 0) return invalid_data("Subquery must return at least one column");
    if (schema->num_fields() > 1) return invalid_data("Subquery must return only one column");
    value = std::make_shared<ColumnNode>(0, schema->field(0)->type());
  }
  if (use == SubqueryUse::In) {
    const NodePair keys = TRY(as_keys(std::move(operand), value));
    children.push_back(keys.first);
    value = keys.second;
    can_fail |= value->can_fail();
  }
  Subquery subquery{use, select, scope.open_subquery(), context, std::move(references), std::move(value)};
  subquery.can_fail = can_fail;
  const bool is_correlated = subquery.is_correlated();
  // Within another subquery this may be bound for each outer row, so it has to be cheap.
  if (is_correlated && !scope.outer() && rewrites_enabled()) {
    subquery.rows_for_all_keys = count_rows_for_all_keys(subquery, scope);
  }
  NodePtr node = std::make_shared<SubqueryNode>(std::move(children), std::move(subquery));
  if (is_correlated && is_random) node = std::make_shared<RandomSubquery>(std::move(node));
  return node;
}

}  // namespace

Result<NodePtr> exists_subquery(const SelectStatement& select, const Scope& scope, QueryContext& context) {
  return bind_subquery(SubqueryUse::Exists, nullptr, select, scope, context);
}

Result<NodePtr> in_subquery(NodePtr operand, const SelectStatement& select, const Scope& scope, QueryContext& context) {
  return bind_subquery(SubqueryUse::In, std::move(operand), select, scope, context);
}

Result<NodePtr> scalar_subquery(const SelectStatement& select, const Scope& scope, QueryContext& context) {
  return bind_subquery(SubqueryUse::Scalar, nullptr, select, scope, context);
}

}  // namespace corvane
