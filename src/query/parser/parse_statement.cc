// Statements: which rule a first word leads to, WITH, EXPLAIN, and the statements that change rows.
#include "query/ast/tree_walk.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;
using StatementRule = void (*)(SqlParser&, SqlStatement&);

// This entry of a WITH list and the later ones; `parse_main` reads what follows the list.
void parse_with_entries(SqlParser& parser, bool recursive, StatementRule parse_main, SqlStatement& out) {
  auto& entry = out.become<statement::Cte>();
  entry.recursive = recursive;
  entry.name = parse_identifier(parser);
  if (parser.at(LParen)) entry.column_aliases = parse_identifiers_in_parentheses(parser);
  parser.expect(As);
  parser.expect(LParen);
  parse_query(parser, *entry.body);
  parser.expect(RParen);
  if (!parser.accept(Comma)) return parse_main(parser, *entry.main);
  const SqlParser::Level level(parser);
  parse_with_entries(parser, recursive, parse_main, *entry.main);
}

void parse_with(SqlParser& parser, SqlStatement& out) {
  parse_with_entries(parser, parser.accept(Recursive), parse_statement, out);
}

void parse_explain(SqlParser& parser, SqlStatement& out) {
  auto& explain = out.become<statement::Explain>();
  explain.analyze = parser.accept_word("analyze");
  parse_statement(parser, *explain.stmt);
}

Assignments parse_assignments(SqlParser& parser) {
  parser.expect(Set);
  Assignments assignments;
  parser.keep_digits(true);
  do {
    auto& [column, value] = assignments.emplace_back();
    column = parse_identifier(parser);
    parser.expect(Eq);
    parse_expr(parser, value);
  } while (parser.accept(Comma));
  parser.keep_digits(false);
  return assignments;
}

InsertRows parse_values_rows(SqlParser& parser) {
  InsertRows rows;
  size_t width = 0;
  parser.keep_digits(true);
  do {
    std::vector<InsertValue>& row = rows.emplace_back();
    row.reserve(width);
    parser.expect(LParen);
    do {
      if (parser.accept_word("default")) {
        row.emplace_back(cell::Default{});
      } else {
        row.emplace_back(cell::Value{parse_enclosed(parser, parse_literal_value)});
      }
    } while (parser.accept(Comma));
    parser.expect(RParen);
    width = row.size();
  } while (parser.accept(Comma));
  parser.keep_digits(false);
  return rows;
}

void parse_on_conflict(SqlParser& parser, statement::InsertOnConflict& out) {
  expect_word(parser, "conflict", "Expected CONFLICT after ON");
  out.conflict_columns = parse_identifiers_in_parentheses(parser);
  expect_word(parser, "do", "Expected DO after conflict target");
  if (parser.accept(Update)) {
    out.do_update = parse_assignments(parser);
  } else {
    expect_word(parser, "nothing", "Expected UPDATE or NOTHING after DO");
  }
}

// `TABLE t PARTITION (day = '2024-01-01')`
statement::InsertOverwrite& parse_overwrite_target(SqlParser& parser, SqlStatement& out) {
  auto& insert = out.become<statement::InsertOverwrite>();
  parser.accept(Table);
  insert.table = parse_table_name(parser);
  if (parser.accept(Partition)) {
    parser.expect(LParen);
    do {
      std::string column = parse_identifier(parser);
      parser.expect(Eq);
      insert.partition.emplace_back(std::move(column), parse_literal_value(parser));
    } while (parser.accept(Comma));
    parser.expect(RParen);
  }
  return insert;
}

void parse_inserted_query(SqlParser& parser, SqlStatement& out) {
  parser.keep_digits(true);
  parse_query(parser, out);
  parser.keep_digits(false);
}

void parse_insert(SqlParser& parser, SqlStatement& out) {
  if (parser.accept_word("overwrite")) {
    auto& insert = parse_overwrite_target(parser, out);
    if (!parser.at(Select) && !parser.at(With)) parser.fail("INSERT OVERWRITE requires SELECT or WITH query");
    return parse_inserted_query(parser, *insert.query);
  }
  parser.expect(Into);
  std::string table = parse_table_name(parser);
  std::optional<Names> columns;
  if (parser.at(LParen)) columns = parse_identifiers_in_parentheses(parser);

  if (parser.at(Select) || parser.at(With)) {
    auto& insert = out.kind.emplace<statement::InsertSelect>(std::move(table), std::move(columns));
    return parse_inserted_query(parser, *insert.query);
  }
  if (columns && parser.at_word("default")) parser.syntax_error("INSERT DEFAULT VALUES cannot use a column list");
  const bool all_defaults = parser.accept_word("default");
  parser.expect(Values);
  if (all_defaults) {
    out.kind.emplace<statement::Insert>(std::move(table), Names(), InsertRows(1));
    return;
  }
  InsertRows rows = parse_values_rows(parser);
  if (parser.accept(On)) {
    parse_on_conflict(
        parser, out.kind.emplace<statement::InsertOnConflict>(std::move(table), std::move(columns), std::move(rows)));
  } else {
    out.kind.emplace<statement::Insert>(std::move(table), std::move(columns), std::move(rows));
  }
}

// `FROM t INSERT OVERWRITE a SELECT x INSERT OVERWRITE b SELECT y`
void parse_hive_multi_insert(SqlParser& parser, SqlStatement& out) {
  from::Table table{parse_table_name(parser)};
  if (parser.at(Identifier)) table.alias = parse_identifier(parser);
  const FromItem source = std::move(table);
  if (!parser.at(Insert)) return parser.fail("Expected INSERT after Hive multi-table FROM");

  std::vector<SqlStatement>& inserts = out.become<statement::HiveMultiInsert>().inserts;
  while (parser.accept(Insert) && parser.may_add(measure(&source).nodes)) {
    if (!parser.accept_word("overwrite")) return parser.fail("Hive multi-table INSERT requires OVERWRITE");
    const SqlParser::Level insert_level(parser);
    auto& insert = parse_overwrite_target(parser, inserts.emplace_back());
    if (!parser.at(Select)) return parser.fail("Hive multi-table INSERT requires SELECT");
    const SqlParser::Level query_level(parser);
    SelectStatement& select = insert.query->become<statement::Select>().select;
    parse_select(parser, select, /*with_order_limit=*/false);
    select.from = source;
  }
}

void parse_update(SqlParser& parser, SqlStatement& out) {
  auto& update = out.become<statement::Update>();
  update.table = parse_table_name(parser);
  update.assignments = parse_assignments(parser);
  parse_optional_where(parser, update.where_clause);
}

void parse_delete(SqlParser& parser, SqlStatement& out) {
  auto& removal = out.become<statement::Delete>();
  parser.expect(From);
  removal.table = parse_table_name(parser);
  parse_optional_where(parser, removal.where_clause);
}

constexpr std::pair<TokenKind, StatementRule> kStatementRules[] = {
    {Insert, parse_insert},   {Update, parse_update},          {Delete, parse_delete}, {With, parse_with},
    {Explain, parse_explain}, {From, parse_hive_multi_insert}, {Create, parse_create}, {Drop, parse_drop},
    {Alter, parse_alter},     {Truncate, parse_truncate},
};

}  // namespace

void parse_statement(SqlParser& parser, SqlStatement& out) {
  const SqlParser::Level level(parser);
  if (parser.at(Select)) return parse_select_statement(parser, out);
  for (const auto& [keyword, rule] : kStatementRules) {
    if (parser.accept(keyword)) return rule(parser, out);
  }
  if (!parse_utility_statement(parser, out)) parser.syntax_error_with_suggestion("Expected SQL statement");
}

void parse_query(SqlParser& parser, SqlStatement& out) {
  const SqlParser::Level level(parser);
  if (parser.at(Select)) return parse_select_statement(parser, out);
  if (parser.accept(With)) return parse_with_entries(parser, parser.accept(Recursive), parse_query, out);
  parser.syntax_error("Expected a query");
}

}  // namespace corvane
