#include "query/executor/expressions/logic.h"

namespace corvane {
namespace {

class NotNode final : public Node {
 public:
  explicit NotNode(NodePtr predicate) : Node(arrow::boolean(), {std::move(predicate)}, Effort::Light, Kind::Not) {}

  Result<Operand> evaluate(const Rows& rows) const override {
    const Operand operand = TRY(children()[0]->evaluate(rows));
    const Arguments arguments{{&operand, 1}, operand.is_constant ? 1 : rows.size()};
    return Operand{boolean_array(operand.rows_that_are(false, arguments.rows), arguments.common_validity()),
                   operand.is_constant};
  }

  Result<Bitmap> rows_that_are(bool wanted, const Rows& rows) const override {
    return children()[0]->rows_that_are(!wanted, rows);
  }
};

NodePtr connective(bool decisive, Nodes terms) {
  if (terms.size() == 1) return std::move(terms[0]);
  return folded(std::make_shared<ConnectiveNode>(decisive, std::move(terms)));
}

}  // namespace

Result<Operand> ConnectiveNode::evaluate(const Rows& rows) const {
  Bitmap open(rows.size(), true);       // no term has been decisive
  Bitmap unanimous(rows.size(), true);  // nor NULL
  for (const NodePtr& term : children()) {
    const Operand value = TRY(term->evaluate_among(open, rows));
    open.remove(value.rows_that_are(decisive_, rows.size()));
    unanimous.keep(value.rows_that_are(!decisive_, rows.size()));
  }
  Bitmap decided = std::move(open);
  decided.invert();
  Bitmap known = decided;
  known.add(unanimous);
  return Operand{boolean_array(std::move(decisive_ ? decided : unanimous), std::move(known).into_buffer())};
}

Result<Bitmap> ConnectiveNode::rows_that_are(bool wanted, const Rows& rows) const {
  const bool any_will_do = wanted == decisive_;
  Bitmap open(rows.size(), true);
  for (const NodePtr& term : children()) {
    Bitmap found = TRY(term->rows_that_are_among(wanted, open, rows));
    if (any_will_do) {
      open.remove(found);
    } else {
      open = std::move(found);
    }
  }
  if (any_will_do) open.invert();
  return open;
}

NodePtr conjunction(Nodes terms) { return connective(false, std::move(terms)); }
NodePtr disjunction(Nodes terms) { return connective(true, std::move(terms)); }

NodePtr negation(NodePtr predicate) { return folded(std::make_shared<NotNode>(std::move(predicate))); }

}  // namespace corvane
