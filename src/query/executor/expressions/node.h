// The nodes of a bound expression, and the rows that they are evaluated over.
//
// An error counts only in rows that reach it: `b <> 0 AND a / b > 1` succeeds where b is 0. Since picking rows costs
// more than arithmetic does, a node that only some rows reach is first tried over all of them, and after an error once
// more over those alone.
#pragma once

#include "query/executor/expressions/operand.h"

namespace corvane {

// For each index that columns were bound to, their position in a batch. Null while they have not moved.
using Positions = std::vector<int>;

class SharedExtractions;

// The rows of a batch, or some of them. There is at least one.
struct Rows {
  const arrow::RecordBatch& batch;
  const Positions* positions = nullptr;
  const Selection* selection = nullptr;
  bool exact = false;  // an error has occurred: no node is tried over rows that do not reach it
  SharedExtractions* extractions = nullptr;

  size_t size() const { return selection ? selection->size() : batch.num_rows(); }
};

// What a node costs for each row, which decides from which share of the rows on it pays to pick them.
enum class Effort : uint8_t { Light, Heavy, Query };

class Node;
using NodePtr = std::shared_ptr<const Node>;
using Nodes = std::vector<NodePtr>;

class Node {
 public:
  // The kinds that somebody looks into.
  enum class Kind : uint8_t {
    Column,
    Remapped,
    Constant,
    Test,
    Comparison,
    Connective,
    Not,
    Random,
    Hint,
    Extraction,
    Flag,
    Correlated,  // a subquery that refers to the row around it
    Other
  };

  virtual ~Node() = default;

  const TypePtr& type() const { return type_; }
  arrow::Type::type type_id() const { return type_->id(); }
  const Nodes& children() const { return children_; }
  Effort effort() const { return effort_; }
  // Whether some row may give an error, so that it matters which rows reach this node.
  bool can_fail() const { return can_fail_; }
  Kind kind() const { return kind_; }
  template <class Derived>
  const Derived* as() const {
    return kind_ == Derived::kKind ? static_cast<const Derived*>(this) : nullptr;
  }

  virtual Result<Operand> evaluate(const Rows& rows) const = 0;
  // Of a predicate: the rows for which it is `wanted`, and not NULL.
  virtual Result<Bitmap> rows_that_are(bool wanted, const Rows& rows) const;
  // Does the work that is needed once for all batches, such as running a subquery.
  virtual void prepare() const;
  // Null but for a correlated subquery that may yet run queries of its own.
  virtual QueryContext* context() const { return nullptr; }

  // Evaluate only the rows in `reached`, for operands that later branches may not reach. The values of other rows are
  // arbitrary, and other rows are never selected.
  Result<Operand> evaluate_among(const Bitmap& reached, const Rows& rows) const;
  Result<Bitmap> rows_that_are_among(bool wanted, const Bitmap& reached, const Rows& rows) const;

 protected:
  Node(TypePtr type, Nodes children, Effort own_effort = Effort::Light, Kind kind = Kind::Other, bool can_fail = false);
  // For a node that deals with the errors of its children.
  void never_fails() { can_fail_ = false; }

 private:
  TypePtr type_;
  Nodes children_;
  Effort effort_;
  Kind kind_;
  bool can_fail_;
};

class ColumnNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Column;

  ColumnNode(int index, const TypePtr& type) : Node(logical_type(type), {}, Effort::Light, kKind), index_(index) {}

  int position(const Positions* positions) const { return positions ? (*positions)[index_] : index_; }
  Result<Operand> evaluate(const Rows& rows) const override;

 private:
  int index_;
};

// An expression whose columns have moved since it was bound. Its tree is shared, not copied.
class RemappedNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Remapped;

  RemappedNode(const NodePtr& root, std::span<const int> new_index);

  const NodePtr& root() const { return children()[0]; }
  // Those of the columns of `root`, given those that hold for this node.
  Positions positions(const Positions* outer) const;

  Result<Operand> evaluate(const Rows& rows) const override;
  Result<Bitmap> rows_that_are(bool wanted, const Rows& rows) const override;

 private:
  Positions positions_;  // -1 where `root` has no column
};

// The positions that `node` reads, ascending.
std::vector<int> columns_of(const Node& node, const Positions* positions = nullptr);

class ConstantNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Constant;

  ConstantNode(TypePtr type, Value value, ArrayPtr row = nullptr, bool is_literal = true)
      : Node(std::move(type), {}, Effort::Light, kKind),
        value_(std::move(value)),
        row_(std::move(row)),
        is_literal_(is_literal) {}

  const Value& value() const { return value_; }
  // Whether it was written in the query. Else it comes from an outer column, and has the type of that.
  bool is_literal() const { return is_literal_; }
  Result<Operand> evaluate(const Rows& rows) const override;

 private:
  Value value_;
  ArrayPtr row_;  // null until evaluated: a literal in a comparison never is
  bool is_literal_;
};

inline const Value* constant_of(const NodePtr& node) {
  const auto* constant = node->as<ConstantNode>();
  return constant ? &constant->value() : nullptr;
}

// The text of a literal, which takes the type of its place if it can; null for any other node.
inline const Value* text_literal(const NodePtr& node) {
  const auto* constant = node->as<ConstantNode>();
  return constant && constant->is_literal() && is_text(*node->type()) ? &constant->value() : nullptr;
}

// Integers of every width become Int64, floats Float64. `value` is no array.
NodePtr constant(Value value);
// A constant of any value; an array is an error.
Result<NodePtr> literal(const Value& value);
NodePtr null_of(TypePtr type);
Result<NodePtr> constant_from(const ArrayPtr& row, bool is_literal = true);

// The value of a node that reads no column.
Result<Operand> evaluate_alone(const Node& node);

// A constant in place of a node whose children are all constants. An error is left for the rows that reach it.
NodePtr folded(NodePtr node);

}  // namespace corvane
