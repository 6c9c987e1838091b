#include "query/executor/aggregation/cut_rows.h"

#include <map>
#include <numeric>

#include "data/bitmap.h"
#include "data/keys/key_table.h"
#include "data/keys/key_tuples.h"

namespace corvane {
namespace {

// By the upper bits; the tables of the partitions use the lower ones.
uint32_t partition_of(uint64_t hash) { return hash >> 56; }

// Dense integers are dealt out in blocks that fill a cache line of a table's array. What is left of them is dense too:
//
//   integer  | upper 52 bits | partition, 8 bits | lower 4 bits |
//   word     | upper 52 bits | lower 4 bits |
constexpr int kBlockBits = 4, kPartitionBits = 8;
constexpr int64_t kBlockMask = (1 << kBlockBits) - 1;

uint32_t dense_partition_of(int64_t key) { return key >> kBlockBits & ((1 << kPartitionBits) - 1); }
int64_t dense_word_of(int64_t key) { return key >> (kBlockBits + kPartitionBits) << kBlockBits | (key & kBlockMask); }

// The words of a column, and the partitions that they belong to.
void make_words(const ComparableColumn& column, bool is_dense, RawVector<uint64_t>& words,
                RawVector<uint32_t>& partitions) {
  const size_t rows = column.size();
  if (is_dense) {
    std::transform(column.integers(), column.integers() + rows, partitions.begin(), dense_partition_of);
    std::transform(column.integers(), column.integers() + rows, words.begin(), dense_word_of);
    return;
  }
  if (column.kind() == ComparableColumn::Kind::Integer) {
    std::copy_n(column.integers(), rows, words.begin());
  } else {
    std::transform(column.floats(), column.floats() + rows, words.begin(), canonical_bits);
  }
  // Not the hash of `KeyTable`, whose bits must differ within a partition.
  static const uint64_t seed = hash_seed() * kHashMultiplier;
  std::ranges::transform(words, partitions.begin(), [seed = seed](uint64_t word) {
    return partition_of(folded_product(word ^ seed, ~kHashMultiplier));
  });
}

// Fills `cut.keys` by row. Long keys stay in `tuples` or in the column.
void make_keys(std::span<const ComparableColumn> columns, KeyTuples& tuples, RawVector<KeyCell>& keys) {
  const size_t rows = columns[0].size();
  keys.resize(rows);
  if (columns.size() == 1) {
    Selection all(rows);
    std::iota(all.begin(), all.end(), 0);
    return make_cells(columns, all, keys.data());
  }
  tuples = encode_tuples(columns);
  const char* const end = tuples.bytes.data() + tuples.bytes.size();
  for (size_t row = 0; row < rows; ++row) keys[row] = KeyCell::of_text(tuples[row], end);
}

bool is_number(const arrow::Array& column) {
  return column.null_count() == 0 &&
         (column.type_id() == arrow::Type::INT64 || column.type_id() == arrow::Type::DOUBLE);
}

// Row `i` of numbers at `places[i]`.
Result<ArrayPtr> scattered(const arrow::Array& numbers, RowSpan places) {
  const std::span<const uint64_t> words = values_of<uint64_t>(numbers);
  const BufferPtr buffer = TRY(arrow::AllocateBuffer(words.size_bytes(), arrow::system_memory_pool()));
  uint64_t* const to = buffer->mutable_data_as<uint64_t>();
  for (size_t row = 0; row < places.size(); ++row) to[places[row]] = words[row];
  return arrow::MakeArray(arrow::ArrayData::Make(numbers.type(), numbers.length(), {nullptr, buffer}, 0));
}

// Asks for values that will be read soon: a short stretch of memory is over before the hardware has seen it.
void prefetch(const void* values, size_t bytes) {
  for (size_t at = 0; at < bytes; at += 64) __builtin_prefetch(static_cast<const char*>(values) + at);
}

template <class T>
RawVector<T> joined_stretches(std::span<const CutRows> batches, size_t partition, size_t rows,
                              RawVector<T> CutRows::*column) {
  RawVector<T> values(busy_allocator<T>());
  if ((batches[0].*column).empty()) return values;
  values.resize(rows);
  T* out = values.data();
  for (const CutRows& batch : batches) {
    if (&batch != &batches.back()) {
      const CutRows& next = (&batch)[1];
      prefetch(&(next.*column)[next.begins[partition]], next.count(partition) * sizeof(T));
    }
    out = std::copy_n(&(batch.*column)[batch.begins[partition]], batch.count(partition), out);
  }
  return values;
}

uint64_t total_size(const arrow::ArrayVector& columns) {
  uint64_t bytes = 0;
  for (const ArrayPtr& column : columns) bytes += byte_size(*column->data());
  return bytes;
}

// The keys before they are brought into the order of the partitions.
struct KeysByRow {
  explicit KeysByRow(size_t rows)
      : partitions(rows, busy_allocator<uint32_t>()), hashes(rows, busy_allocator<uint64_t>()) {}

  RawVector<uint32_t> partitions;
  RawVector<uint64_t> hashes;  // or words
  RawVector<KeyCell> keys{busy_allocator<KeyCell>()};
  KeyTuples tuples;
};

Status charge_keys(const KeyForm& form, std::span<const ComparableColumn> columns, CutRows& cut) {
  constexpr size_t kBytesOfKey = sizeof(KeyCell) + sizeof(uint32_t);
  uint64_t bytes = cut.rows * (sizeof(uint32_t) + (form.is_word ? sizeof(uint64_t) : kBytesOfKey));
  if (!form.is_word) bytes += columns.size() > 1 ? text_bytes(columns) : byte_size(*columns[0].array()->data());
  return cut.charge->grow(bytes + total_size(cut.further_heads));
}

KeysByRow keys_by_row(const KeyForm& form, std::span<const ComparableColumn> columns) {
  KeysByRow out(columns[0].size());
  if (form.is_word) {
    make_words(columns[0], form.is_dense, out.hashes, out.partitions);
  } else {
    make_keys(columns, out.tuples, out.keys);
    hash_cells(out.keys, 1, hash_seed(), out.hashes.data());
    std::ranges::transform(out.hashes, out.partitions.begin(), partition_of);
  }
  if (columns.size() == 1 && columns[0].has_nulls()) {
    for (const uint32_t row : null_rows(*columns[0].array())) out.partitions[row] = kNullPartition;
  }
  return out;
}

// Puts the place of each row where its partition stood.
void order_by_partition(RawVector<uint32_t>& places, CutRows& cut) {
  std::array<uint32_t, kPartitions> next{};
  for (const uint32_t partition : places) ++next[partition];
  std::partial_sum(next.begin(), next.end(), cut.begins.begin() + 1);
  std::copy_n(cut.begins.begin(), kPartitions, next.begin());
  cut.row_at.resize(places.size());
  for (size_t row = 0; row < places.size(); ++row) {
    places[row] = next[places[row]]++;
    cut.row_at[places[row]] = row;
  }
}

void place_keys(const KeyForm& form, std::span<const ComparableColumn> columns, const KeysByRow& by_row, RowSpan places,
                CutRows& cut) {
  const size_t rows = places.size();
  if (form.is_word) {
    cut.words.resize(rows);
    for (size_t row = 0; row < rows; ++row) cut.words[places[row]] = by_row.hashes[row];
    return;
  }
  cut.keys.resize(rows);
  cut.hashes.resize(rows);
  for (size_t row = 0; row < rows; ++row) {
    cut.keys[places[row]] = by_row.keys[row];
    cut.hashes[places[row]] = by_row.hashes[row];
  }
  // Long tuples are brought into the order of the partitions too, so that these read them one after another.
  const size_t long_bytes = long_text_bytes(cut.keys);
  if (columns.size() > 1) {
    cut.long_keys.resize(long_bytes);
    move_long_texts(cut.keys, cut.long_keys.data());
  } else if (long_bytes > 0) {
    cut.texts = columns[0].array();
  }
}

Status place_arguments(RowSpan places, std::vector<arrow::ArrayVector>& arguments, CutRows& cut) {
  std::map<ArrayPtr, ArrayPtr> known;  // calls often share a column
  for (arrow::ArrayVector& columns : arguments) {
    for (ArrayPtr& column : columns) {
      ArrayPtr& reordered = known[column];
      if (!reordered) {
        reordered = is_number(*column) ? TRY(scattered(*column, places)) : TRY(take(column, cut.row_at));
        TRY(cut.charge->grow(byte_size(*reordered->data())));
      }
      column = reordered;
    }
  }
  cut.arguments = std::move(arguments);
  return {};
}

}  // namespace

int64_t KeyForm::key_of(int64_t word, size_t partition) const {
  if (!is_dense) return word;
  return word >> kBlockBits << (kBlockBits + kPartitionBits) | static_cast<int64_t>(partition) << kBlockBits |
         (word & kBlockMask);
}

ArrayPtr with_canonical_floats(const ArrayPtr& keys) {
  if (keys->type_id() != arrow::Type::DOUBLE) return keys;
  Vector<uint64_t> words(keys->length());
  std::ranges::transform(values_of<double>(*keys), words.begin(), canonical_bits);
  return make_array(keys->type(), std::move(words), validity_buffer(*keys));
}

Result<CutRows> cut_rows(const KeyForm& form, GroupingInput input, Accumulators partial, QueryMemoryBudget& budget) {
  CutRows cut{.rows = input.rows, .partial = std::move(partial), .charge = std::make_unique<MemoryReservation>(budget)};
  std::vector<ComparableColumn> columns;
  for (size_t i = 0; i < form.types.size(); ++i) columns.emplace_back(TRY(comparable(input.heads[i])));
  cut.further_heads.assign(input.heads.begin() + form.types.size(), input.heads.end());
  TRY(charge_keys(form, columns, cut));

  KeysByRow keys = keys_by_row(form, columns);
  RawVector<uint32_t>& places = keys.partitions;
  order_by_partition(places, cut);
  place_keys(form, columns, keys, places, cut);
  TRY(place_arguments(places, input.arguments, cut));
  return cut;
}

bool has_numbers(const CutRows& batch, size_t call) {
  return batch.partial.empty() &&
         std::ranges::all_of(batch.arguments[call], [](const ArrayPtr& column) { return is_number(*column); });
}

Result<arrow::ArrayVector> join_numbers(std::span<const CutRows> batches, size_t call, size_t partition) {
  if (batches[0].arguments[call].empty()) return arrow::ArrayVector();
  size_t rows = 0;
  for (const CutRows& batch : batches) rows += batch.count(partition);
  const BufferPtr buffer = TRY(arrow::AllocateBuffer(rows * sizeof(uint64_t), arrow::system_memory_pool()));
  uint64_t* out = buffer->mutable_data_as<uint64_t>();
  for (const CutRows& batch : batches) {
    const std::span<const uint64_t> words = values_of<uint64_t>(*batch.arguments[call][0]);
    out = std::copy_n(words.data() + batch.begins[partition], batch.count(partition), out);
  }
  const TypePtr& type = batches[0].arguments[call][0]->type();
  return arrow::ArrayVector(1, arrow::MakeArray(arrow::ArrayData::Make(type, rows, {nullptr, buffer}, 0)));
}

PartitionRows::PartitionRows(std::span<const CutRows> batches, size_t partition) {
  size_t rows = 0;
  for (const CutRows& batch : batches) rows += batch.count(partition);
  row_at = joined_stretches(batches, partition, rows, &CutRows::row_at);
  words = joined_stretches(batches, partition, rows, &CutRows::words);
  keys = joined_stretches(batches, partition, rows, &CutRows::keys);
  hashes = joined_stretches(batches, partition, rows, &CutRows::hashes);
  uint32_t first_row = 0, *row = row_at.data();
  for (const CutRows& batch : batches) {
    for (const uint32_t* const end = row + batch.count(partition); row != end; ++row) *row += first_row;
    first_row += batch.rows;
  }
}

uint64_t PartitionRows::byte_size() const {
  uint64_t bytes = row_at.size() * sizeof(uint32_t) + words.size() * sizeof(uint64_t) +
                   keys.size() * (sizeof(KeyCell) + sizeof(uint32_t)) + long_keys.size();
  for (const arrow::ArrayVector& columns : arguments) bytes += total_size(columns);
  return bytes;
}

}  // namespace corvane
