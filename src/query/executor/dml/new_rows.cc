#include "query/executor/dml/new_rows.h"

#include "query/executor/bind/query.h"
#include "query/executor/context/table_names.h"
#include "query/executor/plan/relation.h"
#include "query/parser/classify.h"
#include "storage/rows/column_finder.h"

namespace corvane {
namespace {

ColumnBatch cells_of(const Names& targets, const InsertRows& values) {
  ColumnBatch batch{.row_count = std::ssize(values)};
  batch.columns.reserve(targets.size());
  for (size_t column = 0; column < targets.size(); ++column) {
    std::vector<Value> cells;
    Selection omitted;
    cells.reserve(values.size());
    for (const std::vector<InsertValue>& row : values) {
      const auto* given = row[column].get_if<cell::Value>();
      if (!given) omitted.push_back(cells.size());
      cells.push_back(given ? given->value : Value());
    }
    batch.columns.push_back({targets[column], std::move(cells), std::move(omitted)});
  }
  return batch;
}

}  // namespace

Result<Names> target_columns(const FileSchema& schema, const std::optional<Names>& listed) {
  if (!listed) {
    Names all;
    all.reserve(schema.columns.size());
    for (const SchemaColumn& column : schema.columns) {
      if (!is_companion(schema, column.name)) all.push_back(column.name);
    }
    return all;
  }
  ColumnFinder columns(schema);
  const size_t id = schema.columns.size();
  std::vector<bool> is_named(id + 1);
  for (const std::string& name : *listed) {
    const size_t column = name == kIdColumn ? id : columns.find(name).value_or(id + 1);
    if (column > id) return invalid_input("INSERT target column '", name, "' does not exist");
    if (is_named[column]) return invalid_input("INSERT target column '", name, "' is specified more than once");
    is_named[column] = true;
  }
  return *listed;
}

Result<TableChange> rows_of_values(const TableSnapshot& table, const std::optional<Names>& listed,
                                   const InsertRows& values) {
  const Names targets = TRY(target_columns(*table.schema(), listed));
  for (size_t row = 0; row < values.size(); ++row) {
    if (values[row].size() == targets.size()) continue;
    return invalid_input("INSERT row ", row + 1, " has ", values[row].size(), " values but ", targets.size(),
                         " target columns");
  }
  TableChange change{.changes = TRY(coerce(table, cells_of(targets, values)))};
  // DEFAULT VALUES, which has an empty list, speaks of every column.
  if (listed && !listed->empty()) {
    change.facts.names_column = [&listed](std::string_view name) { return std::ranges::count(*listed, name) > 0; };
  }
  return change;
}

Result<TableChange> rows_of_batches(const TableSnapshot& table, const Names& targets, const Batches& batches,
                                    const CoerceOptions& options) {
  TableChange change{.mode = WriteMode::Unlogged};
  Coercion coercion(table, options);
  for (const BatchPtr& batch : batches) {
    ColumnBatch cells{.row_count = batch->num_rows()};
    for (size_t i = 0; i < targets.size(); ++i) cells.columns.push_back({targets[i], batch->column(i)});
    change.changes.new_rows.push_back(TRY(coercion.convert(cells)));
  }
  change.changes.schema = coercion.schema();
  change.facts.names_column = [targets](std::string_view name) { return std::ranges::count(targets, name) > 0; };
  return change;
}

Result<SourcePtr> without_ids(SourcePtr source) {
  Columns columns;
  for (int column = 0; column < source->schema()->num_fields(); ++column) {
    const arrow::Field& field = *source->schema()->field(column);
    if (field.name() != kIdColumn) {
      columns.push_back(column);
    } else {
      TRY(check_row_ids(*field.type()));
    }
  }
  return pick(std::move(source), columns);
}

std::vector<TypePtr> types_in(const TableSnapshot& table) {
  std::vector<TypePtr> types;
  for (const auto& field : table.arrow_schema()->fields()) {
    const TypePtr type = logical_type(field->type());
    if (std::ranges::none_of(types, [&](const TypePtr& known) { return known->Equals(*type); })) types.push_back(type);
  }
  return types;
}

Result<SourcePtr> open_source_for(std::string_view table, const SqlStatement& query, std::string_view refusal,
                                  FunctionRef<Result<Names>(const FileSchema& schema, const Names& given)> targets,
                                  Execution& execution, bool with_ids) {
  if (!is_query(query)) return open_source(query, refusal, execution);
  const auto snapshot = [&]() -> Result<SnapshotPtr> {
    return visible_snapshot(TRY(write_target(table, execution)).table, execution);
  };
  const auto types = [&]() -> Result<std::vector<TypePtr>> { return types_in(*TRY(snapshot())); };
  const auto types_for = [&](const Names& names) -> Result<std::vector<TypePtr>> {
    const SnapshotPtr rows = TRY(snapshot());
    Names given = names;
    if (!with_ids) std::erase(given, kIdColumn);
    const Names into = TRY(targets(*rows->schema(), given));
    std::vector<TypePtr> types;
    if (into.size() != given.size()) return types;
    for (auto next = into.begin(); const std::string& name : names) {
      const bool is_dropped = !with_ids && name == kIdColumn;
      const std::string& target = is_dropped ? name : *next++;
      const auto field = target == kIdColumn ? nullptr : rows->arrow_schema()->GetFieldByName(target);
      types.push_back(field ? logical_type(field->type()) : nullptr);
    }
    return types;
  };
  return open_query_for(query, {types, types_for}, execution);
}

Result<SourcePtr> open_source(const SqlStatement& query, std::string_view refusal, Execution& execution) {
  if (!is_query(query)) return invalid_data(refusal, ": the statement is not a query");
  return open_query(query, execution);
}

}  // namespace corvane
