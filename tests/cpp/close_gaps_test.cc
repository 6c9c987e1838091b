#include "data/close_gaps.h"

#include <arrow/compute/api.h>

#include <random>

#include "testing.h"

namespace corvane {
namespace {

// Every seventh row is NULL.
ArrayPtr numbered(const TypePtr& type, size_t rows) {
  Vector<int64_t> values(rows);
  Bitmap valid(rows, true);
  for (size_t row = 0; row < rows; ++row) {
    values[row] = row % 1000;
    if (row % 7 == 0) valid.clear(row);
  }
  const ArrayPtr numbers = make_array(arrow::int64(), std::move(values), std::move(valid).into_buffer());
  if (type->id() != arrow::Type::DATE32) return must(arrow::compute::Cast(*numbers, type));
  return must(must(arrow::compute::Cast(*numbers, arrow::int32()))->View(type));
}

TEST_CASE("gaps are closed for every type") {
  std::mt19937 random;
  const TypePtr dictionary = dictionary_text_type();
  for (const TypePtr& type :
       {arrow::int64(), arrow::float64(), arrow::date32(), arrow::boolean(), arrow::utf8(), dictionary}) {
    for (const uint32_t one_in : {2, 50, 5000}) {
      constexpr size_t kRows = 10'007;
      const auto make = [&] {
        const ArrayPtr plain = numbered(type == dictionary ? arrow::utf8() : type, kRows);
        return type == dictionary ? must(arrow::compute::DictionaryEncode(plain)).make_array() : plain;
      };
      const Bitmap rows = Bitmap::from(kRows, [&](size_t) { return random() % one_in != 0; });
      const ArrayPtr whole = make(), expected = must(take(whole, rows.rows()));
      CAPTURE(type->ToString());
      CAPTURE(one_in);
      CHECK(must(keep(whole, rows))->Equals(*expected));
    }
  }
}

TEST_CASE("empty texts need no buffer of bytes") {
  const auto offsets = make_array(arrow::int32(), Vector<int32_t>(4))->data()->buffers[1];
  const ArrayPtr empty = arrow::MakeArray(arrow::ArrayData::Make(arrow::utf8(), 3, {nullptr, offsets, nullptr}));
  const ArrayPtr kept = must(keep(empty, Bitmap::from(3, [](size_t row) { return row != 1; })));
  CHECK(must(kept->GetScalar(1))->ToString() == "");
  CHECK(kept->length() == 2);
}

}  // namespace
}  // namespace corvane
