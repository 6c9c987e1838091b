#include "query/planner/join_order.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cstdint>
#include <numeric>
#include <optional>
#include <queue>
#include <tuple>

namespace corvane {
namespace {

constexpr size_t kMostForSearch = 11;
// In a join of two inputs whose rows are wanted in the order of the left one, the right one is the build side unless it
// is this many times as large.
constexpr double kFarLarger = 2;
constexpr double kMostRows = 1e300;

// What one join of two sets of inputs comes to.
struct Estimate {
  double rows = 0;
  // A bound where each row has one partner at most. `rows` may take the smaller input for a table of names, in which every
  // row finds one.
  double most_rows = kMostRows;
  bool connected = false;  // by any condition
  bool has_key = false;
};

// `Set` is a word, or a bitset where the inputs are too many for one.
template <class Set>
class JoinOrder {
 public:
  struct Step : JoinStep {
    Set inputs = {};
    Set partners = {};  // and the inputs with which a key or a condition connects them
    double most_rows = rows;
  };
  using Steps = std::vector<Step>;

  explicit JoinOrder(const JoinGraph& graph) : graph_(graph), of_inputs_(graph.inputs.size()) {
    const auto add = [&](const JoinGraph::Inputs& inputs, std::vector<Set>& sets, Numbers Connections::*numbers) {
      const int number = static_cast<int>(sets.size());
      sets.push_back(set_of(inputs));
      (all_.*numbers).push_back(number);
      for (const int input : inputs) (of_inputs_[input].*numbers).push_back(number);
    };
    for (const JoinGraph::Key& key : graph.keys) {
      add(key.inputs, keys_, &Connections::keys);
      with_copies_.push_back(keys_.back() & ~set_of(key.unique));
    }
    for (const JoinGraph::Condition& condition : graph.conditions) {
      add(condition.inputs, conditions_, &Connections::conditions);
    }
  }

  Step leaf(size_t input) const {
    const Set inputs = Set(1) << input;
    Step step{{.rows = graph_.inputs[input].rows, .input = static_cast<int>(input)}, inputs, inputs};
    for (const int key : of_inputs_[input].keys) step.partners |= keys_[key];
    for (const int condition : of_inputs_[input].conditions) step.partners |= conditions_[condition];
    return step;
  }

  Estimate estimate(const Step& a, const Step& b) const {
    if (!meet(a.partners, b.inputs)) return {.rows = std::clamp(a.rows * b.rows, 0.5, kMostRows)};
    Estimate result;
    const Connections& connections = a.input >= 0 ? of_inputs_[a.input] : b.input >= 0 ? of_inputs_[b.input] : all_;
    const Set both = a.inputs | b.inputs;
    Set with_all_keys = both;
    double values = 1;
    bool is_one_to_one = false;
    for (const int i : connections.keys) {
      if (!meet(keys_[i], a.inputs) || !meet(keys_[i], b.inputs)) continue;
      result.has_key = true;
      values *= values_between(i, a.inputs, b.inputs);
      is_one_to_one |= !meet(with_copies_[i], both);
      with_all_keys &= keys_[i];
    }
    // A composite key has at most as many values as one table that has all of its columns has rows.
    if (result.has_key && values > 1) {
      for_each_input(with_all_keys, [&](size_t input) { values = std::min(values, graph_.inputs[input].table_rows); });
    }
    result.rows = a.rows * b.rows / std::max(values, 1.0);
    if (is_one_to_one && std::max(a.most_rows, b.most_rows) < kMostRows) {
      result.most_rows = std::min(a.most_rows, b.most_rows);
    }
    result.connected = result.has_key;
    for (const int i : connections.conditions) {
      const Set& inputs = conditions_[i];
      if ((inputs | both) != both || (inputs | a.inputs) == a.inputs || (inputs | b.inputs) == b.inputs) continue;
      result.rows *= graph_.conditions[i].selectivity;
      result.connected = true;
      result.has_key |= graph_.conditions[i].is_key;
    }
    result.rows = std::clamp(result.rows, 0.5, kMostRows);
    return result;
  }

  // `a` and `b` are the numbers of steps.
  Step join(const Steps& steps, int a, int b, const Estimate& estimate) const {
    // Of two that seem as large, `a` may be known to be smaller.
    const bool is_less =
        steps[a].rows == steps[b].rows && estimate.most_rows < std::min(steps[b].rows, steps[b].most_rows);
    const bool a_builds = steps[a].rows < steps[b].rows || is_less;
    const Step &build = steps[a_builds ? a : b], &probe = steps[a_builds ? b : a];
    // Without a key every pair has to be looked at.
    const double pairs = estimate.has_key ? estimate.rows : build.rows * probe.rows;
    return {{.rows = estimate.rows,
             .cost = std::min(build.cost + probe.cost + pairs + 2 * build.rows, kMostRows),
             .build = a_builds ? a : b,
             .probe = a_builds ? b : a},
            build.inputs | probe.inputs,
            build.partners | probe.partners,
            estimate.most_rows};
  }

  double estimate_all() const {
    Step joined = leaf(0);
    for (size_t input = 1; input < graph_.inputs.size(); ++input) {
      const Step next = leaf(input);
      joined.rows = estimate(joined, next).rows;
      joined.inputs |= next.inputs;
      joined.partners |= next.partners;
    }
    return joined.rows;
  }

  // Joins the trees that end at `roots`, each connected with another. Appends the steps of the best way and returns the
  // last one's number, or nothing when a condition that spans three trees is all that connects them.
  std::optional<int> search(const std::vector<int>& roots, Steps& steps) const {
    const size_t count = roots.size();
    Steps found(size_t{1} << count);  // by the set of trees, a bit for each
    for (size_t i = 0; i < count; ++i) found[size_t{1} << i] = steps[roots[i]];
    for (size_t set = 1; set < found.size(); ++set) {
      if (std::has_single_bit(set)) continue;
      std::optional<double> rows;  // one estimate for a set, however it came about
      // Each pair of subsets once: the lowest input is always in the first.
      const size_t lowest = set & (~set + 1);
      for (size_t first = (set - 1) & set; first > 0; first = (first - 1) & set) {
        if (!(first & lowest)) continue;
        const size_t second = set & ~first;
        if (found[first].inputs == Set() || found[second].inputs == Set()) continue;
        Estimate pairs = estimate(found[first], found[second]);
        if (!pairs.connected) continue;
        if (!rows) rows = pairs.rows;
        pairs.rows = *rows;
        const Step candidate = join(found, static_cast<int>(first), static_cast<int>(second), pairs);
        if (found[set].inputs == Set() || candidate.cost < found[set].cost) found[set] = candidate;
      }
    }
    if (found.back().inputs == Set()) return std::nullopt;
    return append(found, found.size() - 1, roots, steps);
  }

  // Joins the trees that end at `roots`, the cheapest pair first.
  void merge(std::vector<int> roots, Steps& steps) const {
    struct Pair {
      bool connected;
      double cost;
      int a, b;
      auto rank() const { return std::tuple(!connected, cost, a, b); }
    };
    const auto is_worse = [](const Pair& pair, const Pair& other) { return pair.rank() > other.rank(); };
    std::priority_queue<Pair, std::vector<Pair>, decltype(is_worse)> pairs(is_worse);
    const auto add = [&](int a, int b) {
      const Estimate estimated = estimate(steps[a], steps[b]);
      pairs.push({estimated.connected, join(steps, a, b, estimated).cost, a, b});
    };
    for (size_t i = 0; i < roots.size(); ++i) {
      for (size_t j = i + 1; j < roots.size(); ++j) add(roots[i], roots[j]);
    }
    std::vector<bool> is_joined(steps.size());
    while (roots.size() > 1) {
      const Pair best = pairs.top();
      pairs.pop();
      if (is_joined[best.a] || is_joined[best.b]) continue;
      is_joined[best.a] = is_joined[best.b] = true;
      steps.push_back(join(steps, best.a, best.b, estimate(steps[best.a], steps[best.b])));
      is_joined.push_back(false);
      // The new tree takes the place of its left one.
      const auto joined = std::ranges::find(roots, best.a);
      *joined = static_cast<int>(steps.size()) - 1;
      roots.erase(std::ranges::find(roots, best.b));
      for (auto root = roots.begin(); root != roots.end(); ++root) {
        if (root < joined) add(*root, *joined);
        if (root > joined) add(*joined, *root);
      }
    }
  }

  // The inputs that conditions connect, directly or through others.
  std::vector<std::vector<size_t>> connected_parts() const {
    std::vector<size_t> part_of(graph_.inputs.size());
    std::iota(part_of.begin(), part_of.end(), 0);
    const auto find = [&](size_t input) {
      while (part_of[input] != input) input = part_of[input] = part_of[part_of[input]];
      return input;
    };
    const auto connect = [&](const JoinGraph::Inputs& inputs) {
      for (const int input : inputs) {
        const size_t a = find(inputs[0]), b = find(input);
        part_of[std::max(a, b)] = std::min(a, b);
      }
    };
    for (const JoinGraph::Key& key : graph_.keys) connect(key.inputs);
    for (const JoinGraph::Condition& condition : graph_.conditions) connect(condition.inputs);
    std::vector<std::vector<size_t>> parts(graph_.inputs.size());
    for (size_t input = 0; input < graph_.inputs.size(); ++input) parts[find(input)].push_back(input);
    std::erase_if(parts, [](const auto& part) { return part.empty(); });
    return parts;
  }

  // First joins each tree that knows only one other with that one, where it adds no rows to it. So a table of names
  // takes no part in the search.
  void join_lookups(std::vector<int>& roots, Steps& steps) const {
    for (int& root : roots) {
      const Set partners = steps[root].partners & ~steps[root].inputs;
      for (int& other : roots) {
        if (other < 0 || partners == Set() || (partners | steps[other].inputs) != steps[other].inputs) continue;
        const Estimate pairs = estimate(steps[root], steps[other]);
        if (steps[root].rows > steps[other].rows || pairs.rows > steps[other].rows) continue;
        steps.push_back(join(steps, root, other, pairs));
        other = static_cast<int>(steps.size()) - 1;
        root = -1;
        break;
      }
    }
    std::erase(roots, -1);
  }

 private:
  // Appends the steps that join a set of `roots`.
  static int append(const Steps& found, size_t set, const std::vector<int>& roots, Steps& steps) {
    if (std::has_single_bit(set)) return roots[std::countr_zero(set)];
    Step step = found[set];
    step.build = append(found, step.build, roots, steps);
    step.probe = append(found, step.probe, roots, steps);
    steps.push_back(step);
    return static_cast<int>(steps.size()) - 1;
  }

  static Set set_of(const JoinGraph::Inputs& inputs) {
    Set set = {};
    for (const int input : inputs) set |= Set(1) << input;
    return set;
  }
  static bool meet(const Set& a, const Set& b) { return (a & b) != Set(); }
  static void for_each_input(const Set& set, auto body) {
    if constexpr (std::integral<Set>) {
      for (Set rest = set; rest != 0; rest &= rest - 1) body(std::countr_zero(rest));
    } else {
      for (size_t input = set._Find_first(); input < set.size(); input = set._Find_next(input)) body(input);
    }
  }

  // Of the key with this number, which `a` and `b` have: the fewest between an input of either.
  double values_between(size_t number, const Set& a, const Set& b) const {
    const JoinGraph::Key& key = graph_.keys[number];
    if (key.pairs.empty()) return key.distinct_values;
    double values = INFINITY;
    bool are_all = true;
    for_each_input(keys_[number] & a, [&](int one) {
      for_each_input(keys_[number] & b, [&](int other) {
        const std::pair<int, int> inputs = std::minmax(one, other);
        const auto pair = std::ranges::lower_bound(key.pairs, inputs, {}, &JoinGraph::Key::Pair::inputs);
        if (pair == key.pairs.end() || pair->inputs != inputs) {
          are_all = false;
        } else {
          values = std::min(values, pair->distinct_values);
        }
      });
    });
    return are_all ? values : std::min(values, key.distinct_values);
  }

  // The numbers of keys and conditions.
  using Numbers = std::vector<int>;
  struct Connections {
    Numbers keys, conditions;
  };

  const JoinGraph& graph_;
  std::vector<Set> keys_, conditions_;  // the inputs of each
  std::vector<Set> with_copies_;        // the inputs of each key that may have a value twice
  Connections all_;
  std::vector<Connections> of_inputs_;
};

// Calls `body` with an empty set that has room for all inputs.
auto with_set(const JoinGraph& graph, auto body) {
  if (graph.inputs.size() <= 64) return body(uint64_t());
  if (graph.inputs.size() <= 256) return body(std::bitset<256>());
  return body(std::bitset<kMostJoinInputs>());
}

template <class Set>
std::vector<JoinStep> choose(const JoinGraph& graph) {
  const JoinOrder<Set> order(graph);
  typename JoinOrder<Set>::Steps steps;
  std::vector<int> roots;
  for (const std::vector<size_t>& part : order.connected_parts()) {
    std::vector<int> of_part;
    for (const size_t input : part) {
      steps.push_back(order.leaf(input));
      of_part.push_back(static_cast<int>(steps.size()) - 1);
    }
    if (part.size() > kMostForSearch) order.join_lookups(of_part, steps);
    if (of_part.size() <= kMostForSearch) {
      if (const std::optional<int> root = order.search(of_part, steps)) of_part = {*root};
    }
    std::ranges::copy(of_part, std::back_inserter(roots));
  }
  order.merge(std::move(roots), steps);
  return {steps.begin(), steps.end()};
}

// Whether all inputs share one unique key, and nothing else. Then no join gives more rows than its smaller side has, which
// the search doesn't know.
bool is_uneven_one_to_one(const JoinGraph& graph) {
  return graph.keys.size() == 1 && graph.conditions.empty() && graph.keys[0].is_uneven_one_to_one &&
         graph.keys[0].inputs.size() == graph.inputs.size();
}

// From the smallest input up. What is joined already is built on.
std::vector<JoinStep> order_by_size(const JoinGraph& graph) {
  std::vector<int> inputs(graph.inputs.size());
  std::iota(inputs.begin(), inputs.end(), 0);
  std::ranges::stable_sort(inputs, {}, [&](int input) { return graph.inputs[input].rows; });
  std::vector<JoinStep> steps;
  for (const int input : inputs) {
    const int leaf = static_cast<int>(steps.size());
    steps.push_back({.rows = graph.inputs[input].rows, .input = input});
    if (leaf > 0) steps.push_back({.rows = steps[0].rows, .build = leaf - 1, .probe = leaf});
  }
  return steps;
}

}  // namespace

double estimate_rows(const JoinGraph& graph) {
  return with_set(graph, [&](auto set) { return JoinOrder<decltype(set)>(graph).estimate_all(); });
}

std::vector<JoinStep> choose_join_order(const JoinGraph& graph, bool any_order) {
  if (graph.inputs.size() == 2) {
    std::vector<JoinStep> steps = written_join_order(graph);
    const JoinOrder<uint64_t> order(graph);
    steps[2].rows = order.estimate(order.leaf(0), order.leaf(1)).rows;
    if (steps[1].rows > (any_order ? 1 : kFarLarger) * steps[0].rows) std::swap(steps[2].build, steps[2].probe);
    return steps;
  }
  if (is_uneven_one_to_one(graph)) return order_by_size(graph);
  return with_set(graph, [&](auto set) { return choose<decltype(set)>(graph); });
}

std::vector<JoinStep> written_join_order(const JoinGraph& graph) {
  std::vector<JoinStep> steps = {{.rows = graph.inputs[0].rows, .input = 0}};
  for (size_t input = 1; input < graph.inputs.size(); ++input) {
    const int probe = static_cast<int>(steps.size()) - 1;
    steps.push_back({.rows = graph.inputs[input].rows, .input = static_cast<int>(input)});
    steps.push_back({.build = probe + 1, .probe = probe});
  }
  return steps;
}

}  // namespace corvane
