// One SELECT, clause by clause.
#include "base/numbers.h"
#include "data/text_value.h"
#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/bind/calls.h"
#include "query/executor/bind/json_count.h"
#include "query/executor/bind/nearest_rows.h"
#include "query/executor/bind/select_list.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/expressions/cast.h"

namespace corvane {
namespace {

const std::string* column_argument(const SqlExpr& call) {
  const std::vector<SqlExpr>& arguments = call.get_if<expr::Function>()->args;
  const auto* column = arguments.empty() ? nullptr : arguments[0].get_if<expr::Column>();
  return column ? &column->name : nullptr;
}

// A literal among the values that `written` selects as they are becomes its digits. Beside a text, CASE makes all texts.
SqlExpr with_digits_as_text(const SqlExpr& written) {
  const SqlExpr& tree = without_parentheses(written);
  const auto* sign = tree.get_if<expr::UnaryOp>();
  const bool is_negative = sign && sign->op == UnaryOperator::Minus;
  const auto* literal = (is_negative ? without_parentheses(*sign->expr) : tree).get_if<expr::Literal>();
  if (literal && literal->value.is_decimal()) {
    return expr::Literal{Value::string((is_negative ? *negated(literal->value) : literal->value).as_bytes())};
  }
  SqlExpr text = tree;
  if (auto* choice = text.get_if<expr::Case>()) {
    for (auto& [when, then] : choice->when_then) then = with_digits_as_text(then);
    if (choice->else_expr) **choice->else_expr = with_digits_as_text(**choice->else_expr);
  }
  return text;
}

// Everything behind WHERE. An item of the select list is computed last, for the rows that LIMIT has left, unless a
// clause before that reads it.
class SelectBinder {
 public:
  SelectBinder(const SelectStatement& select, const Binding& binding, BoundFrom from, std::vector<SelectItem> items)
      : select_(select),
        binding_(binding),
        stage_{std::move(from.rows), std::move(from.scope), std::move(from.outer_number)},
        file_(std::move(from.file)),
        items_(std::move(items)),
        values_(items_.size()) {}

  Result<BoundQuery> bind() {
    FoundCalls calls;
    for (const SelectItem& item : items_) {
      if (item.tree) calls.search(*item.tree);
    }
    if (select_.having) calls.search(*select_.having);
    stage_.has_groups = !select_.group_by.empty() || select_.grouping_sets || !calls.aggregates.empty();
    for (const SqlExpr& window : calls.windows) {
      for (const OrderByClause& key : window.get_if<expr::Window>()->order_by) {
        if (!key.expr) calls.search(key_tree(key, stage_));
      }
    }
    for (const OrderByClause& key : select_.order_by) {
      if (!TRY(item_named_by(key))) calls.search(key_tree(key, stage_));
    }
    TRY(bind_groups(calls));
    return finish_select(calls.windows);
  }

 private:
  // An item whose expression has been bound.
  struct ItemValue {
    Expression expression;
    bool read_early = false;
  };

  QueryContext& context() const { return binding_.context(); }

  Status bind_groups(FoundCalls& calls) {
    stage_.has_groups |= !calls.aggregates.empty();
    if (stage_.has_groups) {
      std::vector<GroupKey> keys;
      for (size_t key = 0; key < select_.group_by.size(); ++key) keys.push_back(group_key(key));
      std::ranges::move(calls.concatenations, std::back_inserter(calls.aggregates));
      TRY(add_groups(stage_, keys, select_, calls.aggregates, binding_.execution.statement.grouped_batches, context()));
    } else if (!calls.concatenations.empty()) {
      TRY(add_totals(stage_, calls.concatenations, context()));
    }
    return {};
  }

  // A name is a column of the sources, else an alias of the select list.
  GroupKey group_key(size_t key) const {
    if (key < select_.group_by_exprs.size() && select_.group_by_exprs[key]) return {*select_.group_by_exprs[key]};
    const std::string& name = select_.group_by[key];
    if (stage_.scope.find(name)) return {expr::Column{name}};
    const SelectColumn* item = find_named_key(select_, name);
    if (!item) return {expr::Column{name}};
    const auto* renamed = item->get_if<item::ColumnAlias>();
    return {renamed ? expr::Column{renamed->column} : item->get_if<item::Expression>()->expr, name};
  }

  // HAVING, windows, DISTINCT, ORDER BY, OFFSET, LIMIT, select list.
  Result<BoundQuery> finish_select(std::span<const SqlExpr> windows) {
    TRY(bind_items(false));
    if (select_.having) {
      const Expression condition = TRY(bind_predicate(*select_.having, scope_with_items(true), context()));
      stage_.rows = filtered(std::move(stage_.rows), noting_items(condition).conjuncts());
    }
    if (!windows.empty()) {
      const Scope scope = scope_with_items(stage_.has_groups);
      TRY(add_windows(
          stage_, windows, [&](const SqlExpr& tree) { return bind_in(scope, tree); }, context()));
      if (stage_.has_groups) name_items();
      TRY(bind_items(true));
    }
    std::vector<SortKey> keys = TRY(bind_order_by());
    if (select_.distinct_on) {
      Expressions unique = TRY(bind_distinct_on());
      if (stage_.outer_number) unique.push_back(*stage_.outer_number);
      stage_.rows = ordered(std::move(stage_.rows), std::exchange(keys, {}), {}, context());
      stage_.rows = without_duplicates(std::move(stage_.rows), std::move(unique), context());
    } else if (select_.distinct) {
      Expressions unique;
      for (size_t i = 0; i < items_.size(); ++i) unique.push_back(read_item(i));
      if (stage_.outer_number) unique.push_back(*stage_.outer_number);
      stage_.rows = without_duplicates(std::move(stage_.rows), std::move(unique), context());
    }
    const Page page{select_.offset.value_or(0), select_.limit};
    if (stage_.outer_number) {
      TRY(take_page_of_each(std::move(keys), page));
    } else {
      stage_.rows = ordered(std::move(stage_.rows), std::move(keys), page, context());
    }
    return compute_remaining_items();
  }

  // The page of each outer row, in its order. The order of the outer rows does not matter.
  Status take_page_of_each(std::vector<SortKey> keys, const Page& page) {
    if (!page.limit && page.offset == 0) {
      stage_.rows = ordered(std::move(stage_.rows), std::move(keys), page, context());
      return {};
    }
    const uint64_t end = page.end();
    const bool needs_order = !keys.empty() && page.limit != 1;
    Window window{.partition_by = {*stage_.outer_number}, .order_by = std::move(keys), .most_rows = end};
    window.calls.push_back(TRY(window_call("ROW_NUMBER", {}, {}, true)));
    const Expression place = Expression::column(stage_.rows->width(), window.calls[0].type);
    stage_.rows = with_window(std::move(stage_.rows), std::move(window), context());
    const auto clamped = [](uint64_t rows) { return Value::int64(std::min<uint64_t>(rows, INT64_MAX)); };
    stage_.rows =
        filtered(std::move(stage_.rows),
                 {place.meets(TRY(ColumnPredicate::between(place.type(), clamped(page.offset + 1), clamped(end))))});
    if (needs_order) stage_.rows = ordered(std::move(stage_.rows), {SortKey{.value = place}}, {}, context());
    return {};
  }

  // `100.0 * total / SUM(total) OVER ()`: what stands around a window call reads the grouped columns too, keys first.
  void name_items() {
    for (const SelectItem& item : items_) {
      if (!item.output.type || item.has_made_up_name || stage_.scope.find_alias(item.output.name)) continue;
      const Expression value = Expression::column(item.output.column, item.output.type);
      stage_.scope.add_alias(item.output.name, value.root());
    }
  }

  // Gives each item a column. One that nobody asks for is never computed.
  Status bind_items(bool with_windows) {
    Expressions added;
    for (size_t i = 0; i < items_.size(); ++i) {
      SelectItem& item = items_[i];
      if (item.output.type || (!with_windows && find_first_window(*item.tree))) continue;
      // A literal stands for a key only as a whole item.
      const ScopeColumn* key =
          without_parentheses(*item.tree).is<expr::Literal>() ? stage_.scope.find_offered(*item.tree) : nullptr;
      Expression value =
          key ? Expression::column(key->index, key->type) : TRY(bind_expression(*item.tree, stage_.scope, context()));
      if (with_windows) value = noting_items(std::move(value));
      item.output.type = logical_type(value.type());
      item.output.column = value.as_column().value_or(stage_.rows->width() + std::ssize(added));
      if (value.as_column()) continue;
      added.push_back(value);
      values_[i] = ItemValue{std::move(value)};
    }
    stage_.rows = extended(std::move(stage_.rows), std::move(added));
    return {};
  }

  // The names of the items bound so far, before or behind those of the sources.
  Scope scope_with_items(bool items_first) const {
    Scope scope = stage_.scope;
    for (const SelectItem& item : items_) {
      if (!item.output.type) continue;
      ScopeColumn column{"", item.output.name, item.output.type, item.output.column};
      const bool comes_first = items_first && is_known_by(item, column.name);
      comes_first ? scope.shadow(std::move(column)) : scope.add(std::move(column));
    }
    return scope;
  }

  bool is_known_by(const SelectItem& item, const std::string& name) const {
    const auto is_alias = [&](const SelectItem& other) { return !other.has_made_up_name && other.output.name == name; };
    return item.output.name == name &&
           (!item.has_made_up_name || (!stage_.scope.find(name) && std::ranges::none_of(items_, is_alias)));
  }

  Expression noting_items(Expression expression) {
    const Columns read = expression.columns();
    for (size_t i = 0; i < items_.size(); ++i) {
      if (values_[i] && std::ranges::binary_search(read, items_[i].output.column)) values_[i]->read_early = true;
    }
    return expression;
  }

  Result<Expression> bind_in(const Scope& scope, const SqlExpr& tree) {
    return noting_items(TRY(bind_expression(tree, scope, context())));
  }

  Expression read_item(size_t item) {
    if (values_[item]) values_[item]->read_early = true;
    return Expression::column(items_[item].output.column, items_[item].output.type);
  }

  std::optional<size_t> find_item(auto&& matches) const {
    const auto found = std::ranges::find_if(items_, matches);
    return found == items_.end() ? std::nullopt : std::optional<size_t>(found - items_.begin());
  }

  // `sum(PRICE)` finds the item `SUM(price)`, unless there is a column PRICE too.
  std::optional<size_t> item_spelled(const std::string& text, const SqlExpr& call) const {
    const std::string* argument = column_argument(call);
    if (!argument || stage_.scope.find(*argument)) return std::nullopt;
    for (const SelectColumn& written : select_.columns) {
      const auto* aggregate = written.get_if<item::Aggregate>();
      if (!aggregate || !equals_ignoring_case(aggregate_name(*aggregate), text)) continue;
      return find_item(
          [tree = call_tree(*aggregate)](const SelectItem& item) { return item.tree && *item.tree == tree; });
    }
    return std::nullopt;
  }

  // The item that an ORDER BY key means: by its number, by its name, or by being the same expression.
  Result<std::optional<size_t>> item_named_by(const OrderByClause& key) const {
    const SqlExpr tree = key_tree(key, stage_);
    if (!tree.is<expr::Column>()) {
      const auto same = [&](const SelectItem& item) { return item.tree && stage_.scope.same(*item.tree, tree); };
      const std::optional<size_t> item = find_item(same);
      return item || key.expr ? item : item_spelled(key.column, tree);
    }

    const std::optional<uint64_t> number = key.expr ? std::nullopt : parse_unsigned(key.column);
    if (number && *number >= 1 && *number <= items_.size()) return *number - 1;
    if (const auto named = find_item([&](const SelectItem& item) { return is_known_by(item, key.column); }))
      return named;
    if (number && !stage_.scope.find(key.column))
      return invalid_input("ORDER BY position ", *number, " is not in select list");
    if (stage_.scope.find(key.column)) return std::nullopt;
    return find_item(
        [&](const SelectItem& item) { return item.tree && equals_ignoring_case(item.output.name, key.column); });
  }

  Result<std::vector<SortKey>> bind_order_by() {
    std::vector<SortKey> keys;
    std::optional<Scope> scope;
    for (const OrderByClause& key : select_.order_by) {
      const std::optional<size_t> item = TRY(item_named_by(key));
      if (!item && !scope) scope = scope_with_items(stage_.has_groups);
      Expression value = item ? read_item(*item) : TRY(bind_in(*scope, key_tree(key, stage_)));
      keys.push_back({std::move(value), key.descending, key.nulls_first});
    }
    return keys;
  }

  Result<Expressions> bind_distinct_on() {
    if (select_.distinct_on->empty()) return invalid_input("Expected column name");
    const Scope scope = scope_with_items(stage_.has_groups);
    Expressions keys;
    for (const std::string& name : *select_.distinct_on) {
      Expression& key = keys.emplace_back(TRY(bind_in(scope, expr::Column{name})));
      if (key.as_column()) continue;
      stage_.rows = extended(std::move(stage_.rows), {key});  // an outer reference
      key = Expression::column(stage_.rows->width() - 1, key.type());
    }
    return keys;
  }

  // Makes `output` what a column of `type` takes, unless it is that already.
  Result<bool> store_as(const TypePtr& type, OutputColumn& output, const SqlExpr* tree, Expressions& added) const {
    const bool is_of_file = file_ && output.column < file_->width();
    if (const std::optional<int> column = is_of_file ? file_->column_as(output.column, type) : std::nullopt) {
      output.column = *column;
      output.type = stage_.rows->type(*column);
      return true;
    }
    const bool is_number = output.type->id() == arrow::Type::INT64 || output.type->id() == arrow::Type::DOUBLE;
    if (!is_number || type->id() != arrow::Type::STRING || !binding_.destination->types_literals) return false;
    const Expression value = tree ? TRY(bind_expression(with_digits_as_text(*tree), stage_.scope, context()))
                                  : Expression::column(output.column, output.type);
    output.type = arrow::utf8();
    output.column = stage_.rows->width() + static_cast<int>(added.size());
    added.emplace_back(as_text(value.root()));
    return true;
  }

  Result<BoundQuery> compute_remaining_items() {
    BoundQuery query;
    query.columns.reserve(items_.size());
    Expressions late;
    for (size_t i = 0; i < items_.size(); ++i) {
      OutputColumn& output = query.columns.emplace_back(std::move(items_[i].output));
      output.nullable |= !items_[i].tree && (stage_.has_groups || !select_.joins.empty());
      if (items_[i].stored_as && TRY(store_as(items_[i].stored_as, output, items_[i].tree.get(), late))) continue;
      if (!values_[i] || values_[i]->read_early) continue;
      output.column = stage_.rows->width() + static_cast<int>(late.size());
      late.push_back(std::move(values_[i]->expression));
    }
    if (stage_.outer_number) query.outer_number = stage_.outer_number->as_column();
    query.rows = extended(std::move(stage_.rows), std::move(late));
    return query;
  }

  const SelectStatement& select_;
  const Binding& binding_;
  Stage stage_;
  const ExternalFilePtr file_;
  std::vector<SelectItem> items_;
  std::vector<std::optional<ItemValue>> values_;  // beside `items_`; nothing for a bare column
};

std::vector<SelectItem> all_columns(const Scope& scope) {
  std::vector<SelectItem> items;
  for (const ScopeColumn& column : scope.columns()) {
    items.push_back({{column.name, column.type, column.index, column.nullable}, nullptr});
  }
  return items;
}

// Tells each item the type of the column into which it goes. A text without a type takes that one.
void give_types(std::span<SelectItem> items, const Destination& destination) {
  Names names;
  for (const SelectItem& item : items) names.push_back(item.output.name);
  const std::vector<TypePtr> types = destination.types_for(names).value_or(std::vector<TypePtr>());
  // The other side of a UNION may have more columns, which is refused later.
  for (size_t i = 0; i < std::min(items.size(), types.size()); ++i) {
    items[i].stored_as = types[i];
    const auto* literal = items[i].tree ? items[i].tree->get_if<expr::Literal>() : nullptr;
    if (!literal || !types[i] || !literal->value.is_untyped()) continue;
    items[i].tree = std::make_shared<SqlExpr>(expr::Literal{typed_as(literal->value, types[i]->id())});
  }
}

}  // namespace

Result<BoundQuery> bind_select(const SelectStatement& select, const Binding& binding) {
  TRY(binding.context().check_cancelled());
  const bool is_search = exploded_search(select) != nullptr;
  std::optional<BoundFrom> json_count = TRY(bind_json_count(select, binding));
  BoundFrom from = json_count  ? std::move(*json_count)
                   : is_search ? TRY(bind_exploded_search(select, binding))
                               : TRY(bind_from(select, binding));
  if (binding.together && !from.outer_number) return unsupported("These rows answer for one outer row");
  note_route(binding.context(), is_search ? "topk_explode" : "generic_executor");
  std::vector<SelectItem> items = is_search ? all_columns(from.scope) : TRY(expand_select_list(select, from));
  const Destination* destination = binding.destination;
  if (destination && (from.file || destination->types_literals)) give_types(items, *destination);
  // Rows without columns, as of the JSON file `[{}]`, show nothing and cannot be compared.
  if (items.empty()) from.rows = filtered(std::move(from.rows), {Expression::constant(Value::boolean(false))});
  return SelectBinder(select, binding, std::move(from), std::move(items)).bind();
}

}  // namespace corvane
