#pragma once

#include "storage/table/table_upkeep.h"

namespace corvane {

// Replays the log before any other write, and keeps the text index and the key indexes in step.
const TableUpkeep& table_upkeep();

}  // namespace corvane
