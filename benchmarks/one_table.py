"""Every kind of query over one table: filters, totals, groups, DISTINCT and top-k, also with changes that are pending.

The table has five million rows: integers with 5 to a million values, floats, NULLs, texts with 5, 100 and 100,000
values, unique texts and JSON.
"""

from types import SimpleNamespace

import numpy as np
import polars as pl
import pyarrow as pa
from harness import Line, Work, arrow


def make_table(bench):
    random, rows = bench.random(), bench.size(5_000_000)

    def texts(form, count):
        return pa.array([form.format(number) for number in range(count)]).take(random.integers(count, size=rows))

    floats = np.round(random.random(rows) * 1000, 2)
    return pa.table(
        {
            "k5": random.integers(5, size=rows),
            "k100": random.integers(100, size=rows),
            "k1000": random.integers(1000, size=rows),
            "k100000": random.integers(100_000, size=rows),
            "k1000000": random.integers(1_000_000, size=rows),
            "sorted": np.arange(rows) // 4,
            "x": pa.array(floats, mask=random.random(rows) < 0.1),
            "y": floats[::-1].copy(),
            "n": pa.array(random.integers(1000, size=rows), mask=random.random(rows) < 0.5),
            "t5": texts("kind {}", 5),
            "t100": texts("category {:03}", 100),
            "t100000": texts("visitor_{}", 100_000),
            "u": pa.array([f"{number * 7919 % rows:08}" for number in range(rows)]),
            "j": texts('{{"a":{0},"b":"text {0}","c":[1,2],"d":{{"e":{0}}}}}', 10_000),
        }
    )


def make_engines(bench):
    table = bench.shared("table", make_table)
    engines = SimpleNamespace(corvane=bench.corvane(t=table), duckdb=bench.duckdb(t=table))
    engines.polars = pl.SQLContext(t=pl.from_arrow(table).lazy())
    return engines


def make_changed(bench):
    """One row in 2,000 updated, in numbers and texts, and as many deleted."""
    engines = make_engines(bench)
    for db in engines.corvane, engines.duckdb:
        db.execute("UPDATE t SET k100 = 7, x = 1.5, t100 = 'new', t100000 = 'new' WHERE k1000 = 3 AND k100 < 50")
        db.execute("DELETE FROM t WHERE k1000 = 5 AND k100 < 50")
    engines.duckdb.execute("CHECKPOINT")
    engines.polars = pl.SQLContext(t=engines.duckdb.sql("SELECT * FROM t").pl().lazy())
    return engines


def query(sql, data=make_engines, in_polars=""):
    """`in_polars` is the query where Polars needs other words, or None where it has none."""

    def contenders(bench):
        engines = bench.shared(data.__name__, data)
        result = {
            "corvane": lambda: arrow(engines.corvane, sql),
            "duckdb": lambda: engines.duckdb.sql(sql).to_arrow_table(),
        }
        if in_polars is not None:
            result["polars"] = lambda: engines.polars.execute(in_polars or sql).collect()
        return result

    return contenders


def repeated_total(bench):
    engines = bench.shared("make_engines", make_engines)
    sql = "SELECT SUM(k100) AS s, MIN(x) AS least, MAX(x) AS greatest, AVG(y) AS mean FROM t"
    arrow(engines.corvane, sql)

    def store_one():
        engines.corvane.execute("INSERT INTO t (k100, x, y) VALUES (0, 500.0, 500.0)")
        engines.duckdb.execute("INSERT INTO t (k100, x, y) VALUES (0, 500.0, 500.0)")

    return {
        "corvane": Work(lambda _: arrow(engines.corvane, sql), prepare=store_one, answer=lambda _: 0),
        "duckdb": Work(lambda _: engines.duckdb.sql(sql).to_arrow_table(), prepare=store_one, answer=lambda _: 0),
        "polars": Work(lambda: engines.polars.execute(sql).collect(), answer=lambda _: 0),
    }


QUERIES = {
    "COUNT under a comparison": "SELECT COUNT(*) AS n FROM t WHERE k1000 < 100",
    "totals under two ranges": "SELECT SUM(x) AS s, COUNT(*) AS n FROM t WHERE k1000 BETWEEN 100 AND 300 AND y > 500",
    "totals of a text": "SELECT COUNT(*) AS n, SUM(y) AS s, AVG(y) AS m FROM t WHERE t100 = 'category 007'",
    "COUNT of NULLs": "SELECT SUM(CASE WHEN n IS NULL THEN 1 ELSE 0 END) AS n FROM t",
    "SUM, MIN, MAX and AVG": "SELECT SUM(k1000 * 2) AS s, MIN(y) AS a, MAX(y) AS b, AVG(x) AS m FROM t",
    "conditional counts": "SELECT SUM(CASE WHEN k100 < 50 THEN 1 ELSE 0 END) AS a, SUM(CASE WHEN y > 10 THEN 1 ELSE 0 END) AS b FROM t",
    "COUNT(DISTINCT) of an integer": "SELECT COUNT(DISTINCT k1000000) AS n FROM t",
    "COUNT(DISTINCT) of unique texts": "SELECT COUNT(DISTINCT u) AS n FROM t",
    "5 groups": "SELECT k5, COUNT(*) AS n, SUM(y) AS s FROM t GROUP BY k5",
    "100,000 groups": "SELECT k100000, COUNT(*) AS n, SUM(y) AS s FROM t GROUP BY k100000",
    "1 million groups": "SELECT k1000000, COUNT(*) AS n, SUM(y) AS s, AVG(y) AS m FROM t GROUP BY k1000000",
    "groups of sorted keys": "SELECT sorted, SUM(y) AS s FROM t GROUP BY sorted",
    "groups by 100,000 texts": "SELECT t100000, COUNT(*) AS n, MAX(y) AS m FROM t GROUP BY t100000",
    "groups by unique texts": "SELECT u, COUNT(*) AS n FROM t GROUP BY u",
    "groups by two texts": "SELECT t5, t100, COUNT(*) AS n, AVG(y) AS m FROM t GROUP BY t5, t100",
    "groups by three keys": "SELECT t100, k100, k5, SUM(y) AS s FROM t GROUP BY t100, k100, k5",
    "groups by a text and a million integers": "SELECT t100, k1000000, COUNT(*) AS n FROM t GROUP BY t100, k1000000",
    "filtered groups, ordered": "SELECT k1000, SUM(y) AS s FROM t WHERE k100 < 50 GROUP BY k1000 ORDER BY s DESC LIMIT 10",
    "groups by SUBSTR": "SELECT SUBSTR(t100000, 1, 9) AS k, COUNT(*) AS n FROM t GROUP BY SUBSTR(t100000, 1, 9)",
    "DISTINCT rows": "SELECT DISTINCT t100, k100 FROM t",
    "top 10 by a float": "SELECT y, u, t100 FROM t ORDER BY y DESC, u LIMIT 10",
    "top 10 by an integer, filtered": "SELECT k1000000, u FROM t WHERE k5 = 1 ORDER BY k1000000, u LIMIT 10",
    "the 10 latest rows, whole": "SELECT * FROM t ORDER BY sorted DESC, u LIMIT 10",
    "a page of whole rows, filtered": "SELECT * FROM (SELECT * FROM t WHERE k5 = 1) AS s ORDER BY y, u LIMIT 10 OFFSET 5000",
    "totals of a range of sorted keys": "SELECT COUNT(*) AS n, SUM(k1000) AS s FROM t WHERE sorted BETWEEN 1000 AND 900000",
    "COUNT of texts that are not empty": "SELECT COUNT(*) AS n FROM t WHERE u <> ''",
    "top 10 by LENGTH": "SELECT LENGTH(t100000) AS l, u FROM t ORDER BY LENGTH(t100000) DESC, u LIMIT 10",
}

# What Polars can't be asked in SQL, or answers with other names and types.
NOT_IN_POLARS = {"groups by SUBSTR", "top 10 by LENGTH"}

JSON = "SELECT " + ", ".join(
    f"MAX(GET_JSON_OBJECT(j, '$.{path}')) AS c{i}" for i, path in enumerate(["a", "b", "c", "d.e"])
)
JSON_IN_DUCKDB = "SELECT " + ", ".join(f"MAX(j->>'$.{path}') AS c{i}" for i, path in enumerate(["a", "b", "c", "d.e"]))


def json_members(bench):
    engines = bench.shared("make_engines", make_engines)
    return {
        "corvane": lambda: arrow(engines.corvane, f"{JSON} FROM t"),
        "duckdb": lambda: engines.duckdb.sql(f"{JSON_IN_DUCKDB} FROM t").to_arrow_table(),
    }


LINES = [
    *(
        Line(name, query(sql, in_polars=None if name in NOT_IN_POLARS else ""), bar=1.0)
        for name, sql in QUERIES.items()
    ),
    Line("four members of a JSON column", json_members, bar=1.0),
    *(
        Line(f"{name}, 1 in 2,000 changed", query(QUERIES[name], make_changed), bar=1.25)
        for name in [
            "COUNT under a comparison",
            "totals under two ranges",
            "totals of a text",
            "SUM, MIN, MAX and AVG",
            "5 groups",
            "groups by 100,000 texts",
            "groups by two texts",
            "top 10 by a float",
        ]
    ),
    Line("SUM, MIN, MAX and AVG again after one more row", repeated_total, bar=0.1),
]
