#include "query/executor/joins/join.h"

#include <set>

#include "base/parallel.h"
#include "data/stream/wave_reader.h"
#include "query/executor/expressions/node.h"
#include "query/executor/joins/partner_rules.h"
#include "query/executor/joins/probe.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {
namespace {

// A join whose rows may have very many partners. It reads the probe side ahead, to cut it into morsels of about equal
// numbers of pairs.
class MultiplyingJoin final : public BatchSource {
 public:
  MultiplyingJoin(SourcePtr probe_side, std::shared_ptr<PairMaker> maker, const QueryContext& context)
      : BatchSource(maker->join().output_schema),
        probe_side_(std::move(probe_side), context),
        maker_(std::move(maker)) {}

  Result<size_t> next_run() override {
    morsels_.clear();
    while (morsels_.empty()) {
      const std::optional<Batches> batches = TRY(probe_side_.next_wave());
      if (!batches) return 0;
      TRY(probe(*batches));
    }
    return morsels_.size();
  }

  Status read(size_t index, BatchSink sink) override {
    const Morsel& morsel = morsels_[index];
    return maker_->emit(wave_[morsel.batch], morsel.begin, morsel.end, sink);
  }

 private:
  struct Morsel {
    size_t batch;
    uint32_t begin, end;
  };

  Status probe(const Batches& batches) {
    wave_.assign(batches.size(), {});
    std::vector<std::vector<Morsel>> morsels(batches.size());
    TRY(parallel_for(batches.size(), [&](size_t i) -> Status {
      wave_[i] = TRY(maker_->probe(batches[i]));
      morsels[i] = cut(i);
      return {};
    }));
    for (const std::vector<Morsel>& of_batch : morsels) std::ranges::copy(of_batch, std::back_inserter(morsels_));
    return {};
  }

  std::vector<Morsel> cut(size_t batch) const {
    const ProbedBatch& probed = wave_[batch];
    const auto rows = static_cast<uint32_t>(probed.lists.size());
    std::vector<Morsel> morsels;
    for (uint32_t begin = 0, end = 0; end < rows; begin = end) {
      for (size_t pairs = 0; end < rows; ++end) {
        const size_t more = maker_->work_of(probed, end);
        if (pairs > 0 && pairs + more > probed.block_pairs) break;
        pairs += more;
      }
      morsels.push_back({batch, begin, end});
    }
    return morsels;
  }

  WaveReader probe_side_;
  const std::shared_ptr<PairMaker> maker_;
  std::vector<ProbedBatch> wave_;
  std::vector<Morsel> morsels_;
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
      .any_order = join.any_order || (!join.partner_order.empty() && !join.keeps_order),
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

SourcePtr probe_with(SourcePtr probe_side, const std::shared_ptr<PairMaker>& maker, const QueryContext& context) {
  if (maker->may_have_many_partners()) {
    return std::make_unique<MultiplyingJoin>(std::move(probe_side), maker, context);
  }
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

Result<PartnerTests> tests_of_build_side(const Join& description, const SchemaPtr& schema, const Batches& probe,
                                         MemoryReservation& reservation, QueryContext& context) {
  // A key that fails thins out nothing: the error counts only where there is a row to be compared with.
  const Result<std::vector<arrow::ArrayVector>> keys = evaluate_all(description.probe_keys, probe);
  PartnerTests tests;
  if (keys) tests = TRY(tests_by_key(description.build_keys, *keys, reservation));
  std::ranges::move(TRY(tests_by_bound(description, false, schema, probe, context)), std::back_inserter(tests));
  return tests;
}

Result<SourcePtr> join(SourcePtr build, OpenProbe open_probe, Join description, QueryContext& context) {
  MemoryReservation reservation(context.budget);
  const SchemaPtr build_schema = build->schema();
  std::optional<Batches> collected;
  if (description.most_build_rows) {
    const auto most = static_cast<double>(*description.most_build_rows);
    collected = TRY(collect_few(std::move(build), most, reservation, context));
    if (!collected) return nullptr;
  } else {
    collected = TRY(collect(*build, context, {}, &reservation));
  }
  Batches batches = *std::move(collected);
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
  PartnerTests tests;
  if (description.filter_probe) tests = TRY(tests_by_bound(description, true, build_schema, batches, context));
  ListRequest lists{description.build_keys, take_rules(description, batches)};
  if (description.filter_probe) lists.probe_keys = description.probe_keys;
  Result<std::unique_ptr<BuildSide>> built =
      BuildSide::build(build_schema, std::move(batches), std::move(lists), columns, std::move(reservation), context);
  if (!built && may_fail && !TRY(has_rows(*TRY(open_probe({})), context))) {
    // Where there is no row to be compared with, no key may fail.
    auto& [join_without_pairs, of_build] = *unpaired;
    for (Expression& key : join_without_pairs.build_keys) key = Expression(null_of(key.type()));
    return join(source_of(build_schema, std::move(of_build)), open_probe, std::move(join_without_pairs), context);
  }
  std::unique_ptr<BuildSide> rows = TRY(std::move(built));
  unpaired.reset();
  if (description.most_copies && rows->longest_list() > *description.most_copies) return nullptr;
  if (!rows->keeps_rules()) {
    description.residual = whole_condition;
    if (!description.partner_order.empty()) description.most_partners.reset();
  }
  // Partners that have to be tested are found for many rows in turn.
  if (description.keeps_order && description.residual) description.most_partners.reset();
  tests.insert(tests.begin(), rows->tests().begin(), rows->tests().end());
  SourcePtr probe = TRY(open_probe(tests));
  OrientedJoin oriented = orient(std::move(description), probe->schema(), *build_schema);
  const auto maker = std::make_shared<PairMaker>(std::move(oriented), std::move(rows), context);
  SourcePtr pairs = probe_with(std::move(probe), maker, context);
  if (!maker->keeps_build_rows()) return pairs;
  return chain(std::move(pairs), unmatched_build_rows(maker));
}

}  // namespace corvane
