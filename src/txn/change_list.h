// Changes to one table that are not written yet.
#pragma once

#include "storage/index/keyed_table.h"

namespace corvane {

struct ColumnRename {
  std::optional<std::string_view> from = {}, to = {};  // without `from` none, without `to` the column was dropped
  std::string_view operator()(std::string_view name) const { return to && name == from ? *to : name; }
  bool drops(std::string_view name) const { return !to && name == from; }
};

// Each change is made to the state that those before it have left.
class ChangeList {
 public:
  explicit ChangeList(KeyedTable base) : base_(base), laid_(std::move(base)) {}

  const KeyedTable& base() const { return base_; }
  // The base with all changes laid over it.
  const KeyedTable& laid() const { return laid_; }
  size_t size() const { return entries_.empty() ? 0 : entries_.back().end; }

  // The new rows get ids that only hold within the list, or keep those from `first_id` on, if these are given for all.
  Status add(RowChanges changes, std::optional<RowId> first_id = std::nullopt);

  // From now on the list can be truncated to its present length. That is cheap while the answer is kept.
  std::shared_ptr<const KeyedTable> remember();
  Status truncate(size_t size);
  // The latest answer of `remember` that is still kept, or null.
  std::shared_ptr<const KeyedTable> last_remembered() const;

  // All of them as one change to the base: those to the list's own rows are folded into these.
  Result<RowChanges> net() const;

  // These changes over a later state of the table, in which all stored rows that they name still live.
  Result<ChangeList> rebased(KeyedTable base, ColumnRename rename) const;

 private:
  // One change, or several that have only inserted: an array for each cell would take far more than the cell.
  struct Entry {
    RowChanges changes;
    RowId first_id;
    bool keeps_ids;
    size_t end;                             // the length of the list behind it
    size_t settled = 0;                     // how many of its batches stay as they are
    bool is_remembered = false;             // so nothing may be added to it
    std::weak_ptr<const KeyedTable> after;  // as `remember` returned it
  };

  struct IdRange {
    RowId first, end;
  };

  // Whether `entry` can become a part of the last one.
  bool continues_last(const Entry& entry) const;
  void note_own_ids(const Entry& entry);
  bool is_own(RowId id) const;
  Status add_net_new_rows(RowChanges& net) const;
  Result<std::vector<CellChanges>> net_changed_cells(const RowIds& deleted) const;

  KeyedTable base_;
  KeyedTable laid_;
  std::vector<Entry> entries_;
  std::vector<IdRange> own_ids_;  // of the new rows, ascending
};

// Changes that were converted for `from`, for the columns that `to` has. Fails when a value has lost its column, unless
// that is the one which `rename` drops.
Result<RowChanges> conform(RowChanges changes, const TableSnapshot& from, const TableSnapshot& to,
                           ColumnRename rename = {});

}  // namespace corvane
