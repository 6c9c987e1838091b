#include "query/executor/bind/lateral_view.h"

#include "data/common_type.h"
#include "data/keys/comparable_column.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/expressions/kernel.h"
#include "query/executor/plan/lateral_views.h"

namespace corvane {
namespace {

Result<bool> bind_explode(const auto& view, const std::string* position_alias, BoundFrom& from, QueryContext& context) {
  const Expression value = TRY(bind_expression(view.expr, from.scope, context));
  if (!is_text(*value.type()) && value.type()->id() != arrow::Type::NA) {
    return invalid_data(position_alias ? "POSEXPLODE" : "EXPLODE", " currently requires a string or SPLIT result");
  }
  const int first_new = from.rows->width();
  if (position_alias) from.scope.add({view.table_alias, *position_alias, arrow::int64(), first_new});
  from.scope.add({view.table_alias, view.column_alias, arrow::utf8(), first_new + 1});
  from.rows = exploded(std::move(from.rows), value.widened(arrow::utf8()), view.outer);
  return true;
}

// The type that holds all values of a column. Failing that, text comes before floats, and floats before integers.
TypePtr stacked_type(const std::vector<Expressions>& blocks, size_t column) {
  TypePtr common = arrow::null();
  bool has_text = false, has_floats = false;
  for (const Expressions& block : blocks) {
    const TypePtr& type = block[column].type();
    if (common) common = common_type(common, type);
    has_text |= is_text(*type);
    has_floats |= type->id() == arrow::Type::DOUBLE;
  }
  if (common && common->id() != arrow::Type::NA) return common;
  return has_text ? arrow::utf8() : has_floats ? arrow::float64() : arrow::int64();
}

// Among integers, a date or a timestamp is its number. Any other value that `type` cannot hold is NULL.
Expression stacked_value(const Expression& value, const TypePtr& type) {
  if (type->id() == arrow::Type::INT64 && arrow::is_temporal(value.type()->id())) {
    const auto as_number = [](const Arguments& arguments) -> Result<ArrayPtr> {
      return to_result(TRY(comparable(arguments[0].array))->View(arrow::int64()));
    };
    return Expression(apply_kernel(as_number, type, {value.root()}, Effort::Light));
  }
  return (common_type(type, value.type()) ? value : Expression::constant(Value())).widened(type);
}

Result<bool> bind_stack(const from::LateralStack& view, BoundFrom& from, QueryContext& context) {
  const size_t columns = view.column_aliases.size();
  if (view.rows == 0 || columns == 0 || view.values.size() % columns != 0 ||
      view.values.size() / columns != view.rows) {
    return invalid_input("Invalid STACK shape");
  }
  std::vector<Expressions> blocks(view.rows);
  for (size_t i = 0; i < view.values.size(); ++i) {
    blocks[i / columns].push_back(TRY(bind_expression(view.values[i], from.scope, context)));
  }
  for (size_t column = 0; column < columns; ++column) {
    const TypePtr type = stacked_type(blocks, column);
    for (Expressions& block : blocks) block[column] = stacked_value(block[column], type);
    from.scope.add(
        {view.table_alias, view.column_aliases[column], type, from.rows->width() + static_cast<int>(column)});
  }
  from.rows = stacked(std::move(from.rows), std::move(blocks), context);
  return true;
}

}  // namespace

Result<bool> bind_lateral_view(const FromItem& source, BoundFrom& from, QueryContext& context) {
  return source.visit(Overloaded{
      [&](const from::LateralExplode& view) { return bind_explode(view, nullptr, from, context); },
      [&](const from::LateralPosExplode& view) { return bind_explode(view, &view.position_alias, from, context); },
      [&](const from::LateralStack& view) { return bind_stack(view, from, context); },
      [](const auto&) -> Result<bool> { return false; },
  });
}

}  // namespace corvane
