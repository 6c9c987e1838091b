// The methods that search the current table for the nearest vectors.
#include "compute/nearest.h"
#include "python/bindings/corv_storage.h"
#include "python/export.h"
#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {
namespace {

// Packed little-endian floats. ValueError when the last one is cut.
std::vector<float> floats_of(const nb::bytes& packed, std::string_view message) {
  if (packed.size() % sizeof(float) != 0) raise(PyExc_ValueError, message);
  std::vector<float> floats(packed.size() / sizeof(float));
  if (!floats.empty()) std::memcpy(floats.data(), packed.data(), packed.size());
  return floats;
}

void require_sound(const VectorQueries& queries, std::string_view message) {
  if (!queries.are_sound()) raise(PyExc_ValueError, message);
}

// Fails as `current_table` does, with the name of the exception in the message.
CalledTable table_with_vectors(CorvStorage& self) {
  try {
    return self.current_table();
  } catch (const nb::python_error& error) {
    raise(PyExc_ValueError, nb::str(error.type().attr("__qualname__")).c_str(), ": ", nb::str(error.value()).c_str());
  }
}

// The vectors of a column and the ids of their rows.
Result<SourcePtr> scan_vectors(const SnapshotPtr& table, std::string_view column, ScanPredicate filter = {}) {
  const int index = table->arrow_schema()->GetFieldIndex(std::string(column));
  if (index < 0) return invalid_input("column '", column, "' not found");
  if (!holds_vectors(*table->arrow_schema()->field(index)->type())) {
    return invalid_input("column '", column, "' is not a vector column");
  }
  return scan(table, {.columns = {index, 0}, .filter = std::move(filter)});
}

Result<ArrowAddresses> export_neighbours(std::span<const Neighbour> neighbours) {
  static const SchemaPtr schema = neighbour_schema("_id", "dist");
  return export_structs(QueryOutput(neighbour_batch(schema, neighbours)));
}

ArrowAddresses topk_distance(CorvStorage& self, std::string_view column, const nb::bytes& query, uint64_t k,
                             std::string_view metric_name) {
  VectorQueries queries{
      .values = floats_of(query, "_topk_distance_ffi: query_bytes must be raw little-endian float32 bytes")};
  queries.dimension = queries.values.size();
  require_sound(queries, "_topk_distance_ffi: query vector must be non-empty and contain only finite values");
  return table_with_vectors(self).read(
      [&](const SnapshotPtr& table) -> Result<ArrowAddresses> {
        const std::optional<DistanceMetric> metric = parse_distance_metric(metric_name);
        if (!metric) return invalid_input("_topk_distance_ffi: unknown metric '", metric_name, "'");
        queries.metric = *metric;
        QueryContext context;
        const SourcePtr vectors = TRY(scan_vectors(table, column));
        return export_neighbours(TRY(nearest(*vectors, queries, k, context))[0]);
      },
      Work::Sql);
}

// Checks that `accelerator` is the quantised companion of `source`.
Status check_companion(const FileSchema& schema, std::string_view source, std::string_view accelerator) {
  const auto found = std::ranges::find(schema.derivations, accelerator, &VectorDerivation::target);
  if (found == schema.derivations.end()) {
    return invalid_input("column '", accelerator, "' is not a registered quantized accelerator");
  }
  if (found->source != source) {
    return invalid_input("quantized column '", accelerator, "' derives from '", found->source, "', not '", source, "'");
  }
  if (found->codec_version == 1) return {};
  return invalid_input("quantized column '", accelerator, "' uses unsupported codec version ", found->codec_version);
}

Result<ScanPredicate> rows_of(std::span<const Neighbour> candidates) {
  std::vector<Value> ids;
  for (const Neighbour& candidate : candidates) ids.push_back(Value::int64(candidate.id));
  return ScanPredicate::test(0, TRY(ColumnPredicate::in_list(arrow::int64(), ids)));
}

ArrowAddresses topk_rescore(CorvStorage& self, std::string_view source, std::string_view accelerator,
                            const nb::bytes& query, uint64_t k, uint64_t candidate_k, std::string_view metric_name) {
  if (k == 0 || k > candidate_k) raise(PyExc_ValueError, "candidate_k must be greater than or equal to k");
  VectorQueries queries{.values = floats_of(query, "query_bytes must be raw little-endian float32 bytes")};
  queries.dimension = queries.values.size();
  require_sound(queries, "query vector must be non-empty and contain only finite values");
  const std::optional<DistanceMetric> metric = parse_distance_metric(metric_name);
  if (!metric) raise(PyExc_ValueError, "unknown vector distance metric");
  queries.metric = *metric;
  const CalledTable called = table_with_vectors(self);
  const bool has_pending = self.has_pending_overlay_writes();
  return called.read(
      [&](const SnapshotPtr& table) -> Result<ArrowAddresses> {
        TRY(check_companion(*table->schema(), source, accelerator));
        if (has_pending) return invalid_input("quantized rescore requires pending writes to be flushed");
        QueryContext context;
        const SourcePtr codes = TRY(scan_vectors(table, accelerator));
        const uint32_t dimension = as_vector_type(*codes->schema()->field(0)->type())->dimension();
        if (dimension > 0 && dimension != queries.dimension) {
          return invalid_input("query dimension ", queries.dimension, " does not match accelerator dimension ",
                               dimension);
        }
        const auto candidates = TRY(nearest(*codes, queries, candidate_k, context));
        // In storage order, so that equally near rows come as from a search of the source column.
        const SourcePtr vectors = TRY(scan_vectors(table, source, TRY(rows_of(candidates[0]))));
        return export_neighbours(TRY(nearest(*vectors, queries, k, context))[0]);
      },
      Work::Sql);
}

struct Record {
  double id;
  double distance;
};

nb::bytes batch_topk(CorvStorage& self, std::string_view column, const nb::bytes& queries_bytes, uint64_t n_queries,
                     uint64_t k, std::string_view metric_name) {
  if (n_queries == 0 || k == 0) return nb::bytes("", 0);
  VectorQueries queries{.values =
                            floats_of(queries_bytes, "_batch_topk_ffi: queries_bytes length must be a multiple of 4")};
  if (queries.values.size() % n_queries != 0) {
    raise(PyExc_ValueError, "_batch_topk_ffi: queries_bytes length must be divisible by n_queries");
  }
  queries.dimension = queries.values.size() / n_queries;
  require_sound(queries, "_batch_topk_ffi: query vectors must be non-empty and contain only finite values");
  const CalledTable called = table_with_vectors(self);

  // Before the search, which may take long.
  Py_ssize_t size;
  if (__builtin_mul_overflow(n_queries, k, &size) || __builtin_mul_overflow(size, sizeof(Record), &size)) {
    PyErr_NoMemory();
    nb::raise_python_error();
  }
  const nb::bytes answer = owned<nb::bytes>(PyBytes_FromStringAndSize(nullptr, size));
  char* out = PyBytes_AS_STRING(answer.ptr());
  called.read(
      [&](const SnapshotPtr& table) -> Status {
        const std::optional<DistanceMetric> metric = parse_distance_metric(metric_name);
        if (!metric) return invalid_input("_batch_topk_ffi: unknown metric '", metric_name, "'");
        queries.metric = *metric;
        QueryContext context;
        const SourcePtr vectors = TRY(scan_vectors(table, column));
        for (const Vector<Neighbour>& neighbours : TRY(nearest(*vectors, queries, k, context))) {
          for (uint64_t rank = 0; rank < k; ++rank, out += sizeof(Record)) {
            const bool found = rank < neighbours.size();
            const Record record = found ? Record{static_cast<double>(neighbours[rank].id), neighbours[rank].distance}
                                        : Record{-1, std::numeric_limits<double>::infinity()};
            std::memcpy(out, &record, sizeof record);
          }
        }
        return {};
      },
      Work::Sql);
  return answer;
}

}  // namespace

Methods vector_methods() {
  return {
      method<topk_distance>("_topk_distance_ffi($self, col, query_bytes, k, metric)"),
      method<topk_rescore>(
          "_topk_rescore_ffi($self, source_col, accelerator_col, query_bytes, k, candidate_k, metric)"),
      method<batch_topk>("_batch_topk_ffi($self, col, queries_bytes, n_queries, k, metric)"),
  };
}

}  // namespace corvane
