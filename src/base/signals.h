// Signals are for the program around the engine. It may have blocked some of them around steps that belong together, or
// wait for them in one of its threads.
#pragma once

#include <pthread.h>
#include <signal.h>

namespace corvane {

// To be held by whoever starts a thread, here or in a library: the new one inherits what is blocked.
class BlockedSignals {
 public:
  BlockedSignals() {
    sigset_t signals;
    sigfillset(&signals);
    // Those that tell a thread of its own faults. Blocked, they would end the process without calling its handler.
    for (const int fault : {SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGSYS, SIGTRAP}) sigdelset(&signals, fault);
    pthread_sigmask(SIG_BLOCK, &signals, &before_);
  }
  BlockedSignals(const BlockedSignals&) = delete;
  ~BlockedSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

}  // namespace corvane
