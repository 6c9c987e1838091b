#include "query/planner/join_order.h"

#include "testing.h"

namespace corvane {
namespace {

// The inputs of the side that the last join builds on, ascending.
std::vector<int> built_on(const JoinGraph& graph) {
  const std::vector<JoinStep> steps = choose_join_order(graph, true);
  std::vector<int> rest = {steps.back().build}, inputs;
  while (!rest.empty()) {
    const JoinStep& step = steps[rest.back()];
    rest.pop_back();
    if (step.input >= 0) inputs.push_back(step.input);
    if (step.input < 0) rest.insert(rest.end(), {step.build, step.probe});
  }
  std::ranges::sort(inputs);
  return inputs;
}

TEST_CASE("Of two sides that seem as large, the one that is surely smaller is built on") {
  const JoinGraph::Input large{1e6, 1e6}, small{1e3, 1e3};
  // large a JOIN large b ON a.id = b.id JOIN small c ON b.id = c.id
  CHECK(built_on({.inputs = {large, large, small}, .keys = {{{0, 1, 2}, 1e6, {}, {0, 1, 2}}}}).size() == 2);
  // large a JOIN large b ON a.id = b.id JOIN small c ON a.name = c.name, where a name may be popular
  CHECK(built_on({.inputs = {large, large, small}, .keys = {{{0, 1}, 1e6, {}, {0, 1}}, {{0, 2}, 1e4}}}) !=
        std::vector{0, 2});
}

TEST_CASE("Tables that share a unique key give no more rows than the smallest has") {
  JoinGraph graph = {.inputs = {{1e6, 1e6}, {1e6, 1e6}, {1e3, 1e3}, {1e5, 1e5}, {1e4, 1e4}},
                     .keys = {{{0, 1, 2, 3, 4}, 1e6, {}, {0, 1, 2, 3, 4}, true}}};
  const std::vector<JoinStep> steps = choose_join_order(graph, true);
  CHECK(steps.back().rows == 1e3);
  CHECK(steps[steps.back().probe].rows == 1e6);
  // Unless a further condition leaves two of them fewer, which are joined first then.
  graph.conditions = {{{3, 4}, 1e-9, true}};
  CHECK(choose_join_order(graph, true).back().rows < 1e3);
}

}  // namespace
}  // namespace corvane
