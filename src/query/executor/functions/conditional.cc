// Functions that choose between values, and those that take no row at all: constants, random numbers, variables.
#include <atomic>
#include <chrono>
#include <numbers>

#include "data/common_type.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/choice.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/functions/functions.h"
#include "query/executor/functions/registry.h"

namespace corvane {
namespace {

Result<NodePtr> if_else(Call& call) {
  const Nodes& arguments = call.arguments;
  const bool fits = arguments[0]->type_id() == arrow::Type::BOOL || is_integer(*arguments[0]);
  if (!fits) return invalid_data("IF requires a Boolean or an integer as its condition");
  const NodePtr condition = TRY(cast(arguments[0], DataType::Bool));
  return choice(call.name, {{condition, arguments[1]}, {nullptr, arguments[2]}});
}

Result<NodePtr> coalesce(Call& call) {
  std::vector<Branch> branches;
  for (NodePtr& argument : call.arguments) branches.push_back({nullptr, std::move(argument)});
  return choice(call.name, std::move(branches));
}

Result<NodePtr> if_null(Call& call) {
  const NodePtr &value = call.arguments[0], &fallback = call.arguments[1];
  const auto reads_as_text = [](const Node& node) { return is_text(node) || is_temporal(node); };
  const bool both_texts = reads_as_text(*value) && reads_as_text(*fallback);
  if (!both_texts && !common_type(value->type(), fallback->type())) {
    return invalid_data("IFNULL/NVL argument types must match");
  }
  return coalesce(call);
}

Result<NodePtr> if_not_null(Call& call) {
  const Nodes& arguments = call.arguments;
  return choice(call.name,
                {{tested(arguments[0], ColumnPredicate::is_null().negated()), arguments[1]}, {nullptr, arguments[2]}});
}

template <class T>
std::optional<T> unless_equal(T value, std::optional<T> other) {
  return value == other ? std::nullopt : std::optional(value);
}

Result<NodePtr> null_if(Call& call) {
  const Node &value = *call.arguments[0], &other = *call.arguments[1];
  if (value.type_id() == arrow::Type::NA || other.type_id() == arrow::Type::NA) return call.arguments[0];
  const bool fits = value.type_id() == other.type_id() && (is_text(value) || is_integer(value));
  if (!fits) return invalid_data("NULLIF type mismatch");
  return is_text(value) ? per_row<unless_equal<std::string_view>>(call) : per_row<unless_equal<int64_t>>(call);
}

// The answer is always a text. One that is sought among dates is read as a date, as `=` reads it.
Result<NodePtr> decode(Call& call) {
  Nodes& arguments = call.arguments;
  const size_t pairs = (arguments.size() - 1) / 2;
  TypePtr type = arguments[0]->type();
  for (size_t pair = 0; pair < pairs; ++pair) {
    NodePtr& sought = arguments[2 * pair + 1];
    const Value* text = is_temporal(*arguments[0]) ? text_literal(sought) : nullptr;
    if (text && !text->is_null()) sought = constant(TRY(coerce_literal(*text, *arguments[0]->type(), "")));
    sought = typed_as(std::move(sought), arguments[0]->type_id());
    type = TRY(common_type(call.name, type, *sought));
  }

  if (arguments.size() % 2 != 0) arguments.push_back(null_of(arrow::utf8()));
  // An integer and a float are compared as they are, since not every integer is a float.
  const auto comparable = [&](const NodePtr& value) { return is_number(*value) ? value : widened(value, type); };
  std::vector<Branch> branches;
  for (size_t pair = 0; pair <= pairs; ++pair) {
    const NodePtr& answer = arguments[std::min(2 * pair + 2, arguments.size() - 1)];
    branches.push_back({pair < pairs ? comparable(arguments[2 * pair + 1]) : nullptr, as_text(answer)});
    if (!branches.back().value) {
      return invalid_data("DECODE cannot answer with a value of type ", type_name(*answer->type()));
    }
  }
  return choice(call.name, std::move(branches), comparable(arguments[0]));
}

class RandomNode final : public Node {
 public:
  RandomNode() : Node(arrow::float64(), {}, Effort::Light, Kind::Random) {}

  Result<Operand> evaluate(const Rows& rows) const override {
    // Two threads may read the same time, so the rows are numbered through all calls.
    static std::atomic<uint64_t> rows_so_far = 0;
    const uint64_t first = rows_so_far.fetch_add(rows.size(), std::memory_order_relaxed);
    const uint64_t seed = std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
    Vector<double> values(rows.size());
    for (size_t row = 0; row < values.size(); ++row) {
      uint64_t z = (seed + (first + row) * 0x2545F4914F6CDD1D) * 0x5851F42D4C957F2D + 0x14057B7EF767814F;
      z = (z ^ z >> 33) * 0xFF51AFD7ED558CCD;
      values[row] = static_cast<double>(z ^ z >> 33) * 0x1p-64;
    }
    return Operand{make_array(type(), std::move(values))};
  }
};

// BETWEEN for a value that changes whenever it is computed: it is computed once for both bounds.
Result<NodePtr> between_bounds(Call& call) {
  Nodes sides = call.arguments;
  for (size_t i = 0; i < sides.size(); ++i) {
    if (!constant_of(sides[i])) sides[i] = std::make_shared<ColumnNode>(i, sides[i]->type());
  }
  const NodePtr test = TRY(between(sides[0], sides[1], sides[2]));
  const auto kernel = [test](const Arguments& arguments) -> Result<ArrayPtr> {
    arrow::ArrayVector values;
    arrow::FieldVector fields;
    for (size_t i = 0; i < 3; ++i) {
      values.push_back(TRY(arguments[i].spread(arguments.rows)));
      fields.push_back(arrow::field("", values[i]->type()));
    }
    const BatchPtr batch = make_batch(arrow::schema(std::move(fields)), arguments.rows, std::move(values));
    return TRY(test->evaluate({*batch})).spread(arguments.rows);
  };
  return apply_kernel(kernel, arrow::boolean(), call.arguments);
}

Result<NodePtr> random(Call& call) {
  ++call.context.random_calls;
  return std::make_shared<RandomNode>();
}
Result<NodePtr> euler_number(Call&) { return constant(Value::float64(std::numbers::e)); }
Result<NodePtr> pi(Call&) { return constant(Value::float64(std::numbers::pi)); }

Result<NodePtr> get_variable(Call& call) {
  if (call.arguments[0]->type_id() == arrow::Type::NA) return call.arguments[0];
  if (!is_text(*call.arguments[0])) return invalid_input("GETVARIABLE argument must be a string");
  const Value* name = constant_of(call.arguments[0]);
  if (!name) return invalid_input("GETVARIABLE argument must be a string that is the same for all rows");
  return name->is_null() ? constant({}) : variable(name->as_bytes(), call.context);
}

// clang-format off
constexpr FunctionEntry kConditionalFunctions[] = {
    {"IF", 3, 3, "IF requires 3 arguments", "*", "", if_else},
    {"IFNULL NVL ISNULL", 2, 2, "{} requires exactly 2 arguments", "=", "", if_null},
    {"NVL2", 3, 3, "NVL2 requires 3 arguments", "*", "", if_not_null},
    {"NULLIF", 2, 2, "NULLIF requires 2 arguments", "=", "", null_if},
    {"COALESCE", 1, kMany, "COALESCE requires at least one argument", "*", "", coalesce},
    {"DECODE", 3, kMany, "DECODE requires 3+ arguments", "*", "", decode},
    {"BETWEEN", 3, 3, "", "=", "", between_bounds},
    {"E", 0, 0, "", "*", "", euler_number},
    {"PI", 0, 0, "", "*", "", pi},
    {"RAND RANDOM", 0, 0, "", "*", "", random},
    {"GETVARIABLE", 1, 1, "GETVARIABLE requires exactly one argument", "c", "", get_variable},
};
// clang-format on

}  // namespace

Family conditional_functions() { return kConditionalFunctions; }

Result<NodePtr> variable(std::string_view name, const QueryContext& context) {
  const Value* value = context.find_variable(name);
  return value ? literal(*value) : constant({});
}

}  // namespace corvane
