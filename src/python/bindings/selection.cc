#include "python/bindings/selection.h"

#include "data/array_value.h"
#include "python/results.h"
#include "query/parser/parser.h"
#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {
namespace {

template <class Kind>
Result<Kind> parse_with_condition(std::string_view head, std::string_view condition) {
  std::vector<SqlStatement> statements = TRY(parse_statements(concat(head, " WHERE ", condition)));
  if (statements.size() != 1 || !statements[0].is<Kind>()) {
    return invalid_input("Query parse error: Expected a condition and nothing behind it");
  }
  return std::move(*statements[0].get_if<Kind>());
}

}  // namespace

ColumnList all_columns(const TableSnapshot& table) {
  ColumnList columns(table.arrow_schema()->num_fields());
  std::iota(columns.begin(), columns.end(), 0);
  return columns;
}

std::optional<ColumnList> columns_named(const TableSnapshot& table, std::span<const std::string> names) {
  ColumnList columns;
  for (const std::string& name : names) {
    columns.push_back(table.arrow_schema()->GetFieldIndex(name));
    if (columns.back() < 0) return std::nullopt;
  }
  return columns;
}

RowIds row_ids(std::span<const int64_t> ids) { return {ids.begin(), ids.end()}; }

RowIds distinct_row_ids(std::span<const int64_t> ids) {
  RowIds distinct;
  std::ranges::copy_if(ids, std::back_inserter(distinct), [](int64_t id) { return id >= 0; });
  std::ranges::sort(distinct);
  distinct.erase(std::ranges::unique(distinct).begin(), distinct.end());
  return distinct;
}

Result<QueryOutput> rows_by_id(const TableSnapshot& table, std::span<const RowId> ids, const ColumnList& columns) {
  const Vector<RowPosition> positions = TRY(locate(table, ids));
  return QueryOutput(TRY(gather(table, positions, columns)));
}

Result<std::optional<Row>> Row::read(SnapshotPtr table, int64_t id, ColumnList columns) {
  const std::optional<RowPosition> position = TRY(table->locate(id));
  if (!position) return std::nullopt;
  Row row;
  row.cells_ = TRY(read_row(*table, *position, columns));
  row.table_ = std::move(table);
  row.columns_ = std::move(columns);
  return row;
}

nb::dict Row::to_dict() const {
  nb::dict dict;
  for (size_t i = 0; i < cells_.size(); ++i) {
    dict[to_python(table_->arrow_schema()->field(columns_[i])->name())] = to_python(cells_[i]);
  }
  return dict;
}

Result<SqlStatement> select_where(const std::string& table, std::optional<std::string_view> condition,
                                  std::optional<uint64_t> limit) {
  statement::Select query{{.columns = {item::All()}}};
  if (condition) query = TRY(parse_with_condition<statement::Select>("SELECT * FROM t", *condition));
  query.select.from = from::Table{table};
  if (limit) query.select.limit = std::min(*limit, query.select.limit.value_or(*limit));
  return query;
}

Result<SqlStatement> delete_where(const std::string& table, std::string_view condition) {
  auto deletion = TRY(parse_with_condition<statement::Delete>("DELETE FROM t", condition));
  deletion.table = table;
  return deletion;
}

}  // namespace corvane
