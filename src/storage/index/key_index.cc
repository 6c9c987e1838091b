#include "storage/index/key_index.h"

#include "base/caught.h"
#include "base/check.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr size_t kRunRatio = 4;

bool holds(std::span<const RowId> sorted, RowId id) { return std::ranges::binary_search(sorted, id); }

}  // namespace

KeyIndex::Run KeyIndex::merged(const Run& earlier, const Run& later, bool is_first) {
  Run run;
  if (!is_first) std::ranges::set_union(earlier.superseded, later.superseded, std::back_inserter(run.superseded));
  const KeyList &older = earlier.entries, &newer = later.entries;
  run.entries.reserve(older.size() + newer.size());
  size_t next = 0;
  for (size_t position = 0; position < older.size(); ++position) {
    const std::pair entry(older.key(position), older.id(position));
    if (holds(later.superseded, entry.second)) continue;
    for (; next < newer.size() && std::pair(newer.key(next), newer.id(next)) < entry; ++next) {
      run.entries.add(newer.key(next), newer.id(next));
    }
    run.entries.add(entry.first, entry.second);
  }
  for (; next < newer.size(); ++next) run.entries.add(newer.key(next), newer.id(next));
  return run;
}

uint64_t most_bytes_of_list() {
  constexpr uint64_t kShareOfBudget = 4;
  const uint64_t budget = query_memory_limit_from_env();
  return budget == 0 ? UINT64_MAX : crossover(budget) / kShareOfBudget;
}

Status KeyIndex::add(KeyList entries) {
  TRY(entries.sort());
  if (entries.size() > 0) push({{}, std::move(entries)});
  return {};
}

void KeyIndex::push(Run run) {
  // Where no file can be written, the run stays in memory.
  if (is_too_long(run.entries) && !is_memory_path(table_)) {
    std::ignore = caught([&] { return run.entries.move_to_file(table_); });
  }
  runs_.push_back(std::make_shared<const Run>(std::move(run)));
}

KeyIndex KeyIndex::with(RowIds leaving, KeyList entering) const {
  DCHECK(std::ranges::is_sorted(leaving));
  DCHECK(entering.is_sorted());
  KeyIndex next = *this;
  Run run{std::move(leaving), std::move(entering)};
  if (run.weight() == 0) return next;
  const auto can_merge = [&](const Run& earlier) {
    return run.weight() * kRunRatio > earlier.weight() && !earlier.entries.is_in_file();
  };
  while (!next.runs_.empty() && can_merge(*next.runs_.back())) {
    run = merged(*next.runs_.back(), run, next.runs_.size() == 1);
    next.runs_.pop_back();
  }
  next.push(std::move(run));
  return next;
}

bool KeyIndex::counts(size_t run, RowId id) const {
  return std::none_of(runs_.begin() + run + 1, runs_.end(),
                      [&](const auto& later) { return holds(later->superseded, id); });
}

Status KeyIndex::for_each(FunctionRef<Result<Flow>(Key, RowId)> visit) const {
  struct Cursor {
    Key key;
    RowId id;
    size_t run, next;
  };
  const auto is_later = [](const Cursor& a, const Cursor& b) { return std::tie(a.key, a.id) > std::tie(b.key, b.id); };
  std::vector<Cursor> heads;  // a heap with the first entry at the front
  const auto advance = [&](size_t run, size_t next) {
    const KeyList& entries = runs_[run]->entries;
    entries.pass(next);
    while (next < entries.size() && !counts(run, entries.id(next))) ++next;
    if (next == entries.size()) return;
    heads.push_back({entries.key(next), entries.id(next), run, next + 1});
    std::ranges::push_heap(heads, is_later);
  };
  for (size_t run = 0; run < runs_.size(); ++run) advance(run, 0);
  while (!heads.empty()) {
    if (heads.size() > 1) std::ranges::pop_heap(heads, is_later);
    const Cursor first = heads.back();
    heads.pop_back();
    if (TRY(visit(first.key, first.id)) == Flow::Stop) return {};
    advance(first.run, first.next);
  }
  return {};
}

void KeyIndex::visit(Key first, FunctionRef<bool(Key)> wanted, FunctionRef<void(Key, RowId)> found) const {
  for (size_t run = 0; run < runs_.size(); ++run) {
    const KeyList& entries = runs_[run]->entries;
    for (size_t at = entries.lower_bound(first); at < entries.size() && wanted(entries.key(at)); ++at) {
      if (counts(run, entries.id(at))) found(entries.key(at), entries.id(at));
    }
  }
}

std::optional<RowId> KeyIndex::find(Key key, std::span<const RowId> except) const {
  std::optional<RowId> lowest;
  for (size_t run = 0; run < runs_.size(); ++run) {
    const KeyList& entries = runs_[run]->entries;
    for (size_t at = entries.lower_bound(key); at < entries.size() && entries.key(at) == key; ++at) {
      const RowId id = entries.id(at);
      if (!counts(run, id) || holds(except, id)) continue;
      lowest = std::min(id, lowest.value_or(id));
      break;
    }
  }
  return lowest;
}

std::optional<Key> KeyIndex::last(std::span<const RowId> except) const {
  std::optional<Key> greatest;
  for (size_t run = 0; run < runs_.size(); ++run) {
    const KeyList& entries = runs_[run]->entries;
    for (size_t at = entries.size(); at-- > 0 && entries.key(at) > greatest;) {
      if (counts(run, entries.id(at)) && !holds(except, entries.id(at))) greatest = entries.key(at);
    }
  }
  return greatest;
}

}  // namespace corvane
