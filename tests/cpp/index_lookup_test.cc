#include "storage/index/index_lookup.h"

#include "base/siphash.h"
#include "query/executor/session.h"
#include "storage/commit/rewrite.h"
#include "storage/engine/database.h"
#include "testing.h"

namespace corvane {
namespace {

using Ids = std::optional<std::vector<RowId>>;

Ids found_rows(ScanOutcome<RowIds> outcome) {
  const std::optional<RowIds> found = must(std::move(outcome));
  return found ? Ids({found->begin(), found->end()}) : std::nullopt;
}

Ids rows(std::initializer_list<RowId> list) { return std::vector(list); }

TEST_CASE("Indexes answer lookups, also after changes") {
  must(initialize_arrow());
  const Path root = "corvane_memory:lookups";
  Session session({.root = root, .directory = root});
  must(session.execute_sql(
      "CREATE TABLE t (n BIGINT, price DOUBLE, s TEXT);"
      "INSERT INTO t VALUES (15, 5, 'a'), (-5, -1.5, 'ab'), (10, NULL, 'a'), (NULL, 0, 'a'), (7, 5, 'b');"
      "CREATE INDEX a ON t (n) USING BTREE; CREATE INDEX b ON t (price);"
      "CREATE INDEX c ON t (s, n) USING BTREE; CREATE INDEX d ON t (s, price)"));
  const auto table = [&] { return must(KeyedTable::of(open_table(root / "t.corv"))); };
  const Value five = Value::int64(5), ten = Value::int64(10), a = Value::string("a");
  using namespace lookup;

  CHECK(found_rows(range_lookup(table(), "n", Gt{ten})) == rows({1}));
  CHECK(found_rows(range_lookup(table(), "n", Gte{Value::uint64(10)})) == rows({3, 1}));
  CHECK(found_rows(range_lookup(table(), "n", Lt{ten})) == rows({2, 5}));
  CHECK(found_rows(range_lookup(table(), "n", Lte{Value::float64(10)})) == rows({2, 5, 3}));
  CHECK(found_rows(range_lookup(table(), "n", Range{ten, five})) == rows({}));
  CHECK(found_rows(range_lookup(table(), "n", In{{ten, Value(), five, ten}})) == rows({3, 3}));
  CHECK(found_rows(range_lookup(table(), "price", Eq{five})) == rows({1, 5}));
  CHECK(!found_rows(range_lookup(table(), "price", Gt{five})));
  CHECK(!found_rows(range_lookup(table(), "n", Gt{Value::float64(2.5)})));
  CHECK(!found_rows(range_lookup(table(), "s", Eq{a})));

  const IndexMeta by_n = must(table().secondary_indexes())->at(2), by_price = must(table().secondary_indexes())->at(3);
  const Range five_to_ten{five, ten};
  CHECK(found_rows(composite_lookup(table(), by_price, {{a, five}})) == rows({1}));
  CHECK(found_rows(composite_lookup(table(), by_n, {{a}})) == rows({4, 3, 1}));
  CHECK(found_rows(composite_lookup(table(), by_n, {{a}}, &five_to_ten)) == rows({3}));
  CHECK(!found_rows(composite_lookup(table(), by_n, {{ten}})));

  must(session.execute_sql(
      "UPDATE t SET n = 6 WHERE _id = 1; DELETE FROM t WHERE n = 10; INSERT INTO t VALUES (5, 0, 'a')"));
  CHECK(found_rows(range_lookup(table(), "n", Gte{five})) == rows({6, 1, 5}));
  CHECK(found_rows(composite_lookup(table(), by_n, {{a}}, &five_to_ten)) == rows({6, 1}));
  must(close_database(root, DurabilityLevel::Fast));
}

TEST_CASE("An index of unchanged keys is at hand after a write that moves all rows") {
  must(initialize_arrow());
  const TemporaryDirectory directory;
  for (const Path& root : {Path("corvane_memory:moves"), directory.path}) {
    Session session({.root = root, .directory = root});
    std::string rows = "(0, 0)";
    for (int n = 1; n < 5000; ++n) rows += ", (" + std::to_string(n) + ", 0)";
    must(session.execute_sql("CREATE TABLE t (n BIGINT, a BIGINT); CREATE INDEX i ON t (n); INSERT INTO t VALUES " +
                             rows));
    const auto table = [&] { return must(KeyedTable::of(open_table(root / "t.corv"))); };
    must(table().index({0}));
    for (const char* write : {"UPDATE t SET a = 1", "BEGIN; UPDATE t SET a = 2; COMMIT"}) {
      const void* const before = table().snapshot()->segment(0).origin();
      must(session.execute_sql(write));
      WriteScope scope = must(WriteScope::begin(open_table(root / "t.corv"), DurabilityLevel::Fast));
      must(fold_table(scope));
      { const WriteScope ended = std::move(scope); }
      CHECK(table().snapshot()->segment(0).origin() != before);
      CHECK(must(table().index_if_worthwhile({0})));
    }
    must(close_database(root, DurabilityLevel::Fast));
  }
}

TEST_CASE("An index is at hand for an earlier state, however many rows others have added since") {
  must(initialize_arrow());
  const Path root = "corvane_memory:growth";
  Session session({.root = root, .directory = root});
  must(session.execute_sql("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)"));
  const auto table = [&] { return must(KeyedTable::of(open_table(root / "t.corv"))); };
  must(table().index({0}));
  must(session.execute_sql("INSERT INTO t VALUES (2)"));
  const KeyedTable earlier = table();
  std::string rows = "(3)";
  for (int n = 4; n < 10'000; ++n) rows += ", (" + std::to_string(n) + ")";
  must(session.execute_sql("INSERT INTO t VALUES " + rows));
  table();
  CHECK(must(earlier.index_if_worthwhile({0})));
  must(close_database(root, DurabilityLevel::Fast));
}

TEST_CASE("Few keys of several columns are sought by all of them") {
  must(initialize_arrow());
  const Path root = "corvane_memory:parts";
  Session session({.root = root, .directory = root});
  must(session.execute_sql(
      "CREATE TABLE t (device TEXT, time TIMESTAMP);"
      "INSERT INTO t VALUES ('a', '2024-01-01'), ('a', '2024-01-02'), ('b', '2024-01-02'), (NULL, '2024-01-02')"));
  const KeyedTable table = must(KeyedTable::of(open_table(root / "t.corv")));
  const arrow::ArrayVector key = must(stored_cells(*table.snapshot(), RowIds{2}, {0, 1}));
  std::vector<RowId> found;
  must(must(table.index_for({0, 1}, {key}))->for_each([&](Key, RowId row) -> Result<Flow> {
    found.push_back(row);
    return Flow::Continue;
  }));
  CHECK(found == std::vector<RowId>{2});
  must(close_database(root, DurabilityLevel::Fast));
}

TEST_CASE("The states of a transaction find the index that one of them has built") {
  must(initialize_arrow());
  const TemporaryDirectory directory;
  Session session({.root = directory.path, .directory = directory.path});
  std::string rows = "(0)";
  for (int n = 1; n < 1000; ++n) rows += ", (" + std::to_string(n) + ")";
  must(session.execute_sql("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES " + rows +
                           "; INSERT INTO t SELECT a.n + 1000 * b.n FROM t a, t b WHERE b.n BETWEEN 1 AND 99"));
  KeyedTable state = must(KeyedTable::of(open_table(directory.path / "t.corv")));
  const arrow::ArrayVector key = must(stored_cells(*state.snapshot(), RowIds{1000}, {0}));
  for (RowId id = 1; id <= 300; ++id) {
    must(state.index_for({0}, {key}));
    state = must(state.with_changes({.deleted = {id}}, state.snapshot()->next_row_id()));
  }
  CHECK(must(state.index_if_worthwhile({0})));
  must(close_database(directory.path, DurabilityLevel::Fast));
}

TEST_CASE("A transaction finds the index that was built since its first change") {
  must(initialize_arrow());
  const Path root = "corvane_memory:since";
  Session session({.root = root, .directory = root});
  must(session.execute_sql("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1), (2)"));
  const KeyedTable table = must(KeyedTable::of(open_table(root / "t.corv")));
  const KeyedTable changed = must(table.with_changes({.deleted = {2}}, table.snapshot()->next_row_id()));
  must(table.index({0}));
  const KeyIndexPtr index = must(changed.index_if_worthwhile({0}));
  REQUIRE(index);
  CHECK(integer_of(*index->last({})) == 1);
  must(close_database(root, DurabilityLevel::Fast));
}

TEST_CASE("A transaction leaves the block of a table in memory to the write") {
  must(initialize_arrow());
  const Path root = "corvane_memory:blocks";
  Session session({.root = root, .directory = root});
  must(session.execute_sql("CREATE TABLE t (n BIGINT UNIQUE, up BIGINT REFERENCES t(n)); INSERT INTO t VALUES (1, 1)"));
  const auto block = [&] { return must(open_table(root / "t.corv")->snapshot())->segment(0).origin(); };
  const void* const before = block();
  must(session.execute_sql("BEGIN; INSERT INTO t VALUES (2, 1); COMMIT; INSERT INTO t VALUES (3, 2)"));
  CHECK(block() == before);
  must(close_database(root, DurabilityLevel::Fast));
}

TEST_CASE("SipHash-1-3 gives the digests of other implementations") {
  CHECK(siphash13(as_bytes("abc")) == 13851880170939887858u);
  CHECK(siphash13(as_bytes("more than sixteen bytes")) == 9131729188836574816u);
}

}  // namespace
}  // namespace corvane
