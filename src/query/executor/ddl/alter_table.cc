#include "query/executor/ddl/alter_table.h"

#include "query/executor/constraints/constraint_set.h"
#include "query/executor/constraints/key_rename.h"
#include "query/executor/context/table_names.h"
#include "query/parser/lexer.h"
#include "query/planner/table_statistics.h"
#include "storage/commit/rewrite.h"
#include "storage/fts/fts_index.h"
#include "storage/index/index_maintenance.h"
#include "storage/table/table_lifecycle.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

// As it has to be written to be read as this name.
std::string as_identifier(std::string_view name) {
  const Result<Tokens> tokens = tokenize(name);
  const bool is_plain = tokens && (*tokens)[0].kind == TokenKind::Identifier && (*tokens)[0].text() == name;
  const char quote = name.contains('"') ? '`' : '"';
  return is_plain ? std::string(name) : concat(quote, name, quote);
}

// `condition` with another name for a column. All else stays as it was written, since messages show the text.
std::string with_name_replaced(const std::string& condition, std::string_view name, std::string_view new_name) {
  const Result<Tokens> tokens = tokenize(condition);
  if (!tokens) return condition;
  std::string result;
  size_t copied = 0;
  for (size_t i = 0; i + 1 < tokens->size(); ++i) {
    const Token& token = (*tokens)[i];
    const TokenKind next = (*tokens)[i + 1].kind;
    const bool is_word = token.kind == TokenKind::Identifier ||
                         (token.kind <= TokenKind::Recursive && token.kind != TokenKind::Variable);
    if (!is_word || token.text() != name || next == TokenKind::LParen || next == TokenKind::Dot) continue;
    const bool is_quoted = condition[token.start] == '"' || condition[token.start] == '`';
    result.append(condition, copied, token.start - copied);
    result += as_identifier(new_name);
    copied = token.start + name.size() + (is_quoted ? 2 : 0);
  }
  return result.append(condition, copied);
}

Status rename(const TablePtr& table, std::span<const TablePtr> children, TableLocks& locks,
              const alter::RenameColumn& rename) {
  WriteScope& scope = locks.scope(table);
  FileSchema schema = TRY(with_column_renamed(*scope.snapshot()->schema(), rename.old_name, rename.new_name));
  for (SchemaColumn& column : schema.columns) {
    std::optional<std::string>& check = column.constraints.check;
    if (check) check = with_name_replaced(*check, rename.old_name, rename.new_name);
  }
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

Status drop(WriteScope& scope, const std::string& column) {
  FileSchema schema = *scope.snapshot()->schema();
  const std::string table = table_name_of_path(scope.snapshot()->path());
  const bool had_valid_checks = validate_checks(schema, table).has_value();
  std::erase_if(schema.columns, [&](const SchemaColumn& other) { return other.name == column; });
  if (had_valid_checks) TRY(prefixed(validate_checks(schema, table), "Cannot drop column '", column, "': "));
  return change_fts_column(scope, column, std::nullopt, [&] {
    return change_indexed_column(scope, column, std::nullopt, [&] { return drop_column(scope, column); });
  });
}

Status check_no_reference(const TablePtr& table, const std::string& column) {
  for (const TablePtr& child : TRY(referring_tables(*table))) {
    const Result<SnapshotPtr> present = child->snapshot();
    FileSchema schema = present ? *(*present)->schema() : FileSchema();
    if (rename_in_foreign_keys(schema, child->path(), table->path(), {column, column})) {
      return invalid_input("Cannot drop column '", column, "': a foreign key of '", table_name_of_path(child->path()),
                           "' refers to it");
    }
  }
  return {};
}

// Runs a change of columns with the locks of `table` and of `children`, which are none or all that refer to it.
Status change_columns(const TablePtr& table, std::vector<TablePtr> children, DurabilityLevel durability,
                      FunctionRef<Status(TableLocks&)> change) {
  const bool was_interrupted = TRY(has_interrupted_rename(*table));
  if (was_interrupted) children = TRY(referring_tables(*table));
  children.push_back(table);
  TableLocks locks = TRY(TableLocks::take(children, durability));
  if (was_interrupted) TRY(finish_interrupted_rename(table, children, locks));
  TRY(change(locks));
  forget_planner_state(*table);
  return {};
}

}  // namespace

Status alter_table(const TablePtr& table, DurabilityLevel durability, const AlterTableOp& operation) {
  std::vector<TablePtr> children;
  if (const auto* dropped = operation.get_if<alter::DropColumn>()) TRY(check_no_reference(table, dropped->name));
  if (operation.is<alter::RenameColumn>()) children = TRY(referring_tables(*table));
  return change_columns(table, children, durability, [&](TableLocks& locks) {
    return operation.visit(Overloaded{
        [&](const alter::AddColumn& column) {
          return add(locks.scope(table), {column.name, column_type_of(column.data_type)});
        },
        [&](const alter::DropColumn& column) { return drop(locks.scope(table), column.name); },
        [&](const alter::RenameColumn& column) { return rename(table, children, locks, column); },
    });
  });
}

Status create_quantized_column(const TablePtr& table, DurabilityLevel durability, const std::string& source,
                               const std::string& target, VectorCodec codec) {
  return change_columns(table, {}, durability,
                        [&](TableLocks& locks) { return add_companion(locks.scope(table), source, target, codec); });
}

Status drop_quantized_column(const TablePtr& table, DurabilityLevel durability, const std::string& target) {
  return change_columns(table, {}, durability, [&](TableLocks& locks) -> Status {
    if (is_companion(locks.before(table).schema(), target)) return drop(locks.scope(table), target);
    return invalid_input("column '", target, "' is not a registered quantized accelerator");
  });
}

Result<QueryOutput> run(const statement::AlterTable& alter, Execution& execution) {
  TRY(alter_table(TRY(resolve_table(alter.table, *execution.state)), execution.state->durability, alter.operation));
  return QueryOutput::affected(0);
}

Result<QueryOutput> run(const statement::TruncateTable& truncate, Execution& execution) {
  const Result<TablePtr> found = resolve_table(truncate.table, *execution.state);
  if (!found && found.error().kind == ErrorKind::NotFound) return not_found("Table does not exist");
  const TablePtr table = TRY(found);
  TableLocks locks = TRY(TableLocks::take(table, execution.state->durability));
  TRY(ForeignKeys({}).check_no_children(locks.before(table)));
  IndexMaintenance upkeep = TRY(IndexMaintenance::begin(locks.scope(table)));
  TRY(truncate_table(locks.scope(table)));
  upkeep.finish();
  empty_fts_index(locks.scope(table));
  return QueryOutput::affected(0);
}

}  // namespace corvane
