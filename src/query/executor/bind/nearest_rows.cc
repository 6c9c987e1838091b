#include "query/executor/bind/nearest_rows.h"

#include "compute/nearest.h"
#include "query/executor/context/table_names.h"
#include "storage/on_demand/mmap_scan/gather.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

// The rows that are gathered at a time.
constexpr size_t kGatheredRows = crossover(1024);

struct Search {
  VectorQueries query;  // a single one
  uint64_t k;
  QueryContext* context;
};

Result<Search> search_of(std::string_view metric, std::span<const double> vector, uint64_t k, QueryContext& context) {
  const std::optional<DistanceMetric> known = parse_distance_metric(metric);
  if (!known) return invalid_input("topk_distance: unknown metric '", metric, "'");
  Search search{{*known, static_cast<uint32_t>(vector.size()), {vector.begin(), vector.end()}}, k, &context};
  if (!search.query.are_sound()) {
    return invalid_input("topk_distance: query vector must be non-empty and contain only finite values");
  }
  return search;
}

Status check_vector_column(std::string_view name, const arrow::DataType* type) {
  if (!type) return invalid_input("topk_distance: column '", name, "' not found");
  if (holds_vectors(*type)) return {};
  return invalid_input("topk_distance: column '", name, "' is not a vector column");
}

// Ids and distances, charged to the query's budget.
Result<RowsPtr> run(const Search& search, BatchSource& source, const SchemaPtr& schema) {
  const auto answers = TRY(nearest(source, search.query, search.k, *search.context));
  const Vector<Neighbour>& neighbours = answers[0];
  MemoryReservation reservation(search.context->budget);
  TRY(reservation.grow(neighbours.size() * sizeof(Neighbour)));
  Batches batches{neighbour_batch(schema, neighbours)};
  return collected_rows(schema, std::move(batches), std::move(reservation));
}

// Gives the rows of a table that a search has found, in its order. Behind the table's columns stands the distance.
class FoundRows final : public BatchSource {
 public:
  FoundRows(SchemaPtr schema, SnapshotPtr table, int vectors, Search search, Columns columns)
      : BatchSource(std::move(schema)),
        table_(std::move(table)),
        vectors_(vectors),
        search_(std::move(search)),
        columns_(std::move(columns)) {
    std::ranges::copy_if(columns_, std::back_inserter(stored_), [&](int column) { return !is_distance(column); });
    // Any blob may be large.
    if (std::ranges::any_of(stored_, [&](int column) { return is_blob_column(*table_, column); })) morsel_rows_ = 1;
  }

  Result<size_t> next_run() override {
    if (found_) return 0;
    const SourcePtr vectors = TRY(scan(table_, {.columns = {vectors_, 0}}));
    found_ = TRY(run(search_, *vectors, neighbour_schema("_id", "dist")));
    return (found_->batches[0]->num_rows() + morsel_rows_ - 1) / morsel_rows_;
  }

  Status read(size_t morsel, BatchSink sink) override {
    const BatchPtr rows = found_->batches[0]->Slice(morsel * morsel_rows_, morsel_rows_);
    const Vector<RowPosition> positions = TRY(locate(*table_, values_of<RowId>(*rows->column(0))));
    arrow::ArrayVector gathered = TRY(gather_columns(*table_, positions, stored_)), columns;
    for (auto next = gathered.begin(); const int column : columns_) {
      columns.push_back(is_distance(column) ? rows->column(1) : std::move(*next++));
    }
    return sink(make_batch(schema(), rows->num_rows(), std::move(columns)));
  }

 private:
  bool is_distance(int column) const { return column == table_->arrow_schema()->num_fields(); }

  const SnapshotPtr table_;
  const int vectors_;
  const Search search_;
  const Columns columns_;
  Columns stored_;  // those of the table
  int64_t morsel_rows_ = kGatheredRows;
  RowsPtr found_;
};

// Opened for the columns wanted and for so many rows at most.
using OpenSearch = std::function<Result<SourcePtr>(const Columns& columns, Search search)>;

class SearchRelation final : public Relation {
 public:
  SearchRelation(SchemaPtr schema, Search search, OpenSearch open)
      : Relation(schema->num_fields()),
        schema_(std::move(schema)),
        search_(std::move(search)),
        open_(std::move(open)) {}

  TypePtr type(int column) const override { return logical_type(schema_->field(column)->type()); }
  RowEstimate make_estimate(const Expressions& conditions) const override {
    return guess_rows(static_cast<double>(search_.k), conditions.size());
  }

  Result<SourcePtr> open(RowRequest request) const override {
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound bound) {
      Search search = search_;
      search.k = std::min(search.k, bound.value_or(search.k));
      return open_(columns, std::move(search));
    });
  }

 private:
  const SchemaPtr schema_;
  const Search search_;
  const OpenSearch open_;
};

RelationPtr nearest_rows(SnapshotPtr table, int vectors, SchemaPtr schema, Search search) {
  return std::make_shared<SearchRelation>(schema, std::move(search),
                                          [=](const Columns& columns, Search search) -> Result<SourcePtr> {
                                            arrow::FieldVector fields;
                                            for (const int column : columns) fields.push_back(schema->field(column));
                                            return std::make_unique<FoundRows>(arrow::schema(std::move(fields)), table,
                                                                               vectors, std::move(search), columns);
                                          });
}

// `read` are the columns of `input` with the vectors and, if there are any, the ids.
RelationPtr nearest_ids(RelationPtr input, Columns read, SchemaPtr schema, Search search) {
  return std::make_shared<SearchRelation>(schema, std::move(search),
                                          [=](const Columns& columns, Search search) -> Result<SourcePtr> {
                                            auto open = [=, search = std::move(search)]() -> Result<SourcePtr> {
                                              const SourcePtr rows = TRY(input->open({read}));
                                              return source_of(TRY(run(search, *rows, schema)));
                                            };
                                            return pick(deferred(schema, std::move(open)), columns);
                                          });
}

Failure no_such_table(std::string_view name) { return not_found("topk_distance: table '", name, "' does not exist"); }

bool is_missing(const Result<NamedSource>& source) { return !source && source.error().kind == ErrorKind::NotFound; }

}  // namespace

Result<BoundQuery> bind_nearest_rows(const from::TopkDistance& search, const Binding& binding) {
  const SessionState& state = *binding.execution.state;
  const std::string name = name_of_searched_table(state);
  Result<NamedSource> source = resolve_source(name, binding.execution);
  if (is_missing(source)) return no_such_table(table_name_of_path(TRY(resolve_table_path(name, state))));
  const SnapshotPtr table = TRY(std::move(source)).snapshot;
  if (!table) return no_such_table(name);  // a view

  Search wanted = TRY(search_of(search.metric, search.query, search.k, binding.context()));
  const SchemaPtr& stored = table->arrow_schema();
  const int vectors = stored->GetFieldIndex(search.col);
  TRY(check_vector_column(search.col, vectors < 0 ? nullptr : stored->field(vectors)->type().get()));
  const SchemaPtr schema = TRY(stored->AddField(stored->num_fields(), arrow::field("dist", arrow::float64(), false)));
  BoundQuery rows = with_columns_of(*schema, nearest_rows(table, vectors, schema, std::move(wanted)));
  rows.columns.front().nullable = rows.columns.back().nullable = false;
  return rows;
}

const expr::ExplodeRename* exploded_search(const SelectStatement& select) {
  const auto* item = select.columns.size() == 1 ? select.columns[0].get_if<item::Expression>() : nullptr;
  const auto* exploded = item && select.from ? item->expr.get_if<expr::ExplodeRename>() : nullptr;
  return exploded && exploded->inner->is<expr::TopkDistance>() ? exploded : nullptr;
}

Result<BoundFrom> bind_exploded_search(const SelectStatement& select, const Binding& binding) {
  const expr::ExplodeRename& exploded = *exploded_search(select);
  const expr::TopkDistance& search = *exploded.inner->get_if<expr::TopkDistance>();
  if (exploded.names.size() != 2) return invalid_input("topk_distance: gives 2 columns, not ", exploded.names.size());

  Result<BoundFrom> bound = bind_from(select, binding);
  if (const auto* table = select.from->get_if<from::Table>(); table && !bound) {
    if (is_missing(resolve_source(table->table, binding.execution))) return no_such_table(unqualified(table->table));
  }
  BoundFrom from = TRY(std::move(bound));
  Search wanted = TRY(search_of(search.metric, search.query, search.k, binding.context()));
  const ScopeColumn *vectors = from.scope.find(search.col), *ids = from.scope.find("_id");
  TRY(check_vector_column(search.col, vectors ? vectors->type.get() : nullptr));
  Columns read{vectors->index};
  if (ids && ids->type->id() == arrow::Type::INT64) read.push_back(ids->index);

  const SchemaPtr schema = neighbour_schema(exploded.names[0], exploded.names[1]);
  BoundFrom found{nearest_ids(std::move(from.rows), std::move(read), schema, std::move(wanted)), binding.scope()};
  for (int i = 0; i < 2; ++i) found.scope.add({"", exploded.names[i], schema->field(i)->type(), i, "", false});
  return found;
}

}  // namespace corvane
