// The functions of vectors: of vector columns of any codec, of binaries that hold packed floats, and for distances also
// of text such as "[1, 2]".
#include <cmath>

#include "base/numbers.h"
#include "compute/vector_scorer.h"
#include "data/text_value.h"
#include "data/vector_codec.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/functions/registry.h"

namespace corvane {
namespace {

using Floats = std::span<const float>;

// Reads an operand row by row as floats.
class VectorCells {
 public:
  explicit VectorCells(const Operand& operand) : operand_(operand), stored_(as_vector_type(*operand.array->type())) {
    if (!stored_) bytes_.emplace(operand);
  }

  // Nothing for NULL, and for a value that is no vector. The floats hold until the next call.
  Result<std::optional<Floats>> at(size_t row) {
    if (operand_.is_constant) {
      if (!constant_) constant_ = TRY(read(0));
      return *constant_;
    }
    return read(row);
  }

 private:
  Result<std::optional<Floats>> read(size_t row) {
    if (operand_.array->IsNull(row)) return std::nullopt;
    if (stored_) {
      const Bytes payload = vector_payload(*operand_.array, row);
      if (stored_->codec() == VectorCodec::Float32) return packed(payload);
      scratch_.resize(stored_->dimension());
      TRY(decode_quantized_vector(stored_->codec(), payload, scratch_));
    } else if (operand_.type_id() == arrow::Type::BINARY) {
      return packed(as_bytes((*bytes_)[row]));
    } else {
      scratch_ = parse_vector_text((*bytes_)[row]).value_or(std::vector<float>());
      if (scratch_.empty()) return std::nullopt;
    }
    return scratch_;
  }

  std::optional<Floats> packed(Bytes bytes) {
    if (bytes.size() % sizeof(float) != 0) return {};
    const size_t dimension = bytes.size() / sizeof(float);
    if (reinterpret_cast<uintptr_t>(bytes.data()) % alignof(float) == 0) {
      return Floats(reinterpret_cast<const float*>(bytes.data()), dimension);
    }
    scratch_.resize(dimension);
    std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(scratch_.data()));
    return scratch_;
  }

  const Operand& operand_;
  const VectorType* stored_;
  std::optional<TextCells> bytes_;
  std::vector<float> scratch_;
  std::optional<std::optional<Floats>> constant_;
};

bool is_vector(const Node& node) { return node.type_id() == arrow::Type::BINARY || as_vector_type(*node.type()); }

Failure no_vector(std::string_view function) {
  return invalid_input(function, " requires a binary or fixed-size list vector column");
}

int64_t packed_dimension(std::string_view bytes) { return bytes.size() / sizeof(float); }

Result<NodePtr> dimension(Call& call) {
  if (!is_vector(*call.arguments[0])) return no_vector("VECTOR_DIM");
  const VectorType* stored = as_vector_type(*call.arguments[0]->type());
  if (!stored) return per_row<packed_dimension>(call);
  const auto kernel = [dimension = stored->dimension()](const Arguments& arguments) -> Result<ArrayPtr> {
    return make_array(arrow::int64(), Vector<int64_t>(arguments.rows, dimension), arguments.common_validity());
  };
  return apply_kernel(kernel, arrow::int64(), std::move(call.arguments));
}

Result<ArrayPtr> norm_kernel(const Arguments& arguments) {
  VectorCells vectors(arguments[0]);
  Vector<double> norms(arguments.rows);
  NullMarks nulls(arguments.rows);
  for (size_t row = 0; row < arguments.rows; ++row) {
    const std::optional<Floats> vector = TRY(vectors.at(row));
    if (!vector) nulls.mark(row);
    double sum = -0.0;
    for (const double value : vector.value_or(Floats())) sum += value * value;
    norms[row] = std::sqrt(sum);
  }
  return make_array(arrow::float64(), std::move(norms), std::move(nulls).into_validity());
}

Result<NodePtr> norm(Call& call) {
  if (!is_vector(*call.arguments[0])) return no_vector("VECTOR_NORM");
  return apply_kernel(norm_kernel, arrow::float64(), std::move(call.arguments));
}

Result<ArrayPtr> text_kernel(const Arguments& arguments) {
  VectorCells vectors(arguments[0]);
  TextWriter writer(arguments);
  for (size_t row = 0; row < arguments.rows; ++row) {
    const std::optional<Floats> vector = TRY(vectors.at(row));
    if (!vector) {
      writer.end_null_row();
      continue;
    }
    writer.text() += '[';
    for (const float& value : *vector) {
      if (&value != vector->data()) writer.text() += ',';
      append_float(writer.text(), value, FloatStyle::Plain);
    }
    writer.text() += ']';
    TRY(writer.end_row());
  }
  return std::move(writer).finish();
}

Result<NodePtr> to_text(Call& call) {
  if (!is_vector(*call.arguments[0])) return no_vector("VECTOR_TO_STRING");
  return text_from<text_kernel>(call);
}

// Of the rows of a column that holds vectors or packed floats.
Result<ArrayPtr> distances_to(DistanceMetric metric, Floats query, const arrow::Array& column) {
  const VectorType* stored = as_vector_type(*column.type());
  const VectorScorer scorer(metric, stored ? stored->codec() : VectorCodec::Float32, query.size(), query);
  const VectorRows vectors = find_vectors(column, query.size());
  Vector<float> scores(vectors.rows.size());
  TRY(scorer.score(vectors, scores.data()));

  Vector<double> distances(column.length());
  Bitmap found(column.length(), false);
  for (size_t i = 0; i < scores.size(); ++i) {
    distances[vectors.rows[i]] = function_value(metric, scores[i]);
    found.set(vectors.rows[i]);
  }
  const bool all = scores.size() == distances.size();
  return make_array(arrow::float64(), std::move(distances), all ? nullptr : std::move(found).into_buffer());
}

Result<ArrayPtr> distance_kernel(DistanceMetric metric, const Arguments& arguments) {
  // A distance is the same both ways.
  const bool swapped = arguments[0].is_constant;
  const Operand &column = arguments[swapped], &other = arguments[!swapped];
  VectorCells vectors(column), queries(other);
  if (other.is_constant && !is_text(*column.array->type())) {
    const std::optional<Floats> query = TRY(queries.at(0));
    if (query && !query->empty()) return distances_to(metric, *query, *column.array);
  }
  Vector<double> distances(arguments.rows);
  NullMarks nulls(arguments.rows);
  for (size_t row = 0; row < arguments.rows; ++row) {
    const std::optional<Floats> vector = TRY(vectors.at(row));
    const std::optional<Floats> query = TRY(queries.at(row));
    if (vector && query && vector->size() == query->size()) {
      distances[row] = distance(metric, *vector, *query);
    } else {
      nulls.mark(row);
    }
  }
  return make_array(arrow::float64(), std::move(distances), std::move(nulls).into_validity());
}

// The second argument of a distance. A constant becomes packed floats.
Result<NodePtr> as_query(NodePtr query) {
  if (!is_vector(*query) && !is_text(*query)) return invalid_input("Cannot extract query vector from argument");
  const Value* value = constant_of(query);
  if (!value || value->is_null()) return query;
  if (is_text(*query)) {
    const std::vector<float> floats = TRY(parse_query_vector(value->as_bytes()));
    return constant(Value::binary({reinterpret_cast<const char*>(floats.data()), floats.size() * sizeof(float)}));
  }
  if (value->as_bytes().size() % sizeof(float) != 0) return invalid_data("Empty or invalid binary vector");
  return query;
}

// Nothing when it may differ from row to row, and for a column that has no vector yet.
std::optional<size_t> fixed_dimension(const NodePtr& vectors) {
  if (const VectorType* stored = as_vector_type(*vectors->type())) {
    return stored->dimension() > 0 ? std::optional<size_t>(stored->dimension()) : std::nullopt;
  }
  const Value* value = constant_of(vectors);
  return value && !value->is_null() ? std::optional<size_t>(packed_dimension(value->as_bytes())) : std::nullopt;
}

template <DistanceMetric kMetric>
Result<NodePtr> measured(Call& call) {
  const NodePtr vectors = call.arguments[0], query = TRY(as_query(call.arguments[1]));
  if (!is_vector(*vectors) && !is_text(*vectors)) {
    return invalid_input("array_distance: first argument must be a Binary (vector), FixedSizeList, or String column");
  }
  if (as_vector_type(*vectors->type())) {
    const std::optional<size_t> own = fixed_dimension(vectors), other = fixed_dimension(query);
    if (own && other && own != other) {
      return invalid_input("array_distance: FixedSizeList dim ", *own, " != query dim ", *other);
    }
  }
  return apply_kernel(std::bind_front(distance_kernel, kMetric), arrow::float64(), {vectors, query});
}

template <DistanceMetric kMetric>
constexpr FunctionEntry distance_entry(std::string_view names) {
  return {
      names, 2, 2, "Vector distance function requires exactly 2 arguments, got {count}", "V", "", measured<kMetric>};
}

using enum DistanceMetric;

// clang-format off
constexpr FunctionEntry kVectorFunctions[] = {
    {"VECTOR_DIM ARRAY_LENGTH", 1, 1, "VECTOR_DIM requires 1 argument", "V", "", dimension},
    {"VECTOR_NORM L2_NORM", 1, 1, "VECTOR_NORM requires 1 argument", "V", "", norm},
    {"VECTOR_TO_STRING ARRAY_TO_STRING", 1, 1, "VECTOR_TO_STRING requires 1 argument", "V", "", to_text},
    distance_entry<L2>("L2_DISTANCE EUCLIDEAN_DISTANCE ARRAY_L2_DISTANCE ARRAY_DISTANCE"),
    distance_entry<L2Squared>("L2_SQUARED_DISTANCE SQUARED_L2"),
    distance_entry<L1>("L1_DISTANCE MANHATTAN_DISTANCE ARRAY_L1_DISTANCE"),
    distance_entry<LInf>("LINF_DISTANCE CHEBYSHEV_DISTANCE ARRAY_LINF_DISTANCE"),
    distance_entry<InnerProduct>("DOT_PRODUCT INNER_PRODUCT ARRAY_INNER_PRODUCT"),
    distance_entry<NegativeInnerProduct>("NEGATIVE_INNER_PRODUCT ARRAY_NEGATIVE_INNER_PRODUCT"),
    distance_entry<CosineSimilarity>("COSINE_SIMILARITY ARRAY_COSINE_SIMILARITY"),
    distance_entry<CosineDistance>("COSINE_DISTANCE ARRAY_COSINE_DISTANCE"),
};
// clang-format on

}  // namespace

Family vector_functions() { return kVectorFunctions; }

}  // namespace corvane
