#include "query/planner/join_order.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cstdint>
#include <numeric>
#include <optional>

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
  bool connected = false;  // by any condition
  bool has_key = false;
};

// `Set` is a word, or a bitset where the inputs are too many for one.
template <class Set>
class JoinOrder {
 public:
  struct Step : JoinStep {
    Set inputs = {};
  };
  using Steps = std::vector<Step>;

  explicit JoinOrder(const JoinGraph& graph) : graph_(graph) {
    for (const JoinGraph::Key& key : graph.keys) keys_.push_back(set_of(key.inputs));
    for (const JoinGraph::Condition& condition : graph.conditions) conditions_.push_back(set_of(condition.inputs));
  }

  Step leaf(size_t input) const {
    return {{.rows = graph_.inputs[input].rows, .input = static_cast<int>(input)}, set_of({static_cast<int>(input)})};
  }

  Estimate estimate(const Step& a, const Step& b) const {
    Estimate result;
    const Set both = a.inputs | b.inputs;
    Set with_all_keys = both;
    double values = 1;
    for (size_t i = 0; i < keys_.size(); ++i) {
      if (!meet(keys_[i], a.inputs) || !meet(keys_[i], b.inputs)) continue;
      result.has_key = true;
      values *= values_between(i, a.inputs, b.inputs);
      with_all_keys &= keys_[i];
    }
    // A composite key has at most as many values as one table that has all of its columns has rows.
    for (size_t input = 0; result.has_key && values > 1 && input < graph_.inputs.size(); ++input) {
      if (meet(with_all_keys, Set(1) << input)) values = std::min(values, graph_.inputs[input].table_rows);
    }
    result.rows = a.rows * b.rows / std::max(values, 1.0);
    result.connected = result.has_key;
    for (size_t i = 0; i < conditions_.size(); ++i) {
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
    const bool a_builds = steps[a].rows < steps[b].rows;
    const Step &build = steps[a_builds ? a : b], &probe = steps[a_builds ? b : a];
    // Without a key every pair has to be looked at.
    const double pairs = estimate.has_key ? estimate.rows : build.rows * probe.rows;
    return {{.rows = estimate.rows,
             .cost = std::min(build.cost + probe.cost + pairs + 2 * build.rows, kMostRows),
             .build = a_builds ? a : b,
             .probe = a_builds ? b : a},
            build.inputs | probe.inputs};
  }

  double estimate_all() const {
    Step joined = leaf(0);
    for (size_t input = 1; input < graph_.inputs.size(); ++input) {
      const Step next = leaf(input);
      joined.rows = estimate(joined, next).rows;
      joined.inputs |= next.inputs;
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
      bool connected = false;
      Step step;
    };
    // The best partner of each root among those behind it, so that a merge looks only at pairs with the new tree.
    std::vector<std::optional<Pair>> best(roots.size());
    std::vector<size_t> partners(roots.size());
    const auto consider = [&](size_t i, size_t j) {
      const Estimate pairs = estimate(steps[roots[i]], steps[roots[j]]);
      const Pair pair{pairs.connected, join(steps, roots[i], roots[j], pairs)};
      const bool better = !best[i] || pair.connected > best[i]->connected ||
                          (pair.connected == best[i]->connected && pair.step.cost < best[i]->step.cost);
      if (!better) return;
      best[i] = pair;
      partners[i] = j;
    };
    const auto consider_all = [&](size_t i) {
      best[i].reset();
      for (size_t j = i + 1; j < roots.size(); ++j) {
        if (roots[j] >= 0) consider(i, j);
      }
    };
    for (size_t i = 0; i < roots.size(); ++i) consider_all(i);
    for (size_t left = roots.size(); left > 1; --left) {
      size_t chosen = roots.size();
      for (size_t i = 0; i < roots.size(); ++i) {
        if (roots[i] < 0 || !best[i]) continue;
        const bool better =
            chosen == roots.size() || best[i]->connected > best[chosen]->connected ||
            (best[i]->connected == best[chosen]->connected && best[i]->step.cost < best[chosen]->step.cost);
        if (better) chosen = i;
      }
      const size_t partner = partners[chosen];
      steps.push_back(best[chosen]->step);
      roots[chosen] = static_cast<int>(steps.size()) - 1;
      roots[partner] = -1;
      best[partner].reset();
      consider_all(chosen);
      for (size_t i = 0; i < roots.size(); ++i) {
        if (i == chosen || roots[i] < 0 || !best[i]) continue;
        if (partners[i] == partner || partners[i] == chosen) {
          consider_all(i);
        } else if (i < chosen) {
          consider(i, chosen);
        }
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
      Set partners = {};
      for (const std::vector<Set>* sets : {&keys_, &conditions_}) {
        for (const Set& inputs : *sets) {
          if (meet(inputs, steps[root].inputs)) partners |= inputs & ~steps[root].inputs;
        }
      }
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
  static size_t count(const Set& set) {
    if constexpr (std::integral<Set>)
      return std::popcount(set);
    else
      return set.count();
  }

  // Of the key with this number, which `a` and `b` have: the fewest between an input of either.
  double values_between(size_t number, const Set& a, const Set& b) const {
    const JoinGraph::Key& key = graph_.keys[number];
    if (key.pairs.empty()) return key.distinct_values;
    double values = INFINITY;
    size_t known = 0;
    for (const JoinGraph::Key::Pair& pair : key.pairs) {
      const Set one = Set(1) << pair.a, other = Set(1) << pair.b;
      if (!(meet(one, a) && meet(other, b)) && !(meet(one, b) && meet(other, a))) continue;
      values = std::min(values, pair.distinct_values);
      ++known;
    }
    const bool are_all = known == count(keys_[number] & a) * count(keys_[number] & b);
    return are_all ? values : std::min(values, key.distinct_values);
  }

  const JoinGraph& graph_;
  std::vector<Set> keys_, conditions_;  // the inputs of each
};

using SmallSet = uint64_t;
using LargeSet = std::bitset<kMostJoinInputs>;

bool is_small(const JoinGraph& graph) { return graph.inputs.size() <= 64; }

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

}  // namespace

double estimate_rows(const JoinGraph& graph) {
  return is_small(graph) ? JoinOrder<SmallSet>(graph).estimate_all() : JoinOrder<LargeSet>(graph).estimate_all();
}

std::vector<JoinStep> choose_join_order(const JoinGraph& graph, bool any_order) {
  if (graph.inputs.size() == 2) {
    std::vector<JoinStep> steps = written_join_order(graph);
    const JoinOrder<SmallSet> order(graph);
    steps[2].rows = order.estimate(order.leaf(0), order.leaf(1)).rows;
    if (steps[1].rows > (any_order ? 1 : kFarLarger) * steps[0].rows) std::swap(steps[2].build, steps[2].probe);
    return steps;
  }
  return is_small(graph) ? choose<SmallSet>(graph) : choose<LargeSet>(graph);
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
