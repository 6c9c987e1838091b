// What it costs to open a row group.
#pragma once

#include "storage/on_demand/format/row_group.h"

namespace corvane {

// The memory that the whole body of a compressed row group takes; 0 for one that is read in the map. Looks at no more
// than its first bytes.
uint64_t unpacked_size(const RowGroup& group);

}  // namespace corvane
