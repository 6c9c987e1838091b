// Adjacent inner joins, as they are collected: the inputs of one join, and all conditions on them.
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

  // Whether the conditions so far turn away every row that has NULL in all columns from `first_column` on, of which
  // `types` has one each.
  bool turn_away_nulls(int first_column, const std::vector<TypePtr>& types) const;

  int width() const { return width_; }
  std::vector<Input>& inputs() { return inputs_; }
  const Expressions& conditions() const { return conditions_; }

 private:
  int width_;
  std::vector<Input> inputs_;
  Expressions conditions_;
};

// The value of `expression` where all columns of `relation` are NULL, which stand from `first_column` on among `width`.
// Null unless it reads some of them, and no others.
ArrayPtr value_in_padding(const Expression& expression, int width, int first_column, const Relation& relation);
// Whether there is one, and it is NULL.
bool is_null_in_padding(const Expression& expression, int width, int first_column, const Relation& relation);

}  // namespace corvane
