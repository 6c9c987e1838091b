#include "base/interrupt.h"

#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cstring>

#include "base/descriptor.h"
#include "base/fork.h"

namespace corvane {

// Used again and again but never freed or closed, so that the signal handler can walk the list at any time.
struct InterruptWatch::Slot {
  Descriptor event;
  Slot* next;
  std::atomic<bool> watched = false;
  std::atomic<bool> on_main_thread = false;
};

namespace {

using Slot = InterruptWatch::Slot;

std::atomic<Slot*> first_slot = nullptr;
ForkSafeMutex& mutex = *new ForkSafeMutex;  // of those who begin and end watches
size_t watches = 0;
struct sigaction previous;  // written only while ours is not installed
std::atomic<pid_t> watching_process = 0;

void call_previous_handler(int signal, siginfo_t* info, void* context) {
  if (previous.sa_flags & SA_SIGINFO) {
    previous.sa_sigaction(signal, info, context);
  } else if (previous.sa_handler == SIG_DFL) {
    ::signal(signal, SIG_DFL);
    raise(signal);
  } else if (previous.sa_handler != SIG_IGN) {
    previous.sa_handler(signal);
  }
}

// Returns whether one of them belongs to the main thread.
bool notify_watches() {
  bool main_thread_answers = false;
  // A forked child has the handler and the descriptors, but no server.
  for (const Slot* slot = getpid() == watching_process ? first_slot.load() : nullptr; slot; slot = slot->next) {
    if (!slot->watched) continue;
    constexpr uint64_t kOnce = 1;
    std::ignore = write(slot->event.number(), &kOnce, sizeof kOnce);
    main_thread_answers |= slot->on_main_thread;
  }
  return main_thread_answers;
}

void handle_interrupt(int signal, siginfo_t* info, void* context) {
  const int saved_errno = errno;
  if (!notify_watches()) call_previous_handler(signal, info, context);
  errno = saved_errno;
}

bool is_installed() {
  struct sigaction present;
  return sigaction(SIGINT, nullptr, &present) == 0 && (present.sa_flags & SA_SIGINFO) &&
         present.sa_sigaction == handle_interrupt;
}

void install() {
  sigaction(SIGINT, nullptr, &previous);
  struct sigaction action = previous;  // with its flags: whether a signal ends a system call stays as it is
  action.sa_flags |= SA_SIGINFO;
  action.sa_sigaction = handle_interrupt;
  sigaction(SIGINT, &action, nullptr);
}

Result<Slot*> free_slot() {
  for (Slot* slot = first_slot; slot; slot = slot->next) {
    uint64_t earlier_signals;
    if (!slot->watched) return std::ignore = read(slot->event.number(), &earlier_signals, sizeof earlier_signals), slot;
  }
  Descriptor event([] { return eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK); });
  if (!event) return fail(ErrorKind::Other, std::strerror(errno));
  return first_slot = new Slot{std::move(event), first_slot};
}

}  // namespace

Result<InterruptWatch> InterruptWatch::begin() {
  const std::lock_guard lock(mutex);
  if (watching_process != getpid()) {  // a forked child has had its copies of the descriptors closed
    first_slot = nullptr;
    watches = 0;
  }
  Slot* const slot = TRY(free_slot());
  slot->on_main_thread = getpid() == gettid();
  slot->watched = true;
  watching_process = getpid();
  ++watches;
  if (!is_installed()) install();
  return InterruptWatch(slot);
}

InterruptWatch::~InterruptWatch() {
  if (!slot_) return;
  const std::lock_guard lock(mutex);
  slot_->watched = false;
  // Whoever has installed another handler since then keeps it.
  if (--watches == 0 && is_installed()) sigaction(SIGINT, &previous, nullptr);
}

void InterruptWatch::interrupt_all() { std::ignore = notify_watches(); }

int InterruptWatch::descriptor() const { return slot_->event.number(); }

void InterruptWatch::wait(FunctionRef<bool()> is_stopped) const {
  pollfd ready{descriptor(), POLLIN, 0};
  while (poll(&ready, 1, kLongestPoll) <= 0 && !is_stopped()) continue;
}

}  // namespace corvane
