#include "python/export.h"

#include <arrow/c/bridge.h>
#include <arrow/io/memory.h>
#include <arrow/ipc/writer.h>

#include "data/stream/batch_source.h"

namespace corvane {
namespace {

template <class Struct>
void free_struct(uint64_t address) {
  const std::unique_ptr<Struct> exported(reinterpret_cast<Struct*>(address));
  if (exported && exported->release) exported->release(exported.get());
}

}  // namespace

Result<ArrowAddresses> export_structs(const QueryOutput& output) {
  const BatchPtr batch = TRY(output.into_record_batch());
  auto schema = std::make_unique<ArrowSchema>();
  auto array = std::make_unique<ArrowArray>();
  TRY(prefixed(to_result(arrow::ExportRecordBatch(*batch, array.get(), schema.get())), "FFI export failed: "));
  return ArrowAddresses(reinterpret_cast<uint64_t>(schema.release()), reinterpret_cast<uint64_t>(array.release()));
}

void free_structs(ArrowAddresses addresses) {
  free_struct<ArrowSchema>(addresses.first);
  free_struct<ArrowArray>(addresses.second);
}

Result<BufferPtr> export_stream(const QueryOutput& output) {
  constexpr int64_t kRoomPerMessage = 512;
  const BatchPtr batch = TRY(output.into_record_batch());
  const int64_t capacity = byte_size(*batch) + kRoomPerMessage * (batch->num_columns() + 1);
  const auto stream = TRY(arrow::io::BufferOutputStream::Create(capacity));
  auto options = arrow::ipc::IpcWriteOptions::Defaults();
  options.alignment = 64;
  const auto writer =
      TRY(prefixed(to_result(arrow::ipc::MakeStreamWriter(stream, batch->schema(), options)), "IPC writer error: "));
  TRY(prefixed(to_result(writer->WriteRecordBatch(*batch)), "IPC write error: "));
  TRY(prefixed(to_result(writer->Close()), "IPC finish error: "));
  return to_result(stream->Finish());
}

}  // namespace corvane
