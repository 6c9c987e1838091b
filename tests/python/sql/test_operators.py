"""Inputs large enough for the parallel routes of grouping, sorting, joins and windows, against plain Python.

Answers are compared in their order, which must not depend on how the work was shared out.
"""

import datetime
import math
import os
import random
import time
from bisect import bisect_left, bisect_right
from collections import defaultdict, namedtuple
from operator import attrgetter

import pytest
from support import (
    SANITIZED,
    arrow,
    compact,
    open_database,
    open_memory_database,
    rows,
    run_python,
    scalar,
    without_rewrites,
)

Row = namedtuple("Row", "i few dense sparse x kind word note")
ROW_COUNT = 200_000


def make_row(i, draw):
    def sometimes(value):
        return None if draw.random() < 0.03 else value

    return Row(
        i,
        few=sometimes(draw.randrange(-3, 4)),
        dense=sometimes(draw.randrange(60_000)),
        sparse=sometimes(draw.randrange(-50_000, 50_000) * 9_007_199_254_741),
        x=sometimes(draw.randrange(-4000, 4000) / 4),  # their sums are exact in any order
        kind=sometimes(f"kind {i // 30_000 + draw.randrange(4)}"),  # each row group has another dictionary
        word=sometimes(f"w{draw.randrange(40_000)}"),
        note=sometimes("a long beginning that many share " * draw.randrange(4) + str(draw.randrange(3000))),
    )


@pytest.fixture(scope="module")
def table():
    draw = random.Random(1)
    return [make_row(i, draw) for i in range(ROW_COUNT)]


def store(directory, table, codec="none", **more_columns):
    db = open_database(directory)
    db.create_table("t")
    assert db.set_compression(codec)
    db.store_columnar(dict(zip(Row._fields, map(list, zip(*table, strict=True)), strict=True)) | more_columns)
    compact(db)
    return db


# Compressed row groups are short, so the table is read in many waves.
@pytest.fixture(scope="module", params=["none", "lz4"])
def large(request, table, tmp_path_factory):
    return store(tmp_path_factory.mktemp("large"), table, request.param)


def assert_same(actual, expected):
    """Names the first difference: a report of all would take minutes."""
    assert next(((a, e) for a, e in zip(actual, expected, strict=False) if a != e), None) is None
    assert len(actual) == len(expected)


def groups(table, keys):
    result = defaultdict(list)
    key_of = attrgetter(*keys.split(", "))
    for row in table:
        result[key_of(row)].append(row)
    return result


def ordered(table, keys):
    result = list(table)
    for name, *direction in map(str.split, reversed(keys.split(", "))):
        value = attrgetter(name)
        result.sort(key=lambda row: (value(row) is None, value(row)), reverse=bool(direction))
    return result


def present(values):
    return [value for value in values if value is not None]


@pytest.mark.parametrize("keys", ["few", "kind, few", "dense", "sparse", "x", "word", "note, kind"])
def test_groups(large, table, keys):
    expected = []
    for group in groups(table, keys).values():
        xs, words = present(row.x for row in group), present(row.word for row in group)
        kinds = dict.fromkeys(present(row.kind for row in group))
        totals = sum(xs) if xs else None, min(words, default=None), len(set(words)), ",".join(words), "\0".join(kinds)
        expected.append((group[0].i, len(group), *totals))
    calls = "i, COUNT(*), SUM(x), MIN(word), COUNT(DISTINCT word), GROUP_CONCAT(word), COLLECT_SET(kind)"
    assert_same(rows(large, f"SELECT {calls} FROM t GROUP BY {keys}"), expected)
    assert_same(rows(large, f"SELECT DISTINCT ON ({keys}) i FROM t"), [row[:1] for row in expected])


@pytest.mark.parametrize("keys", ["x DESC", "sparse", "kind DESC, few, word", "note DESC, x", "i DESC"])
def test_order_and_pages(large, table, keys):
    expected = [(row.i, row.kind) for row in ordered(table, keys)]
    sql = f"SELECT i, kind FROM t ORDER BY {keys}"
    assert_same(rows(large, sql), expected)
    for limit, offset in [(1, 0), (20, 3), (10, 9000), (40_000, 100_000)]:
        assert_same(rows(large, f"{sql} LIMIT {limit} OFFSET {offset}"), expected[offset : offset + limit])


@pytest.mark.parametrize(
    "query",
    [
        "SELECT i, kind, note FROM t ORDER BY i",
        "SELECT i, kind, note FROM t ORDER BY i DESC",
        "SELECT i, kind, note FROM t ORDER BY i DESC NULLS LAST, kind",
        "SELECT i, word FROM t WHERE few > 0 ORDER BY few",  # nearly all rows tie
        "SELECT _id, i FROM t ORDER BY _id DESC",
        "SELECT few, i FROM t ORDER BY few, i DESC",
        "SELECT i, twice, word FROM (SELECT *, dense * 2 AS twice FROM t WHERE x > 0) AS s ORDER BY i DESC, twice",
        "SELECT i, number FROM (SELECT i, number, word FROM t) AS s ORDER BY number DESC NULLS LAST, word",
        "SELECT i, number FROM t ORDER BY number DESC",
        "SELECT i, whole FROM t ORDER BY whole DESC NULLS LAST",
        "SELECT i, whole FROM t WHERE few > 0 ORDER BY whole DESC",
        "SELECT i, few FROM t ORDER BY few DESC",
        "SELECT i, word FROM t",
        "SELECT i, above FROM (SELECT i, (SELECT t.few + 1) AS above FROM t) AS s ORDER BY i DESC, above",
    ],
)
def test_pages_of_a_changed_table(changed, query):
    expected = rows(changed, query)
    for limit, offset in [(1, 0), (10, 3), (20, 60_000)]:
        assert repr(rows(changed, f"{query} LIMIT {limit} OFFSET {offset}")) == repr(expected[offset : offset + limit])


def test_conditions_that_nearly_all_rows_meet(changed):
    """Zone maps prove them for whole row groups, but not for a NULL, a NaN or a changed cell."""
    values = rows(changed, "SELECT i, number FROM t")
    conditions = {
        "i >= 0": lambda i, _: i is not None and i >= 0,
        "i < 250000": lambda i, _: i is not None and i < 250_000,
        "i BETWEEN -4 AND 199000": lambda i, _: i is not None and -4 <= i <= 199_000,
        "i IS NOT NULL": lambda i, _: i is not None,
        "i <> 400000 OR few > 100": lambda i, _: i is not None,
        "number >= 0": lambda _, number: number is not None and number >= 0,
    }
    for condition, holds in conditions.items():
        assert rows(changed, f"SELECT COUNT(*) FROM t WHERE {condition}") == [(sum(holds(*row) for row in values),)]


@pytest.fixture(scope="module", params=["none", "lz4"])
def changed(request, table, tmp_path_factory):
    """Sorted numbers, some of which were changed since, and a NaN where the least numbers are."""
    numbers = list(map(float, range(1, ROW_COUNT)))
    db = store(
        tmp_path_factory.mktemp("changed"), table, request.param, number=[math.nan, *numbers], whole=[0.5, *numbers]
    )
    rows(db, "SELECT i FROM t ORDER BY whole DESC, i DESC LIMIT 1")  # from now on it knows that these have no NULL
    rows(db, "SELECT i FROM t ORDER BY i DESC LIMIT 1")
    db.execute("UPDATE t SET i = -5 WHERE i = 150000")
    db.execute("UPDATE t SET i = 300000, word = 'new' WHERE i = 20")
    db.execute("UPDATE t SET i = NULL WHERE i IN (99, 70000, 180000)")
    db.execute("UPDATE t SET whole = NULL WHERE i = 100000")
    assert db.replace(31, {"whole": math.nan})
    db.execute("DELETE FROM t WHERE i = 1 OR i > 199990 AND i < 200000")
    db.execute("INSERT INTO t (i, few, kind) VALUES (-4, 1, 'kind 9'), (NULL, 2, NULL), (250000, 3, 'kind 0')")
    return db


@pytest.mark.parametrize(
    ("key", "left_rows", "right_rows"),
    [("i", 150_000, ROW_COUNT), ("sparse", ROW_COUNT, 80_000), ("word", 50_000, 90_000), ("few", 12, ROW_COUNT)],
)
def test_joins(large, table, key, left_rows, right_rows):
    left, right = table[:left_rows], table[-right_rows:]
    by_key = groups(right, key)
    by_key.pop(None, None)
    partners = [[b for b in by_key.get(getattr(a, key), ()) if (a.i + 2 * b.i) % 5 < 2] for a in left]
    pairs = [
        (a.i, b and b.i, b and b.kind, b and b.note) for a, bs in zip(left, partners, strict=True) for b in bs or [None]
    ]
    matched = {pair[1] for pair in pairs}

    def join(columns, kind):
        return rows(
            large,
            f"SELECT {columns} FROM (SELECT * FROM t WHERE i < {left_rows}) a {kind} JOIN "
            f"(SELECT * FROM t WHERE i >= {ROW_COUNT - right_rows}) b ON a.{key} = b.{key} AND (a.i + 2 * b.i) % 5 < 2",
        )

    unmatched = [(None, b.i, b.kind, b.note) for b in right if b.i not in matched]
    assert_same(join("a.i, b.i, b.kind, b.note", "FULL"), pairs + unmatched)
    assert_same(join("a.i", "LEFT SEMI"), [(a.i,) for a, bs in zip(left, partners, strict=True) if bs])
    inner = [pair[:2] for pair in pairs if pair[1] is not None]
    assert_same(
        join("a.i, b.i", "INNER"), sorted(inner, key=lambda p: p[::-1]) if right_rows > 2 * left_rows else inner
    )


@pytest.fixture(scope="module")
def spans():
    draw = random.Random(3)
    db = open_memory_database()
    for name, count in ("a", 400), ("b", 300):
        numbers = [[draw.choice([None, draw.randrange(90)]) for _ in range(count)] for _ in range(3)]
        floats = [draw.choice([None, math.nan, -0.0, draw.randrange(180) / 2]) for _ in range(count)]
        texts = [f"a long beginning {draw.randrange(60)}" for _ in range(count)]
        db.create_table(name)
        db.store_columnar(
            {"id": list(range(count)), "k": [n and n % 3 for n in numbers[0]], "x": numbers[1], "y": numbers[2]}
            | {"f": floats, "s": texts}
        )
    yield db
    db.close()


@pytest.mark.parametrize(
    "on",
    [
        "a.x BETWEEN b.x AND b.y",
        "b.x >= a.x AND b.x < a.f",
        "a.x <= b.y AND b.x <= a.y AND a.id <> b.id",
        "a.k = b.k AND a.f < b.x AND b.f >= a.f",
        "a.s > b.s",
        "a.x BETWEEN b.x - 3 AND b.x + a.id % 5",
        "a.x - 2 > b.y AND b.f + 1 >= a.f AND a.y <= b.x * 2",
    ],
)
def test_joins_by_comparison(spans, on):
    with without_rewrites():  # tests every pair
        pairs = rows(spans, f"SELECT a.id, b.id FROM a, b WHERE {on}")
    left, right = (
        set(range(count)) - set(ids) for count, ids in zip((400, 300), zip(*pairs, strict=True), strict=True)
    )
    assert pairs and left

    def join(kind, ids="a.id, b.id"):
        return rows(spans, f"SELECT {ids} FROM a {kind} JOIN b ON {on} ORDER BY {ids}")

    def ordered(pairs):
        return sorted(pairs, key=lambda pair: [(id is None, id) for id in pair])

    alone, other = [(id, None) for id in left], [(None, id) for id in right]
    assert join("") == ordered(pairs)
    assert join("LEFT") == ordered(pairs + alone)
    assert join("RIGHT") == ordered(pairs + other)
    assert join("FULL") == ordered(pairs + alone + other)
    assert join("LEFT SEMI", "a.id") == [(id,) for id in range(400) if id not in left]
    assert join("LEFT ANTI", "a.id") == [(id,) for id in sorted(left)]
    assert scalar(spans, f"SELECT COUNT(*) FROM a JOIN b ON {on}") == len(pairs)


@pytest.fixture(scope="module")
def events():
    """Many events, and few ranges with bounds of each type."""
    draw = random.Random(5)
    extremes = [None, -(2**63), 2**63 - 1]
    floats = [None, math.nan, math.inf, -math.inf, -0.0]

    def columns(count):
        days = draw.choices(range(-400, 400), k=count)
        return {
            "id": list(range(count)),
            "n": [draw.choice(extremes) if draw.random() < 0.1 else draw.randrange(-5000, 5000) for _ in range(count)],
            "f": [
                draw.choice(floats) if draw.random() < 0.1 else draw.randrange(-9999, 9999) / 2 for _ in range(count)
            ],
            "s": [f"{draw.randrange(100):02}" for _ in range(count)],
            "d": [str(datetime.date(1970, 1, 1) + datetime.timedelta(day)) for day in days],
        }

    db = open_memory_database()
    for name, count in ("e", 140_000), ("r", 7):
        db.execute(f"CREATE TABLE {name} (id BIGINT, n BIGINT, f DOUBLE, s TEXT, d DATE)")
        db.store_columnar(columns(count))
    yield db
    db.close()


@pytest.mark.parametrize(
    "on",
    [
        "e.n BETWEEN r.n AND r.n + 300.5",
        "e.n > r.f AND e.f <= r.n AND e.id % 3 = 0",
        "e.s BETWEEN r.s AND '99' AND e.d < r.d",
        "e.f * 2 < r.n AND e.n >= r.id - 4000",
        "e.n > r.n AND r.n IS NULL",
    ],
)
def test_few_ranges_of_many_rows(events, on):
    """The extremes of the ranges thin out the events before the join."""
    sums = "r.id, COUNT(e.id), SUM(e.id)"
    with without_rewrites():  # tests every pair
        found = rows(events, f"SELECT {sums} FROM e, r WHERE {on} GROUP BY r.id")
        within = rows(events, f"SELECT COUNT(DISTINCT e.id) FROM e, r WHERE {on}")
    alone = [(id, 0, None) for id in range(7) if id not in {row[0] for row in found}]
    assert sorted(rows(events, f"SELECT {sums} FROM e JOIN r ON {on} GROUP BY r.id")) == sorted(found)
    for kept in f"r LEFT JOIN e ON {on}", f"e RIGHT JOIN r ON {on}":
        assert sorted(rows(events, f"SELECT {sums} FROM {kept} GROUP BY r.id")) == sorted(found + alone)
    assert rows(events, f"SELECT COUNT(*) FROM e LEFT SEMI JOIN r ON {on}") == within
    assert scalar(events, f"SELECT COUNT(*) FROM r LEFT ANTI JOIN e ON {on}") == len(alone)


def test_rows_outside_all_ranges_take_no_memory(monkeypatch):
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    db = open_memory_database()
    db.execute("CREATE TABLE r (low INT, high INT); INSERT INTO r VALUES (500, 600), (550, NULL), (700, 700), (9, -9)")
    db.create_table("e")
    db.store_columnar({"at": list(range(1_000_000))})
    on = "e.at BETWEEN r.low AND r.high"
    assert scalar(db, f"SELECT COUNT(*) FROM r LEFT JOIN e ON {on}") == 101 + 1 + 1 + 1
    groups = "(SELECT at, COUNT(*) AS n FROM e GROUP BY at)"
    assert scalar(db, f"SELECT SUM(n) FROM r JOIN {groups} e ON {on}") == 101 + 1


def test_groups_of_many_rows_are_kept_without_a_partner():
    db = open_memory_database()
    db.execute("CREATE TABLE big (g INT); CREATE TABLE other (id INT)")
    db.use_table("big")
    db.store_columnar({"g": [*range(100)] * 11_000})
    db.use_table("other")
    db.store_columnar({"id": list(range(50, 135_000))})
    sql = "SELECT COUNT(*), COUNT(o.id) FROM (SELECT g, COUNT(*) AS n FROM big GROUP BY g) k LEFT JOIN other o ON g = o.id"
    assert rows(db, sql) == [(100, 50)]


@pytest.mark.timeout(60)
@pytest.mark.parametrize("join", ["JOIN", "LEFT JOIN"])
def test_neighbours_of_many_rows(join):
    """All pairs would take minutes."""
    db = open_memory_database()
    count = 500_000
    db.create_table("t")
    db.store_columnar({"at": [n * 7 % count for n in range(count)]})
    near = f"SELECT COUNT(*) FROM t a {join} t b ON a.at BETWEEN b.at - 1 AND b.at + 1"
    assert scalar(db, near) == 3 * count - 2


def test_overlaps_of_many_spans():
    draw = random.Random(4)
    lows = sorted(draw.randrange(1_000_000) for _ in range(20_000))
    highs = [low + 1 + draw.randrange(500) for low in lows]
    db = open_memory_database()
    db.create_table("spans")
    db.store_columnar({"low": lows, "high": highs})
    ends = sorted(highs)
    expected = sum(bisect_left(lows, high) - bisect_right(ends, low) for low, high in zip(lows, highs, strict=True))
    assert scalar(db, "SELECT COUNT(*) FROM spans p JOIN spans q ON p.low < q.high AND q.low < p.high") == expected


def test_few_of_many_partners_by_comparison():
    """To sort all of them for each row would take ten times as long. Few are left by the last condition."""
    count, apart = 20_000, 5000
    x = random.Random(6).choices(range(count), k=count)
    db = open_memory_database()
    db.create_table("t")
    db.store_columnar({"id": list(range(count)), "x": x, "k": [id % 4 for id in range(count)]})
    pairs = [(a, b) for a in range(count) for b in range(a % apart, count, apart) if x[b] > x[a]]
    start = time.process_time()
    for on in "b.x > a.x", "b.k = a.k AND b.x > a.x":
        found = rows(db, f"SELECT a.id, b.id FROM t a LEFT JOIN t b ON {on} AND (b.id - a.id) % {apart} = 0")
        assert [pair for pair in found if pair[1] is not None] == pairs
    assert time.process_time() - start < 5


def test_a_row_with_more_partners_than_a_batch_holds(large):
    sql = "SELECT a.i, b.i FROM (SELECT i FROM t WHERE i < 4) a LEFT JOIN t b ON b.i * (a.i % 2) > 199997"
    assert rows(large, sql) == [(0, None), (1, 199998), (1, 199999), (2, None), (3, 199998), (3, 199999)]


@pytest.mark.parametrize(("partition", "order"), [("dense", "x"), ("kind", "few DESC, note")])
def test_windows(large, table, partition, order):
    expected = [None] * ROW_COUNT
    peer_key = attrgetter(*order.replace(" DESC", "").split(", "))
    for group in groups(ordered(table, order), partition).values():
        total, rank, before = 0, 1, None
        for number, row in enumerate(group, 1):
            total += row.i
            rank = rank if before and peer_key(before) == peer_key(row) else number
            expected[row.i] = (number, rank, total, before and before.word)
            before = row
    over = f"OVER (PARTITION BY {partition} ORDER BY {order})"
    assert_same(
        rows(large, f"SELECT ROW_NUMBER() {over}, RANK() {over}, SUM(i) {over}, LAG(word) {over} FROM t"), expected
    )


@pytest.mark.parametrize(
    ("rank", "places"),
    [
        ("ROW_NUMBER() OVER (ORDER BY i DESC)", "BETWEEN 90 AND 100"),
        ("ROW_NUMBER() OVER (ORDER BY i)", "<= 1000"),
        ("ROW_NUMBER() OVER (ORDER BY few)", "<= 1000"),
        ("ROW_NUMBER() OVER (PARTITION BY few ORDER BY kind DESC)", "<= 3"),
        ("RANK() OVER (PARTITION BY few, kind ORDER BY x, note)", "= 1"),
        ("DENSE_RANK() OVER (PARTITION BY kind ORDER BY x DESC NULLS LAST)", "IN (1, 4)"),
    ],
)
def test_the_first_rows_of_partitions(large, rank, places):
    query = f"SELECT i, place FROM (SELECT i, {rank} AS place FROM t) q WHERE place {places}"
    with without_rewrites():
        expected = rows(large, query)
    assert rows(large, query) == expected


def test_a_random_order_gives_each_row_one_key():
    db = open_memory_database()
    db.create_table("t")
    db.store_columnar({"k": [n % 10 for n in range(300_000)], "i": [n // 10 for n in range(300_000)]})
    first = "SELECT i FROM t WHERE t.k = o.k ORDER BY i + 100000.0 * random() LIMIT 1"
    # Sorted by a second draw, the first would be about 8,000.
    assert max(rows(db, f"SELECT ({first}) FROM (SELECT DISTINCT k FROM t) o"))[0] < 2000


@pytest.mark.sizes
@pytest.mark.parametrize(
    ("sources", "megabytes"),
    [("orders o JOIN prices p", "16"), ("orders o LEFT JOIN prices p", "16"), ("prices p JOIN orders o", "256")],
)
@pytest.mark.parametrize(
    ("condition", "places"),
    [
        ("ROW_NUMBER() = 1", [0]),
        ("ROW_NUMBER() BETWEEN 2 AND 3", [1, 2]),
        ("RANK() < 4", [0, 1, 2, 3]),
        ("DENSE_RANK() IN (1, 3)", [0, 1, 4, 5]),
    ],
)
def test_the_last_partners(monkeypatch, sources, megabytes, condition, places):
    """There is no room for all pairs. Every two prices are of one moment."""
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", megabytes)
    db = open_memory_database()
    count = 3000
    ats = [n * 7 % count for n in range(count)]
    db.create_table("prices")
    db.store_columnar({"at": [at // 2 for at in ats], "v": ats})
    db.create_table("orders")
    db.store_columnar({"id": ats, "at": [at + count for at in ats]})
    function, wanted = condition.split(" ", 1)
    numbered = f"SELECT o.id, p.at, {function} OVER (PARTITION BY o.id ORDER BY p.at DESC) AS place FROM {sources}"
    found = rows(db, f"SELECT id, at FROM ({numbered} ON p.at < o.at) q WHERE place {wanted} ORDER BY id, at DESC")
    assert found == [(order, (count - 1 - place) // 2) for order in range(count) for place in places]


@pytest.mark.parametrize("partition", ["o.id", "o.pair"])
@pytest.mark.parametrize("residual", ["", " AND (p.at + o.at) % 7 = 0"])
def test_the_first_partners_keep_their_order(partition, residual):
    """It decides among rows that tie."""
    db = open_memory_database()
    ats = [n * 7 % 300 for n in range(300)]
    for table in ("o", "p"):
        db.create_table(table)
        db.store_columnar({"id": ats, "pair": [at // 2 for at in ats], "at": [at // 5 for at in ats]})
    place = f"ROW_NUMBER() OVER (PARTITION BY {partition} ORDER BY p.at DESC) AS place"
    numbered = f"SELECT o.id, p.id AS other, {place} FROM o JOIN p ON p.at < o.at{residual}"
    query = f"SELECT * FROM ({numbered}) q WHERE place <= 3"
    with without_rewrites():
        expected = rows(db, query)
    assert rows(db, query) == expected


def test_the_first_partners_bring_no_error_from_behind_a_limit():
    db = open_memory_database()
    db.create_table("t")
    db.store_columnar({"id": list(range(600)), "one": [1] * 600, "rest": [600 - id - 1 for id in range(600)]})
    numbered = "SELECT a.id, a.rest, ROW_NUMBER() OVER (PARTITION BY a.id ORDER BY b.id) AS place FROM t a JOIN t b"
    query = f"SELECT id FROM ({numbered} ON a.one = b.one) q WHERE place = 1 AND 600 / q.rest > 0"
    assert rows(db, f"{query} LIMIT 2") == [(0,), (1,)]
    with pytest.raises(RuntimeError, match="Divide by zero"):
        db.execute(query)


def test_set_operations(large, table):
    right = {(row.word, row.few) for row in table[100_000:]}
    expected = [key for key in dict.fromkeys((row.word, row.few) for row in table) if key not in right]
    assert_same(rows(large, "SELECT word, few FROM t EXCEPT SELECT word, few FROM t WHERE i >= 100000"), expected)


def test_sums_of_floats_are_the_same_on_one_core(table, tmp_path):
    store(tmp_path, table, "lz4").close()
    code = """
        import os, sys
        os.sched_setaffinity(0, map(int, sys.argv[2:]))
        from support import open_database, rows
        db = open_database(sys.argv[1])
        for key in "few", "dense":
            print(hash(tuple(total or 0 for (total,) in rows(db, f"SELECT SUM(x / 7) FROM t GROUP BY {key}"))))
    """
    cores = sorted(os.sched_getaffinity(0))
    assert run_python(code, tmp_path, cores[0]) == run_python(code, tmp_path, *cores)


@pytest.mark.skipif(SANITIZED, reason="the size of the process says nothing")
def test_a_text_that_a_join_repeats_is_charged_before_it_is_copied(tmp_path):
    code = """
        import re, sys, pytest
        from support import open_database
        db = open_database(sys.argv[1])
        db.create_table("t")
        db.store_columnar({"i": list(range(1000))})
        db.create_table("long")
        db.store({"s": "x" * 1_000_000})
        for query in "GROUP_CONCAT(s) {}", "MAX(s) {} GROUP BY i", "DISTINCT i, s {}", "i {} GROUP BY i, s":
            with pytest.raises(RuntimeError, match="query memory budget exceeded"):
                db.execute("SELECT " + query.format("FROM t CROSS JOIN long"))
        print(re.search(r"VmHWM:\\s*(\\d+)", open("/proc/self/status").read())[1])
    """
    assert int(run_python(code, tmp_path, env={"CORV_QUERY_MEMORY_MB": "16"})) < 500_000  # KiB; the copies are 1 GB


@pytest.mark.skipif(SANITIZED, reason="the size of the process says nothing")
def test_rows_that_a_statement_keeps_are_charged(tmp_path):
    """But for as many as it has read from its tables, since any answer may be that large."""
    code = """
        import re, sys, pytest
        from support import open_database, rows
        db = open_database(sys.argv[1])
        db.execute("CREATE TABLE pairs (a BIGINT, b BIGINT)")
        db.create_table("t")
        db.store_columnar({"n": list(range(8000))})
        db.create_table("texts")
        db.store_columnar({"s": ["a," * 500] * 60_000})
        product = "SELECT a.n, b.n FROM t a JOIN t b ON a.n < b.n"
        for statement in (
            f"INSERT OVERWRITE pairs {product}",
            f"BEGIN; INSERT INTO pairs {product}",
            "SELECT s, piece FROM texts LATERAL VIEW EXPLODE(SPLIT(s, ',')) e AS piece",
            "SELECT CONCAT(s, s, s) FROM texts",
            "SELECT ARRAY(s, s, s) FROM texts",
        ):
            with pytest.raises(RuntimeError, match="query memory budget exceeded"):
                db.execute(statement)
            if "BEGIN" in statement:
                db.execute("ROLLBACK")
        with pytest.raises(RuntimeError, match="query memory budget exceeded"):
            # The same text stands on every row.
            db._execute_arrow_ipc("SELECT GROUP_CONCAT(s, ',') FROM (SELECT CONCAT(n) AS s FROM t) q")
        assert len(db.execute("SELECT s FROM texts")["columns_dict"]["s"]) == 60_000
        db.execute(f"INSERT INTO pairs {product}")  # in parts
        assert rows(db, "SELECT COUNT(*), MIN(b - a) FROM pairs") == [(8000 * 7999 // 2, 1)]
        used = dict(re.findall(r"(\\w+):\\s*(\\d+) kB", open("/proc/self/status").read()))
        print(int(used["VmHWM"]) - int(used["RssFile"]))  # without the pages of libraries
    """
    assert int(run_python(code, tmp_path, env={"CORV_QUERY_MEMORY_MB": "16"})) < 640_000  # KiB


def test_rows_may_be_deleted_that_are_too_many_to_list(tmp_path, monkeypatch):
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "2")
    db = open_database(tmp_path)
    db.create_table("t")
    db.store_columnar({"n": list(range(1_100_000))})
    db.execute("CREATE INDEX i ON t (n); UPDATE t SET n = -3 WHERE n = 1; INSERT INTO t VALUES (-6), (-7)")
    reader = open_database(tmp_path)
    reader.execute("BEGIN")
    before = rows(reader, "SELECT COUNT(*), SUM(n) FROM t")

    def check_reader():  # often enough that its transaction is never idle for long
        assert rows(reader, "SELECT COUNT(*), SUM(n) FROM t") == before

    assert rows(db, "DELETE FROM t WHERE n % 3 <> 0 OR n < -5") == [(733_334,)]
    check_reader()
    left = (1_099_998 // 3 + 2, sum(range(0, 1_100_000, 3)) - 3)
    assert rows(db, "SELECT COUNT(*), SUM(n) FROM t") == [left]
    assert rows(db, "SELECT _id FROM t WHERE n IN (-7, -3, 3, 4)") == [(2,), (4,)]
    db.execute("INSERT INTO t SELECT n + 2000000 FROM t UNION ALL SELECT n + 4000000 FROM t")
    check_reader()
    db.execute("CREATE TABLE child (n BIGINT REFERENCES t (n)); INSERT INTO child VALUES (3)")
    with pytest.raises(RuntimeError, match="child"):
        db.execute("DELETE FROM t")
    db.execute("DROP TABLE child")
    check_reader()
    assert rows(db, "DELETE FROM t") == [(3 * left[0],)]
    check_reader()
    db.execute("INSERT INTO t VALUES (5)")
    assert rows(db, "SELECT _id, n FROM t") == [(1_100_003 + 2 * left[0], 5)]
    check_reader()


def test_an_offset_beyond_the_first_batches(db):
    db.create_table("t")
    db.store_columnar({"i": list(range(200_000))})
    assert rows(db, "SELECT i FROM t LIMIT 3 OFFSET 150000") == [(150_000,), (150_001,), (150_002,)]
    assert rows(db, "SELECT i FROM t OFFSET 199998") == [(199_998,), (199_999,)]


def test_left_rows_without_partner_between_blocks(db):
    db.execute("CREATE TABLE a (k BIGINT); CREATE TABLE b (k BIGINT)")
    db.use_table("a")
    db.store_columnar({"k": [n % 3 for n in range(3000)]})
    db.use_table("b")
    db.store_columnar({"k": [0] * 500})
    pairs = arrow(db, "SELECT a._id, b.k FROM a LEFT JOIN b ON a.k = b.k")
    assert (pairs.num_rows, pairs.column(1).null_count) == (502_000, 2000)
