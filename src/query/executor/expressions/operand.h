// The values that flow between the nodes of an expression, and how kernels read and write them.
#pragma once

#include <arrow/util/bit_util.h>

#include "data/arrays.h"
#include "data/bitmap.h"
#include "data/stream/query_context.h"

namespace corvane {

// A value for each row. A constant is one row that stands for all: only a finished column is spread.
struct Operand {
  ArrayPtr array;
  bool is_constant = false;

  arrow::Type::type type_id() const { return array->type_id(); }
  Result<ArrayPtr> spread(size_t rows) const;
  // Of `rows` rows, those that are not NULL.
  Bitmap present(size_t rows) const;
  // Of `rows` rows, those whose Boolean is `wanted`, and not NULL.
  Bitmap rows_that_are(bool wanted, size_t rows) const;
};

// What a kernel is called with. When all operands are constants there is one row.
struct Arguments {
  std::span<const Operand> operands;
  size_t rows;
  std::weak_ptr<MemoryReservation> text_reservation;  // see `TextWriter`

  const Operand& operator[](size_t position) const { return operands[position]; }
  // The rows in which no operand is NULL; no buffer when these are all.
  BufferPtr common_validity() const;
};

// Whether values of `type` are held as `T`. An unsigned integer or a struct stands for any value of its width.
template <class T>
bool is_held_as(const arrow::DataType& type) {
  using Id = arrow::Type;
  const Id::type id = type.id();
  if constexpr (std::same_as<T, std::string_view>) {
    return id == Id::STRING || id == Id::DICTIONARY || id == Id::BINARY || id == Id::EXTENSION;
  } else if constexpr (std::same_as<T, int64_t>) {
    return id == Id::INT64 || id == Id::TIMESTAMP;
  } else if constexpr (std::same_as<T, int32_t>) {
    return id == Id::DATE32;
  } else if constexpr (std::same_as<T, double>) {
    return id == Id::DOUBLE;
  } else if constexpr (std::same_as<T, bool>) {
    return id == Id::BOOL;
  } else {
    return type.byte_width() == sizeof(T);
  }
}

// Fails the statement, by an exception as memory that runs out does. Otherwise values of another type would be read
// beyond their buffer, and a wrong answer given in silence.
[[noreturn]] void refuse_cells(const arrow::DataType& type);

template <class T>
void check_held_as(const arrow::Array& array) {
  if (!is_held_as<T>(*array.type())) [[unlikely]]
    refuse_cells(*array.type());
}

// Reads an operand row by row. `T` is how its values are held: int64_t, int32_t, double, bool or string_view.
template <class T>
class Cells {
 public:
  explicit Cells(const Operand& operand) : row_mask_(operand.is_constant ? 0 : ~size_t{0}) {
    check_held_as<T>(*operand.array);
    const arrow::ArrayData* data = operand.array->data().get();
    offset_ = data->offset;
    if (operand.array->null_count() > 0) validity_ = data->template GetValues<uint8_t>(0, 0);
    if constexpr (std::same_as<T, std::string_view>) {
      if (data->dictionary) {
        keys_ = data->template GetValues<uint32_t>(1);
        data = data->dictionary.get();
      }
      characters_ = data->template GetValues<char>(2, 0);
    }
    values_ = data->template GetValues<Stored>(1, std::same_as<T, bool> ? 0 : data->offset);
  }

  bool is_null(size_t row) const {
    return validity_ && !arrow::bit_util::GetBit(validity_, offset_ + (row & row_mask_));
  }

  // Text may not be read where it is NULL.
  T operator[](size_t row) const {
    row &= row_mask_;
    if constexpr (std::same_as<T, bool>) {
      return arrow::bit_util::GetBit(values_, offset_ + row);
    } else if constexpr (std::same_as<T, std::string_view>) {
      if (keys_) row = keys_[row];
      return {characters_ + values_[row], characters_ + values_[row + 1]};
    } else {
      return values_[row];
    }
  }

 private:
  using Stored = std::conditional_t<std::same_as<T, bool>, uint8_t,
                                    std::conditional_t<std::same_as<T, std::string_view>, int32_t, T>>;

  size_t row_mask_;
  size_t offset_;
  const uint8_t* validity_ = nullptr;
  const Stored* values_;  // of text, the offsets
  const uint32_t* keys_ = nullptr;
  const char* characters_ = nullptr;
};

using TextCells = Cells<std::string_view>;

// Calls `body` with a function from row to value. Constants and columns each get a loop of their own this way, which
// the compiler can vectorise.
template <class T>
auto with_values(const Operand& operand, auto body) {
  check_held_as<T>(*operand.array);
  const T* values = values_of<T>(*operand.array).data();
  if (operand.is_constant) return body([value = *values](size_t) { return value; });
  return body([values](size_t row) { return values[row]; });
}

ArrayPtr fixed_width_array(TypePtr type, size_t rows, BufferPtr values, BufferPtr validity = nullptr);
ArrayPtr boolean_array(Bitmap values, BufferPtr validity = nullptr);
// `keys` holds a number of four bytes for each row.
ArrayPtr dictionary_encoded_text(const arrow::Array& keys, const arrow::Array& dictionary);

// One row that holds `value`, which is NULL or of the kind of `type`.
Result<ArrayPtr> single_row(const TypePtr& type, const Value& value);

// The NULL rows of a result that is being written.
class NullMarks {
 public:
  explicit NullMarks(size_t rows) : rows_(rows) {}

  void mark(size_t row) {
    if (!validity_) validity_.emplace(rows_, true);
    validity_->clear(row);
  }
  BufferPtr into_validity() && { return validity_ ? std::move(*validity_).into_buffer() : nullptr; }

 private:
  size_t rows_;
  std::optional<Bitmap> validity_;
};

}  // namespace corvane
