// Changes to one table that are not written yet.
#pragma once

#include <map>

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
  size_t size() const { return stages_.empty() ? 0 : stages_.back().end; }

  // The new rows get ids that only hold within the list, or keep those from `first_id` on, if these are given for all.
  Status add(RowChanges changes, std::optional<RowId> first_id = std::nullopt);

  // The list can be truncated to its present length for as long as the answer is kept, and to nothing at any time.
  std::shared_ptr<const KeyedTable> remember();
  void truncate(size_t size);
  // The latest answer of `remember` that is still kept, or null.
  std::shared_ptr<const KeyedTable> last_remembered() const;

  // All of them as one change to the base: those to the list's own rows are folded into these.
  Result<RowChanges> net() const;

  // These changes over a later state of the table, in which all stored rows that they name still live. The states that
  // were remembered become those of the new list.
  Result<ChangeList> rebased(KeyedTable base, ColumnRename rename) const;

 private:
  struct IdRange {
    RowId first, end;
  };

  // The cells that some changes in turn have written. Their values are in the state that the last one has left: arrays
  // of each statement's own would take far more memory than single cells.
  //
  // When memory runs out while some are added, too many cells may be listed, which does no harm: they get the values
  // that they have. Deleted rows are listed all or not at all.
  class Written {
   public:
    void add(const RowChanges& changes, RowId first_id);
    void add(const Written& later);
    // As one change that leads to `state`.
    Result<RowChanges> changes_in(const TableSnapshot& state, bool keep_ids) const;

   private:
    bool is_new(RowId id) const;
    void add_new(IdRange rows);
    void add_stored(std::span<const RowId> ids, RowIds& known) const;
    void add_changed(const ColumnPositions& columns, std::span<const RowId> ids);
    Status add_new_rows(RowChanges& net, const TableSnapshot& state, bool keep_ids) const;
    Result<std::vector<CellChanges>> changed_cells(const TableSnapshot& state, const RowIds& deleted) const;

    std::vector<IdRange> new_rows_;  // ascending; some may be deleted again
    // Of rows that were there before.
    RowIds deleted_;
    std::map<ColumnPositions, RowIds> changed_;  // an id may stand there repeatedly
  };

  // Changes that are only ever undone together.
  struct Stage {
    Written written;
    size_t end;                       // the length of the list behind it
    std::weak_ptr<KeyedTable> after;  // as `remember` returned it
  };

  struct OnlyChange {
    RowChanges changes;
    RowId first_id;
  };

  void join_last_stages();

  KeyedTable base_;
  KeyedTable laid_;
  std::vector<Stage> stages_;
  std::optional<OnlyChange> only_;  // as long as there is one, which may be large, it is kept as it came
  bool keeps_ids_ = false;
};

// Changes that were converted for `from`, for the columns that `to` has. Fails when a value has lost its column, unless
// that is the one which `rename` drops.
Result<RowChanges> conform(RowChanges changes, const TableSnapshot& from, const TableSnapshot& to,
                           ColumnRename rename = {});

}  // namespace corvane
