// Runs `grammar_cases.txt`, and the texts that are too large for it.
#include <pthread.h>

#include <fstream>

#include "query/ast/tree_json.h"
#include "query/ast/tree_text.h"
#include "query/ast/tree_walk.h"
#include "query/parser/parser.h"
#include "testing.h"

namespace corvane {
namespace {

// Without the fields that are None, false or empty.
std::string shortened(std::string text) {
  for (const std::string_view blank : {": None", ": false", ": []"}) {
    for (size_t at; (at = text.find(blank)) != text.npos;) {
      const size_t space = text.rfind(' ', at);
      const size_t end = at + blank.size();
      const size_t begin = space - (text[end] != ',' && text[space - 1] == ',');
      text.erase(begin, end + (text[end] == ',') - begin);
    }
  }
  return text;
}

void check_json_round_trip(const SqlStatement& statement) {
  SelectStatement select;  // any statement can stand where a subquery does
  select.from = from::Subquery{statement, "s"};
  CHECK(must(read_select_statement(must(write_select_statement(select)))) == select);
}

Result<std::string> outcome_of(const std::string& text) {
  if (text.starts_with("? ")) {
    const SqlExpr expression = TRY(parse_expression(text.substr(2)));
    check_json_round_trip(statement::Delete{"t", expression});
    return debug_text(expression);
  }
  if (text.starts_with("= ")) {
    const std::string tree = TRY(outcome_of("CREATE TABLE t (a INT DEFAULT " + text.substr(2) + ")"));
    const size_t begin = tree.find("Default");
    return tree.substr(begin, tree.find(']') - begin);
  }
  Names trees;
  for (const SqlStatement& statement : TRY(parse_statements(text))) {
    check_json_round_trip(statement);
    trees.push_back(debug_text(statement));
  }
  return trees.empty() ? "nothing" : join(trees, "; ");
}

TEST_CASE("grammar: the cases") {
  constexpr std::string_view kArrow = "  => ";
  constexpr std::string_view kErrorPrefix = "Query parse error: ";
  std::ifstream file("tests/cpp/grammar_cases.txt");
  REQUIRE(file);
  Names lines;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with(kArrow)) {
      const std::string text = join(std::exchange(lines, {}), "\n");
      const Result<std::string> outcome = outcome_of(text);
      INFO(text);
      const std::string expected = line.substr(kArrow.size());
      if (outcome) {
        CHECK(shortened(*outcome) == expected);
      } else {
        CHECK(outcome.error().message == concat(kErrorPrefix, expected));
      }
    } else if (!line.empty() && line[0] != '#') {
      lines.push_back(line);
    }
  }
}

std::string times(size_t count, std::string_view text) {
  std::string out;
  while (count-- > 0) out += text;
  return out;
}

std::string nested(size_t count, std::string_view before, std::string_view core, std::string_view after) {
  return concat(times(count, before), core, times(count, after));
}

// With the 4 MB that the threads of the pool have, where the main one has 8. Guarded frames are far larger.
void on_worker_stack(FunctionRef<void()> work) {
#ifdef __SANITIZE_ADDRESS__
  constexpr size_t kStack = 64 << 20;
#else
  constexpr size_t kStack = 4 << 20;
#endif
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStack);
  pthread_t thread;
  const auto run = [](void* argument) -> void* { return (*static_cast<FunctionRef<void()>*>(argument))(), nullptr; };
  REQUIRE(pthread_create(&thread, &attributes, run, &work) == 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

TEST_CASE("grammar: the deepest tree of each shape can be copied, printed, walked and stored") {
  struct Shape {
    std::string_view head, before, core, after;
    size_t levels;  // for each repetition
  };
  const Shape shapes[] = {
      {"SELECT ", "(", "1", ")", 1},
      {"SELECT ", "f(", "1", ")", 1},
      {"SELECT ", "SUM(", "1", ")", 1},
      {"SELECT ", "a OR f(", "1", ")", 2},
      {"SELECT ", "NOT ", "a", "", 1},
      {"SELECT ", "", "a", " + 1", 1},
      {"SELECT ", "", "f(a)", "[1]", 1},
      {"SELECT ", "(", "a", " + 1 + 1)", 3},
      {"SELECT ", "(", "a", " OR b OR c)", 3},
      {"SELECT ", "CASE WHEN a THEN ", "1", " END", 1},
      {"SELECT ", "CASE a WHEN ", "1", " THEN 1 END", 2},
      {"SELECT ", "(SELECT ", "1", ")", 2},
      {"SELECT * WHERE ", "a IN (SELECT * WHERE ", "b", ")", 2},
      {"SELECT * FROM ", "(SELECT * FROM ", "t", ") s", 3},
      {"SELECT *", " UNION SELECT *", "", "", 1},
      {"", "EXPLAIN ", "SELECT 1", "", 1},
      {"", "WITH a AS (", "SELECT 1", ") SELECT 1", 1},
      {"WITH ", "a AS (SELECT 1), ", "b AS (SELECT 1) SELECT 1", "", 1},
      {"CREATE TABLE t (a INT DEFAULT ", "- ", "1)", "", 1},
  };
  on_worker_stack([&] {
    for (const Shape& shape : shapes) {
      INFO(shape.head, shape.before, shape.core, shape.after);
      const auto parse = [&](size_t count) {
        return parse_statements(concat(shape.head, nested(count, shape.before, shape.core, shape.after)));
      };
      CHECK(error_of(parse(100'000)).contains("Statement is nested too deeply"));
      CHECK(error_of(parse(kMaxTreeDepth / shape.levels + 1)).contains("Statement is nested too deeply"));
      const Result<std::vector<SqlStatement>> trees = parse((kMaxTreeDepth - 6) / shape.levels);
      CHECK(error_of(trees) == "no error");
      if (!trees) continue;
      const SqlStatement& deep = trees->at(0);
      CHECK(measure(&deep).depth <= kMaxTreeDepth);
      CHECK(debug_text(SqlStatement(deep)) == debug_text(deep));
      CHECK(count_table_references(deep, "u") == 0);
      check_json_round_trip(deep);
    }
  });
}

TEST_CASE("grammar: long chains of AND and OR are balanced, in their order") {
  const auto chain = [](size_t operators) {
    std::string text = "c0";
    for (size_t term = 1; term <= operators; ++term) text += concat(" OR c", term);
    return must(parse_expression(text));
  };
  const SqlExpr leaning = chain(64);
  CHECK(measure(&leaning).depth == 65);
  const SqlExpr balanced = chain(199'999);
  CHECK(measure(&balanced).depth == 19);
  Names columns;
  const std::function<void(const SqlExpr&)> collect = [&](const SqlExpr& node) {
    if (const auto* column = node.get_if<expr::Column>()) columns.push_back(column->name);
    for_each_child(node, collect);
  };
  collect(balanced);
  REQUIRE(columns.size() == 200'000);
  CHECK(std::ranges::all_of(columns,
                            [term = 0](const std::string& name) mutable { return name == concat("c", term++); }));
}

TEST_CASE("grammar: a short text cannot grow into a huge tree") {
  const std::string megabyte(1 << 20, 'x');
  for (const std::string& text : {
           "SELECT " + nested(60, "(", "a", ") BETWEEN 1 AND 2"),
           "SELECT " + nested(60, "CASE ", "a", " WHEN 1 THEN 1 WHEN 2 THEN 2 END"),
           "SELECT " + nested(10, "(", "'" + megabyte + "'", ") BETWEEN 1 AND 2"),
           "SELECT * LATERAL VIEW json_tuple(f(" + times(500, "a, ") + "a)" + times(500, ", 'k'") + ") s AS x",
           "SELECT 1 " + nested(60, "ORDER BY (SELECT 1 ", "", ")"),
           "SELECT " + nested(60, "1 + f() OVER (ORDER BY (SELECT ", "1", "))"),
           "SELECT 1 GROUP BY a" + times(70, ", a") + " WITH CUBE",
           "SELECT 1 GROUP BY a" + times(5000, ", a") + " WITH ROLLUP",
           "SELECT stack(900" + times(900, ", 1") + ") AS (" + megabyte + ")",
           "FROM " + megabyte + times(900, " INSERT OVERWRITE a SELECT 1"),
       }) {
    INFO(text.substr(0, 60));
    CHECK(error_of(parse_statements(text)).contains("Statement is too large"));
  }
  CHECK(error_of(parse_statements(times(10, megabyte))).contains("Expected SQL statement (near"));
}

}  // namespace
}  // namespace corvane
