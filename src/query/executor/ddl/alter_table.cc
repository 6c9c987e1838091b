#include "query/executor/ddl/alter_table.h"

#include "query/executor/constraints/constraint_set.h"
#include "query/executor/constraints/key_rename.h"
#include "query/executor/context/table_names.h"
#include "query/executor/dml/delete.h"
#include "query/parser/check_text.h"
#include "query/planner/table_statistics.h"
#include "storage/commit/rewrite.h"
#include "storage/fts/fts_index.h"
#include "storage/index/index_maintenance.h"
#include "storage/table/table_lifecycle.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

// Fails when a change of columns to `next` would leave a CHECK that can't be evaluated.
Status check_conditions_hold(const TableSnapshot& table, const FileSchema& next, const auto&... message) {
  if (!validate_checks(*table.schema(), table.path())) return {};  // then a change may be what mends it
  return prefixed(validate_checks(next, table.path()), message...);
}

Status rename(const TablePtr& table, std::span<const TablePtr> children, TableLocks& locks,
              const alter::RenameColumn& rename) {
  WriteScope& scope = locks.scope(table);
  FileSchema schema = TRY(with_column_renamed(*scope.snapshot()->schema(), rename.old_name, rename.new_name));
  for (SchemaColumn& column : schema.columns) {
    std::optional<std::string>& check = column.constraints.check;
    if (check) check = with_references_renamed(*check, rename.old_name, rename.new_name);
  }
  TRY(check_conditions_hold(*scope.snapshot(), schema, "Cannot rename column '", rename.old_name, "': "));
  rename_in_foreign_keys(schema, table->path(), table->path(), rename);
  return rename_with_children(table, children, locks, rename, [&] {
    return change_fts_column(scope, rename.old_name, rename.new_name, [&] {
      return change_indexed_column(scope, rename.old_name, rename.new_name,
                                   [&] { return change_schema(scope, schema); });
    });
  });
}

// A table that was never written doesn't get its file for this.
Status add(WriteScope& scope, SchemaColumn column) {
  const TableSnapshot& table = *scope.snapshot();
  if (table.has_file() || table.in_memory() || table.segment_count() > 0) return add_column(scope, std::move(column));
  FileSchema schema = *table.schema();
  schema.columns.push_back(std::move(column));
  return TableLifecycle::redefine(scope, std::move(schema));
}

Status drop(WriteScope& scope, const std::string& column, Transaction* transaction) {
  FileSchema schema = *scope.snapshot()->schema();
  const bool exists = std::erase_if(schema.columns, [&](const SchemaColumn& other) { return other.name == column; });
  const bool is_needed = std::ranges::count(schema.derivations, column, &VectorDerivation::source) > 0;
  TRY(check_conditions_hold(*scope.snapshot(), schema, "Cannot drop column '", column, "': "));
  // What `drop_column` refuses stays, so nothing need be stored for it.
  if (transaction && exists && !is_needed) TRY(transaction->check_loss(scope.table(), false));
  return change_fts_column(scope, column, std::nullopt, [&] {
    return change_indexed_column(scope, column, std::nullopt, [&] { return drop_column(scope, column); });
  });
}

Status check_no_reference(const TablePtr& table, const std::string& column) {
  for (const TablePtr& child : TRY(referring_tables(*table))) {
    const Result<SnapshotPtr> present = child->snapshot();
    if (!present && present.error().kind == ErrorKind::NotFound) continue;
    FileSchema schema = *TRY(present)->schema();
    if (rename_in_foreign_keys(schema, child->path(), table->path(), {column, column})) {
      return invalid_input("Cannot drop column '", column, "': a foreign key of '", table_name_of_path(child->path()),
                           "' refers to it");
    }
  }
  return {};
}

using Children = std::span<const TablePtr>;

// Runs a change of columns with the locks of `table` and, if it `concerns_children`, of all tables that refer to it.
Status change_columns(const TablePtr& table, bool concerns_children, DurabilityLevel durability,
                      FunctionRef<Status(TableLocks&, Children)> change) {
  std::vector<TablePtr> children;
  for (;;) {
    const bool was_interrupted = TRY(has_interrupted_rename(*table));
    std::vector<TablePtr> all = children;
    all.push_back(table);
    Result<TableLocks> taken = TableLocks::take(all, durability);
    if (!taken && taken.error().kind == ErrorKind::NotFound && !children.empty()) {
      children.clear();  // one has been dropped
      continue;
    }
    TableLocks locks = TRY(std::move(taken));
    if (concerns_children || was_interrupted) {
      // Only under the table's lock comes no further child.
      const auto is_locked = [&](const TablePtr& child) { return std::ranges::count(all, child) > 0; };
      std::vector<TablePtr> present = TRY(referring_tables(*table));
      std::erase_if(present, [](const TablePtr& child) { return !child->exists().value_or(true); });
      const bool has_all = std::ranges::all_of(present, is_locked);
      children = std::move(present);
      if (!has_all) continue;
    }
    if (was_interrupted) TRY(finish_interrupted_rename(table, children, locks));
    finish_fts_column_changes(locks.scope(table));
    TRY(change(locks, children));
    forget_planner_state(*table);
    return {};
  }
}

}  // namespace

Status alter_table(const TablePtr& table, DurabilityLevel durability, const AlterTableOp& operation,
                   Transaction* transaction) {
  const bool renames = operation.is<alter::RenameColumn>();
  return change_columns(table, renames, durability, [&](TableLocks& locks, Children children) {
    const auto reveal = [&] { transaction ? transaction->reveal(locks) : locks.reveal(); };
    const auto forget_column = [&](const std::string& name) -> Status {
      reveal();
      forget_fts_column(locks.scope(table), name);
      return {};
    };
    return operation.visit(Overloaded{
        [&](const alter::AddColumn& column) -> Status {
          TRY(add(locks.scope(table), {column.name, column_type_of(column.data_type), {.check = column.check}}));
          reveal();
          return {};
        },
        [&](const alter::DropColumn& column) -> Status {
          TRY(check_no_reference(table, column.name));
          TRY(drop(locks.scope(table), column.name, transaction));
          return forget_column(column.name);
        },
        [&](const alter::RenameColumn& column) -> Status {
          TRY(rename(table, children, locks, column));
          return forget_column(column.old_name);
        },
    });
  });
}

Status create_quantized_column(const TablePtr& table, DurabilityLevel durability, const std::string& source,
                               const std::string& target, VectorCodec codec) {
  return change_columns(table, false, durability, [&](TableLocks& locks, Children) {
    return add_companion(locks.scope(table), source, target, codec);
  });
}

Status drop_quantized_column(const TablePtr& table, DurabilityLevel durability, const std::string& target) {
  return change_columns(table, false, durability, [&](TableLocks& locks, Children) -> Status {
    if (is_companion(locks.before(table).schema(), target)) return drop(locks.scope(table), target, nullptr);
    return invalid_input("column '", target, "' is not a registered quantized accelerator");
  });
}

Result<QueryOutput> run(const statement::AlterTable& alter, Execution& execution) {
  const SessionState& state = *execution.state;
  TRY(alter_table(TRY(resolve_table(alter.table, state)), state.durability, alter.operation, state.transaction.get()));
  return QueryOutput::affected(0);
}

Result<QueryOutput> run(const statement::TruncateTable& truncate, Execution& execution) {
  const Result<TablePtr> found = resolve_table(truncate.table, *execution.state);
  if (!found && found.error().kind == ErrorKind::NotFound) return not_found("Table does not exist");
  const TablePtr table = TRY(found);
  TRY(delete_all_rows(table, execution.state->durability, execution.state->transaction.get()));
  return QueryOutput::affected(0);
}

}  // namespace corvane
