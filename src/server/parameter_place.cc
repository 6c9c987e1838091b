#include "server/parameter_place.h"

#include "base/numbers.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/scope.h"
#include "query/parser/classify.h"
#include "storage/schema.h"

namespace corvane {
namespace {

// A column by its name, or by its position among those that a client can write.
struct ColumnPlace {
  std::string name;
  size_t position = 0;
  std::string source = {};  // by which a condition may qualify the name; a value is stored under the name alone
};

// What stands for the first parameter, the next number for the next one. As a text it can be a limit too.
constexpr int64_t kFirstMark = 9'000'000'000'000'000'000;

// Finds literals that stand for parameters.
class PlaceFinder {
 public:
  explicit PlaceFinder(size_t parameters) : found_(parameters) {}

  void find(const SqlStatement& statement) {
    using namespace statement;
    statement.visit(Overloaded{
        [&](const Insert& insert) { look_in_rows(insert); },
        [&](const InsertOnConflict& insert) { look_in_rows(insert); },
        [&](const InsertSelect& insert) {
          const auto* query = insert.query->get_if<Select>();
          if (query) look_in_items(insert, query->select.columns);
        },
        [&](const Update& update) {
          table_ = update.table;
          for (const auto& [column, value] : update.assignments) note(value, {column});
          if (update.where_clause) look_in(*update.where_clause, table_);
        },
        [&](const Delete& deletion) {
          table_ = deletion.table;
          if (deletion.where_clause) look_in(*deletion.where_clause, table_);
        },
        [&](const Select& query) {
          const auto* source = query.select.from ? query.select.from->get_if<from::Table>() : nullptr;
          if (!source || !query.select.joins.empty()) return;
          table_ = source->table;
          if (query.select.where_clause) look_in(*query.select.where_clause, source->alias.value_or(source->table));
        },
        [&](const Cte& entry) {
          find(*entry.main);
          if (equals_ignoring_case(entry.name, table_)) table_.clear();  // it hides the table
        },
        [](const auto&) {},
    });
  }

  const std::string& table() const { return table_; }
  const std::vector<std::optional<ColumnPlace>>& found() const { return found_; }

 private:
  void note(const Value& value, const ColumnPlace& place) {
    const std::optional<int64_t> mark = value.is_untyped() ? parse_integer(value.as_bytes()) : std::nullopt;
    if (mark >= kFirstMark && *mark - kFirstMark < std::ssize(found_)) found_[*mark - kFirstMark] = place;
  }
  void note(const SqlExpr& node, const ColumnPlace& place) {
    if (const auto* literal = node.get_if<expr::Literal>()) note(literal->value, place);
  }
  void look_in_rows(const auto& insert) {
    table_ = insert.table;
    for (const auto& row : insert.values) {
      for (size_t i = 0; i < row.size(); ++i) {
        const auto* cell = row[i].template get_if<cell::Value>();
        if (cell) note(cell->value, target(insert, i));
      }
    }
  }
  void look_in_items(const statement::InsertSelect& insert, std::span<const SelectColumn> items) {
    table_ = insert.table;
    for (size_t i = 0; i < items.size() && !is_star(items[i]); ++i) {
      if (const auto* item = items[i].get_if<item::Expression>()) note(item->expr, target(insert, i));
    }
  }
  // The column that gets the value at `position`.
  static ColumnPlace target(const auto& insert, size_t position) {
    const bool is_named = insert.columns && position < insert.columns->size();
    return {is_named ? (*insert.columns)[position] : "", position};
  }
  void look_in(const SqlExpr& node, const std::string& source) {
    if (const auto* comparison = node.get_if<expr::BinaryOp>()) {
      if (const auto* left = comparison->left->get_if<expr::Column>())
        note(*comparison->right, {left->name, 0, source});
      if (const auto* right = comparison->right->get_if<expr::Column>())
        note(*comparison->left, {right->name, 0, source});
    } else if (const auto* range = node.get_if<expr::Between>()) {
      for (const SqlExpr* bound : {&*range->low, &*range->high}) note(*bound, {range->column, 0, source});
    } else if (const auto* list = node.get_if<expr::In>()) {
      for (const Value& value : list->values) note(value, {list->column, 0, source});
    }
    for_each_child(node, [&](const SqlExpr& child) { look_in(child, source); });
  }

  std::string table_;
  std::vector<std::optional<ColumnPlace>> found_;
};

WireType type_at(const ColumnPlace& place, const arrow::Schema& table) {
  const Scope scope(place.source, table);
  const std::vector<ScopeColumn>& columns = scope.columns();
  const ScopeColumn* column = place.name.empty() ? nullptr : scope.find(place.name);
  if (place.name.empty()) {
    size_t position = place.position;
    for (size_t i = 0; i < columns.size() && !column; ++i) {
      if (columns[i].name != kIdColumn && position-- == 0) column = &columns[i];
    }
  }
  const WireType type = column ? wire_type_of(*column->type) : WireType::Unknown;
  return type == WireType::Varchar ? WireType::Unknown : type;
}

}  // namespace

std::vector<WireType> typed_by_places(const ClientStatement& statement, Session& session) {
  std::vector<WireType> types = statement.types;
  if (statement.tokens.empty() || std::ranges::count(types, WireType::Unknown) == 0) return types;
  std::vector<Value> marks(types.size());
  for (size_t i = 0; i < types.size(); ++i) {
    if (types[i] == WireType::Unknown) marks[i] = Value::untyped(std::to_string(kFirstMark + i));
  }
  const Result<SqlStatement> tree = parse_sql(statement, marks);
  if (!tree) return types;
  PlaceFinder finder(types.size());
  finder.find(*tree);
  const SqlStatement all = statement::Select{{.columns = {item::All()}, .from = from::Table{finder.table()}}};
  const Result<SchemaPtr> table = session.describe(all);
  for (size_t i = 0; table && i < types.size(); ++i) {
    if (const auto& place = finder.found()[i]) types[i] = type_at(*place, **table);
  }
  return types;
}

}  // namespace corvane
