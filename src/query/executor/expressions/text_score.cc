#include "query/executor/expressions/text_score.h"

namespace corvane {
namespace {

class TextScoreNode final : public Node {
 public:
  TextScoreNode(NodePtr id, std::shared_ptr<const DocumentScores> scores)
      : Node(arrow::float64(), {std::move(id)}), scores_(std::move(scores)) {}

  Result<Operand> evaluate(const Rows& rows) const override {
    const Operand ids = TRY(children()[0]->evaluate(rows));
    Vector<float> found(ids.array->length());
    scores_->look_up(values_of<uint64_t>(*ids.array), found.data());
    Vector<double> scores(found.begin(), found.end());
    for (const uint32_t row : null_rows(*ids.array)) scores[row] = 0;
    return Operand{make_array(arrow::float64(), std::move(scores)), ids.is_constant};
  }

 private:
  std::shared_ptr<const DocumentScores> scores_;
};

}  // namespace

NodePtr text_score(NodePtr id, std::shared_ptr<const DocumentScores> scores) {
  return std::make_shared<TextScoreNode>(std::move(id), std::move(scores));
}

}  // namespace corvane
