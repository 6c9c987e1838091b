"""INSERT, UPDATE and DELETE through SQL, on a table with a primary key."""

import itertools

import numpy as np
import pyarrow as pa
from harness import Line, Work, arrow

CREATE = "CREATE TABLE t (id BIGINT PRIMARY KEY, x BIGINT, s TEXT)"
SUMMARY = "SELECT COUNT(*), SUM(id), SUM(x) FROM t"


def make_rows(bench, count):
    ids = np.arange(count)
    return pa.table(
        {"id": ids, "x": bench.random().integers(0, 1000, count), "s": np.char.add("s", (ids % 5000).astype(str))}
    )


def keyed_corvane(bench, rows):
    db = bench.corvane()
    db.execute(CREATE)
    for first in range(0, len(rows), 1 << 20):
        db.store_columnar(rows.slice(first, 1 << 20).to_pydict())
    db.flush()
    return db


def summary(db):
    return [column[0].as_py() for column in arrow(db, SUMMARY).columns]


def beside_sqlite(bench, statements_of_round):
    """Each round runs statements of its own, the same on both engines."""
    rows = bench.shared("rows", lambda bench: make_rows(bench, bench.size(1_000_000)))
    corvane, sqlite = keyed_corvane(bench, rows), bench.sqlite()
    sqlite.execute(CREATE)
    sqlite.execute("BEGIN")
    sqlite.executemany("INSERT INTO t VALUES (?, ?, ?)", zip(*rows.to_pydict().values(), strict=True))
    sqlite.execute("COMMIT")

    def work(db, answer):
        rounds = itertools.count()

        def run(statements):
            for statement in statements:
                db.execute(statement)

        return Work(run, prepare=lambda: statements_of_round(len(rows), next(rounds)), answer=answer)

    return {
        "corvane": work(corvane, lambda _: summary(corvane)),
        "sqlite": work(sqlite, lambda _: list(sqlite.execute(SUMMARY).fetchone())),
    }


def values(ids):
    return ", ".join(f"({id}, {id % 777}, 'new {id}')" for id in ids)


def new_ids(stored, round, count):
    return range(stored + round * count, stored + (round + 1) * count)


def one_insert(bench):
    count = bench.size(10_000)
    return beside_sqlite(bench, lambda stored, round: [f"INSERT INTO t VALUES {values(new_ids(stored, round, count))}"])


def one_upsert(bench):
    half = bench.size(5_000)

    def statements(stored, round):
        known = bench.random(round).choice(stored, half, replace=False)
        ids = itertools.chain(*zip(known, new_ids(stored, round, half), strict=True))
        return [f"INSERT INTO t VALUES {values(ids)} ON CONFLICT (id) DO UPDATE SET x = excluded.x, s = excluded.s"]

    return beside_sqlite(bench, statements)


def inserts_in_transaction(bench):
    def statements(stored, round):
        inserts = [f"INSERT INTO t VALUES {values([id])}" for id in new_ids(stored, round, bench.size(10_000))]
        return ["BEGIN", *inserts, "COMMIT"]

    return beside_sqlite(bench, statements)


def single_updates(bench):
    def statements(stored, round):
        ids = bench.random(round).integers(0, stored, bench.size(10_000))
        return [f"UPDATE t SET x = {id % 777} WHERE id = {id}" for id in ids]

    return beside_sqlite(bench, statements)


def of_a_tenth(statement):
    """Each round means other rows, spread over the whole table."""
    return lambda round: f"{statement} WHERE x >= {100 * round} AND x < {100 * round + 100}"


def beside_duckdb(statement_of_round):

    def contenders(bench):
        rows = bench.shared("many rows", lambda bench: make_rows(bench, bench.size(10_000_000)))
        corvane, duckdb = keyed_corvane(bench, rows), bench.duckdb()
        duckdb.execute(CREATE)
        duckdb.from_arrow(rows).insert_into("t")
        duckdb.execute("CHECKPOINT")

        def work(db, answer):
            rounds = itertools.count()
            return Work(db.execute, prepare=lambda: statement_of_round(next(rounds)), answer=answer)

        return {
            "corvane": work(corvane, lambda _: summary(corvane)),
            "duckdb": work(duckdb, lambda _: list(duckdb.execute(SUMMARY).fetchone())),
        }

    return contenders


LINES = [
    Line("One INSERT of 10,000 rows", one_insert, bar=3.0),
    Line("The same with ON CONFLICT DO UPDATE, half of the keys known", one_upsert, bar=3.0),
    Line("10,000 single-row INSERTs in one transaction", inserts_in_transaction, bar=2.0),
    Line("10,000 single-row UPDATEs by primary key", single_updates, bar=5.0, rounds=3),
    Line("UPDATE of a tenth of 10 million rows", beside_duckdb(of_a_tenth("UPDATE t SET x = -1")), bar=2.0, rounds=3),
    Line("UPDATE of all of them", beside_duckdb(lambda round: f"UPDATE t SET x = {round}"), bar=1.5, rounds=3),
    Line("DELETE of a tenth of 10 million rows", beside_duckdb(of_a_tenth("DELETE FROM t")), bar=2.0, rounds=3),
    Line(
        "DELETE of the first fifth",
        beside_duckdb(lambda round: f"DELETE FROM t WHERE id < {2_000_000 * (round + 1)}"),
        bar=1.5,
        rounds=3,
    ),
]
