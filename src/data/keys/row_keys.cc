// Every key becomes one word in a `KeyTable`. A single number is its own word. Any other key has a hash for its word,
// and is kept, so that what the table finds can be confirmed. No two kept keys have the same hash: should a new one
// collide, all are hashed anew under another seed.
#include "data/keys/row_keys.h"

#include <numeric>

#include "base/parallel.h"
#include "data/bitmap.h"
#include "data/keys/key_cells.h"
#include "data/keys/key_codes.h"
#include "data/keys/key_grid.h"
#include "data/keys/key_table.h"

namespace corvane {

struct KeyBatch::Unknown {
  ComparableColumns columns;
  std::optional<KeyCodes> codes;
  Selection rows;       // with codes, only first rows of a code
  Selection null_rows;  // of a key that is its own word
  RawVector<uint64_t> words;
  RawVector<uint32_t> numbers;  // beside `rows`
  uint32_t first_number = 0;
};

namespace {

// So many rows have their cells and hashes in the first-level cache.
constexpr size_t kBlockRows = 512;
constexpr size_t kParallelRows = crossover(1 << 14);
// The table of so many keys has left the caches.
constexpr size_t kManyKeys = crossover(1 << 18);
// With fewer keys, `KeyCodes` leave almost nothing to look up.
constexpr size_t kFewestGridKeys = crossover(1024);

// The rows that have no number, of `candidates` or else of all.
Selection rows_without_number(const Selection& numbers, std::optional<RowSpan> candidates) {
  Selection rows;
  if (candidates) {
    std::ranges::copy_if(*candidates, std::back_inserter(rows), [&](uint32_t row) { return numbers[row] == kNoKey; });
    return rows;
  }
  return Bitmap::from(numbers.size(), [values = numbers.data()](size_t row) { return values[row] == kNoKey; }).rows();
}

// Calls `visit(first, rows, cells)` for each block of `chosen` or else of all rows; `first` counts the rows before it.
void for_each_block(const ComparableColumns& columns, std::optional<RowSpan> chosen,
                    FunctionRef<void(size_t first, RowSpan rows, std::span<const KeyCell> cells)> visit) {
  const size_t total = chosen ? chosen->size() : columns[0].size();
  RawVector<KeyCell> cells(std::min(total, kBlockRows) * columns.size());
  uint32_t all_rows[kBlockRows];
  for (size_t first = 0; first < total; first += kBlockRows) {
    const size_t count = std::min(kBlockRows, total - first);
    if (!chosen) std::iota(all_rows, all_rows + count, first);
    const RowSpan rows = chosen ? chosen->subspan(first, count) : RowSpan(all_rows, count);
    make_cells(columns, rows, cells.data());
    visit(first, rows, std::span(cells).first(count * columns.size()));
  }
}

}  // namespace

class RowKeys::State {
 public:
  State(std::vector<TypePtr> types, KeyEquality equality, uint64_t seed)
      : types_(std::move(types)), equality_(equality), own_word_(are_numbers(types_)), seed_(seed) {}

  size_t size() const { return table_.size(); }
  bool has_mostly_new() const { return mostly_new_; }
  uint64_t byte_size() const {
    return table_.byte_size() + entry_numbers_.byte_size() + grid_.byte_size() + cells_.size() * sizeof(KeyCell) +
           text_bytes_;
  }

  void charge_to(QueryMemoryBudget& budget) { reservation_.emplace(budget); }

  Status prepare_to_find() {
    TRY(table_.make_bloom_filter());
    return reservation_ ? reservation_->resize(byte_size()) : Status();
  }

  Result<KeyBatch> look_up(const arrow::ArrayVector& arrays, bool note_unknown) const {
    KeyBatch::Unknown unknown{.columns = TRY(comparable_columns(arrays, types_to_meet()))};
    KeyBatch batch{.numbers = Selection(unknown.columns[0].size())};
    std::optional<RowSpan> chosen;
    const std::optional<Selection> places = TRY(grid_.places(unknown.columns));
    if (!own_word_ && !places) unknown.codes = KeyCodes::of(unknown.columns);
    if (unknown.codes) chosen = unknown.codes->first_rows();
    if (size() == 0 || (note_unknown && mostly_new_)) {
      std::ranges::fill(batch.numbers, kNoKey);
    } else if (own_word_) {
      find_words(unknown.columns[0], batch.numbers);
    } else if (places) {
      grid_.recall(*places, batch.numbers);
      const Selection open = rows_without_number(batch.numbers, {});
      find_hashes(unknown.columns, open, batch.numbers);
      grid_.remember(*places, open, batch.numbers);
    } else if (!chosen && entry_numbers_.is_for(unknown.columns)) {
      const Selection open = entry_numbers_.recall(unknown.columns[0], batch.numbers);
      find_hashes(unknown.columns, open, batch.numbers);
      entry_numbers_.remember(unknown.columns[0], open, batch.numbers);
    } else {
      find_hashes(unknown.columns, chosen, batch.numbers);
    }
    if (null_number_ != kNoKey && unknown.columns[0].has_nulls()) {
      for (const uint32_t row : null_rows(*unknown.columns[0].array())) batch.numbers[row] = null_number_;
    }
    if (note_unknown) {
      unknown.rows = rows_without_number(batch.numbers, chosen);
      // To insert a number takes far longer than to find one.
      if (own_word_ && unknown.rows.size() > batch.numbers.size() / 2) {
        unknown.codes = KeyCodes::of_runs(unknown.columns);
        if (unknown.codes) unknown.rows = rows_without_number(batch.numbers, unknown.codes->first_rows());
      }
      set_nulls_apart(unknown);
    }
    if (!unknown.rows.empty() || !unknown.null_rows.empty()) {
      batch.unknown = std::make_shared<KeyBatch::Unknown>(std::move(unknown));
    } else if (unknown.codes) {
      unknown.codes->spread(batch.numbers);
    }
    return batch;
  }

  Status admit(std::span<KeyBatch> batches) {
    Admission admission;
    for (KeyBatch& batch : batches) {
      if (!batch.unknown) continue;
      admission.batches.push_back(&batch);
      admission.rows += batch.unknown->rows.size();
    }
    if (admission.batches.empty()) return {};

    const size_t old_size = size();
    TRY(number_unknown(admission));
    while (!own_word_ && !TRY(keep_and_confirm(admission))) {
      TRY(hash_anew(old_size));
      TRY(number_unknown(admission));
    }
    TRY(keep_texts(admission));
    size_t rows = 0;
    for (const KeyBatch& batch : batches) rows += batch.numbers.size();
    mostly_new_ = size() >= kManyKeys && size() - old_size > rows / 2;
    if (admission.batches.size() > 1) {
      entry_numbers_.consider(admission.batches[0]->unknown->columns, admission.batches.back()->unknown->columns, rows);
    }
    // Joins seek keys that are not there, for which a grid has no answer.
    if (width() > 1 && equality_ == KeyEquality::Grouping && size() >= kFewestGridKeys) {
      for (const KeyBatch* batch : admission.batches) TRY(grid_.extend(batch->unknown->columns));
    }
    return admission.for_each([&](KeyBatch& batch) { return complete(batch); });
  }

 private:
  // The batches that have unknown rows.
  struct Admission {
    std::vector<KeyBatch*> batches;
    size_t rows = 0;

    Status for_each(auto visit) const {
      const size_t grain = rows < kParallelRows ? batches.size() : 1;
      return parallel_ranges(batches.size(), grain, [&](size_t begin, size_t end) -> Status {
        for (size_t i = begin; i < end; ++i) {
          if constexpr (std::is_void_v<decltype(visit(*batches[i]))>) {
            visit(*batches[i]);
          } else {
            TRY(visit(*batches[i]));
          }
        }
        return {};
      });
    }
  };

  size_t width() const { return types_.size(); }
  std::span<const TypePtr> types_to_meet() const {
    return equality_ == KeyEquality::Comparison ? std::span(types_) : std::span<const TypePtr>();
  }

  void find_words(const ComparableColumn& column, Selection& numbers) const {
    RawVector<uint64_t> room;
    table_.find(column.words(room), numbers.data());
    if (!column.has_nulls()) return;
    for (const uint32_t row : null_rows(*column.array())) numbers[row] = kNoKey;
  }

  void find_hashes(const ComparableColumns& columns, std::optional<RowSpan> chosen, Selection& numbers) const {
    for_each_block(columns, chosen, [&](size_t, RowSpan rows, std::span<const KeyCell> cells) {
      uint64_t hashes[kBlockRows];
      uint32_t found[kBlockRows];
      hash_cells(cells, width(), seed_, hashes);
      table_.find({hashes, rows.size()}, found);
      confirm_numbers(cells, width(), cells_.data(), found);
      for (size_t i = 0; i < rows.size(); ++i) numbers[rows[i]] = found[i];
    });
  }

  // Takes the rows that get no word out of `unknown.rows`.
  void set_nulls_apart(KeyBatch::Unknown& unknown) const {
    for (const ComparableColumn& column : unknown.columns) {
      const bool compares = equality_ == KeyEquality::Comparison;
      if (compares && column.kind() == ComparableColumn::Kind::Float) {
        std::erase_if(unknown.rows, [&](uint32_t row) { return std::isnan(column.floats()[row]); });
      }
      if (!column.has_nulls() || (!compares && !own_word_)) continue;
      if (!compares && null_number_ == kNoKey) unknown.null_rows = null_rows(*column.array());
      std::erase_if(unknown.rows, [&](uint32_t row) { return column.is_null(row); });
    }
  }

  void make_words(KeyBatch::Unknown& unknown) const {
    unknown.words.resize(unknown.rows.size());
    unknown.numbers.resize(unknown.rows.size());
    if (!own_word_) {
      for_each_block(unknown.columns, unknown.rows, [&](size_t first, RowSpan, std::span<const KeyCell> cells) {
        hash_cells(cells, width(), seed_, unknown.words.data() + first);
      });
      return;
    }
    RawVector<uint64_t> room;
    const std::span<const uint64_t> words = unknown.columns[0].words(room);
    std::ranges::transform(unknown.rows, unknown.words.begin(), [&](uint32_t row) { return words[row]; });
  }

  // Inserts the unknown rows. The first NULL takes its number between the words before it and those after it.
  Status number_unknown(const Admission& admission) {
    TRY(admission.for_each([&](KeyBatch& batch) { make_words(*batch.unknown); }));
    std::vector<KeyTable::Run> runs;
    std::optional<size_t> run_after_null;
    for (const KeyBatch* batch : admission.batches) {
      KeyBatch::Unknown& unknown = *batch->unknown;
      runs.push_back({unknown.words, unknown.numbers.data()});
      if (run_after_null || unknown.null_rows.empty()) continue;
      const size_t before = std::ranges::lower_bound(unknown.rows, unknown.null_rows[0]) - unknown.rows.begin();
      runs.back().words = runs.back().words.first(before);
      run_after_null = runs.size();
      runs.push_back({std::span(unknown.words).subspan(before), unknown.numbers.data() + before});
    }
    TRY(table_.insert(std::span(runs).first(run_after_null.value_or(runs.size()))));
    if (run_after_null) {
      null_number_ = table_.take_number();
      TRY(table_.insert(std::span(runs).subspan(*run_after_null)));
      runs.erase(runs.begin() + *run_after_null);
    }
    for (size_t i = 0; i < runs.size(); ++i) admission.batches[i]->unknown->first_number = runs[i].first_number;
    return admission.for_each([&](KeyBatch& batch) { note_numbers(batch); });
  }

  void note_numbers(KeyBatch& batch) const {
    const KeyBatch::Unknown& unknown = *batch.unknown;
    for (size_t i = 0; i < unknown.rows.size(); ++i) batch.numbers[unknown.rows[i]] = unknown.numbers[i];
    for (const uint32_t row : unknown.null_rows) batch.numbers[row] = null_number_;

    Selection with_null;
    if (!unknown.null_rows.empty()) {
      std::ranges::merge(unknown.rows, RowSpan(unknown.null_rows).first(1), std::back_inserter(with_null));
    }
    const Selection& candidates = with_null.empty() ? unknown.rows : with_null;
    batch.first_rows.resize(candidates.size());
    uint32_t count = 0;
    for (const uint32_t row : candidates) {
      batch.first_rows[count] = row;
      count += batch.numbers[row] == unknown.first_number + count;
    }
    batch.first_rows.resize(count);
  }

  std::span<KeyCell> new_cells(const KeyBatch& batch) {
    return std::span(cells_).subspan(batch.unknown->first_number * width(), batch.first_rows.size() * width());
  }

  // Charges all that is held. The long texts of the new keys come last, since dictionary-encoded ones can be of any
  // size.
  Status keep_texts(const Admission& admission) {
    std::atomic<uint64_t> bytes = 0;
    if (!own_word_) TRY(admission.for_each([&](KeyBatch& batch) { bytes += long_text_bytes(new_cells(batch)); }));
    text_bytes_ += bytes;
    if (reservation_) TRY(reservation_->resize(byte_size()));
    if (bytes == 0) return {};
    char* const texts = texts_.emplace_back(bytes).data();
    bytes = 0;
    return admission.for_each([&](KeyBatch& batch) {
      move_long_texts(new_cells(batch), texts + bytes.fetch_add(long_text_bytes(new_cells(batch))));
    });
  }

  // Keeps the new keys, and says whether every other row has the key that its hash led to.
  Result<bool> keep_and_confirm(const Admission& admission) {
    grow_with_keys(cells_, size() * width());
    TRY(admission.for_each(
        [&](KeyBatch& batch) { make_cells(batch.unknown->columns, batch.first_rows, new_cells(batch).data()); }));
    std::atomic<bool> confirmed = true;
    TRY(admission.for_each([&](KeyBatch& batch) {
      KeyBatch::Unknown& unknown = *batch.unknown;
      if (batch.first_rows.size() == unknown.rows.size()) return;
      for_each_block(unknown.columns, unknown.rows, [&](size_t first, RowSpan, std::span<const KeyCell> cells) {
        if (!confirm_numbers(cells, width(), cells_.data(), unknown.numbers.data() + first)) confirmed = false;
      });
    }));
    return confirmed.load();
  }

  // Goes back to the first `keys` keys, under a seed that tells them apart.
  Status hash_anew(size_t keys) {
    RawVector<uint64_t> hashes(keys);
    RawVector<uint32_t> numbers(keys);
    do {
      seed_ = seed_ * kHashMultiplier + hash_seed();
      hash_cells(std::span(cells_).first(keys * width()), width(), seed_, hashes.data());
      table_ = {};
      KeyTable::Run run{hashes, numbers.data()};
      TRY(table_.insert({&run, 1}));
    } while (size() != keys);
    return {};
  }

  Status complete(KeyBatch& batch) const {
    const KeyBatch::Unknown& unknown = *batch.unknown;
    if (entry_numbers_.is_for(unknown.columns))
      entry_numbers_.remember(unknown.columns[0], unknown.rows, batch.numbers);
    const std::optional<Selection> places = TRY(grid_.places(unknown.columns));
    if (places) grid_.remember(*places, unknown.rows, batch.numbers);
    if (unknown.codes) unknown.codes->spread(batch.numbers);
    batch.unknown = nullptr;
    return {};
  }

  const std::vector<TypePtr> types_;
  const KeyEquality equality_;
  const bool own_word_;
  KeyTable table_;
  uint32_t null_number_ = kNoKey;  // of a key that is its own word
  bool mostly_new_ = false;        // as the last rows were: then looking for the next is in vain
  EntryNumbers entry_numbers_;
  KeyGrid grid_;
  uint64_t seed_;
  RawVector<KeyCell> cells_;  // the keys that are hashed, by number
  std::vector<RawVector<char>> texts_;
  uint64_t text_bytes_ = 0;
  std::optional<MemoryReservation> reservation_;
};

RowKeys::RowKeys(std::vector<TypePtr> types, KeyEquality equality, std::optional<uint64_t> seed) {
  for (TypePtr& type : types) type = logical_type(type);
  state_ = std::make_unique<State>(std::move(types), equality, seed.value_or(hash_seed()));
}
RowKeys::RowKeys(RowKeys&&) noexcept = default;
RowKeys& RowKeys::operator=(RowKeys&&) noexcept = default;
RowKeys::~RowKeys() = default;

size_t RowKeys::size() const { return state_->size(); }
uint64_t RowKeys::byte_size() const { return state_->byte_size(); }
void RowKeys::charge_to(QueryMemoryBudget& budget) { state_->charge_to(budget); }
Status RowKeys::prepare_to_find() { return state_->prepare_to_find(); }
Result<KeyBatch> RowKeys::look_up(const arrow::ArrayVector& columns) const { return state_->look_up(columns, true); }
Status RowKeys::admit(std::span<KeyBatch> batches) { return state_->admit(batches); }

Result<Selection> RowKeys::find(const arrow::ArrayVector& columns) const {
  return TRY(state_->look_up(columns, false)).numbers;
}

Result<KeyBatch> RowKeys::insert(const arrow::ArrayVector& columns) {
  KeyBatch batch = TRY(look_up(columns));
  TRY(admit({&batch, 1}));
  return batch;
}

// In waves, because looking up a known key costs far less than admitting it again; while most keys are new, all the
// rest at once, so that the table grows only once. Waves are measured in rows: a filtered scan gives short batches, and
// few new keys at a time would be numbered by one thread.
Result<std::vector<KeyBatch>> RowKeys::insert_all(std::span<const arrow::ArrayVector> batches) {
  constexpr int64_t kFirstWave = 8 * kBatchRows, kLargestWave = 128 * kBatchRows;
  std::vector<KeyBatch> results(batches.size());
  size_t first = 0;
  for (int64_t wave = kFirstWave; first < batches.size();) {
    size_t end = first;
    for (int64_t rows = 0; end < batches.size() && rows < wave; ++end) rows += batches[end][0]->length();
    TRY(parallel_for(end - first, [&](size_t i) -> Status {
      results[first + i] = TRY(look_up(batches[first + i]));
      return {};
    }));
    TRY(admit(std::span(results).subspan(first, end - first)));
    first = end;
    wave = state_->has_mostly_new() ? kLargestWave : std::min(2 * wave, kLargestWave);
  }
  return results;
}

}  // namespace corvane
