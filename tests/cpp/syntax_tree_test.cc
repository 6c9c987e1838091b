// What is done with trees once they are parsed: JSON, column collectors, table references.
#include <cmath>

#include "query/ast/tree_calls.h"
#include "query/ast/tree_json.h"
#include "query/ast/tree_text.h"
#include "query/ast/tree_walk.h"
#include "query/parser/parser.h"
#include "testing.h"

namespace corvane {
namespace {

SqlStatement parsed(std::string_view sql) { return must(parse_statements(sql)).at(0); }
SelectStatement parsed_select(std::string_view sql) { return parsed(sql).get_if<statement::Select>()->select; }

// A SELECT with only the members that are required, and `members`.
std::string select_json(std::string_view members) {
  return concat(R"({"distinct":false,"columns":["All"],"joins":[],"group_by":[],"group_by_exprs":[],"order_by":[],)",
                members, "}");
}
std::string literal_json(std::string_view value) { return select_json(concat(R"("having":{"Literal":)", value, "}")); }

TEST_CASE("tree JSON: the bytes of a views file") {
  const ViewMap views = {
      {"a\"b", parsed_select("SELECT *, t.*, lag(v, 1) OVER () FROM t WHERE a IN (1.0, NULL) LIMIT 2")},
      {"g", parsed_select("SELECT a GROUP BY a WITH ROLLUP")}};
  const std::string json =
      R"json({"views":{"a\"b":{"distinct":false,"distinct_on":null,"columns":["All",{"Column":"t.*"},{"WindowFunction":)json"
      R"json({"name":"LAG","args":["v","Int64(1)"],"partition_by":[],"order_by":[],"alias":null,"wrapper":null,)json"
      R"json("frame":null}}],"from":{"Table":{"table":"t","alias":null}},"joins":[],"where_clause":{"In":{"column":)json"
      R"json("a","values":[{"Float64":1.0},"Null"],"negated":false}},"group_by":[],"group_by_exprs":[],"having":null,)json"
      R"json("order_by":[],"limit":2,"offset":null,"window_row_number_limit":null},"g":{"distinct":false,)json"
      R"json("distinct_on":null,"columns":[{"Column":"a"}],"from":null,"joins":[],"where_clause":null,"group_by":["a"],)json"
      R"json("group_by_exprs":[null],"having":null,"order_by":[],"limit":null,"offset":null,)json"
      R"json("window_row_number_limit":null,"grouping_sets":[[0],[]]}}})json";
  CHECK(must(write_view_catalog(views)) == json);
  CHECK(must(read_view_catalog(json)) == views);
  CHECK(must(write_view_catalog({})) == R"({"views":{}})");
}

TEST_CASE("tree JSON: texts that take the type of their place") {
  ViewMap views = {{"a", parsed_select("SELECT 'x', a + 1")}, {"b", parsed_select("SELECT a WHERE a IN ('x', 'y')")}};
  const auto texts = [&] { return std::span(views.at("b").where_clause->get_if<expr::In>()->values); };
  texts()[1] = Value::untyped("y");
  const std::string json = must(write_view_catalog(views));
  CHECK(json.ends_with(R"(}},"untyped":[3]})"));
  views = must(read_view_catalog(json));
  CHECK_FALSE(texts()[0].is_untyped());
  CHECK(texts()[1].is_untyped());
}

TEST_CASE("tree JSON: a file written by hand") {
  const ViewMap views = must(read_view_catalog(R"({"note": [{"views": 1}], "views": {
    "v": [true, null, [{"Column": "lost"}], null, [], null, [], [], null, [], 1, null, null],
    "v": {"order_by": [["a", true, null, null]], "group_by_exprs": [], "group_by": [], "joins": [], "Limit": 7,
          "where_clause": {"BinaryOp": [{"Column": "\u0061"}, {"Gt": null}, {"Literal": {"Float64": 3}}]},
          "from": {"Table": {"table": "t"}}, "columns": [{"All": null}, {"All": "t"}], "distinct": false}}})"));
  CHECK(views == ViewMap{{"v", parsed_select("SELECT *, t.* FROM t WHERE a > 3.0 ORDER BY a DESC")}});
}

TEST_CASE("tree JSON: constants of every payload, and resolved searches") {
  for (const std::string_view node :
       {R"({"Literal":{"Int8":-128}})", R"({"Literal":{"UInt64":18446744073709551615}})",
        R"({"Literal":{"Float32":0.1}})", R"({"Literal":{"Blob":[0,255]}})", R"({"Literal":{"String":"\u0001é\n"}})",
        R"({"Literal":{"Json":{"a":[1,2.50,{}],"b":null,"":"x"}}})",
        R"({"Literal":{"Array":[{"Date":-1},"Null",{"Array":[]}]}})", R"({"FtsResolved":{}})"}) {
    const std::string member = concat(R"("having":)", node);
    CHECK(must(write_select_statement(must(read_select_statement(select_json(member))))).contains(member));
  }
}

TEST_CASE("tree JSON: each damage is named") {
  const std::pair<std::string, std::string_view> cases[] = {
      {R"({"distinct":false,"joins":[]})", "missing field `columns` at line 1 column 29"},
      {select_json("\n\"limit\":null,\"limit\":1"), "duplicate field `limit` at line 2"},
      {select_json(R"("limit":-1)"),
       "invalid value: integer `-1`, expected usize at line 1 column 104 (in field `limit`)"},
      {select_json(R"("offset":2.0)"), "invalid type: floating point `2.0`, expected usize"},
      {"[false,null,[],null,[],null,[],[],null,[],null,null]",
       "invalid length 12, expected struct SelectStatement with 13 elements"},
      {"[false,null,[],null,[],null,[],[],null,[],null,null,null,null]", "trailing characters"},
      {"[null]", "invalid type: null, expected a boolean at line 1 column 6 (in field `distinct`)"},
      {select_json(R"("having":{"FtsScore":[]})"), "expected struct variant SqlExpr::FtsScore with 1 element at"},
      {select_json(R"("having":{"IsNull":"a"})"),
       "invalid type: string \"a\", expected struct variant SqlExpr::IsNull at"},
      {select_json(R"("having":"Between")"), "invalid type: unit variant, expected struct variant"},
      {select_json(R"("having":"Column")"), "invalid type: unit variant, expected newtype variant"},
      {select_json(R"("having":{"Column":"a","Column":"b"})"), "expected value"},
      {select_json(R"("having":{"UnaryOp":["minus"]})"), "unknown variant `minus`, expected `Not` or `Minus`"},
      {select_json(R"("from":"table")"), "unknown variant `table`, expected one of `Table`, `Subquery`, "},
      {select_json(R"("window_row_number_limit":["rn"])"), "invalid length 1, expected a tuple of size 2"},
      {select_json(R"("grouping_sets":[[0]])"), "field `grouping_sets` points outside `group_by`"},
      {select_json(R"("from":{"LateralStack":[2,[],"s",["a"]]})"), "field `values` is not"},
      {literal_json(R"({"Int8":128})"), "invalid value: integer `128`, expected i8"},
      {literal_json(R"({"Null":{}})"), "invalid type: map, expected unit"},
      {literal_json("{\"String\":\"\xff\"}"), "invalid UTF-8"},
      {select_json(R"("limit":1)") + '\0', "trailing characters"},
      {select_json(R"("limit":1)").substr(0, 40), "at line 1"},
  };
  for (const auto& [json, message] : cases) {
    const std::string error = error_of(read_select_statement(json));
    CHECK_MESSAGE(error.contains(message), error);
  }
}

TEST_CASE("tree JSON: what cannot be read is not written") {
  SelectStatement select;
  select.having = expr::ArrayLiteral{{NAN}};
  CHECK_FALSE(write_select_statement(select));

  select.having = expr::Column{"a"};
  std::string json = R"({"Column":"a"})";
  for (size_t depth = 3; depth <= kMaxTreeDepth + 1; ++depth) {
    select.having = expr::Paren{*std::move(select.having)};
    json = concat(R"({"Paren":)", json, "}");
    if (depth < kMaxTreeDepth) continue;
    CHECK(write_select_statement(select).has_value() == (depth == kMaxTreeDepth));
    CHECK(read_select_statement(select_json("\"having\":" + json)).has_value() == (depth == kMaxTreeDepth));
  }
}

TEST_CASE("tree walks: an item kept as text gives back the call that was written") {
  for (const std::string_view call : {"COUNT(*)", "COUNT(DISTINCT t.a)", "COUNT(NULL)", "COUNT('k')", "COUNT(2.5)",
                                      "SUM(\"2024\")", "LAG(v, 2) OVER (PARTITION BY p)", "f('x', a + b) OVER ()"}) {
    INFO(call);
    const SelectStatement select = parsed_select(concat("SELECT ", call, " ORDER BY ", call));
    const auto* aggregate = select.columns[0].get_if<item::Aggregate>();
    const SqlExpr written = must(parse_expression(call));
    CHECK(written ==
          (aggregate ? call_tree(*aggregate) : window_expression(*select.columns[0].get_if<item::WindowFunction>())));
    const OrderByClause& key = select.order_by[0];
    CHECK(written == (key.expr ? key.expr : aggregate_call_named(key.column)));
  }
}

TEST_CASE("tree walks: a WITH name is found wherever a table can stand") {
  const SqlStatement definition = parsed("SELECT 1 FROM c");
  // `#` is a reference without an alias, `@` one with the alias x; a plain c is hidden.
  for (const std::string_view pattern : {
           "SELECT * FROM # JOIN @ ON EXISTS (SELECT 1 FROM #) JOIN cc ON p WHERE a IN (SELECT a FROM (SELECT a FROM "
           "#) s)",
           "SELECT f((SELECT 1 FROM #)) OVER () FROM t LATERAL VIEW explode((SELECT a FROM @)) e AS v",
           "SELECT 1 UNION SELECT 1 FROM #",
           "UPDATE c SET a = (SELECT 1 FROM #) WHERE b BETWEEN 0 AND (SELECT 1 FROM @)",
           "WITH d AS (SELECT 1 FROM #), c AS (SELECT 1 FROM #), e AS (SELECT 1 FROM c) SELECT 1 FROM c",
           "WITH RECURSIVE C AS (SELECT 1 FROM c) SELECT 1 FROM c",
       }) {
    INFO(pattern);
    const auto filled = [&](std::string_view source, std::string_view alias) {
      std::string sql;
      for (const char letter : pattern) {
        sql += letter == '#' ? concat(source, alias) : letter == '@' ? concat(source, " x") : concat(letter);
      }
      return parsed(sql);
    };
    const size_t references = std::ranges::count(pattern, '#') + std::ranges::count(pattern, '@');
    SqlStatement renamed = filled("C", "");
    SqlStatement inlined = renamed;
    CHECK(count_table_references(renamed, "c") == references);
    CHECK(must(substitute_table_references(renamed, "c", "stored")) == references);
    CHECK(debug_text(renamed) == debug_text(filled("stored", " c")));
    CHECK(must(substitute_table_references(inlined, "c", &definition)) == references);
    CHECK(debug_text(inlined) == debug_text(filled("(SELECT 1 FROM c)", " c")));
  }
  CHECK(count_table_references(parsed("SELECT 1 UNION SELECT 2 ORDER BY (SELECT 1 FROM c)"), "c") == 1);
}

TEST_CASE("tree walks: rewriting keeps the limits of a tree") {
  const auto expand_often = [](std::string_view view) -> Status {
    SqlStatement previous = parsed("SELECT 1");
    for (int round = 0; round < 400; ++round) {
      SqlStatement next = parsed(view);
      TRY(substitute_table_references(next, "v", &previous));
      previous = std::move(next);
    }
    return {};
  };
  CHECK(error_of(expand_often("SELECT * FROM v a, v b")) == "Statement is too large");
  CHECK(error_of(expand_often("SELECT * FROM v")) == "Statement is nested too deeply");
}

}  // namespace
}  // namespace corvane
