#include "query/executor/bind/lateral_view.h"

#include "query/executor/bind/bind_expression.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/choice.h"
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

// The values of one column. Among integers, a date or a timestamp is its number.
Result<TypePtr> unify_stacked(Nodes& values) {
  const auto has = [&](auto test) { return std::ranges::any_of(values, test); };
  const bool has_integer = has([](const NodePtr& value) { return value->type_id() == arrow::Type::INT64; });
  if (has_integer && !has([](const NodePtr& value) { return is_text(*value); })) {
    for (NodePtr& value : values) value = is_temporal(*value) ? as_number(value) : value;
  }
  const TypePtr type = TRY(unify("STACK", values));
  if (type->id() != arrow::Type::NA) return type;
  for (NodePtr& value : values) value = null_of(arrow::int64());
  return arrow::int64();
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
    Nodes values;
    for (const Expressions& block : blocks) values.push_back(block[column].root());
    const TypePtr type = TRY(unify_stacked(values));
    for (size_t row = 0; row < blocks.size(); ++row) blocks[row][column] = Expression(std::move(values[row]));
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
