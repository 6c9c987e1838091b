#include "fts/storage/index_builder.h"

#include "fts/storage/merge.h"

namespace corvane {

Status FtsIndexBuilder::add(size_t piece, std::span<const uint64_t> ids,
                            std::span<const std::span<const std::string_view>> columns) {
  std::vector<DocumentBatch>* batches;
  {
    const std::lock_guard lock(mutex_);
    batches = &pieces_[piece];
  }
  uint64_t new_bytes = 0;
  for (const std::span<const std::string_view> column : columns) {
    for (const std::string_view text : column) new_bytes += text.size();
  }
  if (batches->empty()) batches->emplace_back().expect_text(new_bytes);
  Tokenizer tokenizer;
  std::vector<std::string_view> fields(columns.size());
  for (size_t row = 0; row < ids.size(); ++row) {
    size_t text_bytes = 0;
    for (size_t column = 0; column < columns.size(); ++column) {
      fields[column] = columns[column][row];
      text_bytes += fields[column].size();
    }
    // One that no batch has room for gets as much of it as there is.
    const bool is_full = batches->back().size() > 0 && !batches->back().has_room_for(text_bytes);
    if (is_full) batches->emplace_back();
    tokenizer.add_document(batches->back(), ids[row], fields);
  }
  return {};
}

uint64_t FtsIndexBuilder::held_bytes() const {
  uint64_t bytes = 0;
  for (const auto& [piece, batches] : pieces_) {
    for (const DocumentBatch& batch : batches) bytes += batch.held_bytes();
  }
  return bytes;
}

Status FtsIndexBuilder::write(ByteSink sink, const FtsSnapshot* base) {
  std::vector<DocumentBatch> batches;
  for (auto& [piece, of_piece] : pieces_) std::ranges::move(of_piece, std::back_inserter(batches));
  pieces_.clear();
  return write_merged(base, {}, batches, sink);
}

}  // namespace corvane
