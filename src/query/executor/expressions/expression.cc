#include "query/executor/expressions/expression.h"

#include "base/check.h"
#include "data/stream/wave_reader.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/expressions/extraction.h"
#include "query/executor/expressions/logic.h"

namespace corvane {
namespace {

// Whether `node` is made of constants and of subqueries that refer to no outer row.
bool is_same_for_all_rows(const NodePtr& node) {
  if (node->children().empty()) return constant_of(node) || node->effort() == Effort::Query;
  return std::ranges::all_of(node->children(), is_same_for_all_rows);
}

// A comparison with a subquery that has run by now is one with a constant.
NodePtr with_known_side(const ComparisonNode& comparison) {
  Nodes sides = comparison.children();
  for (NodePtr& side : sides) {
    if (!is_same_for_all_rows(side)) continue;
    const Result<Operand> value = evaluate_alone(*side);
    if (value) side = constant_from(value->array).value_or(side);
  }
  return compare(sides[0], comparison.comparison(), sides[1]).value_or(nullptr);
}

// Turns a predicate into the filter that keeps the rows for which it is `wanted`.
struct FilterMaker {
  const Positions* positions = nullptr;

  ScanPredicate filter(const NodePtr& node, bool wanted) const {
    if (node->kind() == Node::Kind::Not) return filter(node->children()[0], !wanted);
    if (const auto* remapped = node->as<RemappedNode>()) {
      const Positions moved = remapped->positions(positions);
      return FilterMaker{&moved}.filter(remapped->root(), wanted);
    }
    if (const auto* connective = node->as<ConnectiveNode>(); connective && connective->decisive() != wanted) {
      std::vector<ScanPredicate> terms;
      for (const NodePtr& term : node->children()) terms.push_back(filter(term, wanted));
      return ScanPredicate::all_of(std::move(terms));
    }
    std::optional<ScanPredicate> known = tests(node, wanted);
    return known ? std::move(*known) : function(node, wanted);
  }

  // Nothing unless the whole of `node` is tests of columns.
  std::optional<ScanPredicate> tests(const NodePtr& node, bool wanted) const {
    if (const auto* test = node->as<TestNode>()) {
      const auto* column = test->operand()->as<ColumnNode>();
      if (column) return ScanPredicate::test(column->position(positions), test->test(wanted));
    } else if (const Value* value = constant_of(node)) {
      return *value == Value::boolean(wanted) ? ScanPredicate() : ScanPredicate::any_of({});
    } else if (node->kind() == Node::Kind::Not) {
      return tests(node->children()[0], !wanted);
    } else if (node->kind() == Node::Kind::Hint && wanted) {
      return tests(node->children()[0], wanted);
    } else if (const auto* comparison = node->as<ComparisonNode>(); comparison && node->effort() == Effort::Query) {
      const NodePtr known = with_known_side(*comparison);
      if (known && !known->as<ComparisonNode>()) return tests(known, wanted);
    } else if (const auto* connective = node->as<ConnectiveNode>()) {
      std::vector<ScanPredicate> terms;
      for (const NodePtr& term : node->children()) {
        std::optional<ScanPredicate> known = tests(term, wanted);
        if (!known) return {};
        terms.push_back(std::move(*known));
      }
      return connective->decisive() == wanted ? ScanPredicate::any_of(std::move(terms))
                                              : ScanPredicate::all_of(std::move(terms));
    }
    return {};
  }

  ScanPredicate function(const NodePtr& node, bool wanted) const {
    std::vector<int> columns = columns_of(*node);
    Positions places(columns.empty() ? 0 : columns.back() + 1);
    for (size_t place = 0; place < columns.size(); ++place) {
      places[columns[place]] = static_cast<int>(place);
      if (positions) columns[place] = (*positions)[columns[place]];
    }
    // A hint that fails on a row which nobody asks about would be tested again on all others.
    const bool is_light = node->effort() == Effort::Light && !node->can_fail() && node->kind() != Node::Kind::Hint;
    return ScanPredicate::function(
        std::move(columns),
        [=](const BatchPtr& batch) {
          return node->rows_that_are(wanted, {*batch, &places});
        },
        is_light);
  }
};

class HintNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Hint;

  explicit HintNode(NodePtr predicate) : Node(arrow::boolean(), {std::move(predicate)}, Effort::Light, Kind::Hint) {
    never_fails();
  }

  Result<Operand> evaluate(const Rows& rows) const override {
    return Operand{boolean_array(TRY(rows_that_are(true, rows)))};
  }

  Result<Bitmap> rows_that_are(bool wanted, const Rows& rows) const override {
    const Result<Bitmap> found = children()[0]->rows_that_are(true, rows);
    if (!found) has_failed_ = true;
    Bitmap result = found ? *found : Bitmap(rows.size(), true);
    if (!wanted) result.invert();
    return result;
  }

  bool has_failed() const { return has_failed_; }

 private:
  mutable std::atomic<bool> has_failed_ = false;
};

Nodes column_nodes(const Node& node) {
  Nodes columns;
  for (const int column : columns_of(node)) columns.push_back(std::make_shared<ColumnNode>(column, arrow::null()));
  return columns;
}

// It hides the predicate, which may have a subquery: rows that need no test need not be collected for one.
class RetestNode final : public Node {
 public:
  RetestNode(NodePtr predicate, NodePtr hint)
      : Node(arrow::boolean(), column_nodes(*predicate), Effort::Light, Kind::Other, true),
        predicate_(std::move(predicate)),
        hint_(std::move(hint)) {}

  Result<Operand> evaluate(const Rows& rows) const override {
    if (!hint_->as<HintNode>()->has_failed()) return Operand{boolean_array(Bitmap(rows.size(), true))};
    return predicate_->evaluate(rows);
  }

 private:
  NodePtr predicate_, hint_;
};

QueryContext* context_in(const Node& node) {
  if (QueryContext* context = node.context()) return context;
  for (const NodePtr& child : node.children()) {
    if (QueryContext* context = context_in(*child)) return context;
  }
  return nullptr;
}

// Null unless one of them is a correlated subquery that has yet to run.
QueryContext* correlated_context(std::span<const Expression> expressions) {
  for (const Expression& expression : expressions) {
    if (!expression.has_subquery()) continue;
    if (QueryContext* context = context_in(*expression.root())) return context;
  }
  return nullptr;
}

SourcePtr transform_maybe_in_chunks(SourcePtr input, SchemaPtr schema, BatchStep step,
                                    std::vector<Expression> expressions, RowBound row_bound) {
  QueryContext* const context = correlated_context(expressions);
  if (!context) return transform(std::move(input), std::move(schema), std::move(step));
  const auto is_light = [expressions = std::move(expressions)] { return !correlated_context(expressions); };
  return transform_in_chunks(std::move(input), std::move(schema), std::move(step), *context, is_light,
                             row_bound.has_value());
}

bool contains(const Node& node, Node::Kind kind) {
  return node.kind() == kind ||
         std::ranges::any_of(node.children(), [&](const NodePtr& child) { return contains(*child, kind); });
}

// The terms of a connective that has `decisive`, whose columns may have moved.
void add_terms(const NodePtr& node, bool decisive, const Positions* positions, std::vector<Expression>& terms) {
  if (const auto* remapped = node->as<RemappedNode>()) {
    const Positions moved = remapped->positions(positions);
    return add_terms(remapped->root(), decisive, &moved, terms);
  }
  const auto* connective = node->as<ConnectiveNode>();
  if (connective && connective->decisive() == decisive) {
    for (const NodePtr& term : node->children()) add_terms(term, decisive, positions, terms);
  } else {
    terms.push_back(positions ? Expression(node).remapped(*positions) : Expression(node));
  }
}

// `input`, once `expressions` are prepared.
SourcePtr prepared(SourcePtr input, std::vector<Expression> expressions) {
  SchemaPtr schema = input->schema();
  return deferred(std::move(schema), [input = std::move(input), expressions = std::move(expressions)]() mutable {
    for (const Expression& expression : expressions) expression.prepare();
    return Result<SourcePtr>(std::move(input));
  });
}

}  // namespace

Expression Expression::column(int index, TypePtr type) { return Expression(std::make_shared<ColumnNode>(index, type)); }

Expression Expression::constant(Value value) { return Expression(corvane::constant(std::move(value))); }

Expression Expression::all_of(std::vector<Expression> predicates) {
  DCHECK(!predicates.empty());
  if (predicates.size() == 1) return std::move(predicates[0]);
  Nodes terms;
  for (Expression& predicate : predicates) terms.push_back(std::move(predicate.root_));
  return Expression(conjunction(std::move(terms)));
}

Expression Expression::any_of(std::vector<Expression> predicates) {
  Nodes terms;
  for (Expression& predicate : predicates) terms.push_back(std::move(predicate.root_));
  return Expression(disjunction(std::move(terms)));
}

Result<Expression> Expression::equality(const Expression& left, const Expression& right) {
  return Expression(TRY(compare(left.root_, Comparison::Eq, right.root_)));
}

const TypePtr& Expression::type() const { return root_->type(); }

std::optional<int> Expression::as_column() const {
  const auto* column = root_->as<ColumnNode>();
  return column ? std::optional(column->position(nullptr)) : std::nullopt;
}

const Value* Expression::as_constant() const { return constant_of(root_); }

bool Expression::is_null() const {
  const Value* constant = as_constant();
  return type()->id() == arrow::Type::NA || (constant && constant->is_null());
}

bool Expression::has_subquery() const { return root_->effort() == Effort::Query; }

bool Expression::is_random() const { return contains(*root_, Node::Kind::Random); }
bool Expression::is_correlated() const { return contains(*root_, Node::Kind::Correlated); }
bool Expression::can_fail() const { return root_->can_fail(); }

std::vector<Expression> Expression::conjuncts() const {
  std::vector<Expression> terms;
  add_terms(root_, false, nullptr, terms);
  return terms;
}

std::vector<Expression> Expression::disjuncts() const {
  std::vector<Expression> terms;
  add_terms(root_, true, nullptr, terms);
  return terms;
}

Expression Expression::as_hint() const { return can_fail() ? Expression(std::make_shared<HintNode>(root_)) : *this; }

Expression Expression::retested_after(const Expression& hint) const {
  if (!can_fail()) return constant(Value::boolean(true));
  return Expression(std::make_shared<RetestNode>(root_, hint.root_));
}

Expression Expression::meets(ColumnPredicate predicate) const {
  return Expression(tested(root_, std::move(predicate)));
}

std::optional<ComparedValues> Expression::as_comparison() const {
  if (const auto* moved = root_->as<RemappedNode>()) {
    std::optional<ComparedValues> compared = Expression(moved->root()).as_comparison();
    if (!compared) return std::nullopt;
    const Positions positions = moved->positions(nullptr);
    compared->left = compared->left.remapped(positions);
    compared->right = compared->right.remapped(positions);
    return compared;
  }
  const auto* comparison = root_->as<ComparisonNode>();
  if (!comparison) return std::nullopt;
  return ComparedValues{Expression(root_->children()[0]), comparison->comparison(), Expression(root_->children()[1])};
}

std::optional<std::pair<Expression, Expression>> Expression::as_equality() const {
  const std::optional<ComparedValues> compared = as_comparison();
  if (!compared || compared->comparison != Comparison::Eq) return std::nullopt;
  auto keys = as_keys(compared->left, compared->right);
  return keys ? std::optional(std::move(*keys)) : std::nullopt;
}

bool Expression::is_copy_of(const Expression& other) const {
  if (as_column() || other.as_column()) return as_column() == other.as_column();
  const auto *mine = root_->as<RemappedNode>(), *theirs = other.root_->as<RemappedNode>();
  if (!mine || !theirs) return root_ == other.root_;
  return mine->root() == theirs->root() && mine->positions(nullptr) == theirs->positions(nullptr);
}

Result<ArrayPtr> Expression::evaluate(const BatchPtr& batch, SharedExtractions* extractions) const {
  if (const std::optional<int> column = as_column()) return batch->column(*column);
  if (batch->num_rows() == 0) return to_result(arrow::MakeArrayOfNull(type(), 0));
  return TRY(root_->evaluate({.batch = *batch, .extractions = extractions})).spread(batch->num_rows());
}

Result<Selection> Expression::select(const BatchPtr& batch) const {
  if (batch->num_rows() == 0) return Selection();
  return TRY(root_->rows_that_are(true, {*batch})).rows();
}

void Expression::prepare() const { root_->prepare(); }

std::vector<int> Expression::columns() const { return columns_of(*root_); }

Expression Expression::remapped(std::span<const int> new_index) const {
  if (const std::optional<int> index = as_column()) return column(new_index[*index], type());
  if (as_constant()) return *this;
  return Expression(std::make_shared<RemappedNode>(root_, new_index));
}

Expression Expression::widened(const TypePtr& type) const { return Expression(corvane::widened(root_, type)); }

Result<arrow::ArrayVector> evaluate_all(std::span<const Expression> expressions, const BatchPtr& batch) {
  SharedExtractions extractions(expressions);
  arrow::ArrayVector columns;
  columns.reserve(expressions.size());
  for (const Expression& expression : expressions) columns.push_back(TRY(expression.evaluate(batch, &extractions)));
  return columns;
}

Status in_parts(std::span<const Expression> expressions, const BatchPtr& batch,
                FunctionRef<Status(const BatchPtr&)> compute) {
  constexpr int64_t kMostValues = 1 << 21;
  if (std::ssize(expressions) * batch->num_rows() <= kMostValues) return compute(batch);
  const int64_t computed = std::ranges::count_if(expressions, [](const auto& each) { return !each.as_column(); });
  const int64_t most_rows = std::max<int64_t>(kMostValues / std::max<int64_t>(computed, 1), 1);
  for (int64_t first = 0; first < batch->num_rows(); first += most_rows) TRY(compute(batch->Slice(first, most_rows)));
  return {};
}

Result<std::pair<Expression, Expression>> as_keys(const Expression& left, const Expression& right) {
  const NodePair keys = TRY(as_keys(left.root(), right.root()));
  return std::pair(Expression(keys.first), Expression(keys.second));
}

ScanPredicate to_scan_predicate(const Expression& predicate) {
  predicate.prepare();
  return FilterMaker().filter(predicate.root(), true);
}

SourcePtr filter(SourcePtr input, Expression predicate, RowBound row_bound) {
  if (predicate.has_subquery()) input = prepared(std::move(input), {predicate});
  SchemaPtr schema = input->schema();
  auto step = [predicate](const BatchPtr& batch, BatchSink sink) -> Status {
    const Selection kept = TRY(predicate.select(batch));
    if (kept.empty()) return {};
    return sink(std::ssize(kept) == batch->num_rows() ? batch : TRY(take(batch, kept)));
  };
  return transform_maybe_in_chunks(std::move(input), std::move(schema), std::move(step), {std::move(predicate)},
                                   row_bound);
}

SourcePtr project(SourcePtr input, std::vector<Expression> expressions, const Names& names) {
  if (std::ranges::any_of(expressions, &Expression::has_subquery)) input = prepared(std::move(input), expressions);
  arrow::FieldVector fields;
  fields.reserve(names.size());
  for (size_t i = 0; i < names.size(); ++i) fields.push_back(arrow::field(names[i], expressions[i].type()));
  SchemaPtr schema = arrow::schema(std::move(fields));
  auto step = [schema, expressions](const BatchPtr& batch, BatchSink sink) -> Status {
    return in_parts(expressions, batch, [&](const BatchPtr& part) -> Status {
      return sink(make_batch(schema, part->num_rows(), TRY(evaluate_all(expressions, part))));
    });
  };
  return transform_maybe_in_chunks(std::move(input), std::move(schema), std::move(step), std::move(expressions), {});
}

}  // namespace corvane
