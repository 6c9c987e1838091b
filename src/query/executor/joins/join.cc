#include "query/executor/joins/join.h"

#include <set>

#include "base/parallel.h"
#include "data/stream/wave_reader.h"
#include "query/executor/joins/probe.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {
namespace {

// A side of the join, and what has been read of it.
struct Side {
  Side(SourcePtr input, QueryContext& context)
      : reader(std::make_unique<WaveReader>(std::move(input), context)), reservation(context.budget) {}

  Status read_wave() {
    std::optional<Batches> wave = TRY(reader->next_wave());
    ended = !wave;
    for (BatchPtr& batch : std::move(wave).value_or(Batches())) {
      TRY(reservation.grow(byte_size(*batch)));
      rows += batch->num_rows();
      batches.push_back(std::move(batch));
    }
    return {};
  }

  std::unique_ptr<WaveReader> reader;
  MemoryReservation reservation;
  Batches batches;
  uint64_t rows = 0;
  bool ended = false;
};

// Reads both sides in step, until one has ended and the other is known to be too large to be the build side.
Result<bool> right_is_far_larger(Side& left, Side& right) {
  while (true) {
    const bool larger = right.rows > 2 * left.rows;
    Side& behind = larger ? left : right;
    if (behind.ended) return larger;
    TRY(behind.read_wave());
  }
}

// A join whose rows multiply. It reads the probe side ahead, to cut it into morsels of about equal numbers of
// pairs.
class MultiplyingJoin final : public BatchSource {
 public:
  MultiplyingJoin(SourcePtr probe_side, std::shared_ptr<PairMaker> maker, const QueryContext& context)
      : BatchSource(maker->join().output_schema),
        probe_side_(std::move(probe_side), context),
        maker_(std::move(maker)) {}

  Result<size_t> next_run() override {
    while (next_.batch == wave_.size()) {
      const std::optional<Batches> batches = TRY(probe_side_.next_wave());
      if (!batches) return 0;
      TRY(probe(*batches));
    }
    morsels_.clear();
    while (next_.batch < wave_.size() && morsels_.size() < kMostMorsels) cut_morsel();
    return morsels_.size();
  }

  Status read(size_t index, BatchSink sink) override {
    const Morsel& morsel = morsels_[index];
    return maker_->emit(wave_[morsel.batch], morsel.begin, morsel.end, sink);
  }

 private:
  static constexpr size_t kMostMorsels = 1024;

  struct Morsel {
    size_t batch = 0;
    uint32_t begin = 0, end = 0;
  };

  Status probe(const Batches& batches) {
    wave_.assign(batches.size(), {});
    next_ = {};
    return parallel_for(batches.size(), [&](size_t i) -> Status {
      wave_[i] = TRY(maker_->probe(batches[i]));
      return {};
    });
  }

  void cut_morsel() {
    const Selection& lists = wave_[next_.batch].lists;
    for (size_t pairs = 0; next_.end < lists.size(); ++next_.end) {
      const auto [begin, end] = maker_->build_side().list(lists[next_.end]);
      if (pairs > 0 && pairs + (end - begin) > wave_[next_.batch].block_pairs) break;
      pairs += end - begin;
    }
    morsels_.push_back(next_);
    next_ = next_.end < lists.size() ? Morsel{next_.batch, next_.end, next_.end} : Morsel{next_.batch + 1};
  }

  WaveReader probe_side_;
  const std::shared_ptr<PairMaker> maker_;
  std::vector<ProbedBatch> wave_;
  std::vector<Morsel> morsels_;
  Morsel next_;
};

SchemaPtr schema_of(std::span<const int> columns, const arrow::Schema& left, const arrow::Schema& right) {
  arrow::FieldVector fields;
  for (const int column : columns) {
    const bool is_left = column < left.num_fields();
    fields.push_back((is_left ? left.field(column) : right.field(column - left.num_fields()))->WithNullable(true));
  }
  return arrow::schema(std::move(fields));
}

OrientedJoin orient(Join join, const SchemaPtr& left, const SchemaPtr& right, bool build_left) {
  const auto pair_columns = [&](std::span<const int> columns) {
    std::vector<PairColumn> result;
    for (const int column : columns) {
      const bool is_left = column < left->num_fields();
      result.push_back({is_left == build_left, is_left ? column : column - left->num_fields()});
    }
    return result;
  };
  OrientedJoin oriented{
      .type = join.type == JoinType::Right   ? JoinType::Left
              : join.type == JoinType::Cross ? JoinType::Inner
                                             : join.type,
      .probe_keys = std::move(build_left ? join.right_keys : join.left_keys),
      .build_keys = std::move(build_left ? join.left_keys : join.right_keys),
      .output = pair_columns(join.output),
      .probe_schema = build_left ? right : left,
      .output_schema = schema_of(join.output, *left, *right),
  };
  if (join.residual) {
    const std::vector<int> columns = join.residual->columns();
    std::vector<int> new_index(left->num_fields() + right->num_fields(), -1);
    for (size_t i = 0; i < columns.size(); ++i) new_index[columns[i]] = i;
    oriented.residual = join.residual->remapped(new_index);
    oriented.residual->prepare();
    oriented.residual_columns = pair_columns(columns);
    oriented.residual_schema = schema_of(columns, *left, *right);
  }
  for (const Expression& key : oriented.probe_keys) key.prepare();
  return oriented;
}

std::vector<int> build_columns(const OrientedJoin& join) {
  std::set<int> columns;
  for (const auto* list : {&join.output, &join.residual_columns}) {
    for (const PairColumn& column : *list) {
      if (column.from_build_side) columns.insert(column.index);
    }
  }
  return {columns.begin(), columns.end()};
}

SourcePtr probe_with(SourcePtr probe_side, const std::shared_ptr<PairMaker>& maker, const QueryContext& context) {
  if (maker->multiplies_rows()) return std::make_unique<MultiplyingJoin>(std::move(probe_side), maker, context);
  return transform(std::move(probe_side), maker->join().output_schema, [maker](const BatchPtr& batch, BatchSink sink) {
    const Result<ProbedBatch> probed = maker->probe(batch);
    return probed ? maker->emit(*probed, 0, batch->num_rows(), sink) : Failure(probed.error());
  });
}

SourcePtr unmatched_build_rows(const std::shared_ptr<PairMaker>& maker) {
  const size_t rows = maker->build_side().size();
  return generated(maker->join().output_schema, (rows + kBatchRows - 1) / kBatchRows, [maker, rows](size_t morsel) {
    return maker->unmatched_build_rows(morsel * kBatchRows, std::min<size_t>(rows, (morsel + 1) * kBatchRows));
  });
}

Result<SourcePtr> open_join(SourcePtr left_input, SourcePtr right_input, Join description, QueryContext& context) {
  Side left(std::move(left_input), context), right(std::move(right_input), context);
  const bool may_swap = description.type == JoinType::Inner && !description.left_keys.empty();
  const bool build_left = may_swap ? TRY(right_is_far_larger(left, right)) : description.type == JoinType::Right;
  OrientedJoin oriented = orient(std::move(description), left.reader->schema(), right.reader->schema(), build_left);

  Side &build = build_left ? left : right, &probe = build_left ? right : left;
  while (!build.ended) TRY(build.read_wave());
  if (build.rows == 0 && (oriented.type == JoinType::Inner || oriented.type == JoinType::Semi)) {
    return source_of(oriented.output_schema, {});
  }
  std::unique_ptr<BuildSide> rows =
      TRY(BuildSide::build(build.reader->schema(), std::move(build.batches), oriented.build_keys,
                           build_columns(oriented), std::move(build.reservation), context.budget));
  SourcePtr read_ahead = source_of(oriented.probe_schema, std::move(probe.batches));
  const auto maker = std::make_shared<PairMaker>(std::move(oriented), std::move(rows), context);
  SourcePtr pairs = probe_with(chain(std::move(read_ahead), std::move(probe.reader)), maker, context);
  if (maker->join().type != JoinType::Full) return pairs;
  return chain(std::move(pairs), unmatched_build_rows(maker));
}

}  // namespace

SourcePtr join(SourcePtr left, SourcePtr right, Join description, QueryContext& context) {
  SchemaPtr schema = schema_of(description.output, *left->schema(), *right->schema());
  return deferred(std::move(schema), [left = std::move(left), right = std::move(right),
                                      description = std::move(description), &context]() mutable {
    return open_join(std::move(left), std::move(right), std::move(description), context);
  });
}

}  // namespace corvane
