// Short cuts for keys that are codes already: dictionary-encoded text, and integers that lie close together. Runs of
// equal keys, as sorted rows have, get codes too.
#pragma once

#include "data/keys/comparable_column.h"

namespace corvane {

// A small code for each row of a batch. Rows with one code have one key, so only the first of them need be looked up.
class KeyCodes {
 public:
  // Nothing unless there are far fewer possible codes than rows. The columns must outlive the result.
  static std::optional<KeyCodes> of(std::span<const ComparableColumn> columns);
  // The same, but only for runs of equal keys.
  static std::optional<KeyCodes> of_runs(std::span<const ComparableColumn> columns);

  // The first row of each code, ascending.
  RowSpan first_rows() const { return first_rows_; }
  // Gives every row the number that the first row of its code has.
  void spread(std::span<uint32_t> numbers) const;

 private:
  KeyCodes() = default;
  static std::optional<KeyCodes> of_values(std::span<const ComparableColumn> columns);
  void find_first_rows(size_t rows);
  const uint32_t* codes() const { return combined_.empty() ? dictionary_codes_ : combined_.data(); }

  size_t possible_ = 1;
  const uint32_t* dictionary_codes_ = nullptr;
  Selection combined_;
  Selection first_rows_;
};

// The numbers of the entries of one long dictionary that many batches share, as those of a join do.
class EntryNumbers {
 public:
  // Begins with the dictionary of two batches, if they have the same and `rows` rows promise to make up for it.
  void consider(std::span<const ComparableColumn> one, std::span<const ComparableColumn> other, size_t rows);
  bool is_for(std::span<const ComparableColumn> columns) const;
  uint64_t byte_size() const { return numbers_.size() * sizeof(uint32_t); }

  // Any number of threads may call these two. The first gives the rows whose numbers it does not know.
  Selection recall(const ComparableColumn& column, std::span<uint32_t> numbers) const;
  void remember(const ComparableColumn& column, RowSpan rows, RowSpan numbers) const;

 private:
  std::shared_ptr<arrow::ArrayData> dictionary_;
  mutable Vector<uint32_t> numbers_;
};

}  // namespace corvane
