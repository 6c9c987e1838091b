// Lets the n-th change to the file system fail or end the process, or keeps a trace of all.
#include <nanobind/stl/tuple.h>
#include <nanobind/stl/vector.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>

#include "base/file.h"
#include "testing.h"

namespace corvane {
namespace {

constexpr int kKilledExitCode = 77;

std::atomic<int64_t> countdown;
bool stays_broken;

struct Traced {
  FileChange::Kind kind;
  std::string path, target, bytes;
  uint64_t offset, size;
};
std::mutex trace_mutex;
std::vector<Traced> trace;

int kill_hook(const FileChange&) {
  if (countdown-- == 0) _exit(kKilledExitCode);
  return 0;
}

// The process goes on when another sends it SIGCONT.
void stop_in_turn() {
  if (countdown >= 0 && countdown-- == 0) raise(SIGSTOP);
}

int stop_hook(const FileChange&) { return stop_in_turn(), 0; }
std::atomic<bool> stops_at_maps = false;

int fail_hook(const FileChange& change) {
  using enum FileChange::Kind;
  if (stays_broken && (change.kind == Remove || change.kind == Resize || change.kind == PunchHole)) {
    // With a table file goes enough for all that may follow.
    if (countdown < 0 && change.kind == Remove && change.path.extension() == ".corv") stays_broken = false;
    return 0;
  }
  const int64_t left = countdown--;
  return left == 0 || (left < 0 && stays_broken) ? ENOSPC : 0;
}

int trace_hook(const FileChange& change) {
  std::string bytes(as_text(change.bytes));
  if (change.kind == FileChange::Kind::Sync) {
    // A mapped file has changed without a trace. Those are small.
    constexpr uint64_t kLongestMapped = 1 << 16;
    const auto stamp = stamp_of(change.path);
    if (stamp && *stamp && (*stamp)->size <= kLongestMapped) {
      if (const auto content = read_file(change.path); content && *content) bytes = (**content)->ToString();
    }
  }
  const std::lock_guard lock(trace_mutex);
  trace.push_back({change.kind, change.path, change.target ? *change.target : Path(), std::move(bytes), change.offset,
                   change.size});
  return 0;
}

nb::list take_trace() {
  constexpr const char* kKinds[] = {"create", "write",          "resize", "punch_hole", "write_out",
                                    "sync",   "sync_directory", "rename", "remove",     "make_directory"};
  set_file_hook(nullptr);
  nb::list changes;
  for (const Traced& change : std::exchange(trace, {})) {
    changes.append(nb::make_tuple(kKinds[std::to_underlying(change.kind)], change.path, change.target, change.offset,
                                  change.size, nb::bytes(change.bytes.data(), change.bytes.size())));
  }
  return changes;
}

const TestingFunctions file_faults_functions([](nb::module_& module) {
  module.attr("KILLED") = kKilledExitCode;
  module.def(
      "kill_at", [](int64_t n) { countdown = n, set_file_hook(kill_hook); },
      "Ends the process with the code KILLED before change n, counted from 0.");
  module.def(
      "fail_at", [](int64_t n, bool full_disk) { countdown = n, stays_broken = full_disk, set_file_hook(fail_hook); },
      nb::arg("n"), nb::arg("full_disk") = false,
      "Lets change n fail; on a full disk all later ones too, but for those that give space back.");
  module.def(
      "stop_at", [](int64_t n) { countdown = n, stops_at_maps = true, set_file_hook(stop_hook); },
      "Stops the process once, before change n. Maps of files count as changes here, so that readers stop too.");
  module.def(
      "end_faults", [] { return set_file_hook(nullptr), stops_at_maps = false, countdown < 0; },
      "Says whether the fault was reached.");
  module.def("begin_trace", [] { set_file_hook(trace_hook); });
  module.def(
      "take_trace", take_trace,
      "Ends the trace: a list of (kind, path, target, offset, size, bytes). Those of a sync are the whole content of a "
      "small file.");
});

}  // namespace

void pass_map() {
  if (stops_at_maps) stop_in_turn();
}

}  // namespace corvane

// For the maps of this module alone.
extern "C" [[gnu::visibility("hidden")]] void* mmap(void* place, size_t size, int access, int flags, int file,
                                                    off_t offset) noexcept {
  if (file >= 0) corvane::pass_map();
  return reinterpret_cast<void*>(syscall(SYS_mmap, place, size, access, flags, file, offset));
}
