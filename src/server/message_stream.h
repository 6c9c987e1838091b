// The bytes between a PostgreSQL client and the server, protocol version 3. Numbers are big-endian.
//
//   start-up    u32 length, u32 code, body         the client's first packets
//   message     u8 type, u32 length, body          all others, in both directions
//
// A length counts itself, but not the type.
#pragma once

#include <chrono>

#include "base/bytes.h"
#include "base/descriptor.h"

namespace corvane {

// Between the machine's order of bytes and the network's, in either direction.
template <class T>
requires std::is_arithmetic_v<T> T big_endian(T value) {
  if constexpr (sizeof(T) == 1) {
    return value;
  } else {
    using Bits = std::conditional_t<sizeof(T) == 8, uint64_t, std::conditional_t<sizeof(T) == 4, uint32_t, uint16_t>>;
    return std::bit_cast<T>(std::byteswap(std::bit_cast<Bits>(value)));
  }
}

template <class T>
void write_big(ByteWriter& out, std::type_identity_t<T> value) {
  out.write<T>(big_endian(value));
}

// The body of a message from a client. A read past its end fails.
class MessageBody {
 public:
  explicit MessageBody(Bytes body) : reader_(body) {}

  template <class T>
  Result<T> read() {
    return big_endian(TRY(reader_.read<T>(kCutShort)));
  }
  // Up to a zero byte.
  Result<std::string_view> text();
  Result<Bytes> bytes(uint64_t size) { return reader_.bytes(size, kCutShort); }
  // A count of items that take at least `width` bytes each, so that no message makes the server reserve more than it
  // has sent.
  Result<size_t> count(size_t width);
  uint64_t remaining() const { return reader_.remaining(); }

 private:
  static constexpr std::string_view kCutShort = "invalid message format";

  ByteReader reader_;
};

struct Message {
  char type;
  Bytes body;  // until the next message is read
};

// A client's socket. A failure means that the conversation is over.
class MessageStream {
 public:
  explicit MessageStream(Descriptor socket) : socket_(std::move(socket)) {}
  MessageStream(const MessageStream&) = delete;

  // Whether the client can still be told of an error.
  bool is_open() const { return is_open_; }

  // A packet of the start-up, without its length. The client has a minute for all of them.
  Result<Bytes> read_startup();
  Result<Message> read_message();
  // Whether a Sync comes next, or after nothing but Close messages. Waits for it, and invalidates the last message.
  bool is_before_sync();
  // Whether the next message executes `portal`. The same holds for it.
  bool is_before_execute(const std::string& portal);

  // What is written here goes out with the next `flush`. Whoever writes much calls `flush_if_full` in between.
  ByteWriter& out() { return out_; }
  Status flush();
  Status flush_if_full() { return out_.size() < kFullBuffer ? Status() : flush(); }

 private:
  static constexpr size_t kFullBuffer = 1 << 18;

  Result<Bytes> read(size_t size);
  // Waits until `size` bytes have arrived that were not read yet.
  Status fill(size_t size);
  // For more bytes. Fails when a client has not introduced itself in time.
  Status wait();
  Failure disconnected();

  const Descriptor socket_;
  bool is_open_ = true;
  const std::chrono::steady_clock::time_point begin_time_ = std::chrono::steady_clock::now();
  bool is_starting_ = true;
  std::vector<uint8_t> in_;
  size_t begin_ = 0, end_ = 0;  // of what has arrived in `in_` and was not read yet
  ByteWriter out_;
};

// One message in the making: its length is filled in at the end.
class MessageWriter {
 public:
  MessageWriter(ByteWriter& out, char type) : out_(out) {
    out_.write<char>(type);
    start_ = out_.size();
    out_.write<uint32_t>(0);
  }
  MessageWriter(const MessageWriter&) = delete;
  ~MessageWriter() { out_.patch<uint32_t>(start_, big_endian(static_cast<uint32_t>(out_.size() - start_))); }

  template <class T>
  MessageWriter& number(std::type_identity_t<T> value) {
    write_big<T>(out_, value);
    return *this;
  }
  // With a zero byte behind it; one inside would end it early, and so becomes a space.
  MessageWriter& text(std::string_view text);

 private:
  ByteWriter& out_;
  size_t start_;
};

}  // namespace corvane
