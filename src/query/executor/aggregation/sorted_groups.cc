#include "query/executor/aggregation/sorted_groups.h"

namespace corvane {
namespace {

// Whether the last of some groups has the same key as the first of the next ones. If they are coded differently, it may
// say no.
Result<bool> goes_on(const CutRows& one, const CutRows& next, size_t keys) {
  for (size_t key = 0; key < keys; ++key) {
    const ArrayPtr last = TRY(plain(one.further_heads[key]->Slice(one.rows - 1, 1)));
    if (!last->RangeEquals(0, 1, 0, *TRY(plain(next.further_heads[key]->Slice(0, 1))))) return false;
  }
  return true;
}

}  // namespace

std::optional<SortedGroups> SortedGroups::follow(const arrow::ArrayVector& heads, size_t keys) {
  for (size_t key = 0; key < keys; ++key) {
    if (ascends(*heads[key])) return SortedGroups(key, keys);
  }
  return std::nullopt;
}

Result<bool> SortedGroups::add(std::span<CutRows> batches) {
  const CutRows* last = batches_.empty() ? nullptr : &batches_.back();
  for (const CutRows& batch : batches) {
    if (!batch.are_groups) return false;
    const auto number = [&](const CutRows& groups, size_t row) {
      return values_of<int64_t>(*groups.further_heads[key_])[row];
    };
    if (last && number(*last, last->rows - 1) >= number(batch, 0) && !TRY(goes_on(*last, batch, keys_))) return false;
    last = &batch;
  }
  std::ranges::move(batches, std::back_inserter(batches_));
  return true;
}

Status SortedGroups::finish() {
  size_t groups = 0;
  const CutRows* last = nullptr;  // with a group of its own
  for (const CutRows& batch : batches_) {
    const bool continues = last && TRY(goes_on(*last, batch, keys_));
    for (size_t call = 0; continues && call < batch.partial.size(); ++call) {
      const uint32_t group = last->rows - 1, first = 0;
      TRY(last->partial[call]->merge(*batch.partial[call], {&group, 1}, &first));
    }
    groups += batch.rows - continues;
    ends_.push_back(groups);
    if (!continues || batch.rows > 1) last = &batch;
  }
  return {};
}

// Brings together what `values_of(batch, first, count)` returns for the groups of each batch.
Result<ArrayPtr> SortedGroups::gather(size_t begin, size_t end, auto values_of) const {
  arrow::ArrayVector pieces;
  for (size_t i = std::ranges::upper_bound(ends_, begin) - ends_.begin(); begin < end; ++i) {
    const size_t next = std::min(end, ends_[i]);
    if (next == begin) continue;  // its only group went on with the one before
    pieces.push_back(TRY(values_of(batches_[i], begin + batches_[i].rows - ends_[i], next - begin)));
    begin = next;
  }
  return concatenate(logical_type(pieces[0]->type()), pieces);
}

Result<arrow::ArrayVector> SortedGroups::heads(size_t begin, size_t end) const {
  arrow::ArrayVector heads;
  for (size_t head = 0; head < batches_[0].further_heads.size(); ++head) {
    heads.push_back(TRY(gather(begin, end, [&](const CutRows& batch, size_t first, size_t count) -> Result<ArrayPtr> {
      return batch.further_heads[head]->Slice(first, count);
    })));
  }
  return heads;
}

Result<ArrayPtr> SortedGroups::results(size_t state, size_t call, size_t begin, size_t end) const {
  return gather(begin, end, [&](const CutRows& batch, size_t first, size_t count) {
    return batch.partial[state]->finish(call, first, first + count);
  });
}

}  // namespace corvane
