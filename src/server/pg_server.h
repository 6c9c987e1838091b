// A server for PostgreSQL clients. There is no login and no encryption: whoever reaches the port can run any statement.
#pragma once

#include <chrono>

#include "base/functional.h"
#include "base/result.h"

namespace corvane {

struct PgServerSettings {
  std::string data_dir, host;
  uint16_t port;
  uint64_t query_concurrency;            // how many statements run at once
  std::chrono::milliseconds query_wait;  // for which one waits until it is refused
};

// Of `CORV_SERVER_QUERY_CONCURRENCY` and `CORV_SERVER_QUERY_WAIT_MS`, or their defaults.
uint64_t query_concurrency_from_env();
std::chrono::milliseconds query_wait_from_env();

// Serves until SIGINT comes or `is_stopped` returns true (see `InterruptWatch`). Statements that run then are finished
// first.
Status run_pg_server(const PgServerSettings& settings, FunctionRef<bool()> is_stopped);

}  // namespace corvane
