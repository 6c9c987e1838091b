#include "query/executor/bind/json_count.h"

#include "data/predicates/mirrored.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/files/file_source.h"

namespace corvane {
namespace {

struct MemberTest {
  std::string member;
  Comparison comparison;
  Value number;
};

// `reference` without a qualifier that is `source`.
std::string member_name(std::string_view reference, std::string_view source) {
  const size_t dot = reference.find('.');
  const bool is_qualified = dot != reference.npos && equals_ignoring_case(reference.substr(0, dot), source);
  return std::string(is_qualified ? reference.substr(dot + 1) : reference);
}

// Of a number, which may have a sign.
std::optional<Value> number_in(const SqlExpr& tree, QueryContext& context) {
  if (!tree.is<expr::Literal>() && !tree.is<expr::UnaryOp>()) return std::nullopt;
  const Result<Expression> bound = bind_expression(tree, Scope(), context);
  const Value* value = bound ? bound->as_constant() : nullptr;
  return value && (value->is_signed() || value->is_float()) ? std::optional(*value) : std::nullopt;
}

// `scope` knows the name of the source, and the columns of outer rows, which are no members.
std::optional<MemberTest> member_test(const SqlExpr& condition, const Scope& scope, QueryContext& context) {
  const auto* comparison = condition.get_if<expr::BinaryOp>();
  if (!comparison || comparison->op > BinaryOperator::Ge) return std::nullopt;
  const bool number_first = comparison->right->is<expr::Column>();
  const auto* column = (number_first ? comparison->right : comparison->left)->get_if<expr::Column>();
  const std::optional<Value> number = number_in(number_first ? *comparison->left : *comparison->right, context);
  if (!column || !number || scope.find_outer(column->name)) return std::nullopt;
  const auto written = static_cast<Comparison>(comparison->op);
  return MemberTest{member_name(column->name, scope.columns()[0].qualifier), number_first ? mirrored(written) : written,
                    *number};
}

}  // namespace

Result<std::optional<BoundFrom>> bind_json_count(const SelectStatement& select, const Binding& binding) {
  const auto* function = select.from ? select.from->get_if<from::TableFunction>() : nullptr;
  if (!function || !equals_ignoring_case(function->func, "read_json") || !select.where_clause) return std::nullopt;
  Scope scope = binding.scope();
  scope.add({.qualifier = function->alias.value_or(function->func)});
  const std::optional<MemberTest> test = member_test(*select.where_clause, scope, binding.context());
  SelectStatement rest = select;
  rest.where_clause.reset();
  if (!test || !counts_rows_alone(rest) || rest != SelectStatement{.columns = select.columns, .from = select.from}) {
    return std::nullopt;
  }
  note_route(binding.context(), "table_function");
  // A member with a dot in its name goes before one of that object.
  const bool may_come_late = test->member.contains('.');
  const FileNeeds needs{.columns = may_come_late ? FileNeeds::Columns::All : FileNeeds::Columns::Named};
  FileSource source = TRY(open_file(TRY(file_of(*function)), binding.execution, needs));
  const SchemaPtr schema = source.file->schema();
  const std::string member(unqualified(test->member));
  int column = schema->GetFieldIndex(test->member);
  if (column < 0) column = schema->GetFieldIndex(member);
  if (column < 0 && schema->num_fields() > 0) return not_found("Column '", member, "' not found");
  if (column >= 0 && schema->field(column)->type()->id() != arrow::Type::BOOL) {
    const TypePtr text = arrow::utf8();
    source.file = source.file->read_as({&text, 1});
    column = *source.file->column_as(column, text);
  }
  if (column >= 0) source.filter = TRY(spelled_numbers(column, test->comparison, test->number));
  RelationPtr rows =
      scanned(arrow::schema({}), [source](ScanRequest request) { return source.scan(std::move(request)); });
  if (column < 0) rows = filtered(std::move(rows), {Expression::constant(Value::boolean(false))});
  return BoundFrom{std::move(rows), binding.scope()};
}

}  // namespace corvane
