// The functions of JSON. A document is ordinary text; one that is malformed gives NULL or 0, never an error.
#include <cmath>

#include "base/numbers.h"
#include "data/common_type.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/extraction.h"
#include "query/executor/functions/json_members.h"
#include "query/executor/functions/json_scan.h"
#include "query/executor/functions/json_tree.h"
#include "query/executor/functions/list.h"
#include "query/executor/functions/registry.h"

namespace corvane {
namespace {

using Text = std::string_view;
using OptionalText = std::optional<Text>;

// Most often all rows have the same path.
class LastPath {
 public:
  const JsonScanPath& operator()(Text text) {
    if (text.data() != text_.data() || text.size() != text_.size()) path_ = JsonScanPath(text_ = text);
    return path_;
  }

 private:
  Text text_;
  JsonScanPath path_{text_};
};

Result<NodePtr> extract(Call& call) {
  const auto kernel = [](const Arguments& arguments) {
    LastPath parsed;
    return map_rows(arguments, [&](Text document, Text path) { return parsed(path).extract(document); });
  };
  return text_from(call, kernel);
}

Result<NodePtr> array_length(Call& call) {
  const auto kernel = [](const Arguments& arguments) {
    LastPath parsed;
    return map_rows(arguments, [&](Text document, OptionalText path) {
      return count_json_array(parsed(path.value_or(Text())).extract(document).value_or(""));
    });
  };
  return apply_kernel(kernel, arrow::int64(), std::move(call.arguments));
}

Text type_of(OptionalText document) { return json_type_of(document.value_or("")); }
int64_t is_valid(OptionalText document) { return is_json(document.value_or("")); }

Result<arrow::ArrayVector> members_at(const Arguments& arguments, std::span<const Text> paths) {
  const TextCells documents(arguments[0]);
  JsonMembers members(paths);
  std::vector<TextWriter> columns;
  for (size_t path = 0; path < paths.size(); ++path) columns.emplace_back(arguments);
  for (size_t row = 0; row < arguments.rows; ++row) {
    const bool is_null = documents.is_null(row);
    if (!is_null) members.read(documents[row]);
    for (size_t path = 0; path < paths.size(); ++path) {
      if (!is_null && members.append(path, columns[path].text())) {
        TRY(columns[path].end_row());
      } else {
        columns[path].end_null_row();
      }
    }
  }
  arrow::ArrayVector results;
  for (TextWriter& column : columns) results.push_back(std::move(column).finish());
  return results;
}

bool member_at(std::string& out, Text document, Text path) {
  JsonMembers member({&path, 1});
  member.read(document);
  return member.append(0, out);
}

Result<NodePtr> get_object(Call& call) {
  const Value* path = constant_of(call.arguments[1]);
  if (!path || path->is_null()) return per_row<member_at>(call);
  return folded(std::make_shared<ExtractionNode>(call.arguments[0], path->as_bytes(), members_at));
}

bool write_finite(std::string& out, double value) {
  if (std::isfinite(value)) append_float(out, value, FloatStyle::Plain);
  return std::isfinite(value);
}

// The values as JSON text, and NULL for null.
Result<NodePtr> as_json(const Call& call, const NodePtr& value) {
  if (value->type_id() == arrow::Type::DOUBLE) return apply_per_row<write_finite>({value});
  NodePtr text = as_text(value);
  if (!text) return invalid_data(call.name, " cannot take a value of type ", type_name(*value->type()));
  if (is_integer(*value) || value->type_id() == arrow::Type::BOOL) return text;
  return apply_per_row<append_json_string>({std::move(text)}, Effort::Heavy, &call.context.texts);
}

// The operands are JSON text; in an object, keys and values in turn.
template <bool kIsObject>
Result<ArrayPtr> container_kernel(const Arguments& arguments) {
  const std::vector<TextCells> items(arguments.operands.begin(), arguments.operands.end());
  TextWriter writer(arguments);
  std::string& out = writer.text();
  for (size_t row = 0; row < arguments.rows; ++row) {
    out += kIsObject ? '{' : '[';
    for (size_t i = 0; i < items.size(); ++i) {
      const bool is_key = kIsObject && i % 2 == 0;
      const Text item = !items[i].is_null(row) ? items[i][row] : is_key ? "\"null\"" : "null";
      if (i > 0) out += kIsObject && !is_key ? ':' : ',';
      TRY(writer.append(item));
    }
    out += kIsObject ? '}' : ']';
    TRY(writer.end_row());
  }
  return std::move(writer).finish();
}

Result<NodePtr> make_json_array(Call& call) {
  for (NodePtr& argument : call.arguments) argument = TRY(as_json(call, argument));
  return text_from<container_kernel<false>>(call);
}

Result<NodePtr> make_json_object(Call& call) {
  Nodes& arguments = call.arguments;
  if (arguments.size() % 2 != 0)
    return invalid_input("JSON_OBJECT requires even number of arguments (key-value pairs)");
  for (size_t i = 0; i < arguments.size(); ++i) {
    const bool needs_quotes = i % 2 == 0 && (is_number(*arguments[i]) || arguments[i]->type_id() == arrow::Type::BOOL);
    arguments[i] = TRY(as_json(call, arguments[i]));
    if (needs_quotes) arguments[i] = TRY(as_json(call, arguments[i]));
  }
  return text_from<container_kernel<true>>(call);
}

template <JsonChange kChange>
bool modified(std::string& out, Text document, Text path, OptionalText value) {
  return modify_json_document(out, document, path, value.value_or("null"), kChange);
}

template <JsonChange kChange>
Result<NodePtr> put(Call& call) {
  call.arguments[2] = TRY(as_json(call, call.arguments[2]));
  return per_row<modified<kChange>>(call);
}

bool removed(std::string& out, Text document, Text path) {
  return modified<JsonChange::Remove>(out, document, path, "");
}

constexpr Text kPutCount = "{written} requires 3 arguments (json, path, value)";

// clang-format off
constexpr FunctionEntry kJsonFunctions[] = {
    {"GET_JSON_OBJECT", 2, 2, "", "T", "{} requires string arguments", get_object},
    {"JSON_EXTRACT JSON_VALUE", 2, 2, "JSON_EXTRACT requires 2 arguments (json, path)", "t", "", extract},
    {"JSON_ARRAY_LENGTH", 1, 2, "{} requires 1-2 arguments", "tt", "", array_length},
    {"JSON_TYPE", 1, 1, "", "t", "", per_row<type_of>},
    {"JSON_VALID", 1, 1, "", "t", "", per_row<is_valid>},
    {"JSON_ARRAY", 0, kMany, "", "*", "", make_json_array},
    {"JSON_OBJECT", 0, kMany, "", "*", "", make_json_object},
    {"JSON_SET", 3, 3, kPutCount, "tt*", "", put<JsonChange::Set>},
    {"JSON_INSERT", 3, 3, kPutCount, "tt*", "", put<JsonChange::Insert>},
    {"JSON_REPLACE", 3, 3, kPutCount, "tt*", "", put<JsonChange::Replace>},
    {"JSON_REMOVE", 2, 2, "JSON_REMOVE requires 2 arguments (json, path)", "t", "", per_row<removed>},
};
// clang-format on

}  // namespace

Family json_functions() { return kJsonFunctions; }

}  // namespace corvane
