// A server for Arrow Flight clients. There is no login and no encryption: whoever reaches the port can run any
// statement.
#pragma once

#include "base/result.h"

namespace corvane {

struct FlightServerSettings {
  std::string data_dir;
  std::string host;  // an IPv4 address, or an IPv6 address in square brackets; no name
  uint16_t port;
};

// Serves until SIGINT comes.
Status run_flight_server(const FlightServerSettings& settings);

}  // namespace corvane
