#include "storage/on_demand/snapshot/difference.h"

#include <unordered_map>

namespace corvane {
namespace {

class SegmentPairing {
 public:
  SegmentPairing(const TableSnapshot& before, const TableSnapshot& after, std::span<const int> columns)
      : before_(before), after_(after), columns_(columns) {}

  SnapshotDifference run() {
    const SegmentList &earlier = before_.segments(), &later = after_.segments();
    const size_t common = std::min(earlier.size(), later.size());
    for (size_t place = earlier.mismatch(later, 0); place < common; place = earlier.mismatch(later, place + 1)) {
      if (earlier[place].origin() == later[place].origin()) {
        compare(place, place);
      } else {
        gone_.emplace(earlier[place].origin(), place);
        come_.push_back(place);
      }
    }
    for (size_t place = common; place < earlier.size(); ++place) gone_.emplace(earlier[place].origin(), place);
    for (size_t place = common; place < later.size(); ++place) come_.push_back(place);
    match_moved_segments();
    std::ranges::sort(result_.before, {}, &RowsOfSegment::segment);
    std::ranges::sort(result_.after, {}, &RowsOfSegment::segment);
    return std::move(result_);
  }

 private:
  // Where one has gone or come, those behind it stand elsewhere.
  void match_moved_segments() {
    for (const uint32_t place : come_) {
      const auto found = gone_.find(after_.segment(place).origin());
      if (found == gone_.end()) {
        result_.after.push_back({place});
        result_.row_count += after_.segment(place).live_rows();
      } else {
        compare(found->second, place);
        gone_.erase(found);
      }
    }
    for (const auto& [_, place] : gone_) {
      result_.before.push_back({place});
      result_.row_count += before_.segment(place).live_rows();
    }
  }

  // Two states of one segment.
  void compare(uint32_t place_before, uint32_t place_after) {
    const Segment &earlier = before_.segment(place_before), &later = after_.segment(place_after);
    Selection rows = later.rows_changed_since(earlier, columns_);
    if (rows.empty()) return;
    result_.row_count += 2 * rows.size();
    if (rows.front() < earlier.rows()) result_.before.push_back({place_before, rows});
    if (rows.front() < later.rows()) result_.after.push_back({place_after, std::move(rows)});
  }

  const TableSnapshot &before_, &after_;
  const std::span<const int> columns_;
  std::unordered_map<const void*, uint32_t> gone_;  // places in `before_`, by origin
  std::vector<uint32_t> come_;                      // places in `after_`
  SnapshotDifference result_;
};

}  // namespace

Selection RowsOfSegment::live_in(const TableSnapshot& table) const {
  const Segment& stored = table.segment(segment);
  Selection live;
  const auto add = [&](uint32_t row) {
    if (row < stored.rows() && !stored.is_deleted(row)) live.push_back(row);
  };
  if (rows) {
    std::ranges::for_each(*rows, add);
  } else {
    for (uint32_t row = 0; row < stored.rows(); ++row) add(row);
  }
  return live;
}

SnapshotDifference difference(const TableSnapshot& before, const TableSnapshot& after, std::span<const int> columns) {
  return SegmentPairing(before, after, columns).run();
}

}  // namespace corvane
