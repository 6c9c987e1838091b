// Prints the syntax tree of each SQL statement on standard input.
//
//   echo 'SELECT a + b * c AS v FROM t' | show_tree
//   echo 'SELECT a FROM t' | show_tree --json | show_tree --from-json
#include <iostream>
#include <iterator>

#include "query/ast/tree_json.h"
#include "query/ast/tree_text.h"
#include "query/parser/parser.h"

using namespace corvane;

static Status show(std::string_view option, const std::string& input) {
  if (option == "--from-json") {
    std::cout << debug_text(TRY(read_select_statement(input))) << '\n';
    return {};
  }
  if (!option.empty() && option != "--json") return invalid_input("usage: show_tree [--json | --from-json]");
  for (const SqlStatement& statement : TRY(parse_statements(input))) {
    if (option.empty()) {
      std::cout << debug_text(statement) << '\n';
    } else if (const auto* query = statement.get_if<statement::Select>()) {
      std::cout << TRY(write_select_statement(query->select)) << '\n';
    } else {
      return invalid_input("--json takes one SELECT");
    }
  }
  return {};
}

int main(int count, char** arguments) {
  const Status status = show(count > 1 ? arguments[1] : "", std::string(std::istreambuf_iterator(std::cin), {}));
  if (!status) std::cout << status.error().message << '\n';
  return status ? 0 : 1;
}
