// The functions of lists. A list is a text with NUL between its elements.
#include "query/executor/expressions/cast.h"
#include "query/executor/functions/functions.h"
#include "query/executor/functions/list.h"
#include "query/executor/functions/registry.h"

namespace corvane {
namespace {

using Text = std::string_view;

void append_list(std::string& out, std::span<const Text> elements) {
  for (const Text& element : elements) {
    if (&element != elements.data()) out += kElementSeparator;
    out += element;
  }
}

Result<ArrayPtr> list_kernel(const Arguments& arguments) {
  const std::vector<TextCells> columns(arguments.operands.begin(), arguments.operands.end());
  TextWriter writer(arguments);
  for (size_t row = 0; row < arguments.rows; ++row) {
    bool is_first = true;
    for (const TextCells& column : columns) {
      if (column.is_null(row)) continue;
      if (!std::exchange(is_first, false)) writer.text() += kElementSeparator;
      TRY(writer.append(column[row]));
    }
    TRY(writer.end_row());
  }
  return std::move(writer).finish();
}

int64_t size(Text list) { return list.empty() ? 0 : std::ranges::count(list, kElementSeparator) + 1; }

void sorted(std::string& out, Text list) {
  std::vector<Text> elements = split(list, kElementSeparator);
  std::ranges::sort(elements);
  append_list(out, elements);
}

// A start below 1 counts from the end, where 0 lies behind the last element.
void slice(std::string& out, Text list, int64_t start, int64_t length) {
  const std::vector<Text> elements = split(list, kElementSeparator);
  const int64_t count = std::ssize(elements);
  const int64_t first = std::clamp<int64_t>(start >= 1 ? start - 1 : count + start, 0, count);
  append_list(out, std::span(elements).subspan(first, std::clamp<int64_t>(length, 0, count - first)));
}

std::optional<Text> element(Text list, std::optional<int64_t> index) {
  for (uint64_t passed = index.value_or(0); passed > 0; --passed) {
    const size_t end = list.find(kElementSeparator);
    if (end == Text::npos) return {};
    list.remove_prefix(end + 1);
  }
  return list.substr(0, list.find(kElementSeparator));
}

// clang-format off
constexpr FunctionEntry kArrayFunctions[] = {
    {"ARRAY", 0, kMany, "", "t", "", text_from<list_kernel>},
    {"SIZE", 1, 1, "SIZE requires 1 argument", "T", "SIZE requires an array or map value", per_row<size>},
    {"SORT_ARRAY", 1, 1, "SORT_ARRAY requires 1 argument", "T", "SORT_ARRAY requires an array value", per_row<sorted>},
    {"SLICE", 3, 3, "SLICE requires 3 arguments", "TI", "SLICE requires array, integer, integer", per_row<slice>},
};
// clang-format on

}  // namespace

Family array_functions() { return kArrayFunctions; }

Result<NodePtr> array_element(NodePtr array, NodePtr index) {
  if (!is_text(*array)) return invalid_data("Array index requires array expression");
  index = TRY(as_integer(std::move(index), "An array index must be an integer"));
  return apply_per_row<element>({std::move(array), std::move(index)});
}

}  // namespace corvane
