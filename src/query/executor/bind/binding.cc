#include "query/executor/bind/binding.h"

#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/cte.h"
#include "query/executor/bind/decorrelation.h"
#include "query/executor/bind/select_list.h"
#include "query/executor/context/statement_state.h"
#include "query/parser/classify.h"

namespace corvane {
namespace {

// A subquery runs inside the evaluation of the expression around it, and so takes the stack of many levels.
constexpr size_t kLevelsOfSubquery = 10;

bool has_columns_of(const BoundQuery& query, const arrow::Schema& schema) {
  return std::ranges::equal(query.columns, schema.fields(), [](const OutputColumn& column, const auto& field) {
    return column.name == field->name() && column.nullable == field->nullable();
  });
}

// The aliases that stand behind a column of the source where the query names them: in GROUP BY, DISTINCT ON and windows,
// and without groups in ORDER BY, unless they are the whole key.
std::set<std::string> aliases_behind_columns(const SelectStatement& select) {
  SelectStatement places{.distinct_on = select.distinct_on, .group_by = select.group_by};
  for (const SelectColumn& item : select.columns) {
    const auto* window = item.get_if<item::WindowFunction>();
    if (window) places.columns.push_back(item::Expression{window_expression(*window)});
  }
  const auto is_item = [&](const OrderByClause& key) { return !key.expr && find_named_key(select, key.column); };
  if (!has_groups(select)) {
    std::ranges::remove_copy_if(select.order_by, std::back_inserter(places.order_by), is_item);
  }
  const std::optional<std::set<std::string>> names = column_names_in(&places);
  std::set<std::string> aliases;
  for (const SelectColumn& item : select.columns) {
    const OptionalName alias = item.visit([](const auto& named) -> OptionalName {
      if constexpr (requires { named.alias; }) return named.alias;
      return std::nullopt;
    });
    if (alias && (!names || names->contains(*alias))) aliases.insert(*alias);
  }
  return aliases;
}

}  // namespace

Result<Binding> Binding::deeper(size_t levels) const {
  if (depth + levels > execution.statement.most_levels) return invalid_input("Statement is nested too deeply");
  Binding deeper = *this;
  deeper.depth += levels;
  deeper.destination = nullptr;
  return deeper;
}

Binding Binding::inside_source(const SelectStatement& select) const {
  Binding inside = *this;
  inside.together = false;
  inside.destination = nullptr;
  // A column that goes into a table as it is has the type of the table's column, as with COPY.
  const bool stores_columns =
      destination && select.from && !select.from->is<from::Table>() && select.joins.empty() && !has_groups(select);
  inside.file_types.clear();
  if (stores_columns) inside.file_types = destination->types().value_or(std::vector<TypePtr>());
  // The rows that DISTINCT leaves out are read too, and must not fail. As texts they never do.
  if (select.distinct || select.distinct_on) {
    std::erase_if(inside.file_types, [](const TypePtr& type) { return type->id() != arrow::Type::STRING; });
  }
  const bool shows_columns = std::ranges::any_of(select.columns, is_star);
  const bool reads_first_rows = (file_needs.stops_early || select.limit) && select.order_by.empty();
  inside.file_needs = {.stops_early = execution.statement.only_described || (reads_first_rows && !has_groups(select)),
                       .columns = outer || !select.joins.empty() ? FileNeeds::Columns::All
                                  : shows_columns                ? FileNeeds::Columns::Shown
                                                                 : FileNeeds::Columns::Named};
  const bool reads_file = select.from && select.from->is<from::DirectFile, from::TableFunction>();
  if (reads_file && inside.file_needs.columns == FileNeeds::Columns::Named) {
    inside.file_needs.disputed = aliases_behind_columns(select);
  }
  if (outer) inside.outer = outer->inside_source();
  return inside;
}

Scope Binding::scope() const {
  Scope scope;
  scope.set_outer(outer);
  const auto bind = [execution = execution, depth = depth](const SelectStatement& select,
                                                           OuterRow* outer) -> Result<BoundQuery> {
    const bool together = outer && outer->all_rows();
    const Binding inside = TRY(Binding{execution, outer, true, together, depth}.deeper(kLevelsOfSubquery));
    BoundQuery query = TRY(bind_select(select, inside));
    hide_row_ids(query, select);
    return query;
  };
  scope.allow_subqueries(
      [bind](const SelectStatement& select, OuterRow* outer) -> Result<SourcePtr> {
        BoundQuery query = TRY(bind(select, outer));
        RowRequest request{.any_order = query.outer_number.has_value()};
        if (query.outer_number && outer->needs_one_row_of_each()) {
          request.first = std::make_shared<FirstRows>(*query.outer_number, std::vector<SortKey>(), 1);
        }
        show_outer_number(query);
        SchemaPtr schema = schema_of(query);
        return deferred(std::move(schema),
                        [query = std::move(query), request = std::move(request)] { return open(query, request); });
      },
      [bind](const SelectStatement& select, OuterRow* outer) -> Result<double> {
        return TRY(bind(select, outer)).rows->estimate({}).most_handled;
      });
  return scope;
}

Result<BoundQuery> bind_query(const SqlStatement& query, const Binding& binding) {
  if (const auto* select = query.get_if<statement::Select>()) return bind_select(select->select, binding);
  if (const auto* compound = query.get_if<statement::Union>()) return bind_set_operation(compound->compound, binding);
  if (const auto* entry = query.get_if<statement::Cte>()) {
    Binding inside = binding;
    inside.execution.common_tables = with_entry(*entry, binding.execution).common_tables;
    return bind_query(*entry->main, inside);
  }
  return invalid_input("Subquery must be SELECT or set operation");
}

BoundQuery with_columns_of(const arrow::Schema& schema, RelationPtr rows) {
  BoundQuery query{std::move(rows)};
  query.columns.reserve(schema.num_fields());
  for (const auto& field : schema.fields()) {
    query.columns.push_back({field->name(), logical_type(field->type()), static_cast<int>(query.columns.size())});
  }
  return query;
}

void hide_row_ids(BoundQuery& bound, const SqlStatement& query) {
  if (const auto* select = query.get_if<statement::Select>()) hide_row_ids(bound, select->select);
  if (const auto* compound = query.get_if<statement::Union>()) hide_row_ids(bound, *compound->compound.left);
}

void hide_row_ids(BoundQuery& bound, const SelectStatement& select) {
  if (select.columns.size() != 1 || !select.columns[0].is<item::All>() || bound.columns.size() == 1) return;
  std::erase_if(bound.columns, [](const OutputColumn& column) { return column.name == kIdColumn; });
}

void show_outer_number(BoundQuery& bound) {
  if (bound.outer_number) bound.columns.push_back({"", arrow::int64(), *std::exchange(bound.outer_number, {})});
}

SchemaPtr schema_of(const BoundQuery& query) {
  arrow::FieldVector fields;
  fields.reserve(query.columns.size());
  for (const OutputColumn& column : query.columns) {
    fields.push_back(std::make_shared<arrow::Field>(column.name, column.type, column.nullable));
  }
  return arrow::schema(std::move(fields));
}

Result<SourcePtr> open(const BoundQuery& query, RowRequest request) {
  InputColumns needed(query.rows->width());
  Columns positions;
  positions.reserve(query.columns.size());
  for (const OutputColumn& column : query.columns) positions.push_back(needed.add(column.column));
  request.columns = needed.columns();
  SourcePtr rows = TRY(query.rows->open(std::move(request)));
  // Making a schema costs as much as reading a row.
  if (has_columns_of(query, *rows->schema())) return rows;
  return pick(std::move(rows), std::move(positions), schema_of(query));
}

void note_route(QueryContext& context, std::string_view route) {
  if (context.route.empty()) context.route = route;
}

}  // namespace corvane
