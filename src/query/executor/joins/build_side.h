// The side of a join that stays in memory.
#pragma once

#include "data/keys/row_keys.h"
#include "query/executor/joins/partner_search.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {

// What decides how its rows are listed.
struct ListRequest {
  std::span<const Expression> keys;
  PartnerRules rules;
  std::span<const Expression> probe_keys;  // none unless tests of them are wanted
};

// Its rows, and for each key the list of those that have it. Without keys there is one list, number 0, of all rows.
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

  // Whether list `i` is row `i` alone.
  bool lists_are_rows() const { return list_begins_.empty(); }
  // Positions for `row_at`.
  std::pair<uint32_t, uint32_t> list(uint32_t number) const {
    if (number == kNoKey) return {0, 0};
    return lists_are_rows() ? std::pair(number, number + 1) : std::pair(list_begins_[number], list_begins_[number + 1]);
  }
  uint32_t row_at(uint32_t position) const { return listed_rows_.empty() ? position : listed_rows_[position]; }

  const MaterializedColumn& column(int index) const { return columns_[index]; }
  // On average, of what gathering a row of all columns copies.
  size_t row_bytes() const { return row_bytes_; }

 private:
  explicit BuildSide(MemoryReservation reservation) : reservation_(std::move(reservation)) {}

  Status list_by_key(const Batches& batches, ListRequest request, QueryContext& context);
  Status list_rows(const std::vector<KeyBatch>& batches, QueryMemoryBudget& budget);
  // Lists the rows anew, as `rules` demand it. `numbers` are those of their keys; without keys there are none.
  Status list_for_search(PartnerRules rules, const Batches& batches, RowSpan numbers, QueryContext& context);

  MemoryReservation reservation_;
  size_t size_ = 0;
  size_t longest_list_ = 0;
  size_t row_bytes_ = 0;
  std::vector<MaterializedColumn> columns_;
  PartnerTests tests_;
  std::optional<RowKeys> keys_;
  Vector<uint32_t> list_begins_;
  RawVector<uint32_t> listed_rows_;
  std::optional<PartnerSearch> search_;
};

}  // namespace corvane
