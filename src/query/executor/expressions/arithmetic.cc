#include "query/executor/expressions/arithmetic.h"

#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/kernel.h"

namespace corvane {
namespace {

// Each operation on integers has two forms. `quick` has no branch, so that its loop is vectorised; it sets bits in
// `doubt` where it can't vouch for its answer. Only then does `exact` go over the rows that are not NULL.

constexpr uint64_t beyond_32_bits(int64_t value) { return (static_cast<uint64_t>(value) + 0x8000'0000) >> 32; }

struct Add {
  static constexpr char kSign = '+';
  static int64_t quick(uint64_t a, uint64_t b, uint64_t& doubt) {
    doubt |= ((a ^ (a + b)) & (b ^ (a + b))) >> 63;
    return a + b;
  }
  static bool exact(int64_t a, int64_t b, int64_t& result) { return !__builtin_add_overflow(a, b, &result); }
};

struct Subtract {
  static constexpr char kSign = '-';
  static int64_t quick(uint64_t a, uint64_t b, uint64_t& doubt) {
    doubt |= ((a ^ b) & (a ^ (a - b))) >> 63;
    return a - b;
  }
  static bool exact(int64_t a, int64_t b, int64_t& result) { return !__builtin_sub_overflow(a, b, &result); }
};

struct Multiply {
  static constexpr char kSign = '*';
  static int64_t quick(uint64_t a, uint64_t b, uint64_t& doubt) {
    doubt |= beyond_32_bits(a) | beyond_32_bits(b);
    return a * b;
  }
  static bool exact(int64_t a, int64_t b, int64_t& result) { return !__builtin_mul_overflow(a, b, &result); }
};

// Doubles divide numbers of 32 bits exactly enough, four at a time.
struct Divide {
  static constexpr char kSign = '/';
  static int64_t quick(int64_t a, int64_t b, uint64_t& doubt) {
    doubt |= beyond_32_bits(a) | (static_cast<uint64_t>(b) | (static_cast<uint64_t>(b) - 1)) >> 31;
    const int32_t divisor = std::max(static_cast<int32_t>(b), 1);
    return static_cast<int32_t>(static_cast<int32_t>(a) / static_cast<double>(divisor));
  }
  static bool exact(int64_t a, int64_t b, int64_t& result) {
    if (b == 0 || (a == INT64_MIN && b == -1)) return false;
    result = a / b;
    return true;
  }
};

struct Remainder {
  static constexpr char kSign = '%';
  static int64_t quick(uint64_t a, uint64_t b, uint64_t& doubt) { return a - Divide::quick(a, b, doubt) * b; }
  static bool exact(int64_t a, int64_t b, int64_t& result) {
    if (b == 0) return false;
    result = b == -1 ? 0 : a % b;
    return true;
  }
};

template <class T>
auto with_both(const Arguments& arguments, auto body) {
  return with_values<T>(arguments[0], [&](auto left) {
    return with_values<T>(arguments[1], [&](auto right) { return body(left, right); });
  });
}

template <class Operation>
Result<ArrayPtr> integer_kernel(const Arguments& arguments) {
  const size_t rows = arguments.rows;
  const BufferPtr buffer = TRY(allocate<int64_t>(rows)), validity = arguments.common_validity();
  int64_t* const out = buffer->mutable_data_as<int64_t>();
  const bool in_doubt = with_both<int64_t>(arguments, [out, rows](auto left, auto right) {
    uint64_t doubt = 0;
    for (size_t row = 0, end = rows; row < end; ++row) out[row] = Operation::quick(left(row), right(row), doubt);
    return doubt != 0;
  });
  if (in_doubt) {
    const Cells<int64_t> left(arguments[0]), right(arguments[1]);
    for (size_t row = 0; row < rows; ++row) {
      if (Operation::exact(left[row], right[row], out[row]) || left.is_null(row) || right.is_null(row)) continue;
      if (right[row] == 0) return invalid_data("Divide by zero error");
      return invalid_data("Arithmetic overflow: ", left[row], ' ', Operation::kSign, ' ', right[row]);
    }
  }
  return fixed_width_array(arrow::int64(), rows, buffer, validity);
}

template <class Operation>
Result<ArrayPtr> float_kernel(const Arguments& arguments) {
  const size_t rows = arguments.rows;
  const BufferPtr buffer = TRY(allocate<double>(rows));
  with_both<double>(arguments, [out = buffer->mutable_data_as<double>(), rows](auto left, auto right) {
    for (size_t row = 0; row < rows; ++row) out[row] = Operation()(left(row), right(row));
  });
  return fixed_width_array(arrow::float64(), rows, buffer, arguments.common_validity());
}

struct Operator {
  std::string_view verb;
  Result<ArrayPtr> (*integers)(const Arguments&);
  Result<ArrayPtr> (*floats)(const Arguments&);
};

// In the order of `BinaryOperator`, from Add on.
constexpr Operator kOperators[] = {
    {"add", integer_kernel<Add>, float_kernel<std::plus<>>},
    {"subtract", integer_kernel<Subtract>, float_kernel<std::minus<>>},
    {"multiply", integer_kernel<Multiply>, float_kernel<std::multiplies<>>},
    {"divide", integer_kernel<Divide>, float_kernel<std::divides<>>},
    {"", integer_kernel<Remainder>, nullptr},
};

double negative(double value) { return -value; }

// An integer column and a constant added to it, which sums can take apart.
class ShiftNode final : public Node {
 public:
  ShiftNode(NodePtr sum, int64_t shift) : Node(sum->type(), {sum}), shift_(shift) {}

  // Of the column in `sum`.
  int column() const { return children()[0]->children()[0]->as<ColumnNode>()->position(nullptr); }
  int64_t shift() const { return shift_; }
  Result<Operand> evaluate(const Rows& rows) const override { return children()[0]->evaluate(rows); }

 private:
  int64_t shift_;
};

}  // namespace

Result<NodePtr> arithmetic(NodePtr left, BinaryOperator operation, NodePtr right) {
  const Operator& entry = kOperators[static_cast<int>(operation) - static_cast<int>(BinaryOperator::Add)];
  left = typed_as(std::move(left), arrow::Type::DOUBLE);
  right = typed_as(std::move(right), arrow::Type::DOUBLE);
  const bool integers = is_integer(*left) && is_integer(*right);
  if (!integers && !entry.floats) return invalid_input("Unsupported arithmetic operator: Mod");
  if (!is_number(*left) || !is_number(*right)) return invalid_data("Cannot ", entry.verb, " non-numeric types");
  const TypePtr& type = integers ? arrow::int64() : arrow::float64();
  const NodePtr sides[] = {widened(std::move(left), type), widened(std::move(right), type)};
  NodePtr result =
      apply_kernel(integers ? entry.integers : entry.floats, type, {sides[0], sides[1]}, Effort::Light, integers);
  const Value* constant = constant_of(sides[1]);
  const bool shifts = operation == BinaryOperator::Add || operation == BinaryOperator::Sub;
  if (!integers || !shifts || !sides[0]->as<ColumnNode>() || !constant || constant->is_null()) return result;
  const int64_t shift = constant->as_int64();
  if (shift == INT64_MIN) return result;
  return std::make_shared<ShiftNode>(std::move(result), operation == BinaryOperator::Add ? shift : -shift);
}

std::optional<ShiftedColumn> as_shifted_column(const Node& node) {
  if (const auto* moved = node.as<RemappedNode>()) {
    const std::optional<ShiftedColumn> inner = as_shifted_column(*moved->root());
    return inner ? std::optional(ShiftedColumn{moved->positions(nullptr)[inner->column], inner->shift}) : std::nullopt;
  }
  const auto* shifted = dynamic_cast<const ShiftNode*>(&node);
  return shifted ? std::optional(ShiftedColumn{shifted->column(), shifted->shift()}) : std::nullopt;
}

Result<NodePtr> minus(NodePtr operand) {
  operand = typed_as(std::move(operand), arrow::Type::DOUBLE);
  if (!is_number(*operand)) return unsupported("Unary minus only supported for numeric types");
  if (!is_integer(*operand)) return apply_per_row<negative>({std::move(operand)}, Effort::Light);
  return arithmetic(constant(Value::int64(0)), BinaryOperator::Sub, std::move(operand));
}

}  // namespace corvane
