"""Totals of whole columns: right at every moment, and had without reading rows where nothing has changed."""

import math
import os
import random
import shutil
import threading
import time

import pytest
from support import compact, finish, open_database, open_memory_database, rows, run_python, scalar, start_python
from support.side_formats import read_statistics

CALLS = (
    "COUNT(*), COUNT(n), SUM(n), MIN(n), MAX(n), AVG(n), COUNT(x), SUM(x), MIN(x), MAX(x), AVG(x), COUNT(s), MAX(b), "
    "SUM(CASE WHEN s IS NULL THEN 1 ELSE 0 END), SUM(CASE WHEN n IS NOT NULL THEN 1 ELSE 0 END)"
)
ROWS = 100_000


def fill(db, seed=1, count=ROWS):
    draw = random.Random(seed)
    db.create_table("t")
    db.store_columnar(
        {
            "n": [draw.choice([None, draw.randrange(-1000, 1000)]) for _ in range(count)],
            "x": [draw.choice([None, float("nan"), draw.random() * 1e9, draw.random()]) for _ in range(count)],
            "s": [draw.choice([None, "text"]) for _ in range(count)],
            "b": [draw.random() < 0.5 for _ in range(count)],
        }
    )
    compact(db)


def totals(db):
    return repr(rows(db, f"SELECT {CALLS} FROM t"))


def totals_of_rows(db):
    """The same from the general executor, which sees a condition."""
    return repr(rows(db, f"SELECT {CALLS} FROM t WHERE _id + 0 > 0"))


def test_totals_follow_every_change(db):
    fill(db)
    draw = random.Random(2)
    for _ in range(30):
        assert totals(db) == totals(db) == totals_of_rows(db)
        change = draw.choice(
            [
                "INSERT INTO t (n, x, s, b) VALUES (5, 0.5, 'new', true), (NULL, 1e17, NULL, false)",
                f"DELETE FROM t WHERE n = {draw.randrange(-1000, 1000)}",
                f"DELETE FROM t WHERE _id = {draw.randrange(ROWS)}",
                f"UPDATE t SET x = {draw.random()}, n = 7 WHERE n = {draw.randrange(-1000, 1000)}",
                "BEGIN; DELETE FROM t WHERE n < 0; INSERT INTO t (n) VALUES (1); ROLLBACK",
            ]
        )
        db.execute(change)


def test_no_digit_of_a_sum_shows_where_the_rows_lie(tmp_path):
    draw = random.Random(3)
    values = [draw.uniform(-1, 1) * 10 ** draw.randrange(-3, 10) for _ in range(ROWS)]
    db, in_memory = open_database(tmp_path), open_memory_database()

    def check(db, x):
        total = math.fsum(x)
        assert rows(db, "SELECT SUM(x), AVG(x) FROM t") == [(total, total / len(x))]
        assert rows(db, "SELECT 1, SUM(x), AVG(x) FROM t GROUP BY x < 1e300") == [(1, total, total / len(x))]
        assert rows(db, "SELECT SUM(x) OVER () FROM t LIMIT 1") == [(total,)]

    for one, x in [(db, values), (in_memory, values[::-1])]:
        one.create_table("t")
        one.store_columnar({"x": x})
        check(one, values)
    compact(db)
    assert rows(db, "SELECT SUM(x) FROM t") == [(math.fsum(values),)]
    db.store({"x": 1e17})
    db.close()
    db = open_database(tmp_path)
    db.use_table("t")
    check(db, [*values, 1e17])
    db.execute("DELETE FROM t WHERE x > 1e9 OR _id < 7000")
    kept = [x for x in values[6999:] if x <= 1e9]
    check(db, kept)
    compact(db)
    check(db, kept)


def test_a_column_without_values_has_no_extremes(db):
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (NULL)")
    compact(db)
    assert rows(db, "SELECT MIN(n), MAX(n) FROM t") == [(None, None)]
    db.execute("INSERT INTO t VALUES (7)")
    assert rows(db, "SELECT MIN(n), MAX(n) FROM t") == [(7, 7)]


def test_columns_that_came_after_the_statistics(db):
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    compact(db)
    assert rows(db, "SELECT SUM(n) FROM t") == [(1,)]
    names = [f"c{i}" for i in range(40)]
    for name in names:
        db.execute(f"ALTER TABLE t ADD COLUMN {name} BIGINT")
    assert rows(db, f"SELECT {', '.join(f'COUNT({name}), MAX({name})' for name in names)} FROM t") == [(0, None) * 40]


def test_totals_are_those_of_one_moment(tmp_path):
    db = open_database(tmp_path)
    db.create_table("t")
    db.store_columnar({"a": [1] * 50_000, "b": [-1] * 50_000})
    writer = start_python(
        """
        import sys
        from support import open_database
        db = open_database(sys.argv[1])
        db.use_table("t")
        for i in range(60):
            db.execute(f"INSERT INTO t (a, b) VALUES ({i}, {-i})")
            db.execute(f"BEGIN; UPDATE t SET a = {i}, b = {-i} WHERE _id < 100; {'COMMIT' if i % 2 else 'ROLLBACK'}")
            db.execute(f"DELETE FROM t WHERE _id = {i * 7 + 1}")
        """,
        tmp_path,
    )
    failures = []

    def read():
        while writer.poll() is None:
            [(a, b, count, rows_of_a)] = rows(db, "SELECT SUM(a), SUM(b), COUNT(*), COUNT(a) FROM t")
            if a + b != 0 or count != rows_of_a:
                failures.append((a, b, count, rows_of_a))

    readers = [threading.Thread(target=read) for _ in range(3)]
    [reader.start() for reader in readers]
    [reader.join() for reader in readers]
    finish(writer)
    assert not failures


ASK = f"""
    import sys
    from support import open_database, rows
    db = open_database(sys.argv[1])
    db.use_table("t")
    print(rows(db, "SELECT {CALLS} FROM t"))
"""


def test_a_new_process_answers_from_the_statistics_file(db, tmp_path):
    fill(db)
    expected = totals(db)
    statistics, table = tmp_path / "t.corv.stats", tmp_path / "t.corv"
    assert statistics.stat().st_mtime_ns == table.stat().st_mtime_ns
    db.close()
    assert run_python(ASK, tmp_path).strip() == expected

    # Only who reads no row answers with this.
    names = read_statistics(statistics.read_bytes())
    changed = statistics.read_bytes().replace(names["s"][0].to_bytes(8, "little"), (123).to_bytes(8, "little"))
    times = table.stat()
    statistics.write_bytes(changed)
    os.utime(statistics, ns=(times.st_atime_ns, times.st_mtime_ns))
    assert ", 123, " in run_python(ASK, tmp_path)


def test_a_reader_leaves_the_statistics_that_it_had_to_work_out(db, tmp_path):
    fill(db)
    statistics, table = tmp_path / "t.corv.stats", tmp_path / "t.corv"
    statistics.unlink()
    os.utime(table, (1e9, 1e9))
    db.close()
    assert run_python(ASK, tmp_path) == run_python(ASK, tmp_path)
    assert set(read_statistics(statistics.read_bytes())) == {"n", "x", "s", "b"}
    assert statistics.stat().st_mtime_ns == table.stat().st_mtime_ns


@pytest.mark.parametrize("damage", ["cut", "random", "other table", "older table"])
def test_statistics_that_do_not_belong_to_the_table_say_nothing(tmp_path, damage):
    db = open_database(tmp_path)
    fill(db)
    statistics, table = tmp_path / "t.corv.stats", tmp_path / "t.corv"
    older = tmp_path / "older"
    shutil.copy2(table, older)
    if damage == "older table":
        db.execute("DELETE FROM t WHERE n > 0")
        compact(db)
    expected = totals(db)
    db.close()
    times = table.stat()
    content = statistics.read_bytes()
    if damage == "cut":
        statistics.write_bytes(content[:-5])
        os.utime(statistics, ns=(times.st_atime_ns, times.st_mtime_ns))
    elif damage == "random":
        statistics.write_bytes(random.Random(1).randbytes(len(content)))
        os.utime(statistics, ns=(times.st_atime_ns, times.st_mtime_ns))
    elif damage == "other table":
        other = open_database(tmp_path / "other")
        fill(other, seed=5)
        other.close()
        shutil.copy2(tmp_path / "other/t.corv.stats", statistics)
    else:
        older.replace(table)
        db = open_database(tmp_path)
        db.use_table("t")
        expected = totals_of_rows(db)
        db.close()
    assert run_python(ASK, tmp_path).strip() == expected


def test_a_sum_does_not_show_where_the_rows_lie(db):
    draw = random.Random(1)
    xs = [draw.random() * 10.0 ** draw.randrange(-8, 8) for _ in range(300_000)]
    db.create_table("t")
    db.store_columnar({"x": xs[:200_000]})
    compact(db)
    time.sleep(0.05)
    assert scalar(db, "SELECT SUM(x) FROM t") == math.fsum(xs[:200_000])
    db.close()
    db.use_table("t")
    assert scalar(db, "SELECT SUM(x) FROM t") == math.fsum(xs[:200_000])
    for end in range(200_001, 200_400):
        db.store({"x": xs[end - 1]})
        assert scalar(db, "SELECT SUM(x) FROM t") == math.fsum(xs[:end])
