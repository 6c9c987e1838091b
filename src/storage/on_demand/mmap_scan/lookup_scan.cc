#include "storage/on_demand/mmap_scan/lookup_scan.h"

#include "storage/on_demand/mmap_scan/gather.h"

namespace corvane {
namespace {

constexpr size_t kMostRowsPerBatch = crossover(1024);

class LookupScan final : public BatchSource {
 public:
  LookupScan(SnapshotPtr table, ScanRequest request, ScanPredicate::Lookup lookup)
      : BatchSource(projected_schema(*table, request.columns)),
        table_(std::move(table)),
        request_(std::move(request)),
        lookup_(std::move(lookup)) {
    // Any blob may be large, and nothing says so before it is read.
    const bool reads_blobs = std::ranges::any_of(request_.columns, [&](int i) { return is_blob_column(*table_, i); });
    batch_rows_ = reads_blobs ? 1 : std::min<size_t>(rows_per_batch(*table_, request_.columns), kMostRowsPerBatch);
  }

  Result<size_t> next_run() override {
    if (std::exchange(begun_, true)) return 0;
    positions_ = TRY(locate(*table_, {reinterpret_cast<const RowId*>(lookup_.values.data()), lookup_.values.size()}));
    std::ranges::sort(positions_);
    return (positions_.size() + batch_rows_ - 1) / batch_rows_;
  }

  Status read(size_t morsel, BatchSink sink) override {
    std::span<const RowPosition> positions = std::span(positions_).subspan(morsel * batch_rows_);
    positions = positions.first(std::min(batch_rows_, positions.size()));
    Vector<RowPosition> passing;
    if (!lookup_.rest.keeps_all()) {
      const Selection rows = TRY(lookup_.rest.match(positions.size(), [&](int column) -> Result<ArrayPtr> {
        return TRY(gather_columns(*table_, positions, {&column, 1}))[0];
      }));
      if (rows.empty()) return {};
      for (const uint32_t row : rows) passing.push_back(positions[row]);
      positions = passing;
    }
    arrow::ArrayVector arrays = TRY(gather_columns(*table_, positions, request_.columns));
    const BatchPtr batch = make_batch(schema(), positions.size(), std::move(arrays));
    if (request_.context) request_.context->scanned_bytes += byte_size(*batch);
    return sink(batch);
  }

 private:
  const SnapshotPtr table_;
  const ScanRequest request_;
  const ScanPredicate::Lookup lookup_;
  size_t batch_rows_;
  Vector<RowPosition> positions_;
  bool begun_ = false;
};

}  // namespace

SourcePtr lookup_scan(SnapshotPtr table, ScanRequest request, ScanPredicate::Lookup lookup) {
  return std::make_unique<LookupScan>(std::move(table), std::move(request), std::move(lookup));
}

}  // namespace corvane
