"""Rows into a table's files and out again."""

import numpy as np
import polars as pl
import pyarrow as pa
import pyarrow.parquet as pq
from corvane import CorvStorage
from harness import Line, Work, arrow
from support.engine import testing
from support.table_format import Column, RowGroup, TableFile, write_table

ROW = {"id": 1, "quantity": 2, "price": 3.5, "paid": True, "city": "city 1", "note": "note 1"}


def make_rows(bench) -> pa.Table:
    count, random = bench.size(10_000_000), bench.random()
    numbers = {
        "id": np.arange(count),
        "quantity": random.integers(0, 1000, count),
        "price": random.random(count),
        "paid": random.random(count) < 0.5,
        "city": random.integers(0, 100, count),
        "note": random.integers(0, 10**12, count),
    }
    frame = pl.DataFrame(numbers).with_columns(pl.format(f"{name} {{}}", name).alias(name) for name in ("city", "note"))
    table = frame.to_arrow()
    return table.cast(pa.schema([*table.schema][:4] + [("city", pa.string()), ("note", pa.string())]))


def empty_table(bench) -> CorvStorage:
    db = bench.corvane()
    db.create_table("t")
    return db


def load(db, rows) -> CorvStorage:
    testing.append_arrow(db.resolve_table_path_for_count("t"), rows)
    return db


def filled_corvane(bench) -> CorvStorage:
    db = load(empty_table(bench), bench.shared("rows", make_rows))
    db.flush()
    return db


def filled_sqlite(bench):
    return bench.sqlite(t=bench.shared("rows", make_rows))


def bulk_load(bench):
    rows = bench.shared("rows", make_rows)

    def create_table_as(db):
        db.register("arrow_rows", rows)
        return db.execute("CREATE TABLE t AS FROM arrow_rows").fetchone()[0]

    return {
        "corvane": Work(lambda db: load(db, rows).row_count(), prepare=lambda: empty_table(bench)),
        "duckdb": Work(create_table_as, prepare=bench.duckdb),
    }


def read_back(bench):
    rows = bench.shared("rows", make_rows)
    corvane, duckdb, parquet = bench.shared("corvane", filled_corvane), bench.duckdb(t=rows), bench.directory() / "t"
    pq.write_table(rows, parquet)

    def sample(table):
        return table.take(np.arange(0, len(table), 997))

    return {
        "corvane": Work(lambda: arrow(corvane, f"SELECT {', '.join(ROW)} FROM t"), answer=sample),
        "duckdb": Work(lambda: duckdb.sql("FROM t").to_arrow_table(), answer=sample),
        "pyarrow": Work(lambda: pq.read_table(parquet), answer=sample),
    }


def single_appends(bench):
    corvane, sqlite = bench.shared("corvane", filled_corvane), bench.shared("sqlite", filled_sqlite)
    count, values = bench.size(50_000), tuple(ROW.values())
    return {
        "corvane": lambda: [corvane.store(ROW) for _ in range(count)],
        "sqlite": lambda: [
            sqlite.execute("INSERT INTO t VALUES (?, ?, ?, ?, ?, ?)", values).lastrowid for _ in range(count)
        ],
    }


def random_ids(bench, count) -> list[int]:
    return (bench.random().choice(bench.size(10_000_000), count, replace=False) + 1).tolist()


def single_deletions(bench):
    corvane, sqlite = bench.shared("corvane", filled_corvane), bench.shared("sqlite", filled_sqlite)
    ids = random_ids(bench, bench.size(25_000))
    return {
        "corvane": lambda: sum(map(corvane.delete, ids)),
        "sqlite": lambda: sum(sqlite.execute("DELETE FROM t WHERE rowid = ?", (id,)).rowcount for id in ids),
    }


def last_deletions(bench):
    """The peer is the table itself, before it had deletions."""
    thousand = bench.size(1000)

    def after(earlier):
        def prepare():
            db, ids = filled_corvane(bench), random_ids(bench, earlier + thousand)
            assert all(map(db.delete, ids[:earlier]))
            return db, ids[earlier:]

        return Work(lambda prepared: sum(map(prepared[0].delete, prepared[1])), prepare=prepare)

    return {"corvane": after(99 * thousand), "the first thousand": after(0)}


def open_many_row_groups(bench):
    directory, groups = bench.directory(), bench.size(10_000)
    cells = [[[number, number], [0.5, 1.5], ["a", "b"]] for number in range(groups)]
    row_groups = [RowGroup([2 * number + 1, 2 * number + 2], cells[number]) for number in range(groups)]
    columns = [Column("n", 5), Column("f", 11), Column("s", 12)]
    (directory / "t.corv").write_bytes(write_table(TableFile(columns, row_groups)))
    rows = pa.table([[cell for group in cells for cell in group[column]] for column in range(3)], ["n", "f", "s"])
    pq.write_table(rows, directory / "t.parquet", row_group_size=2)
    db = CorvStorage(str(directory / "main"))

    def open_table(_):
        db.use_table("t")
        return db.row_count()

    return {
        "corvane": Work(open_table, prepare=db.close),
        "pyarrow": lambda: pq.ParquetFile(directory / "t.parquet").metadata.num_rows,
    }


LINES = [
    Line("10 M rows of six columns from Arrow into a new table", bulk_load, bar=0.25, rounds=3),
    Line("the same table read back into Arrow", read_back, bar=0.5, rounds=3),
    Line("50,000 single rows appended to it", single_appends, bar=1.0, rounds=3),
    Line("25,000 of its rows deleted one by one", single_deletions, bar=1.0, rounds=1),
    Line("the last thousand of 100,000 such deletions", last_deletions, bar=1.0, rounds=1),
    Line("a table of 10,000 row groups opened", open_many_row_groups, bar=0.1),
]
