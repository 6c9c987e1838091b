#include "query/executor/windows/window_call.h"

#include "data/common_type.h"
#include "data/text_value.h"
#include "query/executor/expressions/comparison.h"

namespace corvane {
namespace {

using enum WindowKind;

constexpr std::string_view kRunningSum = "RUNNING_SUM";

constexpr std::pair<std::string_view, WindowKind> kWindowFunctions[] = {
    {"ROW_NUMBER", RowNumber},
    {"RANK", Rank},
    {"DENSE_RANK", DenseRank},
    {"NTILE", Ntile},
    {"PERCENT_RANK", PercentRank},
    {"CUME_DIST", CumeDist},
    {"LAG", Lag},
    {"LEAD", Lead},
    {"FIRST_VALUE", FirstValue},
    {"LAST_VALUE", LastValue},
    {"NTH_VALUE", NthValue},
    {"SUM", Sum},
    {kRunningSum, Sum},
    {"AVG", Avg},
    {"COUNT", Count},
    {"MIN", Min},
    {"MAX", Max},
};

Result<FrameEnd> frame_end_of(const std::string& name, const std::optional<WindowFrame>& frame, bool ordered) {
  if (!frame) return name == kRunningSum || (name == "SUM" && ordered) ? FrameEnd::Row : FrameEnd::Partition;
  if (frame->start.is<bound::UnboundedPreceding>() && frame->end.is<bound::CurrentRow>()) {
    return frame->rows ? FrameEnd::Row : FrameEnd::LastPeer;
  }
  const std::string gap(30, ' ');
  return invalid_input("Unsupported window frame for ", name, ": only the cumulative", gap,
                       "`ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW` frame is", gap,
                       "implemented; a bounded frame would be silently ignored");
}

// The argument at `index`, which is the same for all rows; `otherwise` when there is none.
Result<int64_t> integer_argument(std::string_view name, std::span<const Expression> arguments, size_t index,
                                 int64_t otherwise) {
  if (index >= arguments.size()) return otherwise;
  const Value* constant = arguments[index].as_constant();
  const Value number = constant ? typed_as(*constant, arrow::Type::INT64) : Value();
  if (number.is_signed() && number.as_int64() >= 0) return number.as_int64();
  return invalid_input(name, " requires a constant integer from 0 on as argument ", index + 1);
}

// A text constant beside dates or timestamps as one of them.
Expression beside(const Expression& given, const arrow::DataType& type) {
  const Value* constant = given.as_constant();
  if (!constant || constant->kind() != ValueKind::String) return given;
  if (constant->is_untyped()) return Expression::constant(typed_as(*constant, type.id()));
  if (!arrow::is_temporal(type.id())) return given;
  Result<Value> moment = coerce_literal(*constant, type, "");
  return moment ? Expression::constant(std::move(*moment)) : given;
}

Status set_fallback(WindowCall& call, const std::string& name, const Expression& given) {
  const Expression fallback = beside(given, *call.type);
  const TypePtr type = common_type(call.type, fallback.type());
  if (!type) {
    return invalid_data(name, " cannot combine ", type_name(*call.type, *fallback.type()), " with a default of ",
                        type_name(*fallback.type(), *call.type));
  }
  call.value = call.value->widened(type);
  call.fallback = fallback.widened(type);
  call.type = type;
  return {};
}

// For the functions that read a column.
Status set_value(WindowCall& call, const std::string& name, std::span<const Expression> arguments) {
  if (arguments.empty()) return invalid_input(name, " requires an argument");
  call.value = arguments[0];
  call.type = call.value->type();
  call.number = TRY(integer_argument(name, arguments, 1, 1));
  if (arguments.size() > 2) TRY(set_fallback(call, name, arguments[2]));
  if (call.type->id() == arrow::Type::NA) {
    call.type = arrow::int64();
    call.value = call.value->widened(call.type);
    if (call.fallback) call.fallback = call.fallback->widened(call.type);
  }
  if ((call.kind == Sum || call.kind == Avg) && !arrow::is_numeric(call.type->id())) {
    return invalid_data(call.kind == Sum ? "SUM" : "AVG", " requires numeric column");
  }
  if (call.kind == Avg) call.type = arrow::float64();
  if (call.kind == Count) call.type = arrow::int64();
  return {};
}

}  // namespace

Result<WindowCall> window_call(std::string_view name, std::vector<Expression> arguments,
                               const std::optional<WindowFrame>& frame, bool ordered) {
  const std::string upper = ascii_upper(name);
  const auto* found = std::ranges::find(kWindowFunctions, upper, [](const auto& entry) { return entry.first; });
  if (found == std::end(kWindowFunctions)) return invalid_input("Unsupported window function: ", name);

  WindowCall call{.kind = found->second};
  call.frame_end = TRY(frame_end_of(upper, frame, ordered));
  call.type = call.kind == PercentRank || call.kind == CumeDist ? arrow::float64() : arrow::int64();
  const size_t most_arguments = call.kind == Lag || call.kind == Lead   ? 3
                                : call.kind == NthValue                 ? 2
                                : call.kind < Lag && call.kind != Ntile ? 0
                                                                        : 1;
  if (arguments.size() > most_arguments) return invalid_input(upper, " takes only ", most_arguments, " argument(s)");
  const size_t number = call.kind == Ntile ? 0 : 1;
  if (call.kind <= NthValue && arguments.size() > number && arguments[number].is_null()) {
    // Which row it reads is NULL, and so is every answer. A NULL with a type may stand for a parameter that has no value
    // yet: the default takes part in the type then, as it will later.
    if (arguments[number].type()->id() == arrow::Type::NA) {
      arguments.erase(arguments.begin() + number, arguments.end());
    } else {
      arguments[number] = Expression::constant(Value::int64(1));
    }
    const TypePtr type = TRY(window_call(name, std::move(arguments), frame, ordered)).type;
    return WindowCall{FirstValue, call.frame_end, Expression::constant(Value()).widened(type), {}, 0, type};
  }
  if (call.kind == Ntile) call.number = TRY(integer_argument(upper, arguments, 0, 4));
  if (call.kind >= Lag && !(call.kind == Count && arguments.empty())) TRY(set_value(call, upper, arguments));
  return call;
}

}  // namespace corvane
