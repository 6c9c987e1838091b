"""What the SQL case files cannot show of queries: sessions, limits, files and other processes."""

import os
import random
import re
import resource
import time
from concurrent.futures import ThreadPoolExecutor

import pytest
from support import SANITIZED, arrow, finish, open_database, rows, run_python, scalar, start_python


def store(db, name, **columns):
    db.create_table(name)
    db.store_columnar({column: list(values) for column, values in columns.items()})


def files_under(directory):
    return sorted(path.relative_to(directory) for path in directory.rglob("*"))


def test_create_and_drop_move_the_current_table(db):
    db.execute("CREATE TABLE Foo (a INT); CREATE TABLE bar AS SELECT 1 AS a")
    assert db.current_table() == "bar"
    db.execute("DROP TABLE Foo")
    assert db.current_table() == "bar"
    db.execute("DROP TABLE default.bar")
    assert not db.current_table()


def test_no_table_name_leaves_the_root(tmp_path):
    outside = open_database(tmp_path)
    outside.execute("CREATE TABLE secret AS SELECT 1 AS a")
    db = open_database(tmp_path / "root")
    before = files_under(tmp_path)
    for name in ("../secret", "...secret", "../.secret", f"{tmp_path}/secret", f"{tmp_path}.secret"):
        for statement in ("SELECT * FROM", "DESCRIBE", "SELECT 1 FROM (SELECT 1) s,"):
            with pytest.raises(RuntimeError, match="does not exist"):
                db.execute(f'{statement} "{name}"')
    assert files_under(tmp_path) == before


def test_show_databases_looks_in_the_root(db, tmp_path):
    (tmp_path / "archive").mkdir()
    (tmp_path / "archive" / "fts_config.json").write_text("{}")
    (tmp_path / "empty").mkdir()
    db.use_database_("sales")
    db.execute("CREATE TABLE t (a INT); CREATE TEMP TABLE scratch (a INT)")
    assert rows(db, "SHOW DATABASES") == [("archive",), ("main",), ("sales",)]
    assert list((tmp_path / "empty").iterdir()) == []


def test_a_cached_query_follows_its_table(db):
    for number, column in enumerate("abcd"):
        db.execute(f"DROP TABLE IF EXISTS t; CREATE TABLE t AS SELECT {number} AS {column}")
        assert arrow(db, "SELECT * EXCLUDE (_id) FROM t").to_pydict() == {column: [number]}


def test_variables_belong_to_their_session(db, tmp_path):
    store(db, "t", a=range(300_000))

    def sums(number):
        own = open_database(tmp_path)
        own.execute(f"SET VARIABLE x = {number}")
        return {scalar(own, "SELECT SUM(a * 0 + $x) FROM t") for _ in range(10)}

    with ThreadPoolExecutor(4) as pool:
        assert list(pool.map(sums, range(4))) == [{300_000 * number} for number in range(4)]


@pytest.mark.parametrize(
    "sql",
    [
        "SELECT COUNT(*) FROM (SELECT s, SUM(a) AS n FROM t GROUP BY s) g WHERE n > 0",
        "SELECT MAX(y.s) FROM t x JOIN t y ON x.a = y.a",
        "SELECT s FROM t ORDER BY s",
        "SELECT x.a, y.a FROM t x CROSS JOIN (SELECT a FROM t LIMIT 100000) y",
        "WITH c AS (SELECT s, RAND() AS r FROM t) SELECT MAX(s), MAX(r) FROM c UNION ALL SELECT MIN(s), MIN(r) FROM c",
        "WITH RECURSIVE n(v) AS (SELECT 1 UNION ALL SELECT v FROM n, (SELECT 1 FROM t LIMIT 9) s) SELECT COUNT(*) FROM n",
    ],
)
def test_a_query_beyond_the_memory_budget_fails_and_the_next_answers(db, monkeypatch, sql):
    store(db, "t", a=range(500_000), s=(f"{number * 7919 % 500_000:040}" for number in range(500_000)))
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    with pytest.raises(RuntimeError, match=r"query memory budget exceeded: .* limit 16777216\)"):
        arrow(db, sql)
    assert len(arrow(db, "SELECT * FROM t")) == 500_000


@pytest.mark.parametrize(
    ("megabytes", "sql", "answer"),
    [
        ("40", "SELECT t.i, t.s FROM t JOIN d ON t.i % 3 = d.k ORDER BY t.i DESC LIMIT 15000", [1_999_999, 1_985_000]),
        ("4", "SELECT COUNT(v) FROM t LATERAL VIEW STACK(2, i, i) e AS v", [4_000_000]),
    ],
    ids=["latest", "stack"],
)
def test_a_small_answer_fits_however_much_is_read(db, monkeypatch, megabytes, sql, answer):
    store(db, "t", i=range(2_000_000), s=(f"{number:050}" for number in range(2_000_000)))
    store(db, "d", k=range(3))
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", megabytes)
    found = [row[0] for row in rows(db, sql)]
    assert found[:: max(len(found) - 1, 1)] == answer


def test_a_long_text_in_memory_takes_its_place_once():
    code = """
        from support import open_memory_database
        db = open_memory_database()
        db.execute("CREATE TABLE t (k INT, s TEXT); INSERT INTO t VALUES (1, 'a')")
        for number in range(60):
            db.execute(f"UPDATE t SET s = '{number}{'x' * (4 << 20)}' WHERE k = 1")
            db.execute(f"INSERT INTO t VALUES (2, '{number}{'x' * (4 << 20)}'); DELETE FROM t WHERE k = 2")
        print(next(line.split()[1] for line in open("/proc/self/status") if line.startswith("VmHWM")))
    """
    assert int(run_python(code)) < 400_000 or SANITIZED  # KiB


@pytest.mark.sizes
@pytest.mark.skipif(SANITIZED, reason="measures memory")
def test_a_join_beyond_the_memory_budget_ends_before_it_takes_the_memory(tmp_path):
    code = """
        import sys
        from support import open_database

        def most_megabytes():
            return next(int(line.split()[1]) >> 10 for line in open("/proc/self/status") if line.startswith("VmHWM"))

        db = open_database(sys.argv[1])
        before = most_megabytes()
        try:
            db.execute("SELECT COUNT(*) FROM t x JOIN t y ON x.k = y.k")
        except RuntimeError as error:
            assert "query memory budget exceeded" in str(error)
            print(most_megabytes() - before)
    """
    db = open_database(tmp_path)
    store(db, "t", k=range(0, 3_500_000 * 1_234_567_891, 1_234_567_891))
    db.close()
    assert int(run_python(code, tmp_path, env={"CORV_QUERY_MEMORY_MB": "40"})) < 200


@pytest.mark.parametrize("sql", ["i FROM t ORDER BY {}", "i, RANK() OVER (ORDER BY {}) AS r FROM t"])
@pytest.mark.parametrize("key", ["LENGTH(s)", f"l2_distance(v, {[1] * 256})"], ids=["text", "vector"])
def test_a_computed_key_takes_no_more_memory_than_its_values(db, monkeypatch, sql, key):
    rows = 20_000
    store(db, "t", i=range(rows), s=(f"{number:1000}" for number in range(rows)), v=[[0.5] * 256] * rows)
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "8")
    assert len(arrow(db, f"SELECT {sql.format(key)}")) == rows


@pytest.mark.parametrize(
    ("entry", "query", "expected"),
    [
        ("SELECT * FROM t", "SELECT a.v, b.v FROM e a JOIN e b ON a.k = b.k - 1 WHERE a.k = 7", [(14, 16)]),
        (
            "SELECT k, SUM(v) AS s FROM t GROUP BY k",
            "SELECT a.s + b.s FROM e a, e b WHERE a.k = 7 AND b.k = 9",
            [(32,)],
        ),
        (
            "SELECT k + 0 AS k, v, note FROM t",
            "SELECT COUNT(v), (SELECT COUNT(*) FROM e x WHERE x.k < 5) FROM e",
            [(300_000, 5)],
        ),
        (
            "SELECT k AS id, k AS parent, e.word FROM t LATERAL VIEW EXPLODE(SPLIT('p,q', ',')) e AS word",
            "SELECT COUNT(*) FROM e a JOIN e b ON a.id = b.parent AND a.word = b.word WHERE a.id < 9 AND b.id < 9",
            [(18,)],
        ),
        (
            "SELECT k, RAND() AS r FROM t WHERE k < 150000",
            "SELECT COUNT(*) FROM e a JOIN e b ON a.k = b.k AND a.r = b.r WHERE a.k < 9",
            [(9,)],
        ),
    ],
)
def test_an_entry_that_is_read_twice_takes_no_memory_for_what_nobody_wants(db, monkeypatch, entry, query, expected):
    store(
        db,
        "t",
        k=range(300_000),
        v=range(0, 600_000, 2),
        note=[f"a note of some length, number {k}" for k in range(300_000)],
    )
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "12")
    assert rows(db, f"WITH e AS ({entry}) {query}") == expected


@pytest.mark.parametrize(
    "sql",
    [
        "SELECT c.id, COUNT(o.k) FROM c LEFT JOIN o ON o.k = c.id AND o.v >= c.least GROUP BY c.id",
        "SELECT q.h, COUNT(q.text) FROM (SELECT k, v + 1 AS h, v * 2 AS twice, text FROM o) q "
        "LEFT JOIN c ON c.id = q.k WHERE q.h > 0 AND q.twice >= 0 GROUP BY q.h",
    ],
)
def test_an_outer_join_holds_its_smaller_side(db, monkeypatch, sql):
    rows_of_each = 40_000
    store(
        db,
        "o",
        k=(n % 10 for n in range(10 * rows_of_each)),
        v=(n % 10 for n in range(10 * rows_of_each)),
        text=(f"{n:060}" for n in range(10 * rows_of_each)),
    )
    store(db, "c", id=range(10), least=[0] * 10)
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "12")
    assert sorted(rows(db, sql)) == [(n + ("q.h" in sql), rows_of_each) for n in range(10)]


def test_chance_decides_once_for_each_row(db):
    """Neither may a page read its rows a second time, nor a join group them first."""
    store(db, "t", k=range(100_000), one=[1] * 100_000)
    store(db, "u", k=range(1000), one=[1] * 1000)
    condition = "k > (SELECT COUNT(*) * RAND() * 1000 FROM u WHERE u.k < t.k % 10 + 1)"
    assert len(rows(db, f"SELECT k, one FROM t WHERE {condition} ORDER BY k LIMIT 5")) == 5
    pairs = scalar(db, "SELECT COUNT(*) FROM u LEFT JOIN t ON u.one = t.one AND RAND() < 0.5 WHERE u.k < 11")
    assert 540_000 < pairs < 560_000


def test_an_equality_in_where_makes_a_join_of_a_product(db):
    store(db, "t", a=range(300_000))
    assert scalar(db, "SELECT COUNT(*) FROM t x, t y, t z WHERE y.a = x.a + 1 AND (z.a = y.a AND z.a > 9)") == 299_990


def test_a_recursive_walk_finds_each_node_once_and_leaves_no_file(db, tmp_path):
    generator = random.Random(1)
    edges = [(generator.randrange(50_000), generator.randrange(50_000)) for _ in range(150_000)]
    store(db, "edges", source=(edge[0] for edge in edges), target=(edge[1] for edge in edges))
    start = edges[0][0]
    reached, size = {start}, 0
    while len(reached) > size:
        size = len(reached)
        reached |= {target for source, target in edges if source in reached}

    before = files_under(tmp_path)
    walk = "WITH RECURSIVE r(n) AS (SELECT {} UNION SELECT {} FROM r JOIN edges ON source = n) SELECT n FROM r"
    assert sorted(n for (n,) in rows(db, walk.format(start, "target"))) == sorted(reached)
    with pytest.raises(RuntimeError, match="Divide by zero"):
        db.execute(walk.format(start, "target / 0"))
    assert files_under(tmp_path) == before


@pytest.mark.parametrize("numbers", [range(1, 41), range(40, 0, -1)], ids=["inner first", "outer first"])
def test_views_that_double_forty_times_are_an_error(db, numbers):
    db.execute("CREATE VIEW v0 AS SELECT 1 AS a")
    with pytest.raises(RuntimeError, match="too large"):
        for n in numbers:
            db.execute(f"CREATE VIEW v{n} AS SELECT x.a FROM v{n - 1} x JOIN v{n - 1} y ON x.a = y.a")
        db.execute("SELECT * FROM v40")


def test_deep_queries_end_in_an_answer_or_an_error(db):
    def chain(entries, levels):
        bodies = (
            f"c{n} AS ({'SELECT a + 1 AS a FROM (' * levels}SELECT a FROM c{n - 1}{') s' * levels})"
            for n in range(1, entries)
        )
        return f"WITH c0 AS (SELECT 0 AS a), {', '.join(bodies)} SELECT a FROM c{entries - 1}"

    def joins(count):
        return "WITH c AS (SELECT 1 AS a) SELECT COUNT(*) FROM c" + ", c" * count

    assert scalar(db, chain(200, 1)) == 199
    assert scalar(db, joins(500)) == 1
    assert len(rows(db, " UNION ALL ".join(["SELECT 1"] * 900))) == 900
    for sql in (chain(300, 100), joins(50_000)):
        with pytest.raises(RuntimeError, match="nested too deeply"):
            db.execute(sql)


DEEP_QUERIES = """
    import threading
    from support import open_memory_database
    def run(sql):
        try:
            db.execute(sql)
            print("answer")
        except RuntimeError as error:
            print("nested too deeply" in str(error))
    db = open_memory_database()
    subqueries, sums = "SELECT (" * 198 + "SELECT 1" + ")" * 198, "SELECT " + "(1 + " * 450 + "1" + ")" * 450
    for stack in 0, 1 << 20, 256 << 10:
        threading.stack_size(stack)
        for sql in subqueries, sums:
            thread = threading.Thread(target=run, args=[sql])
            thread.start()
            thread.join()
"""


def test_the_depth_of_a_query_is_held_to_the_stack_of_its_thread():
    unlimited = [resource.RLIM_INFINITY] * 2
    output = run_python(DEEP_QUERIES, preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_STACK, unlimited))
    assert output.split("\n")[:6] == ["answer"] * 2 + ["True"] * 4


def test_rounds_of_a_recursion_take_no_more_memory_than_their_rows():
    code = """
        import sys
        from support import open_memory_database
        db = open_memory_database()
        sql = "WITH RECURSIVE n(v) AS (SELECT 1 UNION ALL SELECT v + 1 FROM n WHERE v < {}) SELECT v FROM n"
        for rounds in 10, 100_000:
            db.execute(sql.format(rounds))
            print(next(line.split()[1] for line in open("/proc/self/status") if line.startswith("VmHWM")))
    """
    before, after = map(int, run_python(code).split())
    assert SANITIZED or after - before < 60_000


def test_a_thousand_computed_keys_take_no_more_memory_than_a_part_of_the_rows():
    code = """
        import sys
        from support import open_memory_database
        db = open_memory_database()
        db.execute("CREATE TABLE t (i BIGINT)")
        db.store_columnar({"i": list(range(200_000))})
        for sql in "SELECT 1", "SELECT i FROM t ORDER BY {} LIMIT 1", "SELECT COUNT(*) FROM t GROUP BY {}":
            db.execute(sql.format(", ".join(f"i % 2 + {key}" for key in range(1000))))
            print(next(line.split()[1] for line in open("/proc/self/status") if line.startswith("VmHWM")))
    """
    before, ordered, grouped = map(int, run_python(code).split())
    assert SANITIZED or max(ordered, grouped) - before < 800_000


CREATE_VIEWS = """
    import sys
    from support import open_database
    db = open_database(sys.argv[1])
    for n in range(int(sys.argv[3])):
        db.execute(f"CREATE VIEW {sys.argv[2]}{n} AS SELECT {n} AS n")
        print(n, flush=True)
"""


def test_processes_create_views_at_once(db, tmp_path):
    killed = start_python(CREATE_VIEWS, tmp_path, "k", 100_000)
    others = [start_python(CREATE_VIEWS, tmp_path, prefix, 40) for prefix in "ab"]
    for _ in range(30):
        acknowledged = int(killed.stdout.readline())
        assert scalar(db, f"SELECT n FROM k{acknowledged}") == acknowledged
    killed.kill()
    killed.communicate()
    for process in others:
        finish(process)
    for prefix, count in (("a", 40), ("b", 40), ("k", 30)):
        assert [scalar(db, f"SELECT n FROM {prefix}{n}") for n in range(count)] == list(range(count))


@pytest.mark.skipif(SANITIZED, reason="measures time")
def test_views_are_not_parsed_again_while_their_file_is_new(db, tmp_path):
    db.execute(";".join(f"CREATE VIEW v{n} AS SELECT {' + '.join('1' * 50)} AS n" for n in range(100)))

    def cost(modified):
        start = time.process_time()
        for _ in range(300):
            os.utime(tmp_path / ".corv_views.json", modified)
            db.execute("SELECT n FROM v1")
        return time.process_time() - start

    cost((1, 1))
    assert cost(None) < 5 * cost((1, 1))


def test_a_damaged_views_file_is_named_and_left_alone(db, tmp_path):
    db.execute("CREATE TABLE t AS SELECT 1 AS a; CREATE VIEW v AS SELECT a FROM t; SELECT * FROM v")
    file = tmp_path / ".corv_views.json"
    whole = file.read_bytes()
    file.write_bytes(whole[: len(whole) // 2])
    for sql in ("CREATE VIEW w AS SELECT 1", "DROP VIEW v", "SELECT * FROM v"):
        with pytest.raises(RuntimeError, match=r"\.corv_views\.json"):
            db.execute(sql)
    assert file.read_bytes() == whole[: len(whole) // 2]
    assert scalar(db, "CREATE TABLE u AS SELECT a FROM t; SELECT a FROM u") == 1

    file.write_bytes(whole)
    db.execute("SELECT * FROM v; DROP VIEW v")
    assert not file.exists()


def plan(db, sql):
    return re.sub(r"\d+\.\d{3}ms", "…", scalar(db, sql)).split("\n")


def test_explain_analyze_of_a_write_names_its_steps(db):
    db.execute("CREATE TABLE t (a INT)")
    for change in "INSERT INTO t VALUES (1), (2)", "UPDATE t SET a = 3 WHERE a = 1":
        assert "  Actual Path: lock …, find …, write …" in plan(db, f"EXPLAIN ANALYZE {change}")
    db.execute("BEGIN")
    assert "  Actual Path: find …, buffer …" in plan(db, "EXPLAIN ANALYZE DELETE FROM t")


def test_explain_analyze_of_a_join(db, tmp_path):
    store(db, "t", a=range(100), b=["x", "y"] * 50)
    sql = """SELECT x.b AS name, COUNT(*), 1 FROM t x LEFT JOIN t ON t.a = x.a WHERE x.a > 0 GROUP BY x.b
             HAVING COUNT(*) > 1 ORDER BY name DESC LIMIT 5 OFFSET 1"""
    assert plan(db, f"EXPLAIN ANALYZE {sql}") == [
        "Query Plan:",
        "  Scan: table=t AS x",
        "    Rows: ~100",
        "    Columns: 2",
        "  Chosen Plan: OlapAggregation (estimated_cost=0.000, estimated_rows=0.0, stats=default)",
        "    Planning Time: …",
        "  LEFT JOIN: t",
        "  Filter: WHERE <predicate>",
        "  GroupBy: x.b",
        "  Filter: HAVING <predicate>",
        "  Sort: name DESC",
        "  Limit: 5",
        "  Offset: 1",
        "  Output: x.b AS name, COUNT(*), <expr>",
        "  Execution Time: …",
        "  Actual Time: …",
        "  Actual Path: hash_join",
        "  Actual Rows: 1",
        "  Feedback Recorded: yes",
    ]
    assert (tmp_path / "t.corv.plan_feedback").exists()


@pytest.mark.parametrize(
    ("sql", "line"),
    [
        ("SELECT * FROM t", "    Candidate: sequential-scan cost=10000.000 rows=10000.0 [chosen]"),
        (
            "SELECT a FROM t WHERE a = 1",
            "  Chosen Plan: OlapFilteredScan (estimated_cost=3875.000, estimated_rows=100.0, stats=default)",
        ),
        (
            "SELECT a FROM t WHERE _id = 7",
            "  Chosen Plan: OltpPrimaryKey { id_value: 7 } (estimated_cost=0.000, estimated_rows=0.0, stats=default)",
        ),
        ("SELECT a FROM nope", "  Scan: table=nope"),
        ("SELECT a FROM v", "  Scan: subquery AS v"),
        ("DROP TABLE t", "Query Plan: Discriminant(5)"),
        ("INSERT INTO t VALUES (1), (2)", "  Insert: table=t, rows=2"),
        ("ANALYZE SELECT a FROM v", "  Actual Path: generic_executor"),
        ("ANALYZE WITH c AS (SELECT 1) SELECT 1 FROM c, t", "  Actual Path: cte_inline"),
        ("ANALYZE WITH c AS (SELECT 1) SELECT 1 FROM c x, c y", "  Actual Path: cte_materialize"),
        (
            "ANALYZE WITH RECURSIVE c(n) AS (SELECT 1 UNION SELECT n FROM c) SELECT n FROM c",
            "  Actual Path: cte_recursive",
        ),
        ("ANALYZE DELETE FROM t WHERE a < 0", "  Actual Path: lock …, find …, write …"),
    ],
)
def test_explain(db, sql, line):
    store(db, "t", a=range(100))
    db.execute("CREATE VIEW v AS SELECT a FROM t")
    assert line in plan(db, f"EXPLAIN {sql}")
    assert scalar(db, "SELECT COUNT(*) FROM t") == 100
