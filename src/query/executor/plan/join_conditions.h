// The conditions of an inner join, sorted by where they can be tested. See inner_join.h for an example.
#pragma once

#include "query/executor/plan/join_inputs.h"
#include "query/planner/join_order.h"

namespace corvane {

// A condition on several inputs.
struct PairCondition {
  Expression condition;
  JoinGraph::Inputs inputs;
  std::optional<std::pair<Expression, Expression>> sides;  // of an equality, each of inputs of its own
  JoinGraph::Inputs side_inputs[2];
  bool is_behind_other = false;  // whether an equality of columns is written before it, or what is tested in the end
  bool is_bound = false;         // an inequality of values of different inputs, by which a join finds its pairs
};

// Expressions number the columns of all inputs together, but for those of one input.
struct JoinConditions {
  struct Input {
    RelationPtr relation;
    int first_column;
    Expressions conditions;  // over its own columns

    // `expression`, which reads no other input, over the columns of this one alone.
    Expression over_own_columns(const Expression& expression) const;
  };

  std::vector<Input> inputs;
  std::vector<int> input_of;     // by column
  std::vector<Columns> classes;  // of columns that are equal in every row of the result, ascending
  std::vector<int> class_of;     // by column; -1 for one that equals no other
  std::vector<PairCondition> pairs;
  Expressions late;  // tested in the end, in the order in which they are written

  explicit JoinConditions(JoinInputs join);

  Expression column(int column) const;
  // Those whose columns `expression` reads.
  JoinGraph::Inputs inputs_of(const Expression& expression) const;
};

}  // namespace corvane
