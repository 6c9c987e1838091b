// Builds the index of a whole table, on all cores.
//
//   FtsIndexBuilder builder;
//   parallel_for(pieces, [&](size_t piece) { … builder.add(piece, ids, {titles, bodies}) … });
//   TRY(builder.write([&](Bytes bytes) { return file.write(bytes); }));
#pragma once

#include <map>

#include "fts/analyzer/tokenizer.h"
#include "fts/storage/snapshot.h"
#include "fts/storage/snapshot_writer.h"

namespace corvane {

class FtsIndexBuilder {
 public:
  // Row i is the document `ids[i]` with the fields `columns[0][i]`, `columns[1][i]`, …; "" for NULL. Threads may add to
  // different pieces at once. Rows are numbered by piece, then in order of addition; ids need not ascend, but no id may
  // come twice. The texts are not kept.
  Status add(size_t piece, std::span<const uint64_t> ids, std::span<const std::span<const std::string_view>> columns);

  // What the added documents take up until they are written, roughly. Not to be called beside `add`.
  uint64_t held_bytes() const;

  // Writes the snapshot file (`snapshot.h`) of all documents, with those of `base`; works in parallel. After it the
  // builder is empty, so that more documents than memory holds are written in rounds.
  Status write(ByteSink sink, const FtsSnapshot* base = nullptr);
  // The same bytes in a buffer, for an in-memory database.
  Result<BufferPtr> to_buffer() {
    return write_to_buffer([this](ByteSink sink) { return write(sink); });
  }

 private:
  std::mutex mutex_;                                     // for the map, not for its batches
  std::map<size_t, std::vector<DocumentBatch>> pieces_;  // a new batch begins where a dictionary would grow too long
};

}  // namespace corvane
