"""The methods of `CorvStorage`, called as a Python program calls them."""

import polars as pl
import pyarrow as pa
from harness import Line, Work

CALLS = 100_000
ROWS = 1_000_000


def make_lists(bench):
    count, random = bench.size(ROWS), bench.random()
    return {
        "a": list(range(count)),
        "b": random.integers(0, 1_000_000, count).tolist(),
        "f": random.random(count).tolist(),
        "city": [f"city {number}" for number in random.integers(0, 20, count)],
        "note": [f"note {number}" for number in random.integers(0, 1 << 40, count)],
    }


def make_table(bench):
    return pa.table(bench.shared("lists", make_lists))


def random_ids(bench):
    return (bench.random(1).permutation(bench.size(ROWS))[: bench.size(CALLS)] + 1).tolist()


def count_rows(sql_database):
    return sql_database.execute("SELECT COUNT(*) FROM t").fetchone()[0]


def store_rows(bench):
    rows = bench.shared("table", make_table).slice(0, bench.size(CALLS)).to_pylist()
    tuples = [tuple(row.values()) for row in rows]
    first = pa.Table.from_pylist(rows[:1])

    def corvane(db):
        for row in rows:
            db.store(row)
        return db.row_count()

    def sqlite(db):
        for row in tuples:
            db.execute("INSERT INTO t VALUES (?, ?, ?, ?, ?)", row)
        return count_rows(db)

    return {
        "corvane": Work(corvane, lambda: bench.corvane(t=first)),
        "sqlite": Work(sqlite, lambda: bench.sqlite(t=first)),
    }


def retrieve_rows(bench):
    table, ids = bench.shared("table", make_table), random_ids(bench)
    corvane, sqlite = bench.corvane(t=table), bench.sqlite(t=table)
    return {
        "corvane": Work(
            lambda: [corvane.retrieve(id) for id in ids], answer=lambda rows: [tuple(row.values()) for row in rows]
        ),
        "sqlite": lambda: [sqlite.execute("SELECT rowid, * FROM t WHERE rowid = ?", (id,)).fetchone() for id in ids],
    }


def store_columns(bench):
    lists = bench.shared("lists", make_lists)

    def corvane(db):
        db.create_table("t")
        return len(db.store_columnar(lists))

    def duckdb(db):
        db.from_arrow(pa.table(lists)).create("t")
        return count_rows(db)

    return {"corvane": Work(corvane, bench.corvane), "duckdb": Work(duckdb, bench.duckdb)}


def read_lists(bench):
    table = bench.shared("table", make_table)
    db, file = bench.corvane(t=table), bench.directory() / "t.parquet"
    pl.from_arrow(table).with_row_index("_id", 1).write_parquet(file)
    return {
        "corvane": lambda: db.execute("SELECT * FROM t")["columns_dict"],
        "polars": lambda: pl.read_parquet(file).to_dict(as_series=False),
    }


def delete_rows(bench):
    table, ids = bench.shared("table", make_table), random_ids(bench)

    def corvane(db):
        return sum(db.delete(id) for id in ids)

    def sqlite(db):
        return sum(db.execute("DELETE FROM t WHERE rowid = ?", (id,)).rowcount for id in ids)

    return {
        "corvane": Work(corvane, lambda: bench.corvane(t=table)),
        "sqlite": Work(sqlite, lambda: bench.sqlite(t=table)),
    }


def update_numbers(bench):
    table, ids = bench.shared("table", make_table), random_ids(bench)
    values = [id % 1000 for id in ids]
    corvane, sqlite = bench.corvane(t=table), bench.sqlite(t=table)

    def update(db):
        db.execute("BEGIN")
        db.executemany("UPDATE t SET b = ? WHERE rowid = ?", zip(values, ids, strict=True))
        db.execute("COMMIT")

    query = "SELECT SUM(b) AS total FROM t"
    return {
        "corvane": Work(
            lambda: corvane.update_numeric_by_id_batch(ids, "b", values),
            answer=lambda _: corvane.execute(query)["columns_dict"]["total"][0],
        ),
        "sqlite": Work(lambda: update(sqlite), answer=lambda _: sqlite.execute(query).fetchone()[0]),
    }


LINES = [
    Line("store(row), 100,000 calls", store_rows, bar=1.0, rounds=3),
    Line("retrieve(id), 100,000 random ones of 1 M rows", retrieve_rows, bar=0.5),
    Line("store_columnar, 1 M rows of five lists", store_columns, bar=0.67),
    Line("SELECT * over those into Python lists", read_lists, bar=1.0),
    Line("update_numeric_by_id_batch, 100,000 of 1 M rows", update_numbers, bar=0.3, rounds=3),
    Line("delete(id), 100,000 random ones of 1 M rows", delete_rows, bar=2.0, rounds=2),
]
