#include "query/executor/dml/find_rows.h"

#include "data/array_value.h"
#include "data/text_size.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/bind/index_access.h"
#include "query/executor/bind/query.h"
#include "query/executor/context/text_search.h"
#include "query/executor/plan/relation.h"
#include "query/planner/access_path.h"
#include "query/planner/rewrites.h"
#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {
namespace {

std::vector<int> with_ids(std::vector<int> fields) {
  fields.push_back(0);
  return fields;
}

// `source` gives the fields that were asked for, and behind them the ids.
Result<std::vector<FoundRows>> collect_rows(BatchSource& source, const QueryContext& context) {
  constexpr uint64_t kMostBytes = 256 << 20;
  std::vector<FoundRows> parts(1);
  Batches batches;
  arrow::ArrayVector ids;
  MemoryReservation of_ids(context.budget);
  uint64_t bytes = 0, part_rows = 0;
  const auto end_part = [&]() -> Status {
    parts.back().ids.reserve(std::exchange(part_rows, 0));  // growing would copy them again and again
    for (const ArrayPtr& some : std::exchange(ids, {})) {
      const std::span<const RowId> values = values_of<RowId>(*some);
      parts.back().ids.insert(parts.back().ids.end(), values.begin(), values.end());
    }
    if (source.schema()->num_fields() == 1) return {};
    parts.back().cells = TRY(concatenate(source.schema(), std::exchange(batches, {})))->columns();
    parts.back().cells.pop_back();
    return {};
  };
  TRY(for_each_batch(source, context, [&](const BatchPtr& batch) -> Result<Flow> {
    TRY(of_ids.grow(batch->num_rows() * sizeof(RowId)));
    if (batch->num_columns() > 1) {
      const uint64_t more = byte_size(*batch) + coded_text_size(*batch);
      if (bytes > 0 && bytes + more > kMostBytes) {
        TRY(end_part());
        parts.emplace_back();
        bytes = 0;
      }
      bytes += more;
      batches.push_back(batch);
    }
    ids.push_back(batch->columns().back());
    part_rows += batch->num_rows();
    return Flow::Continue;
  }));
  TRY(end_part());
  of_ids.leave_charged();
  return parts;
}

}  // namespace

Result<std::vector<FoundRows>> find_rows(const SnapshotPtr& table, ScanPredicate filter, const std::vector<int>& fields,
                                         const QueryContext& context) {
  return collect_rows(
      *TRY(scan(table, {.columns = with_ids(fields), .filter = std::move(filter), .context = &context})), context);
}

Result<std::vector<FoundRows>> find_rows(const KeyedTable& table, std::string_view name,
                                         const std::optional<SqlExpr>& condition, const std::vector<int>& fields,
                                         Execution& execution) {
  const SnapshotPtr& snapshot = table.snapshot();
  if (const std::optional<int64_t> id = condition ? sought_id(*condition) : std::nullopt) {
    FoundRows found;
    if (TRY(snapshot->locate(static_cast<RowId>(*id)))) found.ids = {static_cast<RowId>(*id)};
    if (!fields.empty()) found.cells = TRY(gather(*snapshot, TRY(locate(*snapshot, found.ids)), fields))->columns();
    return std::vector{std::move(found)};
  }
  return collect_rows(*TRY(open_found_rows(table, name, condition, fields, execution)), execution.context);
}

Result<SourcePtr> open_found_rows(const KeyedTable& table, std::string_view name,
                                  const std::optional<SqlExpr>& condition, const std::vector<int>& fields,
                                  Execution& execution) {
  const SnapshotPtr& snapshot = table.snapshot();
  if (!condition) return scan(snapshot, {.columns = with_ids(fields), .context = &execution.context});
  Scope scope = statement_scope(name, *snapshot->arrow_schema(), execution);
  scope.set_text_search(
      std::make_shared<TextSearch>(execution, std::string(name), table.table(), snapshot, &*condition));
  const Expression predicate = TRY(bind_predicate(*condition, scope, execution.context));
  const std::optional<RowIds> ids = rewrites_enabled() ? TRY(find_ids(table, *condition, scope)) : std::nullopt;
  Expressions conditions;
  if (ids) conditions.push_back(TRY(has_id_among(*ids)));
  std::ranges::move(predicate.conjuncts(), std::back_inserter(conditions));
  return filtered(scanned(snapshot, nullptr, &execution.context), std::move(conditions))
      ->open({.columns = with_ids(fields)});
}

}  // namespace corvane
