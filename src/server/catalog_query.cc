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
  bool has_others = false;
};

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
// functions and Boolean columns as conditions.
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
      if (binary->op == BinaryOperator::And || binary->op == BinaryOperator::Or) {
        make_condition(*binary->left);
        make_condition(*binary->right);
      } else if (reads_catalogs_ && is_function_name(*binary->left)) {
        *binary->right = expr::Cast{Box<SqlExpr>(std::move(*binary->right)), DataType::String};
      } else if (reads_catalogs_ && is_function_name(*binary->right)) {
        *binary->left = expr::Cast{Box<SqlExpr>(std::move(*binary->left)), DataType::String};
      }
    } else if (auto* element = node.get_if<expr::ArrayIndex>()) {
      if (lists_schemas(*element->array)) node = literal_of(Value::string("public"));
    } else if (auto* unary = node.get_if<expr::UnaryOp>()) {
      if (unary->op == UnaryOperator::Not) make_condition(*unary->expr);
    } else if (auto* choice = node.get_if<expr::Case>()) {
      for (auto& [when, then] : choice->when_then) make_condition(when);
    }
  }
  void adapt(SelectStatement& select) {
    if (select.where_clause) make_condition(*select.where_clause);
    if (select.having) make_condition(*select.having);
    for (JoinClause& join : select.joins) {
      if (!join.on.is<expr::Literal>()) make_condition(join.on);
    }
  }
  void adapt(auto&) {}

  void make_condition(SqlExpr& node) {
    if (!reads_catalogs_) return;
    if (auto* inner = node.get_if<expr::Paren>()) return make_condition(*inner->inner);
    if (node.is<expr::Column>() || node.is<expr::Literal>()) node = equality(std::move(node), Value::boolean(true));
  }

  const bool reads_catalogs_;
  const bool reads_tables_;
  const SessionModes& modes_;
  bool has_changed_ = false;
};

// The names in a query that may be columns.
struct NamesRead {
  std::set<std::string> alone;                              // without the name of a table
  std::map<std::string, std::set<std::string>> of_sources;  // by the name or the alias of a table, in lower case

  std::set<std::string> all() const {
    std::set<std::string> names = alone;
    for (const auto& [source, own] : of_sources) names.insert(own.begin(), own.end());
    return names;
  }
};

NamesRead names_in(const Tokens& tokens) {
  using enum TokenKind;
  NamesRead names;
  std::set<std::string> aliases, kept;
  for (size_t i = 0; i < tokens.size(); ++i) {
    const TokenKind before = i == 0 ? Eof : tokens[i - 1].kind;
    if (tokens[i].kind != Identifier) continue;
    std::string name(tokens[i].text());
    if (before == Identifier || before == As) {
      aliases.insert(std::move(name));
    } else if (before == Dot && i > 1) {
      names.of_sources[ascii_lower(tokens[i - 2].text())].insert(std::move(name));
    } else if (tokens[i + 1].kind == As && tokens[i + 2].is_word(name)) {
      kept.insert(std::move(name));
    } else if (tokens[i + 1].kind != Dot && tokens[i + 1].kind != LParen) {
      names.alone.insert(std::move(name));
    }
  }
  for (const std::string& alias : aliases) names.alone.erase(alias);
  names.alone.merge(kept);  // as in `relname AS relname`
  return names;
}

// Those that the query expects in `catalog`: behind its name or alias, and of those that stand alone the ones that can
// only be there.
std::set<std::string> names_of(std::string_view catalog, const NamesRead& names, const Tokens& tokens, bool is_only) {
  std::set<std::string> found;
  const std::string_view own_name = unqualified(catalog);
  const auto add_behind = [&](std::string_view source) {
    if (const auto known = names.of_sources.find(ascii_lower(source)); known != names.of_sources.end()) {
      found.insert(known->second.begin(), known->second.end());
    }
  };
  add_behind(own_name);
  for (size_t i = 0; i + 2 < tokens.size(); ++i) {
    if (!tokens[i].is_word(own_name)) continue;
    const Token& alias = tokens[i + 1].kind == TokenKind::As ? tokens[i + 2] : tokens[i + 1];
    if (alias.kind == TokenKind::Identifier) add_behind(alias.text());
  }
  for (const std::string& name : names.alone) {
    if (is_only || has_similar_column(catalog, name)) found.insert(name);
  }
  return found;
}

// The column behind an item of the select list.
std::string_view source_name(const SelectColumn& item, std::string_view output_name) {
  if (const auto* renamed = item.get_if<item::ColumnAlias>()) return unqualified(renamed->column);
  return item.is<item::Column>() ? output_name : "";
}

Result<CatalogAnswer> run(const SqlStatement& query, const std::vector<CatalogTable>& catalogs,
                          ClientSession& session) {
  const auto run_beside_catalogs = [&](Execution& execution) {
    Execution inside = execution;
    for (const CatalogTable& catalog : catalogs) add_common_table(catalog.name, catalog.rows, inside);
    return run_query(query, inside);
  };
  QueryOutput output = TRY(session.read([&] { return session.engine().run(query, run_beside_catalogs); }));
  WireColumns columns = TRY(wire_columns(*output.schema()));
  const auto* select = behind_with(query).get_if<statement::Select>();
  const bool is_listed = select && std::ranges::none_of(select->select.columns, is_star);
  for (size_t i = 0; i < columns.size(); ++i) {
    const std::string_view output_name = columns[i].name;
    const std::string_view name = is_listed ? source_name(select->select.columns[i], output_name) : output_name;
    const auto is_short = [&](const CatalogTable& catalog) { return catalog.short_integers.contains(name); };
    if (columns[i].type == WireType::Int8 && std::ranges::any_of(catalogs, is_short)) columns[i].type = WireType::Int4;
  }
  return CatalogAnswer{std::move(output), std::move(columns)};
}

// Finds queries that have no rows even if the engine can't read or compute them, as they join a catalog without rows.
// Clients look in such catalogs for what no table of the engine can have.
class EmptyQuery {
 public:
  EmptyQuery(const Tokens& tokens, const SessionState& state) : at_(tokens.data()), state_(state) {}

  bool is_empty() { return is_empty_query() && is_one_of(Eof); }

 private:
  using enum TokenKind;

  bool is_one_of(auto... kinds) const { return ((at_->kind == kinds) || ...); }

  // Reads up to the parenthesis that closes the query.
  bool is_empty_query() {
    bool is_empty = is_empty_select();
    while (is_one_of(Union, Intersect, Except)) {
      ++at_;
      is_empty &= is_empty_select();
    }
    return is_empty;
  }

  bool is_empty_select() {
    constexpr size_t kMostSelects = 100;
    while (selects_ == kMostSelects && !is_one_of(Eof)) ++at_;
    selects_ = std::min(selects_ + 1, kMostSelects);
    bool is_empty = false, may_have_rows = false, is_in_from = false, is_in_optional = false;
    size_t open = 0;  // parentheses that hold no query
    for (; !is_one_of(Eof) && (open > 0 || !is_one_of(RParen, Union, Intersect, Except)); ++at_) {
      // An aggregate makes a row of none, these joins keep those of their right side, and WITH may hide a catalog.
      may_have_rows |= at_[1].kind == LParen ? is_aggregate() : is_one_of(Right, Full, With);
      if (is_one_of(LParen)) ++open;
      if (is_one_of(RParen)) --open;
      const bool begins_from = is_one_of(From) && at_[-1].kind != Distinct;  // which IS stands before
      if (begins_from && open == 0) is_in_from = true;
      if (is_one_of(Where, Group, Order)) is_in_from = false;
      const bool begins_source = is_in_from && (is_one_of(Join) || ((begins_from || is_one_of(Comma)) && open == 0));
      const bool is_optional = is_one_of(Join) && (at_[-1].kind == Left || at_[-1].kind == Outer);
      // As in `a LEFT JOIN b JOIN c ON … ON …`, where the second join comes first.
      if (is_one_of(Join)) may_have_rows |= std::exchange(is_in_optional, is_optional);
      if (is_one_of(On, Using)) is_in_optional = false;
      while (begins_source && at_[1].kind == LParen && at_[2].kind != Select) {  // around joins
        may_have_rows |= is_optional;
        ++at_, ++open;
      }
      bool has_none = begins_source && is_empty_catalog(at_ + 1);
      if (at_[1].kind == LParen && at_[2].kind == Select) {
        at_ += 2;
        has_none = is_empty_query() && begins_source;
        if (is_one_of(Eof)) return false;
      }
      is_empty |= has_none && !is_optional;
    }
    return is_empty && !may_have_rows;
  }

  bool is_aggregate() const {
    if (!is_one_of(Identifier)) return is_one_of(Count, Sum, Avg, Min, Max);
    return kind_of_call(at_->text()) != CallKind::Scalar || at_->text().ends_with("_agg");
  }

  bool is_empty_catalog(const Token* name) const {
    const std::string catalog(name->kind == Identifier ? name->text() : "");
    return !is_filled_catalog(catalog) && is_catalog(catalog, state_);
  }

  const Token* at_;
  const SessionState& state_;
  size_t selects_ = 0;
};

}  // namespace

ScanOutcome<CatalogAnswer> answer_from_catalogs(const ClientStatement& statement, std::span<const Value> parameters,
                                                ClientSession& session) {
  const TokenKind first = statement.tokens[0].kind;
  if (first != TokenKind::Select && first != TokenKind::With) return std::nullopt;
  if (!may_ask_for_server(statement.tokens)) return std::nullopt;
  TRY(session.check_open());
  const std::shared_ptr<const SessionState> state = session.engine().state();
  const Tokens& tokens = statement.tokens;
  Result<SqlStatement> parsed = parse_sql(statement, parameters);
  const auto answer = [&]() -> ScanOutcome<CatalogAnswer> {
    if (!parsed) return Failure(parsed.error());
    SqlStatement& query = *parsed;
    const TablesRead written = TRY(tables_in(query, *state));
    if (written.has_others || !is_query(query)) return std::nullopt;
    TreeRewriter rewriter(!written.catalogs.empty(), /*reads_tables=*/false, session.modes());
    rewriter.rewrite(query);
    const std::set<std::string> read = TRY(tables_in(query, *state)).catalogs;
    if (read.empty() && !rewriter.has_changed()) return std::nullopt;
    std::vector<CatalogTable> catalogs;
    NamesRead names = names_in(tokens);
    std::erase_if(names.alone, [&](const std::string& name) { return read.contains(ascii_lower(name)); });
    const std::set<std::string> all = names.all();
    std::set<std::string> mentioned = all;
    for (const Token& token : tokens) {
      if (token.kind == TokenKind::StringLit) mentioned.insert(concat('\'', token.text(), '\''));
    }
    for (const std::string& name : read) {
      const std::set<std::string> own =
          is_filled_catalog(name) ? names_of(name, names, tokens, /*is_only=*/read.size() == 1) : all;
      catalogs.push_back(TRY(read_catalog(name, own, mentioned, session.engine())));
    }
    return TRY(run(query, catalogs, session));
  };
  ScanOutcome<CatalogAnswer> result = answer();
  if (result) return result;
  if (!EmptyQuery(statement.tokens, *state).is_empty())
    return parsed ? result : std::nullopt;  // the engine says what is wrong
  const SchemaPtr schema = arrow::schema({arrow::field("result", arrow::utf8())});
  WireColumns columns = TRY(wire_columns(*schema));
  return CatalogAnswer{QueryOutput(schema, {}), std::move(columns), result.error()};
}

Status put_server_facts(SqlStatement& statement, const Tokens& tokens, ClientSession& session) {
  if (!is_query(statement) || !may_ask_for_server(tokens)) return {};
  const TablesRead read = TRY(tables_in(statement, *session.engine().state()));
  TreeRewriter(/*reads_catalogs=*/false, read.has_others, session.modes()).rewrite(statement);
  return {};
}

}  // namespace corvane
