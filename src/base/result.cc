#include "base/result.h"

#include <new>
#include <stdexcept>

namespace corvane {

Failure from_arrow(const arrow::Status& status) {
  const bool lacks_room = status.IsOutOfMemory() || status.IsCapacityError();
  const ErrorKind kind = lacks_room                  ? ErrorKind::OutOfMemory
                         : status.IsNotImplemented() ? ErrorKind::Unsupported
                         : status.IsIOError()        ? ErrorKind::Other
                                                     : ErrorKind::InvalidData;
  return fail(kind, status.message());
}

Failure from_current_exception() {
  try {
    throw;
  } catch (const std::bad_alloc&) {
    return fail(ErrorKind::OutOfMemory, "out of memory");
  } catch (const std::exception& exception) {
    return fail(ErrorKind::Other, exception.what());
  }
}

}  // namespace corvane
