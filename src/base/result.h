// Errors are values: whatever can fail returns a `Result`, and `TRY` hands a failure up.
#pragma once

#include <arrow/result.h>

#include <expected>
#include <optional>
#include <string>

#include "base/text.h"

namespace corvane {

enum class ErrorKind : uint8_t {
  InvalidData,
  InvalidInput,
  UnfitValue,  // a value that cannot become one of the type of the column that it is meant for
  NotFound,
  AlreadyExists,
  PermissionDenied,
  WouldBlock,
  TimedOut,
  Interrupted,
  Unsupported,
  UnexpectedEof,
  OutOfMemory,
  Other,
};

struct Error {
  ErrorKind kind;
  std::string message;
  int system_code = 0;  // `errno`, if the system has refused something
};

template <class T>
using Result = std::expected<T, Error>;
using Status = Result<void>;
using Failure = std::unexpected<Error>;

// For a fast way that does not serve every case: `nullopt` tells the caller to take the general one.
template <class T>
using ScanOutcome = Result<std::optional<T>>;

// The message is `concat` of the pieces: `return not_found("Column '", name, "' not found");`
[[gnu::cold, gnu::noinline]] Failure fail(ErrorKind kind, const auto&... pieces) {
  return Failure(Error{kind, concat(pieces...)});
}
Failure invalid_data(const auto&... pieces) { return fail(ErrorKind::InvalidData, pieces...); }
Failure invalid_input(const auto&... pieces) { return fail(ErrorKind::InvalidInput, pieces...); }
Failure not_found(const auto&... pieces) { return fail(ErrorKind::NotFound, pieces...); }
Failure already_exists(const auto&... pieces) { return fail(ErrorKind::AlreadyExists, pieces...); }
Failure unsupported(const auto&... pieces) { return fail(ErrorKind::Unsupported, pieces...); }

// Puts `prefix` before the message of a failure: `TRY(prefixed(table.flush(), "Failed to flush: "))`.
template <class T>
Result<T> prefixed(Result<T> result, const auto&... prefix) {
  if (!result) result.error().message.insert(0, concat(prefix...));
  return result;
}

Failure from_arrow(const arrow::Status& status);

// To be called inside `catch (...)`: what a library or an allocator threw, as an error.
Failure from_current_exception();

template <class T>
Result<T> to_result(Result<T> result) {
  return result;
}
inline Status to_result(const arrow::Status& status) {
  if (!status.ok()) return from_arrow(status);
  return {};
}
template <class T>
Result<T> to_result(arrow::Result<T> result) {
  if (!result.ok()) return from_arrow(result.status());
  return result.MoveValueUnsafe();
}

namespace detail {
template <class T>
T value_of(Result<T>& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace detail

}  // namespace corvane

// The value of a `Result`, an `arrow::Result` or an `arrow::Status`; on failure the calling function returns the error.
// In braces only as the first value: in `Node{TRY(a), TRY(b)}` gcc 12 leaks the first when the second fails.
#define TRY(...)                                            \
  ({                                                        \
    auto tried_ = ::corvane::to_result(__VA_ARGS__);        \
    if (!tried_) [[unlikely]]                               \
      return ::corvane::Failure(std::move(tried_).error()); \
    ::corvane::detail::value_of(tried_);                    \
  })
