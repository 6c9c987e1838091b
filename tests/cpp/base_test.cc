#include "base/numbers.h"
#include "base/parallel.h"
#include "data/stream/batch_source.h"
#include "query/ast/syntax_tree.h"
#include "testing.h"

namespace corvane {

TEST_CASE("floats are written with their shortest digits") {
  const struct {
    double value;
    std::string plain, debug, json;
  } cases[] = {
      {-0.0, "-0", "-0.0", "-0.0"},         {12.5, "12.5", "12.5", "12.5"},
      {1e-5, "0.00001", "1e-5", "0.00001"}, {1.5e-7, "0.00000015", "1.5e-7", "1.5e-7"},
      {-INFINITY, "-inf", "-inf", "null"},  {1e23, "100000000000000000000000", "1e23", "1e23"},
  };
  for (const auto& [value, plain, debug, json] : cases) {
    CHECK(float_text(value) == plain);
    CHECK(float_text(value, FloatStyle::Debug) == debug);
    CHECK(float_text(value, FloatStyle::Json) == json);
  }
}

TEST_CASE("a number is the whole text") {
  CHECK(parse_integer("+7") == 7);
  CHECK(parse_float("-1e400") == -INFINITY);
  CHECK(parse_float("1e-400") == 0.0);
  for (const char* text : {"", "+", "+-1", " 1", "1 ", "0x10", "nan(1)"}) CHECK(!parse_float(text));
  for (const char* text : {"1.0", "9223372036854775808"}) CHECK(!parse_integer(text));
}

TEST_CASE("a reader takes no length on trust") {
  ByteWriter writer;
  must(writer.text<uint16_t>("abc", "name"));
  CHECK(must(ByteReader(writer.view()).text<uint16_t>("cut")) == "abc");
  ByteReader cut(writer.view().first(4));
  CHECK(error_of(cut.text<uint16_t>("cut")) == "cut");
  CHECK(error_of(cut.items(1ull << 62, 4, "wraps")) == "wraps");
  CHECK(cut.position() == 0);
  CHECK(error_of(writer.text<uint8_t>(std::string(256, 'x'), "name")) == "name is longer than 255 bytes");
}

TEST_CASE("a replacement that fails at any step leaves the old file and nothing else") {
  const TemporaryDirectory directory;
  const Path path = directory.path / "file";
  must(replace_file(path, as_bytes("old"), Sync::None));
  static int countdown;
  set_file_hook([](const FileChange&) { return countdown-- == 0 ? ENOSPC : 0; });
  for (int step = 0; countdown = step, !replace_file(path, as_bytes("new"), Sync::Content); ++step) {
    CHECK((*must(read_file(path)))->ToString() == "old");
    CHECK(must(list_directory(directory.path)).size() == 1);
  }
  set_file_hook(nullptr);
  CHECK((*must(read_file(path)))->ToString() == "new");
  CHECK(must(AtomicFile::create(path)).create_target(Sync::None).error().kind == ErrorKind::AlreadyExists);
}

TEST_CASE("a parallel loop fails as a serial one would") {
  std::atomic<size_t> sum = 0;
  const Status status = parallel_for(1000, [&](size_t outer) -> Status {
    if (outer >= 100) return invalid_input(outer);
    return parallel_for(10, [&](size_t inner) { return sum += inner, Status(); });
  });
  CHECK(error_of(status) == "100");
  CHECK(sum == 100 * 45);
  CHECK(error_of(parallel_for(9, [](size_t) -> Status { throw std::bad_alloc(); })) == "out of memory");
}

TEST_CASE("collecting under a bound ends a morsel that has no end") {
  const SchemaPtr schema = arrow::schema({arrow::field("n", arrow::int64())});
  const BatchPtr batch = make_batch(schema, 3, {make_array(arrow::int64(), Vector<int64_t>{1, 2, 3})});
  const SourcePtr endless =
      transform(source_of(schema, {batch}), schema, [](const BatchPtr& rows, BatchSink sink) -> Status {
        for (;;) TRY(sink(rows));
      });
  CHECK(count_rows(must(collect(*endless, QueryContext(), 10))) == 10);
}

TEST_CASE("trees are copied and compared by content") {
  const SqlExpr sum =
      expr::BinaryOp{SqlExpr(expr::Column{"a"}), BinaryOperator::Add, SqlExpr(expr::Literal{Value::int64(1)})};
  const SqlStatement original = statement::Delete{"t", sum};
  SqlStatement copy = original;
  CHECK((copy == original));
  copy.get_if<statement::Delete>()->where_clause->get_if<expr::BinaryOp>()->left = SqlExpr(expr::Column{"b"});
  CHECK((copy != original));
}

}  // namespace corvane
