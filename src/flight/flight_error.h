// The engine's errors as Flight clients get them.
#pragma once

#include <arrow/flight/types.h>

#include "base/result.h"

namespace corvane {

inline arrow::Status flight_error(const Error& error) {
  return arrow::flight::MakeFlightError(arrow::flight::FlightStatusCode::Internal, error.message);
}

template <class T>
arrow::Result<T> for_flight(Result<T> result) {
  if (!result) return flight_error(result.error());
  return std::move(*result);
}

}  // namespace corvane
