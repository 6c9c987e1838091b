#include "data/keys/key_runs.h"

#include <numeric>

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
      const auto length = [&](size_t row) { return column.bytes(row).size(); };
      add([&](size_t row) { return length(row) != length(row + 1); });
      // Few texts are left to compare, of which most differ.
      Bitmap alike = Bitmap::from(rows - 1, [&](size_t row) { return length(row) > 0; });
      alike.remove(ends);
      for (const uint32_t row : alike.rows()) {
        if (column.bytes(row) != column.bytes(row + 1)) ends.set(row);
      }
    }
    if (column.has_nulls()) add([&](size_t row) { return column.is_null(row) != column.is_null(row + 1); });
  }
  return ends;
}

KeyRuns runs_between(const Bitmap& ends) {
  KeyRuns runs{ends.rows()};
  for (uint32_t& row : runs.first_rows) ++row;
  runs.first_rows.insert(runs.first_rows.begin(), 0);
  return runs;
}

}  // namespace

KeyRuns all_runs(std::span<const ComparableColumn> columns) {
  return runs_between(ends_of_runs(columns, columns[0].size()));
}

std::optional<KeyRuns> find_runs(std::span<const ComparableColumn> columns) {
  const size_t rows = columns[0].size();
  if (rows < kFewestRowsForRuns) return {};
  const size_t sampled = std::min(rows, kSampledRows);
  if (ends_of_runs(columns, sampled).count() > sampled / 2) return {};
  const Bitmap ends = ends_of_runs(columns, rows);
  if (ends.count() > rows / 2) return {};
  return runs_between(ends);
}

Selection KeyRuns::run_of_row(size_t rows) const {
  Selection runs(rows);
  for (const uint32_t row : first_rows) runs[row] = row > 0;
  std::partial_sum(runs.begin(), runs.end(), runs.begin());
  return runs;
}

}  // namespace corvane
