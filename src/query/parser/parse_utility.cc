// Statements that neither read nor define data: transactions, variables, COPY, listings and maintenance.
#include "query/parser/file_format.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

SqlStatement parse_begin(SqlParser& parser) {
  parser.accept(Transaction);
  const bool read_only = parser.accept(Read);
  if (read_only) expect_word(parser, "only", "Expected ONLY after READ");
  return statement::BeginTransaction{read_only};
}

SqlStatement parse_commit(SqlParser&) { return statement::Commit{}; }

std::string parse_savepoint_name(SqlParser& parser) {
  parser.accept_word("savepoint");
  return parse_identifier(parser);
}

SqlStatement parse_rollback(SqlParser& parser) {
  if (!parser.accept(To) && !parser.accept_word("to")) return statement::Rollback{};
  return statement::RollbackToSavepoint{parse_savepoint_name(parser)};
}

SqlStatement parse_savepoint(SqlParser& parser) { return statement::Savepoint{parse_identifier(parser)}; }

SqlStatement parse_release(SqlParser& parser) { return statement::ReleaseSavepoint{parse_savepoint_name(parser)}; }

SqlStatement parse_set(SqlParser& parser) {
  expect_word(parser, "variable", "Expected VARIABLE after SET");
  std::string name = parse_identifier(parser);
  parser.expect(Eq);
  return statement::SetVariable{std::move(name), parse_literal_value(parser)};
}

SqlStatement parse_reset(SqlParser& parser) {
  expect_word(parser, "variable", "Expected VARIABLE after RESET");
  return statement::ResetVariable{parse_identifier(parser)};
}

std::string format_of_path(std::string_view path) {
  const FileFormat format = format_of_ending(path).value_or(FileFormat::Parquet);
  return format == FileFormat::Parquet ? "PARQUET" : is_json(format) ? "JSON" : "CSV";
}

// `(FORMAT csv, HEADER, DELIMITER '|')`
OptionList parse_copy_options(SqlParser& parser, std::string& format) {
  OptionList options;
  if (!parser.accept(LParen)) return options;
  do {
    std::string key = ascii_lower(parse_identifier(parser));
    if (key == "format") {
      format = ascii_upper(parse_identifier(parser));
    } else {
      options.emplace_back(std::move(key),
                           accept_option_value(parser, {True, False, Identifier, StringLit, IntLit}).value_or("true"));
    }
  } while (parser.accept(Comma));
  parser.expect(RParen);
  return options;
}

SqlStatement parse_copy(SqlParser& parser) {
  const std::string table = parse_identifier(parser);
  if (!parser.at(From) && !parser.at(To) && !parser.at(Identifier)) parser.fail("Expected TO or FROM after COPY table");
  const std::string direction = ascii_upper(parser.advance().text());
  if (!parser.at(StringLit)) parser.fail("Expected file path string after COPY table TO/FROM");
  const std::string path = parser.advance().unescaped();
  if (direction != "FROM" && direction != "TO") parser.fail("Expected TO or FROM in COPY statement");

  std::string format = format_of_path(path);
  const OptionList options = parse_copy_options(parser, format);
  if (format == "PARQUET" && options.empty()) {
    if (direction == "FROM") return statement::CopyFromParquet{table, path};
    return statement::CopyToParquet{table, path};
  }
  if (direction == "FROM") return statement::CopyImport{table, path, format, options};
  return statement::CopyExport{table, path, format, options};
}

SqlStatement parse_show(SqlParser& parser) {
  if (parser.accept_word("tables")) return statement::ShowTables{};
  if (parser.accept_word("databases")) return statement::ShowDatabases{};
  if (parser.accept(ColumnsKw) || parser.accept_word("columns")) {
    parser.accept(From);
    return statement::ShowColumns{parse_identifier(parser)};
  }
  if (!parser.accept_word("fts")) parser.fail_got("Expected TABLES, DATABASES, COLUMNS, or FTS after SHOW");
  if (parser.at(Index) || parser.at_word("index") || parser.at_word("indexes")) parser.advance();
  return statement::ShowFtsIndexes{};
}

template <class Statement>
SqlStatement parse_table_command(SqlParser& parser) {
  parser.accept(Table);
  return Statement{parse_identifier(parser)};
}

SqlStatement parse_pragma(SqlParser& parser) {
  statement::Pragma pragma{parse_identifier(parser)};
  if (parser.accept(Eq)) {
    pragma.arg = accept_option_value(parser, {Identifier, StringLit, IntLit, FloatLit});
  } else if (parser.accept(LParen)) {
    pragma.arg = parse_identifier(parser);
    parser.expect(RParen);
  }
  return pragma;
}

struct UtilityRule {
  TokenKind kind;
  std::string_view word;  // of an identifier
  SqlStatement (*parse)(SqlParser&);
};

constexpr UtilityRule kUtilityRules[] = {
    {Begin, "", parse_begin},
    {Commit, "", parse_commit},
    {Rollback, "", parse_rollback},
    {Set, "", parse_set},
    {Desc, "", parse_table_command<statement::Describe>},
    {Identifier, "describe", parse_table_command<statement::Describe>},
    {Identifier, "analyze", parse_table_command<statement::AnalyzeTable>},
    {Identifier, "reindex", parse_table_command<statement::Reindex>},
    {Identifier, "savepoint", parse_savepoint},
    {Identifier, "release", parse_release},
    {Identifier, "reset", parse_reset},
    {Identifier, "copy", parse_copy},
    {Identifier, "show", parse_show},
    {Identifier, "pragma", parse_pragma},
};

}  // namespace

bool parse_utility_statement(SqlParser& parser, SqlStatement& out) {
  for (const UtilityRule& rule : kUtilityRules) {
    if (rule.kind == Identifier ? parser.accept_word(rule.word) : parser.accept(rule.kind)) {
      out = rule.parse(parser);
      return true;
    }
  }
  return false;
}

}  // namespace corvane
