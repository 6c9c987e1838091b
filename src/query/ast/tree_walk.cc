#include "query/ast/tree_walk.h"

#include "query/ast/tree_calls.h"
#include "query/ast/tree_fields.h"

namespace corvane {
namespace {

// Looks through the fields of one node, down to its children. `Sink` is told of `child(pointer)`, of `text(string)` and
// of each `element()` of a list.
template <class Sink>
struct FieldWalk {
  template <class Field>
  void field(const Field& value) const {
    if constexpr (TreeLevel<Field>) {
      sink.child(&value);
    } else {
      inside(value);
    }
  }

  void inside(const TreeChoice auto& choice) const {
    choice.visit([this](const auto& node) { inside(node); });
  }

  // Inlined, all kinds of node would share one frame, and each level of a walk would pay for it.
  [[gnu::noinline]] void inside(const TreeNode auto& node) const {
    std::apply([&](const auto&... members) { (field(members), ...); }, node.tied());
  }

  template <class Field>
  void inside(const Field& value) const {
    if constexpr (ListField<Field>) {
      for (const auto& element : value) {
        if constexpr (!TreeLevel<typename Field::value_type>) sink.element();
        field(element);
      }
    } else if constexpr (PairField<Field>) {
      field(value.first);
      field(value.second);
    } else if constexpr (OptionalField<Field>) {
      if (value) field(*value);
    } else if constexpr (BoxField<Field>) {
      field(*value);
    } else if constexpr (std::same_as<Field, std::string>) {
      sink.text(value);
    } else if constexpr (std::same_as<Field, Value>) {
      if (const auto* bytes = std::get_if<std::string>(&value.payload())) sink.text(*bytes);
    }
  }

  Sink& sink;
};

void walk_fields(NodePointer node, auto& sink) {
  std::visit([&](const auto* pointer) { FieldWalk<std::remove_reference_t<decltype(sink)>>{sink}.inside(*pointer); },
             node);
}

// Visits each named table that no WITH entry hides, with the depth at which it stands.
template <class Item>
class TableWalk {
 public:
  explicit TableWalk(FunctionRef<void(Item&, size_t depth)> visit) : visit_(visit) {}

  template <class Node>
  requires TreeLevel<std::remove_const_t<Node>>
  void operator()(Node& node) {
    ++depth_;
    if (!handle(node)) for_each_child(node, *this);
    --depth_;
  }

 private:
  bool handle(auto&) { return false; }

  bool handle(Item& item) {
    const auto* table = item.template get_if<from::Table>();
    if (!table) return false;
    const auto hides = [&](std::string_view name) { return equals_ignoring_case(name, table->table); };
    if (std::ranges::none_of(hidden_, hides)) visit_(item, depth_);
    return true;
  }

  // An entry is visible in what follows it, and in itself only when it is recursive.
  bool handle(std::conditional_t<std::is_const_v<Item>, const SqlStatement, SqlStatement>& statement) {
    auto* entry = statement.template get_if<statement::Cte>();
    if (!entry) return false;
    if (!entry->recursive) (*this)(*entry->body);
    hidden_.push_back(entry->name);
    if (entry->recursive) (*this)(*entry->body);
    (*this)(*entry->main);
    hidden_.pop_back();
    return true;
  }

  FunctionRef<void(Item&, size_t depth)> visit_;
  std::vector<std::string_view> hidden_;
  size_t depth_ = 0;
};

// Replaces the table at `depth`, if `resolve` says so, and counts what that adds.
Status rewrite_table(FromItem& item, size_t depth, TableResolver resolve, size_t& added_nodes) {
  const from::Table& table = *item.get_if<from::Table>();
  const std::optional<TableReplacement> replacement = TRY(resolve(table.table));
  if (!replacement) return {};
  std::string alias = table.alias.value_or(replacement->alias);
  if (const auto* name = std::get_if<std::string>(&replacement->source)) {
    item = from::Table{*name, std::move(alias)};
    return {};
  }
  const SqlStatement& query = *std::get<const SqlStatement*>(replacement->source);
  const TreeSize size = measure(&query);
  if (depth + size.depth > kMaxTreeDepth) return invalid_input("Statement is nested too deeply");
  if ((added_nodes += size.nodes) > kMaxCopiedNodes) return invalid_input("Statement is too large");
  item = from::Subquery{query, std::move(alias)};
  return {};
}

void add_conjuncts(const SqlExpr& condition, bool open_parentheses, std::vector<const SqlExpr*>& conjuncts) {
  const SqlExpr& chain = open_parentheses ? without_parentheses(condition) : condition;
  const auto* both = chain.get_if<expr::BinaryOp>();
  if (!both || both->op != BinaryOperator::And) return conjuncts.push_back(&condition);
  add_conjuncts(*both->left, open_parentheses, conjuncts);
  add_conjuncts(*both->right, open_parentheses, conjuncts);
}

}  // namespace

void for_each_child_pointer(NodePointer node, FunctionRef<void(NodePointer)> visit) {
  struct {
    FunctionRef<void(NodePointer)> child;
    void text(const std::string&) {}
    void element() {}
  } sink{visit};
  walk_fields(node, sink);
}

TreeSize measure(NodePointer node) {
  struct {
    void child(NodePointer pointer) {
      const TreeSize below = measure(pointer);
      size.nodes += below.nodes;
      size.depth = std::max(size.depth, below.depth + 1);
    }
    void text(const std::string& text) { size.nodes += text.size() / kBytesPerNode; }
    void element() { ++size.nodes; }
    TreeSize size{.nodes = 1, .depth = 1};
  } sink;
  walk_fields(node, sink);
  return sink.size;
}

const SqlExpr& without_parentheses(const SqlExpr& expression) {
  const auto* parentheses = expression.get_if<expr::Paren>();
  return parentheses ? without_parentheses(*parentheses->inner) : expression;
}

std::vector<const SqlExpr*> conjuncts_of(const SqlExpr& condition, bool open_parentheses) {
  std::vector<const SqlExpr*> conjuncts;
  add_conjuncts(condition, open_parentheses, conjuncts);
  return conjuncts;
}

Status rewrite_table_sources(SqlStatement& statement, TableResolver resolve) {
  Status status;
  size_t added_nodes = 0;
  const auto rewrite = [&](FromItem& item, size_t depth) {
    if (status) status = rewrite_table(item, depth, resolve, added_nodes);
  };
  TableWalk<FromItem>{rewrite}(statement);
  return status;
}

const std::string* column_named_by(const SqlExpr& node) {
  return node.visit([]<class Kind>(const Kind& node) -> const std::string* {
    if constexpr (std::same_as<Kind, expr::Column>) return &node.name;
    if constexpr (requires { node.column; }) return &node.column;
    return nullptr;
  });
}

std::optional<std::set<std::string>> column_names_in(NodePointer node) {
  struct {
    void child(NodePointer pointer) {
      if (!names) return;
      std::optional<std::set<std::string>> below = column_names_in(pointer);
      below ? names->merge(*below) : names.reset();
    }
    void text(const std::string& text) {
      if (!names) return;
      names->insert(text);
      for (size_t dot = text.find('.'); dot != text.npos; dot = text.find('.', dot + 1))
        names->insert(text.substr(dot + 1));
      // ORDER BY keeps an aggregate as its text alone.
      if (const std::optional<SqlExpr> call = aggregate_call_named(text)) {
        for (const SqlExpr& argument : call->get_if<expr::Function>()->args) {
          if (const auto* column = argument.get_if<expr::Column>()) this->text(column->name);
        }
      }
    }
    void element() {}
    std::optional<std::set<std::string>> names{std::in_place};
  } sink;
  const auto* const* select = std::get_if<const SelectStatement*>(&node);
  if (select && std::ranges::any_of((*select)->columns, is_star)) return std::nullopt;
  walk_fields(node, sink);
  return std::move(sink.names);
}

size_t count_table_references(const SqlStatement& statement, std::string_view name) {
  size_t references = 0;
  const auto count = [&](const FromItem& item, size_t) {
    references += equals_ignoring_case(item.get_if<from::Table>()->table, name);
  };
  TableWalk<const FromItem>{count}(statement);
  return references;
}

Result<size_t> substitute_table_references(SqlStatement& statement, const std::string& name,
                                           const std::variant<std::string, const SqlStatement*>& source) {
  size_t references = 0;
  TRY(rewrite_table_sources(statement, [&](const std::string& table) -> Result<std::optional<TableReplacement>> {
    if (!equals_ignoring_case(table, name)) return std::nullopt;
    ++references;
    return TableReplacement{source, name};
  }));
  return references;
}

}  // namespace corvane
