// By what processes tell one life of a table, and one state of several tables, from another: `<table>.corv.life`.
//
//    0  u64  number           random, from CREATE TABLE
//    8  u64  dropped_columns  how many columns the table has lost
//   16  u64  guard            odd while a write is under way that only a replay could finish for its writer
//   24  u64  token            random, from the table's last COMMIT over several tables
//
// The holder of the table's lock writes it in place. It is never synced: after a power cut, the log alone tells of a
// guarded write. What is missing reads as zeros. DROP TABLE removes the file.
#pragma once

#include "storage/on_demand/snapshot/file_state.h"

namespace corvane {

struct TableLife {
  uint64_t number = 0;
  uint64_t dropped_columns = 0;
  uint64_t guard = 0;
  uint64_t token = 0;

  bool is_guarded() const { return guard % 2 == 1; }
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
};

Status remove_life_file(const Path& table);

// Never 0.
uint64_t random_token();

}  // namespace corvane
