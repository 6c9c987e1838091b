#include "query/executor/joins/probe.h"

#include "data/bitmap.h"

namespace corvane {
namespace {

constexpr size_t kBlockPairs = 2 * kBatchRows;
constexpr size_t kBlockBytes = crossover(8 << 20);

// Blocks are cut by the average length of rows, so one huge value among short ones can still be too much. Nothing else
// makes the rows of a join invalid.
Result<ArrayPtr> within_offsets(Result<ArrayPtr> gathered) {
  if (gathered || gathered.error().kind != ErrorKind::InvalidData) return gathered;
  return invalid_data(
      "JOIN intermediate exceeds Arrow Utf8/Binary 32-bit offset capacity; use an equality join key or materialize "
      "normalized keys before joining");
}

}  // namespace

// Ascending by probe row, then by build row.
struct PairMaker::Pairs {
  RawVector<uint32_t> probe, build;

  size_t size() const { return probe.size(); }
  void resize(size_t size) {
    probe.resize(size);
    build.resize(size);
  }

  // Adds the rows from `first` to `end` that have no pair, and moves `first` behind all rows that are now dealt with.
  void add_rows_without_partner(uint32_t& first, uint32_t end) {
    Pairs all;
    all.resize(size() + end - std::min(first, end));
    size_t count = 0;
    const auto add_up_to = [&](uint32_t row) {
      for (; first < row; ++first, ++count) {
        all.probe[count] = first;
        all.build[count] = kNoRow;
      }
    };
    for (size_t i = 0; i < size(); ++i, ++count) {
      add_up_to(probe[i]);
      all.probe[count] = probe[i];
      all.build[count] = build[i];
      first = probe[i] + 1;
    }
    add_up_to(end);
    all.resize(count);
    *this = std::move(all);
  }
};

// The next pair to be made.
struct PairMaker::Cursor {
  uint32_t row;
  uint32_t end;
  uint32_t taken = 0;     // of the list of `row`
  Selection sorted = {};  // the partners of `row`, where the list is not in the order of the build side
  DistinctSorter sorter = {};
};

PairMaker::PairMaker(OrientedJoin join, std::unique_ptr<BuildSide> build_side, const QueryContext& context)
    : join_(std::move(join)),
      build_side_(std::move(build_side)),
      context_(context),
      matched_(keeps_build_rows() ? build_side_->size() : 0) {}

bool PairMaker::needs_pairs() const {
  return join_.residual || (join_.type != JoinType::Semi && join_.type != JoinType::Anti);
}

bool PairMaker::may_have_many_partners() const {
  constexpr size_t kFewPartners = crossover(64);
  // Who reads the pairs in order holds those of several batches at once.
  constexpr size_t kMostBytesOfBatch = 4 * kBlockBytes, kBytesOfNumber = 8, kBytesOfText = 32;
  const size_t longest = build_side_->longest_list();
  if (!needs_pairs() || longest <= 1) return false;
  size_t pair_bytes = build_side_->row_bytes();
  for (const PairColumn& column : join_.output) {
    if (column.from_build_side) continue;
    pair_bytes += is_text(*join_.probe_schema->field(column.index)->type()) ? kBytesOfText : kBytesOfNumber;
  }
  return longest > kFewPartners || (!needs_few_partners() && longest * kBatchRows * pair_bytes > kMostBytesOfBatch);
}

bool PairMaker::needs_few_partners() const {
  return join_.residual && (join_.type == JoinType::Semi || join_.type == JoinType::Anti || join_.most_partners);
}

size_t PairMaker::work_of(const ProbedBatch& probed, size_t row) const {
  constexpr size_t kMostTried = 64;
  const size_t partners = partners_of(probed, row).count;
  return needs_few_partners() ? std::min(partners, kMostTried) : partners;
}

Result<ProbedBatch> PairMaker::probe(const BatchPtr& batch) const {
  // Where there is no partner at all, no key may fail either.
  Selection lists = build_side_->size() == 0
                        ? Selection(batch->num_rows(), kNoKey)
                        : TRY(build_side_->find(TRY(evaluate_all(join_.probe_keys, batch)), batch->num_rows()));
  std::vector<Partners> partners;
  if (build_side_->keeps_rules()) partners = TRY(build_side_->partners(lists, batch));
  const size_t pair_bytes = 1 + build_side_->row_bytes() + byte_size(*batch) / std::max<size_t>(lists.size(), 1);
  const size_t block_pairs = std::clamp<size_t>(kBlockBytes / pair_bytes, 1, kBlockPairs);
  return ProbedBatch{batch, std::move(lists), std::move(partners), block_pairs};
}

Partners PairMaker::partners_of(const ProbedBatch& probed, size_t row) const {
  if (!probed.partners.empty()) return probed.partners[row];
  const auto [begin, end] = build_side_->positions(probed.lists[row]);
  return {.begin = begin, .end = end, .count = end - begin};
}

// Writes as many partners of the cursor's row as there is room for, and says how many.
size_t PairMaker::next_partners(const Partners& partners, Cursor& cursor, size_t room, uint32_t* rows) const {
  if (!build_side_->keeps_rules() || join_.any_order) {
    uint32_t position = partners.begin + cursor.taken;
    const size_t count = build_side_->copy_partners(partners, position, room, rows);
    cursor.taken = position == partners.end ? 0 : position - partners.begin;
    return count;
  }
  Selection& sorted = cursor.sorted;
  if (cursor.taken == 0) build_side_->copy_in_order(partners, cursor.sorter, sorted);
  const size_t count = std::min(sorted.size() - cursor.taken, room);
  std::copy_n(sorted.begin() + cursor.taken, count, rows);
  cursor.taken = cursor.taken + count == sorted.size() ? 0 : cursor.taken + count;
  return count;
}

Status PairMaker::next_pairs(const ProbedBatch& probed, Cursor& cursor, Pairs& pairs) const {
  const uint32_t* lists = probed.lists.data();
  const size_t most = (cursor.end - cursor.row) * build_side_->longest_list();
  const size_t room = std::clamp<size_t>(most, 1, probed.block_pairs);
  pairs.resize(room);
  uint32_t *probe = pairs.probe.data(), *build = pairs.build.data();
  uint32_t row = cursor.row;
  size_t count = 0;
  const bool are_rows = build_side_->lists_are_rows();
  if (are_rows && build_side_->longest_list() == 1) {
    if (std::ranges::count(RowSpan(lists + row, room), kNoKey) == 0) {
      std::iota(probe, probe + room, row);
      std::copy_n(lists + row, room, build);
      count = room;
      row += room;
    }
    for (const uint32_t end = cursor.row + room; row < end; ++row) {
      probe[count] = row;
      build[count] = lists[row];
      count += lists[row] != kNoKey;
    }
  } else {
    for (; row < cursor.end && count < room; ++row) {
      if (are_rows && (lists[row] < kManyRows || lists[row] == kNoKey)) {
        probe[count] = row;
        build[count] = lists[row];
        count += lists[row] != kNoKey;
        continue;
      }
      TRY(context_.check_cancelled());  // few partners may stand in a long list
      const size_t fitting = next_partners(partners_of(probed, row), cursor, room - count, build + count);
      std::fill_n(probe + count, fitting, row);
      count += fitting;
      if (cursor.taken > 0) break;
    }
  }
  cursor.row = row;
  pairs.resize(count);
  return {};
}

// Calls `use` with pairs that one batch can hold: all at once, unless the build side has very much text.
Status PairMaker::for_each_part(std::span<const PairColumn> columns, const Pairs& pairs,
                                FunctionRef<Status(const Pairs&)> use) const {
  for (size_t first = 0; first < pairs.size();) {
    RowSpan build = RowSpan(pairs.build).subspan(std::min(first, pairs.build.size()));
    for (const PairColumn& column : columns) {
      if (column.from_build_side) build = build.first(build_side_->column(column.index).fitting_rows(build));
    }
    if (build.size() == pairs.build.size()) return use(pairs);
    Pairs part;
    part.build.assign(build.begin(), build.end());
    part.probe.assign(pairs.probe.begin() + first, pairs.probe.begin() + first + build.size());
    TRY(use(part));
    first += build.size();
  }
  return {};
}

Status PairMaker::give(const BatchPtr& batch, const Pairs& pairs, BatchSink sink) const {
  return for_each_part(join_.output, pairs, [&](const Pairs& part) -> Status {
    return sink(TRY(gather(join_.output_schema, join_.output, batch, part)));
  });
}

Result<BatchPtr> PairMaker::gather(const SchemaPtr& schema, std::span<const PairColumn> columns, const BatchPtr& batch,
                                   const Pairs& pairs) const {
  const RowSpan rows = pairs.probe;
  bool consecutive = !rows.empty() && rows.back() - rows.front() + 1 == rows.size();
  if (consecutive && build_side_->longest_list() > 1) consecutive = std::ranges::adjacent_find(rows) == rows.end();

  arrow::ArrayVector arrays;
  for (const PairColumn& column : columns) {
    if (column.from_build_side) {
      arrays.push_back(TRY(within_offsets(build_side_->column(column.index).gather(pairs.build))));
    } else if (consecutive) {
      arrays.push_back(batch->column(column.index)->Slice(rows.front(), rows.size()));
    } else {
      arrays.push_back(TRY(within_offsets(take(batch->column(column.index), rows))));
    }
  }
  return make_batch(schema, std::ssize(rows), std::move(arrays));
}

Status PairMaker::apply_residual(const BatchPtr& batch, Pairs& pairs) const {
  if (!join_.residual || pairs.size() == 0) return {};
  size_t begin = 0, count = 0;
  TRY(for_each_part(join_.residual_columns, pairs, [&](const Pairs& part) -> Status {
    const Selection kept =
        TRY(join_.residual->select(TRY(gather(join_.residual_schema, join_.residual_columns, batch, part))));
    for (const uint32_t i : kept) {
      pairs.probe[count] = pairs.probe[begin + i];
      pairs.build[count++] = pairs.build[begin + i];
    }
    begin += part.size();
    return {};
  }));
  pairs.resize(count);
  return {};
}

// SEMI and ANTI.
Status PairMaker::emit_by_partner(const ProbedBatch& probed, uint32_t begin, uint32_t end, BatchSink sink) const {
  Bitmap matched(end - begin, false);
  if (join_.residual) {
    TRY(find_first_partners(probed, begin, end, [&](const Pairs& pairs) -> Status {
      for (const uint32_t row : pairs.probe) matched.set(row - begin);
      return {};
    }));
  } else if (probed.partners.empty()) {
    matched = Bitmap::from(end - begin, [&](size_t i) { return probed.lists[begin + i] != kNoKey; });
  } else {
    matched = Bitmap::from(end - begin, [&](size_t i) { return probed.partners[begin + i].count > 0; });
  }
  if (join_.type == JoinType::Anti) matched.invert();
  Pairs pairs;
  for (const uint32_t row : matched.rows()) pairs.probe.push_back(begin + row);
  return give(probed.batch, pairs, sink);
}

// The first partners of all rows, then more of those that still need some: most rows are done soon.
Status PairMaker::find_first_partners(const ProbedBatch& probed, uint32_t begin, uint32_t end,
                                      FunctionRef<Status(const Pairs&)> take) const {
  constexpr size_t kFirstPartners = 4, kGrowth = 4;
  struct OpenRow {
    uint32_t row, position;
    uint64_t missing;
  };
  std::vector<OpenRow> open;
  for (uint32_t row = begin; row < end; ++row) {
    const Partners partners = partners_of(probed, row);
    if (partners.count > 0) open.push_back({row, partners.begin, join_.most_partners.value_or(1)});
  }
  Pairs pairs;
  for (size_t tried = kFirstPartners; !open.empty(); tried = std::min(tried * kGrowth, probed.block_pairs)) {
    for (size_t first = 0, next; first < open.size(); first = next) {
      const size_t rows = std::clamp<size_t>(probed.block_pairs / tried, 1, open.size() - first);
      pairs.resize(rows * tried);
      size_t count = 0;
      for (next = first; next < first + rows; ++next) {
        TRY(context_.check_cancelled());
        auto& [row, position, missing] = open[next];
        const size_t found =
            build_side_->copy_partners(partners_of(probed, row), position, tried, pairs.build.data() + count);
        std::fill_n(pairs.probe.data() + count, found, row);
        count += found;
      }
      pairs.resize(count);
      TRY(apply_residual(probed.batch, pairs));
      auto of_pair = open.begin() + static_cast<int64_t>(first);
      for (const uint32_t row : pairs.probe) {
        while (of_pair->row != row) ++of_pair;
        of_pair->missing -= of_pair->missing > 0;
      }
      if (count > 0) TRY(take(pairs));
    }
    std::erase_if(
        open, [&](const OpenRow& row) { return row.missing == 0 || row.position == partners_of(probed, row.row).end; });
  }
  return {};
}

Status PairMaker::emit(const ProbedBatch& probed, uint32_t begin, uint32_t end, BatchSink sink) {
  if (join_.type == JoinType::Semi || join_.type == JoinType::Anti) return emit_by_partner(probed, begin, end, sink);
  if (needs_few_partners()) {
    return find_first_partners(probed, begin, end, [&](const Pairs& pairs) { return give(probed.batch, pairs, sink); });
  }
  Pairs pairs;
  uint32_t first_open = begin;
  for (Cursor cursor{begin, end}; cursor.row < end;) {
    TRY(context_.check_cancelled());
    TRY(next_pairs(probed, cursor, pairs));
    TRY(apply_residual(probed.batch, pairs));
    if (keeps_build_rows()) {
      for (const uint32_t row : pairs.build) {
        if (!matched_[row].load(std::memory_order_relaxed)) matched_[row].store(true, std::memory_order_relaxed);
      }
    }
    if (join_.type == JoinType::Left || join_.type == JoinType::Full) {
      pairs.add_rows_without_partner(first_open, cursor.row);
    }
    TRY(give(probed.batch, pairs, sink));
  }
  return {};
}

Result<BatchPtr> PairMaker::unmatched_build_rows(uint32_t begin, uint32_t end) const {
  Selection rows;
  for (uint32_t row = begin; row < end; ++row) {
    if (!matched_[row].load(std::memory_order_relaxed)) rows.push_back(row);
  }
  arrow::ArrayVector arrays;
  for (const PairColumn& column : join_.output) {
    if (column.from_build_side) {
      arrays.push_back(TRY(build_side_->column(column.index).gather(rows)));
    } else {
      const TypePtr& type = join_.probe_schema->field(column.index)->type();
      arrays.push_back(TRY(arrow::MakeArrayOfNull(type, std::ssize(rows))));
    }
  }
  return make_batch(join_.output_schema, std::ssize(rows), std::move(arrays));
}

}  // namespace corvane
