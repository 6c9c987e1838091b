"""No answer mixes states that never were there together, whatever another process writes meanwhile."""

import subprocess
import time

import pyarrow.parquet as pq
import pytest
from support import finish, open_database, run_python, scalar, start_python

TRANSFER = "BEGIN; UPDATE a SET n = 0; UPDATE b SET n = 100; COMMIT"


@pytest.fixture
def elsewhere(db, tmp_path):
    """Runs SQL in another process. There are tables `a` with 100, and `b` with 0."""
    for table, amount in [("a", 100), ("b", 0)]:
        db.execute(
            f"CREATE TABLE {table} (n BIGINT, v FLOAT32_VECTOR); INSERT INTO {table} VALUES ({amount}, '[1, 2]')"
        )
    neighbour = start_python(
        """
        import sys, support
        db = support.open_database(sys.argv[1])
        for sql in sys.stdin:
            db.execute(sql)
            print("done", flush=True)
        """,
        tmp_path,
        stdin=subprocess.PIPE,
    )

    def run(sql):
        neighbour.stdin.write(sql + "\n")
        neighbour.stdin.flush()
        assert neighbour.stdout.readline() == "done\n"

    yield run
    finish(neighbour)


@pytest.mark.parametrize(
    "write",
    [
        lambda db, other: db.execute("INSERT INTO a (n) VALUES (0)"),
        lambda db, other: db.execute("INSERT INTO a (n) SELECT 0 AS n"),
        lambda db, other: db.execute("INSERT INTO a (n) VALUES (0) ON CONFLICT (n) DO NOTHING"),
        lambda db, other: db.execute("COPY a FROM 'zero.csv'"),
        lambda db, other: other.execute("INSERT INTO a (n) VALUES (0)"),
        lambda db, other: other.execute("UPDATE a SET v = '[3, 4]'"),
    ],
    ids=["values", "select", "on conflict", "copy", "another thread inserts", "another thread updates"],
)
def test_a_table_that_was_written_before_it_is_read_still_has_to_fit(db, elsewhere, tmp_path, monkeypatch, write):
    (tmp_path / "zero.csv").write_text("n\n0\n")
    monkeypatch.chdir(tmp_path)
    other = open_database(tmp_path)
    db.execute("BEGIN")
    total = scalar(db, "SELECT n FROM b")
    elsewhere(TRANSFER)
    with pytest.raises(RuntimeError, match="Read-write conflict: table 'b'"):
        write(db, other)
        total += scalar(db, "SELECT SUM(n) FROM a")
        assert total == 100
    db.execute("ROLLBACK")


def exported(db, directory, table):
    db.execute(f"COPY {table} TO '{directory / table}.parquet'")
    return sum(pq.read_table(directory / f"{table}.parquet")["n"].to_pylist())


def nearest(db, directory, table):
    db.use_table(table)
    return scalar(db, "SELECT SUM(n) FROM topk_distance(v, [1, 2], 1, 'l2')")


@pytest.mark.parametrize("read", [exported, nearest])
def test_every_way_to_read_a_table_counts(db, elsewhere, tmp_path, read):
    db.execute("BEGIN")
    total = read(db, tmp_path, "a")
    elsewhere(TRANSFER)
    with pytest.raises(RuntimeError, match="Read-write conflict: table 'a'"):
        assert total + read(db, tmp_path, "b") == 100
    db.execute("ROLLBACK")


def test_reading_is_no_conflict(db, elsewhere, tmp_path):
    """Not even where it leaves something behind, as the totals of a column."""
    db.use_table("a")
    for count in (100_000, 70_000):
        db.store_columnar({"n": list(range(count))})
    db.execute("BEGIN")
    assert scalar(db, "SELECT COUNT(*) FROM a WHERE n = 5") == 2
    time.sleep(0.05)  # after a change, statistics wait for the clock's next tick
    elsewhere("SELECT SUM(n) FROM a")
    elsewhere("INSERT INTO b (n) VALUES (1)")
    assert (tmp_path / "a.corv.stats").exists()
    assert scalar(db, "SELECT COUNT(*) FROM b") in (1, 2)
    db.execute("INSERT INTO b (n) VALUES (2); COMMIT")


@pytest.mark.parametrize("begin", ["BEGIN READ ONLY", "BEGIN"])
def test_an_export_of_many_tables_beside_a_writer_succeeds(db, busy, begin):
    """At once if it says that it only reads, else with its second try."""
    tables = [f"t{i}" for i in range(70)]  # more than a process keeps open
    for table in tables:
        db.execute(f"CREATE TABLE {table} (n BIGINT); INSERT INTO {table} VALUES (0)")
    busy("BEGIN; " + "".join(f"UPDATE {table} SET n = {{0}}; " for table in tables) + "COMMIT")
    for _ in range(1 if begin == "BEGIN READ ONLY" else 2):
        db.execute(begin)
        try:
            found = {scalar(db, f"SELECT n FROM {table}") for table in tables}
        except RuntimeError as error:
            assert "Read-write conflict" in str(error)
        db.execute("ROLLBACK")
    assert len(found) == 1


def test_the_clock_begins_anew_with_the_machine(db, tmp_path):
    for table in "ab":
        db.execute(f"CREATE TABLE {table} (n BIGINT); INSERT INTO {table} VALUES (1)")
    db.close()
    with open(tmp_path / "a.corv.lock", "r+b") as lock:
        lock.seek(16)
        lock.write((2**62).to_bytes(8, "little"))
    total = "import sys, support; print(support.scalar(support.open_database(sys.argv[1]), 'SELECT a.n + b.n FROM a CROSS JOIN b'))"
    assert run_python(total, tmp_path) == "2\n"


@pytest.fixture
def busy(db, elsewhere, tmp_path):
    """Starts a process that writes without pause. It is given SQL with `{}` for a number that rises."""
    processes = []

    def start(sql):
        process = start_python(
            """
            import itertools, sys, support
            db = support.open_database(sys.argv[1])
            for i in itertools.count(1):
                db.execute(sys.argv[2].format(i))
                if i == 1:
                    print("ready", flush=True)
            """,
            tmp_path,
            sql,
        )
        processes.append(process)
        assert process.stdout.readline() == "ready\n"

    yield start
    for process in processes:
        process.kill()
        process.communicate()


def test_a_statement_sees_its_tables_at_one_moment(db, busy, tmp_path):
    db.execute("CREATE VIEW difference AS SELECT a.n - b.n AS n FROM a CROSS JOIN b")
    db.use_table("a")
    busy("UPDATE a SET n = {0}; UPDATE b SET n = {0}")
    questions = {
        "join": lambda: scalar(db, "SELECT a.n - b.n FROM a CROSS JOIN b"),
        "topk": lambda: scalar(db, "SELECT t.n - b.n FROM topk_distance(v, [1, 2], 1, 'l2') t CROSS JOIN b"),
        "copy": lambda: exported(db, tmp_path, "difference"),
    }
    seen = {name: set() for name in questions}
    deadline = time.monotonic() + 1
    while time.monotonic() < deadline:
        for name, ask in questions.items():
            seen[name].add(ask())
    assert all(answers <= {0, 1} for answers in seen.values()), seen
