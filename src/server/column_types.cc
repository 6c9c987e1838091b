#include "server/column_types.h"

#include "base/numbers.h"
#include "query/executor/context/table_names.h"
#include "query/executor/dml/new_rows.h"

namespace corvane {
namespace {

std::optional<bool> parse_boolean(std::string_view text) {
  const auto is_one_of = [&](std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return equals_ignoring_case(word, text); });
  };
  if (is_one_of({"true", "t", "1"})) return true;
  if (is_one_of({"false", "f", "0"})) return false;
  return std::nullopt;
}

class ColumnTypes {
 public:
  ColumnTypes(std::span<const ClientValue> constants, const FileSchema& schema) : schema_(schema) {
    for (const ClientValue& constant : constants) {
      if (constant.is_untyped) texts_.insert(constant.value.as_bytes());
    }
  }

  void adopt(const std::optional<Names>& listed, InsertRows& rows) const {
    const Result<Names> targets = target_columns(schema_, listed);
    if (!targets) return;
    for (std::vector<InsertValue>& row : rows) {
      for (size_t i = 0; i < std::min(row.size(), targets->size()); ++i) {
        if (auto* cell = row[i].get_if<cell::Value>()) adopt((*targets)[i], cell->value);
      }
    }
  }

  void adopt(Assignments& assignments) const {
    for (auto& [column, expression] : assignments) {
      if (auto* literal = expression.get_if<expr::Literal>()) adopt(column, literal->value);
    }
  }

 private:
  void adopt(const std::string& column, Value& value) const {
    const auto position = schema_.column_index(column);
    if (!position || value.kind() != ValueKind::String || !texts_.contains(value.as_bytes())) return;
    const std::string& text = value.as_bytes();
    switch (info(schema_.columns[*position].type).arrow_id) {
      case arrow::Type::INT64:
        if (const auto integer = parse_integer(text)) value = Value::int64(*integer);
        break;
      case arrow::Type::DOUBLE:
        if (const auto number = parse_float(text)) value = Value::float64(*number);
        break;
      case arrow::Type::BOOL:
        if (const auto boolean = parse_boolean(text)) value = Value::boolean(*boolean);
        break;
      default:
        break;
    }
  }

  const FileSchema& schema_;
  std::unordered_set<std::string_view> texts_;
};

}  // namespace

void adopt_column_types(SqlStatement& statement, std::span<const ClientValue> constants, const SessionState& state) {
  if (std::ranges::none_of(constants, &ClientValue::is_untyped)) return;
  const auto adopt = [&](const std::string& table, auto&&... places) {
    const Result<TablePtr> found = resolve_table(table, state);
    const Result<SnapshotPtr> snapshot = found ? (*found)->snapshot() : Failure(found.error());
    if (snapshot) (ColumnTypes(constants, *(*snapshot)->schema()).adopt(places...));
  };
  if (auto* insert = statement.get_if<statement::Insert>()) {
    adopt(insert->table, insert->columns, insert->values);
  } else if (auto* upsert = statement.get_if<statement::InsertOnConflict>()) {
    adopt(upsert->table, upsert->columns, upsert->values);
    if (upsert->do_update) adopt(upsert->table, *upsert->do_update);
  } else if (auto* update = statement.get_if<statement::Update>()) {
    adopt(update->table, update->assignments);
  }
}

}  // namespace corvane
