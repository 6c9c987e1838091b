// A short cut for keys that have few values by their form: coded text, and integers that lie close together.
#pragma once

#include "data/comparable_column.h"

namespace corvane {

// A small code for each row of a batch. Rows with one code have one key, so only the first of them need be looked up.
class KeyCodes {
 public:
  // Nothing unless there are far fewer possible codes than rows. The columns must outlive the result.
  static std::optional<KeyCodes> of(std::span<const ComparableColumn> columns);

  // The first row of each code, ascending.
  RowSpan first_rows() const { return first_rows_; }
  // Gives every row the number that the first row of its code has.
  void spread(std::span<uint32_t> numbers) const;

 private:
  KeyCodes() = default;
  const uint32_t* codes() const { return combined_.empty() ? dictionary_codes_ : combined_.data(); }

  size_t possible_ = 1;
  const uint32_t* dictionary_codes_ = nullptr;
  Selection combined_;
  Selection first_rows_;
};

}  // namespace corvane
