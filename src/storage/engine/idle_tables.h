#pragma once

namespace corvane {

// From the first call on, a thread of the process lets go of table files that others have replaced or removed, also while
// no query runs: an open file keeps its room on disk.
void watch_idle_tables();

}  // namespace corvane
