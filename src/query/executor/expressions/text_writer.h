// Writing a column of text, row after row.
#pragma once

#include "query/executor/expressions/operand.h"

namespace corvane {

class TextWriter {
 public:
  explicit TextWriter(size_t rows);
  // For the result of a kernel, which is charged to the reservation of the arguments for as long as it lives: functions
  // can make any amount of text from little, and a statement may have thousands of them.
  explicit TextWriter(const Arguments& arguments);

  // The text of all rows so far. What is appended belongs to the present row.
  std::string& text() { return text_; }

  // To be asked before `more` bytes are appended, if they can be many.
  Status make_room(uint64_t more) { return more <= room_ && text_.size() + more <= room_ ? Status() : grow(more); }
  Status append(std::string_view piece) {
    TRY(make_room(piece.size()));
    text_ += piece;
    return {};
  }

  Status end_row() {
    TRY(make_room(0));
    offsets_.push_back(static_cast<int32_t>(text_.size()));
    return {};
  }
  // Drops what has been appended to the row.
  void end_null_row() {
    text_.resize(offsets_.back());
    nulls_.mark(offsets_.size() - 1);
    offsets_.push_back(offsets_.back());
  }

  ArrayPtr finish(TypePtr type = arrow::utf8()) &&;

 private:
  static constexpr uint64_t kMostBytes = INT32_MAX;  // offsets have 32 bits

  // A result outlives its statement, and with it the reservation.
  struct Charge {
    Charge() = default;
    Charge(Charge&&) = default;
    ~Charge();

    std::weak_ptr<MemoryReservation> reservation;
    uint64_t bytes = 0;
  };

  Status grow(uint64_t more);

  std::string text_;
  Vector<int32_t> offsets_;
  NullMarks nulls_;
  uint64_t room_ = kMostBytes;  // how long the text may get without a further charge
  Charge charge_;
};

}  // namespace corvane
