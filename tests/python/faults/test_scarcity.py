"""Machines that are out of disk space, memory, descriptors or threads."""

import contextlib
import itertools
import os
import subprocess
from pathlib import Path

import pytest
from support import SANITIZED, open_database, rows, run_python
from support.engine import testing


@pytest.fixture
def small_disk(tmp_path):
    """A file system of 2 MiB."""
    if subprocess.run(["mount", "-t", "tmpfs", "-o", "size=2m", "tmpfs", tmp_path], capture_output=True).returncode:
        pytest.skip("no file system can be mounted here")
    yield tmp_path
    subprocess.run(["umount", "-l", tmp_path], check=True)


def fill_up(directory: Path):
    filler = os.open(directory / "filler", os.O_CREAT | os.O_WRONLY)
    try:
        while os.write(filler, bytes(4096)):
            pass
    except OSError:
        os.close(filler)


WORK = """
    import sys, support
    from support import rows
    db = support.open_database(sys.argv[1], durability=sys.argv[2])
    db.use_table("t")
    acknowledged, unknown = [], []
    for number, write in enumerate([
        lambda: db.execute("CREATE TABLE new (n BIGINT)"),
        lambda: db.execute("INSERT INTO t VALUES (100)"),
        lambda: (db.use_table("t"), db.store_batch([{"n": 101}, {"n": 101}])),
        lambda: db.execute("BEGIN; UPDATE t SET n = 102 WHERE n = 2; INSERT INTO t VALUES (102); COMMIT"),
        lambda: db.execute("BEGIN; UPDATE t SET n = 103 WHERE n = 3; INSERT INTO u VALUES (103); COMMIT"),
        lambda: db.execute("UPDATE t SET n = 104 WHERE n = 4"),
        lambda: db.execute("DELETE FROM t WHERE n = 5"),
        lambda: db.store_columnar({"n": list(range(1000, 200000))}),
    ]):
        try:
            write()
            acknowledged.append(number)
        except (OSError, RuntimeError) as error:
            if "commit_outcome=unknown" in str(error):
                unknown.append(number)
    print(acknowledged, unknown, sep=";")
"""


def check_outcomes(db, output):
    """Each write is acknowledged and stored, or refused and absent, or unknown and whole."""
    acknowledged, unknown = map(eval, output.split(";"))
    t = [n for (n,) in rows(db, "SELECT n FROM t WHERE n < 1000")]
    u = [n for (n,) in rows(db, "SELECT n FROM u")]
    changes = {
        0: ["new" in db.list_tables()],
        1: [100 in t],
        2: [t.count(101) == 2, 101 in t],
        3: [t.count(102) == 2, 102 in t, 2 not in t],
        4: [103 in t, 3 not in t, 103 in u],
        5: [104 in t, 4 not in t],
        6: [5 not in t],
        7: [rows(db, "SELECT COUNT(*) FROM t WHERE n >= 1000") == [(199_000,)]],
    }
    for number, happened in changes.items():
        assert len(set(happened)) == 1, f"write {number} is torn"
        assert number in unknown or happened[0] == (number in acknowledged), f"write {number}"


def make_tables(directory, durability):
    db = open_database(directory, durability=durability)
    db.execute("CREATE TABLE t (n BIGINT); CREATE TABLE u (n BIGINT); INSERT INTO u VALUES (0)")
    db.execute("INSERT INTO t VALUES " + ", ".join(f"({n})" for n in range(1, 50)))
    return db


@pytest.mark.parametrize("durability", ["fast", "max"])
def test_a_full_disk(small_disk, durability):
    db = make_tables(small_disk / "main", durability)
    db.create_table("large")
    db.store_columnar({"n": list(range(20_000))})
    db.close()
    fill_up(small_disk)
    output = run_python(WORK, small_disk / "main", durability)
    db = open_database(small_disk / "main", durability=durability)
    assert rows(db, "SELECT MAX(n) FROM large") == [(19_999,)]
    db.execute("DROP TABLE large")
    assert "large" not in db.list_tables()
    os.remove(small_disk / "filler")
    check_outcomes(db, output)
    db.execute("INSERT INTO t VALUES (7)")
    db.close()


def test_a_full_disk_has_room_to_drop_all_tables(small_disk):
    """Also where there are more than the process may lock at once."""
    db = open_database(small_disk)
    for number in range(70):
        db.execute(f"CREATE TABLE t{number} (n BIGINT)")
    fill_up(small_disk)
    code = """
        import resource, sys
        from support import open_database
        resource.setrlimit(resource.RLIMIT_NOFILE, (512, resource.getrlimit(resource.RLIMIT_NOFILE)[1]))
        assert open_database(sys.argv[1], drop_if_exists=True).list_tables() == []
    """
    run_python(code, small_disk)


def test_a_disk_that_can_be_written_again(small_disk):
    db = make_tables(small_disk / "main", "fast")
    db.execute("INSERT INTO t VALUES (50); UPDATE t SET n = 0 WHERE n = 1")
    db.close()
    subprocess.run(["mount", "-o", "remount,ro", small_disk], check=True)
    db = open_database(small_disk / "main")
    assert rows(db, "SELECT COUNT(*) FROM t") == [(50,)]
    with pytest.raises((OSError, RuntimeError), match="Read-only"):
        db.execute("INSERT INTO t VALUES (51)")
    subprocess.run(["mount", "-o", "remount,rw", small_disk], check=True)
    db.execute("INSERT INTO t VALUES (51); UPDATE t SET n = 0 WHERE n = 2; DELETE FROM t WHERE n = 3")
    assert rows(db, "SELECT COUNT(*), SUM(n) FROM t") == [(50, 51 * 26 - 6)]
    db.close()


def test_a_full_disk_that_turns_read_only(small_disk):
    """Nobody could give the lock file room. To read a hole in a map would end the process."""
    make_tables(small_disk / "main", "fast").close()
    os.remove(small_disk / "main" / "t.corv.lock")
    fill_up(small_disk)
    read = "import sys, support; print(support.scalar(support.open_database(sys.argv[1]), 'SELECT COUNT(*) FROM t'))"
    assert run_python(read, small_disk / "main") == "49\n"
    subprocess.run(["mount", "-o", "remount,ro", small_disk], check=True)
    assert run_python(read, small_disk / "main") == "49\n"


def test_a_reader_follows_the_lock_file_once_that_has_room(small_disk):
    """The reader may not write, and no COMMIT over two tables may show to it in one alone."""
    make_tables(small_disk / "main", "fast").close()
    for table in "tu":
        os.remove(small_disk / "main" / f"{table}.corv.lock")
    fill_up(small_disk)
    db = open_database(small_disk / "main")
    assert rows(db, "SELECT COUNT(*) FROM t, u") == [(49,)]
    db.close()
    (small_disk / "seen").mkdir()
    subprocess.run(["mount", "--bind", small_disk / "main", small_disk / "seen"], check=True)
    subprocess.run(["mount", "-o", "remount,bind,ro", small_disk / "seen"], check=True)
    reader = open_database(small_disk / "seen")
    assert rows(reader, "SELECT COUNT(*) FROM t, u") == [(49,)]
    os.remove(small_disk / "filler")
    reader.execute("BEGIN; SELECT n FROM t")
    db.execute("BEGIN; DELETE FROM t; DELETE FROM u; COMMIT")
    with pytest.raises(RuntimeError, match="Read-write conflict"):
        reader.execute("SELECT n FROM u")


def test_a_table_without_a_schema_record_goes_when_the_registry_is_full(db):
    db.create_table("plain")
    db.store({"n": 1})
    with pytest.raises(RuntimeError, match="table schema registry .* is full"):
        for number in range(100):
            db.execute(
                f"CREATE TABLE t{number} ({', '.join(f'{chr(97 + c % 26) * 100}{c} BIGINT' for c in range(200))})"
            )
    db.execute("DROP TABLE plain")
    assert "plain" not in db.list_tables()


# Leaves so many descriptors to spare, once the tables are open.
SPARE = """
    import os, resource
    rows(db, "SELECT * FROM t"), rows(db, "SELECT * FROM u")
    db.execute("INSERT INTO t VALUES (0); UPDATE t SET n = 0 WHERE n = 0; INSERT INTO u VALUES (0)")
    open_files = set(map(int, os.listdir("/proc/self/fd")))
    while set(range(max(open_files))) - open_files:
        open_files.add(os.dup(0))
    most = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
    resource.setrlimit(resource.RLIMIT_NOFILE, (max(open_files) + 1 + int(sys.argv[3]), most))
"""


@pytest.mark.parametrize("durability", ["fast", "max"])
@pytest.mark.parametrize("spare", range(6))
def test_few_descriptors(quick_path, durability, spare):
    make_tables(quick_path, durability).close()
    work = WORK.replace(
        "    acknowledged, unknown = [], []\n", SPARE.lstrip("\n") + "    acknowledged, unknown = [], []\n"
    )
    output = run_python(work, quick_path, durability, spare)
    check_outcomes(open_database(quick_path), output)


@pytest.mark.parametrize("spare", range(1, 5))
def test_a_transaction_after_a_moment_without_descriptors(quick_path, spare):
    make_tables(quick_path, "fast").close()
    code = """
        import contextlib, os, resource, sys
        from support import open_database, scalar
        db = open_database(sys.argv[1])
        scalar(db, "SELECT 1")
        limits = resource.getrlimit(resource.RLIMIT_NOFILE)
        end = os.dup(0) + int(sys.argv[2])
        resource.setrlimit(resource.RLIMIT_NOFILE, (end, limits[1]))
        with contextlib.suppress(OSError, RuntimeError):
            db.execute("INSERT INTO t VALUES (0)")
        resource.setrlimit(resource.RLIMIT_NOFILE, limits)
        db.execute("BEGIN; INSERT INTO t VALUES (100); INSERT INTO u VALUES (100); COMMIT")
        assert scalar(db, "SELECT MAX(n) FROM t") == 100
    """
    run_python(code, quick_path, spare)


def test_a_commit_over_more_tables_than_descriptors_allow_is_refused(quick_path):
    code = """
        import resource, sys
        from support import open_database, scalar
        resource.setrlimit(resource.RLIMIT_NOFILE, (512, resource.getrlimit(resource.RLIMIT_NOFILE)[1]))
        db = open_database(sys.argv[1])
        names = [f"t{number}" for number in range(80)]
        for name in names:
            db.execute(f"CREATE TABLE {name} (n INT)")
        db.execute("BEGIN; " + "; ".join(f"INSERT INTO {name} VALUES (1)" for name in names))
        try:
            db.execute("COMMIT")
        except RuntimeError as error:
            assert "commit_outcome=not_committed" in str(error) and "Too many open files" in str(error)
        else:
            raise AssertionError("there were enough")
        assert [scalar(db, f"SELECT COUNT(*) FROM {name}") for name in names] == [0] * len(names)
    """
    run_python(code, quick_path)


@pytest.mark.parametrize("threads", [1, 12])  # the second is enough for some of the pools
@pytest.mark.parametrize("from_the_start", [True, False])
def test_refused_threads(threads, from_the_start):
    code = """
        import os, resource, sys, tempfile, threading
        from support import open_database, rows
        if os.getuid() == 0:
            os.setresuid(54321, 54321, 54321)  # root has no limit
        def limit():
            resource.setrlimit(resource.RLIMIT_NPROC, (int(sys.argv[1]), int(sys.argv[1])))
        def load():
            db.store_columnar({"n": list(range(300_000)), "s": [f"text {n}" for n in range(300_000)]})
        with tempfile.TemporaryDirectory() as directory:
            if sys.argv[2] == "True":
                limit()
            db = open_database(directory)
            db.create_table("t")
            if sys.argv[2] == "True":
                load()
            else:
                (loader := threading.Thread(target=load)).start()
                loader.join()
                limit()
            assert len(rows(db, "SELECT s, COUNT(*) FROM t GROUP BY s")) == 300_000
            db.execute(f"COPY t TO '{directory}/t.parquet'")
            assert rows(db, f"SELECT COUNT(*) FROM '{directory}/t.parquet'") == [(300_000,)]
            db.execute("CREATE FTS INDEX ON t (s)")
            assert rows(db, "SELECT COUNT(*) FROM t WHERE MATCH('text')") == [(300_000,)]
            db.close()
    """
    run_python(code, threads, from_the_start)


@pytest.mark.skipif(SANITIZED, reason="it maps more than there is")
def test_no_row_is_lost_where_a_file_cannot_be_mapped(tmp_path):
    code = """
        import resource, sys
        from support import open_database, rows
        db = open_database(sys.argv[1])
        db.create_table("t")
        db.store_columnar({"n": list(range(20_000)), "s": ["text"] * 20_000})
        db.close()
        db.use_table("t")
        db.store({"n": -1})
        resource.setrlimit(resource.RLIMIT_AS, (1, -1))
        try:
            db.execute("ALTER TABLE t RENAME COLUMN s TO other")
        except (MemoryError, OSError, RuntimeError):
            pass
        resource.setrlimit(resource.RLIMIT_AS, (-1, -1))
        assert rows(db, "SELECT COUNT(*), MIN(n) FROM t") == [(20_001, -1)]
        db.store({"n": -2})
        assert rows(db, "SELECT COUNT(*), MIN(n) FROM t") == [(20_002, -2)]
    """
    run_python(code, tmp_path)


@pytest.mark.skipif(SANITIZED, reason="it maps more than there is")
@pytest.mark.parametrize(
    ("before", "query", "answer"),
    [
        ("SELECT 1", "SELECT SUM(LENGTH(s)) FROM t", 30_004_970),
        ("UPDATE t SET s = 'x' WHERE n = 0", "SELECT COUNT(*) FROM t WHERE s >= 'x'", 6),
    ],
)
def test_want_of_memory_is_no_damage_and_hides_no_row(before, query, answer, tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (n BIGINT, s TEXT)")
    db.execute("INSERT INTO t VALUES " + ", ".join(f"({n}, 'short')" for n in range(1000)))
    for n in range(6):
        db.execute(f"UPDATE t SET s = '{'x' * 5_000_000}' WHERE n = {n}")
    db.close()
    code = """
        import os, resource, sys
        from support import open_database, rows
        for megabytes in range(2, 100, 8):
            if os.fork() > 0:
                assert os.waitstatus_to_exitcode(os.wait()[1]) == 0
                continue
            db = open_database(sys.argv[1])
            db.execute(sys.argv[2])
            used = 4096 * int(open("/proc/self/statm").read().split()[0])
            resource.setrlimit(resource.RLIMIT_AS, (used + megabytes * 2**20, -1))
            try:
                assert rows(db, sys.argv[3]) == [(int(sys.argv[4]),)]
            except (MemoryError, RuntimeError) as error:
                print(error, flush=True)
            os._exit(0)
    """
    refusals = run_python(code, tmp_path, before, query, answer, env={"ARROW_DEFAULT_MEMORY_POOL": "system"})
    assert "malloc" in refusals and "orrupt" not in refusals


@pytest.mark.skipif(SANITIZED, reason="it maps more than there is")
def test_parallel_work_with_little_address_space():
    code = """
        import resource, sys, tempfile
        from support import open_database, rows
        with tempfile.TemporaryDirectory() as directory:
            db = open_database(directory)
            used = 4096 * int(open("/proc/self/statm").read().split()[0])
            resource.setrlimit(resource.RLIMIT_AS, (used + int(sys.argv[1]) * 2**20, -1))
            try:
                db.create_table("t")
                db.store_columnar({"n": list(range(200_000)), "s": [f"text {n}" for n in range(200_000)]})
                assert len(rows(db, "SELECT s, COUNT(*) FROM t GROUP BY s")) == 200_000
            except (MemoryError, OSError, RuntimeError):
                pass  # refused
    """
    for megabytes in [4, 16, 24, 32, 48, 64, 96, 200]:
        run_python(code, megabytes)


@pytest.mark.skipif(SANITIZED, reason="the allocator is the sanitizer's")
def test_a_first_parallel_step_that_lacks_memory_ends():
    code = """
        import contextlib, itertools, os
        from support import open_memory_database
        from support.engine import testing
        for number in itertools.count():
            if os.fork() == 0:
                db = open_memory_database()
                db.create_table("t")
                testing.fail_allocation(number)
                with contextlib.suppress(MemoryError, RuntimeError):
                    db.store_columnar({"a": [0] * 20_000, "b": [0] * 20_000})
                os._exit(testing.end_allocation_fault())
            if os.waitstatus_to_exitcode(os.wait()[1]) == 0:
                break
        assert number > 20
    """
    run_python(code)


@pytest.mark.skipif(SANITIZED, reason="the allocator is the sanitizer's")
@pytest.mark.parametrize("durability", ["fast", "safe"])
@pytest.mark.parametrize(
    "write",
    [
        "INSERT INTO t VALUES ({0})",
        "INSERT INTO t VALUES ({0}), ({0})",
        "BEGIN; INSERT INTO t VALUES ({0}); DELETE FROM t WHERE n = {0} - 1; COMMIT",
        "BEGIN; INSERT INTO t VALUES ({0}); INSERT INTO u VALUES ({0}); COMMIT",
    ],
)
def test_a_write_that_lacks_memory_knows_its_outcome(write, durability, quick_path):
    db = make_tables(quick_path, durability)
    for number in itertools.count():
        db.execute("INSERT INTO t VALUES (0)")  # so that each round takes the same steps
        outcome = "acknowledged"
        testing.fail_allocation(number)
        try:
            db.execute(write.format(1000 + number))
        except (MemoryError, OSError, RuntimeError) as error:
            outcome = "unknown" if "commit_outcome=unknown" in str(error) else "refused"
        if not testing.end_allocation_fault():
            break
        if outcome != "acknowledged" and "BEGIN" in write:
            with contextlib.suppress(RuntimeError):  # COMMIT has ended it already
                db.execute("ROLLBACK")
        happened = rows(db, f"SELECT 1 FROM t WHERE n = {1000 + number}") != []
        assert outcome == "unknown" or happened == (outcome == "acknowledged"), f"allocation {number}"
    assert outcome == "acknowledged" and number > 20


@pytest.mark.skipif(SANITIZED, reason="the allocator is the sanitizer's")
@pytest.mark.parametrize(
    "savepoints", ["", "SAVEPOINT a", "SAVEPOINT a; DELETE FROM t WHERE n = 9; SAVEPOINT b; RELEASE SAVEPOINT a"]
)
@pytest.mark.parametrize(
    "write", ["INSERT INTO t VALUES (9)", "UPDATE t SET n = 3 WHERE n > 3", "DELETE FROM t WHERE n > 3"]
)
def test_commit_stores_what_the_transaction_sees_after_a_write_that_lacked_memory(write, savepoints, db):
    db.execute("CREATE TABLE t (n BIGINT)")
    for number in itertools.count():
        db.execute("DELETE FROM t WHERE n >= 0; INSERT INTO t VALUES (1), (2), (5), (9)")
        db.execute(f"BEGIN; INSERT INTO t VALUES (7); UPDATE t SET n = 4 WHERE n < 3; {savepoints}")
        testing.fail_allocation(number)
        with contextlib.suppress(MemoryError, RuntimeError):
            db.execute(write)
        was_reached = testing.end_allocation_fault()
        db.execute("INSERT INTO t VALUES (8)")
        seen = rows(db, "SELECT n FROM t")
        db.execute("COMMIT")
        assert rows(db, "SELECT n FROM t") == seen, f"allocation {number}"
        if not was_reached:
            break
    assert number > 20


@pytest.mark.skipif(SANITIZED, reason="the allocator is the sanitizer's")
def test_a_savepoint_outlives_a_rollback_that_lacked_memory(db):
    db.execute("CREATE TABLE t (n BIGINT)")
    for number in itertools.count():
        db.execute("BEGIN; SAVEPOINT a; INSERT INTO t VALUES (1)")
        testing.fail_allocation(number)
        with contextlib.suppress(MemoryError, RuntimeError):
            db.execute("ROLLBACK TO SAVEPOINT a")
        if not testing.end_allocation_fault():
            break
        db.execute("ROLLBACK TO SAVEPOINT a; COMMIT")
        assert rows(db, "SELECT n FROM t") == [], f"allocation {number}"
    assert number > 2


INSERT_LONG = "INSERT INTO t (s) VALUES ('longer than what a string holds in itself')"


@pytest.mark.skipif(SANITIZED, reason="the allocator is the sanitizer's")
@pytest.mark.parametrize(
    ("before", "write", "after"),
    [
        ("INSERT INTO u VALUES (1)", lambda db, _: db.execute(INSERT_LONG), "SELECT 1"),
        ("BEGIN", lambda db, _: db.execute(INSERT_LONG), "ROLLBACK"),
        ("SELECT 1", lambda db, _: db.replace(1, {"id": 1, "s": INSERT_LONG}), "SELECT 1"),
        ("SELECT 1", lambda db, number: db.execute(f"CREATE TABLE IF NOT EXISTS d{number}.t (n BIGINT)"), "SELECT 1"),
    ],
    ids=["insert", "transaction", "replace", "create"],
)
def test_a_write_works_after_it_has_lacked_memory(before, write, after, db):
    db.execute("CREATE TABLE u (n BIGINT); CREATE TABLE t (id BIGINT PRIMARY KEY AUTOINCREMENT, s TEXT)")
    db.execute("INSERT INTO t (s) VALUES ('first')")
    for number in itertools.count():
        db.execute(before)
        testing.fail_allocation(number)
        with contextlib.suppress(MemoryError, RuntimeError):
            write(db, number)
        was_reached = testing.end_allocation_fault()
        write(db, number)
        db.execute(after)
        if not was_reached:
            break
    assert number > 20
