"""Random joins over skewed keys, beside DuckDB: equal answers, and no plan that does many times the work.

A longer search, which names also what is merely slow: PLAN_QUERIES=5000 pytest -s tests/python/sql/test_skewed_joins.py
"""

import multiprocessing
import os
import random
import threading
import time
from collections import Counter

import duckdb
import numpy as np
import pyarrow as pa
import pyarrow.parquet as pq
import pytest
from support import open_database, open_memory_database, rows

# The rows of each table, and the tables that its further columns refer to. All have `id`, a skewed group `g`, integers
# `v` with NULLs, floats `x` and texts `s`.
TABLES = {
    "visits": (150_000, ["people", "pages"]),
    "orders": (40_000, ["people", "goods"]),
    "tags": (60_000, ["pages", "words"]),
    "people": (20_000, ["towns"]),
    "pages": (5_000, ["words"]),
    "goods": (3_000, []),
    "words": (1_000, []),
    "towns": (150, []),
}
STATES = ["saved", "analyzed", "changed", "memory"]
MOST_SECONDS = 1.0  # that DuckDB may take; whatever takes it longer is no query to compare


def make_tables(directory, dice, scale):
    for name, (size, references) in TABLES.items():
        count = max(10, int(size * scale))

        def skewed(most, exponent, count=count):
            weights = dice.permutation(1 / np.arange(1, most + 1) ** exponent)
            return dice.choice(most, count, p=weights / weights.sum())

        columns = {
            "id": np.arange(count),
            "g": skewed(30, 1.2),
            "v": pa.array(skewed(1000, 0.5), mask=dice.random(count) < 0.05),
            "x": dice.integers(0, 400, count) / 4,
            "s": [f"{name} {number}" for number in skewed(50, 1.0)],
        }
        for other in references:
            values = skewed(max(10, int(TABLES[other][0] * scale)), dice.choice([0.3, 0.8, 1.1]))
            columns[other] = pa.array(values, mask=dice.random(count) < 0.02)
        pq.write_table(pa.table(columns), directory / f"{name}.parquet")


class Generator:
    def __init__(self, seed, scale):
        self.random = random.Random(seed)
        self.scale = scale

    def one_of(self, *choices):
        choice = self.random.choice(choices)
        return choice() if callable(choice) else choice

    def chance(self, share):
        return self.random.random() < share

    def test(self, name, table):
        """Of one table; from one row to nearly all."""
        below = self.random.randrange(1, int(TABLES[table][0] * self.scale) + 2)
        return self.one_of(
            f"{name}.g = {self.random.randrange(30)}",
            f"{name}.g < {self.random.randrange(1, 30)}",
            f"{name}.s = '{table} {self.random.randrange(50)}'",
            f"{name}.s LIKE '% {self.random.randrange(1, 5)}%'",
            f"{name}.s IN ('{table} 1', '{table} 2', '{table} 33')",
            f"{name}.v BETWEEN {(low := self.random.randrange(1000))} AND {low + self.random.choice([3, 30, 300])}",
            f"{name}.id < {below}",
            f"{name}.id = {below // 2}",
            f"{name}.x > {self.random.randrange(100)}",
            f"{name}.v IS {self.one_of('', 'NOT ')}NULL",
        )

    def partner(self, table):
        """A table, and the columns by which it meets `table`; most often each row has at most one partner."""
        lookups = [(other, other, "id") for other in TABLES[table][1]]
        details = [(other, "id", table) for other, (_, references) in TABLES.items() if table in references]
        shared = [
            (other, key, key)
            for other, (_, references) in TABLES.items()
            for key in references
            if key in TABLES[table][1]
        ]
        choices = lookups * 4 + details + (shared if self.chance(0.4) else [])
        if not choices or self.chance(0.03):
            choices = [(self.random.choice(list(TABLES)), *self.one_of(["g", "g"], ["v", "id"], ["id", "id"]))]
        return self.random.choice(choices)

    def source(self, table, key):
        if key != "id" and self.chance(0.08):
            return f"(SELECT {key}, MIN(id) AS id, MIN(g) AS g, SUM(v) AS v, MAX(x) AS x, MIN(s) AS s FROM {table} GROUP BY {key})"
        return table

    def subquery_test(self, name, table):
        other, key, its_key = self.partner(table)
        link, test = f"u.{its_key} = {name}.{key}", self.test("u", other)
        return self.one_of(
            f"{self.one_of('', 'NOT ')}EXISTS (SELECT 1 FROM {other} u WHERE {link} AND {test})",
            f"EXISTS (SELECT 1 FROM {other} u WHERE {link} AND u.v > {name}.v)",
            f"{name}.{key} IN (SELECT u.{its_key} FROM {other} u WHERE {test})",
            f"{name}.v > (SELECT AVG(u.v) FROM {other} u WHERE {link})",
            f"{name}.v < (SELECT MAX(u.v) FROM {other} u WHERE {test})",
        )

    def joined_tables(self):
        count = self.one_of(2, 2, 3, 3, 4, 5, 6, 8, 11, 14, 17)
        table = self.random.choice(list(TABLES))
        self.tables, text = {"t1": table}, f"{table} t1"
        hidden = set()  # shows only one of its further columns
        outer = self.chance(0.4)
        for number in range(2, count + 1):
            name = f"t{number}"
            beside = self.random.choice([each for each in self.tables if each not in hidden])
            other, key, its_key = self.partner(self.tables[beside])
            source = self.source(other, its_key)
            if source != other:
                hidden.add(name)
            self.tables[name] = other
            kind = self.one_of("JOIN", "LEFT JOIN", "LEFT JOIN", "RIGHT JOIN", "FULL JOIN") if outer else "JOIN"
            sides = [f"{beside}.{key}", f"{name}.{its_key}"]
            self.random.shuffle(sides)
            on = " = ".join(sides)
            if self.chance(0.15):
                further = self.one_of(self.test(name, other), f"{beside}.v {self.one_of('<', '<=', '<>')} {name}.v")
                on += f" AND {further}"
            text += f" {kind} {source} {name} ON {on}"
        return text

    def query(self):
        text = self.joined_tables()
        names = list(self.tables)
        where = []
        for _ in range(self.one_of(0, 1, 1, 2, 2, 3) + len(names) // 5):
            name = self.random.choice(names)
            where.append(self.test(name, self.tables[name]))
        if self.chance(0.2):
            name = self.random.choice(names)
            other = self.subquery_test("t1", self.tables["t1"])
            where.append(
                self.one_of(other, other, f"t1.x <= {name}.x", f"({where[0] if where else 't1.g = 1'} OR {name}.g = 2)")
            )
        if where:
            self.random.shuffle(where)
            text += f" WHERE {' AND '.join(where)}"
        return self.selected(names, text)

    def selected(self, names, text):
        column = lambda of: f"{self.random.choice(names)}.{self.random.choice(of)}"  # noqa: E731

        def call():
            value = self.one_of(column("gv"), column("gv"), f"{column('v')} + 1", f"{column('v')} * {column('g')}")
            return self.one_of(
                "COUNT(*)",
                f"SUM({value})",
                f"AVG({value})",
                f"COUNT({value})",
                f"COUNT(DISTINCT {column('gvs')})",
                f"SUM({column('x')})",
            )

        extremes = lambda: f"{self.one_of('MIN', 'MAX')}({column('gvxs')})"  # noqa: E731
        calls = [self.one_of(call, extremes) for _ in range(self.random.randrange(1, 4))]
        if self.chance(0.2):
            calls = [extremes() for _ in range(self.random.randrange(1, 4))]
        keys = [column("gs") for _ in range(self.random.randrange(1, 3))]
        return self.one_of(
            f"SELECT {', '.join(calls)} FROM {text}",
            f"SELECT {', '.join(calls)} FROM {text}",
            f"SELECT {', '.join([*keys, *calls])} FROM {text} GROUP BY {', '.join(keys)}",
            f"SELECT {', '.join([*keys, *calls])} FROM {text} GROUP BY {', '.join(keys)}",
            f"SELECT DISTINCT {', '.join(keys)} FROM {text}",
            f"SELECT {column(['id'])}, {column('gvxs')} FROM {text}",
        )


def open_state(state, directory, sources):
    if state == "memory":
        db = open_memory_database()
    else:
        (directory / state).mkdir()
        db = open_database(directory / state)
    for name in TABLES:
        source = f"FROM '{sources}/{name}.parquet'"
        db.execute(f"CREATE TABLE {name} AS SELECT * {source}")
        if state in ("analyzed", "changed"):
            db.execute(f"ANALYZE {name}")
        if state == "changed":
            db.execute(f"DELETE FROM {name} WHERE id % 50 = 7")
            db.execute(f"INSERT INTO {name} SELECT * {source} WHERE id % 50 = 7")
            db.execute(f"UPDATE {name} SET g = 5 WHERE g = 5")
    return db


def serve(pipe, directory, sources):
    """Runs the queries that come through `pipe`, in a process that can be ended."""
    databases = {state: open_state(state, directory, sources) for state in STATES}
    pipe.send("ready")
    while True:
        state, sql = pipe.recv()
        start = time.process_time()
        try:
            answer = rows(databases[state], sql)
        except RuntimeError as error:
            answer = str(error)
        pipe.send((time.process_time() - start, answer))


class Corvane:
    def __init__(self, directory, sources):
        self.directory, self.sources, self.starts = directory, sources, 0
        self.start()

    def start(self):
        self.starts += 1
        directory = self.directory / str(self.starts)
        directory.mkdir()
        self.pipe, other = multiprocessing.Pipe()
        context = multiprocessing.get_context("spawn")
        self.process = context.Process(target=serve, args=(other, directory, self.sources), daemon=True)
        self.process.start()
        other.close()
        assert self.pipe.recv() == "ready"

    def run(self, state, sql):
        """The processor time, and the rows or the text of an error."""
        self.pipe.send((state, sql))
        if self.pipe.poll(20):
            return self.pipe.recv()
        self.stop()
        self.start()
        return 999.0, "stopped after 20 seconds"

    def stop(self):
        self.process.kill()
        self.process.join()


def run_duckdb(db, sql):
    """Likewise; None for a query that takes too long."""
    timer = threading.Timer(MOST_SECONDS, db.interrupt)
    start = time.process_time()
    timer.start()
    try:
        answer = db.execute(sql).fetchall()
    except duckdb.InterruptException:
        return None
    except duckdb.OutOfMemoryException:
        return None
    finally:
        timer.cancel()
    return time.process_time() - start, answer


def comparable(answer):
    return Counter(tuple(float(f"{cell:.9g}") if isinstance(cell, float) else cell for cell in row) for row in answer)


@pytest.mark.parametrize("seed", range(int(os.environ.get("PLAN_SEEDS", 1))))
def test_random_joins(seed, tmp_path):
    wanted = int(os.environ.get("PLAN_QUERIES", 0))
    scale, count = (1, wanted) if wanted else (0.05, 150)
    most_times, least_seconds = (5, 0.05) if wanted else (20, 0.5)
    seed += int(os.environ.get("PLAN_FIRST_SEED", 0))
    generator = Generator(seed, scale)
    make_tables(tmp_path, np.random.default_rng(seed), scale)
    peer = duckdb.connect(config={"memory_limit": "1500MB"})
    for name in TABLES:
        peer.execute(f"CREATE TABLE {name} AS FROM '{tmp_path}/{name}.parquet'")
    corvane = Corvane(tmp_path, tmp_path)
    findings, compared, ratios = [], 0, []

    def find(what, number, state, sql):
        findings.append(f"{what} [{seed}.{number} {state}]\n  {sql}")
        print(findings[-1], flush=True)

    for number in range(count):
        sql, state = generator.query(), STATES[number % len(STATES)]
        theirs = run_duckdb(peer, sql)
        if not theirs or len(theirs[1]) > 100_000:
            continue
        compared += 1
        ours = corvane.run(state, sql)
        if isinstance(ours[1], str):
            find(f"FAILED after {theirs[0] * 1000:.0f} ms: {ours[1][:150]}", number, state, sql)
            continue
        if comparable(ours[1]) != comparable(theirs[1]):
            find("ANSWERS DIFFER", number, state, sql)
        best, best_peer = ours[0], theirs[0]
        for _ in range(3):
            if best < max(most_times * best_peer, least_seconds):
                break
            best = min(best, corvane.run(state, sql)[0])
            best_peer = min(best_peer, (run_duckdb(peer, sql) or theirs)[0])
        else:
            find(f"SLOW {best_peer * 1000:.0f} → {best * 1000:.0f} ms", number, state, sql)
        ratios.append(best / best_peer)
    corvane.stop()
    print(f"{compared} of {count} queries compared, median {np.median(ratios):.2f}, {len(findings)} findings")
    assert compared > count / 3
    assert not findings, "\n".join(findings)
