"""Rows on their way into a table: one by one, in batches and as columns."""

import sqlite3

import numpy as np
import pyarrow as pa
from harness import Line, Work

INSERT = "INSERT INTO t VALUES (?, ?, ?)"


def stored_rows(bench) -> pa.Table:
    count = bench.size(1_000_000)
    return pa.table(
        {"n": np.arange(count), "x": bench.random().random(count), "s": [f"user{n % 1000}" for n in range(count)]}
    )


def new_rows(count) -> list[dict]:
    return [{"n": n, "x": n / 7, "s": f"user{n}"} for n in range(count)]


def as_tuples(rows) -> list[tuple]:
    return [tuple(row.values()) for row in rows]


def count_in(sqlite) -> int:
    return sqlite.execute("SELECT COUNT(*) FROM t").fetchone()[0]


def store_each(db, rows):
    for row in rows:
        db.store(row)


def insert_each(sqlite, tuples):
    for row in tuples:
        sqlite.execute(INSERT, row)


def single_rows(count, durability, synchronous):
    def contenders(bench):
        table, rows = bench.shared("stored", stored_rows), new_rows(bench.size(count))
        tuples = as_tuples(rows)
        ours, theirs = bench.corvane(durability, t=table), bench.sqlite(synchronous, t=table)
        return {
            "corvane": Work(lambda: store_each(ours, rows), answer=lambda _: ours.row_count()),
            "sqlite": Work(lambda: insert_each(theirs, tuples), answer=lambda _: count_in(theirs)),
        }

    return contenders


def insert_and_reopen(bench):
    table, values = bench.shared("stored", stored_rows), "VALUES (-1, 0.5, 'new')"
    ours, theirs = bench.corvane(t=table), bench.sqlite(t=table)
    ours.execute("CREATE INDEX by_n ON t (n) USING BTREE")
    theirs.execute("CREATE INDEX by_n ON t (n)")
    ours.close()
    path = theirs.execute("PRAGMA database_list").fetchone()[2]
    theirs.close()
    rounds = range(bench.size(100))

    def reopen_ours():
        for _ in rounds:
            ours.execute(f"INSERT INTO t {values}")
            ours.close()

    def reopen_theirs():
        for _ in rounds:
            db = sqlite3.connect(path, isolation_level=None)
            db.execute("PRAGMA synchronous=OFF")
            db.execute(f"INSERT INTO t {values}")
            db.close()

    return {
        "corvane": Work(reopen_ours, answer=lambda _: ours.row_count()),
        "sqlite": Work(reopen_theirs, answer=lambda _: count_in(sqlite3.connect(path))),
    }


def row_batch(bench):
    rows = new_rows(bench.size(100_000))

    def our_table():
        db = bench.corvane("safe")
        db.create_table("t", {"n": "int64", "x": "float64", "s": "string"})
        return db

    def their_table():
        db = bench.sqlite("NORMAL")
        db.execute("CREATE TABLE t (n INTEGER, x REAL, s TEXT)")
        return db

    def insert_all(db):
        db.execute("BEGIN")
        count = db.executemany("INSERT INTO t VALUES (:n, :x, :s)", rows).rowcount
        db.execute("COMMIT")
        return count

    return {"corvane": Work(lambda db: len(db.store_batch(rows)), our_table), "sqlite": Work(insert_all, their_table)}


def columnar_batch(bench):
    count, random = bench.size(1_000_000), bench.random()
    columns = {f"n{i}": random.integers(0, 10 ** (2 * i + 2), count).tolist() for i in range(4)}
    columns |= {f"x{i}": random.random(count).tolist() for i in range(3)}
    columns["flag"] = (random.random(count) < 0.5).tolist()
    columns["city"] = [f"city{n}" for n in random.integers(0, 50, count)]
    columns["name"] = [f"user{n}" for n in range(count)]

    def our_table():
        db = bench.corvane()
        db.create_table("t")
        return db

    def load(db):
        db.from_arrow(pa.table(columns)).create("t")
        return db.sql("SELECT COUNT(*) FROM t").fetchall()[0][0]

    return {"corvane": Work(lambda db: len(db.store_columnar(columns)), our_table), "duckdb": Work(load, bench.duckdb)}


LINES = [
    Line("50,000 one-row inserts into 1 M rows, fast", single_rows(50_000, "fast", "OFF"), bar=1.0, rounds=3),
    Line("1,000 one-row inserts into 1 M rows, max", single_rows(1_000, "max", "FULL"), bar=1.5, rounds=3),
    Line("Insert, close, open, 100 times, with an index", insert_and_reopen, bar=2.0, rounds=3),
    Line("100,000 row dicts in one batch, safe", row_batch, bar=0.5),
    Line("1 M rows of 10 columns in one columnar batch", columnar_batch, bar=1.0, rounds=3),
]
