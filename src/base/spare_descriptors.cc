#include "base/spare_descriptors.h"

#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "base/fork.h"

namespace corvane {

bool has_spare_descriptors(size_t count) {
  const ForkDelay until_closed;
  std::vector<int> spare;
  spare.reserve(count);
  while (spare.size() < count) {
    const int next = spare.empty() ? eventfd(0, EFD_CLOEXEC) : fcntl(spare.front(), F_DUPFD_CLOEXEC, 0);
    if (next < 0) break;
    spare.push_back(next);
  }
  const int error = errno;
  for (const int descriptor : spare) close(descriptor);
  errno = error;
  return spare.size() == count;
}

}  // namespace corvane
