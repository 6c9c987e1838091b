#include "query/executor/plan/shared_rows.h"

#include <numeric>

#include "base/once.h"

namespace corvane {
namespace {

class SharedRows final : public Relation {
 public:
  SharedRows(RelationPtr input, size_t readers, QueryContext& context)
      : Relation(input->width()), input_(std::move(input)), readers_(readers), context_(context) {}

  TypePtr type(int column) const override { return input_->type(column); }
  RowEstimate make_estimate(const Expressions& conditions) const override { return input_->estimate(conditions); }
  double distinct_values(const Columns& columns) const override { return input_->distinct_values(columns); }
  bool has_one_content(const Columns&) const override { return true; }

  Result<SourcePtr> open(RowRequest request) const override {
    if (!held_.has_value() && costs_less_alone(request.conditions)) return input_->open(std::move(request));
    const Result<RelationPtr>& held = held_.get([this] { return hold(); });
    if (held) return (*held)->open(std::move(request));
    if (held.error().kind != ErrorKind::OutOfMemory) return Failure(held.error());
    return input_->open(std::move(request));
  }

 private:
  // A subquery may read them any number of times.
  bool costs_less_alone(Expressions conditions) const {
    std::erase_if(conditions, [](const Expression& condition) { return condition.is_correlated(); });
    if (conditions.empty() || ++readers_alone_ > readers_) return false;
    return input_->estimate(conditions).most_handled * readers_ <= input_->estimate({}).most_handled;
  }

  Result<RelationPtr> hold() const {
    Columns columns(width());
    std::iota(columns.begin(), columns.end(), 0);
    const SourcePtr rows = TRY(input_->open({.columns = std::move(columns)}));
    return in_memory(TRY(collect_charged(*rows, context_)));
  }

  const RelationPtr input_;
  const size_t readers_;
  QueryContext& context_;
  mutable std::atomic<size_t> readers_alone_ = 0;
  Once<Result<RelationPtr>> held_;
};

}  // namespace

RelationPtr shared_rows(RelationPtr input, size_t readers, QueryContext& context) {
  return std::make_shared<SharedRows>(std::move(input), readers, context);
}

}  // namespace corvane
