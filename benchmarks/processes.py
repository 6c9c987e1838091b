"""What processes cost each other that share a table."""

import itertools
import multiprocessing
import sqlite3
import time
from contextlib import contextmanager

import numpy as np
import pyarrow as pa
from corvane import CorvStorage
from harness import Line, Work

CONTEXT = multiprocessing.get_context("spawn")
LONGEST_WAIT = 600
FIRST_NEW_KEY = 10**9


def corvane_inserts(path):
    db = CorvStorage(path)
    db.use_table("t")
    db.row_count()
    return lambda n: db.store({"n": n, "s": f"new{n}"})


def sqlite_inserts(path):
    db = sqlite3.connect(path, isolation_level=None, timeout=LONGEST_WAIT)
    db.execute("PRAGMA synchronous=OFF")
    return lambda n: db.execute("INSERT INTO t VALUES (?, ?)", (n, f"new{n}"))


def insert_all(inserts, path, keys, barrier):
    insert = inserts(path)
    barrier.wait()
    for n in keys:
        insert(n)
    barrier.wait()


def time_two(inserts, path, first, count):
    barrier = CONTEXT.Barrier(3, timeout=LONGEST_WAIT)
    starts = first, first + count
    writers = [
        CONTEXT.Process(target=insert_all, args=(inserts, path, range(start, start + count), barrier))
        for start in starts
    ]
    for writer in writers:
        writer.start()
    barrier.wait()
    begin = time.perf_counter()
    barrier.wait()
    seconds = time.perf_counter() - begin
    for writer in writers:
        writer.join()
    return seconds, None


def insert_now_and_then(inserts, path, is_ready):
    insert = inserts(path)
    for n in itertools.count(FIRST_NEW_KEY):
        insert(n)
        is_ready.set()
        time.sleep(0.01)


@contextmanager
def writer_beside(inserts, path):
    is_ready = CONTEXT.Event()
    writer = CONTEXT.Process(target=insert_now_and_then, args=(inserts, path, is_ready), daemon=True)
    writer.start()
    is_ready.wait(LONGEST_WAIT)
    yield
    writer.kill()
    writer.join()


def databases(bench, rows, key=""):
    """Both with a table `t`, and the path by which another process opens it."""
    count = bench.size(rows)
    table = pa.table({"n": np.arange(count), "s": [f"user{n * 7919 % count}" for n in range(count)]})
    ours, theirs = bench.corvane(), bench.sqlite()
    ours.execute(f"CREATE TABLE t (n BIGINT {key}, s TEXT)")
    ours.use_table("t")
    theirs.execute(f"CREATE TABLE t (n INTEGER {key}, s TEXT)")
    for part in table.to_batches(max_chunksize=1 << 20):
        columns = part.to_pydict()
        ours.store_columnar(columns)
        theirs.execute("BEGIN")
        theirs.executemany("INSERT INTO t VALUES (?, ?)", zip(*columns.values(), strict=True))
        theirs.execute("COMMIT")
    ours.flush()
    their_path = theirs.execute("PRAGMA database_list").fetchone()[2]
    return ours, ours.resolve_table_path_for_count("t"), theirs, their_path


def two_writers(rows, key=""):
    def contenders(bench):
        ours, our_path, theirs, their_path = databases(bench, rows, key)
        count = bench.size(25_000)

        def work(inserts, path, answer):
            starts = itertools.count(FIRST_NEW_KEY, 2 * count)
            return Work(lambda: time_two(inserts, path, next(starts), count), answer=answer, self_timed=True)

        return {
            "corvane": work(corvane_inserts, our_path, lambda _: ours.row_count()),
            "sqlite": work(
                sqlite_inserts, their_path, lambda _: theirs.execute("SELECT COUNT(*) FROM t").fetchone()[0]
            ),
        }

    return contenders


def look_ups_beside_a_writer(bench):
    ours, our_path, theirs, their_path = databases(bench, 1_500_000)
    texts = [f"user{n}" for n in range(0, bench.size(1_500_000), 1500)]

    def work(db, inserts, path, find):
        db.execute("CREATE INDEX by_s ON t (s)")

        def run():
            with writer_beside(inserts, path):
                begin = time.perf_counter()
                found = [find(f"SELECT n FROM t WHERE s = '{text}'") for text in texts]
                return time.perf_counter() - begin, found

        return Work(run, self_timed=True)

    return {
        "corvane": work(ours, corvane_inserts, our_path, lambda sql: ours.execute(sql)["columns_dict"]["n"]),
        "sqlite": work(theirs, sqlite_inserts, their_path, lambda sql: [n for (n,) in theirs.execute(sql)]),
    }


LINES = [
    Line("50,000 one-row inserts by two writers", two_writers(1_000_000), bar=1.0, rounds=3),
    Line("The same into 5 M rows with a key", two_writers(5_000_000, "PRIMARY KEY"), bar=1.0, rounds=3),
    Line("1,000 indexed look-ups beside a writer", look_ups_beside_a_writer, bar=1.0, rounds=3),
]
