#include <cmath>

#include "base/numbers.h"
#include "query/ast/tree_fields.h"
#include "query/ast/tree_json.h"
#include "query/ast/tree_walk.h"

namespace corvane {
namespace {

class JsonWriter {
 public:
  Result<std::string> finish() && {
    if (!problem_.empty()) return invalid_data(problem_);
    return std::move(out_);
  }

  [[gnu::noinline]] void add(std::string_view text) { out_ += text; }
  // Begins an object, or goes on with it.
  [[gnu::noinline]] void add_key(std::string_view key, bool first) {
    append_json_string(out_ += first ? '{' : ',', key);
    out_ += ':';
  }

  // Not inlined, to keep the frames of the recursion small.
  template <class Field>
  [[gnu::noinline]] void write(const Field& field) {
    if ((depth_ += TreeLevel<Field>) > kMaxTreeDepth) {
      problem_ = "Statement is nested too deeply";
    } else {
      write_content(field);
    }
    depth_ -= TreeLevel<Field>;
  }

 private:
  void write_content(std::string_view text) { append_json_string(out_, text); }
  void write_content(bool truth) { add(truth ? "true" : "false"); }
  void write_content(int64_t number) { append_integer(out_, number); }
  void write_content(uint64_t number) { append_text(out_, number); }
  void write_content(const BoxField auto& box) { write(*box); }

  void write_content(double number) {
    check_finite(number);
    append_float(out_, number, FloatStyle::Json);
  }

  void write_content(const Value& value) {
    check_value(value, depth_);
    if (problem_.empty()) value.serialize_json(out_);
  }

  template <class Enum>
  requires std::is_enum_v<Enum>
  void write_content(Enum member) { write_content(kEnumNames<Enum>[static_cast<size_t>(member)]); }

  void write_content(const OptionalField auto& optional) { optional ? write(*optional) : add("null"); }

  void write_content(const PairField auto& pair) {
    add("[");
    write(pair.first);
    add(",");
    write(pair.second);
    add("]");
  }

  void write_content(const ListField auto& list) {
    add("[");
    for (const auto& element : list) {
      if (&element != list.data()) add(",");
      write(element);
    }
    add("]");
  }

  void write_content(const TreeChoice auto& choice) {
    choice.visit([this]<class Node>(const Node& node) {
      if (is_written_as_unit(node)) return write_content(Node::kName);
      if constexpr (std::same_as<Node, item::All>) return write_content(SelectColumn(item::Column{*node.table + ".*"}));
      add_key(Node::kName, true);
      if constexpr (Node::kShape == NodeShape::Wrapper) write(wrapped(node));
      if constexpr (Node::kShape == NodeShape::Record) write(node);
      add("}");
    });
  }

  template <TreeNode Node>
  void write_content(const Node& record) {
    for_each_field(record, [this]<class Field>(std::string_view name, const Field& field) {
      if constexpr (ResolvedField<Field>) {
        add("{");  // the only field of its node
      } else {
        if constexpr (ExtraField<Field>) {
          if (!field) return;
        }
        add_key(name, name == Node::kFieldNames[0]);
        write(field);
      }
    });
    add("}");
  }

  void check_finite(double number) {
    if (!std::isfinite(number)) problem_ = "A number that is not finite cannot be stored";
  }

  // Each array inside a constant is one more level.
  void check_value(const Value& value, size_t depth) {
    if (value.is_float()) check_finite(value.as_float64());
    if (value.kind() != ValueKind::Array) return;
    if (depth == kMaxTreeDepth) {
      problem_ = "Statement is nested too deeply";
    } else {
      for (const Value& element : value.as_array()) check_value(element, depth + 1);
    }
  }

  std::string out_;
  size_t depth_ = 0;
  std::string_view problem_;
};

}  // namespace

Result<std::string> write_select_statement(const SelectStatement& select) {
  JsonWriter writer;
  writer.write(select);
  return std::move(writer).finish();
}

Result<std::string> write_view_catalog(const ViewMap& views) {
  JsonWriter writer;
  writer.add_key("views", true);
  for (const auto& [name, select] : views) {
    writer.add_key(name, name == views.begin()->first);
    writer.write(select);
  }
  writer.add(views.empty() ? "{}" : "}");

  std::vector<uint64_t> untyped;
  uint64_t place = 0;
  for (const auto& [name, select] : views) {
    for_each_value(select, [&](const Value& value) {
      if (value.is_untyped()) untyped.push_back(place);
      ++place;
    });
  }
  if (!untyped.empty()) {
    writer.add_key("untyped", false);
    writer.write(untyped);
  }
  writer.add("}");
  return std::move(writer).finish();
}

}  // namespace corvane
