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
    // Each part is computed by itself, so a row that fails costs no pass over the others.
    const Selection all = rows.selection ? *rows.selection : Bitmap(rows.size(), true).rows();
    arrow::ArrayVector parts;
    TRY(add_halves(rows, all, parts));
    return Operand{TRY(concatenate(type(), parts))};
  }

 private:
  const Node& key() const { return *children()[0]; }

  static bool is_of_a_row(const Error& error) {
    return error.kind != ErrorKind::Interrupted && error.kind != ErrorKind::OutOfMemory;
  }

  // `some` rows of the batch, among which one has failed.
  Status add_halves(const Rows& rows, RowSpan some, arrow::ArrayVector& parts) const {
    if (some.size() == 1) {
      parts.push_back(TRY(single_row(type(), {})));
      return {};
    }
    TRY(add(rows, some.first(some.size() / 2), parts));
    return add(rows, some.subspan(some.size() / 2), parts);
  }

  Status add(const Rows& rows, RowSpan some, arrow::ArrayVector& parts) const {
    const Selection selection(some.begin(), some.end());
    const Result<Operand> values = key().evaluate({rows.batch, rows.positions, &selection, true});
    if (!values) return is_of_a_row(values.error()) ? add_halves(rows, some, parts) : Failure(values.error());
    parts.push_back(TRY(plain(TRY(values->spread(some.size())))));
    return {};
  }
};

}  // namespace

Expression early_key(const Expression& key) {
  return key.can_fail() ? Expression(std::make_shared<EarlyKeyNode>(key.root())) : key;
}

}  // namespace corvane
