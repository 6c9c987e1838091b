#include "storage/rows/column_batch.h"

#include "base/calendar.h"
#include "base/parallel.h"
#include "data/array_value.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/on_demand/snapshot/snapshot.h"
#include "storage/rows/column_finder.h"

namespace corvane {
namespace {

// From so many cells on, the columns are converted side by side.
constexpr int64_t kParallelCells = crossover(16'384);

// The table's Arrow schema without `_id`. Making one costs as much as converting a row, so the last is kept.
SchemaPtr row_schema_of(const TableSnapshot& table) {
  thread_local SchemaPtr with_id, without_id;
  if (with_id != table.arrow_schema()) {
    const arrow::FieldVector& fields = table.arrow_schema()->fields();
    without_id = arrow::schema(arrow::FieldVector(fields.begin() + 1, fields.end()));
    with_id = table.arrow_schema();  // last, so that both stay as they were when memory runs out
  }
  return without_id;
}

ConversionRules rules_for(const TableSnapshot& table) {
  const std::vector<SchemaColumn>& columns = table.schema()->columns;
  const bool has_narrow_floats = std::ranges::count(columns, ColumnType::Float32, &SchemaColumn::type) > 0;
  if (!has_narrow_floats) return {};
  return {.width_fidelity = table.has_file() ? table.files().base->header.width_fidelity() : width_fidelity_enabled()};
}

ColumnType new_column_type(const InputColumn& column) {
  const ArrayPtr* array = std::get_if<ArrayPtr>(&column.cells);
  if (!array) return column_type_for(std::get<std::vector<Value>>(column.cells));
  return (*array)->type_id() == arrow::Type::BINARY ? ColumnType::Binary : column_type_of(*(*array)->type());
}

// The columns that one write brings stand by their kinds, and within a kind by name.
auto place_among_new(const SchemaColumn& column) {
  using enum StorageClass;
  constexpr StorageClass kOrder[] = {Int64, Float64, String, Binary, Vector};
  const size_t kind = column.type == ColumnType::Blob   ? std::size(kOrder)
                      : column.type == ColumnType::Bool ? std::size(kOrder) + 1
                                                        : std::ranges::find(kOrder, info(column.type).storage) - kOrder;
  return std::pair<size_t, std::string_view>(kind, column.name);
}

Result<ArrayPtr> convert_input(const InputColumn& input, int64_t rows, const SchemaColumn& column, const TypePtr& type,
                               const Value& fallback, const ConversionRules& rules) {
  const ArrayPtr* array = std::get_if<ArrayPtr>(&input.cells);
  const auto* values = std::get_if<std::vector<Value>>(&input.cells);
  const int64_t length = array ? (*array)->length() : std::ssize(*values);
  if (length != rows) return invalid_input("column '", input.name, "' has ", length, " values for ", rows, " rows");
  if (input.omitted.empty() || fallback.is_null()) {
    return array ? convert_array(*array, column, type, rules) : convert_cells(*values, column, type, rules);
  }
  std::vector<Value> cells = values ? *values : std::vector<Value>(rows);
  for (int64_t row = 0; array && row < rows; ++row) cells[row] = TRY(value_at(**array, row));
  for (const uint32_t row : input.omitted) cells[row] = fallback;
  return convert_cells(cells, column, type, rules);
}

Result<ArrayPtr> repeat_default(int64_t rows, const SchemaColumn& column, const TypePtr& type, const Value& fallback,
                                const ConversionRules& rules) {
  if (fallback.is_null()) return TRY(arrow::MakeArrayOfNull(type, rows));
  const ArrayPtr one = TRY(convert_cells({&fallback, 1}, column, type, rules));
  return rows == 1 ? one : take(one, Selection(rows));
}

Failure system_maintained(std::string_view column) {
  return invalid_input("quantized vector column '", column, "' is system-maintained and cannot be written directly");
}

Status check_given_ids(const InputColumn& input) {
  if (const auto* array = std::get_if<ArrayPtr>(&input.cells)) return check_row_ids(*(*array)->type());
  for (const Value& value : std::get<std::vector<Value>>(input.cells)) {
    if (!value.is_null()) TRY(check_row_ids(*arrow_type_of(value)));
  }
  return {};
}

struct Derivation {
  size_t source;
  size_t target;
};

Result<Derivation> positions_of(const FileSchema& schema, const VectorDerivation& derivation) {
  const std::optional<size_t> source = schema.column_index(derivation.source);
  const std::optional<size_t> target = schema.column_index(derivation.target);
  if (!target)
    return invalid_data("quantized vector derivation target '", derivation.target, "' is missing from schema");
  if (!is_vector(schema.columns[*target].type))
    return invalid_data("column '", derivation.target, "' has no vector codec");
  if (!source || !is_vector(schema.columns[*source].type)) {
    return invalid_input("source vector column '", derivation.source, "' is not a vector");
  }
  return Derivation{*source, *target};
}

}  // namespace

Status check_row_ids(const arrow::DataType& type) {
  if (type.id() == arrow::Type::INT64 || type.id() == arrow::Type::NA) return {};
  return invalid_input(
      "The column '_id' numbers the rows of a table, and can't keep other values; to load them, SELECT ",
      "_id under another name, as in SELECT _id AS key, *");
}

Coercion::Coercion(const TableSnapshot& table, const CoerceOptions& options)
    : schema_(table.schema()),
      row_schema_(row_schema_of(table)),
      options_(options),
      rules_(rules_for(table)),
      now_(now_micros()),
      may_forget_dimensions_(options.replaces_rows || table.row_count() == 0) {
  rules_.name_rows = options.name_rows;
  rules_.exact = options.exact;
  rules_.nan_is_missing = options.nan_is_missing;
  rules_.first_row = options.from_file ? 1 : 0;
}

Result<FileSchemaPtr> with_columns_of(const FileSchemaPtr& schema, const ColumnBatch& batch, bool keep_order) {
  std::vector<SchemaColumn> added;
  ColumnFinder columns(*schema);
  for (const InputColumn& input : batch.columns) {
    if (columns.find(input.name) || input.name == kIdColumn) continue;
    if (input.name.size() > UINT16_MAX) return invalid_input("column name is longer than ", UINT16_MAX, " bytes");
    if (std::ranges::count(added, input.name, &SchemaColumn::name) > 0) continue;
    added.push_back({input.name, new_column_type(input)});
  }
  if (added.empty()) return schema;
  if (!keep_order) std::ranges::sort(added, {}, place_among_new);
  const auto wider = std::make_shared<FileSchema>(*schema);
  std::ranges::move(added, std::back_inserter(wider->columns));
  return wider;
}

Result<std::vector<const InputColumn*>> Coercion::match_columns(const ColumnBatch& batch) {
  std::vector<const InputColumn*> inputs(schema_->columns.size());
  bool brings_columns = false;
  ColumnFinder columns(*schema_);
  for (const InputColumn& input : batch.columns) {
    const std::optional<size_t> position = columns.find(input.name);
    if (position) {
      if (!std::exchange(inputs[*position], &input)) continue;
      return invalid_input("INSERT target column '", input.name, "' is specified more than once");
    }
    if (input.name == kIdColumn) {
      TRY(check_given_ids(input));
      continue;
    }
    if (!options_.add_columns) return invalid_input("INSERT target column '", input.name, "' does not exist");
    brings_columns = true;
  }
  if (!brings_columns) return inputs;

  schema_ = TRY(with_columns_of(schema_, batch, options_.from_file));
  arrow::FieldVector fields = row_schema_->fields();
  for (const SchemaColumn& column : std::span(schema_->columns).subspan(inputs.size())) {
    fields.push_back(arrow::field(column.name, arrow_type_of(column.type)));
  }
  row_schema_ = arrow::schema(std::move(fields));
  return match_columns(batch);
}

Result<BatchPtr> Coercion::convert(const ColumnBatch& batch) {
  Result<BatchPtr> rows = convert_rows(batch);
  if (rows || rows.error().kind != ErrorKind::UnfitValue || !std::exchange(may_forget_dimensions_, false)) return rows;
  arrow::FieldVector fields = row_schema_->fields();
  for (size_t index = 0; index < fields.size(); ++index) {
    const ColumnType type = schema_->columns[index].type;
    if (is_vector(type)) fields[index] = fields[index]->WithType(arrow_type_of(type));
  }
  row_schema_ = arrow::schema(std::move(fields));
  return convert_rows(batch);
}

Result<BatchPtr> Coercion::convert_rows(const ColumnBatch& batch) {
  const std::vector<const InputColumn*> inputs = TRY(match_columns(batch));
  const std::vector<SchemaColumn>& columns = schema_->columns;
  const int64_t rows = batch.row_count;

  std::vector<Derivation> derivations;
  for (const VectorDerivation& derivation : schema_->derivations) {
    const auto [source, target] = derivations.emplace_back(TRY(positions_of(*schema_, derivation)));
    if (inputs[target] && std::ssize(inputs[target]->omitted) < rows) return system_maintained(derivation.target);
    if ((!inputs[source] || !inputs[source]->omitted.empty()) && !columns[source].constraints.default_value) {
      return invalid_input("write must include source vector column '", derivation.source, "' required by '",
                           derivation.target, "'");
    }
  }

  arrow::ArrayVector arrays(columns.size());
  const auto convert_column = [&](size_t index) -> Status {
    const SchemaColumn& column = columns[index];
    const TypePtr& type = row_schema_->field(index)->type();
    const Value fallback = convert_insert_value(column, now_);
    arrays[index] = TRY(inputs[index] ? convert_input(*inputs[index], rows, column, type, fallback, rules_)
                                      : repeat_default(rows, column, type, fallback, rules_));
    return {};
  };
  if (rows * std::ssize(columns) >= kParallelCells) {
    TRY(parallel_for(columns.size(), convert_column));
  } else {
    for (size_t index = 0; index < columns.size(); ++index) TRY(convert_column(index));
  }
  for (const auto [source, target] : derivations) {
    arrays[target] = TRY(convert_array(arrays[source], columns[target], row_schema_->field(target)->type(), rules_));
  }

  for (size_t index = 0; index < columns.size(); ++index) {
    const std::shared_ptr<arrow::Field>& field = row_schema_->field(index);
    if (is_vector(columns[index].type) && !field->type()->Equals(*arrays[index]->type())) {
      row_schema_ = TRY(row_schema_->SetField(index, field->WithType(arrays[index]->type())));
    }
  }
  rules_.first_row += rows;
  return make_batch(row_schema_, rows, std::move(arrays));
}

Result<RowChanges> coerce(const TableSnapshot& table, const ColumnBatch& batch, const CoerceOptions& options) {
  Coercion coercion(table, options);
  BatchPtr rows = TRY(coercion.convert(batch));
  if (batch.row_count == 0) return RowChanges{table.schema()};
  return RowChanges{coercion.schema(), {std::move(rows)}};
}

Result<CellChanges> coerce_changes(const TableSnapshot& table, RowIds ids, const ColumnBatch& batch,
                                   const CoerceOptions& options) {
  const FileSchema& schema = *table.schema();
  const auto type_at = [&](size_t position) { return table.arrow_schema()->field(position + 1)->type(); };
  ConversionRules rules = rules_for(table);
  rules.exact = options.exact;
  rules.nan_is_missing = options.nan_is_missing;
  rules.is_update = true;
  const int64_t now = now_micros();

  CellChanges changes{std::move(ids)};
  constexpr size_t kNone = SIZE_MAX;
  std::vector<size_t> places(schema.columns.size(), kNone);  // among the changed columns
  const auto values_at = [&](size_t position) {
    return places[position] == kNone ? nullptr : &changes.values[places[position]];
  };
  const auto set = [&](size_t position, ArrayPtr values) {
    if (ArrayPtr* earlier = values_at(position)) return void(*earlier = std::move(values));
    places[position] = changes.columns.size();
    changes.columns.push_back(position);
    changes.values.push_back(std::move(values));
  };

  ColumnFinder columns(schema);
  for (const InputColumn& input : batch.columns) {
    if (input.name == kIdColumn) return invalid_input("UPDATE cannot assign to internal _id");
    const std::optional<size_t> position = columns.find(input.name);
    if (!position) return invalid_input("UPDATE column '", input.name, "' does not exist");
    if (std::ranges::count(schema.derivations, input.name, &VectorDerivation::target))
      return system_maintained(input.name);
    const SchemaColumn& column = schema.columns[*position];
    const Value fallback = input.omitted.empty() ? Value() : convert_insert_value(column, now);
    set(*position, TRY(convert_input(input, changes.ids.size(), column, type_at(*position), fallback, rules)));
  }
  for (const VectorDerivation& derivation : schema.derivations) {
    const auto [source, target] = TRY(positions_of(schema, derivation));
    if (const ArrayPtr* vectors = values_at(source)) {
      set(target, TRY(convert_array(*vectors, schema.columns[target], type_at(target), rules)));
    }
  }
  return changes;
}

}  // namespace corvane
