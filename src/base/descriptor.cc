#include "base/descriptor.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/select.h>
#include <unistd.h>

#include <algorithm>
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

// Room for a thousand tables and as much again for the program around the engine. A child process that closes all
// numbers one by one still does so in a moment.
constexpr rlim_t kEnoughDescriptors = 16 << 10;

// The usual limit is only there because `select` knows no number beyond it. See `out_of_the_way`.
bool raise_limit() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= kEnoughDescriptors) return false;
  limit.rlim_cur = std::min(kEnoughDescriptors, limit.rlim_max);
  return setrlimit(RLIMIT_NOFILE, &limit) == 0;
}

[[maybe_unused]] const bool kLimitIsRaised = raise_limit();

// Gives it a number that no `select` of the program around the engine could use, if the limit allows, else at least
// none of the standard streams'.
int out_of_the_way(int descriptor) {
  if (descriptor < 0 || descriptor >= FD_SETSIZE) return descriptor;
  int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, FD_SETSIZE);
  if (moved < 0 && descriptor > STDERR_FILENO) return descriptor;
  if (moved < 0) moved = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int error = errno;
  close(descriptor);
  errno = error;
  return moved;
}

}  // namespace

Descriptor::Descriptor(FunctionRef<int()> open) : process_(process_number()) {
  const ForkDelay until_noted;
  number_ = out_of_the_way(open());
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
