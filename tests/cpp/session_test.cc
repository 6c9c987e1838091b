#include "query/executor/session.h"

#include "flight/flight_service.h"
#include "query/executor/dml/insert.h"
#include "query/parser/classify.h"
#include "query/parser/statement_cache.h"
#include "storage/engine/database.h"
#include "testing.h"

namespace corvane {
namespace {

TEST_CASE("a plain scan is streamed batch by batch, and nothing else is run") {
  const TemporaryDirectory directory;
  Session session({.root = directory.path, .directory = directory.path});
  must(
      session.execute_sql("WITH RECURSIVE n(v) AS (SELECT 1 UNION ALL SELECT v + 1 FROM n WHERE v < 500) "
                          "CREATE TABLE t AS SELECT x.v AS a, 'text' AS s FROM n x, n y"));

  Batches batches;
  const auto stream = [&](std::string_view sql, Flow flow = Flow::Continue) {
    batches.clear();
    return must(session.stream(sql, [&](const BatchPtr& batch) {
      batches.push_back(batch);
      return flow;
    }));
  };
  CHECK(stream("SELECT s, a FROM t WHERE a > 100") == 200'000);
  CHECK(batches.size() > 1);
  CHECK(count_rows(batches) == 200'000);
  CHECK(batches[0]->schema()->ToString() == "s: string\na: int64");

  const std::optional<uint64_t> until_stopped = stream("SELECT * FROM t", Flow::Stop);
  REQUIRE(batches.size() == 1);
  CHECK(until_stopped == batches[0]->num_rows());

  CHECK(stream("SELECT a FROM t WHERE a < 0") == 0);
  CHECK(batches.size() == 1);

  for (const char* sql : {"SELECT * FROM t LIMIT 5", "SELECT DISTINCT a FROM t", "DELETE FROM t", "SELEC"}) {
    CHECK(stream(sql) == std::nullopt);
  }
  must(close_database(directory.path));
}

TEST_CASE("a row with a key never waits in memory, where other processes don't see it") {
  const TemporaryDirectory directory;
  Session session({.root = directory.path, .directory = directory.path});
  must(session.execute_sql("CREATE TABLE plain (k BIGINT); CREATE TABLE keyed (k BIGINT PRIMARY KEY)"));
  for (const auto& [name, waiting_rows] : {std::pair("plain.corv", 1), {"keyed.corv", 0}}) {
    const TablePtr table = open_table(directory.path / name);
    const ColumnBatch row{1, {{"k", std::vector{Value::int64(7)}}}};
    must(insert_rows({table}, row, {.mode = WriteMode::Buffered}));
    CHECK(must(table->snapshot())->buffered_rows() == waiting_rows);
  }
  must(close_database(directory.path));
}

TEST_CASE("the statement cache keeps queries that come again, and forgets those that no longer do") {
  const auto parse_twice = [](const std::string& sql) {
    must(parse_cached(sql));
    return must(parse_cached(sql));
  };
  CHECK(parse_twice("DELETE FROM t") != must(parse_cached("DELETE FROM t")));

  const ParsedStatements used = parse_twice("SELECT 1"), unused = parse_twice("SELECT 2");
  CHECK(unused == must(parse_cached("SELECT 2")));
  for (int i = 0; i < 100; ++i) {
    parse_twice(concat("SELECT '", std::string(500'000, 'x'), "', ", i));
    CHECK(used == must(parse_cached("SELECT 1")));
  }
  CHECK(unused != must(parse_cached("SELECT 2")));
}

// Of a client that stays.
struct FlightCall final : arrow::flight::ServerCallContext {
  std::string name;
  arrow::flight::CallHeaders headers;

  const std::string& peer_identity() const override { return name; }
  const std::string& peer() const override { return name; }
  void AddHeader(const std::string&, const std::string&) const override {}
  void AddTrailer(const std::string&, const std::string&) const override {}
  arrow::flight::ServerMiddleware* GetMiddleware(const std::string&) const override { return nullptr; }
  bool is_cancelled() const override { return false; }
  const arrow::flight::CallHeaders& incoming_headers() const override { return headers; }
};

TEST_CASE("texts that Flight clients run once push none out of the statement cache") {
  const TemporaryDirectory directory;
  FlightQueryService service({.root = directory.path, .directory = directory.path});
  const FlightCall call;
  must(parse_cached("SELECT 3"));
  const ParsedStatements used = must(parse_cached("SELECT 3"));
  for (int i = 0; i < 50; ++i) {
    const std::string sql = concat("SELECT ", i, " AS n, LENGTH('", std::string(500'000, 'x'), "') AS l");
    std::unique_ptr<arrow::flight::FlightInfo> info;
    std::unique_ptr<arrow::flight::FlightDataStream> rows;
    REQUIRE(service.GetFlightInfo(call, arrow::flight::FlightDescriptor::Command(sql), &info).ok());
    REQUIRE(service.DoGet(call, info->endpoints()[0].ticket, &rows).ok());
  }
  CHECK(used == must(parse_cached("SELECT 3")));
  must(close_database(directory.path));
}

TEST_CASE("the family of a text comes from its tokens") {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"SELECT * FROM t WHERE a = 'x;y';;", "read"},
      {"/* INSERT */ explain SELECT 1", "read"},
      {"'INSERT'", "read"},
      {"", "read"},
      {"-- first\n delete FROM t", "write"},
      {"SHOW TABLES", "write"},
      {"ROLLBACK TO a", "transaction"},
      {"COMMIT;", "transaction"},
      {"COMMIT WORK", "read"},
      {"RESET", "read"},
      {"SET VARIABLE x = 1", "session"},
      {"BEGIN; SELECT 1", "multi"},
  };
  for (const auto& [sql, family] : cases) CHECK(classify_query(sql) == family);
}

}  // namespace
}  // namespace corvane
