// Scans that leave nothing out.
#pragma once

#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {

// What a source reads that gives some columns of all rows of a table; nothing for any other.
struct WholeTable {
  SnapshotPtr table;
  std::vector<int> columns;
};
std::optional<WholeTable> as_whole_table(const BatchSource& source);

}  // namespace corvane
