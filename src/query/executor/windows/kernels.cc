#include "query/executor/windows/kernels.h"

#include "base/parallel.h"
#include "data/bitmap.h"
#include "data/folds.h"

namespace corvane {
namespace {

// The rows of one partition, in window order.
class Partition {
 public:
  Partition(const SortedRows& sorted, size_t begin, size_t end)
      : entries_(&sorted.entries[begin]),
        ties_(sorted.ties.empty() ? nullptr : &sorted.ties[begin]),
        size_(end - begin) {}

  size_t size() const { return size_; }
  uint32_t row(size_t position) const { return entries_[position].row; }

  // Calls `step(begin, end)` for each stretch of positions that share a frame, which ends where the stretch does.
  void for_each_frame(FrameEnd frame_end, auto step) const {
    for (size_t begin = 0, end; begin < size_; begin = end) {
      end = frame_end == FrameEnd::Partition ? size_ : begin + 1;
      while (frame_end == FrameEnd::LastPeer && end < size_ && ties_[end]) ++end;
      step(begin, end);
    }
  }

  // Sets `results` for the rows of each stretch to `result_of(begin, end)`.
  void fill(auto* results, FrameEnd frame_end, auto result_of) const {
    for_each_frame(frame_end, [&](size_t begin, size_t end) {
      const auto result = result_of(begin, end);
      for (size_t position = begin; position < end; ++position) results[row(position)] = result;
    });
  }

 private:
  const SortEntry* entries_;
  const uint8_t* ties_;
  size_t size_;
};

// On all cores: each range of positions has the partitions that begin in it.
Status for_each_partition(const SortedRows& sorted, auto visit) {
  const std::span<const SortEntry> entries = sorted.entries;
  return parallel_ranges(entries.size(), kBatchRows, [&](size_t first, size_t last) {
    const auto end_of_partition = [&](size_t position, size_t limit) {
      const uint32_t partition = entries[position].partition();
      while (position < limit && entries[position].partition() == partition) ++position;
      return position;
    };
    for (size_t begin = first == 0 ? 0 : end_of_partition(first - 1, last), end; begin < last; begin = end) {
      end = end_of_partition(begin, entries.size());
      visit(Partition(sorted, begin, end));
    }
    return Status();
  });
}

// `kernel(partition, results)` gives every row a number.
template <class Number>
Result<WindowColumn> numbers(const SortedRows& sorted, auto kernel) {
  const BufferPtr buffer = TRY(allocate<Number>(sorted.entries.size()));
  Number* results = buffer->mutable_data_as<Number>();
  TRY(for_each_partition(sorted, [&](const Partition& partition) { kernel(partition, results); }));
  using Array = typename arrow::CTypeTraits<Number>::ArrayType;
  return WindowColumn{MaterializedColumn(std::make_shared<Array>(sorted.entries.size(), buffer))};
}

// `kernel(partition, sources)` gives every row the row whose value it gets.
Result<WindowColumn> chosen_rows(const SortedRows& sorted, const ArrayPtr& values, auto kernel) {
  WindowColumn column{MaterializedColumn(values), RawVector<uint32_t>(sorted.entries.size())};
  TRY(for_each_partition(sorted, [&](const Partition& partition) { kernel(partition, column.sources.data()); }));
  return column;
}

Result<WindowColumn> ranking(const WindowCall& call, const SortedRows& sorted) {
  // `rank(size, begin, end, stretches)`, where the last counts this stretch and those before it.
  const auto by_stretch = [&]<class Rank>(FrameEnd frame_end, Rank rank) {
    using Number = std::invoke_result_t<Rank, int64_t, int64_t, int64_t, int64_t>;
    return numbers<Number>(sorted, [&](const Partition& partition, Number* results) {
      int64_t stretches = 0;
      partition.fill(results, frame_end,
                     [&](size_t begin, size_t end) { return rank(partition.size(), begin, end, ++stretches); });
    });
  };
  switch (call.kind) {
    case WindowKind::RowNumber:
      return by_stretch(FrameEnd::Row, [](int64_t, int64_t, int64_t end, int64_t) { return end; });
    case WindowKind::Rank:
      return by_stretch(FrameEnd::LastPeer, [](int64_t, int64_t begin, int64_t, int64_t) { return begin + 1; });
    case WindowKind::DenseRank:
      return by_stretch(FrameEnd::LastPeer, [](int64_t, int64_t, int64_t, int64_t stretches) { return stretches; });
    case WindowKind::PercentRank:
      return by_stretch(FrameEnd::LastPeer, [](int64_t size, int64_t begin, int64_t, int64_t) {
        return size > 1 ? static_cast<double>(begin) / (size - 1) : 0.0;
      });
    case WindowKind::CumeDist:
      return by_stretch(FrameEnd::LastPeer,
                        [](int64_t size, int64_t, int64_t end, int64_t) { return static_cast<double>(end) / size; });
    default:
      return by_stretch(FrameEnd::Row, [buckets = call.number](int64_t size, int64_t begin, int64_t, int64_t) {
        return std::min(buckets, static_cast<int64_t>(static_cast<__int128>(begin) * buckets / size + 1));
      });
  }
}

Result<WindowColumn> neighbours(const WindowCall& call, const SortedRows& sorted, const ArrayPtr& values) {
  // Before the partition, a position wraps round to far behind it.
  const uint64_t distance = call.kind == WindowKind::Lead ? call.number : -call.number;
  const size_t rows = sorted.entries.size();
  return chosen_rows(sorted, values, [&](const Partition& partition, uint32_t* sources) {
    partition.fill(sources, FrameEnd::Row, [&](size_t position, size_t) -> uint32_t {
      if (position + distance < partition.size()) return partition.row(position + distance);
      return call.fallback ? rows + partition.row(position) : kNoRow;
    });
  });
}

Result<WindowColumn> value_in_frame(const WindowCall& call, const SortedRows& sorted, const ArrayPtr& values) {
  const uint64_t nth = call.kind == WindowKind::NthValue ? call.number : 1;
  return chosen_rows(sorted, values, [&](const Partition& partition, uint32_t* sources) {
    partition.fill(sources, call.frame_end, [&](size_t, size_t end) {
      const size_t position = call.kind == WindowKind::LastValue ? end - 1 : nth - 1;
      return position < end ? partition.row(position) : kNoRow;
    });
  });
}

template <bool kMaximum>
Result<WindowColumn> extreme(const WindowCall& call, const SortedRows& sorted, const ArrayPtr& values) {
  const ComparableColumn column(TRY(comparable(values)));
  const auto by = [&](auto value_at) {
    return chosen_rows(sorted, values, [&](const Partition& partition, uint32_t* sources) {
      uint32_t best = kNoRow;
      partition.fill(sources, call.frame_end, [&](size_t begin, size_t end) {
        for (size_t position = begin; position < end; ++position) {
          const uint32_t row = partition.row(position);
          if (!column.is_null(row) && (best == kNoRow || improves<kMaximum>(value_at(row), value_at(best)))) best = row;
        }
        return best;
      });
    });
  };
  switch (column.kind()) {
    case ComparableColumn::Kind::Integer:
      return by([&](uint32_t row) { return column.integers()[row]; });
    case ComparableColumn::Kind::Float:
      return by([&](uint32_t row) { return column.floats()[row]; });
    default:
      return by([&](uint32_t row) { return column.bytes(row); });
  }
}

// `column` is null for COUNT(*).
template <class Fold>
Result<WindowColumn> folded(const WindowCall& call, const SortedRows& sorted, const ComparableColumn* column,
                            auto value_at, auto result_of) {
  using Number = typename decltype(result_of(Fold()))::value_type::value_type;
  const bool has_nulls = column && column->has_nulls();
  RawVector<uint8_t> valid(has_nulls ? sorted.entries.size() : 0);
  Status status;
  std::atomic<bool> failed = false;
  WindowColumn result = TRY(numbers<Number>(sorted, [&](const Partition& partition, Number* results) {
    Fold fold;
    partition.fill(results, call.frame_end, [&](size_t begin, size_t end) -> Number {
      for (size_t position = begin; position < end; ++position) {
        const uint32_t row = partition.row(position);
        if (!has_nulls || !column->is_null(row)) fold.add(value_at(row));
      }
      const auto value = result_of(fold);
      if (!value && !failed.exchange(true)) status = Failure(value.error());
      for (size_t position = begin; has_nulls && position < end; ++position) {
        valid[partition.row(position)] = value && *value;
      }
      return value ? value->value_or(0) : 0;
    });
  }));
  TRY(status);
  if (!has_nulls) return result;
  const BufferPtr validity = Bitmap::from(valid.size(), [&](size_t row) { return valid[row]; }).into_buffer();
  const BufferPtr& buffer = result.values.values()->data()->buffers[1];
  return WindowColumn{
      MaterializedColumn(arrow::MakeArray(arrow::ArrayData::Make(call.type, valid.size(), {validity, buffer})))};
}

Result<WindowColumn> summed(const WindowCall& call, const SortedRows& sorted, const ArrayPtr& values, auto result_of) {
  const ComparableColumn column(values);
  if (column.kind() == ComparableColumn::Kind::Float) {
    const auto value_at = [&](uint32_t row) { return column.floats()[row]; };
    return folded<Summary<FloatSum>>(call, sorted, &column, value_at, result_of);
  }
  const auto value_at = [&](uint32_t row) { return column.integers()[row]; };
  return folded<Summary<IntegerSum>>(call, sorted, &column, value_at, result_of);
}

Result<WindowColumn> counts(const WindowCall& call, const SortedRows& sorted, const ArrayPtr& values) {
  std::optional<ComparableColumn> column;
  if (values) column.emplace(TRY(comparable(values)));
  const auto count_of = [](const Summary<>& rows) -> Result<std::optional<int64_t>> { return rows.count; };
  return folded<Summary<>>(call, sorted, column ? &*column : nullptr, std::identity(), count_of);
}

}  // namespace

Result<ArrayPtr> WindowColumn::slice(size_t first, size_t count) const {
  if (sources.empty()) return values.values()->Slice(first, count);
  return values.gather(RowSpan(sources).subspan(first, count));
}

bool looks_at_peers(const WindowCall& call) {
  return call.frame_end == FrameEnd::LastPeer || call.kind == WindowKind::Rank || call.kind == WindowKind::DenseRank ||
         call.kind == WindowKind::PercentRank || call.kind == WindowKind::CumeDist;
}

Result<WindowColumn> compute_window(const WindowCall& call, const SortedRows& sorted, const ArrayPtr& values) {
  switch (call.kind) {
    case WindowKind::Lag:
    case WindowKind::Lead:
      return neighbours(call, sorted, values);
    case WindowKind::FirstValue:
    case WindowKind::LastValue:
    case WindowKind::NthValue:
      return value_in_frame(call, sorted, values);
    case WindowKind::Sum:
      return summed(call, sorted, values, [](const auto& frame) { return sum_of(frame); });
    case WindowKind::Avg:
      return summed(call, sorted, values,
                    [](const auto& frame) -> Result<std::optional<double>> { return average_of(frame); });
    case WindowKind::Count:
      return counts(call, sorted, values);
    case WindowKind::Min:
      return extreme<false>(call, sorted, values);
    case WindowKind::Max:
      return extreme<true>(call, sorted, values);
    case WindowKind::RowNumber:
    case WindowKind::Rank:
    case WindowKind::DenseRank:
    case WindowKind::Ntile:
    case WindowKind::PercentRank:
    case WindowKind::CumeDist:
      return ranking(call, sorted);
  }
  std::unreachable();
}

}  // namespace corvane
