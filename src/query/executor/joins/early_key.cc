#include "query/executor/joins/early_key.h"

#include "query/executor/expressions/node.h"

namespace corvane {
namespace {

class EarlyKeyNode final : public Node {
 public:
  explicit EarlyKeyNode(const NodePtr& key) : Node(key->type(), {key}) { never_fails(); }

  Result<Operand> evaluate(const Rows& rows) const override {
    Result<Operand> values = key().evaluate(rows);
    if (values || !is_of_a_row(values.error())) return values;
    arrow::ArrayVector parts;
    Rows reached = rows;
    reached.exact = true;
    TRY(add_halves(reached, 0, rows.size(), parts));
    return Operand{TRY(concatenate(type(), parts))};
  }

 private:
  const Node& key() const { return *children()[0]; }

  static bool is_of_a_row(const Error& error) {
    return error.kind != ErrorKind::Interrupted && error.kind != ErrorKind::OutOfMemory;
  }

  // The rows from `begin` to `end`, among which one has failed.
  Status add_halves(const Rows& rows, size_t begin, size_t end, arrow::ArrayVector& parts) const {
    if (end - begin == 1) {
      parts.push_back(TRY(single_row(type(), {})));
      return {};
    }
    const size_t middle = begin + (end - begin) / 2;
    TRY(add(rows, begin, middle, parts));
    return add(rows, middle, end, parts);
  }

  Status add(const Rows& rows, size_t begin, size_t end, arrow::ArrayVector& parts) const {
    const Bitmap part = Bitmap::from(rows.size(), [&](size_t row) { return (row >= begin) & (row < end); });
    const Result<Operand> values = key().evaluate_among(part, rows);
    if (!values) return is_of_a_row(values.error()) ? add_halves(rows, begin, end, parts) : Failure(values.error());
    parts.push_back(TRY(plain(TRY(values->spread(rows.size()))->Slice(begin, end - begin))));
    return {};
  }
};

}  // namespace

Expression early_key(const Expression& key) {
  return key.can_fail() ? Expression(std::make_shared<EarlyKeyNode>(key.root())) : key;
}

}  // namespace corvane
