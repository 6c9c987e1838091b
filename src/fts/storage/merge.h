// Makes one snapshot file of documents in memory and of those of an older file. Builds and compactions end here.
#pragma once

#include "fts/analyzer/tokenizer.h"
#include "fts/storage/shared_bitmap.h"
#include "fts/storage/snapshot.h"
#include "fts/storage/snapshot_writer.h"

namespace corvane {

// `base` may be null; of its documents those at the positions in `hidden` are left out. No id may come twice.
// Terms of `base` keep their ids, and new ones are numbered batch by batch.
Status write_merged(const FtsSnapshot* base, const SharedBitmap& hidden, std::span<const DocumentBatch> batches,
                    ByteSink sink);

}  // namespace corvane
