#include "query/executor/expressions/node.h"

#include "data/array_value.h"
#include "data/stream/batch_source.h"
#include "data/text_value.h"

namespace corvane {
namespace {

constexpr uint64_t kLongestConstant = 64 << 10;

bool is_worth_trying_all(Effort effort, size_t reached, const Rows& rows) {
  if (rows.exact || effort == Effort::Query) return false;
  return reached * (effort == Effort::Light ? 16 : 2) > rows.size();
}

// The numbers in the batch of some of `rows`.
Selection in_batch(Selection picked, const Rows& rows) {
  if (rows.selection) {
    for (uint32_t& row : picked) row = (*rows.selection)[row];
  }
  return picked;
}

void collect_columns(const Node& node, const Positions* positions, std::vector<int>& found) {
  if (const auto* column = node.as<ColumnNode>()) {
    found.push_back(column->position(positions));
  } else if (const auto* remapped = node.as<RemappedNode>()) {
    std::ranges::copy_if(remapped->positions(positions), std::back_inserter(found), [](int at) { return at >= 0; });
  } else {
    for (const NodePtr& child : node.children()) collect_columns(*child, positions, found);
  }
}

}  // namespace

Node::Node(TypePtr type, Nodes children, Effort own_effort, Kind kind, bool can_fail)
    : type_(std::move(type)), children_(std::move(children)), effort_(own_effort), kind_(kind), can_fail_(can_fail) {
  for (const NodePtr& child : children_) {
    effort_ = std::max(effort_, child->effort_);
    can_fail_ |= child->can_fail_;
  }
}

Result<Bitmap> Node::rows_that_are(bool wanted, const Rows& rows) const {
  return TRY(evaluate(rows)).rows_that_are(wanted, rows.size());
}

void Node::prepare() const {
  if (effort_ != Effort::Query) return;
  for (const NodePtr& child : children_) child->prepare();
}

Result<Operand> Node::evaluate_among(const Bitmap& reached, const Rows& rows) const {
  if (kind_ == Kind::Column || kind_ == Kind::Constant) return evaluate(rows);
  const size_t count = reached.count();
  if (count == rows.size()) return evaluate(rows);
  if (count == 0) return Operand{TRY(single_row(type_, {})), true};
  const bool try_all = is_worth_trying_all(effort_, count, rows);
  if (try_all) {
    if (Result<Operand> all = evaluate(rows)) return all;
  }

  const Selection picked = reached.rows(), selection = in_batch(picked, rows);
  const Operand some = TRY(evaluate({rows.batch, rows.positions, &selection, rows.exact || try_all}));
  if (some.is_constant) return some;
  // The other rows are NULL, so that no long text is copied into them.
  Selection places(rows.size());
  for (uint32_t place = 0; place < count; ++place) places[picked[place]] = place;
  const ArrayPtr indices = make_array(arrow::uint32(), std::move(places), Bitmap(reached).into_buffer());
  return Operand{TRY(arrow::compute::Take(*some.array, *indices))};
}

Result<Bitmap> Node::rows_that_are_among(bool wanted, const Bitmap& reached, const Rows& rows) const {
  const size_t count = reached.count();
  if (count == rows.size()) return rows_that_are(wanted, rows);
  if (count == 0) return reached;
  const bool try_all = is_worth_trying_all(effort_, count, rows);
  if (try_all) {
    if (Result<Bitmap> all = rows_that_are(wanted, rows)) {
      all->keep(reached);
      return all;
    }
  }

  const Selection selection = in_batch(reached.rows(), rows);
  const Bitmap some = TRY(rows_that_are(wanted, {rows.batch, rows.positions, &selection, rows.exact || try_all}));
  Bitmap found = reached;
  found.keep_among(some);
  return found;
}

Result<Operand> ColumnNode::evaluate(const Rows& rows) const {
  ArrayPtr column = rows.batch.column(position(rows.positions));
  if (rows.selection) column = TRY(take(column, *rows.selection));
  DCHECK(!column->data()->dictionary || column->data()->dictionary->GetNullCount() == 0);
  return Operand{std::move(column)};
}

RemappedNode::RemappedNode(const NodePtr& root, std::span<const int> new_index)
    : Node(root->type(), {root->kind() == kKind ? root->children()[0] : root}, Effort::Light, kKind) {
  if (const auto* earlier = root->as<RemappedNode>()) {
    positions_ = earlier->positions_;
    for (int& position : positions_) position = position < 0 ? position : new_index[position];
    return;
  }
  positions_.assign(new_index.size(), -1);
  for (const int column : columns_of(*root)) positions_[column] = new_index[column];
}

Positions RemappedNode::positions(const Positions* outer) const {
  Positions moved = positions_;
  for (int& position : moved) position = position < 0 || !outer ? position : (*outer)[position];
  return moved;
}

Result<Operand> RemappedNode::evaluate(const Rows& rows) const {
  const Positions moved = positions(rows.positions);
  return root()->evaluate({rows.batch, &moved, rows.selection, rows.exact, rows.extractions});
}

Result<Bitmap> RemappedNode::rows_that_are(bool wanted, const Rows& rows) const {
  const Positions moved = positions(rows.positions);
  return root()->rows_that_are(wanted, {rows.batch, &moved, rows.selection, rows.exact, rows.extractions});
}

std::vector<int> columns_of(const Node& node, const Positions* positions) {
  std::vector<int> columns;
  collect_columns(node, positions, columns);
  std::ranges::sort(columns);
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  return columns;
}

Result<Operand> ConstantNode::evaluate(const Rows&) const {
  return Operand{row_ ? row_ : TRY(single_row(type(), value_)), true};
}

NodePtr constant(Value value) {
  if (value.is_decimal()) value = without_digits(value);
  const auto of = [](const TypePtr& type, Value held) { return std::make_shared<ConstantNode>(type, std::move(held)); };
  if (value.is_signed()) return of(arrow::int64(), Value::int64(value.as_int64()));
  if (value.is_unsigned()) return of(arrow::int64(), Value::int64(static_cast<int64_t>(value.as_uint64())));
  if (value.is_float()) return of(arrow::float64(), Value::float64(value.as_float64()));
  switch (value.kind()) {
    case ValueKind::Json:
      return of(arrow::utf8(), Value::string(value.as_bytes()));
    case ValueKind::Blob:
    case ValueKind::FixedList:
      return of(arrow::binary(), Value::binary(value.as_bytes()));
    default:
      const TypePtr type = arrow_type_of(value);
      return of(type, std::move(value));
  }
}

Result<NodePtr> literal(const Value& value) {
  if (value.kind() == ValueKind::Array) return unsupported("Array values not supported in expressions");
  return constant(value);
}

NodePtr null_of(TypePtr type) { return std::make_shared<ConstantNode>(std::move(type), Value()); }

Result<NodePtr> constant_from(const ArrayPtr& row, bool is_literal) {
  const ArrayPtr uncoded = TRY(plain(row));
  Value value = TRY(value_at(*uncoded, 0));
  return std::make_shared<ConstantNode>(uncoded->type(), std::move(value), uncoded, is_literal);
}

Result<Operand> evaluate_alone(const Node& node) {
  static const BatchPtr one_row = arrow::RecordBatch::Make(arrow::schema({}), 1, arrow::ArrayVector());
  return node.evaluate({*one_row});
}

NodePtr folded(NodePtr node) {
  if (!std::ranges::all_of(node->children(), constant_of)) return node;
  const Result<Operand> result = evaluate_alone(*node);
  // A long text is made when it is needed, since nobody would charge the constant.
  if (result && byte_size(*result->array->data()) > kLongestConstant) return node;
  const auto is_literal = [](const NodePtr& child) { return child->as<ConstantNode>()->is_literal(); };
  return result ? constant_from(result->array, std::ranges::all_of(node->children(), is_literal)).value_or(node) : node;
}

}  // namespace corvane
