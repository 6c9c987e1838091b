#include "server/catalog_query.h"

#include "base/numbers.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/cte.h"
#include "query/executor/bind/query.h"
#include "query/executor/context/table_names.h"
#include "query/executor/expressions/expression.h"
#include "query/executor/functions/functions.h"
#include "query/parser/classify.h"
#include "query/parser/parser.h"
#include "server/catalog_tables.h"
#include "storage/engine/database.h"

namespace corvane {
namespace {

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
};

// Also without parentheses, though not beside tables, which may have columns of these names.
constexpr std::string_view kBareFacts[] = {"current_schema", "current_catalog", "current_user", "session_user"};

const std::string_view* server_fact(std::string_view name) {
  for (const auto& [fact, value] : kServerFacts) {
    if (equals_ignoring_case(fact, name)) return &value;
  }
  return nullptr;
}

bool begins_with(std::string_view name, std::string_view beginning) {
  return equals_ignoring_case(name.substr(0, beginning.size()), beginning);
}

bool is_catalog_name(std::string_view name) {
  return begins_with(name, "pg_") || begins_with(name, "information_schema.");
}

bool may_ask_for_catalogs(const Tokens& tokens) {
  using enum TokenKind;
  if (tokens[0].kind != Select && tokens[0].kind != With) return false;
  return std::ranges::any_of(tokens, [](const Token& token) {
    return token.kind == Identifier &&
           (begins_with(token.text(), "pg_") || token.is_word("information_schema") || server_fact(token.text()));
  });
}

// From PostgreSQL's spelling to the engine's.
class Respelling {
 public:
  // The statement has no parameters.
  explicit Respelling(ClientStatement statement)
      : statement_(std::move(statement)), at_(statement_.tokens.data()), end_(&statement_.tokens.back()) {}

  ClientStatement run() && {
    while (at_ != end_) step();
    out_.push_back(*end_);
    statement_.tokens = std::move(out_);
    return std::move(statement_);
  }

 private:
  using enum TokenKind;

  // `ahead` tokens further on; the last one from there on.
  const Token& peek(ptrdiff_t ahead) const { return at_[std::min(ahead, end_ - at_)]; }
  bool is_sign(ptrdiff_t ahead, char sign) const {
    return peek(ahead).kind == Unknown && peek(ahead).text()[0] == sign;
  }
  void skip(ptrdiff_t count) { at_ += std::min(count, end_ - at_); }
  void keep(ptrdiff_t count = 1) {
    for (; count > 0 && at_ != end_; --count) out_.push_back(*at_++);
  }
  void put(TokenKind kind) { out_.emplace_back(*at_).kind = kind; }

  // Leaves out the bracket that closes what was opened here, if it has been `replaced`.
  void open(bool replaced) { open_.push_back(replaced); }
  void close() {
    const bool is_replaced = !open_.empty() && open_.back();
    if (!open_.empty()) open_.pop_back();
    is_replaced ? skip(1) : keep();
  }

  // `FROM ((a JOIN b ON …) JOIN c ON …)`: joins are read from left to right anyway.
  void open_joins() {
    ptrdiff_t inside = 0;
    while (peek(inside).kind == LParen) ++inside;
    if (peek(inside).kind != Identifier) return;
    for (; inside > 0; --inside) skip(1), open(true);
  }

  // `pg_catalog.regtype`, `"char"`, `text[]`
  void skip_type() {
    skip(1);
    while (peek(0).kind == Dot) skip(2);
    while (peek(0).kind == LBracket && peek(1).kind == RBracket) skip(2);
  }

  // The text that a token stands for, or nothing for one that is no constant.
  std::optional<std::string> constant(const Token& token) const {
    if (token.kind == StringLit) return token.unescaped();
    if (token.kind != Parameter) return std::nullopt;
    const Value& value = statement_.constants[token.integer].literal;
    return value.is_null() ? "" : render_sql_expr(value);
  }
  void replace_last(std::string text) {
    out_.back().kind = Parameter;
    out_.back().integer = std::ssize(statement_.constants);
    statement_.constants.push_back({.literal = Value::string(std::move(text))});
  }

  // `'t'::regclass` is the number of a table, unless the text is a number itself.
  bool is_table_name() const {
    const std::optional<std::string> name = constant(peek(0));
    return name && is_sign(1, ':') && is_sign(2, ':') && peek(3).is_word("regclass") && !parse_integer(*name);
  }
  void put_table_number() {
    static const Tokens kSearch = tokenize("(SELECT oid FROM pg_class WHERE relname = 't')").value();
    const std::string name(unquoted(unqualified(*constant(peek(0)))));
    for (const Token& token : std::span(kSearch).first(kSearch.size() - 1)) {
      out_.push_back(token);
      out_.back().start = at_->start;
      if (token.kind == StringLit) replace_last(name);
    }
    skip(1);
  }

  // `'pg/_%' ESCAPE '/'`
  bool change_escape() {
    const std::optional<std::string> before = out_.empty() ? std::nullopt : constant(out_.back());
    if (!before || !peek(0).is_word("escape") || peek(1).kind != StringLit) return false;
    const std::string escape = peek(1).unescaped();
    std::string pattern;
    for (const char letter : *before) pattern += escape == std::string_view(&letter, 1) ? '\\' : letter;
    return replace_last(std::move(pattern)), skip(2), true;
  }

  // The number of tokens in a short call if `||` or ORDER BY stands in it, which the engine lacks; 0 for any other.
  ptrdiff_t size_of_odd_call() const {
    constexpr ptrdiff_t kMostTokens = 100;
    bool is_odd = false;
    ptrdiff_t size = 1, depth = 0;
    do {
      is_odd |= is_sign(size, '|') || peek(size).kind == Order;
      depth += (peek(size).kind == LParen) - (peek(size).kind == RParen);
    } while (++size < kMostTokens && depth > 0);
    return is_odd && depth == 0 ? size : 0;
  }

  void step() {
    const Token& token = *at_;
    if (change_escape()) return;
    if (is_table_name()) return put_table_number();
    // The number 0 stands for no function, whose name is a hyphen.
    if ((token.is_word("typreceive") || token.is_word("typsend")) && peek(2).kind == IntLit) {
      return keep(3), replace_last("-");
    }
    if (token.kind == From && peek(1).kind == LParen) return keep(), open_joins();
    // These hold lower-case names, and LIKE compares columns alone.
    if (token.is_word("lower") && peek(1).kind == LParen && peek(3).kind == RParen) return skip(2), keep(), skip(1);
    if (token.is_word("pg_catalog") && peek(1).kind == Dot) return skip(2);
    // So clients list options, parents and keys of a table, which has none.
    const bool lists = token.is_word("array_to_string") || token.is_word("array_agg");
    if (const ptrdiff_t size = lists ? size_of_odd_call() : 0; size > 0) return put(Null), skip(size);
    const bool is_quoted = token.kind == Identifier && token.characters != statement_.text.data() + token.start;
    if (token.is_word("collate") && !is_quoted) return skip(1), skip_type();
    if (is_sign(0, ':') && is_sign(1, ':')) return skip(2), skip_type();
    if (is_sign(0, '~')) return put(Regexp), skip(1);
    if (is_sign(0, '!') && is_sign(1, '~')) return put(Not), put(Regexp), skip(2);
    if (token.is_word("operator") && peek(1).kind == LParen) {
      // OPERATOR(pg_catalog.~): only the sign inside is left.
      skip(2);
      while (peek(0).kind == Identifier || peek(0).kind == Dot) skip(1);
      return open(true);
    }
    // `CAST(x AS regclass)` and `AS oid`: types that only catalogs have.
    if (token.kind == As && (peek(1).is_word("regclass") || peek(1).is_word("oid")) && peek(2).kind == RParen) {
      keep(2);
      constexpr std::string_view kText = "text";
      out_.back().characters = kText.data();
      out_.back().size = kText.size();
      return;
    }
    const bool is_any = token.kind == Eq && peek(1).is_word("any") && peek(2).kind == LParen;
    if (is_any && peek(3).is_word("array") && peek(4).kind == LBracket) {
      put(In);
      put(LParen);
      skip(5);
      return open(false), open(true);  // the parenthesis behind the array closes the list
    }
    // `(current_schemas(true))[1]`: all that is listed is one schema.
    if (token.kind == LBracket && !out_.empty() && out_.back().kind == RParen) {
      while (at_ != end_ && peek(0).kind != RBracket) skip(1);
      return skip(1);
    }
    if (token.kind == RParen || token.kind == RBracket) return close();
    if (token.kind == LParen || token.kind == LBracket) open(false);
    keep();
  }

  ClientStatement statement_;
  const Token* at_;
  const Token* const end_;
  std::vector<bool> open_;
  Tokens out_;
};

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
      return literal_of(Value::string(std::string(find_setting(render_sql_expr(setting->value), modes_).value)));
    }
    if (const std::string_view* fact = server_fact(call.name)) return literal_of(Value::string(std::string(*fact)));
    if (!reads_catalogs_) return std::nullopt;
    const std::string name = ascii_lower(call.name);
    if (name == "any") return std::nullopt;
    if (name == "format_type" && !call.args.empty()) return type_name_by_oid(call.args[0]);
    if (name.starts_with("pg_") && name.ends_with("_is_visible")) return literal_of(Value::boolean(true));
    const bool lists_rights = name == "array_to_string";  // the engine's function of that name is another
    if (kind_of_call(call.name) != CallKind::Scalar || (has_function(call.name) && !lists_rights)) return std::nullopt;
    return literal_of(Value());
  }

  // `c.relkind = ANY ('{r,v}')` as an IN.
  static std::optional<SqlExpr> as_list(const expr::BinaryOp& comparison) {
    const auto* column = comparison.left->get_if<expr::Column>();
    const auto* any = comparison.right->get_if<expr::Function>();
    if (!column || !any || comparison.op != BinaryOperator::Eq || !equals_ignoring_case(any->name, "any")) return {};
    const auto* array = any->args.size() == 1 ? any->args[0].get_if<expr::Literal>() : nullptr;
    if (!array || array->value.kind() != ValueKind::String) return {};
    std::string_view items = array->value.as_bytes();
    if (!items.starts_with('{') || !items.ends_with('}')) return {};
    expr::In list{column->name};
    for (const auto item : std::views::split(items.substr(1, items.size() - 2), ',')) {
      list.values.push_back(Value::string({item.begin(), item.end()}));
    }
    return list;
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
      if (std::optional<SqlExpr> list = as_list(*binary)) {
        node = std::move(*list);
      } else if (binary->op == BinaryOperator::And || binary->op == BinaryOperator::Or) {
        make_condition(*binary->left);
        make_condition(*binary->right);
      }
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
  std::set<std::string> aliases;
  for (size_t i = 0; i < tokens.size(); ++i) {
    const TokenKind before = i == 0 ? Eof : tokens[i - 1].kind;
    if (tokens[i].kind != Identifier) continue;
    std::string name(tokens[i].text());
    if (before == Identifier || before == As) {
      aliases.insert(std::move(name));
    } else if (before == Dot && i > 1) {
      names.of_sources[ascii_lower(tokens[i - 2].text())].insert(std::move(name));
    } else if (tokens[i + 1].kind != Dot && tokens[i + 1].kind != LParen) {
      names.alone.insert(std::move(name));
    }
  }
  for (const std::string& alias : aliases) names.alone.erase(alias);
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

Result<CatalogAnswer> run(const SqlStatement& query, const std::vector<CatalogTable>& catalogs, Session& session) {
  QueryOutput output = TRY(session.run(query, [&](Execution& execution) {
    Execution inside = execution;
    for (const CatalogTable& catalog : catalogs) add_common_table(catalog.name, catalog.rows, inside);
    return run_query(query, inside);
  }));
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

// Whether the text reads a catalog that has no rows here. Then neither has an answer that the engine refuses to give:
// clients look there for what no table of the engine can have.
bool reads_empty_catalog(const Tokens& tokens) {
  return std::ranges::any_of(tokens, [](const Token& token) {
    const std::string name = token.kind == TokenKind::Identifier ? ascii_lower(token.text()) : "";
    return name.starts_with("pg_") && name != "pg_catalog" && name != "pg_am" &&
           (&token)[1].kind != TokenKind::LParen && !is_filled_catalog(name);
  });
}

}  // namespace

ScanOutcome<CatalogAnswer> answer_from_catalogs(const ClientStatement& statement, std::span<const Value> parameters,
                                                ClientSession& session) {
  if (!may_ask_for_catalogs(statement.tokens)) return std::nullopt;
  TRY(session.check_open());
  const ClientStatement respelled = Respelling(TRY(with_values(statement, parameters))).run();
  const Tokens& tokens = respelled.tokens;
  Result<SqlStatement> query = parse_sql(respelled, {});

  std::set<std::string> read;
  bool reads_tables = false;
  const auto note = [&](const std::string& name) -> Result<std::optional<TableReplacement>> {
    const bool is_catalog = is_catalog_name(name) && !resolve_table(name, *session.engine().state());
    if (is_catalog) read.insert(ascii_lower(name));
    reads_tables |= !is_catalog;
    return std::nullopt;
  };
  const auto answer = [&]() -> ScanOutcome<CatalogAnswer> {
    if (!query) return Failure(query.error());
    TRY(rewrite_table_sources(*query, note));
    TreeRewriter rewriter(!read.empty(), reads_tables, session.modes());
    rewriter.rewrite(*query);
    if (read.empty() && !rewriter.has_changed()) return std::nullopt;
    std::vector<CatalogTable> catalogs;
    NamesRead names = names_in(tokens);
    std::erase_if(names.alone, [&](const std::string& name) { return read.contains(ascii_lower(name)); });
    const std::set<std::string> all = names.all();
    const bool is_only = read.size() == 1 && !reads_tables;
    for (const std::string& name : read) {
      const std::set<std::string> own = is_filled_catalog(name) ? names_of(name, names, tokens, is_only) : all;
      catalogs.push_back(TRY(read_catalog(name, own, all, session.engine())));
    }
    std::optional<StatementSlots::Slot> slot;
    if (reads_tables) slot.emplace(TRY(session.take_slot()));
    return TRY(run(*query, catalogs, session.engine()));
  };
  ScanOutcome<CatalogAnswer> result = answer();
  if (result || !reads_empty_catalog(tokens)) return result;
  const SchemaPtr schema = arrow::schema({arrow::field("result", arrow::utf8())});
  WireColumns columns = TRY(wire_columns(*schema));
  return CatalogAnswer{QueryOutput(schema, {}), std::move(columns), result.error()};
}

}  // namespace corvane
