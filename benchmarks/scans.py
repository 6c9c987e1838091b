"""Scans, filters and rows by id, from a warm file into Arrow."""

from types import SimpleNamespace

import numpy as np
import polars as pl
import pyarrow as pa
from harness import Line, Work, arrow

ROWS = 10_000_000
ROWS_BY_ID = 1_000_000
COLUMNS = "a, f, city, note"


def make_rows(bench):
    count, random = bench.size(ROWS), bench.random()
    numbers = pl.DataFrame({"city": random.integers(0, 1000, count), "note": random.permutation(count) * 7919})
    return pa.table(
        {
            "a": random.integers(0, 1_000_000, count),
            "f": random.random(count),
            "city": numbers.select("city " + pl.col("city").cast(str)).to_series().to_arrow().cast(pa.string()),
            "note": numbers.select("order " + pl.col("note").cast(str)).to_series().to_arrow().cast(pa.string()),
        }
    )


def make_large_tables(bench):
    rows = bench.shared("rows", make_rows)
    return SimpleNamespace(corvane=bench.corvane(t=rows), duckdb=bench.duckdb(t=rows))


def make_small_tables(bench):
    rows = bench.shared("rows", make_rows).slice(0, bench.size(ROWS_BY_ID))
    return SimpleNamespace(corvane=bench.corvane(t=rows), sqlite=bench.sqlite(t=rows))


def select(condition=""):
    def contenders(bench):
        tables, sql = bench.shared("large", make_large_tables), f"SELECT {COLUMNS} FROM t {condition}"
        return {
            "corvane": lambda: arrow(tables.corvane, sql),
            "duckdb": lambda: tables.duckdb.sql(sql).to_arrow_table(),
        }

    return contenders


def random_ids(bench, count) -> np.ndarray:
    return bench.random(1).integers(1, bench.size(ROWS_BY_ID) + 1, count)


def single_rows(bench):
    tables, ids = bench.shared("small", make_small_tables), random_ids(bench, 20_000).tolist()
    sql = f"SELECT rowid, {COLUMNS} FROM t WHERE rowid = ?"
    return {
        "corvane": Work(
            lambda: [tables.corvane.retrieve(id) for id in ids], answer=lambda rows: [(*row.values(),) for row in rows]
        ),
        "sqlite": lambda: [tables.sqlite.execute(sql, (id,)).fetchone() for id in ids],
    }


def many_rows(bench):
    tables = bench.shared("small", make_small_tables)
    lists = [list(dict.fromkeys(ids)) for ids in random_ids(bench, 20_000).reshape(-1, 1000).tolist()]
    sql = f"SELECT rowid, {COLUMNS} FROM t WHERE rowid IN (%s)"
    return {
        "corvane": Work(
            lambda: [tables.corvane.retrieve_many(ids) for ids in lists],
            answer=lambda answers: [sorted(zip(*answer["columns_dict"].values(), strict=True)) for answer in answers],
        ),
        "sqlite": lambda: [tables.sqlite.execute(sql % ",".join("?" * len(ids)), ids).fetchall() for ids in lists],
    }


LINES = [
    Line("the whole table", select(), bar=0.5),
    Line("an integer range that keeps 0.1 %", select("WHERE a BETWEEN 500000 AND 500999"), bar=0.5),
    Line("an integer range that keeps half", select("WHERE a BETWEEN 250000 AND 749999"), bar=1.0),
    Line("= on a text with 1,000 values", select("WHERE city = 'city 421'"), bar=0.5),
    Line("LIKE '%…%' on a text that is always different", select("WHERE note LIKE '%4217%'"), bar=0.5),
    Line("one row by _id, 20,000 times", single_rows, bar=1.0),
    Line("1,000 random rows by _id in one call, 20 times", many_rows, bar=0.5),
]
