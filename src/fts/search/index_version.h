// What an `FtsIndex` consists of.
#pragma once

#include "fts/search/change_layer.h"
#include "fts/search/index.h"

namespace corvane {

// Immutable once an index has it. Layer 0 is the snapshot file, the later ones are changes.
struct FtsIndex::Version {
  struct Changes {
    std::shared_ptr<ChangeLayer> layer;
    uint32_t records;     // those that count
    SharedBitmap hidden;  // of them, those that a later one replaces or removes, or that other versions have added
  };

  size_t layer_count() const { return changes.size() + 1; }
  std::unique_ptr<LayerReader> read(size_t layer) const {
    if (layer == 0) return std::make_unique<SnapshotReader>(*snapshot);
    return std::make_unique<ChangeLayer::Reader>(*changes[layer - 1].layer, changes[layer - 1].records);
  }
  const SharedBitmap& hidden_in(size_t layer) const { return layer == 0 ? hidden : changes[layer - 1].hidden; }

  // `add_layer` and `append` are for a version that no index has yet.
  void add_layer() { changes.push_back({.layer = std::make_shared<ChangeLayer>(), .records = 0}); }
  // `newest` writes the last layer, and has no record behind those that count.
  void append(ChangeLayer::Writer& newest, const FtsWalRecord& record);
  // So that `newest` can go on behind the records that others have added to the last layer.
  void hide_others(const ChangeLayer::Writer& newest);

  FtsSnapshotPtr snapshot;
  SharedBitmap hidden;  // positions of documents that a change replaces or removes
  std::vector<Changes> changes;
  std::shared_ptr<const Version> trunk;  // on which `branch` was called
  size_t first_own_layer = SIZE_MAX;     // from there on only the transaction that has called `branch` adds documents
  uint64_t documents = 0;
  uint64_t tokens = 0;  // without those between fields
};

}  // namespace corvane
