// Rows on their way: what a table scan, a file, a join and every other step of a query hand to the next.
//
// A source is a sequence of *morsels*, which come in *runs*. The morsels of a run may be read at the same time, each by
// one thread, and a morsel gives any number of batches. Row order is by run, then morsel, then batch. So whoever
// consumes a source decides how many threads work and when there is enough, and the steps between (filter, select list,
// the probe of a join) run in the thread that decoded the batch, while it is in that core's cache.
//
//   const SourcePtr rows = TRY(scan(snapshot, {.columns = {1, 2}}));
//   TRY(for_each_batch(*rows, context, [&](const BatchPtr& batch) -> Result<Flow> {
//     count += batch->num_rows();
//     return Flow::Continue;
//   }));
//
// A table is one run. A file has one for each window; an outer join adds one for its rows without a partner.
#pragma once

#include <functional>

#include "base/functional.h"
#include "data/arrays.h"
#include "data/stream/query_context.h"

namespace corvane {

using BatchSink = FunctionRef<Status(const BatchPtr&)>;

class BatchSource {
 public:
  explicit BatchSource(SchemaPtr schema) : schema_(std::move(schema)) {}
  virtual ~BatchSource() = default;

  // Names and logical types, known before a row is read.
  const SchemaPtr& schema() const { return schema_; }

  // Begins the next run and says how many morsels it has; 0 at the end. Called by one thread, once every morsel of the
  // run before has been read. A step that needs all its input first (sorting, grouping) does that work here.
  virtual Result<size_t> next_run() = 0;

  // Hands the batches of a morsel to `sink`, in order. Each morsel is read at most once.
  virtual Status read(size_t morsel, BatchSink sink) = 0;

 private:
  SchemaPtr schema_;
};

using SourcePtr = std::unique_ptr<BatchSource>;
using RowBound = std::optional<uint64_t>;

// Batches in memory, long ones cut into morsels of `kBatchRows`.
SourcePtr source_of(SchemaPtr schema, Batches batches);

// The source that `open` gives when the first run is asked for.
SourcePtr deferred(SchemaPtr schema, std::move_only_function<Result<SourcePtr>()> open);

// The rows of `attempt`, which are all read before the first one is given; if that fails, those of the source that
// `open` gives.
SourcePtr or_else(SourcePtr attempt, const QueryContext& context, std::move_only_function<Result<SourcePtr>()> open);

// `step` turns each batch of `input` into any number of batches. It is called from many threads.
using BatchStep = std::function<Status(const BatchPtr&, BatchSink)>;
SourcePtr transform(SourcePtr input, SchemaPtr schema, BatchStep step);

// The rows of `first`, then those of `second`, which has the same schema.
SourcePtr chain(SourcePtr first, SourcePtr second);

enum class Flow : uint8_t { Continue, Stop };

// Reads `source` in waves of consecutive morsels: `run_wave(first, count)` must read these morsels of the present run, or
// make `count` as many as it has read. The first wave has `first_wave` morsels, and each next one four times as many, up
// to `largest_wave`.
Status for_each_wave(BatchSource& source, const QueryContext& context, size_t first_wave, size_t largest_wave,
                     FunctionRef<Result<Flow>(size_t first, size_t& count)> run_wave);

// Hands the batches to `consume` in row order, in the calling thread. They are read in parallel, a few morsels ahead.
Status for_each_batch(BatchSource& source, const QueryContext& context,
                      FunctionRef<Result<Flow>(const BatchPtr&)> consume);

// The first `row_bound` rows, or all, in batches of which none is empty. `reservation` is charged for them as they
// come.
Result<Batches> collect(BatchSource& source, const QueryContext& context, RowBound row_bound = {},
                        MemoryReservation* reservation = nullptr);

// About how much memory the rows of `batch` hold.
uint64_t byte_size(const arrow::RecordBatch& batch);
uint64_t byte_size(const arrow::ArrayData& column);
// What a batch takes while it is kept. A file of some megabytes may have batches of few rows and very many columns, whose
// arrays are far larger than their values.
uint64_t kept_size(const arrow::RecordBatch& batch);

// What an answer, or a change that is yet to be written, takes of the budget. An answer may be as large as the tables
// and files that it comes from, so as many bytes as their scans have read are free. What joins, views and functions
// make beyond that is charged for as long as this lives.
class KeptRows {
 public:
  // `free_bytes` are free in any case.
  explicit KeptRows(const QueryContext& context, uint64_t free_bytes = 0)
      : context_(context), reservation_(context.budget), free_bytes_(free_bytes) {}
  ~KeptRows() { context_.scanned_bytes += taken_from_scans_; }

  // Several threads may call it.
  Status add(const arrow::RecordBatch& batch);

 private:
  const QueryContext& context_;
  MemoryReservation reservation_;
  std::atomic<uint64_t> free_bytes_;
  std::atomic<uint64_t> taken_from_scans_ = 0;
};

Result<Batches> collect(BatchSource& source, const QueryContext& context, KeptRows& kept);

// The rows of a scan, which count as read.
SourcePtr counted(SourcePtr scan, const QueryContext& context);

}  // namespace corvane
