#include "query/executor/functions/registry.h"

#include <unordered_map>

#include "base/calendar.h"
#include "data/common_type.h"
#include "query/ast/tree_calls.h"
#include "query/executor/aggregation/aggregate_call.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/choice.h"
#include "query/executor/expressions/expression.h"
#include "query/executor/functions/functions.h"
#include "query/executor/functions/list.h"

namespace corvane {
namespace {

using Table = std::unordered_map<std::string_view, const FunctionEntry*>;

const Table& table() {
  static const Table by_name = [] {
    Table names;
    for (const Family family : {array_functions(), conditional_functions(), date_functions(), json_functions(),
                                math_functions(), regexp_functions(), string_functions(), vector_functions()}) {
      for (const FunctionEntry& entry : family) {
        for (const std::string_view name : split(entry.names, ' ')) names.emplace(name, &entry);
      }
    }
    return names;
  }();
  return by_name;
}

std::string filled_in(std::string_view message, const expr::Function& call) {
  std::string text(message);
  const size_t open = text.find('{');
  if (open == text.npos) return text;
  const std::string_view mark = message.substr(open, message.find('}') + 1 - open);
  return text.replace(open, mark.size(),
                      mark == "{}"          ? ascii_upper(call.name)
                      : mark == "{written}" ? call.name
                                            : concat(call.args.size()));
}

// A call that needs many rows where the query has computed none, as in WHERE.
Failure missing_aggregate(const expr::Function& call) {
  std::string argument = "*";
  if (!call.args.empty()) {
    if (const auto* column = call.args[0].get_if<expr::Column>()) argument = column->name;
    if (const auto* literal = call.args[0].get_if<expr::Literal>()) argument = render_sql_expr(literal->value);
  }
  return not_found("Aggregate column '", ascii_upper(call.name), '(', argument, ")' not found in result");
}

int32_t day_of_timestamp(int64_t micros) { return day_of(micros); }

NodePtr as_day(NodePtr argument) {
  if (is_text(*argument)) return apply_per_row<parse_leading_date>({std::move(argument)});
  if (argument->type_id() == arrow::Type::TIMESTAMP) return apply_per_row<day_of_timestamp>({std::move(argument)});
  return argument;
}

// `argument` as the letter of a signature wants it.
Result<NodePtr> fitted(NodePtr argument, char letter, const std::string& refusal) {
  NodePtr result;
  switch (letter) {
    case 'T':
    case 'D':
    case 'W':
      if (argument->type_id() == arrow::Type::NA) argument = null_of(arrow::utf8());
      if (!is_text(*argument) && !is_temporal(*argument)) return invalid_data(refusal);
      return letter == 'T' ? as_text(argument) : letter == 'D' ? as_day(argument) : argument;
    case 't':
      result = as_text(argument);
      break;
    case 'I':
    case 'i':
      return as_integer(std::move(argument), refusal);
    case 'N':
    case 'F':
      argument = typed_as(std::move(argument), arrow::Type::DOUBLE);
      if (is_number(*argument)) {
        const bool as_float = letter == 'F' || argument->type_id() == arrow::Type::DOUBLE;
        result = widened(argument, as_float ? arrow::float64() : arrow::int64());
      }
      break;
    case 'V':
      return argument->type_id() == arrow::Type::NA ? null_of(arrow::binary()) : argument;
    default:
      return argument;
  }
  if (!result) return invalid_data(refusal);
  return result;
}

char letter_at(const FunctionEntry& entry, size_t position) {
  return entry.signature[std::min(position, entry.signature.size() - 1)];
}

[[gnu::noinline]] Result<Table::const_iterator> look_up(const expr::Function& call) {
  const auto found = table().find(ascii_upper(call.name));
  if (found == table().end()) {
    if (kind_of_call(call.name) != CallKind::Scalar) return missing_aggregate(call);
    return unsupported("Unsupported function: ", call.name);
  }
  const FunctionEntry& entry = *found->second;
  if (call.args.size() < entry.least_arguments || call.args.size() > entry.most_arguments) {
    if (!entry.count_message.empty()) return invalid_input(filled_in(entry.count_message, call));
    const size_t most = entry.most_arguments;
    return invalid_input(ascii_upper(call.name), most == 0
                                                     ? " takes no arguments"
                                                     : concat(" requires ", most, " argument", most == 1 ? "" : "s"));
  }
  return found;
}

[[gnu::noinline]] Result<NodePtr> build(const FunctionEntry& entry, const expr::Function& written, Call call) {
  Nodes& arguments = call.arguments;
  while (arguments.size() < entry.signature.size() &&
         std::string_view("ti").contains(entry.signature[arguments.size()])) {
    arguments.push_back(constant({}));
  }
  if (entry.signature == "=") type_untyped(arguments);
  for (size_t position = 0; position < arguments.size(); ++position) {
    const std::string refusal = entry.type_message.empty()
                                    ? concat(ascii_upper(written.name), " cannot take a value of type ",
                                             type_name(*arguments[position]->type()))
                                    : filled_in(entry.type_message, written);
    arguments[position] = TRY(fitted(std::move(arguments[position]), letter_at(entry, position), refusal));
  }
  return entry.build(call);
}

}  // namespace

CallKind kind_of_call(std::string_view name) {
  const std::optional<AggregateKind> kind = find_aggregate(name);
  return !kind ? CallKind::Scalar : kind == AggregateKind::GroupConcat ? CallKind::Concatenation : CallKind::Aggregate;
}

bool is_call_without_parentheses(std::string_view name) {
  return equals_ignoring_case(name, "CURRENT_DATE") || equals_ignoring_case(name, "CURRENT_TIMESTAMP");
}

bool has_function(std::string_view name) { return table().contains(ascii_upper(name)); }

bool is_distance(std::string_view name) {
  const auto found = table().find(ascii_upper(name));
  return found != table().end() && found->second->signature == "V" && found->second->least_arguments == 2;
}

Result<NodePtr> bind_call(const expr::Function& call, QueryContext& context,
                          FunctionRef<Result<NodePtr>(const SqlExpr&)> bind_argument) {
  const auto [name, entry] = *TRY(look_up(call));
  Nodes arguments;
  for (size_t position = 0; position < call.args.size(); ++position) {
    const char letter = letter_at(*entry, position);
    const auto* column = letter == 'c' ? call.args[position].get_if<expr::Column>() : nullptr;
    arguments.push_back(column ? constant(Value::string(column->name)) : TRY(bind_argument(call.args[position])));
  }
  return build(*entry, call, {name, std::move(arguments), context});
}

}  // namespace corvane
