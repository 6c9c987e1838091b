#include "query/executor/constraints/constraint_set.h"

#include <arrow/compute/cast.h>

#include <numeric>
#include <ranges>

#include "query/ast/tree_walk.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/expressions/cast.h"
#include "query/parser/lexer.h"
#include "query/parser/parser.h"
#include "storage/index/index_maintenance.h"
#include "storage/table_paths.h"
#include "txn/transaction.h"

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
Result<ArrayPtr> numbered(const ArrayPtr& cells, const std::string& column, int64_t& last) {
  const bool holds_integers = cells->type_id() == arrow::Type::INT64;
  Vector<int64_t> numbers(cells->length());
  for (int64_t row = 0; row < cells->length(); ++row) {
    if (cells->IsNull(row)) {
      if (last == INT64_MAX) return invalid_input("AUTOINCREMENT of column '", column, "' has no value left");
      numbers[row] = ++last;
    } else if (holds_integers) {
      numbers[row] = values_of<int64_t>(*cells)[row];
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

// The present table may have come further than the transaction has seen, also while the numbers are reserved.
Result<int64_t> reserve_numbers(Transaction& transaction, const KeyedTable& seen, const std::string& name, int64_t last,
                                int64_t count) {
  std::optional<int64_t> reserved;
  for (SnapshotPtr known;;) {
    // What others have written since the process last looked shows in the second round.
    const SnapshotPtr at_hand = reserved ? nullptr : seen.table()->known_snapshot();
    const Result<KeyedTable> present = at_hand ? KeyedTable::of(seen.table(), at_hand) : KeyedTable::of(seen.table());
    const std::optional<size_t> column = present ? present->schema().column_index(name) : std::nullopt;
    if (column && std::exchange(known, present->snapshot()) != present->snapshot()) {
      last = std::max(last, TRY(greatest_number(*present, {}, *column)));
    }
    if (reserved && last <= *reserved) return *reserved;
    reserved = transaction.reserve_numbers(seen.table(), name, last, count);
  }
}

Status check_unique_columns(const KeyedTable& table, RepeatsKey repeats) {
  for (size_t column = 0; column < table.schema().columns.size(); ++column) {
    const auto& [name, type, constraints] = table.schema().columns[column];
    if (!(constraints.primary_key || constraints.unique) || !TRY(repeats({column}))) continue;
    return invalid_input(constraints.primary_key ? "PRIMARY KEY" : "UNIQUE",
                         " constraint violated: duplicate value in column '", name, "'");
  }
  return {};
}

// A CHECK as it is written.
struct WrittenCheck {
  SqlExpr tree;
  std::string table;  // as the CHECK calls it
};

// How `check` calls its table, whose file is `stem`.corv: the name may have what the name of a file can't.
std::string table_name_in(const std::string& check, const std::string& stem) {
  const Tokens tokens = tokenize(check).value_or(Tokens());
  for (size_t i = 0; i + 1 < tokens.size(); ++i) {
    if (tokens[i].kind != TokenKind::Identifier || tokens[i + 1].kind != TokenKind::Dot) continue;
    if (equals_ignoring_case(sanitized_name(tokens[i].text()), stem)) return std::string(tokens[i].text());
  }
  return stem;
}

// The parsed CHECK texts of a table.
class ParsedChecks {
 public:
  Result<std::shared_ptr<const WrittenCheck>> get(const std::string& text, const Path& table) {
    const std::lock_guard lock(mutex_);
    std::shared_ptr<const WrittenCheck>& known = checks_[text];
    if (!known) known = std::make_shared<WrittenCheck>(TRY(parse(text, table)));
    return known;
  }

  static Result<WrittenCheck> parse(const std::string& text, const Path& table) {
    SqlExpr tree = TRY(parse_expression(text));
    if (has_variable(tree)) return unsupported("A variable belongs to one session");
    return WrittenCheck{std::move(tree), table_name_in(text, table_name_of_path(table))};
  }

 private:
  static bool has_variable(const SqlExpr& tree) {
    const auto* call = tree.get_if<expr::Function>();
    bool found = tree.is<expr::Variable>() || (call && equals_ignoring_case(call->name, "GETVARIABLE"));
    for_each_child(tree, [&](const SqlExpr& child) { found = found || has_variable(child); });
    return found;
  }

  ForkSafeMutex mutex_;
  std::map<std::string, std::shared_ptr<const WrittenCheck>> checks_;
};

// Lists the columns of the rows at hand once for all CHECKs: a table may have as many of them as columns.
class CheckScope {
 public:
  // `table` has the columns of the table without `_id`, which `check` may call by its own name.
  const Scope& of(const WrittenCheck& check, const SchemaPtr& table) {
    if (table_ != table || name_ != check.table) {
      scope_ = Scope(check.table, *table);
      table_ = table;
      name_ = check.table;
    }
    return scope_;
  }

 private:
  SchemaPtr table_;
  std::string name_;
  Scope scope_;
};

// A CHECK, over batches that have just the columns which it reads.
struct Condition {
  Expression predicate;
  ColumnPositions columns;
  SchemaPtr schema;
  std::vector<Expression> inputs;  // what `predicate` gets for each of the columns

  // A DECIMAL column holds text, and so the text in the `own` column of the CHECK is read as a number where that alone
  // makes sense of it.
  static Result<Condition> bind(const WrittenCheck& check, const SchemaPtr& table, const std::string& own,
                                CheckScope& scope, QueryContext& context) {
    Result<Expression> bound = bind_predicate(check.tree, scope.of(check, table), context);
    const int own_position = table->GetFieldIndex(own);
    const bool as_number = !bound && is_text(*table->field(own_position)->type());
    if (as_number) {
      const SchemaPtr numbers = TRY(table->SetField(own_position, arrow::field(own, arrow::float64())));
      if (Result<Expression> other = bind_predicate(check.tree, Scope(check.table, *numbers), context))
        bound = std::move(other);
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

// The columns of a table without `_id`, for each of `changes.changed`. The first vectors of a column bring their
// dimension.
Result<std::vector<SchemaPtr>> columns_of_changed_rows(const TableSnapshot& table, const RowChanges& changes) {
  std::vector<SchemaPtr> schemas;
  if (changes.changed.empty()) return schemas;
  const SchemaPtr stored = TRY(table.arrow_schema()->RemoveField(0));
  for (const CellChanges& changed : changes.changed) {
    SchemaPtr& columns = schemas.emplace_back(stored);
    for (size_t i = 0; i < changed.columns.size(); ++i) {
      if (std::cmp_greater_equal(changed.columns[i], stored->num_fields())) continue;  // the write brings it
      const std::shared_ptr<arrow::Field>& field = stored->field(changed.columns[i]);
      const TypePtr& type = changed.values[i]->type();
      if (as_vector_type(*type) && !type->Equals(field->type())) {
        columns = TRY(columns->SetField(changed.columns[i], field->WithType(type)));
      }
    }
  }
  return schemas;
}

}  // namespace

Status validate_checks(const FileSchema& schema, const Path& table) {
  arrow::FieldVector fields;
  for (const SchemaColumn& column : schema.columns) {
    fields.push_back(arrow::field(column.name, arrow_type_of(column.type, 0)));
  }
  const SchemaPtr columns = arrow::schema(std::move(fields));
  CheckScope scope;
  QueryContext context;
  for (const SchemaColumn& column : schema.columns) {
    if (!column.constraints.check) continue;
    const auto validate = [&] -> Status {
      const WrittenCheck check = TRY(ParsedChecks::parse(*column.constraints.check, table));
      TRY(Condition::bind(check, columns, column.name, scope, context));
      return {};
    };
    TRY(prefixed(validate(), "CHECK of column '", column.name, "': "));
  }
  return {};
}

Status ConstraintSet::fill_autoincrement(const KeyedTable& table, RowChanges& changes, Transaction* transaction) {
  for (size_t column = 0; column < table.schema().columns.size(); ++column) {
    const SchemaColumn& definition = table.schema().columns[column];
    if (!definition.constraints.autoincrement) continue;
    int64_t missing = 0;
    for (const BatchPtr& rows : changes.new_rows) missing += rows->column(column)->null_count();
    if (missing == 0) continue;

    const bool is_first_part = !last_numbers_.contains(column);
    int64_t& last = last_numbers_[column];
    if (is_first_part) last = TRY(greatest_number(table, changes, column));
    if (transaction) {
      last = TRY(reserve_numbers(*transaction, table, definition.name, last, missing));
    } else {
      const Path& path = table.table()->path();
      last = std::max(last, TxnManager::instance().greatest_reserved(path, definition.name));
      last = table.table()->slot<GivenNumbers>()->give(path, last, missing);
    }
    for (BatchPtr& rows : changes.new_rows) {
      arrow::ArrayVector columns = rows->columns();
      columns[column] = TRY(numbered(columns[column], definition.name, last));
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
  const auto has_check = [](const SchemaColumn& column) { return column.constraints.check.has_value(); };
  if (std::ranges::none_of(table.schema().columns, has_check)) return {};
  const std::vector<SchemaPtr> schemas = TRY(columns_of_changed_rows(*table.snapshot(), changes));
  CheckScope scope;
  QueryContext context;
  for (const SchemaColumn& column : table.schema().columns | std::views::filter(has_check)) {
    const std::string& text = *column.constraints.check;
    const auto named = [&](auto result) {
      return prefixed(std::move(result), "CHECK constraint of column '", column.name, "': ");
    };
    const auto check = TRY(named(table.table()->slot<ParsedChecks>()->get(text, table.table()->path())));
    std::optional<Condition> condition;
    SchemaPtr bound_to;
    const auto bind = [&](const SchemaPtr& columns) -> Status {
      if (std::exchange(bound_to, columns) == columns) return {};
      condition = TRY(named(Condition::bind(*check, columns, column.name, scope, context)));
      return {};
    };
    const auto first_refused = [&](int64_t count, arrow::ArrayVector cells) {
      return named(condition->first_refused(make_batch(condition->schema, count, std::move(cells))));
    };
    const auto violation = [&](const auto&... place) {
      return invalid_input("CHECK constraint violated: ", text, " (column '", column.name, "'", place..., ")");
    };

    uint64_t rows_before = rows_before_;
    for (const BatchPtr& rows : changes.new_rows) {
      TRY(bind(rows->schema()));
      const auto row = TRY(first_refused(rows->num_rows(), columns_of(*rows, condition->columns)));
      if (row) return violation(", row ", rows_before + *row + 1);
      rows_before += rows->num_rows();
    }
    for (size_t i = 0; i < changes.changed.size(); ++i) {
      const CellChanges& changed = changes.changed[i];
      TRY(bind(schemas[i]));
      if (!touches(changed, condition->columns)) continue;
      if (TRY(first_refused(changed.ids.size(), TRY(finished_cells(*table.snapshot(), changed, condition->columns))))) {
        return violation();
      }
    }
  }
  return {};
}

Status ConstraintSet::judge(const KeyedTable& table, const RowChanges& changes, ForeignKeys& foreign_keys) {
  const auto repeats = [&](const KeyColumns& columns) { return table.would_repeat_key(columns, changes); };
  if (has_constraints(table.schema())) {
    TRY(check_not_null(changes));
    TRY(check_unique_columns(table, repeats));
    TRY(check_conditions(table, changes));
    TRY(foreign_keys.check_parents(table, changes, rows_before_));
  }
  TRY(check_unique_indexes(table, repeats));
  if (facts_.deletes_all) return foreign_keys.check_no_children(table);
  rows_before_ += count_rows(changes.new_rows);
  return foreign_keys.check_children(table, changes);
}

Status ConstraintSet::check(const KeyedTable& table, RowChanges& changes) {
  TRY(fill_autoincrement(table, changes, nullptr));
  ForeignKeys::Write write{table, &changes};
  ForeignKeys foreign_keys({&write, 1});
  return judge(table, changes, foreign_keys);
}

Status ConstraintSet::number_rows(const KeyedTable& table, RowChanges& changes, Transaction* transaction) {
  return ConstraintSet().fill_autoincrement(table, changes, transaction);
}

Status ConstraintSet::check_part(const KeyedTable& table, RowChanges& part) {
  TRY(list_unique_keys());
  TRY(check(table, part));
  const auto note = [&](const KeyColumns& columns) -> Result<bool> {
    unique_keys_.try_emplace(columns, table, columns);
    return false;
  };
  TRY(check_unique_columns(table, note));
  TRY(check_unique_indexes(table, note));
  if (!unique_keys_.empty()) latest_part_ = {part.schema, part.new_rows};
  return {};
}

Status ConstraintSet::check_parts(const KeyedTable& table) {
  TRY(list_unique_keys());
  const auto repeats = [&](const KeyColumns& columns) { return unique_keys_.at(columns).repeat(); };
  TRY(check_unique_columns(table, repeats));
  return check_unique_indexes(table, repeats);
}

Status ConstraintSet::list_unique_keys() {
  const RowChanges part = std::exchange(latest_part_, {});
  for (auto& [columns, keys] : unique_keys_) TRY(keys.add(part));
  return {};
}

Status ConstraintSet::check_together(std::span<TableWrite> writes) {
  std::vector<ForeignKeys::Write> all;
  for (TableWrite& write : writes) {
    all.push_back({TRY(KeyedTable::of(*write.scope)), &write.changes});
  }
  ForeignKeys foreign_keys(all);
  for (const ForeignKeys::Write& write : all) TRY(ConstraintSet().judge(write.before, *write.changes, foreign_keys));
  return {};
}

}  // namespace corvane
