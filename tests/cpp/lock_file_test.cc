#include "storage/table/lock_file.h"

#include <thread>

#include "storage/table_paths.h"
#include "testing.h"

namespace corvane {
namespace {

TEST_CASE("nobody waits for a write that showed when its writer was killed") {
  const TemporaryDirectory directory;
  const Path table = directory.path / "t.corv";
  TableFileLock lock(table);
  must(lock.begin_to_show());
  must(lock.raise_epoch());
  const uint64_t numbers[] = {lock.epoch(), lock.next_row_id(), kUnknownMoment};
  const File file = must(File::open(with_suffix(table, suffix::kLock), OpenMode::Write));
  must(file.write_at(0, {reinterpret_cast<const uint8_t*>(numbers), sizeof numbers}));
  REQUIRE(lock.is_about_to_show());

  must(lock.note_unfinished());
  CHECK(!lock.is_about_to_show());
  CHECK(!lock.epoch_to_come());
}

TEST_CASE("two who write without pause take turns") {
  constexpr int kTurns = 5;
  constexpr std::chrono::seconds kPatience(10);
  const TemporaryDirectory directory;
  std::atomic<int> at_work = 2;
  const auto write = [&] {
    TableFileLock lock(directory.path / "t.corv");
    uint64_t own_last = 0;
    for (int turns = 0; at_work > 0;) {
      must(lock.lock(kPatience));
      if (lock.epoch() != own_last && ++turns == kTurns) --at_work;
      must(lock.raise_epoch());
      own_last = lock.epoch();
      lock.unlock();
    }
  };
  std::thread other(write);
  write();
  other.join();
}

}  // namespace
}  // namespace corvane
