#include "query/executor/explain/route_names.h"

#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/explain/join_text.h"
#include "query/executor/expressions/expression.h"
#include "query/parser/classify.h"

namespace corvane {
namespace {

using enum BinaryOperator;

const SqlExpr& inside_one_parenthesis(const SqlExpr& tree) {
  const auto* paren = tree.get_if<expr::Paren>();
  return paren ? *paren->inner : tree;
}

bool has_aggregate(const SqlExpr& tree) {
  const auto* call = tree.get_if<expr::Function>();
  if (call && kind_of_call(call->name) == CallKind::Aggregate) return true;
  bool found = false;
  for_each_child(tree, [&](const SqlExpr& child) { found |= has_aggregate(child); });
  return found;
}

bool is_text(const SqlExpr& tree) {
  const auto* literal = tree.get_if<expr::Literal>();
  return literal && literal->value.kind() == ValueKind::String;
}

// A statement, and what its clauses compare.
class Query {
 public:
  Query(const SelectStatement& select, const RoutedTable& table, const FileSchema* joined, CountRows count_rows)
      : select(select), table(table), joined(joined), count_rows(count_rows) {}

  const SelectStatement& select;
  const RoutedTable& table;
  const FileSchema* joined;
  CountRows count_rows;

  bool groups() const { return !select.group_by.empty(); }
  bool is_distinct() const { return select.distinct || select.distinct_on; }
  bool has_page() const { return select.limit || select.offset; }
  uint64_t page_rows() const { return select.limit.value_or(0) + select.offset.value_or(0); }
  bool aggregates() const {
    return std::ranges::any_of(select.columns, [](const SelectColumn& item) {
      const auto* computed = item.get_if<item::Expression>();
      return item.is<item::Aggregate>() || (computed && has_aggregate(computed->expr));
    });
  }
  // How many rows of the table meet `condition`; all of them without one.
  int64_t count_where(std::optional<SqlExpr> condition) const {
    SelectStatement count;
    count.columns.push_back(item::Aggregate{.func = AggregateFunction::Count});
    count.from = select.from;
    count.where_clause = std::move(condition);
    return count_rows(std::move(count));
  }
  bool has_window() const { return std::ranges::any_of(select.columns, &SelectColumn::is<item::WindowFunction>); }

  const SchemaColumn* column(std::string_view name) const {
    const auto position = table.schema.column_index(std::string(bare(name)));
    return position ? &table.schema.columns[*position] : nullptr;
  }
  bool is_text_column(std::string_view name) const {
    const SchemaColumn* found = column(name);
    return found && info(found->type).storage == StorageClass::String;
  }
  bool is_integer_column(std::string_view name) const {
    const SchemaColumn* found = column(name);
    return found && found->type >= ColumnType::Int8 && found->type <= ColumnType::UInt64;
  }
  bool is_number_column(std::string_view name) const {
    const SchemaColumn* found = column(name);
    return is_integer_column(name) ||
           (found && (found->type == ColumnType::Float32 || found->type == ColumnType::Float64));
  }

  // The only GROUP BY key, when it is a plain column.
  const std::string* plain_key() const {
    const bool is_plain = select.group_by.size() == 1 && (select.group_by_exprs.empty() || !select.group_by_exprs[0]);
    return is_plain ? &select.group_by[0] : nullptr;
  }
  const expr::Function* computed_key(std::initializer_list<std::string_view> names) const {
    const bool has_one = select.group_by.size() == 1 && !select.group_by_exprs.empty() && select.group_by_exprs[0];
    const auto* call = has_one ? select.group_by_exprs[0]->get_if<expr::Function>() : nullptr;
    const bool is_named = call && std::ranges::any_of(names, [&](std::string_view name) {
                            return equals_ignoring_case(call->name, name);
                          });
    return is_named ? call : nullptr;
  }
  bool orders_by_columns() const {
    return std::ranges::none_of(select.order_by, [](const OrderByClause& key) { return key.expr.has_value(); });
  }
};

// Conditions.

// `column = 'text'`.
const std::string* equal_text_column(const Query& query) {
  const auto* binary = query.select.where_clause ? query.select.where_clause->get_if<expr::BinaryOp>() : nullptr;
  if (!binary || binary->op != Eq) return nullptr;
  const auto *left = binary->left->get_if<expr::Column>(), *right = binary->right->get_if<expr::Column>();
  const auto* column = left && is_text(*binary->right) ? left : right && is_text(*binary->left) ? right : nullptr;
  return column && query.is_text_column(column->name) ? &column->name : nullptr;
}

// A column between numbers, or compared with one.
const std::string* ranged_column(const SqlExpr& tree) {
  if (const auto* between = tree.get_if<expr::Between>()) {
    return !between->negated && is_number(*between->low) && is_number(*between->high) ? &between->column : nullptr;
  }
  const auto* binary = tree.get_if<expr::BinaryOp>();
  if (!binary || binary->op > Ge || binary->op == NotEq) return nullptr;
  const auto *left = binary->left->get_if<expr::Column>(), *right = binary->right->get_if<expr::Column>();
  return left && is_number(*binary->right) ? &left->name : right && is_number(*binary->left) ? &right->name : nullptr;
}

// How many ranges of number columns `tree` joins by AND; 0 when it has anything else.
size_t count_ranges(const Query& query, const SqlExpr& tree) {
  if (const auto* paren = tree.get_if<expr::Paren>()) return count_ranges(query, *paren->inner);
  const auto* binary = tree.get_if<expr::BinaryOp>();
  if (binary && binary->op == And) {
    const size_t left = count_ranges(query, *binary->left), right = count_ranges(query, *binary->right);
    return left && right ? left + right : 0;
  }
  const std::string* column = ranged_column(tree);
  return column && query.is_number_column(*column);
}

bool has_ranges(const Query& query) {
  const size_t ranges = query.select.where_clause ? count_ranges(query, *query.select.where_clause) : 0;
  return ranges > 0 && ranges <= 8;
}

// Select lists.

bool counts_rows(const item::Aggregate& aggregate) {
  return aggregate.func == AggregateFunction::Count && !aggregate.distinct &&
         (!aggregate.column || *aggregate.column == "*" ||
          (!aggregate.column->empty() && is_digit(aggregate.column->front())));
}

const item::Aggregate* only_aggregate(const Query& query) {
  return query.select.columns.size() == 1 ? query.select.columns[0].get_if<item::Aggregate>() : nullptr;
}

bool is_one_count(const Query& query) {
  const auto* aggregate = only_aggregate(query);
  const SelectStatement& select = query.select;
  return aggregate && counts_rows(*aggregate) && !query.groups() && !select.having && !query.is_distinct() &&
         select.order_by.empty() && !query.has_page();
}

bool are_plain_aggregates(const Query& query) {
  return !query.select.columns.empty() && std::ranges::all_of(query.select.columns, [](const SelectColumn& item) {
    const auto* aggregate = item.get_if<item::Aggregate>();
    return aggregate && !aggregate->distinct && (aggregate->column || aggregate->func == AggregateFunction::Count);
  });
}

const std::string* plain_column(const SelectColumn& item) {
  const auto* column = item.get_if<item::Column>();
  const auto* renamed = item.get_if<item::ColumnAlias>();
  return column ? &column->name : renamed ? &renamed->column : nullptr;
}

const SqlExpr* computed_item(const SelectColumn& item) {
  const auto* computed = item.get_if<item::Expression>();
  return computed ? &computed->expr : nullptr;
}

const SqlExpr* counted_condition(const SelectColumn& item, AggregateFunction function = AggregateFunction::Sum) {
  const SqlExpr* computed = computed_item(item);
  return computed ? counted_condition(*computed, function) : nullptr;
}

// Whether each item is the key, or one that `is_other` takes; of these at least one is there.
bool has_key_and(const Query& query, std::string_view key, FunctionRef<bool(const SelectColumn&)> is_other) {
  bool found = false;
  for (const SelectColumn& item : query.select.columns) {
    const std::string* column = plain_column(item);
    if (column && bare(*column) == bare(key)) continue;
    if (column || !is_other(item)) return false;
    found = true;
  }
  return found;
}

bool is_aggregate_among(const SelectColumn& item, std::initializer_list<AggregateFunction> functions) {
  const auto* aggregate = item.get_if<item::Aggregate>();
  return aggregate && !aggregate->distinct && std::ranges::count(functions, aggregate->func) > 0 &&
         (aggregate->column || aggregate->func == AggregateFunction::Count);
}

// The routes of a SELECT over one table.

bool is_deep_page(const Query& query) {
  const SelectStatement& select = query.select;
  return !select.where_clause && !query.groups() && !query.is_distinct() && !select.having &&
         std::ranges::all_of(select.columns, plain_column) && select.order_by.size() == 2 &&
         query.orders_by_columns() && std::ranges::none_of(select.order_by, &OrderByClause::descending) &&
         select.limit && query.page_rows() > 0 && query.is_integer_column(select.order_by[0].column);
}

bool is_row_count(const Query& query) {
  const auto* aggregate = only_aggregate(query);
  return aggregate && counts_rows(*aggregate) && !query.select.where_clause && !query.groups() && !query.select.having;
}

// The text search that every row of the answer has to meet.
const SqlExpr* required_search(const SqlExpr& tree) {
  if (const auto* paren = tree.get_if<expr::Paren>()) return required_search(*paren->inner);
  const auto* both = tree.get_if<expr::BinaryOp>();
  if (!both || both->op != And) return tree.is<expr::FtsMatch>() ? &tree : nullptr;
  const SqlExpr* left = required_search(*both->left);
  return left ? left : required_search(*both->right);
}

bool is_text_selection(const Query& query) {
  const SelectStatement& select = query.select;
  const SqlExpr* search = select.where_clause ? required_search(*select.where_clause) : nullptr;
  if (!search) return false;
  const bool is_page = &without_parentheses(*select.where_clause) == search && select.limit &&
                       select.order_by.empty() && !query.groups() && !select.having && !query.is_distinct() &&
                       std::ranges::none_of(select.columns, &SelectColumn::is<item::Aggregate>);
  const int64_t rows = query.count_where(std::nullopt);
  return rows > 0 && (is_page || rows >= 3 * query.count_where(*search));
}

bool is_distinct_projection(const Query& query) {
  const SelectStatement& select = query.select;
  return select.distinct && !select.distinct_on && select.columns.size() <= 4 && !select.where_clause &&
         !query.groups() && !select.having && std::ranges::all_of(select.columns, [&](const SelectColumn& item) {
           const std::string* column = plain_column(item);
           return column && (query.is_text_column(*column) || query.is_integer_column(*column));
         });
}

bool is_filtered_top(const Query& query) {
  const SelectStatement& select = query.select;
  return has_ranges(query) && !query.aggregates() && !query.groups() && !query.is_distinct() && !query.has_window() &&
         !select.order_by.empty() && select.limit && query.page_rows() > 0 &&
         std::ranges::all_of(select.order_by,
                             [&](const OrderByClause& key) { return !key.expr && query.is_number_column(key.column); });
}

bool is_not_null_top(const Query& query) {
  const SelectStatement& select = query.select;
  const auto* test = select.where_clause ? select.where_clause->get_if<expr::IsNull>() : nullptr;
  return test && test->negated && !query.aggregates() && !query.groups() && !query.is_distinct() &&
         !query.has_window() && !select.order_by.empty() && select.limit && query.page_rows() > 0 &&
         bare(select.order_by[0].column) == bare(test->column) && query.is_number_column(test->column);
}

bool is_total(const Query& query) { return !query.groups() && query.aggregates(); }

bool are_distinct_counts(const Query& query) {
  return is_total(query) && !query.select.where_clause && !query.select.having && !query.is_distinct() &&
         std::ranges::all_of(query.select.columns, [&](const SelectColumn& item) {
           const auto* aggregate = item.get_if<item::Aggregate>();
           return aggregate && aggregate->func == AggregateFunction::Count && aggregate->distinct &&
                  aggregate->column &&
                  (query.is_text_column(*aggregate->column) || query.is_integer_column(*aggregate->column));
         });
}

bool are_conditional_counts(const Query& query, FunctionRef<bool(const SqlExpr&)> takes) {
  const SelectStatement& select = query.select;
  return is_total(query) && !select.where_clause && !select.having && !query.is_distinct() && select.order_by.empty() &&
         !query.has_page() && std::ranges::all_of(select.columns, [&](const SelectColumn& item) {
           const SqlExpr* condition = counted_condition(item);
           return condition && takes(*condition);
         });
}

bool are_range_counts(const Query& query) {
  return are_conditional_counts(query, [&](const SqlExpr& condition) {
    const std::string* column = ranged_column(condition);
    return column && query.is_integer_column(*column);
  });
}

bool are_null_counts(const Query& query) {
  return are_conditional_counts(query, [](const SqlExpr& condition) { return condition.is<expr::IsNull>(); });
}

bool are_stored_totals(const Query& query) {
  const auto* alone = only_aggregate(query);
  const bool counts_distinct = alone && alone->func == AggregateFunction::Count && alone->distinct && alone->column;
  return is_total(query) && !query.select.where_clause && (counts_distinct || are_plain_aggregates(query));
}

bool is_not_filter_count(const Query& query) {
  if (!is_one_count(query) || !query.select.where_clause) return false;
  const auto* both = inside_one_parenthesis(*query.select.where_clause).get_if<expr::BinaryOp>();
  if (!both || both->op != And) return false;
  const SqlExpr &left = inside_one_parenthesis(*both->left), &right = inside_one_parenthesis(*both->right);
  const auto is_outside = [](const SqlExpr& tree) {
    const auto* between = tree.get_if<expr::Between>();
    return between && between->negated && is_number(*between->low) && is_number(*between->high);
  };
  const auto is_unlike = [](const SqlExpr& tree) {
    const auto* like = tree.get_if<expr::Like>();
    return like && like->negated;
  };
  return (is_outside(left) && is_unlike(right)) || (is_unlike(left) && is_outside(right));
}

bool is_bare_total(const Query& query) {
  return is_total(query) && query.select.where_clause && query.select.order_by.empty() && !query.select.limit;
}

bool is_filtered_by_text(const Query& query) {
  if (!is_bare_total(query) || !are_plain_aggregates(query)) return false;
  if (equal_text_column(query)) return true;
  if (const auto* in = query.select.where_clause->get_if<expr::In>()) {
    const auto is_filled = [](const Value& value) {
      return value.kind() == ValueKind::String && !value.as_bytes().empty();
    };
    return !in->negated && !in->values.empty() && query.is_text_column(in->column) &&
           std::ranges::all_of(in->values, is_filled) &&
           std::ranges::all_of(query.select.columns, [](const SelectColumn& item) {
             return item.get_if<item::Aggregate>()->func == AggregateFunction::Count;
           });
  }
  const auto* like = query.select.where_clause->get_if<expr::Like>();
  return like && !like->negated && query.is_text_column(like->column) && like->pattern.size() > 1 &&
         like->pattern.find_first_of("%_") == like->pattern.size() - 1 && like->pattern.ends_with('%');
}

bool is_in_subquery_count(const Query& query) {
  const auto* in = query.select.where_clause ? query.select.where_clause->get_if<expr::InSubquery>() : nullptr;
  return in && !in->negated && is_one_count(query) && query.is_text_column(in->column);
}

bool is_scalar_count(const Query& query) {
  const auto* binary = query.select.where_clause ? query.select.where_clause->get_if<expr::BinaryOp>() : nullptr;
  if (!binary || binary->op > Ge || !is_one_count(query)) return false;
  const bool literal_right = binary->right->is<expr::Literal>();
  if (!literal_right && !binary->left->is<expr::Literal>()) return false;
  const SqlExpr& other = literal_right ? *binary->left : *binary->right;
  if (other.is<expr::Column>()) return false;
  std::set<std::string_view> columns;
  bool has_subquery = false;
  const auto collect = [&](const auto& self, const SqlExpr& tree) -> void {
    if (const auto* column = tree.get_if<expr::Column>()) columns.insert(column->name);
    has_subquery |= tree.is<expr::ScalarSubquery>() || tree.is<expr::ExistsSubquery>() || tree.is<expr::InSubquery>();
    for_each_child(tree, [&](const SqlExpr& child) { self(self, child); });
  };
  collect(collect, other);
  return !has_subquery && columns.size() == 1 && query.is_text_column(*columns.begin());
}

bool is_exists_count(const Query& query) {
  const auto* exists = query.select.where_clause ? query.select.where_clause->get_if<expr::ExistsSubquery>() : nullptr;
  return exists && exists->stmt->where_clause && is_one_count(query);
}

bool is_one_text_group(const Query& query) {
  const std::string* key = query.plain_key();
  return key && query.is_text_column(*key) && !query.is_distinct();
}

bool groups_a_range(const Query& query) {
  if (!is_one_text_group(query) || query.select.having || !query.orders_by_columns()) return false;
  const std::string* filtered = query.select.where_clause ? ranged_column(*query.select.where_clause) : nullptr;
  std::optional<std::string_view> measure;
  return filtered && query.is_number_column(*filtered) &&
         has_key_and(query, *query.plain_key(), [&](const SelectColumn& item) {
           const auto* aggregate = item.get_if<item::Aggregate>();
           if (!aggregate || aggregate->distinct) return false;
           if (counts_rows(*aggregate)) return true;
           const bool adds = aggregate->func == AggregateFunction::Sum || aggregate->func == AggregateFunction::Avg;
           if (!adds || !aggregate->column || (measure && *measure != *aggregate->column)) return false;
           measure = *aggregate->column;
           return true;
         });
}

// Conditions on at most two number columns, the measure among them.
bool is_fused_group(const Query& query) {
  if (!is_one_text_group(query) || !query.orders_by_columns() || !has_ranges(query)) return false;
  std::set<std::string_view> lanes;
  const auto collect = [&](const auto& self, const SqlExpr& tree) -> void {
    if (const std::string* column = ranged_column(tree)) lanes.insert(bare(*column));
    for_each_child(tree, [&](const SqlExpr& child) { self(self, child); });
  };
  collect(collect, *query.select.where_clause);
  size_t measures = 0;
  const bool has_shape = std::ranges::all_of(query.select.columns, [&](const SelectColumn& item) {
    if (const std::string* column = plain_column(item)) return bare(*column) == bare(*query.plain_key());
    const auto* aggregate = item.get_if<item::Aggregate>();
    if (!aggregate || aggregate->distinct) return false;
    if (counts_rows(*aggregate)) return true;
    if (!aggregate->column || !query.is_number_column(*aggregate->column)) return false;
    lanes.insert(bare(*aggregate->column));
    return ++measures == 1;
  });
  return has_shape && lanes.size() <= 2;
}

bool is_filtered_total(const Query& query) { return is_bare_total(query) && equal_text_column(query); }

bool is_total_of_nothing(const Query& query) {
  return is_filtered_total(query) && query.count_where(query.select.where_clause) == 0;
}

bool groups_equal_texts(const Query& query) {
  return query.groups() && query.aggregates() && equal_text_column(query) && !query.select.having &&
         !query.has_page() && query.select.order_by.empty() &&
         std::ranges::none_of(query.select.columns, [](const SelectColumn& item) {
           const auto* aggregate = item.get_if<item::Aggregate>();
           return aggregate && aggregate->distinct;
         });
}

bool seeks_id(const Query& query) {
  const auto* binary = query.select.where_clause ? query.select.where_clause->get_if<expr::BinaryOp>() : nullptr;
  if (!binary || binary->op != Eq) return false;
  const auto* column = binary->left->get_if<expr::Column>();
  return column && column->name == kIdColumn && is_number(*binary->right);
}

const item::Aggregate* only_ordered_group(const Query& query) {
  const SelectStatement& select = query.select;
  if (!select.where_clause || select.having || select.group_by.size() != 1 || select.order_by.size() != 1 ||
      !select.limit) {
    return nullptr;
  }
  const item::Aggregate* only = nullptr;
  for (const SelectColumn& item : select.columns) {
    const auto* aggregate = item.get_if<item::Aggregate>();
    if (!aggregate) continue;
    if (only || aggregate->func == AggregateFunction::Min || aggregate->func == AggregateFunction::Max) return nullptr;
    only = aggregate;
  }
  return only;
}

bool orders_equal_texts(const Query& query) {
  const auto* aggregate = only_ordered_group(query);
  return aggregate && aggregate->func != AggregateFunction::Avg && equal_text_column(query);
}

bool orders_a_range(const Query& query) {
  const auto* between = query.select.where_clause ? query.select.where_clause->get_if<expr::Between>() : nullptr;
  return between && only_ordered_group(query) && ranged_column(*query.select.where_clause) &&
         query.is_text_column(query.select.group_by[0]);
}

bool is_scanned_group(const Query& query) {
  return query.select.where_clause && query.groups() && !query.is_distinct() && !query.has_window() &&
         std::ranges::none_of(query.select.group_by_exprs, [](const auto& key) { return key.has_value(); });
}

bool is_first_page(const Query& query) {
  const SelectStatement& select = query.select;
  return !select.where_clause && select.order_by.empty() && !query.groups() && !select.having && !query.aggregates() &&
         !select.distinct && select.limit.value_or(0) > 0;
}

bool groups_all_rows(const Query& query) {
  return query.groups() && !query.select.where_clause && !query.is_distinct();
}

bool groups_by_part_of_text(const Query& query) {
  const expr::Function* key = groups_all_rows(query) ? query.computed_key({"SUBSTR", "SUBSTRING"}) : nullptr;
  const auto* column = key && key->args.size() >= 2 ? key->args[0].get_if<expr::Column>() : nullptr;
  if (!column || query.select.having || !query.is_text_column(column->name)) return false;
  bool aggregates = false;
  const bool has_shape = std::ranges::all_of(query.select.columns, [&](const SelectColumn& item) {
    if (const auto* computed = item.get_if<item::Expression>()) {
      const auto* call = computed->expr.get_if<expr::Function>();
      return call && (equals_ignoring_case(call->name, "SUBSTR") || equals_ignoring_case(call->name, "SUBSTRING"));
    }
    using enum AggregateFunction;
    return aggregates = is_aggregate_among(item, {Count, Sum, Avg});
  });
  return has_shape && aggregates;
}

bool groups_ratios(const Query& query) {
  const std::string* key = groups_all_rows(query) && !query.select.having ? query.plain_key() : nullptr;
  return key && has_key_and(query, *key, [](const SelectColumn& item) {
           const SqlExpr* computed = computed_item(item);
           return computed && is_average_ratio(*computed);
         });
}

bool groups_numbers(const Query& query) {
  if (!groups_all_rows(query)) return false;
  using enum AggregateFunction;
  const auto is_total = [](const SelectColumn& item) { return is_aggregate_among(item, {Count, Sum, Avg, Min, Max}); };
  if (const std::string* key = query.plain_key())
    return query.is_integer_column(*key) && has_key_and(query, *key, is_total);
  const expr::Function* key = query.computed_key({"MOD"});
  const auto* column = key && key->args.size() == 2 ? key->args[0].get_if<expr::Column>() : nullptr;
  return column && is_number(key->args[1]) && query.is_integer_column(column->name) &&
         std::ranges::any_of(query.select.columns, is_total) &&
         std::ranges::all_of(query.select.columns, [&](const SelectColumn& item) {
           const auto* computed = item.get_if<item::Expression>();
           return is_total(item) || (computed && computed->expr == *query.select.group_by_exprs[0]);
         });
}

// At least one item must be more than a row count.
bool groups_texts(const Query& query) {
  if (!groups_all_rows(query) || !is_one_text_group(query)) return false;
  bool has_more = false;
  return has_key_and(
             query, *query.plain_key(),
             [&](const SelectColumn& item) {
               const auto* aggregate = item.get_if<item::Aggregate>();
               if (aggregate && counts_rows(*aggregate)) return true;
               has_more = true;
               if (aggregate) {
                 return aggregate->column && (aggregate->distinct ? aggregate->func == AggregateFunction::Count &&
                                                                        query.is_text_column(*aggregate->column)
                                                                  : aggregate->func == AggregateFunction::Max);
               }
               const SqlExpr* condition = counted_condition(item);
               if (!condition || !item.get_if<item::Expression>()->alias) return false;
               const auto* in = condition->get_if<expr::In>();
               const auto* equality = condition->get_if<expr::BinaryOp>();
               return (in && !in->negated) ||
                      (equality && equality->op == Eq && (is_text(*equality->left) || is_text(*equality->right)));
             }) &&
         has_more;
}

bool groups_with_range_counts(const Query& query) {
  if (!groups_all_rows(query) || query.select.having || !is_one_text_group(query)) return false;
  bool has_condition = false;
  return has_key_and(query, *query.plain_key(),
                     [&](const SelectColumn& item) {
                       using enum AggregateFunction;
                       if (is_aggregate_among(item, {Count, Sum, Avg})) return true;
                       const SqlExpr* condition = counted_condition(item);
                       return has_condition |= condition && ranged_column(*condition);
                     }) &&
         has_condition;
}

bool groups_plain_totals(const Query& query) {
  if (!groups_all_rows(query) || query.select.group_by.size() > 2) return false;
  const bool computed =
      std::ranges::any_of(query.select.group_by_exprs, [](const auto& key) { return key.has_value(); });
  if (computed ||
      !std::ranges::all_of(query.select.group_by, [&](const auto& key) { return query.is_text_column(key); })) {
    return false;
  }
  using enum AggregateFunction;
  bool has_total = false;
  const bool has_shape = std::ranges::all_of(query.select.columns, [&](const SelectColumn& item) {
    const std::string* column = plain_column(item);
    const bool is_total = is_aggregate_among(item, {Count, Sum, Avg});
    has_total |= is_total;
    return is_total || (column && std::ranges::any_of(query.select.group_by,
                                                      [&](const auto& key) { return bare(key) == bare(*column); }));
  });
  return has_shape && has_total;
}

bool groups_one_condition(const Query& query) {
  const std::string* key = groups_all_rows(query) && !query.select.having ? query.plain_key() : nullptr;
  return key && query.orders_by_columns() && has_key_and(query, *key, [](const SelectColumn& item) {
           const SqlExpr* condition = counted_condition(item, AggregateFunction::Count);
           return condition && ranged_column(*condition);
         });
}

bool orders_by_length(const Query& query) {
  const SelectStatement& select = query.select;
  if (select.where_clause || query.groups() || query.is_distinct() || select.offset || select.having || !select.limit ||
      select.order_by.empty() || select.order_by.size() > 2 || query.aggregates()) {
    return false;
  }
  const auto* call = select.order_by[0].expr ? select.order_by[0].expr->get_if<expr::Function>() : nullptr;
  return call && equals_ignoring_case(call->name, "LENGTH") && call->args.size() == 1 &&
         call->args[0].is<expr::Column>() && (select.order_by.size() == 1 || !select.order_by[1].expr) &&
         std::ranges::all_of(select.columns,
                             [](const SelectColumn& item) { return is_star(item) || plain_column(item); });
}

// The routes of a SELECT with one JOIN.

JoinText join_text(const Query& query) {
  return {{*query.select.from->get_if<from::Table>(), query.table.schema},
          {*query.select.joins[0].right.get_if<from::Table>(), *query.joined}};
}

std::optional<JoinKeys> keys_without_condition(const Query& query) {
  std::optional<JoinKeys> keys = join_text(query).keys(query.select.joins[0].on);
  return keys && keys->others.empty() ? std::move(keys) : std::nullopt;
}

std::optional<JoinKeys> keys_of_grouped_join(const Query& query) {
  const SelectStatement& select = query.select;
  const bool has_shape = select.joins[0].join_type == JoinType::Inner && !select.where_clause && !select.having &&
                         !query.is_distinct() && query.plain_key();
  return has_shape ? keys_without_condition(query) : std::nullopt;
}

bool is_join_count(const Query& query) {
  const JoinClause& join = query.select.joins[0];
  const std::optional<SqlExpr>& where = query.select.where_clause;
  const auto* count = only_aggregate(query);
  if (!is_one_count(query) || (count->column && *count->column != "*" && *count->column != "1")) return false;

  const JoinText text = join_text(query);
  const JoinedTable* padded = join.join_type == JoinType::Left    ? &text.right
                              : join.join_type == JoinType::Right ? &text.left
                                                                  : nullptr;
  const bool where_fits = !where || std::ranges::all_of(conjuncts_of(*where), [&](const SqlExpr* condition) {
    const JoinedTable* table = text.table_of(*condition);
    return table && (table != padded || rejects_nulls(*condition));
  });
  if (join.join_type == JoinType::Cross) return where && where_fits;
  if (!where_fits || (join.join_type != JoinType::Inner && !padded)) return false;
  const std::optional<JoinKeys> keys = text.keys(join.on);
  if (!keys || keys->others.empty()) return keys.has_value();
  const JoinedTable* table = text.table_by_bare_names(keys->others);
  return table && (!padded || table == padded);
}

bool is_preaggregated(const Query& query) {
  const std::optional<JoinKeys> keys = keys_of_grouped_join(query);
  const std::string_view group = keys ? bare(*query.plain_key()) : std::string_view();
  if (!keys || group == keys->left || group == keys->right) return false;
  const auto storage_of = [&](std::string_view name) -> std::optional<StorageClass> {
    const auto position = query.joined->column_index(std::string(name));
    return position ? std::optional(info(query.joined->columns[*position].type).storage) : std::nullopt;
  };
  using enum AggregateFunction;
  return storage_of(group) == StorageClass::String && storage_of(keys->right) == StorageClass::Int64 &&
         query.is_integer_column(keys->left) && has_key_and(query, group, [&](const SelectColumn& item) {
           const auto* aggregate = item.get_if<item::Aggregate>();
           return is_aggregate_among(item, {Count, Sum, Avg, Min, Max}) &&
                  (counts_rows(*aggregate) || query.is_number_column(*aggregate->column));
         });
}

bool is_grouped_join_count(const Query& query) {
  const std::optional<JoinKeys> keys = keys_of_grouped_join(query);
  return keys && keys->left == bare(*query.plain_key()) && query.is_text_column(keys->left) &&
         query.orders_by_columns() &&
         std::ranges::none_of(query.select.order_by,
                              [](const OrderByClause& key) { return key.nulls_first.has_value(); }) &&
         has_key_and(query, keys->left, [&](const SelectColumn& item) {
           const auto* aggregate = item.get_if<item::Aggregate>();
           return aggregate && aggregate->func == AggregateFunction::Count && !aggregate->distinct &&
                  (!aggregate->column || bare(*aggregate->column) == keys->left);
         });
}

bool is_bounded_full_join(const Query& query) {
  const SelectStatement& select = query.select;
  if (select.joins[0].join_type != JoinType::Full || query.is_distinct() || !select.order_by.empty() || select.offset ||
      !select.limit || query.groups() || select.having || !select.where_clause ||
      !std::ranges::all_of(select.columns, plain_column) || !keys_without_condition(query)) {
    return false;
  }
  // One range of the left table, and anything on the right one.
  const JoinText text = join_text(query);
  size_t ranges = 0;
  const bool are_on_one_table = std::ranges::all_of(conjuncts_of(*select.where_clause), [&](const SqlExpr* condition) {
    const JoinedTable* table = text.table_by_bare_names({&condition, 1});
    ranges += table == &text.left;
    return table == &text.right || (table && ranged_column(*condition));
  });
  return are_on_one_table && ranges == 1;
}

struct Route {
  std::string_view name;
  bool (*serves)(const Query&);
};

// The first that serves a statement names it. Those of aggregates never meet the others.
constexpr Route kTableRoutes[] = {
    {"fast_deep_offset", is_deep_page},
    {"count_star_metadata", is_row_count},
    {"fts_row_selection", is_text_selection},
    {"fast_distinct_projection", is_distinct_projection},
    {"fast_numeric_filter_topk", is_filtered_top},
    {"fast_not_null_topk", is_not_null_top},
    {"fast_count_distinct_scalars", are_distinct_counts},
    {"fast_numeric_case_aggregation", are_range_counts},
    {"fast_null_count_aggregation", are_null_counts},
    {"mmap_aggregation", are_stored_totals},
    {"fast_not_filter_count", is_not_filter_count},
    {"empty_string_filter_agg", is_total_of_nothing},
    {"filtered_aggregation", [](const Query& query) { return query.table.has_indexes && is_filtered_total(query); }},
    {"fast_filtered_string_agg", is_filtered_by_text},
    {"fast_filtered_numeric_agg",
     [](const Query& query) { return is_bare_total(query) && are_plain_aggregates(query) && has_ranges(query); }},
    {"fast_in_subquery_count", is_in_subquery_count},
    {"fast_dict_scalar_count", is_scalar_count},
    {"fast_exists_count", is_exists_count},
    {"fast_numeric_filter_group_by", groups_a_range},
    {"fast_fused_group_by", is_fused_group},
    {"filtered_aggregation", is_filtered_total},
    {"storage_string_eq_group_by", groups_equal_texts},
    {"fused_filter_group_order", orders_equal_texts},
    {"fused_between_group_agg", orders_a_range},
    {"scan_group_pipeline",
     [](const Query& query) {
       const char* batches = std::getenv("CORV_BATCH_SCAN");
       return batches && std::string_view(batches) == "0" && is_scanned_group(query);
     }},
    {"batched_scan_pipeline", is_scanned_group},
    {"bounded_projection", is_first_page},
    {"fast_transform_group_by", groups_by_part_of_text},
    {"fast_ratio_group_by", groups_ratios},
    {"fast_numeric_group_by", groups_numbers},
    {"fast_native_string_group_by", groups_texts},
    {"fast_numeric_case_group_by", groups_with_range_counts},
    {"fast_cached_group_by", groups_plain_totals},
    {"fast_cached_case_count", groups_one_condition},
    {"fast_order_by_length", orders_by_length},
};

constexpr Route kJoinRoutes[] = {
    {"join_count_fast_path", is_join_count},
    {"join_preaggregated_dimension", is_preaggregated},
    {"join_groupby_count_pushdown", is_grouped_join_count},
    {"join_bounded_full_outer", is_bounded_full_join},
};

std::string_view find_route(std::span<const Route> routes, const Query& query) {
  const auto found = std::ranges::find_if(routes, [&](const Route& route) { return route.serves(query); });
  return found == routes.end() ? std::string_view() : found->name;
}

}  // namespace

std::string_view route_name(const SelectStatement& select, const RoutedTable& table, const FileSchema* joined,
                            int64_t rows, CountRows count_rows) {
  const Query query(select, table, joined, count_rows);
  if (!select.joins.empty()) return joined && select.joins.size() == 1 ? find_route(kJoinRoutes, query) : "";
  if (seeks_id(query)) {
    if (rows == 0) return "";
    return table.has_pending_changes ? "id_point_lookup_overlay" : "id_point_lookup";
  }
  return find_route(kTableRoutes, query);
}

}  // namespace corvane
