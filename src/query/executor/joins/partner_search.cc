#include "query/executor/joins/partner_search.h"

#include "base/cancellation.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/sort_rows.h"

namespace corvane {
namespace {

// Ranks from `begin` to `end`.
struct RankRange {
  uint32_t begin = 0, end = UINT32_MAX;
};

// For each row of `probe`, the ranks that meet all of `bounds`.
Result<std::vector<RankRange>> ranks_within(const RankedValues& values, std::span<const JoinBound> all,
                                            const BatchPtr& probe) {
  std::vector<RankRange> ranges(probe->num_rows(), {0, static_cast<uint32_t>(values.rows().size())});
  for (const JoinBound& bound : all) {
    const Result<ArrayPtr> evaluated = bound.probe.evaluate(probe);
    if (!evaluated && bound.is_hint) continue;
    const ArrayPtr bounds = TRY(evaluated);
    const Comparison comparison = bound.comparison;
    if (comparison != Comparison::Lt && comparison != Comparison::Le) {
      const Selection below = TRY(values.count_below(bounds, comparison == Comparison::Gt));
      for (size_t row = 0; row < ranges.size(); ++row) ranges[row].begin = std::max(ranges[row].begin, below[row]);
    }
    if (comparison != Comparison::Gt && comparison != Comparison::Ge) {
      const Selection below = TRY(values.count_below(bounds, comparison != Comparison::Lt));
      for (size_t row = 0; row < ranges.size(); ++row) {
        ranges[row].end = below[row] == kNoRow ? 0 : std::min(ranges[row].end, below[row]);
      }
    }
  }
  return ranges;
}

Result<RawVector<uint32_t>> rows_in_order(const std::vector<SortKey>& order, const Batches& build,
                                          QueryContext& context) {
  MemoryReservation reservation(context.budget);
  SortRequest request{.rows = static_cast<size_t>(count_rows(build))};
  for (const SortKey& key : order) {
    const ArrayPtr values = TRY(hold_values({&key.value, 1}, build, reservation));
    request.keys.push_back(TRY(SortColumn::of(values, key.descending, key.nulls_first)));
  }
  const SortedRows sorted = TRY(sort_rows(std::move(request), context));
  RawVector<uint32_t> rows(sorted.entries.size());
  for (size_t i = 0; i < rows.size(); ++i) rows[i] = sorted.entries[i].row;
  return rows;
}

}  // namespace

Result<PartnerSearch> PartnerSearch::prepare(PartnerRules rules, const Batches& build, QueryContext& context) {
  PartnerSearch search(context);
  search.most_ = rules.most;
  const Expression* const ordering = !rules.order.empty()    ? &rules.order[0].value
                                     : !rules.bounds.empty() ? &rules.bounds[0].build
                                                             : nullptr;
  for (const bool orders : {true, false}) {
    std::vector<JoinBound> bounds;
    std::ranges::copy_if(rules.bounds, std::back_inserter(bounds),
                         [&](const JoinBound& bound) { return bound.build.is_copy_of(*ordering) == orders; });
    if (bounds.empty()) continue;
    const ArrayPtr values = TRY(hold_values({&bounds[0].build, 1}, build, search.reservation_));
    RankedValues ranked = TRY(RankedValues::of(values, context));
    (orders ? search.ordered_ : search.marked_).emplace(std::move(bounds), std::move(ranked));
  }

  if (!rules.order.empty()) {
    search.descends_ = rules.order[0].descending;
    search.rows_ = TRY(rows_in_order(rules.order, build, context));
  } else if (search.ordered_) {
    search.rows_.assign(search.ordered_->values.rows().begin(), search.ordered_->values.rows().end());
  } else {
    search.rows_.resize(count_rows(build));
    std::iota(search.rows_.begin(), search.rows_.end(), 0);
  }
  TRY(search.reservation_.grow(search.rows_.size() * sizeof(uint32_t)));
  for (const std::optional<BoundValue>* value : {&search.ordered_, &search.marked_}) {
    if (!*value || (*value)->values.rows().size() == static_cast<size_t>(count_rows(build))) continue;
    MemoryReservation reservation(context.budget);
    const RawVector<uint32_t> ranks = TRY((*value)->values.ranks(reservation));
    std::erase_if(search.rows_, [&](uint32_t row) { return ranks[row] == kNoRow; });
  }
  return search;
}

Status PartnerSearch::set_positions(RowSpan listed_rows, QueryContext& context) {
  const auto by_position = [&](const BoundValue& value, RawVector<uint32_t>& numbers) -> Status {
    TRY(reservation_.grow(listed_rows.size() * sizeof(uint32_t)));
    MemoryReservation reservation(context.budget);
    const RawVector<uint32_t> ranks = TRY(value.values.ranks(reservation));
    numbers.resize(listed_rows.size());
    for (size_t position = 0; position < numbers.size(); ++position) numbers[position] = ranks[listed_rows[position]];
    return {};
  };
  // Where there is one list, and it has all values in ascending order, the position is the rank.
  if (ordered_ && !std::ranges::equal(listed_rows, ordered_->values.rows())) TRY(by_position(*ordered_, ranks_));
  if (!marked_) return {};
  TRY(by_position(*marked_, marks_));
  const auto extremes = [&](size_t size) {
    Vector<Extremes> parts;
    for (size_t first = 0; first < marks_.size(); first += size) {
      const std::span marks = std::span(marks_).subspan(first, std::min(size, marks_.size() - first));
      const auto [least, greatest] = std::ranges::minmax(marks);
      parts.push_back({least, greatest});
    }
    return parts;
  };
  blocks_ = extremes(kBlock);
  regions_ = extremes(kRegion);
  return {};
}

Status PartnerSearch::narrow(std::vector<Partners>& lists, const BatchPtr& probe) const {
  if (ordered_) {
    const std::vector<RankRange> ranges = TRY(ranks_within(ordered_->values, ordered_->bounds, probe));
    for (size_t row = 0; row < lists.size(); ++row) {
      auto& [begin, end, first_mark, end_mark, count] = lists[row];
      // The first position of the list from which on `is_behind` holds.
      const auto find = [&, from = begin, to = end](auto is_behind) {
        const auto first = ranks_.begin() + from, last = ranks_.begin() + to;
        return static_cast<uint32_t>(std::partition_point(first, last, std::not_fn(is_behind)) - ranks_.begin());
      };
      const RankRange range = ranges[row];
      if (range.begin >= range.end) {
        end = begin;
      } else if (ranks_.empty()) {
        begin = std::max(begin, range.begin);
        end = std::min(end, range.end);
      } else if (descends_) {
        begin = find([&](uint32_t rank) { return rank < range.end; });
        end = find([&](uint32_t rank) { return rank < range.begin; });
      } else {
        begin = find([&](uint32_t rank) { return rank >= range.begin; });
        end = find([&](uint32_t rank) { return rank >= range.end; });
      }
      end = std::max(begin, end);
    }
  }
  if (marked_) {
    const std::vector<RankRange> ranges = TRY(ranks_within(marked_->values, marked_->bounds, probe));
    for (size_t row = 0; row < lists.size(); ++row) {
      lists[row].first_mark = ranges[row].begin;
      lists[row].end_mark = std::max(ranges[row].begin, ranges[row].end);
    }
  }
  for (Partners& partners : lists) {
    if (marked_) TRY(check_cancelled());  // a list may be as long as the build side, and is looked through for each row
    count(partners);
  }
  return {};
}

void PartnerSearch::count(Partners& partners) const {
  const uint64_t most = most_.value_or(UINT64_MAX);
  if (marked_) {
    partners.end = visit_marked(partners, partners.begin, [&](uint32_t) {
      const bool is_wanted = partners.count < most;
      partners.count += is_wanted;
      return is_wanted;
    });
  } else {
    partners.end = partners.begin + static_cast<uint32_t>(std::min<uint64_t>(partners.end - partners.begin, most));
    partners.count = partners.end - partners.begin;
  }
}

}  // namespace corvane
