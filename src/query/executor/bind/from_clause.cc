#include "query/executor/bind/from_clause.h"

#include <set>

#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/bind/index_access.h"
#include "query/executor/bind/lateral_view.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/plan/join_relation.h"

namespace corvane {
namespace {

using Conjuncts = std::vector<const SqlExpr*>;

// The names of an equality of two columns.
std::optional<std::pair<std::string_view, std::string_view>> equal_columns(const SqlExpr& tree) {
  const auto* comparison = without_parentheses(tree).get_if<expr::BinaryOp>();
  if (!comparison || comparison->op != BinaryOperator::Eq) return std::nullopt;
  const auto *first = comparison->left->get_if<expr::Column>(), *second = comparison->right->get_if<expr::Column>();
  if (!first || !second) return std::nullopt;
  return std::pair<std::string_view, std::string_view>(first->name, second->name);
}

// Whether `test` holds for a column that the tree names outside of its subqueries.
bool names_any(const SqlExpr& tree, FunctionRef<bool(const std::string& name)> test) {
  const std::string* name = column_named_by(tree);
  bool found = name && test(*name);
  for_each_child(tree, [&](const SqlExpr& operand) { found = found || names_any(operand, test); });
  return found;
}

// What the columns of a source may be qualified with.
struct SourceNames {
  std::string qualifier, table;
};

SourceNames names_of(const FromItem& source) {
  return source.visit(Overloaded{
      [](const from::Table& table) {
        const bool has_other_name = table.alias || table.table.contains('.');
        return SourceNames{table.alias.value_or(table.table),
                           std::string(has_other_name ? unqualified(table.table) : "")};
      },
      [](const from::Subquery& derived) { return SourceNames{derived.alias}; },
      [](const from::TableFunction& function) { return SourceNames{function.alias.value_or(function.func)}; },
      [](const from::DirectFile& file) { return SourceNames{file.alias.value_or(file.file)}; },
      [](const from::TopkDistance& nearest) { return SourceNames{nearest.alias.value_or("")}; },
      [](const auto& lateral) { return SourceNames{lateral.table_alias}; },
  });
}

void add_columns(Scope& scope, std::vector<OutputColumn> columns, const SourceNames& names, int first_index) {
  for (OutputColumn& column : columns) {
    scope.add({names.qualifier, std::move(column.name), std::move(column.type), first_index + column.column,
               names.table, column.nullable, column.packed < 0 ? -1 : first_index + column.packed});
  }
}

// Gives each name a column of its own: of `SELECT k AS a, k AS b`, a grouping set may keep one and leave out the other.
void separate_columns(BoundQuery& source) {
  std::set<int> taken;
  Expressions copies;
  for (OutputColumn& output : source.columns) {
    if (taken.insert(output.column).second) continue;
    copies.push_back(Expression::column(output.column, output.type));
    output.column = source.rows->width() + static_cast<int>(copies.size()) - 1;
  }
  source.rows = extended(std::move(source.rows), std::move(copies));
}

BoundQuery one_row(QueryContext& context) {
  static const SchemaPtr schema = arrow::schema({arrow::field("_dummy", arrow::int64())});
  Batches row = {make_batch(schema, 1, {make_array(arrow::int64(), Vector<int64_t>{0})})};
  return with_columns_of(*schema, in_memory(collected_rows(schema, std::move(row), MemoryReservation(context.budget))));
}

class FromBinder {
 public:
  FromBinder(const SelectStatement& select, const Binding& binding)
      : select_(select), binding_(binding), from_{.scope = binding.scope()} {}

  Result<BoundFrom> bind() {
    TRY(bind_first_source());
    if (adds_outer_rows_last_) {
      from_.scope.set_outer(binding_.outer->inside_source());
    } else if (binding_.together) {
      TRY(add_outer_rows());
    }
    for (const JoinClause& clause : select_.joins) {
      if (!TRY(bind_lateral_view(clause.right, from_, binding_.context()))) TRY(bind_join(clause));
    }
    if (adds_outer_rows_last_) {
      if (binding_.outer->was_read_inside()) return unsupported("A join before the outer rows reads one");
      from_.scope.set_outer(binding_.outer);
      TRY(add_outer_rows());
    }
    if (select_.where_clause) {
      const Expression condition = TRY(bind_predicate(*select_.where_clause, from_.scope, binding_.context()));
      from_.rows = filtered(std::move(from_.rows), condition.conjuncts());
    }
    return std::move(from_);
  }

 private:
  // The right side of the first equality of two columns in ON.
  struct RightKey {
    size_t position;  // in the scope
    bool qualified;
  };

  // The outer rows stand before the first source, so that every join has them on its left side. A RIGHT or FULL join
  // would add rows without an outer one, so they are joined with what comes of it.
  Status add_outer_rows() {
    RelationPtr outer = in_memory(binding_.outer->all_rows());
    const int outer_width = outer->width();
    from_.outer_number = Expression::column(outer_width - 1, arrow::int64());
    from_.scope.move_columns(outer_width);
    const Expressions conditions = TRY(take_source_number(outer_width));
    from_.rows = joined(std::move(outer), std::move(from_.rows), JoinType::Cross, conditions, binding_.context());
    return {};
  }

  // Where the source at hand has rows of its own for each outer row, the condition that brings them together.
  Result<Expressions> take_source_number(int first_column) {
    Expressions conditions;
    if (const std::optional<int> column = std::exchange(source_number_, std::nullopt)) {
      const Expression of_source = Expression::column(first_column + *column, arrow::int64());
      conditions.push_back(TRY(Expression::equality(*from_.outer_number, of_source)));
    }
    return conditions;
  }

  Result<BoundQuery> bind_written_source(const FromItem& written) {
    Binding inside = binding_.inside_source(select_);
    BoundQuery source = TRY(bind_source(written, inside));
    if (binding_.together && binding_.outer->was_read_inside()) {
      const auto* derived = written.get_if<from::Subquery>();
      if (!derived || adds_outer_rows_last_) return unsupported("A source before the outer rows reads one");
      inside.outer = binding_.outer;
      inside.together = true;
      source = TRY(bind_query(*derived->stmt, inside));
      source_number_ = std::exchange(source.outer_number, {});
    }
    if (select_.grouping_sets) separate_columns(source);
    return source;
  }

  Status bind_first_source() {
    BoundQuery source;
    SourceNames names;
    if (select_.from) {
      source = TRY(bind_written_source(*select_.from));
      names = names_of(*select_.from);
    } else if (counts_rows_alone(select_) || !select_.joins.empty()) {
      const std::string current = binding_.execution.state->table.value_or("default");
      Binding without_entries = binding_.inside_source(select_);
      without_entries.execution.common_tables = nullptr;
      source = TRY(bind_named_source(current, without_entries));
      names.qualifier = current;
    } else {
      source = one_row(binding_.context());
    }
    from_.scope.set_text_search(
        std::make_shared<TextSearch>(binding_.execution, names.qualifier, source.table, source.snapshot, &select_));
    from_.file = std::move(source.file);
    add_columns(from_.scope, std::move(source.columns), names, 0);
    std::optional<Expression> chosen = TRY(choose_rows(select_, source, from_.scope, binding_));
    from_.rows = chosen ? filtered(std::move(source.rows), {std::move(*chosen)}) : std::move(source.rows);
    return {};
  }

  Status bind_join(const JoinClause& clause) {
    BoundQuery source = TRY(bind_written_source(clause.right));
    const SourceNames names = names_of(clause.right);
    TRY(check_names(clause, names.qualifier, source.columns));
    const size_t first_right = from_.scope.columns().size();
    Scope hidden_again = shows_right_side(clause.join_type) ? Scope() : from_.scope;
    add_columns(from_.scope, std::move(source.columns), names, width());

    Expressions conditions = TRY(take_source_number(width()));
    const std::optional<RightKey> key = TRY(bind_on(clause.on, conditions, first_right));
    if (shows_right_side(clause.join_type)) {
      name_right_columns(first_right, names.qualifier, key, clause.join_type);
    } else {
      from_.scope = std::move(hidden_again);
    }
    from_.rows = joined(std::move(from_.rows), std::move(source.rows), clause.join_type, std::move(conditions),
                        binding_.context());
    return {};
  }

  // In `emp e JOIN emp e ON e.boss = e.id`, both columns would be those of the first table.
  Status check_names(const JoinClause& clause, const std::string& table,
                     const std::vector<OutputColumn>& columns) const {
    const auto is_of_other = [&](const ScopeColumn& column) { return equals_ignoring_case(column.qualifier, table); };
    if (std::ranges::none_of(from_.scope.columns(), is_of_other)) return {};
    const auto is_in_both = [&](const std::string& name) {
      const ScopeColumn* other = from_.scope.find(name);
      // A bare name may have a dot too, as in `read_csv('a') JOIN read_csv('b') ON "user.id" = "user.id"`.
      const bool is_qualified = other && other->name != name;
      return is_qualified && is_of_other(*other) && std::ranges::count(columns, other->name, &OutputColumn::name) > 0;
    };
    const auto uses_both = [&](const SqlExpr& condition) { return names_any(condition, is_in_both); };
    // After a SEMI or ANTI join, the name is that of the first table alone.
    const bool shows_both = shows_right_side(clause.join_type);
    const std::span joins(&clause, shows_both ? std::to_address(select_.joins.end()) : &clause + 1);
    const bool where_uses_both = shows_both && select_.where_clause && uses_both(*select_.where_clause);
    if (!where_uses_both && std::ranges::none_of(joins, uses_both, &JoinClause::on)) return {};
    return invalid_input("FROM has two tables called '", table, "'");
  }

  Result<std::optional<RightKey>> bind_on(const SqlExpr& on, Expressions& conditions, size_t first_right) {
    Conjuncts conjuncts;
    const auto* literal = on.get_if<expr::Literal>();
    if (!literal || literal->value != Value::boolean(true)) conjuncts = conjuncts_of(on, true);

    std::optional<RightKey> key;
    for (const SqlExpr* conjunct : conjuncts) {
      if (!key && (key = TRY(bind_first_key(*conjunct, conjuncts, conditions, first_right)))) continue;
      // A BETWEEN comes to two comparisons.
      const Expression condition = TRY(bind_predicate(*conjunct, from_.scope, binding_.context()));
      std::ranges::copy(condition.conjuncts(), std::back_inserter(conditions));
    }
    return key;
  }

  // Takes an equality of two columns as a key, if one is of the left side and one of the right.
  Result<std::optional<RightKey>> bind_first_key(const SqlExpr& conjunct, const Conjuncts& on, Expressions& conditions,
                                                 size_t first_right) const {
    const auto names = equal_columns(conjunct);
    if (!names) return std::nullopt;
    const auto [first, second] = *names;
    const Scope& scope = from_.scope;
    const std::span right_side = std::span(scope.columns()).subspan(first_right);
    const auto is_right = [&](const ScopeColumn* column) { return column && column >= right_side.data(); };
    const ScopeColumn *left = scope.find(first), *right = scope.find(second);
    if (!left || !right) {
      const std::string_view name = left ? second : first;
      if (scope.find_outer(name)) return std::nullopt;
      const bool lacks_left = is_right(left) || (!left && (!right || is_right(right)));
      return not_found(lacks_left ? "Left" : "Right", " join key '", unqualified(name), "' not found");
    }

    // Where no equality reaches the right side otherwise, a bare name that both sides have is its: `ON id = id`.
    const auto reaches_right_side = [&](const SqlExpr* other) {
      const auto columns = equal_columns(*other);
      return columns && (is_right(scope.find(columns->first)) || is_right(scope.find(columns->second)));
    };
    if (std::ranges::none_of(on, reaches_right_side)) {
      const auto second_there = std::ranges::find(right_side, second, &ScopeColumn::name);
      const auto first_there = std::ranges::find(right_side, first, &ScopeColumn::name);
      if (second_there != right_side.end()) {
        right = &*second_there;
      } else if (first_there != right_side.end()) {
        left = &*first_there;
      }
    }
    if (is_right(left) == is_right(right)) return std::nullopt;
    const std::string_view written = is_right(right) ? second : first;
    if (is_right(left)) std::swap(left, right);

    conditions.push_back(TRY(Expression::equality(Expression::column(left->index, left->type),
                                                  Expression::column(right->index, right->type))));
    return RightKey{static_cast<size_t>(right - scope.columns().data()), written != right->name};
  }

  // A column whose name is taken shows as `b.v`. The key repeats the left one's values, and shows only as `b.id` where
  // ON has written it so, or where it may be there when the left one is not.
  void name_right_columns(size_t first_right, const std::string& qualifier, std::optional<RightKey> key,
                          JoinType type) {
    std::set<std::string> taken;
    for (size_t position = 0; position < first_right; ++position) {
      if (OptionalName name = from_.star_name(position)) taken.insert(std::move(*name));
    }
    const size_t end = from_.scope.columns().size();
    for (size_t position = first_right; position < end; ++position) {
      const ScopeColumn& column = from_.scope.columns()[position];
      const bool is_key = key && key->position == position;
      if (is_key && !pads_left(type) && !(key->qualified && !qualifier.empty())) {
        from_.joined_names[position] = std::nullopt;
        continue;
      }
      const bool qualify = !qualifier.empty() && (is_key || taken.contains(column.name));
      std::string name = qualify ? concat(qualifier, '.', column.name) : column.name;
      if (taken.contains(name)) {
        // Only the new name can reach this column.
        name += "_right";
        from_.joined_names[from_.scope.columns().size()] = std::nullopt;
        from_.scope.add({"", name, column.type, column.index});
      } else if (!qualify) {
        continue;
      }
      from_.joined_names[position] = std::move(name);
    }
  }

  int width() const { return from_.rows->width(); }

  const SelectStatement& select_;
  const Binding& binding_;
  BoundFrom from_;
  const bool adds_outer_rows_last_ = binding_.together && std::ranges::any_of(select_.joins, [](const auto& clause) {
                                       return pads_left(clause.join_type);
                                     });
  std::optional<int> source_number_;  // the column of the source at hand that numbers the outer rows
};

}  // namespace

bool counts_rows_alone(const SelectStatement& select) {
  if (select.columns.size() != 1 || select.where_clause || select.having || !select.group_by.empty()) return false;
  const auto* count = select.columns[0].get_if<item::Aggregate>();
  if (!count || count->func != AggregateFunction::Count || count->distinct) return false;
  const SqlExpr call = call_tree(*count);
  const std::vector<SqlExpr>& arguments = call.get_if<expr::Function>()->args;
  return arguments.empty() || is_number(arguments[0]);
}

Result<BoundFrom> bind_from(const SelectStatement& select, const Binding& binding) {
  if (select.joins.empty()) return FromBinder(select, binding).bind();
  note_route(binding.context(), "hash_join");
  const Binding inside = TRY(binding.deeper(select.joins.size()));
  return FromBinder(select, inside).bind();
}

}  // namespace corvane
