#include "server/catalog_query.h"

#include "base/numbers.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/cte.h"
#include "query/executor/bind/query.h"
#include "query/executor/context/table_names.h"
#include "query/executor/context/views.h"
#include "query/executor/expressions/expression.h"
#include "query/executor/functions/functions.h"
#include "query/parser/classify.h"
#include "query/parser/parser.h"
#include "server/catalog_tables.h"
#include "storage/engine/database.h"

namespace corvane {
namespace {

// What functions answer of the server.
constexpr std::pair<std::string_view, std::string_view> kServerFacts[] = {
    {"version", "PostgreSQL 15.0 (Corvane)"},
    {"current_database", "corvane"},
    {"current_schema", "public"},
    {"current_schemas", "{public}"},
    {"current_catalog", "corvane"},
    {"current_user", "corv"},
    {"session_user", "corv"},
    {"pg_get_userbyid", "corv"},
    {"pg_advisory_unlock_all", ""},  // there are none
    {"current_setting", ""},         // unless it is known
    {"to_regclass", ""},             // unless its table is looked for
};

// Null for any other function.
const std::string_view* server_fact(std::string_view name) {
  const auto* const known =
      std::ranges::find_if(kServerFacts, [&](const auto& fact) { return equals_ignoring_case(fact.first, name); });
  return known == std::end(kServerFacts) ? nullptr : &known->second;
}

// Also without parentheses, though not beside tables, which may have columns of these names.
constexpr std::string_view kBareFacts[] = {"current_schema", "current_catalog", "current_user", "session_user"};

bool begins_with(std::string_view name, std::string_view beginning) {
  return equals_ignoring_case(name.substr(0, beginning.size()), beginning);
}

bool is_catalog(const std::string& name, const SessionState& state) {
  return names_catalog(name) && !resolve_table(name, state) && !find_view(state.directory, name).value_or(nullptr);
}

// The tables that a statement reads.
struct TablesRead {
  std::set<std::string> catalogs;  // in lower case
  bool has_others = false;         // or a file, which has columns of the client's own too
};

bool reads_file(const auto& node) {
  bool found = false;
  if constexpr (std::same_as<decltype(node), const FromItem&>) {
    found = node.template is<from::DirectFile, from::TableFunction>();
  }
  for_each_child(node, [&](const auto& child) { found = found || reads_file(child); });
  return found;
}

Result<TablesRead> tables_in(SqlStatement& statement, const SessionState& state) {
  TablesRead read;
  TRY(rewrite_table_sources(statement, [&](const std::string& name) -> Result<std::optional<TableReplacement>> {
    if (is_catalog(name, state)) {
      read.catalogs.insert(ascii_lower(name));
    } else {
      read.has_others = true;
    }
    return std::nullopt;
  }));
  if (read.catalogs.empty() && !read.has_others) read.has_others = reads_file(statement);
  return read;
}

// Whether a catalog may be read, or a fact about the server.
bool may_ask_for_server(const Tokens& tokens) {
  return std::ranges::any_of(tokens, [](const Token& token) {
    return token.kind == TokenKind::Identifier &&
           (begins_with(token.text(), "pg_") || token.is_word("information_schema") || server_fact(token.text()));
  });
}

SqlExpr literal_of(Value value) { return expr::Literal{std::move(value)}; }

SqlExpr equality(SqlExpr left, Value right) {
  return expr::BinaryOp{Box<SqlExpr>(std::move(left)), BinaryOperator::Eq, Box<SqlExpr>(literal_of(std::move(right)))};
}

// The SQL name of the type whose number is `oid`.
SqlExpr type_name_by_oid(SqlExpr oid) {
  expr::Function choice{"DECODE"};
  choice.args.push_back(std::move(oid));
  for (const CatalogType& type : catalog_types()) {
    choice.args.push_back(literal_of(Value::int64(type.oid)));
    choice.args.push_back(literal_of(Value::string(std::string(type.sql_name))));
  }
  return choice;
}

// The number or the name of a table that a client calls `name`, with its schema or in quotes.
SqlExpr table_search(std::string column, const Value& name) {
  const std::string table(unquoted(unqualified(render_sql_expr(name))));
  SelectStatement search{.columns = {item::Column{std::move(column)}}, .from = from::Table{"pg_class"}};
  search.where_clause = equality(expr::Column{"relname"}, Value::string(table));
  return expr::ScalarSubquery{Box<SelectStatement>(std::move(search))};
}

// The answer of `current_schemas`. All that is listed there is one schema.
bool lists_schemas(const SqlExpr& node) {
  const auto* list = without_parentheses(node).get_if<expr::Literal>();
  return list && list->value == Value::string(std::string(*server_fact("current_schemas")));
}

// Whether `node` is a function in `pg_type`, where it is a name. Clients compare it with numbers.
bool is_function_name(const SqlExpr& node) {
  const auto* column = node.get_if<expr::Column>();
  const std::string_view name = column ? unqualified(column->name) : "";
  return name == "typreceive" || name == "typsend";
}

// Replaces what the engine doesn't know: facts about the server, and in a query that reads catalogs also other
// functions.
class TreeRewriter {
 public:
  TreeRewriter(bool reads_catalogs, bool reads_tables, const SessionModes& modes)
      : reads_catalogs_(reads_catalogs), reads_tables_(reads_tables), modes_(modes) {}

  bool has_changed() const { return has_changed_; }

  void rewrite(auto& node) {
    if constexpr (std::same_as<std::remove_cvref_t<decltype(node)>, SelectStatement>) name_calls(node);
    for_each_child(node, [&](auto& child) { rewrite(child); });
    adapt(node);
  }

 private:
  // A call that is replaced still names its column.
  void name_calls(SelectStatement& select) {
    for (SelectColumn& item : select.columns) {
      if (const auto* column = item.get_if<item::Column>(); column && replacement(expr::Column{column->name})) {
        const std::string name = column->name;
        item = item::Expression{expr::Column{name}, name};
      }
      if (const auto* named = item.get_if<item::ColumnAlias>(); named && replacement(expr::Column{named->column})) {
        const item::ColumnAlias written = *named;
        item = item::Expression{expr::Column{written.column}, written.alias};
      }
      auto* expression = item.get_if<item::Expression>();
      const auto* call = expression && !expression->alias ? expression->expr.get_if<expr::Function>() : nullptr;
      if (call && replacement(*call)) expression->alias = ascii_lower(call->name);
    }
  }

  std::optional<SqlExpr> replacement(const expr::Column& column) const {
    const auto is_it = [&](std::string_view fact) { return equals_ignoring_case(column.name, fact); };
    if (reads_tables_ || std::ranges::none_of(kBareFacts, is_it)) return std::nullopt;
    return literal_of(Value::string(std::string(*server_fact(column.name))));
  }

  std::optional<SqlExpr> replacement(const expr::Function& call) const {
    const auto* setting = call.args.empty() ? nullptr : call.args[0].get_if<expr::Literal>();
    if (setting && equals_ignoring_case(call.name, "current_setting")) {
      const std::string_view value = find_setting(render_sql_expr(setting->value), modes_).value;
      if (value.empty() && !reads_catalogs_) return std::nullopt;
      return literal_of(Value::string(std::string(value)));
    }
    const std::string_view* const fact = server_fact(call.name);
    if (fact && !equals_ignoring_case(call.name, "to_regclass")) return literal_of(Value::string(std::string(*fact)));
    const std::string name = ascii_lower(call.name);
    if (name == "pg_is_in_recovery") return literal_of(Value::boolean(false));
    if (name == "unnest" && setting && lists_schemas(call.args[0])) return literal_of(Value::string("public"));
    if (setting && !setting->value.is_null()) {
      const bool is_number = parse_integer(render_sql_expr(setting->value)).has_value();
      if (name == "cast as regclass" && !is_number) return table_search("oid", setting->value);
      if (name == "to_regclass") return table_search("relname", setting->value);
    }
    if (!reads_catalogs_ || call.args.empty()) return std::nullopt;
    // Other casts choose among types that are one here.
    if (name.starts_with("cast as ") || name == "quote_ident") return call.args[0];
    if (name == "||") return expr::Function{"CONCAT", call.args};
    if (name == "format_type") return type_name_by_oid(call.args[0]);
    const bool is_granted = (name.starts_with("pg_") && name.ends_with("_is_visible")) ||
                            (name.starts_with("has_") && name.ends_with("_privilege"));
    if (is_granted) return literal_of(Value::boolean(true));
    // The engine's functions of arrays are others. These list options and rights, of which there are none.
    const bool is_listing = name == "array_to_string" || name == "array_length" || name.ends_with(" order by");
    if (is_listing) return literal_of(Value());
    if (kind_of_call(call.name) != CallKind::Scalar || has_function(call.name) || name.ends_with("(select)"))
      return std::nullopt;
    return literal_of(Value());
  }

  void adapt(SqlExpr& node) {
    const auto replace = [&](const auto& written) {
      std::optional<SqlExpr> other = replacement(written);
      if (!other) return;
      node = std::move(*other);
      has_changed_ = true;
    };
    if (const auto* call = node.get_if<expr::Function>()) {
      replace(*call);
    } else if (const auto* column = node.get_if<expr::Column>()) {
      replace(*column);
    } else if (auto* binary = node.get_if<expr::BinaryOp>()) {
      if (reads_catalogs_ && is_function_name(*binary->left)) {
        *binary->right = expr::Cast{Box<SqlExpr>(std::move(*binary->right)), DataType::String};
      } else if (reads_catalogs_ && is_function_name(*binary->right)) {
        *binary->left = expr::Cast{Box<SqlExpr>(std::move(*binary->left)), DataType::String};
      }
    } else if (auto* element = node.get_if<expr::ArrayIndex>()) {
      if (lists_schemas(*element->array)) node = literal_of(Value::string("public"));
    }
  }
  void adapt(auto&) {}

  const bool reads_catalogs_;
  const bool reads_tables_;
  const SessionModes& modes_;
  bool has_changed_ = false;
};

// The names in a query that may be columns, and its texts in single quotes.
std::set<std::string> names_in(const Tokens& tokens, const std::set<std::string>& catalogs) {
  using enum TokenKind;
  std::set<std::string> names, qualified, others;  // those of tables, and aliases
  for (const std::string& catalog : catalogs) others.emplace(unqualified(catalog));
  for (size_t i = 0; i < tokens.size(); ++i) {
    const std::string name(tokens[i].kind == Identifier || tokens[i].kind == StringLit ? tokens[i].text() : "");
    const TokenKind before = i == 0 ? Eof : tokens[i - 1].kind;
    if (tokens[i].kind == StringLit) names.insert(concat('\'', name, '\''));
    if (tokens[i].kind != Identifier) continue;
    if (before == Identifier || before == As) {
      if (!tokens[i - 2 + (before == Identifier)].is_word(name)) others.insert(name);  // as in `relname AS relname`
    } else if (before == Dot || (tokens[i + 1].kind != Dot && tokens[i + 1].kind != LParen)) {
      (before == Dot ? qualified : names).insert({name, ascii_lower(name)});
    }
  }
  for (const std::string& other : others) names.erase(other);
  names.merge(qualified);
  return names;
}

// Takes those out of `names` that a query gives to what it computes.
void remove_given_names(const auto& node, std::set<std::string>& names) {
  using Node = std::remove_cvref_t<decltype(node)>;
  if constexpr (std::same_as<Node, SelectStatement>) {
    for (const SelectColumn& item : node.columns) {
      item.visit([&](const auto& computed) {
        if constexpr (requires { computed.alias.value(); }) names.erase(computed.alias.value_or(""));
      });
    }
  } else if constexpr (!std::same_as<Node, SqlExpr>) {  // a WITH entry or a lateral view may name columns
    node.visit([&](const auto& source) {
      if constexpr (requires { source.column_alias; }) names.erase(source.column_alias);
      if constexpr (requires { source.column_aliases; }) {
        for (const std::string& column : source.column_aliases) names.erase(column);
      }
    });
  }
  for_each_child(node, [&](const auto& child) { remove_given_names(child, names); });
}

// The column behind an item of the select list.
std::string_view source_name(const SelectColumn& item, std::string_view output_name) {
  if (const auto* renamed = item.get_if<item::ColumnAlias>()) return unqualified(renamed->column);
  return item.is<item::Column>() ? output_name : "";
}

// What `parsed` answers; nothing when it is no query of catalogs alone.
ScanOutcome<CatalogAnswer> answer(Result<SqlStatement> parsed, const Tokens& tokens, ClientSession& session) {
  SqlStatement query = TRY(std::move(parsed));
  const std::optional<std::set<std::string>> read = TRY(put_server_facts(query, tokens, session));
  if (!read) return std::nullopt;
  const std::set<std::string> names = names_in(tokens, *read);
  std::set<std::string> others = names;
  remove_given_names(query, others);
  const auto run_beside_catalogs = [&](Execution& execution) -> Result<QueryOutput> {
    const auto tables = std::make_shared<const Names>(TRY(list_tables(execution.state->directory)));
    const auto bind = [&](const std::set<std::string>& unknown) -> Result<BoundQuery> {
      Execution inside = execution;
      for (const std::string& name : *read) {
        add_common_table(name, TRY(bind_catalog(name, tables, names, unknown, execution)), inside);
      }
      return bind_query(query, {inside});
    };
    // A name that no catalog has may be one that the query gives itself, or no column at all. So a column is made up for
    // it only where the query can't be bound without, and for a name that the query gives only where that isn't enough.
    Result<BoundQuery> bound = bind({});
    if (!bound) bound = bind(others);
    if (!bound) {
      std::set<std::string> unknown = names;
      bound = bind(unknown);
      for (const std::string& name : names) {
        if (!bound || others.contains(name)) continue;
        unknown.erase(name);
        if (Result<BoundQuery> without = bind(unknown)) {
          bound = std::move(without);
        } else {
          unknown.insert(name);
        }
      }
    }
    return run_query(TRY(std::move(bound)), execution);
  };
  QueryOutput rows = TRY(session.read([&] { return session.engine().run(query, run_beside_catalogs); }));
  WireColumns columns = TRY(wire_columns(*rows.schema()));
  const auto* select = behind_with(query).get_if<statement::Select>();
  const bool is_listed = select && std::ranges::none_of(select->select.columns, is_star);
  for (size_t i = 0; i < columns.size(); ++i) {
    const std::string_view output_name = columns[i].name;
    const std::string_view name = is_listed ? source_name(select->select.columns[i], output_name) : output_name;
    if (columns[i].type == WireType::Int8 && type_in_catalogs(name) == "int4") columns[i].type = WireType::Int4;
  }
  return CatalogAnswer{std::move(rows), std::move(columns)};
}

bool begins_clause(const Token& token) {
  using enum TokenKind;
  constexpr TokenKind kWords[] = {From,  Join,  Inner,  Cross, On,        Using,  Where,  Group, Having,
                                  Order, Limit, Offset, Union, Intersect, Except, RParen, Eof};
  const bool is_join = token.kind == Left || token.kind == Right || token.kind == Full;
  return is_join ? (&token)[1].kind != LParen : std::ranges::count(kWords, token.kind) > 0;
}

bool is_aggregate(const Token& token) {
  if (token.kind == TokenKind::Eof || (&token)[1].kind != TokenKind::LParen) return false;
  if (token.kind != TokenKind::Identifier) return token.kind >= TokenKind::Count && token.kind <= TokenKind::Max;
  return kind_of_call(token.text()) != CallKind::Scalar || token.text().ends_with("_agg");
}

// What is left of a query when only its sources count: `SELECT NULL FROM a LEFT JOIN b ON TRUE`. It has a row wherever
// the query may have one. Nothing where that can't be said.
Tokens sources_in(const Tokens& tokens) {
  using enum TokenKind;
  Tokens kept;
  TokenKind skipped = Eof;        // the clause that is passed over; `Eof` for none
  size_t open = 0, subquery = 0;  // parentheses in it, and the first of them that holds a query
  for (size_t i = 0; i < tokens.size(); ++i) {
    const TokenKind kind = tokens[i].kind;
    const auto put = [&](auto... kinds) { ((kept.emplace_back(tokens[i]).kind = kinds), ...); };
    // DISTINCT stands before ON and FROM that begin no clause, and a comma behind a condition before the next source.
    const bool ends = (begins_clause(tokens[i]) && tokens[i - 1].kind != Distinct) || (kind == Comma && skipped == On);
    if (ends && open == 0) skipped = Eof;
    if (skipped != Eof) {
      open += kind == LParen;
      if (kind == Select && subquery == 0) subquery = open;
      // It makes a row of none.
      if (skipped == Select && subquery == 0 && is_aggregate(tokens[i])) put(Union, Select, Null);
      if (kind == RParen && open-- == subquery) subquery = 0;
    } else if (kind == Select) {
      put(Select, Null), skipped = Select;
    } else if (kind == On || kind == Using) {
      put(On, True), skipped = On;
    } else if (kind == Having || kind == Recursive) {
      return {};  // the one may make a row of none, the other has no end without its condition
    } else if (kind == Identifier && (tokens[i + 1].kind == LParen || tokens[i].is_word("lateral"))) {
      // An alias with names for its columns, or a function.
      const TokenKind before = tokens[i - 1].kind;
      if (before != As && before != RParen && before != Identifier) put(LParen, Select, Null, RParen);
      put(Identifier), skipped = On;
    } else if (kind == Where || kind == Group || kind == Order || kind == Limit || kind == Offset) {
      skipped = Where;
    } else {
      put(kind == Except ? Union : kind);
    }
  }
  return open == 0 ? kept : Tokens();
}

// Who only asks whether there are rows needs one of each query, however many pairs its sources make.
void keep_one_row(auto& node) {
  if constexpr (requires { node.limit; }) node.limit = 1;
  for_each_child(node, [](auto& child) { keep_one_row(child); });
}

}  // namespace

ScanOutcome<CatalogAnswer> answer_from_catalogs(const ClientStatement& statement, std::span<const Value> parameters,
                                                ClientSession& session) {
  const TokenKind first = statement.tokens[0].kind;
  if (first != TokenKind::Select && first != TokenKind::With) return std::nullopt;
  if (!may_ask_for_server(statement.tokens)) return std::nullopt;
  TRY(session.check_open());
  ScanOutcome<CatalogAnswer> found = answer(parse_sql(statement, parameters), statement.tokens, session);
  if (found) return found;
  // Clients look in catalogs without rows for what no table of the engine can have, in ways that it can't read or compute.
  const Tokens sources = sources_in(statement.tokens);
  if (sources.empty()) return found;
  Result<SqlStatement> reduced = parse_client_statement(statement.text, sources, {});
  if (reduced) keep_one_row(*reduced);
  ScanOutcome<CatalogAnswer> rows = answer(std::move(reduced), sources, session);
  if (!rows || !*rows || count_rows((*rows)->rows.batches()) > 0) return found;
  (*rows)->refusal = found.error();
  return rows;
}

ScanOutcome<std::set<std::string>> put_server_facts(SqlStatement& statement, const Tokens& tokens,
                                                    ClientSession& session) {
  if (!is_query(statement) || !may_ask_for_server(tokens)) return std::nullopt;
  const std::shared_ptr<const SessionState> state = session.engine().state();
  const TablesRead read = TRY(tables_in(statement, *state));
  const bool reads_catalogs = !read.has_others && !read.catalogs.empty();
  TreeRewriter rewriter(reads_catalogs, read.has_others, session.modes());
  rewriter.rewrite(statement);
  if (read.has_others || !(reads_catalogs || rewriter.has_changed())) return std::nullopt;
  return TRY(tables_in(statement, *state)).catalogs;  // also those in which a table is looked for
}

}  // namespace corvane
