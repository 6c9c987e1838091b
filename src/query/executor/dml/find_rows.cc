#include "query/executor/dml/find_rows.h"

#include "data/array_value.h"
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
Result<FoundRows> collect_rows(BatchSource& source, const QueryContext& context) {
  FoundRows found{.cells = TRY(concatenate(source.schema(), TRY(collect(source, context))))->columns()};
  const std::span<const RowId> ids = values_of<RowId>(*found.cells.back());
  found.ids.assign(ids.begin(), ids.end());
  found.cells.pop_back();
  return found;
}

}  // namespace

Result<FoundRows> find_rows(const SnapshotPtr& table, ScanPredicate filter, const std::vector<int>& fields,
                            const QueryContext& context) {
  return collect_rows(*TRY(scan(table, {.columns = with_ids(fields), .filter = std::move(filter)})), context);
}

Result<FoundRows> find_rows(const KeyedTable& table, std::string_view name, const std::optional<SqlExpr>& condition,
                            const std::vector<int>& fields, Execution& execution) {
  const SnapshotPtr& snapshot = table.snapshot();
  if (!condition) return find_rows(snapshot, ScanPredicate(), fields, execution.context);
  if (const std::optional<int64_t> id = sought_id(*condition)) {
    FoundRows found;
    if (TRY(snapshot->locate(static_cast<RowId>(*id)))) found.ids = {static_cast<RowId>(*id)};
    if (!fields.empty()) found.cells = TRY(gather(*snapshot, TRY(locate(*snapshot, found.ids)), fields))->columns();
    return found;
  }
  Scope scope = statement_scope(name, *snapshot->arrow_schema(), execution);
  scope.set_text_search(
      std::make_shared<TextSearch>(execution, std::string(name), table.table(), snapshot, &*condition));
  const Expression predicate = TRY(bind_predicate(*condition, scope, execution.context));
  const std::optional<RowIds> ids =
      rewrites_enabled() ? TRY(find_ids(table, *condition, KeySources::All)) : std::nullopt;
  Expressions conditions;
  if (ids) conditions.push_back(TRY(has_id_among(*ids)));
  std::ranges::move(predicate.conjuncts(), std::back_inserter(conditions));
  const SourcePtr rows = TRY(filtered(scanned(snapshot), std::move(conditions))->open({.columns = with_ids(fields)}));
  return collect_rows(*rows, execution.context);
}

}  // namespace corvane
