"""Few long texts that many rows name make small tables, and no statement may give each row a copy of its own.

With columns of more than 2 GiB too: LARGE_TESTS=1 pytest tests/python/sql/test_long_texts.py
"""

import os

import pyarrow as pa
import pyarrow.compute as pc
import pyarrow.parquet as pq
import pytest
from support import SANITIZED, open_database, rows, run_python
from support.table_format import read_table

ROWS, LENGTH = 50_000, 100_000
ALL = ROWS * LENGTH  # 5 GB, if each row had its own

# Prints the answer of each statement, and by how many MiB it has let the process grow. Pages of files don't count: the
# system takes them back. Whoever needs more than the budget may be refused.
MEASURE = """
    import re, sys, threading, time
    from support import open_database, rows
    db = open_database(sys.argv[1])
    def megabytes():
        return int(re.search(r"RssAnon:\\s*(\\d+)", open("/proc/self/status").read())[1]) // 1024
    def watch():
        global peak
        while True:
            peak = max(peak, megabytes())
            time.sleep(0.001)
    peak = 0
    threading.Thread(target=watch, daemon=True).start()
    for statement in sys.stdin.read().splitlines():
        before = peak = megabytes()
        try:
            answer = rows(db, statement)
        except RuntimeError as error:
            if "query memory budget exceeded" not in str(error):
                raise
            answer = "refused"
        print((answer, max(peak, megabytes()) - before))
"""

# What the sums and counts must be; other answers don't matter.
STATEMENTS = {
    "CREATE TABLE docs AS SELECT n, body FROM visits JOIN five ON n % 5 = k": None,
    "CREATE TABLE sorted AS SELECT n, body FROM docs ORDER BY body, n": None,
    "INSERT OVERWRITE sorted SELECT n, body FROM docs": None,
    "INSERT INTO sorted VALUES (-1, 'short')": None,
    "SELECT SUM(LENGTH(body)) FROM sorted": ALL + 5,
    "SELECT SUM(LENGTH(a.body)) FROM sorted a JOIN docs b ON a.n = b.n": ALL,
    "SELECT SUM(LENGTH(body)) FROM (SELECT body FROM sorted ORDER BY n) q": ALL + 5,
    "SELECT SUM(LENGTH(d.body)) FROM five d LEFT JOIN visits v ON d.k = v.n % 5": ALL,
    "SELECT SUM(LENGTH(d.body)) FROM five d RIGHT JOIN visits v ON d.k = v.n % 5": ALL,
    "SELECT SUM(LENGTH(d.body)) FROM five d FULL JOIN visits v ON d.k = v.n % 5": ALL,
    "SELECT SUM(LENGTH(body)) FROM five CROSS JOIN visits": 5 * ALL,
    "SELECT COUNT(*) FROM five a JOIN visits b ON a.k < b.n AND b.n < 1000 WHERE LENGTH(a.body) > 3": 4985,
    "SELECT SUM(LENGTH(COALESCE(body, CONCAT(n)))) FROM docs": ALL,
    "SELECT SUM(LENGTH(IF(n < 10, CONCAT(n), body))) FROM docs": ALL - 10 * LENGTH + 10,
    "SELECT SUM(LENGTH(CASE WHEN n < 10 THEN CONCAT(n) ELSE body END)) FROM docs": ALL - 10 * LENGTH + 10,
    "SELECT SUM(LENGTH(COALESCE((SELECT body FROM five WHERE k = v.n % 5), 'x'))) FROM visits v": ALL,
    "SELECT SUM(LENGTH(UPPER(body))) FROM docs": ALL,
    "SELECT SUM(LENGTH(CONCAT(body, 'x'))) FROM docs": ALL + ROWS,
    "SELECT SUM(LENGTH(REPLACE(body, 'a', 'bb'))) FROM docs": ALL + ALL // 5,
    "SELECT SUM(LENGTH(SUBSTR(body, 2))) FROM docs": ALL - ROWS,
    "SELECT SUM(LENGTH(NULLIF(body, 'x'))) FROM docs": ALL,
    "SELECT SUM(LENGTH(MD5(body))) FROM docs": 32 * ROWS,
    "SELECT SUM(LENGTH(CAST(body AS TEXT))) FROM docs": ALL,
    "SELECT COUNT(*) FROM docs WHERE body LIKE '%aab%' OR body REGEXP '^b+$'": ROWS // 5,
    "SELECT COUNT(*) FROM docs WHERE body = (SELECT MAX(body) FROM docs)": ROWS // 5,
    "SELECT COUNT(*) FROM five WHERE body IN (SELECT body FROM docs)": 5,
    "SELECT COUNT(*) FROM docs d WHERE EXISTS (SELECT 1 FROM five f WHERE f.body = d.body AND k < 2)": 2 * ROWS // 5,
    "SELECT COUNT(*) FROM (SELECT body, COUNT(*) FROM docs GROUP BY body) q": 5,
    "SELECT COUNT(*) FROM (SELECT n % 100, MIN(body), COUNT(DISTINCT body) FROM docs GROUP BY n % 100) q": None,
    "SELECT COUNT(*) FROM (SELECT body, n % 7, COUNT(*) FROM docs GROUP BY GROUPING SETS ((body), (n % 7), ())) q": 13,
    "SELECT COUNT(*) FROM (SELECT DISTINCT body FROM docs) q": 5,
    "SELECT COUNT(*) FROM (SELECT DISTINCT n, body FROM docs) q": None,
    "SELECT SUM(r) FROM (SELECT ROW_NUMBER() OVER (PARTITION BY body ORDER BY n) r FROM docs) q": 5
    * 10_000
    * 10_001
    // 2,
    "SELECT MAX(r) FROM (SELECT RANK() OVER (ORDER BY body) r FROM docs) q": 40_001,
    "SELECT SUM(LENGTH(p)) FROM (SELECT LAG(body) OVER (ORDER BY n) p FROM docs) q": ALL - LENGTH,
    "SELECT SUM(LENGTH(p)) FROM (SELECT FIRST_VALUE(body) OVER (PARTITION BY body ORDER BY n) p FROM docs) q": ALL,
    "SELECT SUM(LENGTH(p)) FROM (SELECT MAX(body) OVER (PARTITION BY body) p FROM docs) q": ALL,
    "SELECT COUNT(*) FROM (SELECT body FROM docs UNION SELECT body FROM sorted) q": 6,
    "SELECT COUNT(*) FROM (SELECT body FROM docs UNION ALL SELECT body FROM sorted) q": 2 * ROWS + 1,
    "SELECT COUNT(*) FROM (SELECT body FROM sorted EXCEPT SELECT body FROM docs) q": 1,
    "SELECT COUNT(*) FROM (SELECT body FROM docs INTERSECT SELECT body FROM sorted) q": 5,
    "SELECT COUNT(*) FROM (SELECT n, body FROM docs INTERSECT SELECT n, body FROM sorted) q": None,
    "SELECT SUM(LENGTH(body)) FROM (SELECT body FROM docs ORDER BY body DESC, n LIMIT 1000 OFFSET 20000) q": 1000
    * LENGTH,
    "SELECT COUNT(*) FROM (SELECT n, GROUP_CONCAT(SUBSTR(body, 1, 10)) FROM docs) q": ROWS,
    "WITH w AS (SELECT * FROM docs) SELECT COUNT(*) FROM w a JOIN w b ON a.n = b.n": ROWS,
    "SELECT body FROM docs WHERE n < 100": None,
    "SELECT body FROM docs": None,
    "EXPLAIN ANALYZE SELECT COUNT(*) FROM docs WHERE body > 'b'": None,
    "ALTER TABLE docs ADD COLUMN copy TEXT": None,
    "UPDATE docs SET copy = body": None,
    "UPDATE docs SET copy = 'short' WHERE n = 7": None,
    "SELECT SUM(LENGTH(copy)) FROM docs": ALL - LENGTH + 5,
    "ANALYZE docs": None,
    "CREATE INDEX by_body ON docs (body)": None,
    "SELECT COUNT(*) FROM docs WHERE body = 'x'": 0,
    "ALTER TABLE docs RENAME COLUMN copy TO other": None,
    "ALTER TABLE docs DROP COLUMN other": None,
    "CREATE VIEW some AS SELECT n, body FROM docs WHERE n < 10000": None,
    "SELECT SUM(LENGTH(body)) FROM some": 10_000 * LENGTH,
    "CREATE TABLE part AS SELECT * FROM some": None,
    "CREATE TEMPORARY TABLE passing AS SELECT * FROM docs": None,
    "SELECT SUM(LENGTH(body)) FROM passing": ALL,
    "COPY docs TO 'docs.parquet'": ROWS,
    "COPY part TO 'part.csv'": 10_000,
    "COPY part TO 'part.json'": 10_000,
    "SELECT SUM(LENGTH(body)) FROM 'part.csv'": 10_000 * LENGTH,
    "SELECT SUM(LENGTH(body)) FROM 'part.json'": 10_000 * LENGTH,
    "COPY part FROM 'docs.parquet'": ROWS,
    "COPY part FROM 'part.csv'": 10_000,
    "INSERT INTO part SELECT n, body FROM 'part.json' WHERE n < 3000": 3000,
    "SELECT SUM(LENGTH(body)) FROM part": (ROWS + 23_000) * LENGTH,
    "DROP TABLE part": None,
    "CREATE TABLE few AS SELECT n, body FROM docs WHERE n < 3000": None,
    "CREATE INDEX by_both ON few (n, body)": None,
    "INSERT INTO few SELECT n, body FROM docs WHERE n >= 3000 AND n < 6000": 3000,
    "DROP INDEX by_both ON few": None,
    "REINDEX docs": None,
    "CREATE INDEX again ON docs (body)": None,
    "INSERT INTO docs SELECT n, body FROM docs WHERE n < 20000": 20_000,
    "SELECT SUM(LENGTH(body)) FROM 'coded.parquet'": ALL,
    "SELECT SUM(LENGTH(body)) FROM 'plain.parquet'": ALL,  # the same, but the type doesn't tell of the dictionary
    "DELETE FROM sorted": ROWS + 1,
    "TRUNCATE TABLE docs": None,
    # `long` has 1,200 different texts of 84,000 letters, more than the budget.
    "SELECT COUNT(*) FROM (SELECT DISTINCT t FROM long) q": None,
    "SELECT COUNT(DISTINCT t) FROM long": None,
    "SELECT MIN(n), MAX(t) FROM long": None,
    "SELECT SUM(LENGTH(p)) FROM (SELECT LEAD(t) OVER (ORDER BY n) p FROM long) q": None,
    "SELECT SUM(LENGTH(t)) FROM (SELECT t FROM long ORDER BY t DESC LIMIT 100) q": None,
    "SELECT SUM(LENGTH(b.t)) FROM visits a JOIN long b ON a.n = b.n": None,
    "SELECT COUNT(*) FROM long WHERE t IN (SELECT t FROM long WHERE n % 2 = 0)": None,
    "SELECT SUM(LENGTH(REVERSE(t))) FROM long": 1200 * 84_000,
    "SELECT SUM(LENGTH(REPEAT(SUBSTR(t, 1, 10), 10000))) FROM long": None,
    # What thousands of functions make in one batch, and what constants make before there is one.
    "SELECT " + ", ".join(f"n + {i}" for i in range(5000)) + " FROM visits": None,
    "SELECT " + ", ".join(["REVERSE(t), UPPER(t)"] * 5) + " FROM long": None,
    "SELECT LENGTH(CONCAT(" + ", ".join(["REPEAT('x', 30000000)"] * 20) + "))": None,
    "SELECT t FROM long WHERE n < 100": None,
    "CREATE TABLE copied AS SELECT * FROM long": None,
    "INSERT INTO copied SELECT n + 1200, t FROM long": 1200,
    "INSERT OVERWRITE copied SELECT * FROM copied WHERE n >= 1200": None,
    "UPDATE copied SET t = 'short' WHERE n % 3 = 0": 400,
    "COPY long TO 'long.parquet'": 1200,
    "SELECT SUM(LENGTH(t)) FROM 'long.parquet'": 1200 * 84_000,
    "CREATE TABLE loaded AS SELECT * FROM 'long.parquet'": 1200,
    "CREATE UNIQUE INDEX by_text ON long (t)": None,
    "SELECT COUNT(*) FROM long WHERE t = 'x'": 0,
    "CREATE FTS INDEX ON loaded (t)": None,
    "SELECT COUNT(*) FROM loaded WHERE MATCH('0000007')": None,
    "DELETE FROM long WHERE n >= 0": 1200,
}


def check_memory(tmp_path, statements, most=450):
    (tmp_path / "statements").write_text("\n".join(statements))
    with (tmp_path / "statements").open() as lines:
        options = {"env": {"CORV_QUERY_MEMORY_MB": "64"}, "cwd": tmp_path, "stdin": lines}
        output = run_python(MEASURE, tmp_path, **options).splitlines()
    for (statement, expected), line in zip(statements.items(), output, strict=True):
        answer, growth = eval(line)
        assert expected is None or answer == [(expected,)], statement
        assert growth < most, statement


@pytest.mark.skipif(SANITIZED, reason="the size of the process says nothing")
def test_no_statement_takes_far_more_than_its_budget(tmp_path):
    db = open_database(tmp_path)
    db.create_table("five")
    db.store_columnar({"k": list(range(5)), "body": [letter * LENGTH for letter in "abcde"]})
    db.create_table("visits")
    db.store_columnar({"n": list(range(ROWS))})
    db.create_table("long")
    db.store_columnar({"n": list(range(1200)), "t": [f"{n:07}" * 12_000 for n in range(1200)]})
    db.close()
    texts = pa.DictionaryArray.from_arrays([i % 5 for i in range(ROWS)], [letter * LENGTH for letter in "abcde"])
    pq.write_table(pa.table({"body": texts}), tmp_path / "coded.parquet")
    pq.write_table(pa.table({"body": texts}), tmp_path / "plain.parquet", store_schema=False)
    check_memory(tmp_path, STATEMENTS)


@pytest.mark.skipif("LARGE_TESTS" not in os.environ, reason="takes minutes, and 15 GB on disk")
@pytest.mark.timeout(1800)
def test_columns_of_more_than_2_gib(tmp_path):
    db = open_database(tmp_path)
    db.create_table("few")
    db.store_columnar({"k": list(range(1000)), "s": [f"{k * 7919 % 1009:05}" + "x" * 80 for k in range(1000)]})
    db.execute("CREATE TABLE changed AS SELECT k, s FROM few")
    for k in range(90):
        db.execute(f"UPDATE changed SET s = '{chr(97 + k % 26) * 25_000_000}' WHERE k = {k}")
    db.close()
    count = 25_000_000
    changed = 90 * 25_000_000 + 910 * 85
    check_memory(
        tmp_path, {"SELECT SUM(LENGTH(s)) FROM changed": changed, "COPY changed TO 'changed.parquet'": 1000}, 800
    )
    statements = {
        "SELECT SUM(LENGTH(s)) FROM 'changed.parquet'": changed,
        "CREATE TABLE t AS SELECT a.k + 1000 * b.k AS n, CONCAT(a.s, b.k, a.k) AS s FROM few a CROSS JOIN few b": None,
        "INSERT INTO t SELECT n + 1000000 * (k + 1), CONCAT(SUBSTR(s, 1, 85), n % 1000, k) FROM t CROSS JOIN few WHERE k < 24": None,
        "SELECT COUNT(*) FROM t": count,
        "CREATE INDEX by_text ON t (s)": None,
        "CREATE INDEX by_both ON t (n, s)": None,
        "SELECT COUNT(*) FROM t WHERE s = 'x'": 0,
        "SELECT COUNT(*) FROM (SELECT s FROM t ORDER BY s LIMIT 10) q": 10,
        "ALTER TABLE t ADD COLUMN other TEXT": None,
        "UPDATE t SET other = s WHERE n < 3000000": 3_000_000,
        "COPY t TO 't.parquet'": count,
        "DELETE FROM t WHERE n % 2 = 0": count // 2,
        "DELETE FROM t": count // 2,
        "COPY t FROM 't.parquet'": count,
    }
    # The rows that replace others may take as much memory as the tables that they come from.
    overwrite = {"INSERT OVERWRITE changed SELECT * FROM changed": 1000, "SELECT SUM(LENGTH(s)) FROM changed": changed}
    check_memory(tmp_path, overwrite, most=3000)
    check_memory(tmp_path, {"DROP TABLE changed": None, **statements}, most=800)


def test_one_long_text_counts_for_the_rows_that_name_it(tmp_path, monkeypatch):
    """Not for all rows: neither on the way out, nor where row groups are cut."""
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    db = open_database(tmp_path)
    db.create_table("long")
    db.store_columnar({"k": [0, 1], "body": ["x" * 1_000_000, "short"]})
    db.create_table("visits")
    db.store_columnar({"n": list(range(ROWS))})
    query = "SELECT n, body FROM visits JOIN long ON k = IF(n = 7, 0, 1)"
    db.execute(f"CREATE TABLE joined AS {query}")
    assert len(read_table((tmp_path / "joined.corv").read_bytes()).row_groups) == 1
    with pa.ipc.open_stream(db._execute_arrow_ipc(query)) as result:
        assert pc.sum(pc.utf8_length(result.read_all()["body"])).as_py() == 1_000_000 + 5 * (ROWS - 1)


def test_rows_found_by_their_ids_may_be_larger_than_the_budget(tmp_path, monkeypatch):
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    db = open_database(tmp_path)
    db.create_table("t")
    db.store_columnar({"s": [f"{i:07}" * (40_000 if i < 100 else 1) for i in range(3200)]})
    assert len(rows(db, f"SELECT s FROM t WHERE _id IN ({', '.join(map(str, range(1, 101)))})")) == 100


@pytest.mark.skipif(SANITIZED, reason="the size of the process says nothing")
def test_replaced_texts_leave_the_memory():
    """Also where several rows name them, and share them."""
    growth = run_python(
        """
        import re
        from support import open_memory_database
        db = open_memory_database()
        db.execute("CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('a'), ('b'), ('c')")
        def megabytes():
            return int(re.search(r"RssAnon:\\s*(\\d+)", open("/proc/self/status").read())[1]) // 1024
        before = megabytes()
        for i in range(100):
            db.execute(f"UPDATE t SET s = '{i:03000000}'")
        print(megabytes() - before)
        """,
    )
    assert int(growth) < 150


def test_statistics_hold_the_beginnings_of_long_texts(db, tmp_path):
    db.create_table("t")
    db.store_columnar({"s": [f"{'é' * 100_000}{i % 10}" for i in range(50)]})
    assert rows(db, "ANALYZE t")[1] == ("s", "Utf8", 50, 0, 10, "é" * 64, "é" * 64)
    assert (tmp_path / "t.corv.cbo_stats").stat().st_size < 10_000
