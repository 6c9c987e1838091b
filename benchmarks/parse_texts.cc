// Corvane's side of `parser.py`. Takes texts from standard input, one on each line, and prints how many seconds it took
// to turn them into trees and to free those, and how many there were. With `--json` it reads their JSON form instead.
#include <chrono>
#include <iostream>

#include "query/ast/tree_json.h"
#include "query/parser/parser.h"

using namespace corvane;

static Status run(bool from_json) {
  std::vector<std::string> texts;
  for (std::string line; std::getline(std::cin, line);) {
    if (from_json)
      line = TRY(write_select_statement(TRY(parse_statements(line)).at(0).get_if<statement::Select>()->select));
    texts.push_back(std::move(line));
  }

  // The peers run in a process that has its memory already, so the first round is not counted.
  std::chrono::duration<double> seconds;
  size_t trees;
  for (int round = 0; round < 2; ++round) {
    const auto begin = std::chrono::steady_clock::now();
    trees = 0;
    for (const std::string& text : texts) {
      trees += from_json ? !TRY(read_select_statement(text)).columns.empty() : TRY(parse_statements(text)).size();
    }
    seconds = std::chrono::steady_clock::now() - begin;
  }
  std::cout << seconds.count() << ' ' << trees << '\n';
  return {};
}

int main(int count, char** arguments) {
  const Status status = run(count > 1 && arguments[1] == std::string_view("--json"));
  if (!status) std::cerr << status.error().message << '\n';
  return status ? 0 : 1;
}
