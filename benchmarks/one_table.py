"""Every kind of query over one table: filters, totals, groups, DISTINCT and top-k, also with changes that are pending.

The table has five million rows: integers with 5 to a million values, floats, NULLs, texts with 5, 100 and 100,000
values, unique texts, texts of which most are empty or many are NULL, and JSON.
"""

from types import SimpleNamespace

import numpy as np
import polars as pl
import pyarrow as pa
import pyarrow.parquet as pq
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
            "e": pa.array([f"phrase {number}" if number % 5 == 0 else "" for number in range(rows)]),
            "m": pa.array([f"label {number}" for number in range(50)] + [None] * 20).take(
                random.integers(70, size=rows)
            ),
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


def query(name, data=make_engines):
    sql, answer = QUERIES[name], len if name in UNORDERED else None

    def contenders(bench):
        engines = bench.shared(data.__name__, data)
        result = {
            "corvane": Work(lambda: arrow(engines.corvane, sql), answer=answer),
            "duckdb": Work(lambda: engines.duckdb.sql(IN_DUCKDB.get(name, sql)).to_arrow_table(), answer=answer),
        }
        if name not in NOT_IN_POLARS and name not in IN_DUCKDB:
            result["polars"] = Work(lambda: engines.polars.execute(sql).collect(), answer=answer)
        return result

    return contenders


def groups_by_a_later_day(bench):
    rows = bench.size(5_000_000)
    days = pa.array(bench.random().integers(18_000, 19_000, size=rows), pa.int32()).cast(pa.date32())
    file = bench.directory() / "days.parquet"
    pq.write_table(pa.table({"day": days}), file)
    corvane, duckdb = bench.corvane(), bench.duckdb()
    corvane.execute(f"COPY days FROM '{file}'")
    duckdb.execute(f"CREATE TABLE days AS FROM '{file}'")
    sql = "SELECT DATE_ADD(day, 7) AS later, COUNT(*) AS n FROM days GROUP BY DATE_ADD(day, 7)"
    return {
        "corvane": lambda: arrow(corvane, sql),
        "duckdb": lambda: duckdb.sql(sql.replace("DATE_ADD(day, 7)", "day + 7")).to_arrow_table(),
    }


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


def columns(form, values):
    return ", ".join(form.format(value) for value in values)


MEMBERS, PERCENTILES = ["a", "b", "c", "d.e"], [0.01, 0.1, 0.5, 0.99]

QUERIES = {
    # Filters
    "COUNT(*)": "SELECT COUNT(*) AS n FROM t",
    "COUNT under a comparison": "SELECT COUNT(*) AS n FROM t WHERE k1000 < 100",
    "COUNT under NOT BETWEEN and NOT LIKE": "SELECT COUNT(*) AS n FROM t WHERE k1000 NOT BETWEEN 9 AND 99 AND t100 NOT LIKE '%7'",
    "COUNT of texts that are not empty": "SELECT COUNT(*) AS n FROM t WHERE e <> ''",
    "COUNT under IN of a subquery": "SELECT COUNT(*) AS n FROM t WHERE t100000 IN (SELECT t100000 FROM t WHERE k1000000 < 100)",
    "rows that meet one of three conditions": "SELECT u FROM t WHERE t100000 = 'visitor_7' OR k1000000 BETWEEN 5 AND 9 OR k100000 IN (1, 2)",
    "rows by a text and a range, LIMIT": "SELECT u, x, j FROM t WHERE t100 = 'category 007' AND y > 990 LIMIT 50",
    "the first 50 rows": "SELECT u, x, j FROM t LIMIT 50",
    "a page of rows by LIKE": "SELECT u, x, j FROM t WHERE t100000 LIKE '%_9999' LIMIT 20 OFFSET 100",
    "a text under one of two ranges": "SELECT t100 FROM t WHERE k1000 < 100 INTERSECT SELECT t100 FROM t WHERE k1000 > 900",
    "COUNT and SUM of a range of sorted keys": "SELECT COUNT(*) AS n, SUM(k1000) AS s FROM t WHERE sorted BETWEEN 1000 AND 900000",
    # Totals
    "totals under two ranges": "SELECT SUM(x) AS s, COUNT(*) AS n FROM t WHERE k1000 BETWEEN 100 AND 300 AND y > 500",
    "totals of a text": "SELECT COUNT(*) AS n, SUM(y) AS s, AVG(y) AS m FROM t WHERE t100 = 'category 007'",
    "totals of a text that no row has": "SELECT COUNT(*) AS n, MAX(y) AS m FROM t WHERE t100 = 'category'",
    "totals of a prefix": "SELECT COUNT(*) AS n, SUM(y) AS s, MIN(y) AS m FROM t WHERE t100 LIKE 'category 00%'",
    "COUNT of NULLs": "SELECT SUM(CASE WHEN n IS NULL THEN 1 ELSE 0 END) AS n FROM t",
    "SUM, MIN, MAX and AVG": "SELECT SUM(k1000 * 2) AS s, MIN(y) AS a, MAX(y) AS b, AVG(x) AS m FROM t",
    "SUMs of a column and ten numbers": f"SELECT {columns('SUM(k1000 + {})', range(10))} FROM t",
    "conditional counts": "SELECT SUM(CASE WHEN k100 < 50 THEN 1 ELSE 0 END) AS a, SUM(CASE WHEN y > 10 THEN 1 ELSE 0 END) AS b FROM t",
    "COUNT(DISTINCT) of an integer": "SELECT COUNT(DISTINCT k1000000) AS n FROM t",
    "COUNT(DISTINCT) of unique texts": "SELECT COUNT(DISTINCT u) AS n FROM t",
    # Keys of groups, DISTINCT
    "5 groups": "SELECT k5, COUNT(*) AS n, SUM(y) AS s FROM t GROUP BY k5",
    "100,000 groups": "SELECT k100000, COUNT(*) AS n, SUM(y) AS s FROM t GROUP BY k100000",
    "groups of sorted keys": "SELECT sorted, SUM(y) AS s FROM t GROUP BY sorted",
    "groups by floats": "SELECT y, COUNT(*) AS n FROM t GROUP BY y",
    "groups by 100,000 texts": "SELECT t100000, COUNT(*) AS n, MAX(y) AS m FROM t GROUP BY t100000",
    "groups by unique texts": "SELECT u, COUNT(*) AS n FROM t GROUP BY u",
    "groups by two texts": "SELECT t5, t100, COUNT(*) AS n, AVG(y) AS m FROM t GROUP BY t5, t100",
    "groups by three keys": "SELECT t100, k100, k5, SUM(y) AS s FROM t GROUP BY t100, k100, k5",
    "groups by a text and a million integers": "SELECT t100, k1000000, COUNT(*) AS n FROM t GROUP BY t100, k1000000",
    "ten groups of those, in any order": "SELECT t100, k1000000, COUNT(*) AS n FROM t GROUP BY t100, k1000000 LIMIT 10",
    "groups by a key and two computed from it": "SELECT k100000, k100000 - 1 AS a, k100000 - 2 AS b, COUNT(*) AS n FROM t GROUP BY k100000, k100000 - 1, k100000 - 2",
    "groups by six keys": "SELECT t5, t100, t100000, k5, k100, k100000, SUM(y) AS s, COUNT(*) AS n FROM t GROUP BY t5, t100, t100000, k5, k100, k100000",
    "the first 10 of 5 million groups": "SELECT k1000000, k1000, COUNT(*) AS n, SUM(y) AS s FROM t GROUP BY k1000000, k1000 ORDER BY s DESC LIMIT 10",
    "groups by a text with NULLs": "SELECT m, COUNT(*) AS n, SUM(y) AS s FROM t GROUP BY m",
    "groups by UPPER": "SELECT UPPER(t100) AS k, COUNT(*) AS n FROM t GROUP BY UPPER(t100)",
    "groups by SUBSTR": "SELECT SUBSTR(t100000, 1, 9) AS k, COUNT(*) AS n FROM t GROUP BY SUBSTR(t100000, 1, 9)",
    "groups by MOD": "SELECT MOD(k1000000, 100) AS k, COUNT(*) AS n, AVG(y) AS m FROM t GROUP BY MOD(k1000000, 100)",
    "groups by CASE": "SELECT k, COUNT(*) AS n, SUM(y) AS s FROM (SELECT y, CASE WHEN k1000 < 10 THEN 'small' WHEN k1000 <= 99 THEN 'medium' ELSE 'large' END AS k FROM t) AS c GROUP BY k",
    "DISTINCT rows": "SELECT DISTINCT t100, k100 FROM t",
    # Aggregates of groups
    "SUM, MIN, MAX and AVG of groups": "SELECT t100, SUM(k1000) AS s, MIN(x) AS a, MAX(x) AS b, AVG(y) AS m, COUNT(n) AS c FROM t GROUP BY t100",
    "conditional counts of groups": "SELECT t100, SUM(CASE WHEN t5 = 'kind 1' THEN 1 ELSE 0 END) AS a, SUM(CASE WHEN t5 = 'kind 2' THEN 1 ELSE 0 END) AS b, COUNT(CASE WHEN k1000 < 10 THEN 1 END) AS c FROM t GROUP BY t100",
    "COUNT(DISTINCT) and MAX of texts of groups": "SELECT t100, COUNT(DISTINCT t5) AS n, COUNT(DISTINCT k1000) AS c, MAX(t100000) AS m FROM t GROUP BY t100",
    "COUNT(DISTINCT) of many numbers in a few groups": "SELECT k100, COUNT(DISTINCT k1000000) AS n FROM t GROUP BY k100",
    "COUNT(DISTINCT) of a few numbers in many groups": "SELECT k100000, COUNT(DISTINCT k100) AS n, SUM(y) AS s FROM t GROUP BY k100000",
    "AVG of a ratio of groups": "SELECT t100, AVG(y / (k100 + 1)) AS m FROM t GROUP BY t100",
    "four percentiles of groups": f"SELECT k5, {columns('PERCENTILE_APPROX(k1000, {})', PERCENTILES)} FROM t GROUP BY k5",
    "regression of groups": "SELECT t100, k5, (AVG(x * y) - AVG(x) * AVG(y)) / (AVG(x * x) - AVG(x) * AVG(x)) AS slope FROM t WHERE x IS NOT NULL GROUP BY t100, k5",
    "MIN and MAX of texts of 1,000 groups": "SELECT k1000, MIN(u) AS a, MAX(t100000) AS b FROM t GROUP BY k1000",
    "texts joined in 100,000 groups": "SELECT SUM(LENGTH(s)) AS n FROM (SELECT k100000, GROUP_CONCAT(t100) AS s FROM t GROUP BY k100000) AS g",
    "filtered groups": "SELECT t100, COUNT(*) AS n, SUM(y) AS s FROM t WHERE k1000 BETWEEN 100 AND 500 AND (y > 100 OR k100 IN (1, 2, 3)) GROUP BY t100",
    "filtered groups, ordered": "SELECT k1000, SUM(y) AS s FROM t WHERE k100 < 50 GROUP BY k1000 ORDER BY s DESC LIMIT 10",
    "SUM over windows without an order": "SELECT MAX(s) AS m FROM (SELECT SUM(k100) OVER (PARTITION BY k1000) AS s FROM t) AS w",
    # Top-k
    "top 10 by a float": "SELECT y, u, t100 FROM t ORDER BY y DESC, u LIMIT 10",
    "top 10 by a float that is not NULL": "SELECT x, u, t100 FROM t WHERE x IS NOT NULL ORDER BY x, u LIMIT 10",
    "top 10 by an integer, filtered": "SELECT k1000000, u FROM t WHERE k5 = 1 ORDER BY k1000000, u LIMIT 10",
    "top 10 by a text": "SELECT u, j FROM t ORDER BY u LIMIT 10",
    "top 10 by a text and a float": "SELECT t100, y, u FROM t ORDER BY t100, y DESC, u LIMIT 10",
    "the 10 latest rows with most of their columns": "SELECT sorted, u, k5, k100, k1000, x, y, n, t5, t100, t100000, j FROM t ORDER BY sorted DESC, u LIMIT 10",
    "a page of a filtered subquery": "SELECT y, u, x, t100000, j FROM (SELECT * FROM t WHERE k5 = 1) AS s ORDER BY y, u LIMIT 10 OFFSET 5000",
    "top 10 by LENGTH": "SELECT LENGTH(t100000) AS l, u FROM t ORDER BY LENGTH(t100000) DESC, u LIMIT 10",
    # JSON
    "four members of a JSON column": "SELECT " + columns("MAX(GET_JSON_OBJECT(j, '$.{}'))", MEMBERS) + " FROM t",
}

IN_DUCKDB = {
    "four percentiles of groups": f"SELECT k5, {columns('-quantile_disc(-k1000, 1 - {})', PERCENTILES)} FROM t GROUP BY k5",
    "four members of a JSON column": "SELECT " + columns("MAX(j->>'$.{}')", MEMBERS) + " FROM t",
}

# What Polars can't be asked in SQL, or answers with other names and types.
NOT_IN_POLARS = {"texts joined in 100,000 groups", "groups by SUBSTR", "top 10 by LENGTH"}

# Every engine may give other rows of the same number.
UNORDERED = {"ten groups of those, in any order"}

LINES = [
    *(Line(name, query(name), bar=1.0) for name in QUERIES),
    *(
        Line(f"{name}, 1 in 2,000 changed", query(name, make_changed), bar=1.25)
        for name in [
            "COUNT under a comparison",
            "totals under two ranges",
            "totals of a text",
            "SUM, MIN, MAX and AVG",
            "COUNT of NULLs",
            "conditional counts",
            "5 groups",
            "groups by 100,000 texts",
            "groups by two texts",
            "top 10 by a float",
        ]
    ),
    Line("groups by DATE_ADD", groups_by_a_later_day, bar=1.0),
    Line("SUM, MIN, MAX and AVG again after one more row", repeated_total, bar=0.1),
]
