// Adjacent inner joins as one join of many inputs, whose order is chosen when it is opened.
//
//   SELECT … FROM a JOIN b ON a.k = b.k, c WHERE b.k = c.k AND c.x = 1 AND (a.y = 1 AND b.y = 2 OR a.y = 2 AND b.y = 1)
//
//   inputs        a with y IN (1, 2)    b with y IN (1, 2)    c with x = 1
//   equal columns a.k, b.k, c.k: any two of them can be the keys of a join
//   for pairs     the OR, as soon as a and b have met
//
// What may fail on some row keeps its place: it is tested on the finished rows, in the order in which it is written.
// Before that it serves as a hint, which lets a row pass on which it fails.
#pragma once

#include "query/executor/plan/relation.h"

namespace corvane {

class JoinInputs {
 public:
  struct Input {
    RelationPtr relation;
    int first_column;
  };

  // Of all inputs together.
  explicit JoinInputs(int width) : width_(width) {}

  // Adds `relation`, or the inputs of one that is an inner join itself. `conditions` number its columns; they count as
  // written before all that are here, so the last input comes first.
  void add(const RelationPtr& relation, int first_column, const Expressions& conditions);
  void add_conditions(const Expressions& conditions, int first_column);

  // Whether the conditions so far turn away every row that has NULL in all columns of `relation`.
  bool turn_away_padding(const Relation& relation, int first_column) const;

  int width() const { return width_; }
  std::vector<Input>& inputs() { return inputs_; }
  const Expressions& conditions() const { return conditions_; }

 private:
  int width_;
  std::vector<Input> inputs_;
  Expressions conditions_;
};

// Plans the join, reads all build sides and returns the rows with `columns`.
Result<SourcePtr> open_inner_join(JoinInputs inputs, const Columns& columns, QueryContext& context);

}  // namespace corvane
