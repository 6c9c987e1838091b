#include <arrow/io/memory.h>
#include <arrow/util/compression.h>
#include <parquet/arrow/reader.h>
#include <parquet/arrow/writer.h>

#include "data/arrays.h"
#include "testing.h"

namespace corvane {

TEST_CASE("Arrow, its kernels, its codecs and Parquet are linked") {
  const ArrayPtr numbers = make_array(arrow::int64(), Vector<int64_t>{1, 2, 3});
  CHECK(must(arrow::compute::Sum(numbers)).scalar_as<arrow::Int64Scalar>().value == 6);

  const auto table = arrow::Table::Make(arrow::schema({arrow::field("n", arrow::int64())}), {numbers});
  const auto sink = must(arrow::io::BufferOutputStream::Create());
  must(parquet::arrow::WriteTable(*table, arrow::default_memory_pool(), sink));
  const auto file = std::make_shared<arrow::io::BufferReader>(must(sink->Finish()));
  const auto reader = must(parquet::arrow::OpenFile(file, arrow::default_memory_pool()));
  CHECK(must(must(reader->GetRecordBatchReader())->ToTable())->Equals(*table));

  for (const auto compression : {arrow::Compression::ZSTD, arrow::Compression::LZ4}) {
    const auto codec = must(arrow::util::Codec::Create(compression));
    std::vector<uint8_t> original(1000, 'x'), packed(2000), unpacked(1000);
    const int64_t size = must(codec->Compress(1000, original.data(), 2000, packed.data()));
    must(codec->Decompress(size, packed.data(), 1000, unpacked.data()));
    CHECK(unpacked == original);
  }
}

}  // namespace corvane
