#include "query/executor/operators/order.h"

#include <cmath>
#include <numeric>

#include "base/parallel.h"
#include "data/array_value.h"
#include "data/bitmap.h"
#include "data/concatenation.h"
#include "data/stream/read_morsels.h"
#include "data/stream/wave_reader.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/sort_rows.h"

namespace corvane {
namespace {

SourcePtr take_page(SourcePtr input, Page page, const QueryContext& context) {
  if (page.offset == 0 && !page.limit) return input;
  const SchemaPtr schema = input->schema();
  auto reader = std::make_unique<WaveReader>(std::move(input), context);
  return from_waves(schema,
                    [reader = std::move(reader), skipped = page.offset,
                     wanted = page.limit.value_or(UINT64_MAX)]() mutable -> Result<std::optional<Batches>> {
                      const std::optional<Batches> wave = wanted > 0 ? TRY(reader->next_wave()) : std::nullopt;
                      if (!wave) return wave;
                      Batches taken;
                      for (const BatchPtr& batch : *wave) {
                        const uint64_t rows = batch->num_rows(), first = std::min(skipped, rows);
                        const uint64_t count = std::min(wanted, rows - first);
                        if (count > 0) taken.push_back(count == rows ? batch : batch->Slice(first, count));
                        skipped -= first;
                        wanted -= count;
                      }
                      return taken;
                    });
}

uint64_t size_of(std::span<const BatchPtr> batches) {
  uint64_t bytes = 0;
  for (const BatchPtr& batch : batches) bytes += byte_size(*batch);
  return bytes;
}

// How many of `rows` rows are worth a look to find the first `end`; 0 if it is better to sort all.
size_t sample_size(size_t rows, uint64_t end) { return end < rows / 16 ? std::sqrt(rows * end) : 0; }

// The `end`th word among `count` rows, evenly spread. No row with a later one is among the first `end`.
SortWord bound_from_sample(const SortColumn& key, size_t count, uint64_t end) {
  RawVector<SortWord> sample(count);
  key.with_words(0, [&, rows = key.values().size()](auto word_of) {
    for (size_t i = 0; i < count; ++i) sample[i] = word_of(i * (rows - 1) / (count - 1));
  });
  std::ranges::nth_element(sample, sample.begin() + end - 1);
  return sample[end - 1];
}

// The rows that come before `bound`, and with `ties` those at it.
Bitmap rows_within(const SortColumn& key, SortWord bound, bool ties = true) {
  std::optional<Bitmap> within;
  key.with_words(0, [&](auto word_of) {
    within = Bitmap::from(key.values().size(), [=](size_t row) {
      const SortWord word = word_of(row);
      return (word.late < bound.late) |
             ((word.late == bound.late) & ((word.bits < bound.bits) | (ties & (word.bits == bound.bits))));
    });
  });
  return std::move(*within);
}

// Holds the rows that may be among the first `end_` of the order. Where the scan says in which order its morsels are
// best read, its batches have a further column, which is the last key: the place of a row in the input, so that ties
// are sorted as ever.
class Ordering {
 public:
  Ordering(const SchemaPtr& schema, std::vector<SortKey> keys, Page page, QueryContext& context,
           std::shared_ptr<TopRows> top)
      : output_schema_(schema),
        schema_(schema),
        keys_(std::move(keys)),
        begin_(page.offset),
        end_(page.end()),
        context_(context),
        top_(std::move(top)),
        reservation_(context.budget) {
    if (top_) {
      schema_ = with_columns(*schema, std::array{arrow::int64()});
      keys_.push_back({Expression::column(schema->num_fields(), arrow::int64())});
      top_->may_want = [this](const Value& value, size_t morsel) { return may_want(value, place_of(morsel)); };
      top_->find_wanted = [this](const ArrayPtr& values, std::optional<size_t> morsel) {
        is_asked_by_scan_.store(true, std::memory_order_relaxed);
        return find_wanted(values, morsel ? place_of(*morsel) : wave_begin_);
      };
    }
  }

  Status read(BatchSource& input) {
    const size_t wave = end_ == UINT64_MAX ? SIZE_MAX : thread_count();
    const size_t largest_wave = end_ == UINT64_MAX ? SIZE_MAX : 64 * thread_count();
    size_t morsels_seen = 0;  // in all runs
    return for_each_wave(input, context_, wave, largest_wave, [&](size_t first, size_t& count) -> Result<Flow> {
      if (first == 0) morsels_before_ = morsels_seen;
      wave_begin_ = place_of(!top_ || top_->best_first.empty() ? first : 0);
      std::vector<Morsel> morsels(count);
      count = TRY(read_what_fits(count, context_.budget, [&](size_t i) {
        const size_t number = top_ && !top_->best_first.empty() ? top_->best_first[first + i] : first + i;
        morsels[i].next_place = place_of(number);
        return input.read(number, [&](const BatchPtr& batch) { return add(batch, morsels[i]); });
      }));
      for (Morsel& morsel : morsels) std::ranges::move(morsel.batches, std::back_inserter(batches_));
      morsels_seen += count;
      // Before the source is asked for its next run, which may look for rows already.
      TRY(tighten_bound());
      return Flow::Continue;
    });
  }

  // Sorts, and says how many morsels the page has.
  Result<size_t> sort() {
    held_ = TRY(hold(schema_, std::exchange(batches_, {})));
    end_ = std::min<uint64_t>(end_, held_->num_rows());
    if (begin_ >= end_) return 0;
    sorted_.emplace(TRY(sort_batch(*held_, begin_, end_)));
    arrow::ArrayVector columns = held_->columns();
    columns.resize(output_schema_->num_fields());
    held_ = make_batch(output_schema_, held_->num_rows(), std::move(columns));
    return (end_ - begin_ + kBatchRows - 1) / kBatchRows;
  }

  Status morsel(size_t index, BatchSink sink) const {
    const size_t first = begin_ + index * kBatchRows;
    const Selection rows = sorted_->rows(first, std::min<uint64_t>(first + kBatchRows, end_));
    return take_in_batches(held_, rows, [&](const BatchPtr& batch) {
      return sink(make_batch(output_schema_, batch->num_rows(), batch->columns()));
    });
  }

 private:
  struct Morsel {
    Batches batches;
    int64_t next_place = 0;
  };

  // The last of the rows that are wanted so far.
  struct Bound {
    SortWord word;
    int64_t place = 0;          // 0 where the rows come in their order
    bool settles_ties = false;  // another row with its word is wanted only from an earlier place
  };

  // That of the first row of a morsel of the present run.
  int64_t place_of(size_t morsel) const { return static_cast<int64_t>(morsels_before_ + morsel) << 32; }

  Result<SortColumn> key_column(const arrow::RecordBatch& batch, size_t key) const {
    return SortColumn::of(batch.column(*keys_[key].value.as_column()), keys_[key].descending, keys_[key].nulls_first);
  }

  Result<SortedRows> sort_batch(const arrow::RecordBatch& batch, size_t begin, size_t end) const {
    SortRequest request{.rows = static_cast<size_t>(batch.num_rows()), .begin = begin, .end = end};
    for (size_t key = 0; key < keys_.size(); ++key) request.keys.push_back(TRY(key_column(batch, key)));
    return sort_rows(std::move(request), context_);
  }

  // The first `end_` rows of a longer batch: the last of them last, and ties in their order.
  Status best_rows(const BatchPtr& batch, Batches& best) const {
    return take_in_batches(batch, TRY(sort_batch(*batch, end_ - 1, end_)).rows(0, end_), [&](const BatchPtr& rows) {
      best.push_back(rows);
      return Status();
    });
  }

  // Whether a row with this value, from `place` on, may still be wanted.
  bool may_want(Value value, int64_t place) const {
    if (!bound_) return true;
    const SortKey& key = keys_[0];
    if (value.is_unsigned()) value = Value::int64(static_cast<int64_t>(value.as_uint64()));
    const Result<ArrayPtr> values = array_of(arrow_type_of(value), {&value, 1});
    const Result<SortColumn> column =
        values ? SortColumn::of(*values, key.descending, key.nulls_first) : std::unexpected(values.error());
    bool may_be_first = true;
    if (column) {
      column->with_words(0, [&](auto word_of) {
        const SortWord word = word_of(0);
        may_be_first = word < bound_->word || (word == bound_->word && wants_ties_from(place));
      });
    }
    return may_be_first;
  }

  bool wants_ties_from(int64_t place) const { return !bound_->settles_ties || place < bound_->place; }

  // Which rows, from `place` on, the first key leaves in question: by the bound, and if that leaves much, by a sample.
  Result<std::optional<Bitmap>> find_wanted(const ArrayPtr& values, int64_t place) const {
    const size_t rows = values->length();
    const size_t sample = sample_size(rows, end_);
    if (!bound_ && !sample) return std::nullopt;
    const SortColumn key = TRY(SortColumn::of(values, keys_[0].descending, keys_[0].nulls_first));
    Bitmap within = bound_ ? rows_within(key, bound_->word, wants_ties_from(place)) : Bitmap(rows, true);
    size_t count = within.count();
    if (sample && count > 2 * sample) {
      within.keep(rows_within(key, bound_from_sample(key, sample, end_)));
      count = within.count();
    }
    if (count > rows - rows / 8) return std::nullopt;  // copying most rows costs more than it saves
    return within;
  }

  BatchPtr with_places(const BatchPtr& batch, int64_t first) const {
    Vector<int64_t> places(batch->num_rows());
    std::iota(places.begin(), places.end(), first);
    arrow::ArrayVector columns = batch->columns();
    columns.push_back(make_array(arrow::int64(), std::move(places)));
    return make_batch(schema_, batch->num_rows(), std::move(columns));
  }

  Status add(BatchPtr batch, Morsel& morsel) {
    TRY(context_.check_cancelled());
    if (batch->num_rows() == 0) return {};
    if (!is_asked_by_scan_.load(std::memory_order_relaxed)) {
      const ArrayPtr& first_key = batch->column(*keys_[0].value.as_column());
      if (const std::optional<Bitmap> wanted = TRY(find_wanted(first_key, morsel.next_place))) {
        const Selection kept = wanted->rows();
        if (kept.empty()) return {};
        batch = TRY(take(batch, kept));
      }
    }
    const uint64_t rows = batch->num_rows();
    if (top_) batch = with_places(batch, std::exchange(morsel.next_place, morsel.next_place + rows));
    const size_t first = morsel.batches.size();
    if (rows >= kFewRows && rows / 2 > end_) {
      TRY(best_rows(batch, morsel.batches));
    } else {
      morsel.batches.push_back(batch);
    }
    return reservation_.grow(size_of(std::span(morsel.batches).subspan(first)));
  }

  // Once the wanted rows are held, and later whenever twice as many are, keeps the best and takes the bound from the
  // last of them.
  Status tighten_bound() {
    const auto rows = static_cast<uint64_t>(count_rows(batches_));
    if (rows < end_ || (bound_ && rows / 2 < end_)) return {};
    const BatchPtr held = TRY(hold(schema_, std::exchange(batches_, {})));
    TRY(best_rows(held, batches_));
    const BatchPtr last = batches_.back()->Slice(batches_.back()->num_rows() - 1);
    const SortColumn key = TRY(key_column(*last, 0));
    key.with_words(0, [&](auto word_of) { bound_ = {.word = word_of(0)}; });
    bound_->settles_ties = keys_.size() == (top_ ? 2 : 1) && !key.goes_on(bound_->word);
    if (top_) bound_->place = values_of<int64_t>(*last->columns().back())[0];
    return reservation_.resize(size_of(batches_));
  }

  static constexpr uint64_t kFewRows = crossover(256);

  const SchemaPtr output_schema_;
  SchemaPtr schema_;
  std::vector<SortKey> keys_;
  const uint64_t begin_;
  uint64_t end_;
  QueryContext& context_;
  const std::shared_ptr<TopRows> top_;
  MemoryReservation reservation_;
  Batches batches_;
  std::optional<Bound> bound_;
  size_t morsels_before_ = 0;                   // in the runs before the present one
  int64_t wave_begin_ = 0;                      // no row of the present wave has an earlier place
  std::atomic<bool> is_asked_by_scan_ = false;  // which rows are wanted: then all that come are
  BatchPtr held_;
  std::optional<SortedRows> sorted_;
};

}  // namespace

SourcePtr order(SourcePtr input, std::vector<SortKey> keys, Page page, QueryContext& context,
                std::shared_ptr<TopRows> top) {
  if (keys.empty() || page.limit == 0) return take_page(std::move(input), page, context);
  const SchemaPtr schema = input->schema();
  auto ordering = std::make_shared<Ordering>(schema, std::move(keys), page, context, std::move(top));
  return deferred(schema, [schema, ordering, input = std::move(input)]() mutable -> Result<SourcePtr> {
    TRY(ordering->read(*std::exchange(input, nullptr)));
    const size_t morsels = TRY(ordering->sort());
    return generated_in_batches(schema, morsels,
                                [ordering](size_t index, BatchSink sink) { return ordering->morsel(index, sink); });
  });
}

Result<Selection> rows_at_top(const ArrayPtr& values, const TopRows& top) {
  const size_t sample = sample_size(values->length(), top.count);
  if (sample == 0) return Bitmap(values->length(), true).rows();
  const SortColumn key = TRY(SortColumn::of(values, top.descending, top.nulls_first));
  const SortWord bound = bound_from_sample(key, sample, top.count);
  Selection rows = rows_within(key, bound).rows();
  if (!top.is_only_key || key.goes_on(bound)) return rows;
  key.with_words(0, [&](auto word_of) {
    const auto is_late_tie = [&](uint32_t row) { return word_of(row) == bound; };
    rows.erase(std::remove_if(rows.begin() + top.count, rows.end(), is_late_tie), rows.end());
  });
  return rows;
}

}  // namespace corvane
