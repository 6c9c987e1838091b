#include "storage/table/lock_file.h"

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

}  // namespace
}  // namespace corvane
