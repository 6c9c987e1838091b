#include "server/catalog_query.h"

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
    {"pg_get_userbyid", "corv"},
    {"pg_advisory_unlock_all", ""},  // there are none
};

// Also without parentheses, though not beside tables, which may have a column of that name.
constexpr std::string_view kCurrentSchema = "current_schema";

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
  explicit Respelling(const ClientStatement& statement)
      : text_(statement.text), at_(statement.tokens.data()), end_(&statement.tokens.back()) {}

  Tokens run() && {
    while (at_ != end_) step();
    out_.push_back(*end_);
    return std::move(out_);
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

  // `pg_catalog.regtype`, `"char"`, `text[]`
  void skip_type() {
    skip(1);
    while (peek(0).kind == Dot) skip(2);
    while (peek(0).kind == LBracket && peek(1).kind == RBracket) skip(2);
  }

  // The number of tokens in a short call if it joins texts by `||`, which the engine lacks; 0 for any other.
  ptrdiff_t size_of_joining_call() const {
    constexpr ptrdiff_t kMostTokens = 100;
    bool joins = false;
    ptrdiff_t size = 1, depth = 0;
    do {
      joins |= is_sign(size, '|');
      depth += (peek(size).kind == LParen) - (peek(size).kind == RParen);
    } while (++size < kMostTokens && depth > 0);
    return joins && depth == 0 ? size : 0;
  }

  void step() {
    const Token& token = *at_;
    if (token.is_word("pg_catalog") && peek(1).kind == Dot) return skip(2);
    if (token.is_word("information_schema") && peek(2).kind == ColumnsKw) {
      keep(2);
      return put(Identifier), skip(1);
    }
    // So clients list the options of a table, which has none.
    const ptrdiff_t listed_options = token.is_word("array_to_string") ? size_of_joining_call() : 0;
    if (listed_options > 0) return put(Null), skip(listed_options);
    const bool is_quoted = token.kind == Identifier && token.characters != text_.data() + token.start;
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
    if (token.is_word("e") && peek(1).kind == StringLit && peek(1).start == token.start + 1) return skip(1);
    if (token.kind == RParen || token.kind == RBracket) return close();
    if (token.kind == LParen || token.kind == LBracket) open(false);
    keep();
  }

  const std::string_view text_;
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
  TreeRewriter(bool reads_catalogs, bool reads_tables) : reads_catalogs_(reads_catalogs), reads_tables_(reads_tables) {}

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
      auto* expression = item.get_if<item::Expression>();
      const auto* call = expression && !expression->alias ? expression->expr.get_if<expr::Function>() : nullptr;
      if (call && replacement(*call)) expression->alias = ascii_lower(call->name);
    }
  }

  std::optional<SqlExpr> replacement(const expr::Column& column) const {
    if (reads_tables_ || !equals_ignoring_case(column.name, kCurrentSchema)) return std::nullopt;
    return literal_of(Value::string(std::string(*server_fact(kCurrentSchema))));
  }

  std::optional<SqlExpr> replacement(const expr::Function& call) const {
    if (const std::string_view* fact = server_fact(call.name)) return literal_of(Value::string(std::string(*fact)));
    if (!reads_catalogs_) return std::nullopt;
    const std::string name = ascii_lower(call.name);
    if (name == "format_type" && !call.args.empty()) return type_name_by_oid(call.args[0]);
    if (name.starts_with("pg_") && name.ends_with("_is_visible")) return literal_of(Value::boolean(true));
    const bool lists_rights = name == "array_to_string";  // the engine's function of that name is another
    if (kind_of_call(call.name) != CallKind::Scalar || (has_function(call.name) && !lists_rights)) return std::nullopt;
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
  bool has_changed_ = false;
};

// Every name behind a full stop, and every name that stands alone, but for aliases.
std::set<std::string> names_in(const Tokens& tokens) {
  using enum TokenKind;
  std::set<std::string> names;
  TokenKind before = Eof;
  for (const Token& token : tokens) {
    const bool is_alias = before == Identifier || before == As;
    before = token.kind;
    if (token.kind != Identifier || is_alias) continue;
    if ((&token)[1].kind != Dot && (&token)[1].kind != LParen) names.emplace(token.text());
  }
  return names;
}

// Those behind the name of `catalog` or its alias.
std::set<std::string> names_of(std::string_view catalog, const Tokens& tokens) {
  using enum TokenKind;
  std::set<std::string> qualifiers{std::string(catalog)}, names;
  for (size_t i = 0; i + 2 < tokens.size(); ++i) {
    if (!tokens[i].is_word(catalog)) continue;
    const Token& alias = tokens[i + 1].kind == As ? tokens[i + 2] : tokens[i + 1];
    if (alias.kind == Identifier) qualifiers.emplace(alias.text());
  }
  for (size_t i = 0; i + 2 < tokens.size(); ++i) {
    const bool is_reference = tokens[i].kind == Identifier && tokens[i + 1].kind == Dot;
    if (is_reference && qualifiers.contains(std::string(tokens[i].text()))) names.emplace(tokens[i + 2].text());
  }
  return names;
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
  ClientStatement respelled = statement;
  const Tokens& tokens = respelled.tokens = Respelling(statement).run();
  Result<SqlStatement> query = parse_sql(respelled, parameters);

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
    TreeRewriter rewriter(!read.empty(), reads_tables);
    rewriter.rewrite(*query);
    if (read.empty() && !rewriter.has_changed()) return std::nullopt;
    std::vector<CatalogTable> catalogs;
    std::set<std::string> names = names_in(tokens);
    std::erase_if(names, [&](const std::string& name) { return read.contains(ascii_lower(name)); });
    for (const std::string& name : read) {
      catalogs.push_back(
          TRY(read_catalog(name, is_filled_catalog(name) ? names_of(name, tokens) : names, names, session.engine())));
    }
    std::optional<StatementSlots::Slot> slot;
    if (reads_tables) slot.emplace(TRY(session.take_slot()));
    return TRY(run(*query, catalogs, session.engine()));
  };
  ScanOutcome<CatalogAnswer> result = answer();
  if (result || !reads_empty_catalog(tokens)) return result;
  const SchemaPtr schema = arrow::schema({arrow::field("result", arrow::utf8())});
  WireColumns columns = TRY(wire_columns(*schema));
  return CatalogAnswer{QueryOutput(schema, {}), std::move(columns)};
}

}  // namespace corvane
