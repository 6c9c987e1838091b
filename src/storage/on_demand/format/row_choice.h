// Which rows of a row group or a block are to be read.
#pragma once

#include "base/check.h"
#include "data/arrays.h"

namespace corvane {

// Consecutive rows, or the rows of a list that the caller keeps alive. All must exist.
class RowChoice {
 public:
  RowChoice(uint32_t first, uint32_t count) : first_(first), count_(count) {}
  // The list counts from row `first`.
  RowChoice(RowSpan rows, uint32_t first = 0) : list_(rows.data()), first_(first), count_(rows.size()) {}

  bool is_range() const { return list_ == nullptr; }
  uint32_t first() const { return first_; }
  uint32_t size() const { return count_; }
  RowSpan list() const { return {list_, count_}; }
  RowChoice part(uint32_t begin, uint32_t count) const {
    return list_ ? RowChoice(list().subspan(begin, count), first_) : RowChoice(first_ + begin, count);
  }
  uint32_t operator[](size_t index) const {
    DCHECK(index < count_);
    return first_ + (list_ ? list_[index] : index);
  }

  // Calls `visit(index, row)` for each, in a loop that is compiled once for ranges and once for lists.
  void for_each(auto visit) const {
    const size_t first = first_, count = count_;
    if (const uint32_t* list = list_) {
      for (size_t index = 0; index < count; ++index) visit(index, first + list[index]);
    } else {
      for (size_t index = 0; index < count; ++index) visit(index, first + index);
    }
  }

 private:
  const uint32_t* list_ = nullptr;
  uint32_t first_;
  uint32_t count_;
};

}  // namespace corvane
