#include "query/executor/bind/select_list.h"

#include <map>

#include "base/unicode.h"
#include "data/predicates/regexp.h"
#include "query/ast/tree_calls.h"
#include "query/executor/functions/functions.h"
#include "query/parser/classify.h"

namespace corvane {
namespace {

std::shared_ptr<const SqlExpr> borrowed(const SqlExpr& tree) { return {std::shared_ptr<void>(), &tree}; }

class ListExpander {
 public:
  ListExpander(const SelectStatement& select, const BoundFrom& from)
      : select_(select),
        from_(from),
        alone_(select.columns.size() == 1),
        has_groups_(!select.group_by.empty()),
        has_stars_(std::ranges::any_of(select.columns, is_star)),
        has_windows_(std::ranges::any_of(select.columns, &SelectColumn::is<item::WindowFunction>)) {
    items_.reserve(select.columns.size() + (has_stars_ ? from.scope.columns().size() : 0));
  }

  std::vector<SelectItem> finish() { return std::move(items_); }

  Status operator()(const item::All& star) {
    if (star.table) return add_source(*star.table);
    if (!alone_) return add_star([&](const std::string& name) { return has_windows_ || name != kIdColumn; });
    for (size_t position = 0; position < columns().size(); ++position) {
      if (OptionalName name = from_.star_name(position)) add(std::move(*name), columns()[position]);
    }
    return {};
  }

  Status operator()(const item::AllExclude& star) { return add_all_but(star.columns); }

  Status operator()(const item::AllReplace& star) {
    Names replaced;
    for (const auto& [tree, name] : star.replacements) replaced.push_back(name);
    TRY(add_all_but(replaced));
    for (const auto& [tree, name] : star.replacements) items_.push_back({{name}, borrowed(tree)});
    return {};
  }

  Status operator()(const item::Columns& star) {
    RegexpSearch search(TRY(prefixed(Regexp::compile(star.pattern), "Invalid regex pattern '", star.pattern, "': ")));
    return add_star(
        [&](const std::string& name) -> Result<bool> { return name != kIdColumn && TRY(search.find(name)); });
  }

  Status operator()(const item::Column& item) { return add_reference(item.name, nullptr); }
  Status operator()(const item::ColumnAlias& item) { return add_reference(item.column, &item.alias); }

  Status operator()(const item::Aggregate& item) {
    const bool counts = item.func == AggregateFunction::Count;
    if (!counts && !item.column) {
      return invalid_input(ascii_upper(kEnumNames<AggregateFunction>[std::to_underlying(item.func)]),
                           " requires column");
    }
    if (!counts && !from_.scope.find(*item.column) && !is_known(*item.column)) {
      return not_found("Column: ", unqualified(*item.column));
    }
    items_.push_back({{.name = item.alias ? *item.alias : aggregate_name(item), .nullable = !counts},
                      std::make_shared<SqlExpr>(call_tree(item)),
                      !item.alias});
    return {};
  }

  Status operator()(const item::Expression& item) {
    std::string name = name_of_expression(item.expr);
    items_.push_back({{item.alias ? *item.alias : std::move(name)}, borrowed(item.expr), !item.alias});
    return {};
  }

  Status operator()(const item::WindowFunction& item) {
    items_.push_back({{item.alias ? *item.alias : unicode_lower(item.name)},
                      std::make_shared<SqlExpr>(window_expression(item)),
                      !item.alias});
    return {};
  }

 private:
  const std::vector<ScopeColumn>& columns() const { return from_.scope.columns(); }

  // Whether what is no column has a value all the same.
  bool is_known(const std::string& reference) const {
    return from_.scope.find_outer(reference) ||
           (std::ranges::count(select_.group_by, reference) > 0 && find_named_key(select_, reference));
  }

  // The conditional counts of a list are numbered, those with an alias too.
  std::string name_of_expression(const SqlExpr& tree) {
    if (has_windows_) return "expression";
    if (is_conditional_count(tree)) return concat("expr", ++conditional_counts_);
    return has_groups_ && is_average_ratio(tree) ? "AVG" : "expr";
  }

  void add(std::string name, const ScopeColumn& column) {
    items_.push_back({{std::move(name), column.type, column.index, column.nullable}});
  }

  bool is_taken(const std::string& name) const {
    const auto first = shown_.lower_bound({name, 0});
    return first != shown_.end() && first->first.first == name;
  }

  // A star repeats no column. One whose name another has taken shows as `a.v`.
  void add_unless_shown(std::string name, const ScopeColumn& column) {
    if (shown_.contains({name, column.index})) return;
    if (is_taken(name) && !column.qualifier.empty()) name = concat(column.qualifier, '.', column.name);
    if (shown_.try_emplace({name, column.index}, true).second) add(std::move(name), column);
  }

  Status add_star(FunctionRef<Result<bool>(const std::string& name)> wanted) {
    for (size_t position = 0; position < columns().size(); ++position) {
      OptionalName name = from_.star_name(position);
      if (name && TRY(wanted(*name))) add_unless_shown(std::move(*name), columns()[position]);
    }
    return {};
  }

  // By the names that a star shows, or as references.
  Status add_all_but(Names left_out) {
    Names shown;
    for (size_t position = 0; position < columns().size(); ++position)
      shown.push_back(from_.star_name(position).value_or(""));
    for (std::string& name : left_out) {
      if (std::ranges::count(shown, name) > 0) continue;
      const ScopeColumn* column = from_.scope.find(name);
      if (!column) return not_found("Column '", name, "' not found");
      name = shown[column - columns().data()];
    }
    return add_star(
        [&](const std::string& name) { return name != kIdColumn && std::ranges::count(left_out, name) == 0; });
  }

  // `a.*`
  Status add_source(const std::string& source) {
    const auto goes_by = [&](std::string ScopeColumn::*name) {
      return [&, name](const ScopeColumn& column) { return equals_ignoring_case(column.*name, source); };
    };
    const auto belongs =
        goes_by(std::ranges::any_of(columns(), goes_by(&ScopeColumn::qualifier)) ? &ScopeColumn::qualifier
                                                                                 : &ScopeColumn::table);
    if (std::ranges::none_of(columns(), belongs)) return not_found("Table '", source, "' is not in FROM");
    for (const ScopeColumn& column : columns()) {
      if (!belongs(column) || (column.name == kIdColumn && !alone_ && !has_windows_)) continue;
      add_unless_shown(column.name, column);
    }
    return {};
  }

  Status add_reference(const std::string& reference, const std::string* alias) {
    const ScopeColumn* column = from_.scope.find(reference);
    if (!column) {
      if (!is_known(reference) && !is_call_without_parentheses(reference)) {
        return invalid_input("Projected column '", reference, "' does not exist");
      }
      items_.push_back(
          {{alias ? *alias : std::string(unqualified(reference))}, std::make_shared<SqlExpr>(expr::Column{reference})});
      return {};
    }
    const std::string& name = alias ? *alias : column->name;
    if (has_stars_) {
      const bool by_star = shown_.try_emplace({name, column->index}, false).first->second;
      if (!alias && by_star) return {};
    }
    add(name, *column);
    return {};
  }

  const SelectStatement& select_;
  const BoundFrom& from_;
  const bool alone_, has_groups_, has_stars_, has_windows_;
  int conditional_counts_ = 0;
  std::vector<SelectItem> items_;
  // Whether a star has shown it, for each name and its column. Kept only beside stars.
  std::map<std::pair<std::string, int>, bool> shown_;
};

}  // namespace

const SelectColumn* find_named_key(const SelectStatement& select, const std::string& name) {
  for (const SelectColumn& item : select.columns) {
    const auto* computed = item.get_if<item::Expression>();
    const auto* renamed = item.get_if<item::ColumnAlias>();
    if ((computed && computed->alias == name) || (renamed && renamed->alias == name)) return &item;
  }
  return nullptr;
}

Result<std::vector<SelectItem>> expand_select_list(const SelectStatement& select, const BoundFrom& from) {
  ListExpander expander(select, from);
  for (const SelectColumn& item : select.columns) TRY(item.visit(expander));
  std::vector<SelectItem> items = expander.finish();
  // An empty file has none to begin with.
  if (items.empty() && (!select.from || !from.scope.columns().empty()))
    return invalid_data("The select list has no columns");
  return items;
}

}  // namespace corvane
