#include "server/pg_server.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <thread>

#include "base/idle_memory.h"
#include "base/interrupt.h"
#include "base/numbers.h"
#include "base/signals.h"
#include "server/connection.h"

namespace corvane {
namespace {

constexpr std::chrono::milliseconds kPauseAfterFailedAccept{50}, kPauseBetweenLooks{10};

// Absent, invalid and 0 are all the same.
std::optional<uint64_t> setting_from_env(const char* name) {
  const char* text = std::getenv(name);
  const std::optional<uint64_t> number = parse_unsigned(trim(text ? text : ""));
  return number == 0 ? std::nullopt : number;
}

uint64_t available_processors() {
  cpu_set_t processors;
  return sched_getaffinity(0, sizeof processors, &processors) == 0 ? CPU_COUNT(&processors) : 4;
}

Failure server_error(std::string_view reason) { return fail(ErrorKind::Other, "Server error: ", reason); }
Failure system_error() { return server_error(std::strerror(errno)); }

Result<Descriptor> listen_at(const addrinfo& address) {
  Descriptor socket([&] { return ::socket(address.ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0); });
  constexpr int kOn = 1;
  if (!socket || setsockopt(socket.number(), SOL_SOCKET, SO_REUSEADDR, &kOn, sizeof kOn) < 0 ||
      bind(socket.number(), address.ai_addr, address.ai_addrlen) < 0 || listen(socket.number(), SOMAXCONN) < 0) {
    return system_error();
  }
  return socket;
}

// At the first address of the host that can be had.
Result<Descriptor> listen_at(std::string host, uint16_t port) {
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  const addrinfo hints{.ai_flags = AI_PASSIVE, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  // An empty host would mean every address of the machine.
  const int error = host.empty() ? EAI_NONAME : getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found);
  if (error != 0) return server_error(gai_strerror(error));
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> addresses(found, freeaddrinfo);
  Failure last_failure = server_error("could not resolve to any address");
  for (const addrinfo* address = found; address; address = address->ai_next) {
    Result<Descriptor> socket = listen_at(*address);
    if (socket) return socket;
    last_failure = Failure(std::move(socket.error()));
  }
  return last_failure;
}

// They leave descriptors for the tables of those who are in.
size_t most_clients() {
  constexpr rlim_t kForTables = 256;
  rlimit files;
  if (getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur == RLIM_INFINITY) return SIZE_MAX;
  return std::max(files.rlim_cur / 2, files.rlim_cur - std::min(kForTables, files.rlim_cur));
}

// The clients, each with a thread of its own.
class Clients {
 public:
  Clients(SessionState state, StatementSlots& slots) : state_(std::move(state)), slots_(slots) {}

  // Ends all conversations, once the changes that are under way are finished.
  ~Clients() {
    {
      const std::lock_guard lock(mutex_);
      for (const Client& client : clients_) {
        if (!client.has_ended) shutdown(client.socket, SHUT_RDWR);
      }
    }
    for (; join_ended(), !clients_.empty(); std::this_thread::sleep_for(kPauseBetweenLooks)) cancel_abandoned();
  }

  // Called by one thread.
  void serve(Descriptor socket) {
    join_ended();
    if (clients_.size() >= most_clients()) return;
    Client& client = clients_.emplace_back(socket.number(), cancellation_);
    const BlockedSignals in_thread;
    try {
      client.thread = std::thread(&Clients::converse, this, std::ref(client), std::move(socket));
    } catch (const std::system_error&) {
      clients_.pop_back();  // no thread is to be had, so this client is turned away
    }
  }

  // Ends the queries whose clients have gone. To be called again and again: a client may have sent more before it went.
  void cancel_abandoned() {
    const std::lock_guard lock(mutex_);
    for (Client& client : clients_) {
      pollfd end{client.socket, POLLRDHUP};
      if (!client.has_ended && client.cancelled.is_abandonable() && poll(&end, 1, 0) > 0) client.cancelled.cancel();
    }
  }

 private:
  struct Client {
    Client(int number, Cancellation& all) : socket(number), cancelled(all) {}

    const int socket;
    Cancellation::Flag cancelled;
    bool has_ended = false;
    std::thread thread;
  };

  void converse(Client& client, Descriptor socket) {
    std::optional<Connection> connection;
    try {
      connection.emplace(std::move(socket), state_, slots_, cancellation_, client.cancelled).serve();
    } catch (const std::exception&) {
      // Only a lack of memory comes here. This client loses its connection, and no other does.
    }
    // The number of the socket may belong to the next client as soon as the connection is destroyed.
    const std::lock_guard lock(mutex_);
    client.has_ended = true;
  }

  void join_ended() {
    for (auto client = clients_.begin(); client != clients_.end();) {
      const bool has_ended = [&] {
        const std::lock_guard lock(mutex_);
        return client->has_ended;
      }();
      if (has_ended) client->thread.join();
      client = has_ended ? clients_.erase(client) : std::next(client);
    }
  }

  const SessionState state_;
  StatementSlots& slots_;
  Cancellation cancellation_;
  std::mutex mutex_;  // guards `has_ended`
  std::list<Client> clients_;
};

void print_banner(const PgServerSettings& settings) {
  const std::string text =
      concat("Corvane PostgreSQL-compatible server\n  Listening on: ", settings.host, ':', settings.port,
             "\n  Data dir:     ", settings.data_dir, "\n  Concurrency:  ", settings.query_concurrency,
             " statement(s) at once, ", settings.query_wait.count(), " ms admission wait\n  Connect with: psql -h ",
             settings.host, " -p ", settings.port, '\n');
  std::fputs(text.c_str(), stdout);
  std::fflush(stdout);
}

}  // namespace

uint64_t query_concurrency_from_env() {
  return setting_from_env("CORV_SERVER_QUERY_CONCURRENCY").value_or(std::max<uint64_t>(2 * available_processors(), 1));
}

std::chrono::milliseconds query_wait_from_env() {
  const uint64_t wait = setting_from_env("CORV_SERVER_QUERY_WAIT_MS").value_or(30'000);
  return std::chrono::milliseconds(std::min<uint64_t>(wait, INT64_MAX));
}

Status run_pg_server(const PgServerSettings& settings, FunctionRef<bool()> is_stopped) {
  share_heaps();
  const InterruptWatch interrupt = TRY(InterruptWatch::begin());
  StatementSlots slots(settings.query_concurrency, settings.query_wait);
  Clients clients(state_for_directory(settings.data_dir), slots);
  const Descriptor listener = TRY(listen_at(settings.host, settings.port));  // is closed before the clients are
  print_banner(settings);

  pollfd events[] = {{interrupt.descriptor(), POLLIN}, {listener.number(), POLLIN}};
  while (events[0].revents == 0 && !is_stopped()) {
    const int ready = poll(events, std::size(events), InterruptWatch::kLongestPoll);
    clients.cancel_abandoned();
    if (ready <= 0 || events[1].revents == 0) continue;
    Descriptor client([&] { return accept4(listener.number(), nullptr, nullptr, SOCK_CLOEXEC); });
    if (!client) {
      // Without descriptors left it would fail again at once.
      poll(events, 1, kPauseAfterFailedAccept.count());
      continue;
    }
    constexpr int kOn = 1;
    setsockopt(client.number(), IPPROTO_TCP, TCP_NODELAY, &kOn, sizeof kOn);
    setsockopt(client.number(), SOL_SOCKET, SO_KEEPALIVE, &kOn, sizeof kOn);  // a lost machine says no goodbye
    clients.serve(std::move(client));
  }
  std::fputs("\nShutting down Corvane server...\n", stdout);
  std::fflush(stdout);
  slots.close();
  return {};
}

}  // namespace corvane
