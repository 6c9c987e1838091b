// CREATE, DROP, ALTER and TRUNCATE.
#include "base/numbers.h"
#include "data/text_value.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

constexpr uint64_t kDefaultFtsCacheSize = 10'000;

bool parse_if_exists(SqlParser& parser) {
  if (!parser.accept(If)) return false;
  parser.expect(Exists);
  return true;
}

bool parse_if_not_exists(SqlParser& parser) {
  if (!parser.accept(If)) return false;
  parser.expect(Not);
  parser.expect(Exists);
  return true;
}

bool accept_temporary(SqlParser& parser) { return parser.accept_word("temporary") || parser.accept_word("temp"); }

// `INDEX ON t`, behind `verb` and FTS.
std::string parse_fts_table(SqlParser& parser, std::string_view verb) {
  if (!parser.accept(Index) && !parser.accept_word("index"))
    parser.fail_got(concat("Expected INDEX after ", verb, " FTS"));
  parser.expect(On);
  return parse_identifier(parser);
}

void parse_create_fts_index(SqlParser& parser, statement::CreateFtsIndex& out) {
  out.table = parse_fts_table(parser, "CREATE");
  if (parser.at(LParen)) out.fields = parse_identifiers_in_parentheses(parser);
  out.cache_size = kDefaultFtsCacheSize;
  if (!parser.accept(With) && !parser.accept_word("with")) return;
  parser.expect(LParen);
  do {
    const std::string key = ascii_lower(parse_identifier(parser));
    parser.expect(Eq);
    const OptionalName value = accept_option_value(parser, {Identifier, IntLit, True, False});
    if (!value) return parser.fail_got("Expected value in WITH options");
    if (key == "cache_size") out.cache_size = parse_unsigned(*value).value_or(kDefaultFtsCacheSize);
    if (key != "lazy_load") continue;
    const std::optional<bool> lazy = parse_boolean(*value);
    if (!lazy) return parser.fail(concat("lazy_load is true or false, and not '", *value, '\''));
    out.lazy_load = *lazy;
  } while (parser.accept(Comma));
  parser.expect(RParen);
}

void parse_create_index(SqlParser& parser, bool unique, statement::CreateIndex& out) {
  out.unique = unique;
  out.if_not_exists = parse_if_not_exists(parser);
  out.name = parse_identifier(parser);
  parser.expect(On);
  out.table = parse_identifier(parser);
  out.columns = parse_identifiers_in_parentheses(parser);
  if (parser.accept(Using)) out.index_type = ascii_upper(parse_identifier(parser));
}

void parse_create_view(SqlParser& parser, statement::CreateView& out) {
  out.name = parse_identifier(parser);
  parser.expect(As);
  if (!parser.at(Select)) return parser.syntax_error("Expected SELECT after AS");
  parse_select(parser, out.stmt, /*with_order_limit=*/true);
}

void parse_create_table(SqlParser& parser, bool temp, SqlStatement& out) {
  temp = temp || accept_temporary(parser);
  const bool if_not_exists = parse_if_not_exists(parser);
  std::string table = parse_table_name(parser);
  if (parser.accept(As)) {
    auto& create =
        out.kind.emplace<statement::CreateTableAs>(std::move(table), Box<SqlStatement>(), if_not_exists, temp);
    return parse_query(parser, *create.query);
  }
  std::vector<ColumnDef> columns;
  if (parser.accept(LParen)) {
    columns = parse_column_defs(parser);
    parser.expect(RParen);
  }
  out.kind.emplace<statement::CreateTable>(std::move(table), std::move(columns), if_not_exists, temp);
}

AlterTableOp parse_alter_table_op(SqlParser& parser) {
  if (!parser.at(Add) && !parser.at(Drop) && !parser.at(Rename)) parser.syntax_error("Expected ADD, DROP, or RENAME");
  const TokenKind verb = parser.advance().kind;
  parser.accept(Column);
  std::string name = parse_identifier(parser);
  if (verb == Drop) return alter::DropColumn{std::move(name)};
  if (verb == Add) {
    alter::AddColumn column{std::move(name)};
    column.data_type = parse_column_type(parser, column.name, column.check);
    return column;
  }
  parser.expect(To);
  return alter::RenameColumn{std::move(name), parse_identifier(parser)};
}

}  // namespace

void parse_create(SqlParser& parser, SqlStatement& out) {
  const bool unique = parser.accept(Unique);
  const bool temp = accept_temporary(parser);
  if (parser.accept(Index)) return parse_create_index(parser, unique, out.become<statement::CreateIndex>());
  if (unique) return parser.syntax_error("Expected INDEX after CREATE UNIQUE");
  if (parser.accept_word("fts")) return parse_create_fts_index(parser, out.become<statement::CreateFtsIndex>());
  if (parser.accept(View)) return parse_create_view(parser, out.become<statement::CreateView>());
  if (parser.accept(Table)) return parse_create_table(parser, temp, out);
  parser.syntax_error("Expected TABLE, VIEW, or INDEX after CREATE");
}

void parse_drop(SqlParser& parser, SqlStatement& out) {
  if (parser.accept(Index)) {
    auto& drop = out.become<statement::DropIndex>();
    drop.if_exists = parse_if_exists(parser);
    drop.name = parse_identifier(parser);
    // PostgreSQL's clients name no table.
    if (parser.is_for_client() && !parser.at(On)) return;
    parser.expect(On);
    drop.table = parse_identifier(parser);
  } else if (parser.accept_word("fts")) {
    out.become<statement::DropFtsIndex>().table = parse_fts_table(parser, "DROP");
  } else if (parser.accept(View)) {
    out.become<statement::DropView>().name = parse_identifier(parser);
  } else if (parser.accept(Table)) {
    auto& drop = out.become<statement::DropTable>();
    drop.if_exists = parse_if_exists(parser);
    drop.table = parse_table_name(parser);
  } else {
    parser.syntax_error("Expected TABLE, VIEW, or INDEX after DROP");
  }
}

void parse_alter(SqlParser& parser, SqlStatement& out) {
  if (!parser.accept_word("fts")) {
    parser.expect(Table);
    auto& change = out.become<statement::AlterTable>();
    change.table = parse_table_name(parser);
    change.operation = parse_alter_table_op(parser);
    return;
  }
  const std::string table = parse_fts_table(parser, "ALTER");
  if (parser.accept_word("disable")) {
    out.become<statement::AlterFtsIndexDisable>().table = table;
  } else if (parser.accept_word("enable")) {
    out.become<statement::AlterFtsIndexEnable>().table = table;
  } else {
    parser.fail_got("Expected ENABLE or DISABLE after ALTER FTS INDEX ON table");
  }
}

void parse_truncate(SqlParser& parser, SqlStatement& out) {
  parser.expect(Table);
  out.become<statement::TruncateTable>().table = parse_table_name(parser);
}

}  // namespace corvane
