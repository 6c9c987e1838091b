#include "query/executor/expressions/text_writer.h"

namespace corvane {
namespace {

constexpr uint64_t kUnchargedBytes = 64 << 10;

}  // namespace

TextWriter::TextWriter(size_t rows) : nulls_(rows) {
  offsets_.reserve(rows + 1);
  offsets_.push_back(0);
}

TextWriter::TextWriter(const Arguments& arguments) : TextWriter(arguments.rows) {
  charge_.reservation = arguments.text_reservation;
  room_ = kUnchargedBytes;
}

TextWriter::Charge::~Charge() {
  if (const auto held = reservation.lock()) held->shrink(bytes);
}

Status TextWriter::grow(uint64_t more) {
  if (more > kMostBytes || text_.size() + more > kMostBytes) {
    return fail(ErrorKind::OutOfMemory, "Text result is too large: more than 2 GiB in one batch of rows");
  }
  const uint64_t size = text_.size() + more;
  const uint64_t room = std::min(size + std::max(size / 8, kUnchargedBytes), kMostBytes);
  if (const auto reservation = charge_.reservation.lock()) {
    TRY(reservation->grow(room - room_));
    charge_.bytes += room - room_;
  }
  room_ = room;
  return {};
}

ArrayPtr TextWriter::finish(TypePtr type) && {
  struct Characters : arrow::Buffer {
    Characters(std::string owned, Charge held) : Buffer(nullptr, 0), text(std::move(owned)), charge(std::move(held)) {
      data_ = reinterpret_cast<const uint8_t*>(text.data());
      size_ = capacity_ = std::ssize(text);
    }
    std::string text;
    Charge charge;
  };
  const size_t rows = offsets_.size() - 1;
  arrow::BufferVector buffers(3);
  buffers[0] = std::move(nulls_).into_validity();
  buffers[1] = to_buffer(std::move(offsets_));
  buffers[2] = std::make_shared<Characters>(std::move(text_), std::move(charge_));
  return arrow::MakeArray(arrow::ArrayData::Make(std::move(type), rows, std::move(buffers)));
}

}  // namespace corvane
