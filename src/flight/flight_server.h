// A server for Arrow Flight clients. There is no login and no encryption: whoever reaches the port can run any
// statement.
#pragma once

#include "base/functional.h"
#include "base/result.h"

namespace corvane {

struct FlightServerSettings {
  std::string data_dir;
  std::string host;  // an IPv4 address, or an IPv6 address in square brackets; no name
  uint16_t port;
};

// Serves until SIGINT comes or `is_stopped` returns true (see `InterruptWatch`).
Status run_flight_server(const FlightServerSettings& settings, FunctionRef<bool()> is_stopped);

}  // namespace corvane
