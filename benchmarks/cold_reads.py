"""The first query of a new process over files that the system has dropped from memory: reading, and no more than needed.

The table is that of `one_table`.
"""

import os
import time
from contextlib import closing
from multiprocessing import get_context
from types import SimpleNamespace

import duckdb
import pyarrow.parquet as pq
from corvane import CorvStorage
from harness import Line, Work, arrow
from one_table import make_table


def make_files(bench):
    """Each engine's directory, with a database that nobody has open."""
    files = SimpleNamespace(corvane=bench.directory(), duckdb=bench.directory())
    source = bench.directory() / "t.parquet"
    pq.write_table(make_table(bench), source)
    with closing(CorvStorage(str(files.corvane / "main"))) as db:
        db.execute(f"COPY t FROM '{source}'")
    with duckdb.connect(files.duckdb / "main") as db:
        db.execute(f"CREATE TABLE t AS FROM '{source}'")
    source.unlink()
    return files


def drop_from_memory(directory):
    for path in directory.rglob("*"):
        if path.is_file():
            with path.open("rb") as file:
                os.fsync(file.fileno())
                os.posix_fadvise(file.fileno(), 0, 0, os.POSIX_FADV_DONTNEED)


def first_query(engine, directory, sql):
    begin = time.perf_counter()
    if engine == "corvane":
        answer = arrow(CorvStorage(str(directory / "main")), sql)
    else:
        answer = duckdb.connect(directory / "main", read_only=True).sql(sql).to_arrow_table()
    return time.perf_counter() - begin, answer


def query(sql):
    def contenders(bench):
        files = bench.shared("files", make_files)

        def work(engine, directory):
            def run(_):
                with get_context("spawn").Pool(1) as process:
                    return process.apply(first_query, (engine, directory, sql))

            return Work(run, prepare=lambda: drop_from_memory(directory), self_timed=True)

        return {engine: work(engine, directory) for engine, directory in vars(files).items()}

    return contenders


QUERIES = {
    "a total of one column": "SELECT MAX(k1000 * 2) AS m FROM t",
    "totals under two ranges": "SELECT SUM(x) AS s, COUNT(*) AS n FROM t WHERE k1000 BETWEEN 100 AND 300 AND y > 500",
    "groups by a text": "SELECT t100, COUNT(*) AS n, AVG(y) AS m FROM t GROUP BY t100",
    "groups by 100,000 integers": "SELECT k100000, SUM(y) AS s FROM t GROUP BY k100000",
    "COUNT under LIKE": "SELECT COUNT(*) AS n FROM t WHERE t100000 LIKE '%_9999'",
    "the first rows by a float": "SELECT u, x, t100, j FROM t ORDER BY y DESC, u LIMIT 5",
    "rows by a sorted key": "SELECT u, x, t100, j FROM t WHERE sorted = 900000",
}

LINES = [Line(name, query(sql), bar=1.2) for name, sql in QUERIES.items()]
