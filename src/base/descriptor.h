// The number of an open file or socket.
#pragma once

#include <cstdint>
#include <utility>

namespace corvane {

// Owns it. A forked child has it closed at once: a lock or a connection would else live on there when the parent has
// let go of it or has died.
class Descriptor {
 public:
  // Takes over what a system call has answered. Below 0 there is none, and `errno` says why.
  //
  // It may get another number, since it never keeps one of the standard streams': in a program that was started without
  // these, the next message for stderr would be written into the file.
  explicit Descriptor(int opened);
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)), process_(other.process_) {}
  Descriptor& operator=(Descriptor&& other) noexcept;
  ~Descriptor();

  int number() const { return number_; }
  explicit operator bool() const { return number_ >= 0; }

 private:
  int number_;
  uint32_t process_;
};

}  // namespace corvane
