#include "fts/search/index_version.h"

#include "base/check.h"

namespace corvane {

void FtsIndex::Version::append(ChangeLayer::Writer& newest, const FtsWalRecord& record) {
  DCHECK(newest.size() == changes.back().records);
  // Only the last layer that knows the id can have a document of it that counts.
  const auto hide = [&](SharedBitmap& hidden, uint32_t document, uint32_t length) {
    if (hidden.contains(document)) return;
    hidden.add(document);
    --documents;
    tokens -= length;
  };
  bool known = false;
  if (const uint32_t found = newest.find(record.id, changes.back().hidden); found != ChangeLayer::kNone) {
    if (!newest.is_removal(found)) hide(changes.back().hidden, found, newest.length(found));
    known = true;
  }
  for (size_t i = changes.size() - 1; !known && i-- > 0;) {
    const ChangeLayer::Reader older(*changes[i].layer, changes[i].records);
    const uint32_t found = older.find(record.id, changes[i].hidden);
    if (found == ChangeLayer::kNone) continue;
    if (!older.is_removal(found)) hide(changes[i].hidden, found, older.lengths()[found]);
    known = true;
  }
  if (const TokenStore& stored = snapshot->documents(); !known) {
    if (const std::optional<uint32_t> found = stored.find(record.id)) hide(hidden, *found, stored.length(*found));
  }

  newest.append(record);
  const uint32_t number = changes.back().records++;
  if (record.removed) return;
  ++documents;
  tokens += newest.length(number);
}

void FtsIndex::Version::hide_others(const ChangeLayer::Writer& newest) {
  for (uint32_t& records = changes.back().records; records < newest.size(); ++records) {
    changes.back().hidden.add(records);
  }
}

}  // namespace corvane
