// Calls that take something out of a text, each at a path of its own:
//
//   SELECT GET_JSON_OBJECT(j, '$.user.name'), GET_JSON_OBJECT(j, '$.user.age') FROM t
//
// Expressions that are evaluated together read each text of a column once for all such calls.
#pragma once

#include "query/executor/expressions/expression.h"
#include "query/executor/expressions/node.h"

namespace corvane {

// A column of text for each path. There is one argument.
using Extractor = Result<arrow::ArrayVector> (*)(const Arguments& texts, std::span<const std::string_view> paths);

class ExtractionNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Extraction;

  ExtractionNode(NodePtr text, std::string path, Extractor extractor)
      : Node(arrow::utf8(), {std::move(text)}, Effort::Heavy, kKind, /*can_fail=*/true),
        path_(std::move(path)),
        extractor_(extractor) {}

  std::string_view path() const { return path_; }
  Extractor extractor() const { return extractor_; }
  // The column of a batch whose texts it reads, if it is one.
  std::optional<int> column(const Positions* positions) const;

  Result<Operand> evaluate(const Rows& rows) const override;
  // What the call takes out of `texts` at each of `paths`, for `rows` rows.
  Result<arrow::ArrayVector> extract(const Operand& texts, size_t rows, std::span<const std::string_view> paths) const;

 private:
  std::string path_;
  Extractor extractor_;
};

// The calls in some expressions over one batch, and what they have given. For one thread.
class SharedExtractions {
 public:
  explicit SharedExtractions(std::span<const Expression> expressions);

  // Null when no other call reads the same column.
  Result<ArrayPtr> find(const ExtractionNode& call, const Rows& rows);

 private:
  // Over one column.
  struct Pass {
    int column;
    Extractor extractor;
    std::vector<std::string_view> paths;
    arrow::ArrayVector results;
  };

  void add_calls(const Node& node, const Positions* positions);
  Pass* pass_of(const ExtractionNode& call, const Positions* positions);

  std::vector<Pass> passes_;
};

}  // namespace corvane
