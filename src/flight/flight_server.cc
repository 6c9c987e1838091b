#include "flight/flight_server.h"

#include <arpa/inet.h>
#include <arrow/flight/server_auth.h>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cstdio>
#include <future>
#include <thread>

#include "base/exit.h"
#include "base/idle_memory.h"
#include "base/interrupt.h"
#include "base/signals.h"
#include "flight/flight_service.h"

namespace corvane {
namespace {

// Then the calls that are still open are cancelled. A client that has stopped reading would hold its call for ever.
constexpr std::chrono::seconds kTimeToFinish{2};

Failure server_error(std::string_view reason) { return fail(ErrorKind::Other, "Flight server error: ", reason); }

// The address as the system writes it. Names are not looked up.
Result<std::string> literal_address(std::string host) {
  const bool is_v6 = host.starts_with('[') && host.ends_with(']');
  if (is_v6) host = host.substr(1, host.size() - 2);
  const int family = is_v6 ? AF_INET6 : AF_INET;
  in6_addr address;
  char text[INET6_ADDRSTRLEN];
  if (host.contains('\0') || inet_pton(family, host.c_str(), &address) != 1) {
    return server_error("invalid socket address syntax");
  }
  inet_ntop(family, &address, text, sizeof text);
  return is_v6 ? concat('[', text, ']') : text;
}

// gRPC opens its sockets itself. See `Descriptor`.
void take_standard_streams() {
  int descriptor;
  do descriptor = open("/dev/null", O_RDWR);
  while (descriptor >= 0 && descriptor <= STDERR_FILENO);
  if (descriptor >= 0) close(descriptor);
}

// In a thread of its own: those of the library are to leave signals to the program, and it waits for ever if it gets too
// few of them. Returns false if a signal has ended that; the thread then keeps the service.
Result<bool> start(std::shared_ptr<FlightQueryService> service, const arrow::flight::FlightServerOptions& options,
                   const InterruptWatch& interrupt, FunctionRef<bool()> is_stopped) try {
  std::packaged_task<bool()> init([=]() mutable {
    const std::optional<ExitDelay> delay = ExitDelay::begin();  // outlives the thread's share of the service
    return delay && std::exchange(service, nullptr)->Init(options).ok();
  });
  std::future<bool> started = init.get_future();
  {
    const BlockedSignals in_threads;
    std::thread(std::move(init)).detach();
  }
  pollfd signal{interrupt.descriptor(), POLLIN, 0};
  while (started.wait_for(std::chrono::milliseconds(100)) != std::future_status::ready) {
    if (poll(&signal, 1, 0) > 0 || is_stopped()) return false;
  }
  if (!started.get()) return server_error("transport error");
  return true;
} catch (const std::system_error& error) {
  return server_error(error.what());
}

}  // namespace

Status run_flight_server(const FlightServerSettings& settings, FunctionRef<bool()> is_stopped) {
  namespace flight = arrow::flight;
  const std::string host = TRY(literal_address(settings.host));
  const std::string address = concat(host, ':', settings.port);
  const std::string banner =
      concat("Corvane Arrow Flight Server\n  Listening on: grpc://", address, "\n  Data dir:     ", settings.data_dir,
             "\n  Python:       pyarrow.flight.connect(\"grpc://", address, "\")\n");
  std::fputs(banner.c_str(), stdout);
  std::fflush(stdout);

  share_heaps();
  take_standard_streams();
  const InterruptWatch interrupt = TRY(InterruptWatch::begin());
  flight::FlightServerOptions options(TRY(flight::Location::ForGrpcTcp(host, settings.port)));
  options.auth_handler = std::make_shared<flight::NoOpAuthHandler>();  // without one, a handshake is refused
  const auto service = std::make_shared<FlightQueryService>(state_for_directory(settings.data_dir));
  if (!TRY(start(service, options, interrupt, is_stopped))) return {};
  interrupt.wait(is_stopped);
  const auto deadline = std::chrono::system_clock::now() + kTimeToFinish;
  TRY(service->Shutdown(&deadline));
  TRY(service->Wait());
  return {};
}

}  // namespace corvane
