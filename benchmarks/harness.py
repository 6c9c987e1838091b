"""Times one piece of work on Corvane and on its peers, in one run, and compares their answers.

Every other module of this folder but `run.py` and `chart.py` is an area with a list `LINES`:

    def group_by_text(bench):
        table = bench.shared("sales", make_sales)       # made once for all lines of the area
        return {
            "corvane": lambda: arrow(table.corvane, SQL),
            "duckdb": lambda: table.duckdb.sql(SQL).to_arrow_table(),
        }

    LINES = [Line("COUNT and SUM by a text with 8 values", group_by_text, bar=1.0)]

A line's function sets up, untimed, and gives one contender for each engine: the work as a function that returns its
answer, or a `Work`.
"""

import gc
import itertools
import math
import sqlite3
import time
from collections.abc import Callable
from dataclasses import dataclass
from pathlib import Path

import duckdb
import numpy as np
import polars as pl
import pyarrow as pa
from corvane import CorvStorage


@dataclass(frozen=True)
class Work:
    run: Callable  # timed; takes what `prepare` gave, if there is one
    prepare: Callable | None = None  # before every round, for work that uses something up
    answer: Callable | None = None  # what to compare, given the result of `run`; else that result itself
    self_timed: bool = False  # `run` gives (seconds, result): for work in another process


@dataclass(frozen=True)
class Line:
    name: str
    contenders: Callable[["Bench"], dict[str, Callable | Work]]
    bar: float  # the most that Corvane may take, as a multiple of the best peer's time
    rounds: int = 5  # the best one counts


class Bench:
    """What the lines of one area share: sizes, scratch space, data."""

    def __init__(self, directory: Path, scale: float):
        self._directory = directory
        self._scale = scale
        self._numbers = itertools.count()
        self._shared = {}

    def size(self, count: int) -> int:
        return max(1, int(count * self._scale))

    def random(self, seed=0) -> np.random.Generator:
        return np.random.default_rng(seed)

    def shared(self, name, make):
        if name not in self._shared:
            self._shared[name] = make(self)
        return self._shared[name]

    def directory(self) -> Path:
        """A new, empty one."""
        path = self._directory / str(next(self._numbers))
        path.mkdir()
        return path

    def corvane(self, durability="fast", **tables: pa.Table) -> CorvStorage:
        """A new database with these tables, saved."""
        db = CorvStorage(str(self.directory() / "main"), durability=durability)
        for name, table in tables.items():
            db.create_table(name)
            for first in range(0, len(table), 1 << 20):
                db.store_columnar(pl.from_arrow(table.slice(first, 1 << 20)).to_dict(as_series=False))
            db.flush()
        return db

    def duckdb(self, **tables: pa.Table) -> duckdb.DuckDBPyConnection:
        """A new database file with these tables, saved."""
        db = duckdb.connect(self.directory() / "main.duckdb")
        for name, table in tables.items():
            db.from_arrow(table).create(name)
        db.execute("CHECKPOINT")
        return db

    def sqlite(self, synchronous="OFF", **tables: pa.Table) -> sqlite3.Connection:
        """A new database file with a write-ahead log and these tables, in autocommit mode."""
        db = sqlite3.connect(self.directory() / "main.sqlite", isolation_level=None)
        db.execute("PRAGMA journal_mode=WAL")
        db.execute(f"PRAGMA synchronous={synchronous}")
        for name, table in tables.items():
            db.execute(f"CREATE TABLE {name} ({', '.join(table.column_names)})")
            db.execute("BEGIN")
            marks = ", ".join("?" * table.num_columns)
            db.executemany(f"INSERT INTO {name} VALUES ({marks})", pl.from_arrow(table).iter_rows())
            db.execute("COMMIT")
        return db


def arrow(db: CorvStorage, sql: str) -> pa.RecordBatch:
    """The answer to a query, without a copy."""
    schema, array = db._execute_arrow_ffi(sql)
    try:
        return pa.RecordBatch._import_from_c(array, schema)
    finally:
        db._free_arrow_ffi(schema, array)


def measure(work: Callable | Work, rounds: int, clock) -> tuple[float, object]:
    """The best time of some rounds, and the last answer."""
    work = work if isinstance(work, Work) else Work(work)
    best = math.inf
    for _ in range(rounds):
        result = None
        arguments = [work.prepare()] if work.prepare else []
        gc.collect()
        begin = clock()
        result = work.run(*arguments)
        seconds = clock() - begin
        if work.self_timed:
            seconds, result = result
        best = min(best, seconds)
    return best, work.answer(result) if work.answer else result


def comparable(answer):
    """Tables of any library as one kind of frame, whatever their names, widths of numbers and order of rows."""
    if not isinstance(answer, pa.Table | pa.RecordBatch | pl.DataFrame):
        return answer
    table = answer.to_arrow() if isinstance(answer, pl.DataFrame) else answer
    frame = pl.from_arrow(table.rename_columns([str(number) for number in range(table.num_columns)]))
    floats = [name for name, type in frame.schema.items() if type.is_float()]
    frame = frame.cast({name: pl.Float64 if type.is_numeric() else pl.String for name, type in frame.schema.items()})
    # Sums of floats differ in their last digits, so they are the last to decide the order.
    return frame.sort([name for name in frame.columns if name not in floats] + floats)


def agree(ours, theirs) -> bool:
    if isinstance(ours, pl.DataFrame) and isinstance(theirs, pl.DataFrame):
        return ours.shape == theirs.shape and all(
            np.allclose(a, b, rtol=1e-9, equal_nan=True) if a.dtype == b.dtype == pl.Float64 else a.equals(b)
            for a, b in zip(ours.iter_columns(), theirs.iter_columns(), strict=True)
        )
    if isinstance(ours, float):
        return math.isclose(ours, theirs, rel_tol=1e-9)
    return ours == theirs


def run_line(line: Line, bench: Bench, cpu_time: bool) -> tuple[dict[str, float], list[str]]:
    """Each engine's time, and the peers whose answer is not Corvane's."""
    seconds, answers = {}, {}
    for engine, work in line.contenders(bench).items():
        seconds[engine], answer = measure(work, line.rounds, time.process_time if cpu_time else time.perf_counter)
        answers[engine] = comparable(answer)
    ours = answers.pop("corvane")
    assert ours is not None, f"{line.name}: there is no answer to compare"
    return seconds, [peer for peer, answer in answers.items() if not agree(ours, answer)]
