// How the rows of a join's probe side find their partners by comparison. The lists of the build side stand in the order
// of the value that is compared, so partners stand side by side:
//
//   ranges r JOIN events e ON e.at BETWEEN r.low AND r.high AND e.size > r.least
//
//   a list, by `at`      position   0    1    2    3    4        For the range from 4 to 8, partners can stand at the
//                        at         3    5    5    8    9        positions 1 to 3. Where `least` is 50, they have a
//                        size      70   20   90   80   10        mark, which is the rank of `size`, from 2 on: 2 and 3.
//                        mark       2    1    4    3    0
#pragma once

#include "query/executor/joins/join.h"
#include "query/executor/joins/ranked_values.h"

namespace corvane {

// `build <comparison> probe`, each side over the batches of its own. An equality is here where it is no key, since an
// earlier condition may keep it from failing.
struct JoinBound {
  Expression build;
  Comparison comparison;
  Expression probe;
  bool is_hint;  // the condition is tested again on the pairs: where a value of the probe side fails, it bounds nothing
};

struct PartnerRules {
  std::vector<JoinBound> bounds;  // on at most two values of the build side
  std::vector<SortKey> order;     // of the build side; as in `Join`
  RowBound most;

  bool empty() const { return bounds.empty() && order.empty() && !most; }
};

// Of one row of the probe side.
struct Partners {
  uint32_t begin = 0, end = 0;                     // positions in the lists of the build side
  uint32_t first_mark = 0, end_mark = UINT32_MAX;  // the marks that partners have there, where these are tested
  uint32_t count = 0;
};

class PartnerSearch {
 public:
  static Result<PartnerSearch> prepare(PartnerRules rules, const Batches& build, QueryContext& context);

  // The build rows that can have partners, in the order in which they are to be listed.
  RowSpan rows() const { return rows_; }
  // Says at which position each of them stands.
  Status set_positions(RowSpan listed_rows, QueryContext& context);

  // Narrows the lists of the rows of `probe`, whose `begin` and `end` are given, to their partners.
  Status narrow(std::vector<Partners>& lists, const BatchPtr& probe) const;

  bool tests_marks() const { return !marks_.empty(); }
  // Calls `visit` with the position of each partner from `position` on, while it returns true. Returns the position
  // that it has refused, or the end.
  uint32_t visit_marked(const Partners& partners, uint32_t position, auto visit) const {
    const auto have_none = [&](const Extremes& marks) {
      return marks.greatest < partners.first_mark || marks.least >= partners.end_mark;
    };
    const auto end_of = [&](uint32_t size) { return std::min(partners.end, position - position % size + size); };
    while (position < partners.end) {
      if (have_none(regions_[position / kRegion])) {
        position = end_of(kRegion);
        continue;
      }
      const uint32_t end = end_of(kBlock);
      if (have_none(blocks_[position / kBlock])) position = end;
      for (; position < end; ++position) {
        if (has_mark(position, partners) && !visit(position)) return position;
      }
    }
    return position;
  }

 private:
  static constexpr uint32_t kBlock = 64, kRegion = kBlock * kBlock;

  // The bounds on one value of the build side.
  struct BoundValue {
    std::vector<JoinBound> bounds;
    RankedValues values;
  };
  struct Extremes {
    uint32_t least, greatest;
  };

  explicit PartnerSearch(QueryContext& context) : reservation_(context.budget) {}

  bool has_mark(uint32_t position, const Partners& partners) const {
    return marks_[position] - partners.first_mark < partners.end_mark - partners.first_mark;
  }
  void count(Partners& partners) const;

  MemoryReservation reservation_;
  RawVector<uint32_t> rows_;
  std::optional<BoundValue> ordered_, marked_;
  bool descends_ = false;  // the lists, by the value of `ordered_`
  RowBound most_;
  RawVector<uint32_t> ranks_, marks_;  // of these two values, by position
  Vector<Extremes> blocks_, regions_;  // of the marks of so many positions each
};

}  // namespace corvane
