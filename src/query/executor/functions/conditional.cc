// Functions that choose between values, and those that take no row at all: constants, random numbers, variables.
#include <atomic>
#include <chrono>
#include <numbers>

#include "base/unicode.h"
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
  const NodePtr condition = arguments[0]->type_id() == arrow::Type::BOOL ? arguments[0] : null_of(arrow::boolean());
  return choice(call.name, {{condition, arguments[1]}, {nullptr, arguments[2]}});
}

Result<NodePtr> coalesce(Call& call) {
  std::vector<Branch> branches;
  for (NodePtr& argument : call.arguments) branches.push_back({nullptr, std::move(argument)});
  return choice(call.name, std::move(branches));
}

Result<NodePtr> if_null(Call& call) {
  const NodePtr &value = call.arguments[0], &fallback = call.arguments[1];
  const bool date_as_text = is_temporal(*value) && is_text(*fallback) && constant_of(fallback);
  if (!date_as_text && !common_type(value->type(), fallback->type())) {
    return invalid_data("IFNULL/NVL argument types must match");
  }
  return coalesce(call);
}

Result<NodePtr> if_not_null(Call& call) {
  const Nodes& arguments = call.arguments;
  return choice(call.name,
                {{tested(arguments[0], ColumnPredicate::is_null().negated()), arguments[1]}, {nullptr, arguments[2]}});
}

// NULLIF and DECODE compare integers with integers and text with text, and nothing else.
bool can_be_equal(const Node& a, const Node& b) {
  return a.type_id() == b.type_id() && (a.type_id() == arrow::Type::INT64 || is_text(a));
}

template <class T>
std::optional<T> unless_equal(T value, std::optional<T> other) {
  return value == other ? std::nullopt : std::optional(value);
}

Result<NodePtr> null_if(Call& call) {
  const Node &value = *call.arguments[0], &other = *call.arguments[1];
  if (value.type_id() == arrow::Type::NA || other.type_id() == arrow::Type::NA) return call.arguments[0];
  if (!can_be_equal(value, other)) return invalid_data("NULLIF type mismatch");
  return is_text(value) ? per_row<unless_equal<std::string_view>>(call) : per_row<unless_equal<int64_t>>(call);
}

Result<NodePtr> decode(Call& call) {
  const Nodes& arguments = call.arguments;
  const auto text = [](const NodePtr& result) {
    return is_text(*result) || is_number(*result) ? as_text(result) : null_of(arrow::utf8());
  };
  std::vector<Branch> branches;
  for (size_t search = 1; search + 1 < arguments.size(); search += 2) {
    if (can_be_equal(*arguments[0], *arguments[search]))
      branches.push_back({arguments[search], text(arguments[search + 1])});
  }
  branches.push_back({nullptr, arguments.size() % 2 == 0 ? text(arguments.back()) : null_of(arrow::utf8())});
  return choice(call.name, std::move(branches), arguments[0]);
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

Result<NodePtr> random(Call&) { return std::make_shared<RandomNode>(); }
Result<NodePtr> euler_number(Call&) { return constant(Value::float64(std::numbers::e)); }
Result<NodePtr> pi(Call&) { return constant(Value::float64(std::numbers::pi)); }

Result<NodePtr> get_variable(Call& call) {
  if (!is_text(*call.arguments[0])) return invalid_input("GETVARIABLE argument must be a string");
  const Value* name = constant_of(call.arguments[0]);
  if (!name) return invalid_input("GETVARIABLE argument must be a string that is the same for all rows");
  return name->is_null() ? constant({}) : variable(name->as_bytes(), call.context);
}

// clang-format off
constexpr FunctionEntry kFunctions[] = {
    {"IF", 3, 3, "IF requires 3 arguments", "*", "", if_else},
    {"IFNULL NVL ISNULL", 2, 2, "{} requires exactly 2 arguments", "*", "", if_null},
    {"NVL2", 3, 3, "NVL2 requires 3 arguments", "*", "", if_not_null},
    {"NULLIF", 2, 2, "NULLIF requires 2 arguments", "*", "", null_if},
    {"COALESCE", 1, kMany, "COALESCE requires at least one argument", "*", "", coalesce},
    {"DECODE", 3, kMany, "DECODE requires 3+ arguments", "*", "", decode},
    {"E", 0, kMany, "", "-", "", euler_number},
    {"PI", 0, kMany, "", "-", "", pi},
    {"RAND RANDOM", 0, kMany, "", "-", "", random},
    {"GETVARIABLE", 1, 1, "GETVARIABLE requires exactly one argument", "c", "", get_variable},
};
// clang-format on

}  // namespace

Family conditional_functions() { return kFunctions; }

Result<NodePtr> variable(std::string_view name, const QueryContext& context) {
  if (!context.variables) return constant({});
  const auto found = context.variables->find(unicode_lower(name));
  return found == context.variables->end() ? constant({}) : literal(found->second);
}

}  // namespace corvane
