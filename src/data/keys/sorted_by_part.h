#pragma once

#include <array>
#include <numeric>
#include <span>

#include "data/keys/busy_allocator.h"

namespace corvane {

// Entries by the part of a table that they belong to, so that threads can fill the parts side by side. Those of one part
// keep their order.
template <class Entry, size_t kParts>
struct SortedByPart {
  SortedByPart() = default;
  // `for_each_entry(visit)` gives the entries, twice.
  SortedByPart(auto for_each_entry, auto part_of) {
    for_each_entry([&](const Entry& entry) { ++begins[part_of(entry) + 1]; });
    std::partial_sum(begins.begin(), begins.end(), begins.begin());
    entries.resize(begins.back());
    auto next = begins;
    for_each_entry([&, to = entries.data()](const Entry& entry) { to[next[part_of(entry)]++] = entry; });
  }

  size_t count(size_t part) const { return begins[part + 1] - begins[part]; }
  std::span<Entry> of(size_t part) { return std::span(entries).subspan(begins[part], count(part)); }

  RawVector<Entry> entries{busy_allocator<Entry>()};
  std::array<size_t, kParts + 1> begins{};
};

}  // namespace corvane
