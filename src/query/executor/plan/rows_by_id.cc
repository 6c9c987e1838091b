#include "query/executor/plan/rows_by_id.h"

#include <numeric>

#include "data/concatenation.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {
namespace {

// The positions of `ids` in ascending order of the ids.
Selection sorted_positions(std::span<const int64_t> ids) {
  Selection positions(ids.size());
  std::iota(positions.begin(), positions.end(), 0);
  std::ranges::sort(positions, {}, [&](uint32_t position) { return ids[position]; });
  return positions;
}

struct FoundRows {
  RowsPtr rows;
  BatchPtr batch;  // all of `rows`
  Columns positions;
  Selection order;
};

Result<FoundRows> find_rows(std::span<const int64_t> ids, const Relation& input, const Columns& columns,
                            QueryContext& context) {
  const Selection wanted = sorted_positions(ids);
  std::vector<int64_t> ascending;
  for (const uint32_t position : wanted) ascending.push_back(ids[position]);
  const Expression is_wanted =
      Expression::column(0, input.type(0)).meets(ColumnPredicate::one_of(std::move(ascending)));

  InputColumns read(input.width());
  FoundRows found{.positions = read.add(columns)};
  const int id = read.add(0);
  found.rows = TRY(collect_charged(*TRY(input.open({read.columns(), {is_wanted}})), context));
  found.batch = TRY(hold(found.rows->schema, found.rows->batches));
  const Selection present = sorted_positions(values_of<int64_t>(*found.batch->column(id)));
  if (present.size() != wanted.size()) return invalid_data("several rows have one _id");
  found.order.resize(wanted.size());
  for (size_t i = 0; i < wanted.size(); ++i) found.order[wanted[i]] = present[i];
  return found;
}

}  // namespace

SourcePtr rows_by_id(SourcePtr ids, RelationPtr input, Columns columns, QueryContext& context) {
  const SchemaPtr schema = schema_of(columns, *input);
  auto open = [schema, ids = std::move(ids), input = std::move(input), columns = std::move(columns),
               &context]() mutable -> Result<SourcePtr> {
    const ArrayPtr wanted = TRY(materialize_column(*ids->schema(), TRY(collect(*ids, context)), 0));
    FoundRows found = TRY(find_rows(values_of<int64_t>(*wanted), *input, columns, context));
    const size_t pieces = (found.order.size() + kBatchRows - 1) / kBatchRows;
    arrow::ArrayVector arrays;
    for (const int position : found.positions) arrays.push_back(found.batch->column(position));
    const BatchPtr found_rows = make_batch(schema, found.batch->num_rows(), std::move(arrays));
    const auto take_piece = [found_rows, found = std::move(found)](size_t piece, BatchSink sink) {
      const RowSpan rest = RowSpan(found.order).subspan(piece * kBatchRows);
      return take_in_batches(found_rows, rest.first(std::min<size_t>(rest.size(), kBatchRows)), sink);
    };
    return generated_in_batches(schema, pieces, take_piece);
  };
  return deferred(schema, std::move(open));
}

}  // namespace corvane
