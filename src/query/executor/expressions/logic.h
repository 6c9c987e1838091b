// AND, OR and NOT: the one place of three-valued logic.
#pragma once

#include "query/executor/expressions/node.h"

namespace corvane {

// AND or OR of any number of predicates. A term is reached by the rows that those before it have left open.
class ConnectiveNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Connective;

  ConnectiveNode(bool decisive, Nodes terms)
      : Node(arrow::boolean(), std::move(terms), Effort::Light, kKind), decisive_(decisive) {}

  // The value of a term that decides the whole: false for AND, true for OR.
  bool decisive() const { return decisive_; }

  Result<Operand> evaluate(const Rows& rows) const override;
  Result<Bitmap> rows_that_are(bool wanted, const Rows& rows) const override;

 private:
  bool decisive_;
};

// Each takes at least one term.
NodePtr conjunction(Nodes terms);
NodePtr disjunction(Nodes terms);

NodePtr negation(NodePtr predicate);

}  // namespace corvane
