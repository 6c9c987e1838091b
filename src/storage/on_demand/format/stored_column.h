// One column of a row group, read where it lies (column_encoding.h has the layouts).
#pragma once

#include <atomic>
#include <mutex>

#include "base/bytes.h"
#include "data/cell.h"
#include "data/predicates/column_predicate.h"
#include "data/vector_squares.h"
#include "storage/on_demand/format/row_choice.h"

namespace corvane {

// Parsing checks counts and lengths. Codes, offsets and UTF-8 are checked for the rows that are read, and for
// consecutive rows only once. A text that is not UTF-8 is NULL; all other damage is an error. Safe for many threads.
class StoredColumn {
 public:
  // The column whose NULL bits begin at `offset` of `body`, which is padded (compression.h) and outlives it.
  static Result<std::unique_ptr<StoredColumn>> parse(const BufferPtr& body, size_t offset, uint32_t rows,
                                                     ColumnType type, bool has_encoding_byte);

  // Where the next column begins.
  size_t end() const { return end_; }
  // False where every row is NULL for want of a payload.
  bool has_values() const { return layout_ != Layout::None; }
  // Whether a row is NULL.
  bool has_nulls() const { return has_nulls_ || !has_values(); }
  // Of floats: whether one is NaN. The first call reads them all.
  bool has_nan() const;
  uint32_t vector_dimension() const { return dimension_; }
  // Of plain text or binary: how many bytes consecutive rows have, as far as their offsets can be trusted.
  uint64_t text_size(uint32_t first, uint32_t count) const;

  // A single row, whose neighbours are not looked at.
  Result<Cell> cell(uint32_t row) const;
  void prefetch(uint32_t row) const;
  // How many texts its dictionary holds; nothing where it has none.
  std::optional<size_t> dictionary_size() const {
    return layout_ == Layout::DictionaryTexts ? std::optional(text_count()) : std::nullopt;
  }

  // An array of the column's Arrow `type`. Consecutive values that are stored as Arrow holds them are not copied.
  Result<ArrayPtr> decode(const TypePtr& type, RowChoice rows) const;
  // Of consecutive rows, those for which `test` is true, by their codes alone. Nothing where the column has no dictionary,
  // or one that is unsound or larger than so many rows.
  Result<std::optional<Bitmap>> passing_by_code(const ColumnPredicate& test, uint32_t first, uint32_t count) const;

 private:
  enum class Layout : uint8_t {
    None,
    Bits,
    Words,
    Runs,
    Packed,
    Singles,
    DictionaryFloats,
    Texts,
    DictionaryTexts,
    Vectors
  };

  StoredColumn(const BufferPtr& body, uint32_t rows, ColumnType type) : body_(body), rows_(rows), type_(type) {}

  // stored_column.cc
  Status parse_payload(ByteReader& reader, uint8_t encoding);
  Status parse_plain(ByteReader& reader);
  Status parse_integer_runs(ByteReader& reader);
  Status parse_boolean_runs(ByteReader& reader);
  Status parse_packed(ByteReader& reader);
  Status parse_singles(ByteReader& reader);
  Status parse_dictionary_floats(ByteReader& reader);
  Status parse_texts(ByteReader& reader, uint64_t count);
  Status parse_plain_dictionary_texts(ByteReader& reader, uint64_t count);
  Status parse_compact_dictionary_texts(ByteReader& reader);
  Status parse_vectors(ByteReader& reader, uint64_t count);
  Status set_values(Layout layout, Bytes values, uint64_t count, uint64_t value_bits);

  static bool bit_at(Bytes bits, size_t row) { return bits[row / 8] >> row % 8 & 1; }
  uint32_t code_at(size_t row) const;
  int64_t packed_at(size_t row) const;
  int64_t run_value(size_t run) const { return load<int64_t>(&values_[12 * run]); }
  size_t run_of(uint32_t row) const { return std::ranges::upper_bound(run_ends_, row) - run_ends_.begin(); }
  uint32_t offset_at(size_t index) const { return load<uint32_t>(&offsets_[4 * index]); }
  size_t text_count() const { return offsets_.empty() ? 0 : offsets_.size() / 4 - 1; }
  Result<Cell> text_cell(size_t index) const;

  // column_decoder.cc
  BufferPtr in_place(const uint8_t* start, size_t size) const;
  BufferPtr validity(RowChoice rows) const;
  Result<BufferPtr> decode_fixed_width(RowChoice rows) const;
  void unpack(RowChoice rows, int64_t* out) const;
  void expand_runs(RowChoice rows, int64_t* out) const;
  Status decode_dictionary_floats(RowChoice rows, int64_t* out) const;
  Result<BufferPtr> decode_days(RowChoice rows) const;
  Result<BufferPtr> decode_vectors(RowChoice rows) const;
  bool texts_are_sound(size_t first, size_t count) const;
  Result<ArrayPtr> slice_texts(const TypePtr& type, size_t first, size_t count, BufferPtr validity) const;
  Result<ArrayPtr> copy_texts(const TypePtr& type, RowChoice rows) const;
  Result<ArrayPtr> decode_texts(const TypePtr& type, RowChoice rows) const;
  Result<ArrayPtr> decode_dictionary_texts(RowChoice rows) const;
  Result<ArrayPtr> decode_by_cell(const TypePtr& type, RowChoice rows) const;
  const std::shared_ptr<arrow::ArrayData>& text_dictionary() const;

  const BufferPtr& body_;
  const uint32_t rows_;
  const ColumnType type_;
  Layout layout_ = Layout::None;
  bool has_nulls_ = false;
  Bytes null_bits_;
  Bytes values_;             // one for each row: the value, its code or, of plain text, its offset. Of Runs: the runs.
  uint64_t value_bits_ = 0;  // the width of each
  int64_t base_ = 0;         // Packed
  Bytes offsets_;            // Texts, DictionaryTexts
  Bytes data_;               // the bytes of those texts; the dictionary of DictionaryFloats
  uint32_t dimension_ = 0;
  size_t end_ = 0;
  std::vector<uint32_t> run_ends_;
  std::vector<uint8_t> expanded_bits_;  // `values_` of booleans that are stored as runs

  // The texts are checked in 64 blocks. A set bit is a block whose offsets ascend and whose texts are UTF-8.
  mutable std::atomic<uint64_t> sound_blocks_ = 0;
  enum class NaN : uint8_t { Unknown, Absent, Present };
  mutable std::atomic<NaN> nan_ = NaN::Unknown;
  mutable std::once_flag squares_made_;
  mutable VectorSquares squares_;  // of TurboQuant vectors that it has padded
  mutable std::once_flag dictionary_made_;
  mutable std::shared_ptr<arrow::ArrayData> dictionary_;
};

}  // namespace corvane
