// The methods that read rows of the current table by one condition on one column. They see every row that a SELECT
// sees outside the object's transaction. None stands for a request that they refuse.
#include "python/bindings/corv_storage.h"
#include "python/bindings/selection.h"
#include "python/results.h"
#include "query/executor/context/table_names.h"
#include "query/executor/dml/update.h"
#include "query/executor/operators/order.h"
#include "query/parser/parser.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

using Answer = std::optional<QueryOutput>;

nb::object lists_or_none(const Answer& rows) {
  return rows ? nb::object(answer("columns_dict", column_lists(*rows))) : nb::none();
}

// Dates and times count as the numbers that Python gets for them, booleans as 0 and 1.
bool has_numbers(const arrow::DataType& type) {
  constexpr arrow::Type::type kKinds[] = {arrow::Type::INT64, arrow::Type::DOUBLE, arrow::Type::BOOL,
                                          arrow::Type::DATE32, arrow::Type::TIMESTAMP};
  return std::ranges::count(kKinds, type.id()) > 0;
}

// The rows of the page whose `column` meets the comparison. Nothing when the table lacks the column, or it is no column
// of text beside a text, and of numbers beside a number.
ScanOutcome<QueryOutput> read_page(const SnapshotPtr& table, const std::string& column, Comparison comparison,
                                   const Value& value, const ColumnList& columns, Page page) {
  const std::optional<ColumnList> position = columns_named(*table, {&column, 1});
  if (!position) return std::nullopt;
  const TypePtr type = logical_type(table->arrow_schema()->field(position->front())->type());
  if (value.is_number() ? !has_numbers(*type) : !is_text(*type)) return std::nullopt;
  ScanPredicate filter = ScanPredicate::test(position->front(), TRY(ColumnPredicate::compare(type, comparison, value)));
  const uint64_t limit = page.limit.value_or(UINT64_MAX);
  const RowBound bound = limit <= UINT64_MAX - page.offset ? RowBound(page.offset + limit) : std::nullopt;
  QueryContext context;
  const SourcePtr rows = order(TRY(scan(table, {columns, std::move(filter), bound})), {}, page, context);
  return QueryOutput(rows->schema(), TRY(collect(*rows, context)));
}

ScanOutcome<Row> first_row(const SnapshotPtr& table, const std::string& column, const std::string& text,
                           ColumnList columns) {
  const Answer found = TRY(read_page(table, column, Comparison::Eq, Value::string(text), {0}, {0, 1}));
  if (!found || count_rows(found->batches()) == 0) return std::nullopt;
  const int64_t id = values_of<int64_t>(*found->batches()[0]->column(0))[0];
  return Row::read(table, id, std::move(columns));
}

nb::object row_or_none(const std::optional<Row>& row) {
  return row ? nb::object(answer("columns_dict", row->to_dict())) : nb::none();
}

bool has_side_file(const TableSnapshot& table) {
  for (size_t index = 0; index < table.segment_count(); ++index) {
    if (table.segment(index).source() == Segment::Source::SideFile) return true;
  }
  return false;
}

nb::object retrieve_first(CorvStorage& self, const std::string& column, const std::string& value) {
  if (column.empty()) return nb::none();
  return row_or_none(self.current_table().read([&](const SnapshotPtr& table) -> ScanOutcome<Row> {
    if (has_side_file(*table)) return std::nullopt;
    return first_row(table, column, value, all_columns(*table));
  }));
}

nb::object retrieve_projected_first(CorvStorage& self, const std::string& filter_column, const std::string& value,
                                    const Names& columns) {
  if (filter_column.empty() || columns.empty()) return nb::none();
  return row_or_none(self.current_table().read([&](const SnapshotPtr& table) -> ScanOutcome<Row> {
    std::optional<ColumnList> wanted = columns_named(*table, columns);
    if (!wanted) return std::nullopt;
    return first_row(table, filter_column, value, std::move(*wanted));
  }));
}

nb::object retrieve_projected_page(CorvStorage& self, const std::string& filter_column, const std::string& value,
                                   const Names& columns, uint64_t limit, uint64_t offset) {
  if (filter_column.empty() || columns.empty()) return nb::none();
  return lists_or_none(self.current_table().read([&](const SnapshotPtr& table) -> ScanOutcome<QueryOutput> {
    const std::optional<ColumnList> wanted = columns_named(*table, columns);
    if (!wanted) return std::nullopt;
    const int position = table->arrow_schema()->GetFieldIndex(filter_column);
    if (limit > 0 && position >= 0 && !is_text(*table->arrow_schema()->field(position)->type())) {
      return invalid_input("column '", filter_column, "' is not a string column");
    }
    return read_page(table, filter_column, Comparison::Eq, Value::string(value), *wanted, {offset, limit});
  }));
}

std::optional<Comparison> comparison_named(std::string_view name) {
  using enum Comparison;
  constexpr std::pair<std::string_view, Comparison> kNames[] = {
      {"<", Lt}, {"<=", Le}, {"=", Eq}, {">=", Ge}, {">", Gt}};
  const auto* found = std::ranges::find(kNames, name, &std::pair<std::string_view, Comparison>::first);
  return found == std::end(kNames) ? std::nullopt : std::optional(found->second);
}

Value bound_of(const Number& number) {
  return number.integer ? Value::int64(*number.integer) : Value::float64(number.real);
}

// SQL compares dates and times with integers alone. Returns the one that means the same as `bound`: x > 4 for x > 4.5.
Value whole_bound(Comparison comparison, double bound) {
  const bool rounds_up = comparison == Comparison::Lt || comparison == Comparison::Ge;
  const double whole = rounds_up ? std::ceil(bound) : std::floor(bound);
  if (std::isnan(bound) || (comparison == Comparison::Eq && whole != bound)) return {};  // NULL, which no row meets
  return Value::int64(whole >= 0x1p63 ? INT64_MAX : whole < -0x1p63 ? INT64_MIN : static_cast<int64_t>(whole));
}

nb::object retrieve_range(CorvStorage& self, const std::string& filter_column, std::string_view op, const Number& value,
                          uint64_t limit, uint64_t offset) {
  const std::optional<Comparison> comparison = comparison_named(op);
  if (filter_column.empty() || !comparison) return nb::none();
  return lists_or_none(self.current_table().read([&](const SnapshotPtr& table) {
    return read_page(table, filter_column, *comparison, bound_of(value), all_columns(*table), {offset, limit});
  }));
}

// The plain aggregates of a select list. Callers know that other calls of a column, such as `MEDIAN(x)`, are left out;
// nothing when it has anything else, or no aggregate.
std::vector<SelectColumn> aggregates_of(std::string_view sql) {
  const Result<std::vector<SqlStatement>> statements = parse_statements(sql);
  const auto* query = statements && statements->size() == 1 ? (*statements)[0].get_if<statement::Select>() : nullptr;
  std::vector<SelectColumn> aggregates;
  for (const SelectColumn& item : query ? std::span(query->select.columns) : std::span<const SelectColumn>()) {
    const auto* aggregate = item.get_if<item::Aggregate>();
    const auto* computed = item.get_if<item::Expression>();
    const auto* call = computed ? computed->expr.get_if<expr::Function>() : nullptr;
    if (aggregate && !aggregate->distinct) {
      aggregates.push_back(item);
    } else if (!call || call->args.size() != 1 || !call->args[0].is<expr::Column>()) {
      return {};
    }
  }
  return aggregates;
}

nb::object aggregate_range(CorvStorage& self, std::string_view sql, std::string_view table,
                           const std::string& filter_column, std::string_view op, const Number& value) {
  const std::optional<Comparison> comparison = comparison_named(op);
  std::vector<SelectColumn> aggregates = aggregates_of(sql);
  if (table.empty() || filter_column.empty() || !comparison || aggregates.empty()) return nb::none();
  const CalledTable current = self.current_table();
  const std::string name(unquoted(table));
  const bool is_current = name == current.name() || equals_ignoring_case(name, "default");

  return lists_or_none(current.run([&] -> ScanOutcome<QueryOutput> {
    const Result<TablePtr> known =
        is_current ? Result<TablePtr>(current.target().table) : resolve_table(name, *self.session.state());
    if (!known || !TRY((*known)->exists())) return std::nullopt;
    const SnapshotPtr snapshot = TRY((*known)->snapshot());
    const auto filtered = snapshot->arrow_schema()->GetFieldByName(filter_column);
    if (!filtered || !has_numbers(*filtered->type())) return std::nullopt;
    const bool needs_integer = arrow::is_temporal(filtered->type()->id()) && !value.integer;
    Value bound = needs_integer ? whole_bound(*comparison, value.real) : bound_of(value);
    for (const SelectColumn& item : aggregates) {
      const auto& aggregate = *item.get_if<item::Aggregate>();
      const bool counts_rows =
          aggregate.func == AggregateFunction::Count && (!aggregate.column || is_digit(aggregate.column->front()));
      if (!counts_rows && (!aggregate.column || snapshot->arrow_schema()->GetFieldIndex(*aggregate.column) < 0)) {
        return std::nullopt;
      }
    }
    statement::Select query;
    query.select.columns = std::move(aggregates);
    query.select.from = from::Table{is_current ? current.name() : name};
    query.select.where_clause = expr::BinaryOp{SqlExpr(expr::Column{filter_column}),
                                               static_cast<BinaryOperator>(std::to_underlying(*comparison)),
                                               SqlExpr(expr::Literal{std::move(bound)})};
    return TRY(self.session_apart().execute(SqlStatement(std::move(query))));
  }));
}

}  // namespace

Methods filtered_read_methods() {
  return {
      method<retrieve_first>("retrieve_first_by_string_eq_limit1($self, column, value)"),
      method<retrieve_projected_first>(
          "retrieve_projected_first_by_string_eq_limit1($self, filter_column, value, columns)"),
      method<retrieve_projected_page>(
          "retrieve_projected_by_string_eq_limit($self, filter_column, value, columns, limit, offset)"),
      method<retrieve_range>("retrieve_by_numeric_range_limit($self, filter_column, op, value, limit, offset)"),
      method<aggregate_range>("execute_filtered_numeric_agg($self, sql, table, filter_column, op, value)"),
  };
}

}  // namespace corvane
