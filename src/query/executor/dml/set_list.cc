#include "query/executor/dml/set_list.h"

#include "base/bytes.h"
#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/scope.h"
#include "storage/rows/column_batch.h"

namespace corvane {
namespace {

// A literal: a value, a number with its sign, or a vector.
std::optional<Value> constant_of(const SqlExpr& expression) {
  if (const auto* literal = expression.get_if<expr::Literal>()) return literal->value;
  if (const auto* vector = expression.get_if<expr::ArrayLiteral>()) {
    ByteWriter floats;
    for (const double number : vector->values) floats.write<float>(static_cast<float>(number));
    return Value::binary(std::string(as_text(floats.view())));
  }
  const auto* sign = expression.get_if<expr::UnaryOp>();
  if (!sign || sign->op != UnaryOperator::Minus) return std::nullopt;
  const std::optional<Value> number = constant_of(without_parentheses(*sign->expr));
  return number ? negated(*number) : std::nullopt;
}

// The one row of `constant`, so many times. Joining copies of a piece is work for all cores.
Result<ArrayPtr> repeated(const ArrayPtr& constant, size_t rows) {
  const ArrayPtr piece = TRY(take(constant, Selection(std::min<size_t>(rows, kBatchRows), 0)));
  arrow::ArrayVector pieces;
  for (size_t left = rows; left > 0; left -= pieces.back()->length()) pieces.push_back(piece->Slice(0, left));
  return concatenate(constant->type(), pieces);
}

}  // namespace

Status SetList::add_copy(size_t target, const std::string& reference, const Scope& stored, ColumnFinder* proposed) {
  if (proposed && (reference.starts_with("EXCLUDED.") || reference.starts_with("excluded."))) {
    if (const auto column = proposed->find(reference.substr(reference.find('.') + 1))) {
      copies_.push_back({target, true, *column});
      return {};
    }
  }
  const ScopeColumn* column = stored.find(reference);
  if (!column) return not_found("Column '", reference, "' not found");
  copies_.push_back({target, false, stored_fields_.size()});
  stored_fields_.push_back(column->index);
  return {};
}

Result<SetList> SetList::bind(const Assignments& assignments, SnapshotPtr table, std::string_view name,
                              bool has_proposed_row) {
  SetList list;
  list.table_ = std::move(table);
  ColumnBatch constants{.row_count = 1};
  ColumnFinder columns(*list.table_->schema());
  std::optional<Scope> stored;
  std::set<std::string_view> assigned;
  for (const auto& [target, written] : assignments) {
    if (target == kIdColumn) return invalid_input("UPDATE cannot assign to internal _id");
    const std::optional<size_t> position = columns.find(target);
    if (!position) return invalid_input("UPDATE column '", target, "' does not exist");
    if (!assigned.insert(target).second)
      return invalid_input("UPDATE column '", target, "' is assigned more than once");

    const SqlExpr& expression = without_parentheses(written);
    if (std::optional<Value> constant = constant_of(expression)) {
      constants.columns.push_back({target, std::vector{std::move(*constant)}});
    } else if (const auto* column = expression.get_if<expr::Column>()) {
      if (!stored) stored.emplace(name, *list.table_->arrow_schema());
      TRY(list.add_copy(*position, column->name, *stored, has_proposed_row ? &columns : nullptr));
    } else {
      return unsupported("Complex expressions in UPDATE not yet supported");
    }
  }
  if (!constants.columns.empty()) list.constants_ = TRY(coerce_changes(*list.table_, RowIds(1), constants));
  return list;
}

bool SetList::may_change(std::span<const size_t> key) const {
  const auto is_in_key = [&](size_t column) { return std::ranges::count(key, column) > 0; };
  const auto changes_key = [&](const Copy& copy) {
    return is_in_key(copy.target) && !(copy.is_proposed && copy.source == copy.target);
  };
  return std::ranges::any_of(constants_.columns, is_in_key) || std::ranges::any_of(copies_, changes_key);
}

Result<CellChanges> SetList::apply(RowIds ids, const arrow::ArrayVector& stored, const BatchPtr& proposed) const {
  const size_t rows = ids.size();
  CellChanges changed{std::move(ids)};
  if (!copies_.empty()) {
    ColumnBatch cells{.row_count = static_cast<int64_t>(rows)};
    for (const Copy& copy : copies_) {
      cells.columns.push_back({table_->schema()->columns[copy.target].name,
                               copy.is_proposed ? proposed->column(copy.source) : stored[copy.source]});
    }
    changed = TRY(coerce_changes(*table_, std::move(changed.ids), cells));
  }
  changed.columns.insert(changed.columns.end(), constants_.columns.begin(), constants_.columns.end());
  for (const ArrayPtr& constant : constants_.values) {
    changed.values.push_back(rows == 1 ? constant : TRY(repeated(constant, rows)));
  }
  return changed;
}

}  // namespace corvane
