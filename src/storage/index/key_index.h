// From keys to the rows that hold them. It serves UNIQUE columns, foreign keys, and hash and B-tree indexes alike.
#pragma once

#include "data/stream/batch_source.h"
#include "storage/index/key_list.h"

namespace corvane {

// How much memory a list of an index may take.
uint64_t most_bytes_of_list();
inline bool is_too_long(const KeyList& entries) { return entries.bytes_in_memory() > most_bytes_of_list(); }

// Immutable: a few sorted runs, each several times as long as the next. A change adds a run and merges the short ones,
// so the next index shares the long runs with this one and costs about what has changed. Runs that are too long for
// memory lie in files without names in the folder of the table, and stay as they are.
class KeyIndex {
 public:
  explicit KeyIndex(Path table) : table_(std::move(table)) {}

  // Adds rows that no entry names yet.
  Status add(KeyList entries);
  // This index without the rows `leaving`, and then with `entering`. Both are sorted.
  KeyIndex with(RowIds leaving, KeyList entering) const;

  // Calls `visit` with all entries by key, and those of one key by id, until it says `Stop`.
  Status for_each(FunctionRef<Result<Flow>(Key, RowId)> visit) const;

  // Calls `found` with the entries from `first` on whose key is `wanted`; the first key that is not ends the search.
  // They come in no order.
  void visit(Key first, FunctionRef<bool(Key)> wanted, FunctionRef<void(Key, RowId)> found) const;

  // The lowest id among the rows that hold `key`, those in the sorted list `except` aside.
  std::optional<RowId> find(Key key, std::span<const RowId> except = {}) const;

  // The greatest key, the rows in the sorted list `except` aside.
  std::optional<Key> last(std::span<const RowId> except = {}) const;

 private:
  struct Run {
    RowIds superseded;  // sorted; the entries of these rows in earlier runs count no longer
    KeyList entries;
    size_t weight() const { return superseded.size() + entries.size(); }
  };

  static Run merged(const Run& earlier, const Run& later, bool is_first);
  bool counts(size_t run, RowId id) const;
  void push(Run run);

  Path table_;
  std::vector<std::shared_ptr<const Run>> runs_;
};

}  // namespace corvane
