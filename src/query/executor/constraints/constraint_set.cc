#include "query/executor/constraints/constraint_set.h"

#include <arrow/compute/cast.h>

#include <numeric>

#include "query/ast/tree_walk.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/expressions/cast.h"
#include "query/parser/parser.h"
#include "storage/index/index_maintenance.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

bool has_constraints(const FileSchema& schema) {
  return std::ranges::any_of(schema.columns, [](const SchemaColumn& column) {
    const ColumnConstraints& has = column.constraints;
    return has.not_null || has.primary_key || has.unique || has.autoincrement || has.check || has.foreign_key;
  });
}

int64_t first_null(const arrow::Array& cells) {
  int64_t row = 0;
  while (cells.IsValid(row)) ++row;
  return row;
}

// Gives the NULLs of a column the numbers behind `last`, which follows.
Result<ArrayPtr> numbered(const ArrayPtr& cells, const std::string& column, int64_t& last, bool follow_given) {
  const bool holds_integers = cells->type_id() == arrow::Type::INT64;
  Vector<int64_t> numbers(cells->length());
  for (int64_t row = 0; row < cells->length(); ++row) {
    if (cells->IsNull(row)) {
      if (last == INT64_MAX) return invalid_input("AUTOINCREMENT of column '", column, "' has no value left");
      numbers[row] = ++last;
    } else if (holds_integers) {
      numbers[row] = values_of<int64_t>(*cells)[row];
      if (follow_given) last = std::max(last, numbers[row]);
    }
  }
  const ArrayPtr filled = make_array(arrow::int64(), std::move(numbers));
  if (holds_integers) return filled;
  const ArrayPtr given = TRY(plain(cells));
  const ArrayPtr converted = TRY(arrow::compute::Cast(*filled, given->type()));
  return TRY(arrow::compute::CallFunction("coalesce", {given, converted})).make_array();
}

// The greatest value of an integer column once `changes` are made, their new rows aside; else 0.
Result<int64_t> greatest_number(const KeyedTable& table, const RowChanges& changes, size_t column) {
  if (info(table.schema().columns[column].type).arrow_id != arrow::Type::INT64) return 0;
  const RowChanges others{changes.schema, {}, changes.changed, changes.deleted};
  const KeyChanges keys = TRY(KeyChanges::of(*table.snapshot(), others, 0, {column}, KeyList::Nulls::Skip));
  std::optional<int64_t> greatest = TRY(table.greatest(column, keys.leaving));
  if (const size_t written = keys.entering.size()) {
    greatest = std::max(greatest, std::optional(integer_of(keys.entering.key(written - 1))));
  }
  return greatest.value_or(0);
}

Status check_unique_columns(const KeyedTable& table, const RowChanges& changes) {
  for (size_t column = 0; column < table.schema().columns.size(); ++column) {
    const auto& [name, type, constraints] = table.schema().columns[column];
    if (!(constraints.primary_key || constraints.unique) || !TRY(table.would_repeat_key({column}, changes))) continue;
    return invalid_input(constraints.primary_key ? "PRIMARY KEY" : "UNIQUE",
                         " constraint violated: duplicate value in column '", name, "'");
  }
  return {};
}

// The parsed CHECK texts of a table.
class ParsedChecks {
 public:
  // Null for a text that is no expression.
  std::shared_ptr<const SqlExpr> get(const std::string& text) {
    const std::lock_guard lock(mutex_);
    const auto [entry, is_new] = trees_.try_emplace(text);
    if (!is_new) return entry->second;
    if (Result<SqlExpr> tree = parse_expression(text)) entry->second = std::make_shared<SqlExpr>(std::move(*tree));
    return entry->second;
  }

 private:
  ForkSafeMutex mutex_;
  std::map<std::string, std::shared_ptr<const SqlExpr>> trees_;
};

// A CHECK, over batches that have just the columns which it reads.
struct Condition {
  Expression predicate;
  ColumnPositions columns;
  SchemaPtr schema;
  std::vector<Expression> inputs;  // what `predicate` gets for each of the columns

  // `table` has the columns of the table `name` without `_id`. A DECIMAL column holds text, and so the text in the
  // `own` column of the CHECK is read as a number where that alone makes sense of it.
  static Result<Condition> bind(const SqlExpr& tree, std::string_view name, const SchemaPtr& table,
                                const std::string& own, QueryContext& context) {
    Result<Expression> bound = bind_predicate(tree, Scope(name, *table), context);
    const int own_position = table->GetFieldIndex(own);
    const bool as_number = !bound && is_text(*table->field(own_position)->type());
    if (as_number) {
      const SchemaPtr numbers = TRY(table->SetField(own_position, arrow::field(own, arrow::float64())));
      if (Result<Expression> other = bind_predicate(tree, Scope(name, *numbers), context)) bound = std::move(other);
    }
    const Expression root = TRY(std::move(bound));

    Condition condition;
    std::vector<int> new_index(table->num_fields());
    arrow::FieldVector fields;
    for (const int column : root.columns()) {
      const int position = new_index[column] = std::ssize(fields);
      fields.push_back(table->field(column));
      condition.columns.push_back(column);
      const Expression input = Expression::column(position, logical_type(table->field(column)->type()));
      const bool is_number = as_number && column == own_position;
      condition.inputs.push_back(is_number ? Expression(TRY(cast(input.root(), DataType::Float64))) : input);
    }
    condition.predicate = root.remapped(new_index);
    condition.schema = arrow::schema(std::move(fields));
    return condition;
  }

  // A row passes when the condition is true or NULL.
  Result<std::optional<int64_t>> first_refused(const BatchPtr& rows) const {
    arrow::ArrayVector values;
    for (const Expression& input : inputs) values.push_back(TRY(input.evaluate(rows)));
    const ArrayPtr truth = TRY(predicate.evaluate(make_batch(schema, rows->num_rows(), std::move(values))));
    const auto& answers = static_cast<const arrow::BooleanArray&>(*truth);
    if (answers.false_count() == 0) return std::nullopt;
    return std::find(answers.begin(), answers.end(), std::optional(false)) - answers.begin();
  }
};

bool has_variable(const SqlExpr& tree) {
  bool found = tree.is<expr::Variable>();
  for_each_child(tree, [&](const SqlExpr& child) { found = found || has_variable(child); });
  return found;
}

}  // namespace

Status validate_checks(const FileSchema& schema, std::string_view name) {
  arrow::FieldVector fields;
  for (const SchemaColumn& column : schema.columns) {
    fields.push_back(arrow::field(column.name, arrow_type_of(column.type, 0)));
  }
  const SchemaPtr columns = arrow::schema(std::move(fields));
  QueryContext context;
  for (const SchemaColumn& column : schema.columns) {
    if (!column.constraints.check) continue;
    const auto validate = [&] -> Status {
      const SqlExpr tree = TRY(parse_expression(*column.constraints.check));
      if (has_variable(tree)) return unsupported("A variable belongs to one session");
      TRY(Condition::bind(tree, name, columns, column.name, context));
      return {};
    };
    TRY(prefixed(validate(), "CHECK of column '", column.name, "': "));
  }
  return {};
}

Status ConstraintSet::fill_autoincrement(const KeyedTable& table, RowChanges& changes, bool follow_given) {
  for (size_t column = 0; column < table.schema().columns.size(); ++column) {
    const SchemaColumn& definition = table.schema().columns[column];
    const auto lacks_value = [&](const BatchPtr& rows) { return rows->column(column)->null_count() > 0; };
    if (!definition.constraints.autoincrement || std::ranges::none_of(changes.new_rows, lacks_value)) continue;

    if (!last_numbers_.contains(column)) last_numbers_[column] = TRY(greatest_number(table, changes, column));
    int64_t& last = last_numbers_[column];
    for (BatchPtr& rows : changes.new_rows) {
      arrow::ArrayVector columns = rows->columns();
      columns[column] = TRY(numbered(columns[column], definition.name, last, follow_given));
      rows = make_batch(rows->schema(), rows->num_rows(), std::move(columns));
    }
  }
  return {};
}

Status ConstraintSet::check_not_null(const RowChanges& changes) const {
  const std::vector<SchemaColumn>& columns = changes.schema->columns;
  const auto violation = [](const SchemaColumn& column, const auto&... rest) {
    return invalid_input("NOT NULL constraint violated: column '", column.name, "' ", rest...);
  };
  const SchemaColumn* unnamed = nullptr;
  uint64_t rows_before = rows_before_;
  for (const BatchPtr& rows : changes.new_rows) {
    std::optional<std::pair<int64_t, size_t>> first;  // row and column
    for (size_t column = 0; column < columns.size(); ++column) {
      if (!columns[column].constraints.not_null || rows->column(column)->null_count() == 0) continue;
      if (facts_.names_column && !facts_.names_column(columns[column].name)) {
        if (!unnamed) unnamed = &columns[column];
      } else if (const std::pair found(first_null(*rows->column(column)), column); !first || found < *first) {
        first = found;
      }
    }
    if (first) return violation(columns[first->second], "cannot be NULL (row ", rows_before + first->first + 1, ")");
    rows_before += rows->num_rows();
  }
  if (unnamed) return violation(*unnamed, "has no value and no DEFAULT");

  for (const CellChanges& changed : changes.changed) {
    for (size_t i = 0; i < changed.columns.size(); ++i) {
      const SchemaColumn& column = columns[changed.columns[i]];
      if (column.constraints.not_null && changed.values[i]->null_count() > 0)
        return violation(column, "cannot be NULL");
    }
  }
  return {};
}

Status ConstraintSet::check_conditions(const KeyedTable& table, const RowChanges& changes) const {
  if (changes.new_rows.empty() && changes.changed.empty()) return {};
  const SchemaPtr own_columns = TRY(table.snapshot()->arrow_schema()->RemoveField(0));
  for (const SchemaColumn& column : table.schema().columns) {
    if (!column.constraints.check) continue;
    const std::shared_ptr<const SqlExpr> tree = table.table()->slot<ParsedChecks>()->get(*column.constraints.check);
    QueryContext context;
    if (!tree) continue;
    const Result<Condition> condition =
        Condition::bind(*tree, table_name_of_path(table.snapshot()->path()), own_columns, column.name, context);
    if (!condition) continue;  // no CREATE TABLE accepts such a one any more
    const auto violation = [&](const auto&... place) {
      return invalid_input("CHECK constraint violated: ", *column.constraints.check, " (column '", column.name, "'",
                           place..., ")");
    };
    const auto first_refused = [&](const BatchPtr& rows) {
      return prefixed(condition->first_refused(rows), "CHECK constraint of column '", column.name, "': ");
    };
    uint64_t rows_before = rows_before_;
    for (const BatchPtr& rows : changes.new_rows) {
      const BatchPtr cells = make_batch(condition->schema, rows->num_rows(), columns_of(*rows, condition->columns));
      if (const auto row = TRY(first_refused(cells))) return violation(", row ", rows_before + *row + 1);
      rows_before += rows->num_rows();
    }
    for (const CellChanges& changed : changes.changed) {
      if (!touches(changed, condition->columns)) continue;
      arrow::ArrayVector cells = TRY(finished_cells(*table.snapshot(), changed, condition->columns));
      const BatchPtr rows = make_batch(condition->schema, std::ssize(changed.ids), std::move(cells));
      if (TRY(first_refused(rows))) return violation();
    }
  }
  return {};
}

Status ConstraintSet::judge(const KeyedTable& table, const RowChanges& changes, ForeignKeys& foreign_keys) {
  if (has_constraints(table.schema())) {
    TRY(check_not_null(changes));
    TRY(check_unique_columns(table, changes));
    TRY(check_conditions(table, changes));
    TRY(foreign_keys.check_parents(table, changes, rows_before_));
  }
  TRY(check_unique_indexes(table, changes));
  if (facts_.deletes_all) return foreign_keys.check_no_children(table);
  rows_before_ += count_rows(changes.new_rows);
  return foreign_keys.check_children(table, changes);
}

Status ConstraintSet::check(const KeyedTable& table, RowChanges& changes) {
  TRY(fill_autoincrement(table, changes, false));
  ForeignKeys::Write write{table, &changes};
  ForeignKeys foreign_keys({&write, 1});
  return judge(table, changes, foreign_keys);
}

Status ConstraintSet::check_part(const KeyedTable& table, RowChanges& part) {
  TRY(check(table, part));
  ColumnPositions unique;
  for (size_t column = 0; column < table.schema().columns.size(); ++column) {
    const ColumnConstraints& constraints = table.schema().columns[column].constraints;
    if (constraints.primary_key || constraints.unique) unique.push_back(column);
  }
  const IndexCatalogPtr indexes = TRY(table.secondary_indexes());
  for (const IndexMeta& index : *indexes) {
    if (index.unique) std::ranges::copy(index.key_columns(table.schema()), std::back_inserter(unique));
  }
  if (unique.empty()) return {};
  for (const BatchPtr& rows : part.new_rows) {
    arrow::ArrayVector cells(rows->num_columns(), std::make_shared<arrow::NullArray>(rows->num_rows()));
    for (const size_t column : unique) cells[column] = rows->column(column);
    unique_cells_.push_back(arrow::RecordBatch::Make(rows->schema(), rows->num_rows(), std::move(cells)));
  }
  return {};
}

Status ConstraintSet::check_parts(const KeyedTable& table) const {
  const RowChanges all{table.snapshot()->schema(), unique_cells_};
  TRY(check_unique_columns(table, all));
  return check_unique_indexes(table, all);
}

Status ConstraintSet::check_together(std::span<TableWrite> writes) {
  std::vector<ForeignKeys::Write> all;
  for (TableWrite& write : writes) {
    KeyedTable table = TRY(KeyedTable::of(*write.scope));
    TRY(ConstraintSet().fill_autoincrement(table, write.changes, true));
    all.push_back({std::move(table), &write.changes});
  }
  ForeignKeys foreign_keys(all);
  for (const ForeignKeys::Write& write : all) TRY(ConstraintSet().judge(write.before, *write.changes, foreign_keys));
  return {};
}

}  // namespace corvane
