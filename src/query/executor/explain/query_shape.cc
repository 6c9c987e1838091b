#include "query/executor/explain/query_shape.h"

#include "query/ast/tree_calls.h"
#include "query/executor/expressions/expression.h"
#include "query/executor/functions/functions.h"

namespace corvane {
namespace {

constexpr std::string_view kOperators[] = {"=", "<>", "<", "<=", ">", ">=", "AND", "OR", "+", "-", "*", "/", "%"};
constexpr std::string_view kJoinWords[] = {"INNER", "LEFT", "RIGHT", "FULL", "CROSS", "SEMI", "ANTI"};

std::string_view unquoted(std::string_view name) {
  name = name.substr(name.rfind('.') + 1);
  while (name.starts_with('"')) name.remove_prefix(1);
  while (name.ends_with('"')) name.remove_suffix(1);
  return name;
}

std::string_view value_word(const Value& value) {
  if (value.kind() == ValueKind::String) return value.as_bytes().empty() ? "''" : "'x'";
  if (!value.is_number()) return value.is_null() ? "NULL" : "true";
  const std::string text = render_sql_expr(value);
  return text == "0" || text == "0.0" ? "0" : text == "1" || text == "1.0" ? "1" : "9";
}

std::string_view list_word(const std::vector<Value>& values) {
  const auto is_text = [](const Value& value) { return value_word(value) == "'x'"; };
  if (std::ranges::all_of(values, is_text)) return "'x'";
  return values.size() <= 16 && std::ranges::all_of(values, &Value::is_number) ? "9" : "?";
}

class ShapeWriter {
 public:
  ShapeWriter(const SelectStatement& select, const FileSchema& table, const FileSchema* joined)
      : select_(select), table_(table), joined_(joined) {}

  std::string shape() {
    std::string out;
    for (const SelectColumn& item : select_.columns) out += text(item) + ";";
    // HAVING comes before WHERE here, since its aggregates count among the columns.
    const std::string having = select_.having ? concat("HAVING ", text(*select_.having), ";") : "";
    if (joined_) {
      const JoinClause& join = select_.joins[0];
      out += concat(" JOIN ", kJoinWords[std::to_underlying(join.join_type)], " ", text(join.on));
    }
    if (select_.where_clause) out += " WHERE " + text(*select_.where_clause);

    names_keys_ = false;
    if (!select_.group_by.empty()) out += " GROUP ";
    for (size_t index = 0; index < select_.group_by.size(); ++index) {
      const bool is_computed = index < select_.group_by_exprs.size() && select_.group_by_exprs[index];
      out += (is_computed ? text(*select_.group_by_exprs[index]) : column_word(select_.group_by[index])) + ",";
    }
    if (select_.grouping_sets) out += "sets,";

    out += " : ";
    if (select_.distinct || select_.distinct_on) out += select_.distinct_on ? "DISTINCT ON;" : "DISTINCT;";
    out += having;
    if (!select_.order_by.empty()) out += "ORDER ";
    for (const OrderByClause& key : select_.order_by) {
      out += concat(key.expr ? "= " + text(*key.expr) : column_word(key.column), key.descending ? " DESC" : "",
                    key.nulls_first ? " NULLS," : ",");
    }
    if (!select_.order_by.empty()) out += ";";
    if (select_.limit) out += *select_.limit ? "LIMIT;" : "LIMIT 0;";
    if (select_.offset.value_or(0)) out += "OFFSET;";
    return out;
  }

 private:
  std::string text(const SelectColumn& item) {
    if (const auto* column = item.get_if<item::Column>()) return column_word(column->name);
    if (const auto* column = item.get_if<item::ColumnAlias>()) return column_word(column->column);
    if (const auto* aggregate = item.get_if<item::Aggregate>()) return text(call_tree(*aggregate));
    const auto* computed = item.get_if<item::Expression>();
    if (!computed) return item.is<item::WindowFunction>() ? "OVER" : "*";
    if (std::ranges::count(select_.group_by_exprs, std::optional(computed->expr))) return "key";
    return text(computed->expr) + (computed->alias ? " AS" : "");
  }

  std::string text(const SqlExpr& tree) {
    const auto test = [&](const auto& node, const auto&... rest) {
      return concat(column_word(node.column), node.negated ? " NOT " : " ", rest...);
    };
    return tree.visit(Overloaded{
        [&](const expr::Column& column) { return column_word(column.name); },
        [&](const expr::Literal& literal) { return std::string(value_word(literal.value)); },
        [&](const expr::BinaryOp& both) {
          // One after the other, since columns are numbered as they come.
          const std::string left = text(*both.left);
          return concat(left, " ", kOperators[std::to_underlying(both.op)], " ", text(*both.right));
        },
        [&](const expr::UnaryOp& one) { return (one.op == UnaryOperator::Not ? "NOT " : "- ") + text(*one.expr); },
        [&](const expr::Like& like) {
          const bool has_prefix =
              like.pattern.size() > 1 && like.pattern.find_first_of("%_") == like.pattern.size() - 1;
          return test(like, "LIKE ", has_prefix && like.pattern.ends_with('%') ? "'x%'" : "'%'");
        },
        [&](const expr::Regexp& regexp) { return test(regexp, "REGEXP"); },
        [&](const expr::In& in) { return test(in, "IN ", list_word(in.values)); },
        [&](const expr::InSubquery& in) { return test(in, "IN query"); },
        [&](const expr::Between& between) {
          return test(between, "BETWEEN ", text(*between.low), " TO ", text(*between.high));
        },
        [&](const expr::IsNull& null) {
          return column_word(null.column) + (null.negated ? " IS NOT NULL" : " IS NULL");
        },
        [&](const expr::ExistsSubquery& exists) {
          is_inside_ = true;
          const std::string where = exists.stmt->where_clause ? text(*exists.stmt->where_clause) : "";
          is_inside_ = false;
          return "EXISTS " + where;
        },
        [&](const expr::Case& choice) {
          std::string words = "CASE";
          for (const auto& [when, then] : choice.when_then) words += concat(" WHEN ", text(when), " THEN ", text(then));
          return words + (choice.else_expr ? " ELSE " + text(**choice.else_expr) : "");
        },
        [&](const expr::Function& call) {
          const bool aggregates = kind_of_call(call.name) == CallKind::Aggregate;
          std::string words = aggregates ? concat(ascii_upper(call.name), " of") : ascii_lower(call.name);
          for (const SqlExpr& argument : call.args) words += concat(" ", text(argument));
          if (aggregates && call.args.empty()) words += " rows";
          return words;
        },
        [&](const expr::Cast& cast) { return "cast " + text(*cast.expr); },
        [&](const expr::Paren& paren) { return text(*paren.inner); },
        [&](const expr::FtsMatch&) { return std::string("MATCH"); },
        [](const auto&) { return std::string("query"); },
    });
  }

  std::string column_word(std::string_view name) {
    constexpr std::string_view kTypes[] = {"boolean", "integer", "float", "text", "other", "other"};
    const std::string_view column = unquoted(name);
    const std::string qualifier(name.substr(0, name.rfind('.') + 1));
    const auto& source = *select_.from->get_if<from::Table>();
    const bool is_ours = qualifier == source.table + "." || (source.alias && qualifier == *source.alias + ".");
    if (is_inside_ && !is_ours) return "inner";
    if (names_keys_ && std::ranges::count(select_.group_by, column, unquoted)) return "key";
    if (column == kIdColumn) return "id";

    const bool is_joined = joined_ && !is_ours && (!qualifier.empty() || !table_.column_index(column));
    const FileSchema& schema = is_joined ? *joined_ : table_;
    const std::optional<size_t> position = schema.column_index(column);
    if (!position) return "other";
    const SchemaColumn* found = &schema.columns[*position];
    const StorageClass storage = info(found->type).storage;
    std::vector<const SchemaColumn*>& read = storage == StorageClass::String ? texts_ : numbers_;
    const size_t ordinal = std::ranges::find(read, found) - read.begin();
    if (ordinal == read.size()) read.push_back(found);
    constexpr std::string_view kOrdinals[] = {"", "2", "3"};
    return concat(is_joined ? "joined." : "", kTypes[std::to_underlying(storage)],
                  kOrdinals[std::min<size_t>(ordinal, 2)]);
  }

  const SelectStatement& select_;
  const FileSchema& table_;
  const FileSchema* joined_;
  std::vector<const SchemaColumn*> texts_, numbers_;  // in the order in which the query reads them
  bool names_keys_ = true;
  bool is_inside_ = false;  // of a subquery
};

}  // namespace

std::string query_shape(const SelectStatement& select, const FileSchema& table, const FileSchema* joined) {
  return ShapeWriter(select, table, joined).shape();
}

}  // namespace corvane
