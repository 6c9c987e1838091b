#include "storage/on_demand/row_filter.h"

namespace corvane {
namespace {

// Decoding and testing a listed row costs about as much as this many consecutive ones.
constexpr size_t kCostOfListedRow = 8;

struct Test {
  int column;
  ColumnTest test;
};

struct Call {
  std::vector<int> columns;
  RowFilter::Function function;
};

struct AllOf {
  std::vector<RowFilter> conditions;
};

struct AnyOf {
  std::vector<RowFilter> conditions;
};

Status narrow_by(const Test& leaf, Bitmap& rows, size_t count, RowFilter::ColumnReader read) {
  if (count * kCostOfListedRow >= rows.size()) {
    rows.keep(TRY(leaf.test.passing(*TRY(read(leaf.column, nullptr, leaf.test.is_about_null())))));
    return {};
  }
  const Selection asked = rows.rows();
  const Bitmap passing = TRY(leaf.test.passing(*TRY(read(leaf.column, &asked, leaf.test.is_about_null()))));
  rows.keep_among(passing);
  return {};
}

// A function may fail on a row that is deleted or that a condition before it has turned away, so it never sees one.
Status narrow_by(const Call& leaf, Bitmap& rows, size_t count, RowFilter::ColumnReader read) {
  const bool all = count == rows.size();
  const Selection asked = all ? Selection() : rows.rows();
  arrow::ArrayVector columns;
  arrow::FieldVector fields;
  for (const int column : leaf.columns) {
    columns.push_back(TRY(read(column, all ? nullptr : &asked, false)));
    fields.push_back(arrow::field("", columns.back()->type()));
  }
  Bitmap passing =
      TRY(leaf.function(arrow::RecordBatch::Make(arrow::schema(std::move(fields)), count, std::move(columns))));
  if (all) {
    rows = std::move(passing);
  } else {
    rows.keep_among(passing);
  }
  return {};
}

Status narrow_by(const AllOf& node, Bitmap& rows, size_t, RowFilter::ColumnReader read) {
  for (const RowFilter& condition : node.conditions) TRY(condition.narrow(rows, read));
  return {};
}

Status narrow_by(const AnyOf& node, Bitmap& rows, size_t, RowFilter::ColumnReader read) {
  Bitmap undecided = rows;
  for (const RowFilter& condition : node.conditions) {
    Bitmap passing = undecided;
    TRY(condition.narrow(passing, read));
    undecided.remove(passing);
  }
  rows.remove(undecided);
  return {};
}

}  // namespace

struct RowFilter::Node {
  std::variant<Test, Call, AllOf, AnyOf> kind;
};

RowFilter::RowFilter() = default;
RowFilter::RowFilter(Node node) : node_(std::make_shared<const Node>(std::move(node))) {}

RowFilter RowFilter::test(int column, ColumnTest test) { return RowFilter(Node{Test{column, std::move(test)}}); }

RowFilter RowFilter::function(std::vector<int> columns, Function function) {
  return RowFilter(Node{Call{std::move(columns), std::move(function)}});
}

RowFilter RowFilter::all_of(std::vector<RowFilter> conditions) {
  if (conditions.size() == 1) return std::move(conditions[0]);
  std::vector<RowFilter> flat;
  for (RowFilter& condition : conditions) {
    if (condition.keeps_all()) continue;
    if (const auto* inner = std::get_if<AllOf>(&condition.node_->kind)) {
      flat.insert(flat.end(), inner->conditions.begin(), inner->conditions.end());
    } else {
      flat.push_back(std::move(condition));
    }
  }
  if (flat.size() <= 1) return flat.empty() ? RowFilter() : std::move(flat[0]);
  return RowFilter(Node{AllOf{std::move(flat)}});
}

RowFilter RowFilter::any_of(std::vector<RowFilter> conditions) {
  if (conditions.size() == 1) return std::move(conditions[0]);
  return RowFilter(Node{AnyOf{std::move(conditions)}});
}

bool RowFilter::keeps_all() const { return !node_; }

std::vector<int> RowFilter::columns() const {
  if (keeps_all()) return {};
  std::vector<int> columns = std::visit(Overloaded{[](const Test& leaf) { return std::vector{leaf.column}; },
                                                   [](const Call& leaf) { return leaf.columns; },
                                                   [](const auto& node) {
                                                     std::vector<int> all;
                                                     for (const RowFilter& condition : node.conditions) {
                                                       std::ranges::copy(condition.columns(), std::back_inserter(all));
                                                     }
                                                     return all;
                                                   }},
                                        node_->kind);
  std::ranges::sort(columns);
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  return columns;
}

Status RowFilter::narrow(Bitmap& rows, ColumnReader read) const {
  const size_t count = keeps_all() ? 0 : rows.count();
  if (count == 0) return {};
  return std::visit([&](const auto& node) { return narrow_by(node, rows, count, read); }, node_->kind);
}

Result<Selection> RowFilter::match(int64_t rows, const std::function<Result<ArrayPtr>(int)>& column_of) const {
  std::map<int, ArrayPtr> columns;
  Bitmap passing(rows, true);
  TRY(narrow(passing, [&](int column, const Selection* listed, bool) -> Result<ArrayPtr> {
    ArrayPtr& whole = columns[column];
    if (!whole) whole = TRY(column_of(column));
    return listed ? take(whole, *listed) : whole;
  }));
  return passing.rows();
}

bool RowFilter::may_match(FunctionRef<Extremes(int)> extremes_of) const {
  if (keeps_all()) return true;
  const auto possible = [&](const RowFilter& condition) { return condition.may_match(extremes_of); };
  return std::visit(Overloaded{[&](const Test& leaf) {
                                 const Extremes extremes = extremes_of(leaf.column);
                                 return !extremes || leaf.test.may_match(extremes->first, extremes->second);
                               },
                               [](const Call&) { return true; },
                               [&](const AllOf& node) { return std::ranges::all_of(node.conditions, possible); },
                               [&](const AnyOf& node) { return std::ranges::any_of(node.conditions, possible); }},
                    node_->kind);
}

std::optional<RowFilter::Lookup> RowFilter::as_lookup(int column) const {
  if (keeps_all()) return std::nullopt;
  if (const auto* leaf = std::get_if<Test>(&node_->kind); leaf && leaf->column == column) {
    if (const auto values = leaf->test.listed_integers()) return Lookup{*values, RowFilter()};
  }
  const auto* node = std::get_if<AllOf>(&node_->kind);
  for (size_t i = 0; node && i < node->conditions.size(); ++i) {
    if (const std::optional<Lookup> lookup = node->conditions[i].as_lookup(column)) {
      std::vector<RowFilter> rest = node->conditions;
      rest[i] = lookup->rest;
      return Lookup{lookup->values, all_of(std::move(rest))};
    }
  }
  return std::nullopt;
}

}  // namespace corvane
