#include "base/descriptor.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "base/fork.h"

namespace corvane {
namespace {

// Is changed together with what it tells of, under a `ForkDelay`.
struct OpenDescriptors {
  std::mutex mutex;
  std::vector<bool> numbers;

  void mark(size_t number, bool is_open) {
    const std::lock_guard lock(mutex);
    if (number >= numbers.size()) numbers.resize(2 * number);
    numbers[number] = is_open;
  }

  void close_all() {
    for (size_t number = 0; number < numbers.size(); ++number) {
      if (numbers[number]) close(static_cast<int>(number));
    }
    numbers.clear();
  }
};

OpenDescriptors& open_descriptors = *new OpenDescriptors;  // threads may outlive the statics

[[maybe_unused]] const int kDescriptorsInChild = pthread_atfork(nullptr, nullptr, [] { open_descriptors.close_all(); });

int beside_standard_streams(int descriptor) {
  if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
  const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int error = errno;
  close(descriptor);
  errno = error;
  return moved;
}

}  // namespace

Descriptor::Descriptor(FunctionRef<int()> open) : process_(process_number()) {
  const ForkDelay until_noted;
  number_ = beside_standard_streams(open());
  if (number_ >= 0) open_descriptors.mark(number_, true);
}

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
  std::swap(number_, other.number_);
  std::swap(process_, other.process_);
  return *this;
}

Descriptor::~Descriptor() {
  // In a forked child the number may belong to somebody else by now.
  if (number_ < 0 || process_ != process_number()) return;
  const ForkDelay until_closed;
  open_descriptors.mark(number_, false);
  close(number_);
}

}  // namespace corvane
