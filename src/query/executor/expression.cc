#include "query/executor/expression.h"

#include "data/array_value.h"
#include "query/executor/expressions/binder.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/expressions/logic.h"

namespace corvane {
namespace {

using Positions = std::vector<int>;

void collect_columns(const Node& node, const Positions* positions, std::vector<int>& found) {
  if (const auto* column = node.as<ColumnNode>()) found.push_back(column->position(positions));
  for (const NodePtr& child : node.children()) collect_columns(*child, positions, found);
}

std::vector<int> columns_of(const Node& node, const Positions* positions) {
  std::vector<int> columns;
  collect_columns(node, positions, columns);
  std::ranges::sort(columns);
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  return columns;
}

// An expression as a node of another, which has its columns where the batch has them.
class RemappedNode final : public Node {
 public:
  RemappedNode(NodePtr root, std::shared_ptr<const Positions> positions)
      : Node(root->type(), column_nodes(*root, *positions), root->effort()),
        root_(std::move(root)),
        positions_(std::move(positions)) {}

  Result<Operand> evaluate(const Rows& rows) const override {
    Positions moved = *positions_;
    if (rows.positions) {
      for (const int column : columns_of(*root_, nullptr)) moved[column] = (*rows.positions)[moved[column]];
    }
    return root_->evaluate({rows.batch, &moved, rows.selection, rows.exact});
  }

  void prepare() const override { root_->prepare(); }

 private:
  static Nodes column_nodes(const Node& root, const Positions& positions) {
    Nodes nodes;
    for (const int column : columns_of(root, &positions))
      nodes.push_back(std::make_shared<ColumnNode>(column, arrow::null()));
    return nodes;
  }

  NodePtr root_;
  std::shared_ptr<const Positions> positions_;
};

// A comparison with a subquery that has run by now is one with a constant.
NodePtr with_known_side(const ComparisonNode& comparison) {
  Nodes sides = comparison.children();
  for (NodePtr& side : sides) {
    if (side->effort() != Effort::Query || !columns_of(*side, nullptr).empty()) continue;
    const Result<Operand> value = evaluate_alone(*side);
    if (value && value->is_constant) side = constant_from(value->array).value_or(side);
  }
  return compare(sides[0], comparison.comparison(), sides[1]).value_or(nullptr);
}

// Turns a predicate into the filter that keeps the rows for which it is `wanted`.
struct FilterMaker {
  const Positions* positions;

  RowFilter filter(const NodePtr& node, bool wanted) const {
    if (node->kind() == Node::Kind::Not) return filter(node->children()[0], !wanted);
    if (const auto* connective = node->as<ConnectiveNode>(); connective && connective->decisive() != wanted) {
      std::vector<RowFilter> terms;
      for (const NodePtr& term : node->children()) terms.push_back(filter(term, wanted));
      return RowFilter::all_of(std::move(terms));
    }
    std::optional<RowFilter> known = tests(node, wanted);
    return known ? std::move(*known) : function(node, wanted);
  }

  // Nothing unless the whole of `node` is tests of columns.
  std::optional<RowFilter> tests(const NodePtr& node, bool wanted) const {
    if (const auto* test = node->as<TestNode>()) {
      const auto* column = test->operand()->as<ColumnNode>();
      if (column) return RowFilter::test(column->position(positions), test->test(wanted));
    } else if (const Value* value = constant_of(node)) {
      return *value == Value::boolean(wanted) ? RowFilter() : RowFilter::any_of({});
    } else if (node->kind() == Node::Kind::Not) {
      return tests(node->children()[0], !wanted);
    } else if (const auto* comparison = node->as<ComparisonNode>(); comparison && node->effort() == Effort::Query) {
      const NodePtr settled = with_known_side(*comparison);
      if (settled && !settled->as<ComparisonNode>()) return tests(settled, wanted);
    } else if (const auto* connective = node->as<ConnectiveNode>()) {
      std::vector<RowFilter> terms;
      for (const NodePtr& term : node->children()) {
        std::optional<RowFilter> known = tests(term, wanted);
        if (!known) return {};
        terms.push_back(std::move(*known));
      }
      return connective->decisive() == wanted ? RowFilter::any_of(std::move(terms))
                                              : RowFilter::all_of(std::move(terms));
    }
    return {};
  }

  RowFilter function(const NodePtr& node, bool wanted) const {
    std::vector<int> columns = columns_of(*node, nullptr);
    Positions places(columns.empty() ? 0 : columns.back() + 1);
    for (size_t place = 0; place < columns.size(); ++place) {
      places[columns[place]] = static_cast<int>(place);
      if (positions) columns[place] = (*positions)[columns[place]];
    }
    return RowFilter::function(std::move(columns), [=](const BatchPtr& batch) -> Result<Selection> {
      if (batch->num_rows() == 0) return Selection();
      return TRY(node->rows_that_are(wanted, {*batch, &places})).rows();
    });
  }
};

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
  const bool moved_alike = std::ranges::all_of(predicates, [&](const Expression& predicate) {
    const auto &one = predicate.positions_, &other = predicates[0].positions_;
    return one == other || (one && other && *one == *other);
  });
  Nodes terms;
  for (const Expression& predicate : predicates) {
    const bool as_it_is = moved_alike || !predicate.positions_;
    terms.push_back(as_it_is ? predicate.root_ : std::make_shared<RemappedNode>(predicate.root_, predicate.positions_));
  }
  NodePtr root = conjunction(std::move(terms));
  return moved_alike ? predicates[0].with_root(std::move(root)) : Expression(std::move(root));
}

Expression Expression::with_root(NodePtr root) const {
  Expression result(std::move(root));
  result.positions_ = positions_;
  return result;
}

const TypePtr& Expression::type() const { return root_->type(); }

std::optional<int> Expression::as_column() const {
  const auto* column = root_->as<ColumnNode>();
  return column ? std::optional(column->position(positions_.get())) : std::nullopt;
}

const Value* Expression::as_constant() const { return constant_of(root_); }

bool Expression::has_subquery() const { return root_->effort() == Effort::Query; }

std::vector<Expression> Expression::conjuncts() const {
  const auto* connective = root_->as<ConnectiveNode>();
  if (!connective || connective->decisive()) return {*this};
  std::vector<Expression> terms;
  for (const NodePtr& term : root_->children())
    std::ranges::move(with_root(term).conjuncts(), std::back_inserter(terms));
  return terms;
}

std::optional<std::pair<Expression, Expression>> Expression::as_equality() const {
  const auto* comparison = root_->as<ComparisonNode>();
  if (!comparison || comparison->comparison() != Comparison::Eq) return {};
  return *as_keys(with_root(root_->children()[0]), with_root(root_->children()[1]));
}

Result<ArrayPtr> Expression::evaluate(const BatchPtr& batch) const {
  if (const std::optional<int> column = as_column()) return batch->column(*column);
  if (batch->num_rows() == 0) return to_result(arrow::MakeArrayOfNull(type(), 0));
  return TRY(root_->evaluate({*batch, positions_.get()})).spread(batch->num_rows());
}

Result<Selection> Expression::select(const BatchPtr& batch) const {
  if (batch->num_rows() == 0) return Selection();
  return TRY(root_->rows_that_are(true, {*batch, positions_.get()})).rows();
}

void Expression::prepare() const { root_->prepare(); }

std::vector<int> Expression::columns() const { return columns_of(*root_, positions_.get()); }

Expression Expression::remapped(std::span<const int> new_index) const {
  if (const std::optional<int> index = as_column()) return column(new_index[*index], type());
  auto positions = std::make_shared<Positions>(new_index.begin(), new_index.end());
  if (positions_) {
    positions->assign(positions_->size(), -1);
    for (const int column : columns_of(*root_, nullptr)) (*positions)[column] = new_index[(*positions_)[column]];
  }
  Expression result(root_);
  result.positions_ = std::move(positions);
  return result;
}

Expression Expression::widened(const TypePtr& type) const { return with_root(corvane::widened(root_, type)); }

Result<Expression> bind_expression(const SqlExpr& tree, const Scope& scope, QueryContext& context) {
  return Expression(TRY(bind_value(tree, scope, context)));
}

Result<Expression> bind_predicate(const SqlExpr& tree, const Scope& scope, QueryContext& context) {
  return Expression(TRY(bind_condition(tree, scope, context)));
}

Result<Expression> bind_column(std::string_view reference, const Scope& scope) {
  NodePtr node = TRY(resolve_reference(reference, scope));
  if (!node) return not_found("Column '", reference, "' not found");
  return Expression(std::move(node));
}

Result<std::pair<Expression, Expression>> as_keys(const Expression& left, const Expression& right) {
  const NodePair keys = TRY(as_keys(left.root_, right.root_));
  return std::pair(left.with_root(keys.first), right.with_root(keys.second));
}

RowFilter to_row_filter(const Expression& predicate) {
  predicate.prepare();
  return FilterMaker{predicate.positions_.get()}.filter(predicate.root_, true);
}

SourcePtr filter(SourcePtr input, Expression predicate) {
  if (predicate.has_subquery()) input = prepared(std::move(input), {predicate});
  SchemaPtr schema = input->schema();
  return transform(std::move(input), std::move(schema), [=](const BatchPtr& batch, BatchSink sink) -> Status {
    const Selection kept = TRY(predicate.select(batch));
    if (kept.empty()) return {};
    return sink(std::ssize(kept) == batch->num_rows() ? batch : TRY(take(batch, kept)));
  });
}

SourcePtr project(SourcePtr input, std::vector<Expression> expressions, const Names& names) {
  if (std::ranges::any_of(expressions, &Expression::has_subquery)) input = prepared(std::move(input), expressions);
  arrow::FieldVector fields;
  fields.reserve(names.size());
  for (size_t i = 0; i < names.size(); ++i) fields.push_back(arrow::field(names[i], expressions[i].type()));
  const SchemaPtr schema = arrow::schema(std::move(fields));
  auto step = [schema, expressions = std::move(expressions)](const BatchPtr& batch, BatchSink sink) -> Status {
    arrow::ArrayVector columns;
    columns.reserve(expressions.size());
    for (const Expression& expression : expressions) columns.push_back(TRY(expression.evaluate(batch)));
    return sink(make_batch(schema, batch->num_rows(), std::move(columns)));
  };
  return transform(std::move(input), schema, std::move(step));
}

}  // namespace corvane
