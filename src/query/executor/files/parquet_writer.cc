#include "query/executor/files/parquet_writer.h"

#include <arrow/io/interfaces.h>
#include <arrow/util/thread_pool.h>
#include <parquet/arrow/writer.h>

#include <future>

#include "base/parallel.h"
#include "base/signals.h"
#include "data/array_value.h"
#include "data/concatenation.h"
#include "data/text_size.h"
#include "query/executor/files/cell_texts.h"
#include "query/executor/files/parquet_pool.h"

namespace corvane {
namespace {

// A row group is held until it is complete, and is what one thread of a reader works on.
constexpr int64_t kGroupRows = crossover(256 << 10);
constexpr uint64_t kGroupBytes = 16 << 20;

class ArrowOutput final : public arrow::io::OutputStream {
 public:
  explicit ArrowOutput(OutputFile& file) : file_(file) {}

  // The library's writer closes itself when it goes. After a failure that must not put a footer behind half the rows,
  // for the reader of a pipe would take them for all.
  arrow::Status Close() override {
    is_closed_ = true;
    return arrow::Status::OK();
  }
  bool closed() const override { return is_closed_; }
  arrow::Result<int64_t> Tell() const override { return size_; }

  using OutputStream::Write;
  arrow::Status Write(const void* data, int64_t size) override {
    if (is_closed_) return arrow::Status::IOError("the file is closed");
    const Status written = file_.write({static_cast<const uint8_t*>(data), static_cast<size_t>(size)});
    size_ += size;
    is_closed_ = !written;
    return written ? arrow::Status::OK() : arrow::Status::IOError(written.error().message);
  }

 private:
  OutputFile& file_;
  int64_t size_ = 0;
  bool is_closed_ = false;
};

ArrayPtr readable_vectors(const ArrayPtr& array) {
  if (array->type_id() != arrow::Type::FIXED_SIZE_LIST) return array;
  const auto& lists = static_cast<const arrow::FixedSizeListArray&>(*array);
  const std::span<const float> floats = values_of<float>(*lists.values());
  if (std::ranges::none_of(floats, [](float number) { return std::isinf(number); })) return array;
  Vector<float> finite(floats.size());
  std::ranges::transform(floats, finite.begin(), readable);
  return std::make_shared<arrow::FixedSizeListArray>(array->type(), array->length(),
                                                     make_array(arrow::float32(), std::move(finite)),
                                                     array->null_bitmap(), array->null_count(), array->offset());
}

// The library would start the threads of its pool while it writes. That may take as long as nobody reads a pipe, and
// signals must be able to end it.
Status start_threads(size_t count) {
  const BlockedSignals in_threads;
  std::promise<void> end;  // an error ends the waits as well
  const std::shared_future<void> ended(end.get_future());
  for (size_t i = 0; i < count; ++i) TRY(arrow::internal::GetCpuThreadPool()->Spawn([ended] { ended.wait(); }));
  return {};
}

Status write_batch(const BatchPtr& batch, const arrow::Schema& schema, parquet::arrow::FileWriter& writer) {
  arrow::ArrayVector columns = TRY(exported_as_one(schema, {batch}))->columns();
  std::ranges::transform(columns, columns.begin(), readable_vectors);
  const BatchPtr named = arrow::RecordBatch::Make(writer.schema(), batch->num_rows(), std::move(columns));
  return prefixed(to_result(writer.WriteRecordBatch(*named)), "Parquet write error: ");
}

Result<uint64_t> write_batches(BatchSource& rows, const QueryContext& context, parquet::arrow::FileWriter& writer) {
  uint64_t count = 0, group_bytes = 0;
  const auto write_part = [&](const BatchPtr& part) -> Status {
    if (group_bytes >= kGroupBytes) {
      TRY(prefixed(to_result(writer.NewBufferedRowGroup()), "Parquet write error: "));
      group_bytes = 0;
    }
    count += part->num_rows();
    group_bytes += byte_size(*part) + coded_text_size(*part);
    return write_batch(part, *rows.schema(), writer);
  };
  TRY(for_each_batch(rows, context, [&](const BatchPtr& batch) -> Result<Flow> {
    TRY(cut_by_text(batch, kGroupBytes, write_part));
    return Flow::Continue;
  }));
  return count;
}

}  // namespace

Result<uint64_t> write_parquet_file(BatchSource& rows, const QueryContext& context, OutputFile& file) {
  const auto pages = parquet::WriterProperties::Builder()
                         .memory_pool(ParquetPool::instance())
                         ->compression(parquet::Compression::SNAPPY)
                         ->max_row_group_length(kGroupRows)
                         ->build();
  // The library has a pool of its own, which is not for a process that can afford fewer threads.
  const size_t pool = arrow::GetCpuThreadPoolCapacity();
  const bool use_threads = thread_count() > 1 && thread_count() >= pool && startable_threads(pool) == pool;
  if (use_threads) TRY(start_threads(pool));
  const auto arrays = parquet::ArrowWriterProperties::Builder().store_schema()->set_use_threads(use_threads)->build();
  const auto output = std::make_shared<ArrowOutput>(file);
  auto opened = parquet::arrow::FileWriter::Open(*exported_schema(*rows.schema()), arrow::default_memory_pool(), output,
                                                 pages, arrays);
  const auto writer = TRY(prefixed(to_result(std::move(opened)), "Parquet writer error: "));

  const Result<uint64_t> count = write_batches(rows, context, *writer);
  if (!count) return (void)output->Close(), count;
  TRY(prefixed(to_result(writer->Close()), "Parquet close error: "));
  return count;
}

}  // namespace corvane
