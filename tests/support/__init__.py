"""What many tests need: answers in plain forms, other processes, and the states that a table can be in."""

import multiprocessing
import os
import subprocess
import sys
import textwrap
import uuid
from collections.abc import Callable
from contextlib import contextmanager
from dataclasses import dataclass
from pathlib import Path

import pyarrow as pa
from corvane import CorvStorage

from support.engine import testing
from support.table_format import with_compression

# Under a sanitizer a process can't be held to little memory, and its size says nothing.
SANITIZED = "san.so" in os.environ.get("LD_PRELOAD", "")


def open_database(directory, **options) -> CorvStorage:
    return CorvStorage(str(Path(directory) / "main"), **options)


def open_memory_database() -> CorvStorage:
    return CorvStorage(f"corvane_memory:{uuid.uuid4().hex}/main")


def arrow(db, sql) -> pa.Table:
    return pa.ipc.open_stream(db._execute_arrow_ipc(sql)).read_all()


def rows(db, sql) -> list[tuple]:
    """The answer as tuples. Unlike a dict, they keep columns of one name apart."""
    return list(zip(*(column.to_pylist() for column in arrow(db, sql).columns), strict=True))


def scalar(db, sql):
    [(value,)] = rows(db, sql)
    return value


def seeds(count) -> range:
    """Those of a random test, which stand in its name. RANDOM_SEEDS=100:200 takes others, RANDOM_SEEDS=107 one alone."""
    first, _, end = os.environ.get("RANDOM_SEEDS", f"0:{count}").partition(":")
    return range(int(first), int(end or int(first) + 1))


@contextmanager
def without_rewrites():
    """Inside, queries run as they are written: no condition moves, no join is reordered, no index is read."""
    testing.set_rewrites(False)
    try:
        yield
    finally:
        testing.set_rewrites(True)


def start_python(code, *arguments, **options) -> subprocess.Popen:
    """A new interpreter that runs `code`, with `arguments` in `sys.argv[1:]` and this folder's modules in reach."""
    environment = {**os.environ, **options.pop("env", {})}
    environment["PYTHONPATH"] = os.pathsep.join([str(Path(__file__).parents[1]), environment.get("PYTHONPATH", "")])
    command = [sys.executable, "-c", textwrap.dedent(code), *map(str, arguments)]
    return subprocess.Popen(command, env=environment, stdout=subprocess.PIPE, text=True, **options)


def finish(process) -> str:
    """What the process printed; it must end well."""
    output, _ = process.communicate()
    assert process.returncode == 0, f"the process ended with {process.returncode}: {output}"
    return output


def run_python(code, *arguments, **options) -> str:
    return finish(start_python(code, *arguments, **options))


class Elsewhere:
    """An object of another process, which has the methods of any."""

    def __init__(self, directory):
        self._pipe, other = multiprocessing.Pipe()
        multiprocessing.get_context("spawn").Process(target=answer_calls, args=(other, directory), daemon=True).start()
        other.close()

    def __getattr__(self, name):
        def call(*arguments):
            self._pipe.send((name, arguments))
            answer = self._pipe.recv()
            if isinstance(answer, Exception):
                raise answer
            return answer

        return call


def answer_calls(pipe, directory):
    db = open_database(directory)
    while True:
        try:
            name, arguments = pipe.recv()
        except EOFError:
            return
        try:
            pipe.send(getattr(db, name)(*arguments))
        except (RuntimeError, OSError) as error:
            pipe.send(error)


@dataclass(frozen=True)
class TableState:
    """A state that tables can be in. No answer may depend on it."""

    name: str
    # Brings the current table of an object into the state. It changes no row and no `_id`, and it may be called again.
    settle_table: Callable[[CorvStorage], object] = lambda db: None
    # The same for a table that gets no more rows, so that ids may be used up.
    finish_table: Callable[[CorvStorage], object] | None = None
    in_memory: bool = False

    def open(self, directory, **options) -> CorvStorage:
        return (
            CorvStorage(f"corvane_memory:{directory}/main") if self.in_memory else open_database(directory, **options)
        )

    def settle(self, directory, database="", more_rows=True):
        """To be called after CREATE TABLE and after writes: brings every table of a database into the state."""
        db = self.open(directory)
        db.use_database_(database)
        for table in db.list_tables():
            db.use_table(table)
            (self.settle_table if more_rows else self.finish_table or self.settle_table)(db)


def table_path(db) -> str:
    return db.resolve_table_path_for_count(db.current_table())


def compact(db):
    """Folds the side file and all pending changes of the current table into its row groups."""
    testing.compact(table_path(db))


def compress(db, codec: int):
    """The same with every row group compressed. The engine leaves short ones as they are, and a table that has rows."""
    compact(db)
    path = Path(table_path(db))
    if path.exists():
        aside = path.with_suffix(".compressed")
        aside.write_bytes(with_compression(path.read_bytes(), codec))
        aside.replace(path)


def index_columns(db):
    """Gives each column of the current table an index."""
    table = db.current_table()
    for name in arrow(db, f'DESCRIBE "{table}"')["column_name"].to_pylist():
        if '"' not in name:
            db.execute(f'CREATE INDEX IF NOT EXISTS "on {name}" ON "{table}" ("{name}") USING BTREE')


TABLE_STATES = [
    TableState("stored"),
    TableState("saved", CorvStorage.flush),
    TableState("reopened", CorvStorage.close),
    TableState("compacted", compact),
    TableState(
        "pending",
        lambda db: testing.make_pending(table_path(db), False),
        lambda db: testing.make_pending(table_path(db), True),
    ),
    TableState("lz4", lambda db: compress(db, 1)),
    TableState("zstd", lambda db: compress(db, 2)),
    TableState("indexed", index_columns),
    TableState("memory", in_memory=True),
]
