#include "query/executor/plan/key_samples.h"

#include "storage/on_demand/mmap_scan/estimate.h"

namespace corvane {
namespace {

// A lookup table, of which it pays to read the wanted rows beforehand, and the least size of another one for that.
constexpr double kFewRows = 2000, kSmallTable = 200'000, kLargeTable = crossover(10'000), kFarLarger = 16;
// To join from the smallest input up pays where it has at most this share of the largest one's rows.
constexpr double kFarSmaller = 0.25;
// Fewer equal values in two samples may be chance.
constexpr double kEnoughPairs = 30;

double count_pairs(const Vector<uint64_t>& a, const Vector<uint64_t>& b) {
  double pairs = 0;
  for (auto value = a.begin(); value != a.end();) {
    const auto next = std::upper_bound(value, a.end(), *value);
    const auto others = std::ranges::equal_range(b, *value);
    pairs += static_cast<double>(next - value) * static_cast<double>(others.size());
    value = next;
  }
  return pairs;
}

// One input's column of the key.
class KeyColumn {
 public:
  KeyColumn(const JoinConditions::Input& input, int column, JoinGraph::Input& size)
      : input_(input), column_(column - input.first_column), size_(size) {}

  double rows() const { return size_.rows; }
  double table_rows() const { return size_.table_rows; }
  TypePtr type() const { return input_.relation->type(column_); }
  bool is_whole() const { return is_whole_; }

  bool is_of_table() const {
    const TableSnapshot* const table = input_.relation->table();
    return table && column_ < table->arrow_schema()->num_fields();
  }
  bool is_lookup() const {
    return !input_.conditions.empty() && size_.rows <= kFewRows && size_.table_rows <= kSmallTable;
  }
  // Or nearly so: too few rows share values for one of these to be popular.
  bool is_unique() const { return 1.1 * input_.relation->distinct_values({column_}) > size_.table_rows; }
  // A popular value shows in the estimate, which is exact only to rounding.
  bool has_no_copies() const {
    return is_of_table() && 1.001 * input_.relation->distinct_values({column_}) > input_.relation->table()->row_count();
  }
  bool is_surely_unique() const { return corvane::is_surely_unique(*input_.relation->table(), column_); }

  // Where this fails, the query will say so.
  void read_all(QueryContext& context) {
    Result<SourcePtr> source =
        input_.relation->open({.columns = {column_}, .conditions = input_.conditions, .any_order = true});
    const Result<RowsPtr> rows = source ? collect_charged(**source, context) : Failure(source.error());
    if (!rows) return;
    Vector<uint64_t> values;
    double count = 0;
    for (const BatchPtr& batch : (*rows)->batches) {
      const Vector<uint64_t> more = sorted_hashes(*batch->column(0));
      values.insert(values.end(), more.begin(), more.end());
      count += static_cast<double>(batch->num_rows());
    }
    std::ranges::sort(values);
    sample_ = std::move(values);
    is_whole_ = true;
    size_.rows = count;
  }

  const Vector<uint64_t>& sample() {
    if (!sample_) sample_ = sampled_values(*input_.relation->table(), column_);
    return *sample_;
  }
  double rows_for_each() { return is_whole_ ? 1 : size_.rows / std::max<double>(sample().size(), 1); }

 private:
  const JoinConditions::Input& input_;
  const int column_;
  JoinGraph::Input& size_;
  std::optional<Vector<uint64_t>> sample_;  // ascending
  bool is_whole_ = false;
};

// By how many values the product of both inputs' rows has to be divided. Nothing without a clear answer.
std::optional<double> values_between(KeyColumn& a, KeyColumn& b, double distinct_values) {
  if (!a.type()->Equals(*b.type())) return std::nullopt;
  const bool is_exact = a.is_whole() || b.is_whole();
  const double expected = a.rows() * b.rows() / distinct_values;
  if (!is_exact && (expected < kLargeTable || a.is_unique() || b.is_unique())) return std::nullopt;
  if (a.sample().empty() || b.sample().empty()) return std::nullopt;
  const double pairs = count_pairs(a.sample(), b.sample());
  if (!is_exact && pairs < kEnoughPairs) return std::nullopt;
  const double values = a.rows() * b.rows() / (std::max(pairs, 0.5) * a.rows_for_each() * b.rows_for_each());
  return is_exact || values < distinct_values ? std::optional(std::max(values, 1.0)) : std::nullopt;
}

}  // namespace

void compare_keys(const JoinConditions& conditions, const Columns& columns, JoinGraph::Key& key,
                  std::vector<JoinGraph::Input>& inputs, QueryContext* context) {
  std::vector<KeyColumn> keys;
  double largest = 0, smallest = INFINITY;
  for (size_t i = 0; i < columns.size(); ++i) {
    keys.emplace_back(conditions.inputs[key.inputs[i]], columns[i], inputs[key.inputs[i]]);
    largest = std::max(largest, keys[i].rows());
    smallest = std::min(smallest, keys[i].rows());
  }
  if (largest < kLargeTable) return;
  for (size_t i = 0; i < keys.size(); ++i) {
    if (keys[i].has_no_copies()) key.unique.push_back(key.inputs[i]);
  }
  key.is_uneven_one_to_one = keys.size() > 2 && key.unique.size() == keys.size() && smallest <= kFarSmaller * largest &&
                             std::ranges::all_of(keys, &KeyColumn::is_surely_unique);
  for (KeyColumn& column : keys) {
    const bool is_cheap = kFarLarger * column.table_rows() < largest;
    if (context && is_cheap && column.is_of_table() && column.is_lookup()) column.read_all(*context);
  }
  // The order then depends on the numbers of rows alone.
  const auto joins = [](const Columns& equal) { return equal.size() > 1; };
  if (key.is_uneven_one_to_one && keys.size() == inputs.size() && conditions.pairs.empty() &&
      std::ranges::count_if(conditions.classes, joins) == 1) {
    return;
  }
  for (size_t a = 0; a < keys.size(); ++a) {
    for (size_t b = a + 1; b < keys.size(); ++b) {
      if (!keys[a].is_of_table() || !keys[b].is_of_table()) continue;
      const std::optional<double> values = values_between(keys[a], keys[b], key.distinct_values);
      if (values) key.pairs.push_back({{key.inputs[a], key.inputs[b]}, *values});
    }
  }
}

}  // namespace corvane
