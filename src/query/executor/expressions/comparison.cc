#include "query/executor/expressions/comparison.h"

#include <cmath>
#include <map>

#include "base/calendar.h"
#include "base/numbers.h"
#include "data/array_value.h"
#include "data/common_type.h"
#include "data/predicates/mirrored.h"
#include "data/text_value.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/kernel.h"
#include "query/executor/expressions/logic.h"
#include "storage/schema.h"

namespace corvane {
namespace {

using Id = arrow::Type;
using enum Comparison;

Effort effort_of_comparing(const Node& operand) { return is_text(operand) ? Effort::Heavy : Effort::Light; }

// `left` and `right` are functions from row to value.
Bitmap compare_rows(size_t rows, auto left, Comparison comparison, auto right) {
  if (comparison == Eq || comparison == NotEq) {
    Bitmap equal = Bitmap::from(rows, [=](size_t row) { return left(row) == right(row); });
    if (comparison == NotEq) equal.invert();
    return equal;
  }
  Bitmap found = comparison == Lt || comparison == Ge
                     ? Bitmap::from(rows, [=](size_t row) { return left(row) < right(row); })
                     : Bitmap::from(rows, [=](size_t row) { return right(row) < left(row); });
  if (comparison == Ge || comparison == Le) found.invert();
  return found;
}

// `Compared` is a type that holds every value of both columns exactly.
template <class T, class Compared = T>
auto numbers(const Operand& column) {
  check_held_as<T>(*column.array);
  return [values = values_of<T>(*column.array).data()](size_t row) { return static_cast<Compared>(values[row]); };
}

template <class T>
auto cells(const Operand& column) {
  return [cells = Cells<T>(column)](size_t row) { return cells.is_null(row) ? T() : cells[row]; };
}

Bitmap compare_columns(const Operand& left, Comparison comparison, const Operand& right) {
  static_assert(std::numeric_limits<long double>::digits >= 64);
  const size_t rows = left.array->length();
  switch (left.type_id()) {
    case Id::BOOL:
      return compare_rows(rows, cells<bool>(left), comparison, cells<bool>(right));
    case Id::DATE32:
      return compare_rows(rows, numbers<int32_t>(left), comparison, numbers<int32_t>(right));
    case Id::DOUBLE:
      if (right.type_id() == Id::INT64) return compare_columns(right, mirrored(comparison), left);
      return compare_rows(rows, numbers<double>(left), comparison, numbers<double>(right));
    case Id::INT64:
    case Id::TIMESTAMP:
      if (right.type_id() == Id::DOUBLE) {
        return compare_rows(rows, numbers<int64_t, long double>(left), comparison, numbers<double, long double>(right));
      }
      return compare_rows(rows, numbers<int64_t>(left), comparison, numbers<int64_t>(right));
    default:
      return compare_rows(rows, cells<std::string_view>(left), comparison, cells<std::string_view>(right));
  }
}

// The rows that are neither NULL nor NaN.
Bitmap comparable_rows(const Operand& column) {
  Bitmap rows = Bitmap::validity_of(*column.array);
  if (column.type_id() == Id::DOUBLE) {
    rows.keep(
        Bitmap::from(rows.size(), [value = numbers<double>(column)](size_t row) { return !std::isnan(value(row)); }));
  }
  return rows;
}

int64_t zero_or_one(bool value) { return value; }

std::optional<double> unless_nan(double value) { return std::isnan(value) ? std::nullopt : std::optional(value); }

// `operand` converted as far as it has to be to meet `other`.
NodePtr beside(NodePtr operand, const Node& other) {
  if (operand->type_id() == Id::NA) return null_of(other.type_id() == Id::NA ? arrow::int64() : other.type());
  if (operand->type_id() == Id::BOOL && is_number(other)) return apply_per_row<zero_or_one>({operand}, Effort::Light);
  if (is_text(*operand) && is_temporal(other)) return as_timestamp(std::move(operand));
  if (operand->type_id() == Id::DATE32 && other.type_id() == Id::TIMESTAMP) return widened(operand, other.type());
  if (is_temporal(*operand) && other.type_id() == Id::INT64) return as_number(std::move(operand));
  return operand;
}

// What to write where a text meets a value of another type.
std::string_view advice(const Node& left, const Node& right) {
  if (!is_text(left) && !is_text(right)) return {};
  if (left.type_id() == Id::BOOL || right.type_id() == Id::BOOL) return "; write TRUE for a Boolean, 'true' for a text";
  return is_number(left) || is_number(right) ? "; write CAST(... AS DOUBLE) around the text" : "";
}

Status bring_together(NodePtr& left, NodePtr& right) {
  if (left->type_id() != right->type_id() || left->type_id() == Id::NA) {
    if (right->type_id() == Id::NA) right = beside(right, *left);
    left = beside(left, *right);
    right = beside(right, *left);
    left = beside(left, *right);  // a date whose other side has become a timestamp
  }
  const Id::type id = left->type_id();
  if ((id == right->type_id() && id != Id::EXTENSION) || (is_number(*left) && is_number(*right))) return {};
  return invalid_data("Cannot compare ", type_name(*left->type()), " with ", type_name(*right->type()),
                      advice(*left, *right));
}

// Whether a test of `operand` takes the constant as it is.
bool is_ready_for_test(const Node& operand, const NodePtr& bound) {
  if (!constant_of(bound) || operand.type_id() == Id::NA) return false;
  if (is_temporal(operand) && (is_temporal(*bound) || bound->type_id() == Id::INT64)) return true;
  return operand.type_id() == bound->type_id() || (is_number(operand) && is_number(*bound));
}

}  // namespace

TestNode::TestNode(NodePtr operand, ColumnPredicate test, NodePtr equal_to)
    : Node(arrow::boolean(), {operand}, effort_of_comparing(*operand), kKind),
      test_(std::move(test)),
      equal_to_(std::move(equal_to)) {}

Result<Operand> TestNode::evaluate(const Rows& rows) const {
  const Operand value = TRY(operand()->evaluate(rows));
  return Operand{TRY(test_.evaluate(value.array)), value.is_constant};
}

Result<Bitmap> TestNode::rows_that_are(bool wanted, const Rows& rows) const {
  const Operand value = TRY(operand()->evaluate(rows));
  Bitmap found = TRY(test(wanted).passing(*value.array));
  if (value.is_constant) return Bitmap(rows.size(), found[0]);
  return found;
}

std::optional<NullTest> as_null_test(const Node& node) {
  if (const auto* moved = node.as<RemappedNode>()) {
    const std::optional<NullTest> inner = as_null_test(*moved->root());
    return inner ? std::optional(NullTest{moved->positions(nullptr)[inner->column], inner->wants_null}) : std::nullopt;
  }
  if (node.kind() == Node::Kind::Not) {
    const std::optional<NullTest> inner = as_null_test(*node.children()[0]);
    return inner ? std::optional(NullTest{inner->column, !inner->wants_null}) : std::nullopt;
  }
  const auto* test = node.as<TestNode>();
  const auto* column = test && test->test(true).is_about_null() ? test->operand()->as<ColumnNode>() : nullptr;
  if (!column) return std::nullopt;
  const bool holds_for_values = test->test(true).must_match({}, {});
  return NullTest{column->position(nullptr), !holds_for_values};
}

ComparisonNode::ComparisonNode(NodePtr left, Comparison comparison, NodePtr right)
    : Node(arrow::boolean(), {left, right}, effort_of_comparing(*left), kKind), comparison_(comparison) {}

Result<Operand> ComparisonNode::evaluate(const Rows& rows) const {
  const Operand left = TRY(children()[0]->evaluate(rows));
  return compare_operands(left, comparison_, TRY(children()[1]->evaluate(rows)));
}

Result<Operand> compare_operands(const Operand& left, Comparison comparison, const Operand& right) {
  if (right.is_constant) {
    const Value value = TRY(value_at(*right.array, 0));
    const ColumnPredicate test = TRY(ColumnPredicate::compare(logical_type(left.array->type()), comparison, value));
    return Operand{TRY(test.evaluate(left.array)), left.is_constant};
  }
  if (left.is_constant) return compare_operands(right, mirrored(comparison), left);
  Bitmap validity = comparable_rows(left);
  validity.keep(comparable_rows(right));
  return Operand{boolean_array(compare_columns(left, comparison, right), std::move(validity).into_buffer())};
}

Result<Value> coerce_literal(const Value& value, const arrow::DataType& type, std::string_view column) {
  if (value.kind() != ValueKind::String) return value;
  if (value.meaning() != ValueKind::String) {
    const bool is_number = value.is_decimal() || type.id() == Id::INT64;
    Value known = typed_as(value, is_number ? Id::DOUBLE : type.id());
    if (known.kind() != ValueKind::String) return known;
  }
  const std::string& text = value.as_bytes();
  const auto name = [&] { return column.empty() ? "" : concat(" '", column, '\''); };
  const auto refuse = [&](std::string_view kind, std::string_view wanted) {
    std::string quoted;
    append_debug_string(quoted, text);
    return invalid_input("cannot compare ", kind, " column", name(), " with non-", wanted, " string ", quoted);
  };
  switch (type.id()) {
    case Id::INT64:
      if (column == kIdColumn) {
        const std::optional<uint64_t> id = parse_unsigned(text);
        if (!id) return refuse("unsigned integer", "integer");
        return std::in_range<int64_t>(*id) ? Value::int64(*id) : Value::float64(*id);
      }
      if (const std::optional<int64_t> integer = parse_integer(text)) return Value::int64(*integer);
      return refuse("integer", "integer");
    case Id::DOUBLE:
      if (const std::optional<double> number = parse_float(text)) {
        if (std::isfinite(*number)) return Value::float64(*number);
        return invalid_input("floating-point comparison", column.empty() ? "" : " for column", name(),
                             " requires a finite value");
      }
      return refuse("floating-point", "numeric");
    case Id::DATE32:
      if (const std::optional<int64_t> micros = parse_timestamp(text)) {
        return *micros % kMicrosPerDay == 0 ? Value::date(day_of(*micros)) : Value::timestamp(*micros);
      }
      return refuse("date", "date");
    case Id::TIMESTAMP:
      if (const std::optional<int64_t> micros = parse_timestamp(text)) return Value::timestamp(*micros);
      return refuse("timestamp", "timestamp");
    default:
      return value;
  }
}

Result<NodePtr> compare(NodePtr left, Comparison comparison, NodePtr right) {
  if (left->type_id() == Id::NA || right->type_id() == Id::NA) return null_of(arrow::boolean());
  if (!is_ready_for_test(*left, right) && !is_ready_for_test(*right, left)) TRY(bring_together(left, right));
  if (!constant_of(right)) {
    if (!constant_of(left)) return std::make_shared<ComparisonNode>(std::move(left), comparison, std::move(right));
    std::swap(left, right);
    comparison = mirrored(comparison);
  }
  ColumnPredicate test = TRY(ColumnPredicate::compare(left->type(), comparison, *constant_of(right)));
  return folded(
      std::make_shared<TestNode>(std::move(left), std::move(test), comparison == Eq ? std::move(right) : nullptr));
}

Result<NodePtr> between(NodePtr operand, NodePtr low, NodePtr high) {
  if (is_ready_for_test(*operand, low) && is_ready_for_test(*operand, high)) {
    return tested(operand, TRY(ColumnPredicate::between(operand->type(), *constant_of(low), *constant_of(high))));
  }
  NodePtr from = TRY(compare(operand, Ge, std::move(low)));
  NodePtr to = TRY(compare(operand, Le, std::move(high)));
  return conjunction({std::move(from), std::move(to)});
}

Result<NodePtr> in_list(NodePtr operand, std::span<const Value> values) {
  if (values.empty()) return constant(Value::boolean(false));
  if (operand->type_id() == Id::NA) return null_of(arrow::boolean());
  for (size_t i = 0; i < values.size(); ++i) {  // the list takes the types that `=` takes
    if (i > 0 && values[i].kind() == values[i - 1].kind()) continue;
    NodePtr left = operand, right = TRY(literal(values[i]));
    if (!is_ready_for_test(*left, right)) TRY(bring_together(left, right));
  }
  return tested(operand, TRY(ColumnPredicate::in_list(operand->type(), values)));
}

NodePtr tested(NodePtr operand, ColumnPredicate test) {
  if (operand->type_id() == Id::NA) operand = null_of(arrow::int64());
  return folded(std::make_shared<TestNode>(std::move(operand), std::move(test), nullptr));
}

Result<Nodes> with_equalities_joined(Nodes terms) {
  struct List {
    size_t place;  // of its first equality among the terms that are kept
    std::vector<Value> values;
  };
  std::map<int, List> lists;
  Nodes kept;
  for (NodePtr& term : terms) {
    const auto* test = term->as<TestNode>();
    const auto* column = test && test->equal_to() ? test->operand()->as<ColumnNode>() : nullptr;
    if (column) {
      const auto [list, is_new] = lists.try_emplace(column->position(nullptr), List{kept.size()});
      list->second.values.push_back(*test->equal_to());
      if (!is_new) continue;
    }
    kept.push_back(std::move(term));
  }
  for (const auto& [column, list] : lists) {
    if (list.values.size() > 1) kept[list.place] = TRY(in_list(kept[list.place]->children()[0], list.values));
  }
  return kept;
}

Result<NodePair> as_keys(NodePtr left, NodePtr right) {
  TRY(bring_together(left, right));
  const bool both_floats = left->type_id() == right->type_id();
  const auto key = [&](NodePtr side) {
    if (side->type_id() != Id::DOUBLE) return side;
    return both_floats ? apply_per_row<unless_nan>({side}, Effort::Light)
                       : apply_per_row<exact_integer>({side}, Effort::Light);
  };
  return NodePair(key(std::move(left)), key(std::move(right)));
}

}  // namespace corvane
