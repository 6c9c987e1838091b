// The side of a join that stays in memory.
#pragma once

#include "data/keys/row_lists.h"
#include "query/executor/joins/distinct_sorter.h"
#include "query/executor/joins/partner_search.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {

// What decides how its rows are listed.
struct ListRequest {
  std::span<const Expression> keys;
  PartnerRules rules;
  std::span<const Expression> probe_keys;  // none unless tests of them are wanted
};

// Its rows, and for each key the list of those that have it (see `RowLists`). Without keys there is one list, number 0,
// of all rows.
class BuildSide {
 public:
  // Keeps only `columns` of the batches, at their positions. `reservation` has been charged for the batches.
  static Result<std::unique_ptr<BuildSide>> build(const SchemaPtr& schema, Batches batches, ListRequest request,
                                                  std::span<const int> columns, MemoryReservation reservation,
                                                  QueryContext& context);

  size_t size() const { return size_; }
  size_t longest_list() const { return longest_list_; }
  // Of the keys of the probe side.
  const PartnerTests& tests() const { return tests_; }

  // For each of `rows` rows of the other side, given its keys, the number of its list or `kNoKey`.
  Result<Selection> find(const arrow::ArrayVector& keys, size_t rows) const;

  // Whether the rules of the request have been kept. Where all lists are short, they are not worth it.
  bool keeps_rules() const { return search_.has_value(); }
  // If so, the partners of each row of `probe`, which has found its list.
  Result<std::vector<Partners>> partners(const Selection& lists, const BatchPtr& probe) const;
  // Writes the build rows of partners from `position` on, up to `room`, and says how many. Moves `position` behind
  // them.
  size_t copy_partners(const Partners& partners, uint32_t& position, size_t room, uint32_t* rows) const;
  // The build rows of all partners, ascending, where rules are kept.
  void copy_in_order(const Partners& partners, DistinctSorter& sorter, Selection& rows) const;

  // Whether a list below `kManyRows` is that row alone.
  bool lists_are_rows() const { return lists_ && !search_; }
  // Positions in the lists, where no rules are kept.
  std::pair<uint32_t, uint32_t> positions(uint32_t list) const {
    if (list == kNoKey) return {0, 0};
    return lists_ ? lists_->positions(list) : std::pair(0u, static_cast<uint32_t>(size_));
  }

  const MaterializedColumn& column(int index) const { return columns_[index]; }
  // On average, of what gathering a row of all columns copies.
  size_t row_bytes() const { return row_bytes_; }

 private:
  explicit BuildSide(MemoryReservation reservation) : reservation_(std::move(reservation)) {}

  Status list_by_key(const Batches& batches, ListRequest request, QueryContext& context);
  // Lists the rows anew, as `rules` demand it.
  Status list_for_search(PartnerRules rules, const Batches& batches, QueryContext& context);
  uint32_t row_at(uint32_t position) const {
    if (search_) position = searched_[position];
    return lists_ ? lists_->row_at(position) : position;
  }
  // Like `copy_partners`, but writes what `number_at` gives for the position of each partner.
  size_t copy(const Partners& partners, uint32_t& position, size_t room, uint32_t* numbers, auto number_at) const;

  MemoryReservation reservation_;
  size_t size_ = 0;
  size_t longest_list_ = 0;
  size_t row_bytes_ = 0;
  std::vector<MaterializedColumn> columns_;
  PartnerTests tests_;
  std::optional<RowLists> lists_;
  std::optional<PartnerSearch> search_;
  // The lists of the search, one after the other. A row stands for itself, or where lists are long, is its position in
  // `lists_`: those of one key lie close together there, and ascend with their rows.
  RawVector<uint32_t> searched_;
  Vector<uint32_t> list_begins_;  // there, by the first row of the build side that has the key
};

}  // namespace corvane
