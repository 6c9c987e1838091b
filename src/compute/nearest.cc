#include "compute/nearest.h"

#include <cmath>
#include <mutex>
#include <numeric>

#include "base/parallel.h"

namespace corvane {
namespace {

// Scores that are computed before they are ranked.
constexpr size_t kScoresTogether = crossover(1 << 18);
constexpr size_t kLeastCandidates = 64;

Failure wrong_dimension(uint64_t query, uint64_t column) {
  return invalid_input("topk_distance: query dimension ", query, " does not match column dimension ", column);
}

struct Candidate {
  uint32_t key;  // orders as `score` does
  float score;
  size_t morsel;
  uint64_t row;  // in its morsel
  int64_t id;

  bool operator<(const Candidate& other) const {
    return std::tie(key, morsel, row) < std::tie(other.key, other.morsel, other.row);
  }
};

uint32_t rank_key(float score) {
  const auto bits = std::bit_cast<uint32_t>(score);
  return bits >> 31 ? ~bits : bits | 0x80000000;
}

// The nearest rows to one query among those that were offered. It holds up to twice as many as are wanted: dropping the
// others together costs less than keeping a heap.
class Shortlist {
 public:
  // Whether a row with this key may still be wanted.
  bool admits(uint32_t key) const { return key <= last_.key; }

  Status offer(const Candidate& candidate, uint64_t wanted, MemoryReservation& reservation) {
    if (!(candidate < last_)) return {};
    if (candidates_.size() == candidates_.capacity()) {
      const size_t more = std::max(candidates_.size(), kLeastCandidates);
      TRY(reservation.grow(more * sizeof(Candidate)));
      candidates_.reserve(candidates_.size() + more);
    }
    candidates_.push_back(candidate);
    if (candidates_.size() >= kLeastCandidates && candidates_.size() / 2 >= wanted) keep(wanted);
    return {};
  }

  std::span<const Candidate> candidates() const { return candidates_; }

 private:
  void keep(uint64_t wanted) {
    std::nth_element(candidates_.begin(), candidates_.begin() + (wanted - 1), candidates_.end());
    candidates_.resize(wanted);
    last_ = candidates_.back();
  }

  Vector<Candidate> candidates_;
  Candidate last_{.key = UINT32_MAX, .morsel = SIZE_MAX};  // no later one is wanted
};

// How long the binaries are that hold no vector of the wanted dimension.
struct OtherLengths {
  static constexpr int64_t kNone = -1, kSeveral = -2;
  int64_t length = kNone;

  void add(int64_t other) { length = length == kNone || length == other ? other : kSeveral; }
};

// Hands each thread the morsels first that it has had in earlier searches. Cores that don't share a cache then find
// their part of a table of some 100 MB in their own, which takes two thirds of the time.
class MorselShares {
 public:
  explicit MorselShares(size_t morsels) : morsels_(morsels), taken_(thread_count()) {}

  // Another one for each of as many calls as there are morsels.
  size_t take() {
    static std::atomic<size_t> threads = 0;
    thread_local const size_t own_share = threads++;
    for (size_t share = own_share;; ++share) {
      const size_t index = share % taken_.size();
      const size_t begin = morsels_ * index / taken_.size(), end = morsels_ * (index + 1) / taken_.size();
      const size_t morsel = begin + taken_[index].fetch_add(1, std::memory_order_relaxed);
      if (morsel < end) return morsel;
    }
  }

 private:
  const size_t morsels_;
  std::vector<std::atomic<size_t>> taken_;  // of each thread's share
};

class Search {
 public:
  Search(BatchSource& source, const VectorQueries& queries, uint64_t k, QueryContext& context)
      : source_(source),
        dimension_(queries.dimension),
        metric_(queries.metric),
        wanted_(k),
        context_(context),
        reservation_(context.budget) {
    const VectorType* stored = as_vector_type(*source.schema()->field(0)->type());
    scorer_.emplace(queries.metric, stored ? stored->codec() : VectorCodec::Float32, dimension_, queries.values);
  }

  Result<std::vector<Vector<Neighbour>>> run() {
    TRY(for_each_wave(source_, context_, SIZE_MAX, SIZE_MAX, [&](size_t first, size_t count) -> Result<Flow> {
      const size_t done = morsel_rows_.size();
      morsel_rows_.resize(done + count);
      MorselShares shares(count);
      TRY(parallel_for(count, [&](size_t) -> Status {
        const size_t index = shares.take();
        Worker worker = take_worker();
        TRY(source_.read(first + index, [&](const BatchPtr& batch) { return add(batch, done + index, worker); }));
        const std::lock_guard lock(mutex_);
        workers_.push_back(std::move(worker));
        return {};
      }));
      return Flow::Continue;
    }));
    TRY(check_lengths());
    // From rows in each morsel to rows before it.
    std::exclusive_scan(morsel_rows_.begin(), morsel_rows_.end(), morsel_rows_.begin(), uint64_t{0});
    std::vector<Vector<Neighbour>> neighbours(scorer_->query_count());
    TRY(parallel_for(neighbours.size(), [&](size_t query) -> Status {
      neighbours[query] = TRY(merge(query));
      return {};
    }));
    return neighbours;
  }

 private:
  // What one thread works with at a time.
  struct Worker {
    std::vector<Shortlist> shortlists;  // one for each query
    Vector<float> scores;
    bool found_vectors = false;
    OtherLengths other_lengths;
  };

  Worker take_worker() {
    const std::lock_guard lock(mutex_);
    if (workers_.empty()) return {std::vector<Shortlist>(scorer_->query_count())};
    Worker worker = std::move(workers_.back());
    workers_.pop_back();
    return worker;
  }

  Status add(const BatchPtr& batch, size_t morsel, Worker& worker) {
    TRY(context_.check_cancelled());
    const int64_t most_rows = std::max<size_t>(kScoresTogether / scorer_->query_count(), 64);
    for (int64_t first = 0; first < batch->num_rows(); first += most_rows) {
      TRY(rank(*batch->Slice(first, most_rows), morsel, worker));
    }
    return {};
  }

  Status rank(const arrow::RecordBatch& batch, size_t morsel, Worker& worker) {
    const ArrayPtr& column = batch.column(0);
    const VectorRows vectors = find_vectors(*column, dimension_);
    const size_t rows = vectors.rows.size();
    worker.found_vectors |= rows > 0;
    if (!worker.found_vectors && column->type_id() == arrow::Type::BINARY) note_lengths(*column, worker.other_lengths);

    const int64_t* ids = batch.num_columns() > 1 ? values_of<int64_t>(*batch.column(1)).data() : nullptr;
    worker.scores.resize(rows * worker.shortlists.size());
    TRY(scorer_->score(vectors, worker.scores.data()));
    const float* score = worker.scores.data();
    for (Shortlist& shortlist : worker.shortlists) {
      for (const uint32_t row : vectors.rows) {
        const uint32_t key = rank_key(*score);
        if (shortlist.admits(key)) {
          const Candidate candidate{key, *score, morsel, morsel_rows_[morsel] + row, ids ? ids[row] : 0};
          TRY(shortlist.offer(candidate, wanted_, reservation_));
        }
        ++score;
      }
    }
    morsel_rows_[morsel] += batch.num_rows();
    return {};
  }

  static void note_lengths(const arrow::Array& column, OtherLengths& lengths) {
    const auto& binaries = static_cast<const arrow::BinaryArray&>(column);
    for (int64_t row = 0; row < binaries.length(); ++row) {
      if (binaries.IsValid(row)) lengths.add(binaries.value_length(row));
    }
  }

  Status check_lengths() const {
    OtherLengths lengths;
    for (const Worker& worker : workers_) {
      if (worker.found_vectors) return {};
      if (worker.other_lengths.length != OtherLengths::kNone) lengths.add(worker.other_lengths.length);
    }
    if (lengths.length < 0) return {};
    return wrong_dimension(dimension_, lengths.length / sizeof(float));
  }

  Result<Vector<Neighbour>> merge(size_t query) const {
    Vector<Candidate> candidates;
    for (const Worker& worker : workers_) {
      const std::span<const Candidate> more = worker.shortlists[query].candidates();
      candidates.insert(candidates.end(), more.begin(), more.end());
    }
    const size_t count = std::min<uint64_t>(candidates.size(), wanted_);
    std::partial_sort(candidates.begin(), candidates.begin() + count, candidates.end());
    candidates.resize(count);
    Vector<Neighbour> neighbours;
    neighbours.reserve(count);
    const bool has_ids = source_.schema()->num_fields() > 1;
    for (const Candidate& candidate : candidates) {
      const int64_t position = morsel_rows_[candidate.morsel] + candidate.row;
      neighbours.push_back({has_ids ? candidate.id : position, reported_distance(metric_, candidate.score)});
    }
    return neighbours;
  }

  BatchSource& source_;
  const uint32_t dimension_;
  const DistanceMetric metric_;
  const uint64_t wanted_;
  QueryContext& context_;
  MemoryReservation reservation_;
  std::optional<VectorScorer> scorer_;
  Vector<uint64_t> morsel_rows_;
  std::mutex mutex_;
  std::vector<Worker> workers_;  // those that are idle
};

}  // namespace

bool VectorQueries::are_sound() const {
  return dimension > 0 && std::ranges::all_of(values, [](float value) { return std::isfinite(value); });
}

bool holds_vectors(const arrow::DataType& type) { return as_vector_type(type) || type.id() == arrow::Type::BINARY; }

Result<std::vector<Vector<Neighbour>>> nearest(BatchSource& source, const VectorQueries& queries, uint64_t k,
                                               QueryContext& context) {
  const std::vector<Vector<Neighbour>> none(queries.values.size() / queries.dimension);
  if (const VectorType* stored = as_vector_type(*source.schema()->field(0)->type())) {
    if (stored->dimension() == 0) return none;  // there is no vector yet
    if (stored->dimension() != queries.dimension) return wrong_dimension(queries.dimension, stored->dimension());
  }
  return k == 0 ? none : Search(source, queries, k, context).run();
}

SchemaPtr neighbour_schema(std::string_view id, std::string_view distance) {
  return arrow::schema({arrow::field(std::string(id), arrow::int64(), false),
                        arrow::field(std::string(distance), arrow::float64(), false)});
}

BatchPtr neighbour_batch(const SchemaPtr& schema, std::span<const Neighbour> neighbours) {
  Vector<int64_t> ids(neighbours.size());
  Vector<double> distances(neighbours.size());
  std::ranges::transform(neighbours, ids.begin(), &Neighbour::id);
  std::ranges::transform(neighbours, distances.begin(), &Neighbour::distance);
  return make_batch(schema, std::ssize(neighbours),
                    {make_array(arrow::int64(), std::move(ids)), make_array(arrow::float64(), std::move(distances))});
}

}  // namespace corvane
