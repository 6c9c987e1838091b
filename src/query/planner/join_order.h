// The order in which inner joins run. This works on numbers alone: it knows neither tables nor expressions.
//
//   SELECT … FROM lineitem, orders, customer WHERE l_orderkey = o_orderkey AND o_custkey = c_custkey AND c_name = 'x'
//
//   as written                           as chosen
//   customer ⋈ (orders ⋈ lineitem)       lineitem ⋈ (orders ⋈ customer)
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace corvane {

inline constexpr size_t kMostJoinInputs = 2048;

struct JoinGraph {
  using Inputs = std::vector<int>;  // ascending numbers in `inputs`
  struct Input {
    double rows = 1;        // that meet the conditions on this input alone
    double table_rows = 1;  // without those conditions
  };
  // Columns of different inputs that are equal in every row of the result.
  struct Key {
    Inputs inputs;
    double distinct_values = 1;  // in the column that has most
    // Two inputs whose values meet as if there were so many, each as frequent as the others.
    struct Pair {
      std::pair<int, int> inputs;  // ascending
      double distinct_values;
    };
    std::vector<Pair> pairs = {};  // ascending
    Inputs unique = {};            // the inputs that have each value once
    // All inputs do, which are three or more, one of them far smaller than another.
    bool is_uneven_one_to_one = false;
  };
  // Any other condition. It can be tested as soon as all of its inputs are joined.
  struct Condition {
    Inputs inputs;
    double selectivity = 1;
    bool is_key = false;  // an equality of two expressions, by which a hash join finds its pairs
  };

  std::vector<Input> inputs;
  std::vector<Key> keys;
  std::vector<Condition> conditions;
};

// A tree in a list, its root last. A leaf is one input.
struct JoinStep {
  double rows = 0;
  double cost = 0;
  int build = -1, probe = -1;  // numbers of earlier steps; -1 for a leaf
  int input = -1;              // of a leaf
};

// How many rows the join of all inputs gives.
double estimate_rows(const JoinGraph& graph);

// The tree that costs least, where a join costs the rows that it gives and twice the rows that it builds on. Up to
// eleven inputs every tree is considered that needs no product of unconnected inputs, beyond that the cheapest join
// comes first. A product is made only where no condition connects. Three or more inputs of different size that share one
// unique key, and nothing else, are joined from the smallest up. Of two inputs the right one is built on, unless it is far
// larger, or `any_order` of the rows will do and it is larger at all. The answer depends on the arguments alone.
std::vector<JoinStep> choose_join_order(const JoinGraph& graph, bool any_order);
// The joins as they are written, each building on the input that it adds.
std::vector<JoinStep> written_join_order(const JoinGraph& graph);

}  // namespace corvane
