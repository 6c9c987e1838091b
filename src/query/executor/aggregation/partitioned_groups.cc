#include "query/executor/aggregation/partitioned_groups.h"

#include <array>
#include <map>
#include <numeric>

#include "base/parallel.h"
#include "data/bitmap.h"
#include "query/executor/aggregation/accumulator_parts.h"

namespace corvane {
namespace {

constexpr uint16_t kNoPartition = UINT16_MAX;
constexpr uint64_t kUnchargedTextBytes = 8 << 20;
// A partition with a giant group inserts its words in pieces of this size. `KeyTable` would cut more at once for many
// threads, which costs far more than to find one word again and again.
constexpr size_t kMostWords = 1 << 15;

// By the upper bits; the tables of the partitions use the lower ones.
uint32_t partition_of(uint64_t hash) { return hash >> 56; }

// Dense integers are dealt out in blocks that fill a cache line of a table's array. What is left of them is dense too:
//
//   integer  | upper 52 bits | partition, 8 bits | lower 4 bits |
//   word     | upper 52 bits | lower 4 bits |
constexpr int kBlockBits = 4, kPartitionBits = 8;
constexpr int64_t kBlockMask = (1 << kBlockBits) - 1;
// At most so many integers for each that is there.
constexpr uint64_t kDenseSpread = 16;

uint32_t dense_partition_of(int64_t key) { return key >> kBlockBits & ((1 << kPartitionBits) - 1); }
int64_t dense_word_of(int64_t key) { return key >> (kBlockBits + kPartitionBits) << kBlockBits | (key & kBlockMask); }
int64_t dense_key_of(int64_t word, int64_t partition) {
  return word >> kBlockBits << (kBlockBits + kPartitionBits) | partition << kBlockBits | (word & kBlockMask);
}

// Row `i` of `column` at `places[i]`, which `row_at` lists by place.
Result<ArrayPtr> scattered(const ArrayPtr& column, RowSpan places, RowSpan row_at) {
  if (column->null_count() > 0 || !arrow::is_primitive(column->type_id()) || column->type()->byte_width() != 8) {
    return take(column, row_at);
  }
  // Numbers have not been read yet, and memory gives them much faster in their order.
  const BufferPtr buffer = TRY(arrow::AllocateBuffer(places.size() * sizeof(uint64_t), arrow::system_memory_pool()));
  const uint64_t* from = values_of<uint64_t>(*column).data();
  uint64_t* to = buffer->mutable_data_as<uint64_t>();
  for (size_t row = 0; row < places.size(); ++row) to[places[row]] = from[row];
  return arrow::MakeArray(arrow::ArrayData::Make(column->type(), column->length(), {nullptr, buffer}, 0));
}

}  // namespace

struct PartitionedGroups::Partition {
  explicit Partition(QueryMemoryBudget& budget) : reservation(budget) {}

  size_t size() const { return has_null ? 1 : table.size() + bytes.size(); }

  KeyTable table;
  ByteKeys bytes;
  bool has_null = false;
  Accumulators accumulators;
  RawVector<uint32_t> first_rows;           // of the groups that are new since the order was noted
  RawVector<uint64_t> words;                // the table's, once it is finished
  std::vector<arrow::ArrayVector> results;  // by state and call
  MemoryReservation reservation;
};

bool PartitionedGroups::supports(std::span<const TypePtr> key_types) {
  return !key_types.empty() && std::ranges::all_of(key_types, [](const TypePtr& type) {
    return is_text(*type) || (arrow::is_primitive(type->id()) && type->id() != arrow::Type::NA);
  });
}

bool PartitionedGroups::are_dense(const arrow::Array& keys) {
  if (keys.type_id() != arrow::Type::INT64 || keys.length() == 0) return false;
  const Bitmap valid = Bitmap::validity_of(keys);
  const std::span<const int64_t> values = values_of<int64_t>(keys);
  int64_t lowest = INT64_MAX, highest = INT64_MIN;
  for (size_t i = 0; i < values.size(); ++i) {
    if (!valid[i]) continue;
    lowest = std::min(lowest, values[i]);
    highest = std::max(highest, values[i]);
  }
  return static_cast<uint64_t>(highest) - static_cast<uint64_t>(lowest) < kDenseSpread * values.size();
}

PartitionedGroups::PartitionedGroups(std::vector<TypePtr> key_types, std::vector<SharedCalls> calls,
                                     QueryMemoryBudget& budget, bool has_dense_keys)
    : key_types_(std::move(key_types)),
      calls_(std::move(calls)),
      budget_(budget),
      has_word_keys_(key_types_.size() == 1 && !is_text(*key_types_[0])),
      has_dense_keys_(has_word_keys_ && has_dense_keys),
      reservation_(budget) {
  partitions_.reserve(kPartitions);
  for (size_t i = 0; i < kPartitions; ++i) {
    partitions_.emplace_back(budget);
    for (const SharedCalls& shared : calls_) partitions_[i].accumulators.push_back(make_accumulator(shared, budget));
  }
}

PartitionedGroups::~PartitionedGroups() = default;

size_t PartitionedGroups::size() const {
  if (keeps_order_) return partition_of_group_.size();
  size_t size = 0;
  for (const Partition& partition : partitions_) size += partition.size();
  return size;
}

bool PartitionedGroups::has_null() const { return partitions_[kNullPartition].has_null; }

Result<PartitionedGroups::Part> PartitionedGroups::cut(GroupingInput input, Accumulators partial) const {
  const size_t rows = input.rows;
  Part part{.rows = rows, .partial = std::move(partial)};
  for (size_t i = 0; i < key_types_.size(); ++i) part.columns.emplace_back(TRY(comparable(input.heads[i])));
  part.further_heads.assign(input.heads.begin() + key_types_.size(), input.heads.end());

  const ComparableColumn& first = part.columns[0];
  RawVector<uint32_t> places(rows, busy_allocator<uint32_t>());  // at first the partitions
  RawVector<uint64_t> hashes(rows, busy_allocator<uint64_t>());  // of words, the words
  KeyTuples tuples;
  const auto hash_all = [&](size_t count, auto bytes_of) {
    for (size_t i = 0; i < count; ++i) hashes[i] = hash_bytes(bytes_of(i));
  };
  if (has_dense_keys_) {
    std::transform(first.integers(), first.integers() + rows, places.begin(), dense_partition_of);
    std::transform(first.integers(), first.integers() + rows, hashes.begin(), dense_word_of);
  } else if (has_word_keys_) {
    if (first.kind() == ComparableColumn::Kind::Integer) {
      std::copy_n(first.integers(), rows, hashes.begin());
    } else {
      std::transform(first.floats(), first.floats() + rows, hashes.begin(), canonical_bits);
    }
    // Not the hash of `KeyTable`, whose bits must differ within a partition.
    static const uint64_t seed = hash_seed() * kHashMultiplier;
    std::ranges::transform(hashes, places.begin(), [seed = seed](uint64_t word) {
      return partition_of(folded_product(word ^ seed, ~kHashMultiplier));
    });
  } else {
    if (key_types_.size() > 1) {
      // A text that a join repeats is one in the column, and many in the tuples.
      if (const uint64_t bytes = text_bytes(part.columns); bytes > kUnchargedTextBytes) {
        TRY(part.charge.emplace(budget_).grow(bytes));
      }
      tuples = encode_tuples(part.columns);
      hash_all(rows, [&](size_t row) { return tuples[row]; });
    } else if (first.codes() && first.dictionary_size() < rows) {
      RawVector<uint64_t> of_entries(first.dictionary_size());
      for (size_t i = 0; i < of_entries.size(); ++i) of_entries[i] = hash_bytes(first.entry_bytes(i));
      for (size_t row = 0; row < rows; ++row) hashes[row] = first.is_null(row) ? 0 : of_entries[first.codes()[row]];
    } else {
      hash_all(rows, [&](size_t row) { return first.is_null(row) ? std::string_view() : first.bytes(row); });
    }
    std::ranges::transform(hashes, places.begin(), partition_of);
  }
  if (key_types_.size() == 1 && first.has_nulls()) {
    for (const uint32_t row : null_rows(*first.array())) places[row] = kNullPartition;
  }

  std::array<uint32_t, kPartitions> next{};
  for (const uint32_t partition : places) ++next[partition];
  std::partial_sum(next.begin(), next.end(), part.begins.begin() + 1);
  std::copy_n(part.begins.begin(), kPartitions, next.begin());
  part.row_at.resize(rows);
  for (size_t row = 0; row < rows; ++row) {
    places[row] = next[places[row]]++;
    part.row_at[places[row]] = row;
  }
  if (has_word_keys_) {
    part.words.resize(rows);
    for (size_t row = 0; row < rows; ++row) part.words[places[row]] = hashes[row];
  } else {
    const auto place_all = [&](auto bytes_of) {
      part.keys.resize(rows);
      for (size_t row = 0; row < rows; ++row) {
        const std::string_view bytes = bytes_of(row);
        part.keys[places[row]] = {bytes.data(), static_cast<uint32_t>(bytes.size()),
                                  static_cast<uint32_t>(hashes[row])};
      }
    };
    if (key_types_.size() > 1) {
      // The tuples are brought into the order of the partitions too, so that these read them one after another.
      part.keys.resize(rows);
      part.tuples.resize(tuples.ends[rows]);
      char* out = part.tuples.data();
      for (size_t place = 0; place < rows; ++place) {
        const uint32_t row = part.row_at[place];
        const std::string_view tuple = tuples[row];
        part.keys[place] = {out, static_cast<uint32_t>(tuple.size()), static_cast<uint32_t>(hashes[row])};
        out += tuple.copy(out, tuple.size());
      }
    } else {
      place_all([&](size_t row) { return first.is_null(row) ? std::string_view() : first.bytes(row); });
    }
  }

  std::map<ArrayPtr, ArrayPtr> known;  // calls often share a column
  for (arrow::ArrayVector& columns : input.arguments) {
    for (ArrayPtr& column : columns) {
      ArrayPtr& reordered = known[column];
      if (!reordered) reordered = TRY(scattered(column, places, part.row_at));
      column = reordered;
    }
  }
  part.arguments = std::move(input.arguments);
  return part;
}

Status PartitionedGroups::absorb(std::span<Part> parts) {
  if (parts.empty()) return {};
  TRY(parallel_for(kPartitions, [&](size_t partition) { return absorb(partition, parts); }));
  for (Part& part : parts) {
    for (size_t call = 0; call < part.partial.size(); ++call) {
      TRY(partitions_[0].accumulators[call]->take_charge(*part.partial[call]));
    }
  }
  return keeps_order_ ? note_order(parts) : Status();
}

Status PartitionedGroups::absorb(size_t index, std::span<Part> parts) {
  Partition& partition = partitions_[index];
  size_t rows = 0;
  for (const Part& part : parts) rows += part.count(index);
  if (rows == 0) return {};
  uint32_t next_group = partition.size();
  RawVector<uint32_t> groups(rows, busy_allocator<uint32_t>());
  if (index == kNullPartition) {
    std::ranges::fill(groups, 0);
    partition.has_null = true;
  } else {
    std::vector<KeyTable::Run> runs;
    uint32_t* numbers = groups.data();
    size_t incoming = 0;
    for (const Part& part : parts) {
      const size_t first = part.begins[index], count = part.count(index);
      if (has_word_keys_) {
        if ((incoming += count) > kMostWords) {
          TRY(partition.table.insert(runs));
          runs.clear();
          incoming = count;
        }
        runs.push_back({std::span(part.words).subspan(first, count), numbers});
      } else if (count > 0) {
        partition.bytes.insert(std::span(part.keys).subspan(first, count), numbers);
      }
      numbers += count;
    }
    TRY(partition.table.insert(runs));
  }
  TRY(partition.reservation.resize(partition.table.byte_size() + partition.bytes.byte_size()));
  for (const auto& accumulator : partition.accumulators) TRY(accumulator->resize(partition.size()));

  if (!keeps_order_) return {};

  // A group is new where its number is the next one.
  partition.first_rows.resize(partition.size() - next_group + 1);
  uint32_t *first_rows = partition.first_rows.data(), rows_before = 0;
  const uint32_t* group = groups.data();
  for (const Part& part : parts) {
    for (size_t place = part.begins[index]; place < part.begins[index + 1]; ++place) {
      *first_rows = rows_before + part.row_at[place];
      const bool is_new = *group++ == next_group;
      first_rows += is_new;
      next_group += is_new;
    }
    rows_before += part.rows;
  }
  partition.first_rows.pop_back();

  for (size_t call = 0; call < calls_.size(); ++call) {
    Accumulator& accumulator = *partition.accumulators[call];
    const uint32_t* first_group = groups.data();
    std::vector<AccumulatorInput> inputs;
    for (const Part& part : parts) {
      const size_t first = part.begins[index], count = part.count(index);
      if (count == 0) continue;
      if (part.partial.empty()) {
        inputs.push_back({part.arguments[call], first, count, first_group});
      } else {
        TRY(accumulator.update_all(std::exchange(inputs, {})));
        TRY(accumulator.merge(*part.partial[call], {first_group, count}, &part.row_at[first]));
      }
      first_group += count;
    }
    TRY(accumulator.update_all(inputs));
  }
  return {};
}

// Marks the rows that brought a new group, and reads the marks in order.
Status PartitionedGroups::note_order(std::span<const Part> parts) {
  std::vector<size_t> rows_before(parts.size() + 1);
  for (size_t i = 0; i < parts.size(); ++i) rows_before[i + 1] = rows_before[i] + parts[i].rows;
  const size_t old_size = size();
  size_t new_groups = 0;
  for (const Partition& partition : partitions_) new_groups += partition.first_rows.size();
  if (new_groups == 0) return {};
  TRY(reservation_.grow(new_groups * sizeof(uint16_t)));

  RawVector<uint16_t> marks(rows_before.back(), busy_allocator<uint16_t>());
  std::ranges::fill(marks, kNoPartition);
  TRY(parallel_for(kPartitions, [&](size_t index) {
    for (const uint32_t row : partitions_[index].first_rows) marks[row] = index;
    partitions_[index].first_rows.clear();
    return Status();
  }));
  const auto marks_of = [&](size_t part) { return std::span(marks).subspan(rows_before[part], parts[part].rows); };
  std::vector<size_t> groups_before(parts.size() + 1, old_size);
  TRY(parallel_for(parts.size(), [&](size_t part) {
    groups_before[part + 1] = parts[part].rows - std::ranges::count(marks_of(part), kNoPartition);
    return Status();
  }));
  std::partial_sum(groups_before.begin(), groups_before.end(), groups_before.begin());

  grow_with_keys(partition_of_group_, old_size + new_groups);
  const size_t old_pieces = further_heads_.size(), head_count = parts[0].further_heads.size();
  if (head_count > 0) {
    further_heads_.resize(old_pieces + parts.size());
    ends_of_heads_.insert(ends_of_heads_.end(), groups_before.begin() + 1, groups_before.end());
  }
  return parallel_for(parts.size(), [&](size_t part) -> Status {
    uint16_t* next = partition_of_group_.data() + groups_before[part];
    for (const uint16_t mark : marks_of(part)) {
      if (mark != kNoPartition) *next++ = mark;
    }
    if (head_count == 0) return {};
    const std::span<const uint16_t> own = marks_of(part);
    const Selection rows = Bitmap::from(own.size(), [&](size_t row) { return own[row] != kNoPartition; }).rows();
    for (const ArrayPtr& column : parts[part].further_heads) {
      further_heads_[old_pieces + part].push_back(TRY(take(column, rows)));
      TRY(reservation_.grow(byte_size(*further_heads_[old_pieces + part].back()->data())));
    }
    return {};
  });
}

Status PartitionedGroups::finish() {
  TRY(parallel_for(kPartitions, [&](size_t index) -> Status {
    Partition& partition = partitions_[index];
    const size_t groups = partition.size();
    if (has_word_keys_ && groups > 0 && index != kNullPartition) {
      partition.words = partition.table.words();
      if (has_dense_keys_) {
        for (uint64_t& word : partition.words) word = dense_key_of(static_cast<int64_t>(word), index);
      }
      partition.table = {};
      TRY(partition.reservation.resize(groups * sizeof(uint64_t)));
    }
    for (size_t state = 0; state < calls_.size(); ++state) {
      const std::unique_ptr<Accumulator> accumulator = std::move(partition.accumulators[state]);
      TRY(accumulator->complete());
      arrow::ArrayVector& results = partition.results.emplace_back();
      for (size_t call = 0; call < calls_[state].size(); ++call) {
        results.push_back(TRY(accumulator->finish(call, 0, groups)));
        TRY(partition.reservation.grow(byte_size(*results[call]->data())));
      }
    }
    return {};
  }));

  groups_before_.assign(size() / kBatchRows + 2, RawVector<uint32_t>(kPartitions, 0));
  TRY(parallel_ranges(size(), kBatchRows, [&](size_t begin, size_t end) {
    RawVector<uint32_t>& counts = groups_before_[begin / kBatchRows + 1];
    for (size_t group = begin; group < end; ++group) ++counts[partition_of_group_[group]];
    return Status();
  }));
  for (size_t batch = 1; batch < groups_before_.size(); ++batch) {
    std::ranges::transform(groups_before_[batch], groups_before_[batch - 1], groups_before_[batch].begin(),
                           std::plus());
  }
  return {};
}

void PartitionedGroups::for_each_group(const GroupRange& groups, auto& cursors, auto visit) const {
  const uint16_t* const partitions = partition_of_group_.data() + groups.begin;
  if (!groups.chosen) {
    for (size_t row = 0; row < groups.size(); ++row) visit(row, partitions[row], cursors[partitions[row]]++);
    return;
  }
  size_t group = 0;
  for (size_t row = 0; row < groups.size(); ++row) {
    for (; group < (*groups.chosen)[row]; ++group) ++cursors[partitions[group]];
    visit(row, partitions[group], cursors[partitions[group]]);
  }
}

Result<arrow::ArrayVector> PartitionedGroups::heads(const GroupRange& groups) const {
  RawVector<uint32_t> next = groups_before_[groups.begin / kBatchRows];
  arrow::ArrayVector heads;
  if (has_word_keys_) {
    Vector<uint64_t> words(groups.size());
    std::optional<size_t> null_row;
    for_each_group(groups, next, [&](size_t row, uint16_t partition, uint32_t position) {
      if (partition == kNullPartition) {
        null_row = row;
      } else {
        words[row] = partitions_[partition].words[position];
      }
    });
    BufferPtr validity;
    if (null_row) {
      Bitmap valid(words.size(), true);
      valid.clear(*null_row);
      validity = std::move(valid).into_buffer();
    }
    const bool is_float = key_types_[0]->id() == arrow::Type::DOUBLE;
    heads.push_back(make_array(is_float ? arrow::float64() : arrow::int64(), std::move(words), std::move(validity)));
  } else {
    std::vector<std::string_view> keys(groups.size());
    for_each_group(groups, next, [&](size_t row, uint16_t partition, uint32_t position) {
      if (partition != kNullPartition) keys[row] = partitions_[partition].bytes[position];
    });
    heads = key_types_.size() == 1 ? arrow::ArrayVector{TRY(text_array(keys))} : TRY(decode_tuples(keys, key_types_));
  }
  for (size_t i = 0; i < key_types_.size(); ++i) heads[i] = TRY(restored(heads[i], logical_type(key_types_[i])));

  if (further_heads_.empty()) return heads;
  for (size_t column = 0; column < further_heads_[0].size(); ++column) {
    arrow::ArrayVector pieces;
    size_t piece = std::ranges::upper_bound(ends_of_heads_, groups.begin) - ends_of_heads_.begin();
    for (size_t at = groups.begin; at < groups.end; ++piece) {
      const ArrayPtr& values = further_heads_[piece][column];
      const size_t count = std::min(groups.end, ends_of_heads_[piece]) - at;
      if (count > 0) pieces.push_back(values->Slice(at - (ends_of_heads_[piece] - values->length()), count));
      at += count;
    }
    heads.push_back(TRY(groups.take_chosen(TRY(concatenate(logical_type(pieces[0]->type()), pieces)))));
  }
  return heads;
}

Result<ArrayPtr> PartitionedGroups::results(size_t state, size_t call, const GroupRange& groups) const {
  RawVector<uint32_t> next = groups_before_[groups.begin / kBatchRows];
  const TypePtr& type = partitions_[0].results[state][call]->type();
  const bool has_nulls = std::ranges::any_of(
      partitions_, [&](const Partition& partition) { return partition.results[state][call]->null_count() > 0; });
  if (!has_nulls && arrow::is_primitive(type->id()) && type->byte_width() == 8) {
    std::array<const uint64_t*, kPartitions> from;
    for (size_t i = 0; i < kPartitions; ++i)
      from[i] = values_of<uint64_t>(*partitions_[i].results[state][call]).data() + next[i];
    Vector<uint64_t> values(groups.size());
    for_each_group(groups, from, [&](size_t row, uint16_t, const uint64_t* value) { values[row] = *value; });
    return make_array(type, std::move(values));
  }
  const RawVector<uint32_t>& after = groups_before_[groups.begin / kBatchRows + 1];
  arrow::ArrayVector pieces;
  for (uint32_t partition = 0, place = 0; partition < kPartitions; ++partition) {
    const uint32_t first = next[partition], count = after[partition] - first;
    next[partition] = place;
    place += count;
    if (count > 0) pieces.push_back(partitions_[partition].results[state][call]->Slice(first, count));
  }
  RawVector<uint32_t> places(groups.size());
  for_each_group(groups, next, [&](size_t row, uint16_t, uint32_t place) { places[row] = place; });
  return take(TRY(concatenate(type, pieces)), places);
}

}  // namespace corvane
