#include "data/keys/key_runs.h"

#include "data/bitmap.h"

namespace corvane {
namespace {

constexpr size_t kFewestRowsForRuns = crossover(256);
constexpr size_t kSampledRows = crossover(1024);

// Of the first `rows` rows, all but the last: whether the row after each has another key.
Bitmap ends_of_runs(std::span<const ComparableColumn> columns, size_t rows) {
  Bitmap ends(rows - 1, false);
  for (const ComparableColumn& column : columns) {
    const auto add = [&](auto differs) { ends.add(Bitmap::from(rows - 1, differs)); };
    const auto add_changes = [&](const auto* values) {
      add([=](size_t row) { return values[row] != values[row + 1]; });
    };
    if (column.codes()) {
      add_changes(column.codes());
    } else if (column.kind() == ComparableColumn::Kind::Integer) {
      add_changes(column.integers());
    } else if (column.kind() == ComparableColumn::Kind::Float) {
      add_changes(column.floats());  // each NaN begins a run
    } else {
      add([&](size_t row) { return column.bytes(row) != column.bytes(row + 1); });
    }
    if (column.has_nulls()) add([&](size_t row) { return column.is_null(row) != column.is_null(row + 1); });
  }
  return ends;
}

}  // namespace

std::optional<KeyRuns> find_runs(std::span<const ComparableColumn> columns) {
  const size_t rows = columns[0].size();
  if (rows < kFewestRowsForRuns) return {};
  const size_t sampled = std::min(rows, kSampledRows);
  if (ends_of_runs(columns, sampled).count() > sampled / 2) return {};
  const Bitmap ends = ends_of_runs(columns, rows);
  if (ends.count() > rows / 2) return {};
  KeyRuns runs{ends.rows()};
  for (uint32_t& row : runs.first_rows) ++row;
  runs.first_rows.insert(runs.first_rows.begin(), 0);
  return runs;
}

Selection KeyRuns::run_of_row(size_t rows) const {
  Selection runs(rows);
  for (size_t run = 0; run < first_rows.size(); ++run) {
    const size_t end = run + 1 < first_rows.size() ? first_rows[run + 1] : rows;
    std::fill(runs.begin() + first_rows[run], runs.begin() + end, run);
  }
  return runs;
}

}  // namespace corvane
