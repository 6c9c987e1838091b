// The functions that turn the calling thread into a server.
#include <unistd.h>

#include "flight/flight_server.h"
#include "python/arguments.h"
#include "server/pg_server.h"

namespace corvane {

struct ListenAddress {
  std::string host = "127.0.0.1";
};

// Found by `Signature` through its type.
void read(nb::handle object, ListenAddress& out) {
  if (!object.is(nb::handle(Py_Ellipsis))) out.host = read<std::string>(object);
}

namespace {

// Runs Python's handlers of signals, which only its main thread does. Returns true when one has raised an exception.
bool is_stopped_by_signal() {
  if (gettid() != getpid()) return false;
  const nb::gil_scoped_acquire lock;
  return PyErr_CheckSignals() != 0;
}

void serve(auto&& run) {
  const Status served = without_interpreter_lock([&] { return run(is_stopped_by_signal); });
  if (PyErr_Occurred()) nb::raise_python_error();
  or_raise(served, Work::Sql);
}

void start_pg_server(const PathText& data_dir, const ListenAddress& address, uint16_t port) {
  const PgServerSettings settings{data_dir, address.host, port, query_concurrency_from_env(), query_wait_from_env()};
  serve([&](auto is_stopped) { return run_pg_server(settings, is_stopped); });
}

void start_flight_server(const PathText& data_dir, const ListenAddress& address, uint16_t port) {
  serve([&](auto is_stopped) { return run_flight_server({data_dir, address.host, port}, is_stopped); });
}

}  // namespace

Methods server_functions() {
  return {
      method<start_pg_server>("start_pg_server(data_dir, host=..., port=5432)",
                              R"(Start the Corvane PostgreSQL-compatible server (blocking).

This function blocks until the server is stopped (Ctrl-C).

Args:
    data_dir (str): Directory containing Corvane database files.
    host (str): Host to bind to. Default "127.0.0.1".
    port (int): Port to listen on. Default 5432.

Statements execute at most `CORV_SERVER_QUERY_CONCURRENCY` at a time
(default: twice the CPU count) on the blocking pool, so connections stay
responsive while scans run. A statement waits at most
`CORV_SERVER_QUERY_WAIT_MS` (default 30000) for a slot and is then rejected
with SQLSTATE 53300.)"),
      method<start_flight_server>("start_flight_server(data_dir, host=..., port=50051)",
                                  R"(Start the Corvane Arrow Flight gRPC server (blocking).

This function blocks until the server is stopped (Ctrl-C).

Args:
    data_dir (str): Directory containing Corvane database files.
    host (str): Host to bind to. Default "127.0.0.1".
    port (int): Port to listen on. Default 50051.)"),
  };
}

}  // namespace corvane
