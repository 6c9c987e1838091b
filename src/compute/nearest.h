// The nearest neighbours of query vectors: exact, in one pass over the rows, on all cores.
#pragma once

#include "compute/vector_scorer.h"
#include "data/stream/batch_source.h"

namespace corvane {

struct VectorQueries {
  DistanceMetric metric;
  uint32_t dimension;
  std::vector<float> values;  // one or more vectors, one behind the other

  // Whether they have a dimension and no infinite or NaN value. Others are not searched for.
  bool are_sound() const;
};

struct Neighbour {
  int64_t id;      // the row's `_id`, or its position in the source where that has none
  float distance;  // as `reported_distance` gives it
};

// Whether a column of this type can be searched: one of vectors, or of binaries that hold packed floats.
bool holds_vectors(const arrow::DataType& type);

// Returns for each query the `k` nearest rows of `source`, or all if they are fewer; equally near ones in row order.
//
// The first column of `source` holds the vectors, a second one, if there is one, the rows' ids as Int64. A row without
// a vector is nobody's neighbour, nor is a binary of another length than the queries have. The search fails if the
// column has another dimension, or if all its binaries share one other length.
Result<std::vector<Vector<Neighbour>>> nearest(BatchSource& source, const VectorQueries& queries, uint64_t k,
                                               QueryContext& context);

// Neighbours as columns: the id as Int64, the distance as Float64, neither nullable.
SchemaPtr neighbour_schema(std::string_view id, std::string_view distance);
BatchPtr neighbour_batch(const SchemaPtr& schema, std::span<const Neighbour> neighbours);

}  // namespace corvane
