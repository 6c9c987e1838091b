#include "query/executor/aggregation/aggregation.h"

#include <numeric>

#include "base/parallel.h"
#include "data/stream/read_morsels.h"
#include "query/executor/aggregation/grouping.h"
#include "query/executor/aggregation/table_totals.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/order.h"

namespace corvane {
namespace {

constexpr size_t kFirstWave = 2;

// Whether the values that a call takes once are grouped first. Numbers beside keys are left to its accumulator.
bool groups_values(const AggregateCall& call, bool has_keys) {
  const bool counts_numbers =
      call.kind == AggregateKind::CountDistinct && has_keys && arrow::is_primitive(call.arguments[0].type()->id());
  return call.kind == AggregateKind::CollectSet || (call.kind == AggregateKind::CountDistinct && !counts_numbers);
}

// The keys and arguments of one batch, which all groupings share.
struct Evaluated {
  size_t rows;
  arrow::ArrayVector keys;
  std::vector<arrow::ArrayVector> arguments;  // by the first of the calls that share them
};

// A grouping, and which keys and calls of the aggregation it reads.
struct Consumer {
  std::vector<size_t> keys;
  std::vector<size_t> head_calls;  // whose argument stands behind the keys
  std::vector<size_t> calls;       // the first of those that share a state
  std::unique_ptr<Grouping> grouping;

  GroupingInput input_from(const Evaluated& batch) const {
    GroupingInput input{.rows = batch.rows};
    for (const size_t key : keys) input.heads.push_back(batch.keys[key]);
    for (const size_t call : head_calls) input.heads.push_back(batch.arguments[call][0]);
    for (const size_t call : calls) input.arguments.push_back(batch.arguments[call]);
    return input;
  }
};

// Each set of keys has one grouping for the plain calls, and one for each call that takes a value once: by the keys and
// that value. Grouping the latter's groups by the keys alone gives the groups of the former, in the same order.
class Aggregator {
 public:
  Aggregator(Aggregation aggregation, QueryContext& context)
      : keys_(std::move(aggregation.keys)),
        inputs_(keys_),
        calls_(std::move(aggregation.calls)),
        sets_(std::move(aggregation.sets)),
        group_bound_(aggregation.group_bound),
        batch_count_(aggregation.batch_count),
        top_(aggregation.top),
        context_(context),
        largest_wave_(morsels_at_once(context.budget)) {
    if (sets_.empty()) {
      sets_.emplace_back(keys_.size());
      std::iota(sets_[0].begin(), sets_[0].end(), 0);
    }
    std::vector<TypePtr> types = types_of(keys_);
    std::vector<const AggregateCall*> plain_calls;
    for (size_t call = 0; call < calls_.size(); ++call) {
      const bool is_first = calls_[call].kind == AggregateKind::First;
      if (is_first || groups_values(calls_[call], !keys_.empty())) {
        (is_first ? first_calls_ : distinct_calls_).push_back(call);
      } else {
        plain_calls.push_back(&calls_[call]);
      }
      types.push_back(calls_[call].type);
      std::vector<size_t>& arguments = arguments_of_call_.emplace_back();
      for (const Expression& argument : calls_[call].arguments) arguments.push_back(add_input(argument));
    }
    for (const size_t call : distinct_calls_) {
      AggregateCall& over_values = value_calls_.emplace_back(calls_[call]);
      if (over_values.kind == AggregateKind::CountDistinct) over_values.kind = AggregateKind::Count;
    }
    plain_states_ = share_states(plain_calls);
    results_.resize(calls_.size());
    for (size_t state = 0; state < plain_states_.size(); ++state) {
      for (size_t call = 0; call < plain_states_[state].size(); ++call) {
        results_[place_of(plain_states_[state][call])] = {0, state, call};
      }
    }
    for (size_t i = 0; i < distinct_calls_.size(); ++i) results_[distinct_calls_[i]] = {i + 1, 0, 0};
    schema_ = with_columns(arrow::Schema({}), types);
    has_main_ = distinct_calls_.empty() || !plain_states_.empty() || !first_calls_.empty();
  }

  const SchemaPtr& schema() const { return schema_; }

  // Takes in all rows, and says how many pieces the answer has.
  Result<size_t> run(BatchSource& input) {
    std::ranges::for_each(inputs_, &Expression::prepare);
    for (const std::vector<size_t>& set : sets_) add_consumers(set);
    TRY(for_each_wave(input, context_, kFirstWave, largest_wave_, [&](size_t first, size_t& count) -> Result<Flow> {
      count = TRY(read_wave(input, first, count));
      return Flow::Continue;
    }));
    for (size_t set = 0; set < sets_.size(); ++set) TRY(finish_set(set));
    return pieces_.size();
  }

  Result<BatchPtr> piece(size_t index) const {
    const auto& [set, begin, end] = pieces_[index];
    const std::span<const Consumer> consumers = consumers_of(set);
    const Consumer& main = consumers[has_main_ ? 0 : 1];
    arrow::ArrayVector columns(schema_->num_fields());
    const std::span<ArrayPtr> results = std::span(columns).subspan(keys_.size());
    GroupRange groups{begin, end};
    Selection chosen;
    if (top_) {
      const ArrayPtr values = TRY(results_of(top_->call, consumers, groups));
      groups.chosen = chosen = TRY(rows_at_top(values, *top_->rows));
      results[top_->call] = TRY(groups.take_chosen(values));
    }
    const arrow::ArrayVector heads = TRY(main.grouping->heads(groups));
    for (size_t i = 0; i < heads.size(); ++i) {
      (i < main.keys.size() ? columns[main.keys[i]] : results[first_calls_[i - main.keys.size()]]) = heads[i];
    }
    for (size_t call = 0; call < calls_.size(); ++call) {
      if (calls_[call].kind == AggregateKind::First || results[call]) continue;
      results[call] = TRY(results_of(call, consumers, groups));
    }
    const int64_t rows = groups.size();
    ArrayPtr nulls;  // of many grouping sets, each leaves out most keys
    for (size_t i = 0; i < columns.size(); ++i) {
      if (columns[i]) continue;
      const TypePtr& type = schema_->field(i)->type();
      if (!nulls || !nulls->type()->Equals(*type)) nulls = TRY(arrow::MakeArrayOfNull(type, rows));
      columns[i] = nulls;
    }
    return make_batch(schema_, rows, std::move(columns));
  }

 private:
  // Its place in `inputs_`.
  size_t add_input(const Expression& argument) {
    const auto is_copy = [&](const Expression& known) { return !known.is_random() && known.is_copy_of(argument); };
    const auto known = std::ranges::find_if(inputs_, is_copy);
    const size_t place = known - inputs_.begin();
    if (known == inputs_.end()) inputs_.push_back(argument);
    return place;
  }

  size_t place_of(const AggregateCall* call) const { return call - calls_.data(); }

  std::vector<TypePtr> key_types(std::span<const size_t> set) const {
    std::vector<TypePtr> types;
    for (const size_t key : set) types.push_back(keys_[key].type());
    return types;
  }

  void add_consumers(const std::vector<size_t>& set) {
    std::vector<size_t> first_of_states;
    for (const SharedCalls& state : plain_states_) first_of_states.push_back(place_of(state[0]));
    consumers_.push_back({set, first_calls_, first_of_states,
                          std::make_unique<Grouping>(key_types(set), plain_states_, context_.budget)});
    if (!has_main_) consumers_.back().grouping = nullptr;
    if (top_ && distinct_calls_.empty()) {
      const ResultPlace& place = results_[top_->call];
      consumers_.back().grouping->want_only({top_->rows, place.state, place.call});
    }
    if (group_bound_ && distinct_calls_.empty() && !set.empty()) consumers_.back().grouping->set_bound(*group_bound_);
    for (const size_t call : distinct_calls_) {
      std::vector<TypePtr> types = key_types(set);
      types.push_back(calls_[call].arguments[0].type());
      consumers_.push_back(
          {set, {call}, {}, std::make_unique<Grouping>(types, std::vector<SharedCalls>(), context_.budget)});
      if (set.empty() && calls_[call].kind == AggregateKind::CountDistinct) consumers_.back().grouping->only_count();
    }
  }

  Result<Evaluated> evaluate(const BatchPtr& batch) const {
    Evaluated result{.rows = static_cast<size_t>(batch->num_rows())};
    const arrow::ArrayVector values = TRY(evaluate_all(inputs_, batch));
    result.keys.assign(values.begin(), values.begin() + keys_.size());
    result.arguments.resize(calls_.size());
    const auto add = [&](const SharedCalls& state) -> Status {
      const size_t call = place_of(state[0]);
      arrow::ArrayVector arguments;
      for (const size_t argument : arguments_of_call_[call]) arguments.push_back(values[argument]);
      result.arguments[call] = TRY(accumulator_columns(state, std::move(arguments)));
      return {};
    };
    for (const SharedCalls& state : plain_states_) TRY(add(state));
    for (const size_t call : first_calls_) TRY(add({&calls_[call]}));
    for (const size_t call : distinct_calls_) TRY(add({&calls_[call]}));
    return result;
  }

  // Returns how many of the morsels it has read.
  Result<size_t> read_wave(BatchSource& input, size_t first, size_t count) {
    for (const Consumer& consumer : consumers_) {
      if (consumer.grouping) TRY(consumer.grouping->begin_wave());
    }
    std::vector<Grouping::Morsel> morsels(consumers_.size() * count);
    const size_t read = TRY(read_what_fits(count, context_.budget, [&](size_t morsel) -> Status {
      TRY(input.read(first + morsel, [&](const BatchPtr& batch) -> Status {
        TRY(context_.check_cancelled());
        if (batch->num_rows() == 0) return {};
        if (batch_count_) ++*batch_count_;
        return in_parts(inputs_, batch, [&](const BatchPtr& part) -> Status {
          const Evaluated evaluated = TRY(evaluate(part));
          for (size_t i = 0; i < consumers_.size(); ++i) {
            if (!consumers_[i].grouping) continue;
            TRY(consumers_[i].grouping->add(morsels[i * count + morsel], consumers_[i].input_from(evaluated)));
          }
          return {};
        });
      }));
      for (size_t i = 0; i < consumers_.size(); ++i) {
        if (consumers_[i].grouping) TRY(consumers_[i].grouping->seal(morsels[i * count + morsel]));
      }
      return {};
    }));
    for (size_t i = 0; i < consumers_.size(); ++i) {
      if (consumers_[i].grouping) TRY(consumers_[i].grouping->absorb(std::span(morsels).subspan(i * count, read)));
    }
    return read;
  }

  // Runs one of `value_calls_` over the groups of `distinct`, which are its values, each once for a key.
  Status regroup(Consumer& distinct, const AggregateCall& call) {
    auto grouping =
        std::make_unique<Grouping>(key_types(distinct.keys), std::vector(1, SharedCalls{&call}), context_.budget);
    TRY(distinct.grouping->finish());
    const size_t groups = distinct.grouping->size();
    if (distinct.keys.empty() && call.kind == AggregateKind::Count) {
      const size_t values = groups - distinct.grouping->null_groups();
      if (values > 0) TRY(grouping->add({.rows = values, .arguments = {{}}}));
    } else {
      const size_t pieces = (groups + kBatchRows - 1) / kBatchRows;
      for (size_t first = 0, wave = kFirstWave; first < pieces; first += std::exchange(wave, largest_wave_)) {
        TRY(grouping->begin_wave());
        std::vector<Grouping::Morsel> morsels(std::min(wave, pieces - first));
        TRY(parallel_for(morsels.size(), [&](size_t morsel) -> Status {
          const size_t begin = (first + morsel) * kBatchRows, end = std::min<size_t>(begin + kBatchRows, groups);
          arrow::ArrayVector heads = TRY(distinct.grouping->heads({begin, end}));
          const ArrayPtr values = heads.back();
          heads.pop_back();
          TRY(grouping->add(morsels[morsel], {end - begin, std::move(heads), {{values}}}));
          return grouping->seal(morsels[morsel]);
        }));
        TRY(grouping->absorb(morsels));
      }
    }
    distinct.grouping = std::move(grouping);
    return {};
  }

  Result<ArrayPtr> results_of(size_t call, std::span<const Consumer> consumers, const GroupRange& groups) const {
    const auto& [consumer, state, place] = results_[call];
    return consumers[consumer].grouping->results(state, place, groups);
  }

  std::span<const Consumer> consumers_of(size_t set) const {
    const size_t per_set = 1 + distinct_calls_.size();
    return std::span(consumers_).subspan(set * per_set, per_set);
  }

  Status finish_set(size_t set) {
    const size_t main = set * (1 + distinct_calls_.size());
    for (size_t i = 0; i < distinct_calls_.size(); ++i) {
      TRY(regroup(consumers_[main + 1 + i], value_calls_[i]));
    }
    for (size_t i = has_main_ ? 0 : 1; i <= distinct_calls_.size(); ++i) TRY(consumers_[main + i].grouping->finish());
    const size_t groups = consumers_[main + (has_main_ ? 0 : 1)].grouping->size();
    for (size_t begin = 0; begin < groups; begin += kBatchRows) {
      pieces_.push_back({set, begin, std::min<size_t>(begin + kBatchRows, groups)});
    }
    return {};
  }

  // Which of the consumers of a set has the results of a call, and where.
  struct ResultPlace {
    size_t consumer, state, call;
  };

  // Consecutive groups of one set.
  struct Piece {
    size_t set, begin, end;
  };

  const std::vector<Expression> keys_;
  std::vector<Expression> inputs_;  // the keys, then what else the calls read, each once
  const std::vector<AggregateCall> calls_;
  std::vector<std::vector<size_t>> sets_;
  const RowBound group_bound_;
  std::atomic<uint64_t>* const batch_count_;
  const std::optional<TopGroups> top_;
  std::vector<size_t> first_calls_, distinct_calls_;  // the latter group their values first
  std::vector<AggregateCall> value_calls_;            // what the distinct calls are over values that come once
  std::vector<SharedCalls> plain_states_;
  std::vector<ResultPlace> results_;                    // by call; nothing for `First`
  std::vector<std::vector<size_t>> arguments_of_call_;  // places in `inputs_`
  bool has_main_;  // whether the plain calls have a grouping; else the keys come from that of a distinct call
  SchemaPtr schema_;
  QueryContext& context_;
  const size_t largest_wave_;
  std::vector<Consumer> consumers_;  // set by set
  std::vector<Piece> pieces_;
};

}  // namespace

namespace {

// Whether the value of `key` is the same in all rows that agree in the key columns, as that of `a - 1` is beside `a`.
// But a float key stands for both 0.0 and -0.0, which an expression can tell apart.
bool follows_from(const std::vector<Expression>& keys, const Expression& key) {
  const std::vector<int> read = key.columns();
  return !key.as_column() && !read.empty() && !key.is_random() && !key.has_subquery() &&
         std::ranges::all_of(read, [&](int column) {
           return std::ranges::any_of(keys, [&](const Expression& other) {
             return other.as_column() == column && other.type()->id() != arrow::Type::DOUBLE;
           });
         });
}

// Groups by the other keys, and computes those that follow from them once for each group.
SourcePtr aggregate_by_leading_keys(SourcePtr input, Aggregation aggregation, const std::vector<Expression>& all_keys,
                                    QueryContext& context) {
  std::vector<int> places(input->schema()->num_fields(), -1);
  for (size_t key = 0; key < aggregation.keys.size(); ++key) {
    if (const std::optional<int> column = aggregation.keys[key].as_column()) places[*column] = static_cast<int>(key);
  }
  const int key_count = static_cast<int>(aggregation.keys.size());
  SourcePtr groups = aggregate(std::move(input), std::move(aggregation), context);
  std::vector<Expression> outputs;
  int next = 0;
  for (const Expression& key : all_keys) {
    outputs.push_back(follows_from(all_keys, key) ? key.remapped(places) : Expression::column(next++, key.type()));
  }
  for (int call = key_count; call < groups->schema()->num_fields(); ++call) {
    outputs.push_back(Expression::column(call, groups->schema()->field(call)->type()));
  }
  const size_t width = outputs.size();
  return project(std::move(groups), std::move(outputs), Names(width));
}

}  // namespace

SourcePtr aggregate(SourcePtr input, Aggregation aggregation, QueryContext& context) {
  std::vector<Expression> leading_keys;
  std::ranges::copy_if(aggregation.keys, std::back_inserter(leading_keys),
                       [&](const Expression& key) { return !follows_from(aggregation.keys, key); });
  if (aggregation.sets.empty() && leading_keys.size() < aggregation.keys.size()) {
    const std::vector<Expression> all_keys = std::exchange(aggregation.keys, std::move(leading_keys));
    return aggregate_by_leading_keys(std::move(input), std::move(aggregation), all_keys, context);
  }
  auto aggregator = std::make_shared<Aggregator>(aggregation, context);
  const SchemaPtr schema = aggregator->schema();
  if (SourcePtr totals = known_totals(*input, aggregation, schema, context)) return totals;
  return deferred(schema, [aggregator, input = std::move(input)]() mutable -> Result<SourcePtr> {
    const size_t pieces = TRY(aggregator->run(*std::exchange(input, nullptr)));
    return generated(aggregator->schema(), pieces, [aggregator](size_t piece) { return aggregator->piece(piece); });
  });
}

SourcePtr append_totals(SourcePtr input, std::vector<AggregateCall> calls, QueryContext& context) {
  std::vector<TypePtr> types;
  for (const AggregateCall& call : calls) types.push_back(call.type);
  const SchemaPtr schema = with_columns(*input->schema(), types);
  return deferred(schema,
                  [schema, input = std::move(input), calls = std::move(calls), &context,
                   reservation = MemoryReservation(context.budget)]() mutable -> Result<SourcePtr> {
                    Batches rows = TRY(collect(*input, context, {}, &reservation));
                    Aggregator aggregator({.calls = std::move(calls)}, context);
                    TRY(aggregator.run(*source_of(input->schema(), rows)));
                    const BatchPtr result = TRY(aggregator.piece(0));
                    const std::vector<MaterializedColumn> totals(result->columns().begin(), result->columns().end());
                    const auto append = [schema, totals](const BatchPtr& batch, BatchSink sink) -> Status {
                      arrow::ArrayVector columns = batch->columns();
                      for (const MaterializedColumn& total : totals)
                        columns.push_back(TRY(total.gather(Selection(batch->num_rows(), 0))));
                      return sink(make_batch(schema, batch->num_rows(), std::move(columns)));
                    };
                    return transform(source_of(input->schema(), std::move(rows)), schema, append);
                  });
}

}  // namespace corvane
