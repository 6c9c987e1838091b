// By what processes tell one life of a table, and one state of several tables, from another: `<table>.corv.life`.
//
//    0  u64  number           random, from CREATE TABLE
//    8  u32  dropped_columns  how many columns the table has lost
//   12  u32  columns_before   how many it had before it lost one more that is not counted yet; 0 if there is none
//   16  u64  guard            odd while a write is under way that only a replay could finish for its writer
//   24  u64  token            random, from the table's last COMMIT over several tables
//   32  u32 for each dropped column, in order: the place that it had
//
// The holder of the table's lock writes it in place. It is never synced: after a power cut, the log alone tells of a
// guarded write. What is missing reads as zeros. DROP TABLE removes the file.
//
// It is locked with the lock file.
#pragma once

#include "storage/on_demand/snapshot/file_state.h"

namespace corvane {

struct TableLife {
  uint64_t number = 0;
  uint32_t dropped_columns = 0;
  uint32_t columns_before = 0;
  uint64_t guard = 0;
  uint64_t token = 0;

  bool is_guarded() const { return guard % 2 == 1; }
  // Of a table that has `columns` now: as long as a loss is not counted, nothing else can have changed them.
  uint32_t dropped_columns_at(size_t columns) const { return dropped_columns + (columns < columns_before); }
  bool operator==(const TableLife&) const = default;
};

// The file and what it said.
struct LifeFile {
  HeldFilePtr file;  // null when there is none
  TableLife life;

  // What the file of `table` says now. It is not opened anew where it is still that of `known`.
  static Result<LifeFile> read(const Path& table, const LifeFile& known);

  // Under the table's lock. Creates the file if it is missing.
  Status write(const Path& table, const TableLife& next);
  // The place of the column that is dropped next.
  Status write_next_place(uint32_t place) const;
};

// The places that the columns numbered [first, end) of all dropped ones had, each before its loss.
Result<std::vector<uint32_t>> places_of_dropped_columns(const Path& table, uint32_t first, uint32_t end);

Path life_path(const Path& table);

// Never 0.
uint64_t random_token();

}  // namespace corvane
