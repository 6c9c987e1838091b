#include "server/message_stream.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/idle_memory.h"

namespace corvane {
namespace {

constexpr uint32_t kLongestStartup = 10'000;
constexpr uint32_t kLongestMessage = 1 << 30;
constexpr size_t kHead = 1 + sizeof(uint32_t);  // of a message
constexpr size_t kFirstRoom = 1 << 14;
constexpr size_t kMostRoomKept = 1 << 20;
constexpr std::chrono::seconds kIdleTime{1}, kLongestStart{60};

Result<uint32_t> checked_length(Bytes bytes, uint32_t longest) {
  const auto length = big_endian(load<uint32_t>(bytes.data()));
  if (length < sizeof length || length > longest) return invalid_data("invalid message length");
  return length - sizeof length;
}

}  // namespace

Result<std::string_view> MessageBody::text() {
  const std::string_view rest = as_text(reader_.rest());
  const size_t size = rest.find('\0');
  if (size == rest.npos) return invalid_data(kCutShort);
  TRY(reader_.bytes(size + 1, kCutShort));
  return rest.substr(0, size);
}

Result<size_t> MessageBody::count(size_t width) {
  const auto count = TRY(read<uint16_t>());
  if (count * width > reader_.remaining()) return invalid_data(kCutShort);
  return count;
}

Failure MessageStream::disconnected() {
  is_open_ = false;
  return fail(ErrorKind::UnexpectedEof, "client disconnected");
}

Status MessageStream::wait() {
  pollfd event{socket_.number(), POLLIN};
  for (int timeout = std::chrono::milliseconds(kIdleTime).count();;) {
    const int ready = poll(&event, 1, timeout);
    if (ready > 0) return {};
    if (ready < 0 && errno != EINTR) return disconnected();
    if (is_starting_) {
      if (std::chrono::steady_clock::now() - begin_time_ > kLongestStart) return disconnected();
    } else if (ready == 0) {
      release_own_memory();
      timeout = -1;
    }
  }
}

Result<Bytes> MessageStream::read(size_t size) {
  if (begin_ == end_) {
    begin_ = end_ = 0;
    if (in_.size() > kMostRoomKept) in_ = {};
  }
  TRY(fill(size));
  return Bytes(in_).subspan(std::exchange(begin_, begin_ + size), size);
}

Status MessageStream::fill(size_t size) {
  while (end_ - begin_ < size) {
    std::copy(in_.begin() + begin_, in_.begin() + end_, in_.begin());
    end_ -= std::exchange(begin_, 0);
    // The buffer grows by what arrives, whatever length a client has announced.
    if (end_ == in_.size()) in_.resize(std::max(kFirstRoom, 2 * in_.size()));
    TRY(wait());
    const ssize_t received = recv(socket_.number(), in_.data() + end_, in_.size() - end_, 0);
    if (received == 0 || (received < 0 && errno != EINTR)) return disconnected();
    end_ += std::max<ssize_t>(received, 0);
  }
  return {};
}

Result<Bytes> MessageStream::read_startup() {
  return read(TRY(checked_length(TRY(read(sizeof(uint32_t))), kLongestStartup)));
}

Result<Message> MessageStream::read_message() {
  is_starting_ = false;
  const Bytes head = TRY(read(kHead));
  const char type = static_cast<char>(head[0]);
  const Bytes body = TRY(read(TRY(checked_length(head.subspan(1), kLongestMessage))));
  return Message{type, body};
}

bool MessageStream::is_before_sync() {
  for (size_t ahead = 0; ahead < kFirstRoom && fill(ahead + kHead);) {
    const uint8_t* const head = in_.data() + begin_ + ahead;
    if (*head != 'C') return *head == 'S';
    ahead += 1 + size_t{big_endian(load<uint32_t>(head + 1))};
  }
  return false;
}

bool MessageStream::is_before_execute(const std::string& portal) {
  const size_t length = sizeof(uint32_t) + portal.size() + 1 + sizeof(uint32_t);
  return fill(kHead) && in_[begin_] == 'E' && big_endian(load<uint32_t>(&in_[begin_ + 1])) == length &&
         fill(1 + length) && as_text(Bytes(in_).subspan(begin_ + kHead, portal.size())) == portal;
}

Status MessageStream::flush() {
  for (Bytes rest = out_.view(); !rest.empty();) {
    const ssize_t sent = send(socket_.number(), rest.data(), rest.size(), MSG_NOSIGNAL);
    if (sent < 0 && errno != EINTR) return disconnected();
    rest = rest.subspan(std::max<ssize_t>(sent, 0));
  }
  out_.truncate(0);
  return {};
}

MessageWriter& MessageWriter::text(std::string_view text) {
  std::ranges::replace_copy(text, out_.extend(text.size()), '\0', ' ');
  out_.write<char>('\0');
  return *this;
}

}  // namespace corvane
