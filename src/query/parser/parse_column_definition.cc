// The definition of a column: its type and its constraints.
#include "query/parser/check_text.h"
#include "query/parser/default_value.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

// The words for types. CAST knows all of them, and the definition of a column most.
struct TypeWords {
  std::array<std::string_view, 4> words;
  std::optional<DataType> in_column;
  std::optional<DataType> in_cast = in_column;
};

constexpr TypeWords kTypeWords[] = {
    {{"BOOL", "BOOLEAN"}, DataType::Bool},
    {{"TINYINT", "INT1"}, DataType::Int8},
    {{"SMALLINT", "INT2"}, DataType::Int16},
    {{"INT", "INTEGER", "INT4"}, DataType::Int32},
    {{"BIGINT", "INT64"}, DataType::Int64},
    {{"UTINYINT"}, DataType::UInt8},
    {{"USMALLINT"}, DataType::UInt16},
    {{"UINTEGER"}, DataType::UInt32},
    {{"UBIGINT"}, DataType::UInt64},
    {{"FLOAT", "FLOAT32"}, DataType::Float32},
    {{"DOUBLE", "FLOAT64"}, DataType::Float64},
    {{"STRING", "TEXT", "VARCHAR"}, DataType::String},
    {{"BINARY", "VARBINARY", "BYTES", "BYTEA"}, DataType::Binary},
    {{"JSON"}, DataType::Json},
    {{"TIMESTAMP", "DATETIME"}, DataType::Timestamp},
    {{"DATE"}, DataType::Date},
    {{"BLOB", "LONGBLOB", "LARGEBINARY", "LARGE_BINARY"}, DataType::Blob},
    {{"F16_VECTOR", "FLOAT16VECTOR", "FLOAT16_VECTOR"}, DataType::Float16Vector},
    {{"F32_VECTOR", "FLOAT32_VECTOR"}, DataType::Float32Vector},
    {{"BF16_VECTOR", "BFLOAT16_VECTOR"}, DataType::BFloat16Vector},
    {{"I8_VECTOR", "INT8_VECTOR"}, DataType::Int8Vector},
    {{"U8_VECTOR", "UINT8_VECTOR"}, DataType::UInt8Vector},
    {{"BIT1_VECTOR", "BINARY1_VECTOR"}, DataType::Bit1Vector},
    {{"TQ2_VECTOR", "TURBOQUANT2_VECTOR"}, DataType::TurboQuant2Vector},
    {{"TQ3_VECTOR", "TURBOQUANT3_VECTOR"}, DataType::TurboQuant3Vector},
    {{"TQ4_VECTOR", "TURBOQUANT4_VECTOR"}, DataType::TurboQuant4Vector},
    {{"VECTOR", "FLOATVECTOR", "FLOAT_VECTOR"}, DataType::Binary},
    {{"ARRAY"}, DataType::Array},
    // From here on the two differ.
    {{"REAL"}, DataType::Float64, DataType::Float32},
    {{"DECIMAL", "NUMERIC"}, DataType::String, DataType::Decimal},
    {{"CHAR"}, std::nullopt, DataType::String},
    {{"INT8", "LONG"}, std::nullopt, DataType::Int64},
    {{"FLOAT4"}, std::nullopt, DataType::Float32},
    {{"FLOAT8"}, std::nullopt, DataType::Float64},
};

const TypeWords& find_type(std::string_view word) {
  static constexpr TypeWords kUnknown;
  for (const TypeWords& type : kTypeWords) {
    for (const std::string_view known : type.words) {
      if (!known.empty() && equals_ignoring_case(word, known)) return type;
    }
  }
  return kUnknown;
}

std::optional<DefaultFunctionKind> default_function_kind(std::string_view word) {
  const auto is = [&](std::string_view name) { return equals_ignoring_case(word, name); };
  if (is("now") || is("current_timestamp")) return DefaultFunctionKind::CurrentTimestamp;
  if (is("current_date")) return DefaultFunctionKind::CurrentDate;
  if (is("unix_timestamp")) return DefaultFunctionKind::UnixTimestamp;
  return {};
}

// `now`, `now()` and the same in parentheses.
std::optional<DefaultFunctionKind> default_function_of(const SqlExpr& expression) {
  if (const auto* paren = expression.get_if<expr::Paren>()) return default_function_of(*paren->inner);
  if (const auto* column = expression.get_if<expr::Column>()) return default_function_kind(column->name);
  const auto* call = expression.get_if<expr::Function>();
  return call && call->args.empty() ? default_function_kind(call->name) : std::nullopt;
}

ColumnConstraintKind parse_default(SqlParser& parser) {
  SqlExpr expression;
  parse_expr(parser, expression, ExpressionPlace::Default);
  if (const auto kind = default_function_of(expression)) return constraint::DefaultFunction{*kind};
  Result<Value> value = fold_default_expr(expression);
  if (!value) parser.fail(value.error().message);
  return constraint::Default{std::move(value).value_or(Value())};
}

// The condition is kept as it is written, and parsed when rows are checked.
constraint::Check parse_check(SqlParser& parser) {
  if (!parser.at(LParen)) parser.syntax_error("Expected '(' after CHECK");
  const Token* closing = parser.closing_parenthesis();
  if (!closing) {
    parser.syntax_error("Unclosed CHECK expression");
    return {};
  }
  const size_t start = parser.peek(1).start;
  while (&parser.advance() != closing) continue;
  return {std::string(trim(parser.sql().substr(start, closing->start - start)))};
}

constraint::ForeignKey parse_references(SqlParser& parser) {
  constraint::ForeignKey key{parse_identifier(parser)};
  if (!parser.accept(LParen)) parser.syntax_error("Expected '(' after REFERENCES table");
  key.ref_column = parse_identifier(parser);
  if (!parser.accept(RParen)) parser.syntax_error("Expected ')' after REFERENCES column");
  return key;
}

void parse_constraints(SqlParser& parser, std::vector<ColumnConstraintKind>& constraints) {
  bool has_not_null = false;
  while (true) {
    if (parser.accept(Not)) {
      if (!parser.accept(Null)) parser.syntax_error("Expected NULL after NOT");
      constraints.push_back(constraint::NotNull{});
      has_not_null = true;
    } else if (parser.accept_word("primary")) {
      if (!parser.accept_word("key")) parser.syntax_error("Expected KEY after PRIMARY");
      constraints.push_back(constraint::PrimaryKey{});
      if (!std::exchange(has_not_null, true)) constraints.push_back(constraint::NotNull{});
    } else if (parser.accept(Unique)) {
      constraints.push_back(constraint::Unique{});
    } else if (parser.accept_word("check")) {
      constraints.push_back(parse_check(parser));
    } else if (parser.accept_word("references")) {
      constraints.push_back(parse_references(parser));
    } else if (parser.accept_word("default")) {
      constraints.push_back(parse_default(parser));
    } else if (parser.accept_word("autoincrement") || parser.accept_word("auto_increment")) {
      constraints.push_back(constraint::Autoincrement{});
    } else if (!parser.is_for_client() || !parser.accept(Null)) {
      return;
    }
  }
}

// `SERIAL`, as PostgreSQL's clients write it.
bool accept_serial(SqlParser& parser) {
  return parser.is_for_client() &&
         (parser.accept_word("serial") || parser.accept_word("bigserial") || parser.accept_word("smallserial"));
}

// `[CONSTRAINT name] PRIMARY KEY (a)` behind the columns, as PostgreSQL's clients write it. It means the same as behind
// its column. False, and nothing is read, when a column is defined here.
bool parse_table_constraint(SqlParser& parser, std::vector<ColumnDef>& columns) {
  const ptrdiff_t name = parser.at_word("constraint") ? 2 : 0;
  const Token& word = parser.peek(name);
  const Token& next = parser.peek(name + 1);
  const bool is_check = word.is_word("check") && next.kind == LParen, is_unique = word.kind == Unique;
  const bool is_foreign = word.is_word("foreign") && next.is_word("key");
  const bool is_primary = word.is_word("primary") && next.is_word("key");
  if (columns.empty() || !(is_check || is_unique || is_foreign || is_primary)) return false;
  while (&parser.advance() != &word) continue;
  if (is_check) return columns.back().constraints.push_back(parse_check(parser)), true;
  if (!is_unique) parser.advance();  // KEY
  const Names names = parse_identifiers_in_parentheses(parser);
  const auto column = std::ranges::find(columns, names.empty() ? "" : names[0], &ColumnDef::name);
  if (names.size() > 1) {
    parser.syntax_error("A constraint belongs to one column. CREATE UNIQUE INDEX makes a key of several");
  } else if (column == columns.end()) {
    parser.syntax_error("The constraint names no column of the table");
  } else if (is_foreign) {
    expect_word(parser, "references", "Expected REFERENCES");
    column->constraints.push_back(parse_references(parser));
  } else if (is_primary) {
    column->constraints.push_back(constraint::PrimaryKey{});
    column->constraints.push_back(constraint::NotNull{});
  } else {
    column->constraints.push_back(constraint::Unique{});
  }
  return true;
}

// `varchar(20)` cuts a longer text. The cursor is at the length.
void cut_to_length(SqlParser& parser, SqlExpr& text) {
  parser.push_down(1);
  expr::Function call{"LEFT"};
  call.args.push_back(std::move(text));
  call.args.push_back(expr::Literal{Value::int64(parser.at(IntLit) ? parser.current().integer : 0)});
  text = std::move(call);
  parser.expect(IntLit);
  parser.expect(RParen);
}

}  // namespace

void parse_cast_type(SqlParser& parser, SqlExpr& out) {
  const std::string_view word = parser.advance().text();
  const TypeWords& type = find_type(word);
  std::optional<DataType> known = type.in_cast || !parser.is_for_client() ? type.in_cast : type.in_column;
  if (!known && !parser.is_for_client()) return parser.fail(concat("Unknown data type: ", word));
  if (parser.is_for_client() && equals_ignoring_case(word, "float")) known = DataType::Float64;  // as PostgreSQL's is
  Box<SqlExpr> operand(std::move(out));
  if (known == DataType::Float64 && parser.is_for_client()) parser.accept_word("precision");
  if (known) {
    out.kind.emplace<expr::Cast>(std::move(operand), *known);
    if (known == DataType::String && parser.is_for_client() && parser.accept(LParen)) cut_to_length(parser, out);
    return;
  }
  auto& call = out.become<expr::Function>();
  call.name = concat("CAST AS ", word);
  call.args.push_back(std::move(*operand));
}

DataType parse_data_type(SqlParser& parser) {
  if (!parser.at(Identifier)) parser.syntax_error("Expected data type");
  const std::string_view word = parser.advance().text();
  TypeWords type = find_type(word);
  if (!type.in_column && parser.is_for_client()) type.in_column = type.in_cast;
  if (!type.in_column) parser.syntax_error(concat("Unknown data type: ", word));
  if (type.in_cast == DataType::Decimal && parser.accept(LParen)) {  // kept as text, so precision and scale say nothing
    parser.accept(IntLit);
    if (parser.accept(Comma)) parser.accept(IntLit);
    parser.expect(RParen);
  }
  if (type.in_column == DataType::Float32 && parser.accept(LParen)) {  // `FLOAT(53)`, by its binary digits
    constexpr int64_t kDigitsOfFloat32 = 24;
    const bool is_wide = parser.at(IntLit) && parser.current().integer > kDigitsOfFloat32;
    parser.expect(IntLit);
    parser.expect(RParen);
    return is_wide ? DataType::Float64 : DataType::Float32;
  }
  if (type.in_column == DataType::Timestamp && parser.accept_word("without")) {  // as all are
    if (!parser.accept_word("time") || !parser.accept_word("zone")) parser.syntax_error("Expected TIME ZONE");
  }
  return type.in_column.value_or(DataType::Null);
}

DataType parse_column_type(SqlParser& parser, std::string_view column, OptionalName& check) {
  if (!parser.is_for_client()) return parse_data_type(parser);
  const bool is_text = parser.accept_word("varchar") || parser.accept_word("char") || parser.accept_word("character");
  if (!is_text) {
    const DataType type = parse_data_type(parser);
    if (type == DataType::Float64) parser.accept_word("precision");
    return type;
  }
  parser.accept_word("varying");
  if (parser.accept(LParen)) {
    const int64_t length = parser.at(IntLit) ? parser.current().integer : 0;
    parser.expect(IntLit);
    parser.expect(RParen);
    const char quote = column.contains('"') ? '`' : '"';
    check = concat("LENGTH(", quote, column, quote, ") <= ", length);
  }
  return DataType::String;
}

std::vector<ColumnDef> parse_column_defs(SqlParser& parser) {
  std::vector<ColumnDef> columns;
  Names decimals;
  do {
    if (parser.is_for_client() && parse_table_constraint(parser, columns)) continue;
    std::string name = parse_identifier(parser);
    const bool is_decimal = parser.at(Identifier) && find_type(parser.current().text()).in_cast == DataType::Decimal;
    if (is_decimal) decimals.push_back(name);
    ColumnDef& column = columns.emplace_back(std::move(name));
    if (accept_serial(parser)) {
      column.data_type = DataType::Int64;
      column.constraints.push_back(constraint::Autoincrement{});
    } else {
      OptionalName check;
      column.data_type = parse_column_type(parser, column.name, check);
      if (check) column.constraints.push_back(constraint::Check{*std::move(check)});
    }
    parser.keep_digits(column.data_type == DataType::String);
    parse_constraints(parser, column.constraints);
    parser.keep_digits(false);
  } while (parser.accept(Comma));
  for (ColumnDef& column : columns) {
    for (ColumnConstraintKind& kind : column.constraints) {
      auto* const check = decimals.size() > 1 ? kind.get_if<constraint::Check>() : nullptr;
      if (check) check->condition = with_decimals_compared(check->condition, decimals);
    }
  }
  return columns;
}

}  // namespace corvane
