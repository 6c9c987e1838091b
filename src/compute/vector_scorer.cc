#include "compute/vector_scorer.h"

#include "compute/distance_sums.h"
#include "data/vector_reader.h"
#include "data/vector_squares.h"

namespace corvane {
namespace {

using enum VectorCodec;
using Payloads = std::span<const uint8_t* const>;

// With several queries, a chunk of rows stays in the L1 cache beside two of them, and all the queries that are worked
// on together in the L2 cache.
constexpr size_t kChunkFloats = 7 << 10;
constexpr size_t kQueriesTogether = 32;

// Below this share of the squared norms, a squared distance that was computed from them has lost too many digits.
constexpr double kCancelled = 0.01;

// Rows that are read side by side confuse the processor's own prefetching. So far ahead it is told what will be needed.
constexpr size_t kPrefetchDistance = 8 << 10;

template <VectorCodec codec, size_t count>
std::array<VectorReader<codec>, count> readers_at(Payloads rows, size_t first) {
  return [&]<size_t... i>(std::index_sequence<i...>) {
    // Behind the end the last row stands again.
    return std::array{VectorReader<codec>(rows[std::min(first + i, rows.size() - 1)])...};
  }
  (std::make_index_sequence<count>());
}

// The sum of each row with one query. `squares` gets those of the rows with themselves, if the kernel has them.
using SumRows = void (*)(Payloads rows, const float* query, size_t coordinates, float* sums, float* squares);

template <class Sum, bool with_squares, VectorCodec codec>
void sum_rows(Payloads rows, const float* query, size_t coordinates, float* sums, float* squares) {
  constexpr size_t kRows = with_squares ? 2 : 4;
  const size_t bytes = kRows * quantized_vector_byte_len(codec, coordinates);
  for (size_t first = 0; first < rows.size(); first += kRows) {
    const uint8_t* ahead = rows[first] + kPrefetchDistance;
    for (size_t offset = 0; offset < bytes; offset += 64) __builtin_prefetch(ahead + offset);
    const auto tile =
        sum_tile<Sum, with_squares>(readers_at<codec, kRows>(rows, first), std::array{query}, coordinates);
    const size_t count = std::min(kRows, rows.size() - first);
    std::copy_n(tile.sums[0], count, sums + first);
    if (with_squares) std::copy_n(tile.squares, count, squares + first);
  }
}

// The same for many queries that lie one behind the other, and rows that are floats. The sums of the next query begin
// `stride` further on.
using SumTiles = void (*)(Payloads rows, const float* queries, size_t count, size_t coordinates, float* sums,
                          size_t stride);

template <class Sum>
void sum_tiles(Payloads rows, const float* queries, size_t query_count, size_t coordinates, float* sums,
               size_t stride) {
  constexpr size_t kRows = 3, kQueries = 2;
  for (size_t query = 0; query < query_count; query += kQueries) {
    const std::array pair{queries + query * coordinates, queries + std::min(query + 1, query_count - 1) * coordinates};
    for (size_t first = 0; first < rows.size(); first += kRows) {
      const auto tile = sum_tile<Sum, false>(readers_at<Float32, kRows>(rows, first), pair, coordinates);
      for (size_t i = 0; i < std::min(kQueries, query_count - query); ++i) {
        std::copy_n(tile.sums[i], std::min(kRows, rows.size() - first), sums + (query + i) * stride + first);
      }
    }
  }
}

struct Kernels {
  SumRows sum_rows;
  SumTiles sum_tiles;
};

template <class Sum, bool with_squares = false>
Kernels kernels_for(VectorCodec codec) {
  return with_reader(codec, []<VectorCodec known>() -> Kernels {
    // Codes are only multiplied.
    if constexpr (known >= Bit1 && !std::same_as<Sum, Products>) __builtin_unreachable();
    return {sum_rows<Sum, with_squares, known>, sum_tiles<Sum>};
  });
}

bool is_cosine(DistanceMetric metric) { return metric >= DistanceMetric::CosineSimilarity; }
bool is_euclidean(DistanceMetric metric) { return metric <= DistanceMetric::L2Squared; }
bool is_product(DistanceMetric metric) { return metric >= DistanceMetric::InnerProduct; }

// Whether the sums are of bare codes, as `unpack_vector` gives them. The other metrics need Bit1 and TurboQuant
// decoded.
bool sums_codes(DistanceMetric metric, VectorCodec codec) {
  return codec >= Bit1 && (is_euclidean(metric) || is_product(metric));
}

// For rows that are read as `codec`. A squared distance of codes is made of products.
Kernels kernels_of(DistanceMetric metric, VectorCodec codec, bool of_codes) {
  if (codec == Bit1) return kernels_for<Products>(codec);  // each square is 1
  if (is_cosine(metric) || (of_codes && is_euclidean(metric))) return kernels_for<Products, true>(codec);
  if (is_product(metric)) return kernels_for<Products>(codec);
  if (is_euclidean(metric)) return kernels_for<SquaredGaps>(codec);
  return metric == DistanceMetric::L1 ? kernels_for<Gaps>(codec) : kernels_for<LargestGap>(codec);
}

template <class Sum>
float single_sum(const float* a, const float* b, size_t dimension) {
  float sum;
  const auto* row = reinterpret_cast<const uint8_t*>(a);
  sum_rows<Sum, false, Float32>({&row, 1}, b, dimension, &sum, nullptr);
  return sum;
}

float similarity(float product, float square, float other_square) {
  const double squares = static_cast<double>(square) * other_square;
  return squares == 0 ? 0 : static_cast<float>(product / std::sqrt(squares));
}

float score_of(DistanceMetric metric, float sum, float row_square, float query_square) {
  if (metric == DistanceMetric::CosineSimilarity) {
    sum = -similarity(sum, row_square, query_square);
  } else if (metric == DistanceMetric::CosineDistance) {
    sum = std::clamp(1 - similarity(sum, row_square, query_square), 0.0f, 2.0f);
  } else if (is_product(metric)) {
    sum = -sum;
  }
  return std::isnan(sum) ? std::numeric_limits<float>::quiet_NaN() : sum;
}

}  // namespace

VectorRows find_vectors(const arrow::Array& vectors, uint32_t dimension) {
  VectorRows found;
  found.rows.reserve(vectors.length());
  found.payloads.reserve(vectors.length());
  const auto add = [&](int64_t row, const uint8_t* payload) {
    found.rows.push_back(row);
    found.payloads.push_back(payload);
  };
  if (const VectorType* stored = as_vector_type(*vectors.type())) {
    if (stored->dimension() != dimension) return found;
    const auto* measured = dynamic_cast<const MeasuredPayloads*>(vectors.data()->buffers[1].get());
    const size_t width = stored->storage_type()->byte_width();
    const uint8_t* first = vectors.length() > 0 ? vector_payload(vectors, 0).data() : nullptr;
    for (int64_t row = 0; row < vectors.length(); ++row) {
      if (vectors.IsNull(row)) continue;
      add(row, first + row * width);
      if (measured) found.squares.push_back(&measured->square(vectors.offset() + row));
    }
  } else {
    const auto& binaries = static_cast<const arrow::BinaryArray&>(vectors);
    for (int64_t row = 0; row < vectors.length(); ++row) {
      const std::string_view value = binaries.IsValid(row) ? binaries.GetView(row) : std::string_view();
      if (value.size() == dimension * sizeof(float)) add(row, as_bytes(value).data());
    }
  }
  return found;
}

float distance(DistanceMetric metric, std::span<const float> a, std::span<const float> b) {
  const auto* row = reinterpret_cast<const uint8_t*>(a.data());
  float sum, square = 0;
  kernels_of(metric, Float32, false).sum_rows({&row, 1}, b.data(), b.size(), &sum, &square);
  const float other_square = is_cosine(metric) ? single_sum<Products>(b.data(), b.data(), b.size()) : 0;
  return function_value(metric, score_of(metric, sum, square, other_square));
}

VectorScorer::VectorScorer(DistanceMetric metric, VectorCodec codec, uint32_t dimension, std::span<const float> queries)
    : metric_(metric),
      codec_(codec),
      dimension_(dimension),
      coordinates_(codec >= TurboQuant2 && sums_codes(metric, codec) ? std::bit_ceil(dimension) : dimension),
      queries_(queries.begin(), queries.end()),
      summed_queries_(queries.size() / dimension * coordinates_),
      squares_(queries.size() / dimension) {
  for (size_t i = 0; i < query_count(); ++i) {
    squares_[i] = single_sum<Products>(query(i), query(i), dimension);
    const std::span summed = std::span(summed_queries_).subspan(i * coordinates_, coordinates_);
    std::copy_n(query(i), dimension, summed.begin());
    if (codec >= TurboQuant2 && sums_codes(metric, codec)) turboquant_rotate(summed);
  }
}

Status VectorScorer::score(const VectorRows& vectors, float* scores) const {
  const size_t rows = vectors.payloads.size();
  const bool of_codes = sums_codes(metric_, codec_), decodes = codec_ >= Bit1 && !of_codes;
  const bool unpacks = decodes || (codec_ != Float32 && query_count() > 1);
  const Kernels kernels = kernels_of(metric_, unpacks ? Float32 : codec_, of_codes);
  // Whole tiles.
  const size_t chunk_rows =
      unpacks || query_count() > 1 ? std::max<size_t>(2, kChunkFloats / coordinates_ / 3) * 3 : 256;

  std::vector<float> floats(unpacks ? chunk_rows * coordinates_ : 0), squares(chunk_rows);
  std::vector<const uint8_t*> unpacked(unpacks ? chunk_rows : 0);
  for (size_t row = 0; row < unpacked.size(); ++row) {
    unpacked[row] = reinterpret_cast<const uint8_t*>(&floats[row * coordinates_]);
  }
  for (size_t first_query = 0; first_query < query_count(); first_query += kQueriesTogether) {
    const size_t queries = std::min(kQueriesTogether, query_count() - first_query);
    const float* wanted = &summed_queries_[first_query * coordinates_];
    for (size_t first = 0; first < rows; first += chunk_rows) {
      Payloads chunk = Payloads(vectors.payloads).subspan(first, std::min(chunk_rows, rows - first));
      for (size_t row = 0; unpacks && row < chunk.size(); ++row) {
        const std::span out = std::span(floats).subspan(row * coordinates_, coordinates_);
        if (decodes) {
          TRY(decode(chunk[row], out));
        } else {
          unpack_vector(codec_, chunk[row], out);
        }
      }
      if (unpacks) chunk = Payloads(unpacked).first(chunk.size());
      float* sums = scores + first_query * rows + first;
      kernels.sum_rows(chunk, wanted, coordinates_, sums, squares.data());
      if (queries > 1) kernels.sum_tiles(chunk, wanted + coordinates_, queries - 1, coordinates_, sums + rows, rows);
      for (size_t row = 0; row < chunk.size(); ++row) {
        if (of_codes) TRY(decode_sums(vectors, first + row, first_query, queries, sums + row, squares[row]));
        for (size_t query = 0; query < queries; ++query) {
          float& score = sums[query * rows + row];
          score = score_of(metric_, score, squares[row], squares_[first_query + query]);
        }
      }
    }
  }
  return {};
}

Status VectorScorer::decode(const uint8_t* payload, std::span<float> out) const {
  return decode_quantized_vector(codec_, {payload, quantized_vector_byte_len(codec_, dimension_)}, out);
}

Status VectorScorer::decode_sums(const VectorRows& vectors, size_t row, size_t first_query, size_t queries, float* sums,
                                 float& square) const {
  const uint8_t* payload = vectors.payloads[row];
  const float unit = vector_unit(codec_, payload, coordinates_);
  square = (codec_ == Bit1 ? dimension_ : square) * (unit * unit);
  std::vector<float> decoded;
  if (codec_ != Bit1 && coordinates_ != dimension_ && (is_euclidean(metric_) || is_cosine(metric_))) {
    std::atomic<float>* known = vectors.squares.empty() ? nullptr : vectors.squares[row];
    square = known ? known->load(std::memory_order_relaxed) : 0;
    if (square == 0) {
      decoded.resize(dimension_);
      TRY(decode(payload, decoded));
      square = single_sum<Products>(decoded.data(), decoded.data(), dimension_);
      if (known) known->store(square, std::memory_order_relaxed);
    }
  }
  const size_t stride = vectors.payloads.size();
  for (size_t i = 0; i < queries; ++i) {
    float& sum = sums[i * stride];
    sum *= unit;
    if (!is_euclidean(metric_)) continue;
    const double norms = static_cast<double>(square) + squares_[first_query + i], squared_gap = norms - 2.0 * sum;
    sum = squared_gap;
    if (squared_gap >= kCancelled * norms) continue;
    decoded.resize(dimension_);
    TRY(decode(payload, decoded));
    sum = single_sum<SquaredGaps>(decoded.data(), query(first_query + i), dimension_);
  }
  return {};
}

}  // namespace corvane
