"""Groups by the thousand and by the hundred thousand, beside Polars, in order of first appearance."""

import json
import math
import random

import numpy as np
import polars as pl
import pytest
from support import SANITIZED, TABLE_STATES, arrow, open_database, rows, run_python

ROWS = 600_000


@pytest.fixture(scope="module")
def frame():
    random = np.random.default_rng(1)
    texts = pl.Series([f"text {number:07}" for number in range(400_000)])
    return pl.DataFrame(
        {
            "few": random.integers(5, size=ROWS),
            "some": random.integers(-3000, 3000, size=ROWS),
            "many": random.integers(-200_000, 200_000, size=ROWS) * 7_368_787_123,
            "close": random.integers(-100_000, 100_000, size=ROWS),
            "f": random.integers(300_000, size=ROWS) / 8,
            "code": texts[random.integers(2000, size=ROWS)],
            "name": texts[random.integers(400_000, size=ROWS)],
            "v": random.integers(1000, size=ROWS),
            "x": random.integers(1000, size=ROWS) / 4,
        }
    ).with_columns(
        pl.when(pl.col("v") % 7 != 3).then(pl.col(name)).alias(name) for name in ["many", "close", "f", "name", "x"]
    )


@pytest.fixture(scope="module")
def db(frame, tmp_path_factory):
    database = open_database(tmp_path_factory.mktemp("groups"))
    database.create_table("t")
    database.store_columnar(frame.to_dict(as_series=False))
    return database


@pytest.mark.parametrize(
    "keys",
    [
        ["few"],
        ["some"],
        ["many"],
        ["close"],
        ["f"],
        ["name"],
        ["code", "few"],
        ["some", "few"],
        ["many", "name"],
        ["f", "code"],
    ],
    ids="-".join,
)
@pytest.mark.parametrize("threads", [None, "1", "4"])
def test_groups(db, frame, keys, threads, monkeypatch):
    if threads:
        monkeypatch.setenv("CORV_PARALLEL_SCAN", threads)
    expected = frame.group_by(keys, maintain_order=True).agg(
        pl.len().alias("n"),
        pl.col("x").count().alias("c"),
        pl.when(pl.col("x").count() > 0).then(pl.col("x").sum()).alias("s"),
        pl.col("v").sum().alias("v"),
        pl.col("name").min().alias("least"),
        pl.col("v").drop_nulls().n_unique().alias("d"),
        pl.col("v").quantile(0.5, "nearest").alias("p"),
        pl.col("code").first().alias("first"),
    )
    calls = "COUNT(*) AS n, COUNT(x) AS c, SUM(x) AS s, SUM(v) AS v, MIN(name) AS least, COUNT(DISTINCT v) AS d"
    calls += ", PERCENTILE_APPROX(v, 0.5) AS p"
    answer = arrow(db, f"SELECT {', '.join(keys)}, {calls}, code AS first FROM t GROUP BY {', '.join(keys)}")
    assert pl.from_arrow(answer).cast(expected.schema).equals(expected)


@pytest.mark.parametrize("keys", ["some", "close", "many, name"])
@pytest.mark.parametrize("order", [["n"], ["s"], ["least"], ["d", "least"], ["s", "code"]], ids="-".join)
def test_the_first_groups_by_a_result(db, keys, order):
    """Most groups tie in each of the results."""
    calls = "COUNT(*) AS n, SUM(x) AS s, MIN(name) AS least, COUNT(DISTINCT few) AS d"
    groups = f"SELECT {keys}, code, {calls} FROM t GROUP BY {keys}"
    all_groups = pl.from_arrow(arrow(db, groups))
    for descending in [False, True]:
        expected = all_groups.sort(order, descending=descending, nulls_last=not descending, maintain_order=True)
        by = ", ".join(f"{name} {'DESC' if descending else 'ASC'}" for name in order)
        for limit, offset in [(1, 0), (20, 35), (5000, 0)]:
            answer = pl.from_arrow(arrow(db, f"{groups} ORDER BY {by} LIMIT {limit} OFFSET {offset}"))
            assert answer.equals(expected[offset : offset + limit])
    some = all_groups.filter(pl.col("n") > 1).sort("n", descending=True, maintain_order=True)[:9]
    assert pl.from_arrow(arrow(db, f"{groups} HAVING COUNT(*) > 1 ORDER BY n DESC LIMIT 9")).equals(some)


@pytest.mark.parametrize("key", ["few", "some", "many", "name"])
def test_calls_that_share_a_column(db, frame, key):
    x, f = pl.col("x"), pl.col("f")
    calls = {
        "COUNT(x)": x.count(),
        "SUM(x)": pl.when(x.count() > 0).then(x.sum()),
        "AVG(x)": x.mean(),
        "MIN(x)": x.min(),
        "MAX(x)": x.max(),
        "PERCENTILE_APPROX(f)": f.quantile(0.5, "nearest"),
        "PERCENTILE_APPROX(f, 0.9)": f.quantile(0.9, "nearest"),
        "PERCENTILE_APPROX(v, 0.1)": pl.col("v").quantile(0.1, "nearest"),
        "GROUP_CONCAT(code, '-')": pl.col("code").str.join("-"),
    }
    expected = frame.group_by(key, maintain_order=True).agg(call.alias(name) for name, call in calls.items())
    selected = ", ".join(f'{call} AS "{call}"' for call in calls)
    answer = pl.from_arrow(arrow(db, f"SELECT {key}, {selected} FROM t GROUP BY {key}"))
    assert answer.cast(expected.schema).equals(expected)

    # A window without an order gives each row the result of its group.
    windows = ["COUNT(x)", "SUM(x)", "AVG(x)", "MIN(x)", "MAX(name)"]
    selected = ", ".join(f"{call} OVER (PARTITION BY {key}) AS c{i}" for i, call in enumerate(windows))
    calls["MAX(name)"] = pl.col("name").max()
    expected = frame.select(calls[call].over(key).alias(f"c{i}") for i, call in enumerate(windows))
    assert pl.from_arrow(arrow(db, f"SELECT {selected} FROM t")).cast(expected.schema).equals(expected)


@pytest.mark.parametrize("keys", [["many"], ["close"], ["f"], ["name"], ["few", "name"], ["many", "f"]], ids="-".join)
def test_neighbours_with_equal_keys(frame, keys, tmp_path):
    """As rows of one visit lie behind each other in a log."""
    clustered = frame[np.repeat(np.arange(ROWS // 6), 6)].with_columns(frame["v"], frame["x"])
    database = open_database(tmp_path)
    database.create_table("t")
    database.store_columnar(clustered.to_dict(as_series=False))
    expected = clustered.group_by(keys, maintain_order=True).agg(
        pl.len().alias("n"),
        pl.col("x").count().alias("c"),
        pl.when(pl.col("x").count() > 0).then(pl.col("x").sum()).alias("s"),
        pl.col("v").max().alias("most"),
        pl.col("x").drop_nulls().n_unique().alias("d"),
    )
    calls = "COUNT(*) AS n, COUNT(x) AS c, SUM(x) AS s, MAX(v) AS most, COUNT(DISTINCT x) AS d"
    answer = arrow(database, f"SELECT {', '.join(keys)}, {calls} FROM t GROUP BY {', '.join(keys)}")
    assert pl.from_arrow(answer).cast(expected.schema).equals(expected)


@pytest.mark.parametrize("end", ["sorted", "earlier key", "null", "other key"])
@pytest.mark.parametrize("repeats", [1, 5])
def test_rows_in_the_order_of_a_key(tmp_path, end, repeats):
    """Some groups go on in the next batch, and one is longer than several."""
    draw = np.random.default_rng(11)
    numbers = np.sort(draw.integers(ROWS // repeats, size=ROWS)) * 3 - 10**6
    numbers[-200_000:-90_000] = numbers[-200_000]
    frame = pl.DataFrame({"k": numbers, "v": draw.integers(1000, size=ROWS), "x": draw.normal(size=ROWS).round(2)})
    frame = frame.with_columns(
        pl.when(pl.col("k") % 7 > 0).then(pl.col("k") * -0.0).alias("f"),
        (pl.col("k") % 1000).cast(str).alias("s"),
        pl.when(pl.col("v") > 20).then(pl.col("x")),
    )
    ends = {
        "earlier key": (ROWS - 5, "k", -4),
        "null": (ROWS - 70_000, "k", None),
        "other key": (ROWS - 99_000, "s", ""),
    }
    if end in ends:
        row, column, value = ends[end]
        frame[row, column] = value
    database = open_database(tmp_path)
    database.create_table("t")
    database.store_columnar(frame.to_dict(as_series=False))
    for keys in ["k"], ["f", "k", "s"]:
        expected = frame.group_by(keys, maintain_order=True).agg(
            pl.len().alias("n"),
            pl.when(pl.col("x").count() > 0).then(pl.col("x").sum().round(6)).alias("sum"),
            pl.col("v").max().alias("most"),
            pl.col("v").first(),
        )
        calls = "COUNT(*) AS n, ROUND(SUM(x), 6) AS sum, MAX(v) AS most, v"
        groups = f"SELECT {', '.join(keys)}, {calls} FROM t GROUP BY {', '.join(keys)}"
        answer = pl.from_arrow(arrow(database, groups)).cast(expected.schema)
        assert answer.equals(expected)
        top = pl.from_arrow(arrow(database, f"{groups} ORDER BY n DESC LIMIT 9")).cast(expected.schema)
        assert top.equals(expected.sort("n", descending=True, maintain_order=True)[:9])
        assert rows(database, f"SELECT COUNT(*) FROM (SELECT DISTINCT {', '.join(keys)} FROM t) d") == [
            (len(expected),)
        ]


def test_a_zero_with_a_sign_is_the_same_key_however_many_groups_there_are(db):
    for most in 5, ROWS:
        answer = rows(db, f"SELECT _id, few * -0.0 AS x FROM t WHERE _id < {most} GROUP BY _id, few * -0.0")
        assert {str(x) for _, x in answer} == {"0.0"}


@pytest.mark.parametrize("count", [0, 3])
def test_a_file_without_columns_beside_a_table(db, tmp_path, count):
    file = tmp_path / "objects.json"
    file.write_text(json.dumps([{}] * count))
    assert len(rows(db, f"SELECT DISTINCT few FROM '{file}' x, t")) == (5 if count else 0)
    assert rows(db, f"SELECT COUNT(*) FROM '{file}' x LEFT JOIN t ON TRUE") == [(count * ROWS,)]
    assert rows(db, f"SELECT COUNT(*) FROM '{file}' x RIGHT JOIN t ON TRUE") == [(max(count, 1) * ROWS,)]


def test_no_thread_brings_an_error_from_behind_the_last_row(db, monkeypatch):
    for threads in "1", "8":
        monkeypatch.setenv("CORV_PARALLEL_SCAN", threads)
        assert rows(db, "SELECT DISTINCT few * 0 / (_id - 550000) AS z FROM t WHERE ABS(_id) > 200000 LIMIT 1") == [
            (0,)
        ]


def test_extremes_of_texts_with_equal_beginnings(tmp_path):
    random = np.random.default_rng(3)
    texts = [
        "".join(random.choice(["\0", "a", "\x7f", "é"], p=[0.1, 0.7, 0.1, 0.1], size=size)) for size in range(24)
    ] * 40
    frame = pl.DataFrame({"g": random.integers(60, size=len(texts)), "s": random.permutation(texts + [""])[1:]})
    database = open_database(tmp_path)
    database.create_table("t")
    database.store_columnar(frame.to_dict(as_series=False))
    answer = database.execute("SELECT g, MIN(s) AS a, MAX(s) AS b FROM t GROUP BY g ORDER BY g")["columns_dict"]
    for group, least, greatest in zip(answer["g"], answer["a"], answer["b"], strict=True):
        values = sorted(frame.filter(pl.col("g") == group)["s"], key=str.encode)
        assert [least, greatest] == [values[0], values[-1]]


@pytest.mark.parametrize("sizes", [range(1, 60), range(200, 210)], ids=["many", "few"])
def test_extremes_of_floats(tmp_path, sizes):
    """Of 0.0 and -0.0 the first counts, and NaN only where there is no number."""
    draw, db = random.Random(5), open_database(tmp_path)
    kinds = [[math.nan], [math.nan, math.inf], [math.nan, -math.inf], [0.0, -0.0], [math.nan, -0.0, 0.0, 1.5, -1.5]]
    groups = [[draw.choice(kinds[size % 5]) for _ in range(size)] for size in sizes]
    db.create_table("t")
    db.store_columnar({"g": [len(group) for group in groups for _ in group], "x": sum(groups, [])})
    by_group = rows(db, "SELECT g, MIN(x), MAX(x) FROM t GROUP BY g")
    for group, of_group in zip(groups, by_group, strict=True):
        numbers = [x for x in group if not math.isnan(x)] or [math.nan]
        expected = repr((len(group), min(numbers), max(numbers)))
        [alone] = rows(db, f"SELECT MAX(g), MIN(x), MAX(x) FROM t WHERE g = {len(group)}")
        assert [repr(of_group), repr(alone)] == [expected, expected]


@pytest.mark.parametrize("groups", [3, 300, 30_000])
def test_sums_of_floats_are_rounded_once(tmp_path, groups):
    draw = np.random.default_rng(9)
    x = {f"x{i}": draw.normal(size=100_000) * 10.0 ** draw.integers(12, size=100_000) for i in range(6)}
    x["x0"][draw.integers(100_000, size=3)] = math.inf
    x["x4"] = [value if i % 5 else None for i, value in enumerate(x["x4"])]
    frame = pl.DataFrame({"g": draw.integers(groups, size=100_000), **x})
    database = open_database(tmp_path)
    database.create_table("t")
    database.store_columnar(frame.to_dict(as_series=False))
    answer = rows(database, f"SELECT g, {', '.join(f'SUM({name})' for name in x)} FROM t GROUP BY g")
    values = frame.group_by("g", maintain_order=True).agg(pl.all().drop_nulls()).rows()
    assert answer == [(group, *(math.fsum(column) if column else None for column in of_x)) for group, *of_x in values]


def test_distinct_counts(db, frame):
    for name in frame.columns:
        [count] = db.execute(f"SELECT COUNT(DISTINCT {name}) AS n FROM t")["columns_dict"]["n"]
        assert count == frame[name].drop_nulls().n_unique()


@pytest.mark.parametrize("giant_group", [False, True])
@pytest.mark.parametrize("key", ["few", "some", "many"])
def test_distinct_counts_of_groups(db, frame, key, giant_group):
    if giant_group:
        frame = frame.with_columns(pl.when(pl.col("v") >= 900).then(pl.col(key)).otherwise(7).alias(key))
    columns = [name for name in frame.columns if name != key]
    calls = ", ".join(f"COUNT(DISTINCT {name}) AS {name}" for name in columns)
    group = f"CASE WHEN v >= 900 THEN {key} ELSE 7 END" if giant_group else key
    answer = pl.from_arrow(arrow(db, f"SELECT {group} AS {key}, {calls} FROM t GROUP BY {group}"))
    expected = frame.group_by(key, maintain_order=True).agg(pl.col(columns).drop_nulls().n_unique())
    assert answer.cast(expected.schema).equals(expected)


@pytest.mark.parametrize("keys", ["many", "name", "many, few", "name, x", "f"])
def test_more_groups_than_fit_into_the_budget(db, keys, monkeypatch):
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "4")
    with pytest.raises(RuntimeError, match="query memory budget exceeded"):
        db.execute(f"SELECT {keys}, COUNT(*), SUM(x) FROM t GROUP BY {keys}")
    with pytest.raises(RuntimeError, match="query memory budget exceeded"):
        db.execute(f"SELECT few, COUNT(DISTINCT {keys.split(',')[0]}) FROM t GROUP BY few")
    assert db.execute("SELECT COUNT(*) AS n FROM t")["columns_dict"]["n"] == [ROWS]


@pytest.fixture(scope="module")
def visits(tmp_path_factory):
    """Nearly every row brings a new key, but for the last ones. The texts are as long as a key is held in place or not."""
    draw = np.random.default_rng(7)
    numbers = np.concatenate([draw.permutation(600_000), draw.integers(600_000, size=100_000)])
    frame = pl.DataFrame(
        {
            "id": numbers * 7919,
            **{f"of{size}": [f"{number:0{size}}" for number in numbers] for size in [15, 16, 17]},
            "few": numbers % 3,
            "far": numbers * 10**12 - 10**17,
            "x": draw.integers(1000, size=len(numbers)) / 4,
        }
    )
    database = open_database(tmp_path_factory.mktemp("visits"))
    database.create_table("t")
    database.store_columnar(frame.to_dict(as_series=False))
    return database, frame


@pytest.mark.parametrize("megabytes", [None, "64", "16"])
@pytest.mark.parametrize("keys", [["id"], ["of15"], ["of16"], ["of17"], ["id", "few"], ["far", "of16"]], ids="-".join)
def test_mostly_new_groups_within_any_budget(visits, keys, megabytes, monkeypatch):
    db, frame = visits
    if megabytes:
        monkeypatch.setenv("CORV_QUERY_MEMORY_MB", megabytes)
    calls = [pl.len().alias("n"), pl.col("few").sum().alias("a"), pl.col("far").max().alias("b"), pl.col("x").sum()]
    expected = frame.group_by(keys, maintain_order=True).agg(calls)
    groups = f"SELECT {', '.join(keys)}, COUNT(*) AS n, SUM(few) AS a, MAX(far) AS b, SUM(x) AS x FROM t GROUP BY "
    top = expected.sort("x", descending=True, maintain_order=True)[:10]
    for order, answer in [("", expected), (" ORDER BY x DESC LIMIT 10", top)]:
        try:
            assert pl.from_arrow(arrow(db, groups + ", ".join(keys) + order)).cast(expected.schema).equals(answer)
        except RuntimeError as error:
            assert megabytes and "query memory budget exceeded" in str(error)


@pytest.mark.sizes
@pytest.mark.skipif(SANITIZED, reason="the sanitizer keeps what is freed")
def test_an_idle_process_gives_memory_back(tmp_path):
    code = """
        import sys, time
        from support import open_database

        def megabytes(name):
            return next(int(line.split()[1]) >> 10 for line in open("/proc/self/status") if line.startswith(name))

        db = open_database(sys.argv[1])
        db.create_table("t")
        db.store_columnar({"a": list(range(2_000_000))})
        db.execute("SELECT a, COUNT(*), SUM(a) AS s, MAX(a), AVG(a) FROM t GROUP BY a, a % 7 ORDER BY s LIMIT 3")
        most, end = megabytes("VmHWM"), time.time() + 20
        while megabytes("VmRSS") > most - 40 and time.time() < end:
            time.sleep(0.1)
        print(most, megabytes("VmRSS"))
    """
    most, later = map(int, run_python(code, tmp_path).split())
    assert later <= most - 40


CONDITIONS = ["v < 300", "x BETWEEN 20 AND 200.5", "code = 'c7'", "code LIKE 'c1%'", "name <> ''", "v IS NOT NULL"]
KEYS = [
    "few",
    "v",
    "x",
    "code",
    "name",
    "few + 1",
    "MOD(v, 7)",
    "SUBSTR(code, 2)",
    "CASE WHEN v < 9 THEN 'low' ELSE code END",
]
CALLS = [
    *(
        "COUNT(*)",
        "COUNT(x)",
        "SUM(v + 3)",
        "AVG(x)",
        "MIN(name)",
        "MAX(x)",
        "COUNT(DISTINCT code)",
        "COUNT(DISTINCT v)",
    ),
    *("SUM(CASE WHEN code = 'c3' THEN 1 ELSE 0 END)", "PERCENTILE_APPROX(v, 0.9)", "SUM(x / 4)"),
]


def random_query(draw):
    condition = draw.choice(["", f" WHERE {draw.choice([' AND ', ' OR ']).join(draw.sample(CONDITIONS, 2))}"])
    keys = ", ".join(draw.sample(KEYS, draw.randint(1, 3)))
    calls = ", ".join(draw.sample(CALLS, 3))
    return draw.choice(
        [
            f"SELECT {calls} FROM t{condition}",
            f"SELECT {keys}, {calls} FROM t{condition} GROUP BY {keys}{draw.choice(['', ' LIMIT 9'])}",
            f"SELECT {keys}, {calls} FROM t{condition} GROUP BY {keys}{draw.choice(['', ' LIMIT 9'])}",
            f"SELECT DISTINCT {keys} FROM t{condition}",
            f"SELECT _id, name FROM t{condition} ORDER BY {keys} DESC LIMIT 20",
        ]
    )


def test_no_answer_depends_on_the_state_of_the_table_or_the_number_of_threads(tmp_path, monkeypatch):
    draw, answers = random.Random(4), {}
    columns = {
        "few": [draw.randrange(5) for _ in range(50_000)],
        "v": [draw.choice([None, draw.randrange(1000)]) for _ in range(50_000)],
        "x": [draw.choice([None, draw.randrange(9000) / 8]) for _ in range(50_000)],
        "code": [f"c{draw.randrange(50)}" for _ in range(50_000)],
        "name": [draw.choice(["", f"name {draw.randrange(30_000)}"]) for _ in range(50_000)],
    }
    queries = [random_query(draw) for _ in range(40)]
    for state in TABLE_STATES:
        db = state.open(tmp_path / state.name)
        db.create_table("t")
        db.store_columnar(columns)
        db.execute("UPDATE t SET v = 5, x = NULL, code = 'new' WHERE v = 77; DELETE FROM t WHERE v = 78 OR _id = 3")
        state.settle(tmp_path / state.name, more_rows=False)
        for threads in ["1", "4", None]:
            monkeypatch.delenv("CORV_PARALLEL_SCAN", raising=False)
            if threads:
                monkeypatch.setenv("CORV_PARALLEL_SCAN", threads)
            for sql in queries:
                answer = repr(rows(db, sql))
                assert answers.setdefault(sql, answer) == answer, f"{state.name}, {threads} threads: {sql}"
        db.close()


@pytest.mark.parametrize("is_child", [False, True])
def test_the_number_of_workers_is_a_setting(tmp_path, is_child):
    """Also in the child of a process that has not used the engine."""
    code = """
        import os, sys
        from pathlib import Path
        from support import open_database
        if len(sys.argv) > 2 and os.fork():
            os.wait()
            sys.exit()
        db = open_database(sys.argv[1])
        db.create_table("t")
        db.store_columnar({"a": list(range(1_000_000))})
        for _ in range(50):
            db.execute("SELECT a % 1000, COUNT(*) FROM t GROUP BY a % 1000")
        names = [(task / "comm").read_text().strip() for task in Path("/proc/self/task").iterdir()]
        print(*sorted(name for name in names if name.startswith("corv-scan-")))
    """
    names = run_python(code, tmp_path, *["child"] * is_child, env={"CORV_SCAN_THREADS": " 3 "}).split()
    assert names == ["corv-scan-0", "corv-scan-1", "corv-scan-2"]


def test_the_best_text_may_come_late(tmp_path):
    """Its memory moves from one thread's state to the next, and is never given back twice."""
    db = open_database(tmp_path)
    db.create_table("t")
    texts = ["a" * 300 if n // 65_536 % 2 else f"w{n % 100}" for n in range(300_000)]
    db.store_columnar({"k": list(range(300_000)), "s": texts})
    for _ in range(5):
        assert rows(db, "SELECT MAX(s), MIN(s) FROM t WHERE k >= 0") == [("w99", "a" * 300)]
