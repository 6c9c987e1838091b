#include "query/executor/joins/join.h"

#include <set>

#include "base/parallel.h"
#include "data/predicates/mirrored.h"
#include "data/stream/wave_reader.h"
#include "query/executor/joins/probe.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {
namespace {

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
    const ProbedBatch& probed = wave_[next_.batch];
    for (size_t pairs = 0; next_.end < probed.lists.size(); ++next_.end) {
      const size_t more = maker_->work_of(probed, next_.end);
      if (pairs > 0 && pairs + more > probed.block_pairs) break;
      pairs += more;
    }
    morsels_.push_back(next_);
    next_ = next_.end < probed.lists.size() ? Morsel{next_.batch, next_.end, next_.end} : Morsel{next_.batch + 1};
  }

  WaveReader probe_side_;
  const std::shared_ptr<PairMaker> maker_;
  std::vector<ProbedBatch> wave_;
  std::vector<Morsel> morsels_;
  Morsel next_;
};

// What the probe needs to know, once the schemas of both sides are there.
OrientedJoin orient(Join join, const SchemaPtr& probe, const arrow::Schema& build) {
  const auto pair_columns = [&](std::span<const int> columns) {
    std::vector<PairColumn> result;
    for (const int column : columns) {
      const bool of_build = column >= join.probe_width;
      result.push_back({of_build, of_build ? column - join.probe_width : column});
    }
    return result;
  };
  OrientedJoin oriented{
      .type = join.type,
      .probe_keys = std::move(join.probe_keys),
      .build_keys = std::move(join.build_keys),
      .output = pair_columns(join.output),
      .probe_schema = probe,
      .output_schema = std::move(join.output_schema),
      .most_partners = join.most_partners,
      .any_order = join.any_order || !join.partner_order.empty(),
  };
  // Rows without a column of their partners are the same in every order of these.
  oriented.any_order |= std::ranges::none_of(oriented.output, &PairColumn::from_build_side);
  if (join.residual) {
    const std::vector<int> columns = join.residual->columns();
    std::vector<int> new_index(join.probe_width + build.num_fields(), -1);
    arrow::FieldVector fields;
    for (size_t i = 0; i < columns.size(); ++i) new_index[columns[i]] = static_cast<int>(i);
    oriented.residual = join.residual->remapped(new_index);
    oriented.residual->prepare();
    oriented.residual_columns = pair_columns(columns);
    for (const PairColumn& column : oriented.residual_columns) {
      fields.push_back(
          (column.from_build_side ? build.field(column.index) : probe->field(column.index))->WithNullable(true));
    }
    oriented.residual_schema = arrow::schema(std::move(fields));
  }
  for (const Expression& key : oriented.probe_keys) key.prepare();
  return oriented;
}

// The columns that are read of the build side.
std::vector<int> build_columns(const Join& join) {
  std::set<int> columns;
  const auto add = [&](std::span<const int> read) {
    for (const int column : read) {
      if (column >= join.probe_width) columns.insert(column - join.probe_width);
    }
  };
  add(join.output);
  if (join.residual) add(join.residual->columns());
  return {columns.begin(), columns.end()};
}

// A condition on a pair that bounds a value of the build side.
std::optional<JoinBound> as_bound(const Expression& condition, const Join& join) {
  const int probe_width = join.probe_width;
  if (condition.can_fail() && !join.may_fail_early) return std::nullopt;
  if (condition.is_random() || condition.has_subquery()) return std::nullopt;
  std::optional<ComparedValues> compared = condition.as_comparison();
  if (!compared || compared->comparison == Comparison::Eq || compared->comparison == Comparison::NotEq) {
    return std::nullopt;
  }
  const auto is_of_build = [&](const Expression& value) -> std::optional<bool> {
    const std::vector<int> columns = value.columns();
    if (columns.empty() || (columns.front() < probe_width && columns.back() >= probe_width)) return std::nullopt;
    return columns.front() >= probe_width;
  };
  auto& [left, comparison, right] = *compared;
  if (is_of_build(left) == false && is_of_build(right) == true) {
    std::swap(left, right);
    comparison = mirrored(comparison);
  }
  if (is_of_build(left) != true || is_of_build(right) != false) return std::nullopt;
  std::vector<int> own(left.columns().back() + 1);
  std::iota(own.begin(), own.end(), -probe_width);
  return JoinBound{left.remapped(own), comparison, std::move(right)};
}

// Takes bounds out of the residual condition. The lists can be in the order of one value: that by which partners are
// wanted, or one with a lower and an upper bound. Bounds on another one are tested by its marks.
PartnerRules take_rules(Join& join) {
  PartnerRules rules{.order = join.partner_order};
  std::vector<Expression> conditions;
  if (join.residual) conditions = join.residual->conjuncts();
  std::vector<std::optional<JoinBound>> bounds;
  for (const Expression& condition : conditions) bounds.push_back(as_bound(condition, join));

  constexpr size_t kMostValues = 2;
  std::vector<Expression> values;
  if (!rules.order.empty()) values.push_back(rules.order[0].value);
  const auto is_chosen = [&](const std::optional<JoinBound>& bound) {
    return bound &&
           std::ranges::any_of(values, [&](const Expression& value) { return value.is_copy_of(bound->build); });
  };
  while (values.size() < kMostValues) {
    size_t most = 0;
    std::optional<Expression> best;
    for (const auto& bound : bounds) {
      if (!bound || is_chosen(bound)) continue;
      const size_t count = std::ranges::count_if(
          bounds, [&](const auto& other) { return other && other->build.is_copy_of(bound->build); });
      if (count > most) best = bound->build;
      most = std::max(most, count);
    }
    if (!best) break;
    values.push_back(std::move(*best));
  }

  std::vector<Expression> others;
  for (size_t i = 0; i < bounds.size(); ++i) {
    if (is_chosen(bounds[i])) {
      rules.bounds.push_back(std::move(*bounds[i]));
    } else {
      others.push_back(conditions[i]);
    }
  }
  // The lists are in the order of the first bound's value.
  std::ranges::stable_partition(rules.bounds,
                                [&](const JoinBound& bound) { return bound.build.is_copy_of(values[0]); });
  join.residual.reset();
  if (!others.empty()) join.residual = Expression::all_of(std::move(others));
  if (!join.residual) rules.most = join.most_partners;
  return rules;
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

Result<bool> has_rows(BatchSource& source, const QueryContext& context) {
  bool found = false;
  TRY(for_each_batch(source, context, [&](const BatchPtr& batch) -> Result<Flow> {
    found = batch->num_rows() > 0;
    return found ? Flow::Stop : Flow::Continue;
  }));
  return found;
}

}  // namespace

Result<KeyFilters> key_filters(std::span<const Expression> keys, std::span<const arrow::ArrayVector> batches,
                               MemoryReservation& reservation) {
  KeyFilters filters(keys.size());
  TRY(parallel_for(keys.size(), [&](size_t key) -> Status {
    arrow::ArrayVector pieces;
    for (const arrow::ArrayVector& batch : batches) pieces.push_back(batch[key]);
    filters[key] = ColumnPredicate::among_keys(keys[key].type(), pieces);
    return filters[key] ? reservation.grow(filters[key]->byte_size()) : Status();
  }));
  return filters;
}

Result<SourcePtr> join(SourcePtr build, OpenProbe open_probe, Join description, QueryContext& context) {
  MemoryReservation reservation(context.budget);
  Batches batches = TRY(collect(*build, context, {}, &reservation));
  const bool keeps_probe_rows =
      description.type == JoinType::Left || description.type == JoinType::Full || description.type == JoinType::Anti;
  if (batches.empty() && !keeps_probe_rows) {
    return source_of(description.output_schema, {});
  }
  const bool may_fail = std::ranges::any_of(description.build_keys, &Expression::can_fail);
  std::optional<std::pair<Join, Batches>> unpaired;
  if (may_fail) unpaired = {description, batches};
  const std::vector<int> columns = build_columns(description);
  const std::optional<Expression> whole_condition = description.residual;
  ListRequest lists{description.build_keys, take_rules(description), description.filter_probe};
  Result<std::unique_ptr<BuildSide>> built =
      BuildSide::build(build->schema(), std::move(batches), std::move(lists), columns, std::move(reservation), context);
  if (!built && may_fail && !TRY(has_rows(*TRY(open_probe(KeyFilters(description.build_keys.size()))), context))) {
    // Where there is no row to be compared with, no key may fail.
    auto& [join_without_pairs, of_build] = *unpaired;
    for (Expression& key : join_without_pairs.build_keys) key = Expression(null_of(key.type()));
    return join(source_of(build->schema(), std::move(of_build)), open_probe, std::move(join_without_pairs), context);
  }
  std::unique_ptr<BuildSide> rows = TRY(std::move(built));
  unpaired.reset();
  if (!rows->keeps_rules()) {
    description.residual = whole_condition;
    if (!description.partner_order.empty()) description.most_partners.reset();
  }
  SourcePtr probe = TRY(open_probe(rows->filters()));
  OrientedJoin oriented = orient(std::move(description), probe->schema(), *build->schema());
  const auto maker = std::make_shared<PairMaker>(std::move(oriented), std::move(rows), context);
  SourcePtr pairs = probe_with(std::move(probe), maker, context);
  if (!maker->keeps_build_rows()) return pairs;
  return chain(std::move(pairs), unmatched_build_rows(maker));
}

}  // namespace corvane
