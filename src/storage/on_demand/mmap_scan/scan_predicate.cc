#include "storage/on_demand/mmap_scan/scan_predicate.h"

namespace corvane {
namespace {

// Decoding and testing a listed row costs about as much as this many consecutive ones.
constexpr size_t kCostOfListedRow = 8;

struct Test {
  int column;
  ColumnPredicate test;
};

struct Call {
  std::vector<int> columns;
  ScanPredicate::Function function;
  bool is_light;
};

struct AllOf {
  std::vector<ScanPredicate> conditions;
};

struct AnyOf {
  std::vector<ScanPredicate> conditions;
};

Status narrow_by(const Test& leaf, Bitmap& rows, size_t count, ScanPredicate::Columns& columns) {
  if (count * kCostOfListedRow >= rows.size()) {
    rows.keep(TRY(columns.passing(leaf.column, leaf.test)));
    return {};
  }
  const Selection asked = rows.rows();
  const Bitmap passing = TRY(leaf.test.passing(*TRY(columns.read(leaf.column, &asked, leaf.test.is_about_null()))));
  rows.keep_among(passing);
  return {};
}

// A function may fail on a row that is deleted or that a condition before it has turned away, so it never sees one.
Status narrow_by(const Call& leaf, Bitmap& rows, size_t count, ScanPredicate::Columns& columns) {
  const bool all = count == rows.size() || (leaf.is_light && count * kCostOfListedRow >= rows.size());
  const Selection asked = all ? Selection() : rows.rows();
  arrow::ArrayVector arrays;
  arrow::FieldVector fields;
  for (const int column : leaf.columns) {
    arrays.push_back(TRY(columns.read(column, all ? nullptr : &asked, false)));
    fields.push_back(arrow::field("", arrays.back()->type()));
  }
  const BatchPtr batch =
      arrow::RecordBatch::Make(arrow::schema(std::move(fields)), all ? rows.size() : count, std::move(arrays));
  const Bitmap passing = TRY(leaf.function(batch));
  if (all) {
    rows.keep(passing);
  } else {
    rows.keep_among(passing);
  }
  return {};
}

Status narrow_by(const AllOf& node, Bitmap& rows, size_t, ScanPredicate::Columns& columns) {
  for (const ScanPredicate& condition : node.conditions) TRY(condition.narrow(rows, columns));
  return {};
}

Status narrow_by(const AnyOf& node, Bitmap& rows, size_t, ScanPredicate::Columns& columns) {
  Bitmap undecided = rows;
  for (const ScanPredicate& condition : node.conditions) {
    Bitmap passing = undecided;
    TRY(condition.narrow(passing, columns));
    undecided.remove(passing);
  }
  rows.remove(undecided);
  return {};
}

}  // namespace

struct ScanPredicate::Node {
  std::variant<Test, Call, AllOf, AnyOf> kind;
};

ScanPredicate::ScanPredicate() = default;
ScanPredicate::ScanPredicate(Node node) : node_(std::make_shared<const Node>(std::move(node))) {}

ScanPredicate ScanPredicate::test(int column, ColumnPredicate test) {
  return ScanPredicate(Node{Test{column, std::move(test)}});
}

ScanPredicate ScanPredicate::function(std::vector<int> columns, Function function, bool is_light) {
  return ScanPredicate(Node{Call{std::move(columns), std::move(function), is_light}});
}

void ScanPredicate::add_term(ScanPredicate term, std::vector<ScanPredicate>& terms) {
  // What may fail, or is more than one test or function, keeps its place.
  enum Order { kFixed, kRange, kTest, kFunction, kLast };
  const auto order_of = [](const ScanPredicate& other) {
    if (const auto* leaf = std::get_if<Test>(&other.node_->kind)) return leaf->test.is_number_range() ? kRange : kTest;
    const auto* call = std::get_if<Call>(&other.node_->kind);
    return call && call->is_light ? kFunction : kFixed;
  };
  const auto* leaf = std::get_if<Test>(&term.node_->kind);
  const Order order = leaf && leaf->test.is_of_numbers() ? order_of(term) : kLast;
  auto place = terms.end();
  while (place != terms.begin() && order_of(place[-1]) > order) --place;
  for (auto known = place; order == kRange && known != terms.begin() && order_of(known[-1]) == kRange; --known) {
    const Test& other = std::get<Test>(known[-1].node_->kind);
    const auto both = other.column == leaf->column ? other.test.intersected(leaf->test) : std::nullopt;
    if (!both) continue;
    known[-1] = test(leaf->column, *both);
    return;
  }
  terms.insert(place, std::move(term));
}

ScanPredicate ScanPredicate::all_of(std::vector<ScanPredicate> conditions) {
  if (conditions.size() == 1) return std::move(conditions[0]);
  std::vector<ScanPredicate> flat;
  for (ScanPredicate& condition : conditions) {
    if (condition.keeps_all()) continue;
    if (const auto* inner = std::get_if<AllOf>(&condition.node_->kind)) {
      for (const ScanPredicate& term : inner->conditions) add_term(term, flat);
    } else {
      add_term(std::move(condition), flat);
    }
  }
  if (flat.size() <= 1) return flat.empty() ? ScanPredicate() : std::move(flat[0]);
  return ScanPredicate(Node{AllOf{std::move(flat)}});
}

ScanPredicate ScanPredicate::any_of(std::vector<ScanPredicate> conditions) {
  if (conditions.size() == 1) return std::move(conditions[0]);
  return ScanPredicate(Node{AnyOf{std::move(conditions)}});
}

bool ScanPredicate::keeps_all() const { return !node_; }

std::vector<int> ScanPredicate::columns() const {
  if (keeps_all()) return {};
  std::vector<int> columns = std::visit(Overloaded{[](const Test& leaf) { return std::vector{leaf.column}; },
                                                   [](const Call& leaf) { return leaf.columns; },
                                                   [](const auto& node) {
                                                     std::vector<int> all;
                                                     for (const ScanPredicate& condition : node.conditions) {
                                                       std::ranges::copy(condition.columns(), std::back_inserter(all));
                                                     }
                                                     return all;
                                                   }},
                                        node_->kind);
  std::ranges::sort(columns);
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  return columns;
}

Status ScanPredicate::narrow(Bitmap& rows, Columns& columns) const {
  const size_t count = keeps_all() ? 0 : rows.count();
  if (count == 0) return {};
  return std::visit([&](const auto& node) { return narrow_by(node, rows, count, columns); }, node_->kind);
}

Result<Selection> ScanPredicate::match(int64_t rows, const std::function<Result<ArrayPtr>(int)>& column_of) const {
  struct Whole final : Columns {
    const std::function<Result<ArrayPtr>(int)>& column_of;
    std::map<int, ArrayPtr> known;

    explicit Whole(const std::function<Result<ArrayPtr>(int)>& column_of) : column_of(column_of) {}
    Result<ArrayPtr> read(int column, const Selection* listed, bool) override {
      ArrayPtr& whole = known[column];
      if (!whole) whole = TRY(column_of(column));
      return listed ? take(whole, *listed) : whole;
    }
  } columns(column_of);
  Bitmap passing(rows, true);
  TRY(narrow(passing, columns));
  return passing.rows();
}

bool ScanPredicate::may_match(FunctionRef<Extremes(int)> extremes_of) const {
  if (keeps_all()) return true;
  const auto possible = [&](const ScanPredicate& condition) { return condition.may_match(extremes_of); };
  return std::visit(Overloaded{[&](const Test& leaf) {
                                 const Extremes extremes = extremes_of(leaf.column);
                                 return !extremes || leaf.test.may_match(extremes->first, extremes->second);
                               },
                               [](const Call&) { return true; },
                               [&](const AllOf& node) { return std::ranges::all_of(node.conditions, possible); },
                               [&](const AnyOf& node) { return std::ranges::any_of(node.conditions, possible); }},
                    node_->kind);
}

ScanPredicate ScanPredicate::undecided(FunctionRef<Extremes(int)> extremes_of) const {
  if (keeps_all()) return *this;
  const auto rest_of = [&](const std::vector<ScanPredicate>& conditions) {
    std::vector<ScanPredicate> rest;
    for (const ScanPredicate& condition : conditions) rest.push_back(condition.undecided(extremes_of));
    return rest;
  };
  return std::visit(Overloaded{[&](const Test& leaf) {
                                 const Extremes extremes = extremes_of(leaf.column);
                                 const bool holds = extremes && leaf.test.must_match(extremes->first, extremes->second);
                                 return holds ? ScanPredicate() : *this;
                               },
                               [&](const Call&) { return *this; },
                               [&](const AllOf& node) { return all_of(rest_of(node.conditions)); },
                               [&](const AnyOf& node) {
                                 std::vector<ScanPredicate> rest = rest_of(node.conditions);
                                 const bool holds = std::ranges::any_of(rest, &ScanPredicate::keeps_all);
                                 return holds ? ScanPredicate() : any_of(std::move(rest));
                               }},
                    node_->kind);
}

std::optional<ScanPredicate::Lookup> ScanPredicate::as_lookup(int column) const {
  if (keeps_all()) return std::nullopt;
  if (const auto* leaf = std::get_if<Test>(&node_->kind); leaf && leaf->column == column) {
    if (const auto values = leaf->test.listed_integers()) return Lookup{*values, ScanPredicate()};
  }
  const auto* node = std::get_if<AllOf>(&node_->kind);
  for (size_t i = 0; node && i < node->conditions.size(); ++i) {
    if (const std::optional<Lookup> lookup = node->conditions[i].as_lookup(column)) {
      std::vector<ScanPredicate> rest = node->conditions;
      rest[i] = lookup->rest;
      return Lookup{lookup->values, all_of(std::move(rest))};
    }
  }
  return std::nullopt;
}

}  // namespace corvane
