#include "query/executor/plan/rearranged.h"

namespace corvane {
namespace {

class Rearranged final : public Relation {
 public:
  Rearranged(RelationPtr input, Columns columns)
      : Relation(static_cast<int>(columns.size())), input_(std::move(input)), columns_(std::move(columns)) {}

  TypePtr type(int column) const override { return input_->type(columns_[column]); }
  RowEstimate make_estimate(const Expressions& conditions) const override {
    return input_->estimate(of_input(conditions));
  }
  double distinct_values(const Columns& columns) const override { return input_->distinct_values(of_input(columns)); }
  bool has_one_content(const Columns& columns) const override { return input_->has_one_content(of_input(columns)); }
  bool are_distinct_by(const Columns& columns) const override { return input_->are_distinct_by(of_input(columns)); }

  Result<SourcePtr> open(RowRequest request) const override {
    InputColumns needed(input_->width());
    const Columns positions = needed.add(of_input(request.columns));
    return pick(TRY(input_->open({.columns = needed.columns(),
                                  .conditions = of_input(request.conditions),
                                  .row_bound = request.row_bound,
                                  .any_order = request.any_order,
                                  .shows_order = request.shows_order})),
                positions);
  }

 private:
  Columns of_input(Columns columns) const {
    for (int& column : columns) column = columns_[column];
    return columns;
  }
  Expressions of_input(Expressions conditions) const {
    for (Expression& condition : conditions) condition = condition.remapped(columns_);
    return conditions;
  }

  RelationPtr input_;
  Columns columns_;
};

}  // namespace

RelationPtr rearranged(RelationPtr input, Columns columns) {
  return std::make_shared<Rearranged>(std::move(input), std::move(columns));
}

}  // namespace corvane
