// The number of an open file or socket.
#pragma once

#include <cstdint>
#include <utility>

#include "base/functional.h"

namespace corvane {

// Owns it. A forked child has it closed at once: a lock or a connection would else live on there when the parent has
// let go of it or has died.
class Descriptor {
 public:
  // Owns what `open` returns, a new descriptor from a system call. Below 0 there is none, and `errno` says why. A fork
  // waits for the call, so that no child has a copy of which nobody knows.
  //
  // It may get another number. The low ones are left to the program around the engine, which may know no others. Those
  // of the standard streams are never kept: in a program that was started without these, the next message for stderr
  // would be written into the file.
  explicit Descriptor(FunctionRef<int()> open);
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
