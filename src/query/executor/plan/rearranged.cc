#include "query/executor/plan/rearranged.h"

namespace corvane {
namespace {

class Rearranged final : public Relation {
 public:
  Rearranged(RelationPtr input, Columns columns)
      : Relation(static_cast<int>(columns.size())), input_(std::move(input)), columns_(std::move(columns)) {}

  TypePtr type(int column) const override { return input_->type(columns_[column]); }
  RowEstimate estimate(const Expressions& conditions) const override { return input_->estimate(of_input(conditions)); }
  double distinct_values(const Columns& columns) const override {
    Columns of_input;
    for (const int column : columns) of_input.push_back(columns_[column]);
    return input_->distinct_values(of_input);
  }

  Result<SourcePtr> open(RowRequest request) const override {
    RowRequest inner{
        .conditions = of_input(request.conditions), .row_bound = request.row_bound, .any_order = request.any_order};
    for (const int column : request.columns) inner.columns.push_back(columns_[column]);
    return input_->open(std::move(inner));
  }

 private:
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
