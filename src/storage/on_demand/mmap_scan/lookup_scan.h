// The scan of a few rows by their ids.
#pragma once

#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {

// Goes straight to the rows whose ids the filter of `request` lists. `lookup` is that list and the rest of the filter.
SourcePtr lookup_scan(SnapshotPtr table, ScanRequest request, ScanPredicate::Lookup lookup);

}  // namespace corvane
