// UNION, INTERSECT and EXCEPT, with the ORDER BY, OFFSET and LIMIT behind them.
#include "base/numbers.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/bind/binding.h"
#include "query/executor/operators/set_operations.h"
#include "query/executor/plan/relation_steps.h"

namespace corvane {
namespace {

SetOperand with_types_of(const arrow::Schema& schema, BoundQuery side) {
  Columns columns;
  Expressions widened;
  for (int i = 0; i < schema.num_fields(); ++i) {
    const OutputColumn& output = side.columns[i];
    const TypePtr& type = schema.field(i)->type();
    if (output.type->Equals(*type)) {
      columns.push_back(output.column);
    } else {
      columns.push_back(side.rows->width() + static_cast<int>(widened.size()));
      widened.push_back(Expression::column(output.column, output.type).widened(type));
    }
  }
  return {extended(std::move(side.rows), std::move(widened)), std::move(columns)};
}

// Combined rows have no sources, so a qualifier says nothing.
Result<Expression> bind_key(const OrderByClause& key, const Scope& scope, QueryContext& context) {
  if (key.expr) return bind_expression(*key.expr, scope, context);
  const std::vector<ScopeColumn>& columns = scope.columns();
  const std::optional<uint64_t> number = parse_unsigned(key.column);
  const ScopeColumn* column =
      number && *number >= 1 && *number <= columns.size() ? &columns[*number - 1] : scope.find(key.column);
  if (column) return Expression::column(column->index, column->type);
  if (number) return invalid_input("ORDER BY position ", *number, " is not in select list");
  return bind_column(unqualified(key.column), scope);
}

}  // namespace

Result<BoundQuery> order_combined_rows(BoundQuery query, const UnionStatement& compound, const Binding& binding) {
  std::vector<SortKey> keys;
  if (!compound.order_by.empty()) {
    Scope scope = binding.scope();
    for (const OutputColumn& output : query.columns) scope.add({"", output.name, output.type, output.column});
    for (const OrderByClause& key : compound.order_by) {
      Expression value = TRY(bind_key(key, scope, binding.context()));
      keys.push_back({std::move(value), key.descending, key.nulls_first});
    }
  }
  query.rows =
      ordered(std::move(query.rows), std::move(keys), {compound.offset.value_or(0), compound.limit}, binding.context());
  return query;
}

Result<BoundQuery> bind_set_operation(const UnionStatement& compound, const Binding& binding) {
  Binding side = binding;
  side.file_needs.stops_early = (binding.file_needs.stops_early || compound.limit) && compound.order_by.empty();
  Destination common;  // the combined rows have the names of the left side, which is bound first
  std::optional<std::vector<TypePtr>> stored;
  if (binding.destination && compound.set_op == SetOperation::Union && compound.order_by.empty()) {
    common = *binding.destination;
    // Both sides of a column need one type. Into a column of texts both can go as such; but where equal rows count once,
    // they must not differ by how they are written.
    common.types = [&]() -> Result<std::vector<TypePtr>> {
      std::vector<TypePtr> types = TRY(binding.destination->types());
      std::erase_if(types, [&](const TypePtr& type) { return !compound.all || type->id() != arrow::Type::STRING; });
      return types;
    };
    common.types_literals |= !common.types().value_or(std::vector<TypePtr>()).empty();
    common.types_for = [&](const Names& names) -> Result<std::vector<TypePtr>> {
      if (!stored) stored = TRY(binding.destination->types_for(names));
      return *stored;
    };
  }
  side.destination = common.types_for ? &common : nullptr;
  BoundQuery left = TRY(bind_query(*compound.left, side));
  BoundQuery right = TRY(bind_query(*compound.right, side));
  show_outer_number(left);
  show_outer_number(right);
  const SchemaPtr schema = TRY(common_schema(*schema_of(left), *schema_of(right)));
  RelationPtr rows = combined(with_types_of(*schema, std::move(left)), with_types_of(*schema, std::move(right)),
                              compound.set_op, binding.context());
  if (!compound.all) {
    Expressions columns;
    for (int i = 0; i < schema->num_fields(); ++i) columns.push_back(Expression::column(i, schema->field(i)->type()));
    rows = without_duplicates(std::move(rows), std::move(columns), binding.context());
  }
  if (binding.together && (compound.limit || compound.offset || !compound.order_by.empty())) {
    return unsupported("ORDER BY and LIMIT are for the rows of one outer row");
  }
  BoundQuery all = with_columns_of(*schema, std::move(rows));
  if (binding.together) {
    all.outer_number = all.columns.back().column;
    all.columns.pop_back();
  }
  return order_combined_rows(std::move(all), compound, binding);
}

}  // namespace corvane
