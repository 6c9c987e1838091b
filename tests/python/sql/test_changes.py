"""INSERT, UPDATE and DELETE against a model, with failures, and from several processes."""

import random
import sqlite3
import threading
import time
from collections import Counter
from concurrent.futures import ThreadPoolExecutor

import pytest
from support import SANITIZED, Elsewhere, finish, open_database, rows, scalar, seeds, start_python

EVERYTHING = "SELECT k, u, n, m, s FROM t"
OTHER = "import sys, support; support.open_database(sys.argv[1]).execute(sys.argv[2])"


def random_change(rng):
    """A statement that means the same here and in SQLite, and breaks no constraint: `u` is always ten times `k`."""
    key = lambda: rng.randrange(400)  # noqa: E731
    number = lambda: rng.choice(["NULL", rng.randrange(20)])  # noqa: E731
    text = lambda: rng.choice(["NULL", "''", f"'a long common beginning {rng.randrange(5)}'"])  # noqa: E731
    values = ", ".join(f"({k}, {10 * k}, {number()}, {text()})" for k in [key() for _ in range(rng.choice([1, 3, 60]))])
    is_free = "NOT EXISTS (SELECT 1 FROM t b WHERE b.k = t.k + 1)"
    where = rng.choice(
        [f"k = {key()}", f"u = {10 * key()}", f"n = {rng.randrange(20)}", f"s = {text()} AND k < {key()}"]
    )
    return rng.choice(
        [
            f"INSERT INTO t (k, u, n, s) VALUES {values} ON CONFLICT (k) DO NOTHING",
            f"INSERT INTO t (k, u, n, s) VALUES {values} ON CONFLICT (u) DO UPDATE SET n = excluded.n, s = n",
            f"INSERT INTO t (k, u, m, s) SELECT k + 1, u + 10, n, s FROM t WHERE {where} AND {is_free}",
            f"UPDATE t SET n = {number()} WHERE {where}",
            f"UPDATE t SET s = {text()}, n = k WHERE {where}",
            f"UPDATE t SET m = n, s = {text()} WHERE n IN (SELECT m + {rng.randrange(3)} FROM t WHERE {where})",
            f"DELETE FROM t WHERE {where}",
        ]
    )


def random_definition(rng):
    """Statements that leave the names of the columns."""
    return rng.choice(
        [
            ["ALTER TABLE t DROP COLUMN m", "ALTER TABLE t ADD COLUMN m BIGINT"],
            [f"ALTER TABLE t RENAME COLUMN {old} TO {new}" for old, new in ("nx", "mn", "xm")],
            ["DELETE FROM t WHERE k >= 0"],
        ]
    )


def random_question(rng):
    """It has one answer, the same as in SQLite."""
    one, other = rng.choices("kunms", k=2)
    low = rng.randrange(400)
    where = rng.choice(
        [
            *["", "", f"WHERE {one} IS NOT NULL", "WHERE s LIKE 'a long%3'", "WHERE m = n"],
            f"WHERE k BETWEEN {low} AND {low + rng.choice([0, 30, 300])}",
            f"WHERE n < {rng.randrange(20)} OR {one} IS NULL",
            f"WHERE u IN ({10 * low}, {10 * low + 10}, {10 * low + 50})",
            f"WHERE k IN (SELECT n + {low} FROM t)",
        ]
    )
    order = f"{one} {rng.choice(['ASC', 'DESC'])} NULLS {rng.choice(['FIRST', 'LAST'])}, k"
    numbered = f"SELECT *, ROW_NUMBER() OVER (PARTITION BY {other} ORDER BY {order}) AS r FROM t {where}"
    return rng.choice(
        [
            f"SELECT {other}, k FROM t {where} ORDER BY {order} LIMIT {rng.choice([1, 9, 200])} OFFSET {rng.choice([0, 7])}",
            f"SELECT COUNT(*), COUNT({one}), MIN({one}), MAX({other}), SUM(n) FROM t {where}",
            f"SELECT {one}, COUNT(*), MAX({other}) FROM t {where} GROUP BY {one}",
            f"SELECT DISTINCT {one}, {other} FROM t {where}",
            f"SELECT a.{one}, b.{other} FROM t a {rng.choice(['', 'LEFT '])}JOIN (SELECT * FROM t {where}) b ON a.n = b.k",
            f"SELECT k, r FROM ({numbered}) q WHERE r < {rng.choice([2, 4])}",
        ]
    )


def random_gamble(rng):
    """One that may break a constraint. Outside a transaction both engines judge it at once."""
    k, other = rng.randrange(400), rng.randrange(400)
    return rng.choice(
        [
            f"INSERT INTO t (k, u, n, s) VALUES ({k}, {10 * k}, 1, 'x'), ({other}, {10 * other}, 2, 'y')",
            f"UPDATE t SET k = {other}, u = {10 * other} WHERE k = {k}",
        ]
    )


def outcome(run, sql):
    try:
        return run(sql)
    except (RuntimeError, sqlite3.IntegrityError) as error:
        assert "constraint" in str(error) or "Duplicate key" in str(error), sql
        return "refused"


@pytest.mark.parametrize("seed", seeds(2))
def test_random_statements_leave_the_rows_that_sqlite_has(state, tmp_path, seed):
    """Two processes change the table in turn."""
    rng = random.Random(seed)
    db, model = state.open(tmp_path), sqlite3.connect(":memory:", isolation_level=None)
    for sql in [
        "CREATE TABLE t (k BIGINT PRIMARY KEY, u BIGINT, n BIGINT, m BIGINT, s TEXT)",
        "CREATE UNIQUE INDEX i ON t (u)",
    ]:
        db.execute(sql)
        model.execute(sql)
    databases, savepoints = [db] if state.in_memory else [db, Elsewhere(tmp_path)], []
    for step in range(500):
        roll = rng.random()
        if not model.in_transaction:
            db = rng.choice(databases)
        if roll < 0.75:
            sql = random_gamble(rng) if roll < 0.25 and not model.in_transaction else random_change(rng)
            count = outcome(lambda sql, db=db: db.execute(sql)["rows"][0][0], sql)
            assert count == outcome(lambda sql: model.execute(sql).rowcount, sql), sql
        else:
            if not model.in_transaction:
                sql = "BEGIN" if roll < 0.82 else "SELECT 1"
            elif roll < 0.85:
                sql, savepoints = f"SAVEPOINT s{step}", [*savepoints, f"s{step}"]
            elif roll < 0.92 and savepoints:
                last = rng.randrange(len(savepoints))
                sql, savepoints = f"ROLLBACK TO SAVEPOINT {savepoints[last]}", savepoints[:last]
            else:
                sql, savepoints = rng.choice(["COMMIT", "COMMIT", "ROLLBACK"]), []
            db.execute(sql)
            model.execute(sql)
        if rng.random() < 0.03 and not model.in_transaction:
            state.settle(tmp_path)
            for definition in random_definition(rng):
                rng.choice(databases).execute(definition)
                model.execute(definition)
        for question in EVERYTHING, random_question(rng):
            comparable = list if "LIMIT" in question else Counter
            assert comparable(rows(db, question)) == comparable(model.execute(question)), (question, sql)
    for db in databases:
        db.close()


@pytest.mark.parametrize(
    "sql",
    [
        "INSERT INTO t VALUES (5, 5, 'e'), (6, 6, 'a')",
        "INSERT INTO t VALUES (5, 5, 'e'), (6, 'x', 'f')",
        "INSERT INTO t SELECT k + 10, n * 40, k FROM t",
        "INSERT INTO t VALUES (5, 5, 'e'), (1, 7, 'g'), (3, 100, 'h') ON CONFLICT (k) DO UPDATE SET n = EXCLUDED.n",
        "INSERT OVERWRITE TABLE t SELECT k, n * 40 AS n FROM t",
        "UPDATE t SET s = 'c' WHERE k >= 2",
        "DELETE FROM t WHERE 1 / (k - 3) < 5",
        "CREATE UNIQUE INDEX other ON t (k, z)",
    ],
)
def test_a_statement_that_fails_at_its_last_row_changes_nothing(db, tmp_path, sql):
    db.execute("CREATE TABLE t (k BIGINT PRIMARY KEY, n BIGINT CHECK (n < 100), s TEXT)")
    db.execute("CREATE UNIQUE INDEX i ON t (s); INSERT INTO t VALUES (1, 1, 'a'), (2, 2, 'b'), (3, 3, 'c')")
    files = lambda: {path: path.read_bytes() for path in tmp_path.rglob("*") if path.is_file()}  # noqa: E731
    before = rows(db, "SELECT * FROM t"), db._table_epoch(), files()
    with pytest.raises(RuntimeError):
        db.execute(sql)
    assert (rows(db, "SELECT * FROM t"), db._table_epoch(), files()) == before
    db.execute("INSERT INTO t VALUES (5, 5, 'e')")


def test_keys_of_a_large_table_hold_through_many_small_writes(db):
    count = 100_000
    keys = random.Random(0).sample(range(10 * count), count)
    db.execute("CREATE TABLE t (id BIGINT PRIMARY KEY AUTOINCREMENT, name TEXT UNIQUE)")
    db.store_columnar({"id": keys, "name": [f"name {key}" for key in keys]})
    greatest = max(keys)
    for step, key in enumerate(sorted(keys)[:40], 1):
        with pytest.raises(OSError, match="duplicate value in column 'name'"):
            db.store({"name": f"name {key}"})
        assert db.execute(f"DELETE FROM t WHERE id = {key}")["rows"] == [[1]]
        db.store({"name": f"name {key}"})
        assert scalar(db, f"SELECT id FROM t WHERE name = 'name {key}'") == greatest + step


def test_the_last_of_a_few_scattered_changes_holds_when_the_store_is_saved_anew(db, tmp_path):
    db.create_table("t")
    db.store_columnar({"n": [0] * 5000})
    for id, n in [(4000, 1), (7, 2), (4000, 3), (7, 4), (4000, 5)]:
        db.execute(f"UPDATE t SET n = {n} WHERE _id = {id}")
    db.execute("DELETE FROM t WHERE _id <= 2")
    db.close()
    assert rows(open_database(tmp_path), "SELECT _id, n FROM t WHERE n > 0") == [(7, 4), (4000, 5)]


def test_a_changed_vector_takes_its_companion_along(db):
    db.execute("CREATE TABLE t (n BIGINT, v FLOAT32_VECTOR)")
    db.create_quantized_column("v", "half", "float16")
    db.execute("INSERT INTO t VALUES (1, '[1, 2]'), (2, '[3, 4]'); UPDATE t SET v = '[5, 6]' WHERE n = 1")
    db.execute("BEGIN; UPDATE t SET v = NULL WHERE n = 2; INSERT INTO t VALUES (3, '[7, 8]'); COMMIT")
    assert rows(db, "SELECT half FROM t") == [([5, 6],), (None,), ([7, 8],)]
    db.execute("INSERT OVERWRITE t SELECT * REPLACE (IF(n = 3, NULL, [9, 9]) AS v) FROM t")
    with pytest.raises(RuntimeError, match="'half' is system-maintained"):
        db.execute("INSERT OVERWRITE t SELECT n, v, [1, 2] AS half FROM t")
    assert rows(db, "SELECT half FROM t") == [([9, 9],), ([9, 9],), (None,)]


CLAIMS = """
    import random, sys
    from support import open_database
    db, me = open_database(sys.argv[1]), int(sys.argv[2])
    rng, mine = random.Random(me), set()
    for _ in range(400):
        value, old = rng.randrange(150), rng.choice([*mine, None, None])
        try:
            if old is None:
                db.execute(f"INSERT INTO t VALUES ({value}, {me})")
            elif value % 3:
                assert db.execute(f"UPDATE t SET value = {value} WHERE value = {old}")["rows"] == [[1]]
            else:
                assert db.execute(f"DELETE FROM t WHERE value = {old}")["rows"] == [[1]]
                value = None
        except RuntimeError as error:
            assert "Duplicate key" in str(error), error
        else:
            mine = (mine - {old} | {value}) - {None}
    print(*mine)
"""


def test_processes_never_share_a_value_of_a_unique_index(db, tmp_path):
    db.execute("CREATE TABLE t (value BIGINT, owner BIGINT); CREATE UNIQUE INDEX i ON t (value)")
    processes = [start_python(CLAIMS, tmp_path, owner) for owner in range(3)]
    claimed = [(int(value), owner) for owner, process in enumerate(processes) for value in finish(process).split()]
    assert sorted(rows(db, "SELECT value, owner FROM t")) == sorted(claimed)
    assert len({value for value, _ in claimed}) == len(claimed)


def test_definitions_of_another_process_hold_at_once(db, tmp_path):
    db.execute("CREATE TABLE t (a BIGINT); INSERT INTO t VALUES (1), (2), (3); DELETE FROM t WHERE a = 3")
    sql = "CREATE UNIQUE INDEX i ON t (a); CREATE TABLE child (p BIGINT REFERENCES t(a)); INSERT INTO child VALUES (2)"
    finish(start_python(OTHER, tmp_path, sql))
    with pytest.raises(RuntimeError, match="Duplicate key"):
        db.execute("INSERT INTO t VALUES (1)")
    with pytest.raises(RuntimeError, match="referenced by 'child.p'"):
        db.execute("DELETE FROM t WHERE a = 2")


def test_a_parent_never_goes_while_a_child_arrives(db, tmp_path):
    db.execute("CREATE TABLE parent (id BIGINT); CREATE TABLE child (p BIGINT REFERENCES parent(id))")
    db.execute("INSERT INTO parent VALUES " + ", ".join(f"({id})" for id in range(300)))
    racer = """
        import sys, support
        db = support.open_database(sys.argv[1])
        print(flush=True)
        input()
        for id in range(300):
            try:
                db.execute(sys.argv[2].format(id))
            except RuntimeError as error:
                assert "FOREIGN KEY" in str(error), error
    """
    statements = ["INSERT INTO child VALUES ({})", "DELETE FROM parent WHERE id = {}"]
    processes = [start_python(racer, tmp_path, sql, stdin=-1) for sql in statements]
    for process in processes:
        process.stdout.readline()
    for process in processes:
        print(file=process.stdin, flush=True)
    for process in processes:
        finish(process)
    assert rows(open_database(tmp_path), "SELECT p FROM child") == rows(db, "SELECT id FROM parent")


def test_whoever_gets_a_parents_lock_sees_the_child_that_was_written_under_it(db, tmp_path):
    db.execute("CREATE TABLE parent (id BIGINT); CREATE TABLE child (p BIGINT REFERENCES parent(id))")
    ids = range(2000)
    db.execute("INSERT INTO parent VALUES " + ", ".join(f"({id})" for id in ids))
    together = threading.Barrier(2, timeout=60)

    def race(sql):
        racer = open_database(tmp_path)
        for id in ids:
            together.wait()
            outcome(racer.execute, sql.format(id))

    with ThreadPoolExecutor() as pool:
        list(pool.map(race, ["INSERT INTO child VALUES ({})", "DELETE FROM parent WHERE id = {}"]))
    assert rows(db, "SELECT p FROM child") == rows(db, "SELECT id FROM parent")


def test_a_table_that_was_never_written_gets_no_file_from_add_column_or_truncate(db, tmp_path):
    db.execute("CREATE TABLE t (a BIGINT DEFAULT 1); TRUNCATE TABLE t; ALTER TABLE t ADD COLUMN b TEXT")
    finish(start_python(OTHER, tmp_path, "ALTER TABLE t ADD COLUMN c BIGINT"))
    assert not (tmp_path / "t.corv").exists()
    db.execute("INSERT INTO t (b, c) VALUES ('x', 2)")
    assert rows(db, "SELECT a, b, c FROM t") == [(1, "x", 2)]


def test_filters_find_the_present_cells_where_most_have_changed(db):
    model = sqlite3.connect(":memory:", isolation_level=None)
    cells = [{"k": k, "n": k % 50, "kind": f"kind {k % 7}", "own": f"own {k}"} for k in range(6000)]
    db.create_table("t")
    db.store_columnar({name: [row[name] for row in cells] for name in cells[0]})
    model.execute("CREATE TABLE t (k, n, kind, own)")
    model.executemany("INSERT INTO t VALUES (:k, :n, :kind, :own)", cells)
    seen, swapped = "UPDATE t SET n = 7, kind = 'seen', own = 'seen'", "UPDATE t SET n = k, kind = own, own = NULL"
    for changes in [
        [seen],
        [seen, swapped],
        [seen, f"{swapped} WHERE k % 9 = 2", f"{seen} WHERE k = 2"],
        [f"{swapped} WHERE k % 2 = 0", f"{seen} WHERE k % 2 = 1"],
        ["DELETE FROM t WHERE k % 11 = 3", f"{swapped} WHERE k % 10 > 0", f"{seen} WHERE k % 3 = 0"],
    ]:
        for sql in ["BEGIN", *changes]:  # a COMMIT might fold them in
            db.execute(sql)
            model.execute(sql)
        for test in ["n <> 7 AND n < 3000", "kind = 'kind 3'", "kind LIKE '%n%1'", "own IS NULL OR own > 'own 5'"]:
            question = f"SELECT k FROM t WHERE {test}"
            assert rows(db, question) == model.execute(question).fetchall(), (changes, test)
        db.execute("ROLLBACK")
        model.execute("ROLLBACK")


def cost_of_filter(db, test):
    times = []
    for _ in range(10):
        start = time.process_time()
        for _ in range(10):
            db.execute(f"SELECT COUNT(*) FROM t WHERE {test}")
        times.append(time.process_time() - start)
    return min(times)


@pytest.mark.skipif(SANITIZED, reason="measures time")
@pytest.mark.sizes
@pytest.mark.parametrize("test", ["n = 7", "s LIKE '%77%'"])
def test_a_filter_costs_little_more_where_some_cells_have_changed(db, test):
    db.create_table("t")
    db.store_columnar({"n": [n % 100 for n in range(500_000)], "s": [f"s{n}" for n in range(500_000)]})
    before = cost_of_filter(db, test)
    db.execute("UPDATE t SET n = 7, s = '777' WHERE _id % 70 = 0")
    assert cost_of_filter(db, test) < 5 * before  # 9 if each cell were spliced in


@pytest.mark.skipif(SANITIZED, reason="measures time")
@pytest.mark.sizes
def test_a_filter_reads_no_texts_that_have_been_replaced(db):
    db.create_table("t")
    db.store_columnar({"s": [f"note {n * 7919} of {n}" for n in range(100_000)]})
    before = cost_of_filter(db, "s LIKE 'n%7%9%of%'")
    db.execute("BEGIN; UPDATE t SET s = 'seen'")
    assert cost_of_filter(db, "s LIKE 'n%7%9%of%'") < before / 2
