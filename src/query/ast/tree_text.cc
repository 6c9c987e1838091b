#include "query/ast/tree_text.h"

#include "base/numbers.h"
#include "base/text.h"
#include "query/ast/tree_fields.h"

namespace corvane {
namespace {

// Little of it is inlined, to keep the frames of the recursion small.
class DebugWriter {
 public:
  explicit DebugWriter(std::string& out) : out_(out) {}

  void write(const std::string& text) { append_debug_string(out_, text); }
  void write(bool truth) { add(truth ? "true" : "false"); }
  void write(int64_t number) { append_integer(out_, number); }
  void write(uint64_t number) { append_text(out_, number); }
  void write(double number) { append_float(out_, number, FloatStyle::Debug); }
  [[gnu::noinline]] void write(const Value& value) { add(value.debug_text()); }
  void write(const ResolvedField auto&) { add(".."); }
  void write(const BoxField auto& box) { write(*box); }

  template <class Enum>
  requires std::is_enum_v<Enum>
  void write(Enum member) { add(kEnumNames<Enum>[static_cast<size_t>(member)]); }

  [[gnu::noinline]] void write(const OptionalField auto& optional) {
    if (!optional) return add("None");
    add("Some(");
    write(*optional);
    add(")");
  }

  void write(const PairField auto& pair) {
    add("(");
    write(pair.first);
    add(", ");
    write(pair.second);
    add(")");
  }

  [[gnu::noinline]] void write(const ListField auto& list) {
    add("[");
    for (const auto& element : list) {
      if (&element != list.data()) add(", ");
      write(element);
    }
    add("]");
  }

  void write(const TreeChoice auto& choice) {
    choice.visit([this](const auto& node) { write(node); });
  }

  template <TreeNode Node>
  [[gnu::noinline]] void write(const Node& node) {
    add(Node::kName);
    if constexpr (Node::kShape == NodeShape::Wrapper) {
      if (is_written_as_unit(node)) return;
      add("(");
      write(wrapped(node));
      add(")");
    } else if constexpr (Node::kShape == NodeShape::Record) {
      for_each_field(node, [&]<class Field>(std::string_view name, const Field& field) {
        if constexpr (ExtraField<Field>) {
          if (!field) return;
        }
        add_field_name(name, name == Node::kFieldNames[0]);
        write(field);
      });
      add(" }");
    }
  }

 private:
  [[gnu::noinline]] void add(std::string_view text) { out_ += text; }
  [[gnu::noinline]] void add_field_name(std::string_view name, bool first) {
    out_.append(first ? " { " : ", ").append(name).append(": ");
  }

  std::string& out_;
};

std::string debug_text_of(const auto& node) {
  std::string out;
  DebugWriter(out).write(node);
  return out;
}

char sign_of(BinaryOperator op) {
  return op < BinaryOperator::Add ? '?' : "+-*/%"[static_cast<size_t>(op) - static_cast<size_t>(BinaryOperator::Add)];
}

void append_display_name(std::string& out, const SqlExpr& expression) {
  if (const auto* column = expression.get_if<expr::Column>()) {
    out += column->name;
  } else if (const auto* literal = expression.get_if<expr::Literal>()) {
    DebugWriter(out).write(literal->value);
  } else if (const auto* binary = expression.get_if<expr::BinaryOp>()) {
    append_display_name(out, *binary->left);
    out += {' ', sign_of(binary->op), ' '};
    append_display_name(out, *binary->right);
  } else if (const auto* call = expression.get_if<expr::Function>()) {
    (out += ascii_upper(call->name)) += '(';
    for (const SqlExpr& argument : call->args)
      append_display_name(out += &argument == &call->args[0] ? "" : ", ", argument);
    out += ')';
  } else if (const auto* cast = expression.get_if<expr::Cast>()) {
    append_display_name(out += "CAST(", *cast->expr);
    out.append(" AS ").append(name_of(cast->data_type)).append(")");
  } else if (const auto* paren = expression.get_if<expr::Paren>()) {
    append_display_name(out += '(', *paren->inner);
    out += ')';
  } else {
    DebugWriter(out).write(expression);
  }
}

}  // namespace

std::string debug_text(const SqlExpr& expression) { return debug_text_of(expression); }
std::string debug_text(const SelectStatement& select) { return debug_text_of(select); }
std::string debug_text(const SqlStatement& statement) { return debug_text_of(statement); }

std::string expr_display_name(const SqlExpr& expression) {
  std::string out;
  append_display_name(out, expression);
  return out;
}

}  // namespace corvane
