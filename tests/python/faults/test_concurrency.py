"""Threads and processes at one table."""

import contextlib
import fcntl
import itertools
import json
import os
import signal
import threading
import time
from concurrent.futures import ThreadPoolExecutor
from functools import partial

import pytest
from support import arrow, finish, open_database, rows, run_python, scalar, start_python
from support.engine import testing

WRITERS = """
    import json, sys, time
    from concurrent.futures import ThreadPoolExecutor
    from support import open_database, rows

    directory, process, durability, total = sys.argv[1:]
    db = open_database(directory, durability=durability)
    db.execute("CREATE TABLE IF NOT EXISTS t (tag TEXT)")
    db.use_table("t")

    def write(thread):
        stored = {}
        for step in range(40):
            tags = [f"{process}/{thread}/{step}/{n}" for n in range([1, 7, 1, 1, 1, 1, 1, 600][step % 8])]
            if len(tags) == 1:
                ids = db.store_one_memtable({"tag": tags[0]}) if step % 3 == 0 else [db.store({"tag": tags[0]})]
            else:
                ids = db.store_batch([{"tag": tag} for tag in tags]) if step % 16 < 8 else db.store_columnar({"tag": tags})
            stored.update(zip(ids, tags, strict=True))
            assert db.retrieve(ids[-1])["tag"] == tags[-1]
        return stored

    stored = [item for some in ThreadPoolExecutor(3).map(write, range(3)) for item in some.items()]
    db.flush()
    deadline = time.monotonic() + 60
    while db.row_count() < int(total) and time.monotonic() < deadline:
        time.sleep(0.01)
    print(json.dumps([stored, rows(db, "SELECT _id, tag FROM t")]))
"""


def test_processes_and_threads_insert_into_one_table(tmp_path):
    total = 3 * 3 * 5 * 613
    levels = ["fast", "safe", "fast"]
    processes = [start_python(WRITERS, tmp_path, number, level, total) for number, level in enumerate(levels)]
    answers = [json.loads(finish(process)) for process in processes]
    stored = sorted(row for mine, _ in answers for row in mine)
    assert len(dict(stored)) == total
    for _, seen in answers:
        assert sorted(seen) == stored


def test_transactions_beside_a_load_in_parts_have_ids_of_their_own(db, tmp_path):
    code = """
        import os, sys, threading
        os.sched_setaffinity(0, sorted(os.sched_getaffinity(0))[:2])  # the fewer cores, the smaller the parts
        from support import open_database
        db, other = open_database(sys.argv[1]), open_database(sys.argv[1])
        db.create_table("source")
        db.store_columnar({name: list(range(1_000_000)) for name in "abcd"})
        db.execute("CREATE TABLE t (a BIGINT, b BIGINT, c BIGINT, d BIGINT)")
        other.execute("BEGIN")
        (load := threading.Thread(target=db.execute, args=["INSERT INTO t SELECT * FROM source"])).start()
        count = 1_000_000
        while load.is_alive():
            other.execute("INSERT INTO t (a) VALUES (-1)")
            count += 1
        other.execute("COMMIT")
        print(count)
    """
    count = int(run_python(code, tmp_path))
    assert rows(db, "SELECT COUNT(*), COUNT(DISTINCT _id) FROM t") == [(count, count)]


@pytest.mark.parametrize("rows_elsewhere", [0, 5])
def test_table_is_made_anew_by_another_process(tmp_path, rows_elsewhere):
    db = open_database(tmp_path)
    db.create_table("t", {"n": "int"})
    db.store_batch([{"n": 1}, {"n": 2}])
    db.store_one_memtable({"n": 3})
    replace = """
        import sys, support
        db = support.open_database(sys.argv[1])
        db.execute("DROP TABLE t; CREATE TABLE t (s TEXT)")
        db.store_batch([{"s": "theirs"}] * int(sys.argv[2]))
    """
    run_python(replace, tmp_path, rows_elsewhere)
    assert (db.list_fields(), db.row_count()) == (["s"], rows_elsewhere)
    assert db.store({"s": "ours"}) == rows_elsewhere + 1

    run_python("import sys, support; support.open_database(sys.argv[1]).drop_table('t')", tmp_path)
    with pytest.raises(ValueError, match="Table not found: t"):
        db.store({"s": "lost"})


REUSE_NAME = """
    import sys
    from support import open_database, rows

    directory, process = sys.argv[1:]
    db, created = open_database(directory), 0
    for _ in range(300):
        try:
            db.execute("CREATE TABLE t (owner TEXT, n INT)")
        except RuntimeError:  # another process has it
            try:
                db.execute("INSERT INTO t VALUES ('guest', 0)")
            except (ValueError, RuntimeError) as error:
                assert "not found" in str(error).lower() or "not exist" in str(error), error
            continue
        created += 1
        for n in range(3):
            db.execute(f"INSERT INTO t VALUES ('{process}', {n})")
        owned = rows(db, "SELECT owner, n FROM t WHERE owner <> 'guest' ORDER BY n")
        assert owned == [(process, n) for n in range(3)], owned
        db.execute("DROP TABLE t")
    print(created)
"""


def test_a_name_that_several_processes_use_by_turns_is_one_table_at_a_time(tmp_path):
    processes = [start_python(REUSE_NAME, tmp_path, number) for number in "abc"]
    assert sum(int(finish(process)) for process in processes) > 3
    assert not [path for path in tmp_path.glob("t.*") if path.name != "t.corv.lock"]


@pytest.mark.parametrize(
    "replace",
    [
        "INSERT OVERWRITE TABLE t SELECT n FROM t",
        "WITH rest AS (SELECT n FROM t) INSERT OVERWRITE TABLE t SELECT n FROM rest",
        # Only its last row shows the type of `a`, so the statement runs twice.
        "INSERT OVERWRITE TABLE t SELECT n FROM t WHERE n NOT IN (SELECT a FROM '{}/x.csv')",
        "BEGIN; INSERT INTO moved SELECT n FROM t; TRUNCATE TABLE t; COMMIT",
    ],
)
def test_rows_that_come_while_others_are_replaced_or_moved(db, tmp_path, replace):
    db.execute("CREATE TABLE t (n BIGINT); CREATE TABLE moved (n BIGINT)")
    (tmp_path / "x.csv").write_text("a\n" + "-1\n" * 20_000 + "-1.5\n")
    other = open_database(tmp_path)

    def store():
        for n in range(500):
            other.execute(f"INSERT INTO t VALUES ({n})")

    writer = threading.Thread(target=store)
    writer.start()
    while writer.is_alive():
        try:
            db.execute(replace.format(tmp_path))
        except RuntimeError as error:
            assert "Read-write conflict" in str(error)
            db.execute("ROLLBACK")
    assert sorted(rows(db, "SELECT n FROM t UNION ALL SELECT n FROM moved")) == [(n,) for n in range(500)]


def test_parent_and_child_of_a_fork_both_store(tmp_path):
    forks = """
        import os, sys, threading, support
        db = support.open_database(sys.argv[1])
        db.create_table("t", {"who": "text"})
        db.store({"who": "before"})
        db.store_one_memtable({"who": "buffered"})

        def store(who):
            for _ in range(300):
                db.store({"who": who})

        def fork():
            if child := os.fork():
                return child
            store("child")
            db.close()
            os._exit(0)

        children = [fork()]
        thread = threading.Thread(target=store, args=["parent"])
        thread.start()
        children += [fork() for _ in range(3)]
        thread.join()
        assert all(os.waitpid(child, 0)[1] == 0 for child in children)
    """
    run_python(forks, tmp_path)
    counts = rows(open_database(tmp_path), "SELECT who, COUNT(*), COUNT(DISTINCT _id) FROM t GROUP BY who ORDER BY who")
    assert counts == [("before", 1, 1), ("buffered", 1, 1), ("child", 1200, 1200), ("parent", 300, 300)]


def start_and_stop(work, step) -> int:
    """A new process that has begun `work`, and stops before its step `step`: a change to a file, or the map of one."""
    if (child := os.fork()) == 0:
        try:
            testing.stop_at(step)
            work()
            os._exit(0)
        finally:
            os._exit(1)
    return child


def next_stop(process) -> int | None:
    """Lets the process go on. Answers its exit code once it has ended, and nothing when it has stopped again."""
    os.kill(process, signal.SIGCONT)
    status = os.waitpid(process, os.WUNTRACED)[1]
    return None if os.WIFSTOPPED(status) else os.waitstatus_to_exitcode(status)


def run_beside(db, sql):
    """Runs `sql` while another process is stopped. If that has a lock, the rest waits until it goes on."""
    thread = threading.Thread(target=db.execute, args=[sql])
    thread.start()
    thread.join(0.1)
    return thread


def test_two_processes_make_a_table_at_once(quick_path):
    create = "CREATE TABLE IF NOT EXISTS t (n BIGINT)"
    for step in itertools.count():
        place = quick_path / str(step)
        other = start_and_stop(
            lambda place=place: open_database(place).execute(f"{create}; INSERT INTO t VALUES (4), (5)"), step
        )
        if not os.WIFSTOPPED(os.waitpid(other, os.WUNTRACED)[1]):
            break
        db = open_database(place)
        beginning = run_beside(db, f"{create}; BEGIN; INSERT INTO t VALUES (1), (2), (3)")
        assert next_stop(other) == 0
        beginning.join()
        db.execute("COMMIT")
        db.close()
        db.execute("INSERT INTO t VALUES (6)")
        assert rows(db, "SELECT n FROM t ORDER BY n") == [(n,) for n in range(1, 7)], f"stopped before step {step}"
        db.close()
    assert step > 5


def test_rows_that_come_while_others_move_to_a_new_table(quick_path):
    move = "WITH o AS (SELECT n FROM t) FROM o INSERT OVERWRITE new SELECT n INSERT OVERWRITE t SELECT n WHERE n < 0"
    for step in itertools.count():
        place = quick_path / str(step)
        db = open_database(place)
        db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
        other = start_and_stop(lambda place=place: open_database(place).execute(move), step)
        if not os.WIFSTOPPED(os.waitpid(other, os.WUNTRACED)[1]):
            break
        insertion = run_beside(db, "CREATE TABLE IF NOT EXISTS new (n BIGINT); INSERT INTO t VALUES (2)")
        next_stop(other)  # it fails if both create the table at once
        insertion.join()
        stored = rows(db, "SELECT n FROM t UNION ALL SELECT n FROM new ORDER BY n")
        assert stored == [(1,), (2,)], f"stopped before step {step}"
        db.close()
    assert step > 5


@pytest.mark.parametrize(
    "use",
    ["INSERT INTO new VALUES (2)", "ALTER TABLE new ADD COLUMN m BIGINT", "DROP TABLE new; CREATE TABLE new (m TEXT)"],
)
def test_a_failed_statement_drops_no_table_that_another_has_come_to_use(db, tmp_path, use):
    db.execute("CREATE TABLE a (n BIGINT CHECK (n > 1)); CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    copy = "FROM t INSERT OVERWRITE new SELECT n INSERT OVERWRITE a SELECT n"
    with ThreadPoolExecutor() as pool, open(tmp_path / "a.corv.lock") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        copied = pool.submit(open_database(tmp_path).execute, copy)
        while "new" not in db.list_tables():
            time.sleep(0.001)
        time.sleep(0.1)
        db.execute(use)
        used = arrow(db, "SELECT * FROM new")
        fcntl.flock(lock, fcntl.LOCK_UN)
        assert copied.exception()
    assert arrow(db, "SELECT * FROM new") == used


def test_a_table_is_made_while_another_process_drops_all(quick_path):
    db = open_database(quick_path)
    create = "CREATE TABLE IF NOT EXISTS t (n BIGINT)"
    for step in itertools.count():
        db.execute("DROP TABLE IF EXISTS t; DROP VIEW v; CREATE TABLE IF NOT EXISTS old (n BIGINT)")
        other = start_and_stop(lambda: open_database(quick_path, drop_if_exists=True), step)
        if not os.WIFSTOPPED(os.waitpid(other, os.WUNTRACED)[1]):
            break
        creation = run_beside(db, f"{create}; CREATE VIEW v AS SELECT n FROM t")
        assert next_stop(other) == 0
        creation.join()
        if "t" in db.list_tables():
            assert rows(db, "SELECT n FROM v") == [], f"stopped before step {step}"
        db.execute(f"{create}; INSERT INTO t VALUES (1)")  # the other may have dropped it
        assert db.list_tables() == ["t"], f"stopped before step {step}"
    assert step > 5


def test_a_view_is_made_over_a_table_that_another_process_drops_with_all(quick_path):
    db, dropped = open_database(quick_path), 0
    for step in itertools.count():
        db.execute("DROP VIEW v; CREATE TABLE IF NOT EXISTS old (n BIGINT)")
        other = start_and_stop(lambda: open_database(quick_path, drop_if_exists=True), step)
        if not os.WIFSTOPPED(os.waitpid(other, os.WUNTRACED)[1]):
            break
        creation = run_beside(db, "CREATE VIEW v AS SELECT n FROM old")
        is_dropped = not creation.is_alive() and "old" in db.list_tables()
        assert next_stop(other) == 0
        creation.join()
        if is_dropped:
            db.execute("CREATE TABLE v (n BIGINT); DROP TABLE v")  # the name is free
            dropped += 1
    assert dropped > 3


def test_lock_files_that_are_removed_under_a_writer(quick_path):
    """As somebody does who has read that a table is locked. The next writer still waits, and readers miss nothing."""
    db = open_database(quick_path)
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (0)")
    reader = open_database(quick_path)
    for step in itertools.count():
        db.execute("DELETE FROM t WHERE n > 0")
        other = start_and_stop(
            lambda: open_database(quick_path).execute("INSERT INTO t VALUES (1), (2); UPDATE t SET n = 3 WHERE n = 1"),
            step,
        )
        if not os.WIFSTOPPED(os.waitpid(other, os.WUNTRACED)[1]):
            break
        (quick_path / "t.corv.lock").unlink()
        assert scalar(reader, "SELECT COUNT(*) FROM t") in (1, 3)
        insertion = run_beside(db, "INSERT INTO t VALUES (4), (5)")
        assert next_stop(other) == 0
        insertion.join()
        expected = [(n,) for n in (0, 2, 3, 4, 5)]
        assert rows(reader, "SELECT n FROM t ORDER BY n") == expected, f"stopped before step {step}"
    assert step > 5


def test_a_table_is_made_anew_while_another_process_opens_it(quick_path):
    db = open_database(quick_path)

    def look_twice():
        other = open_database(quick_path)
        with contextlib.suppress(RuntimeError):  # there may be no table just then
            other.execute("SELECT n FROM t")
        testing.end_faults()
        signal.raise_signal(signal.SIGSTOP)
        assert rows(other, "SELECT n FROM t") == [(1,), (2,)]

    for step in itertools.count():
        db.execute("DROP TABLE IF EXISTS t; CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (0)")
        other = start_and_stop(look_twice, step)
        os.waitpid(other, os.WUNTRACED)
        change = run_beside(db, "DROP TABLE t; CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
        outcome = next_stop(other)
        change.join()
        if outcome is not None:  # it had only stopped for its second look
            break
        db.execute("INSERT INTO t VALUES (2)")
        assert next_stop(other) == 0, f"stopped before step {step}"
    assert step > 1


def test_a_locked_table_holds_up_only_its_writers(tmp_path):
    db, other = open_database(tmp_path), open_database(tmp_path)
    db.create_table("t")
    db.store({"n": 1})
    with open(tmp_path / "t.corv.lock") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        writer = threading.Thread(target=db.store, args=[{"n": 2}])
        writer.start()
        time.sleep(0.1)
        other.create_table("u")
        other.store({"n": 1})
        assert db.row_count() == 1 and writer.is_alive()
    writer.join()
    assert db.row_count() == 2


def test_whoever_has_only_read_closes_beside_a_writer(db, tmp_path):
    """Even where index files are behind their table."""
    db.execute("CREATE TABLE t (n BIGINT); CREATE INDEX i ON t (n)")
    db.use_table("t")
    db.store_columnar({"n": list(range(1000))})
    db.store({"n": 7})
    read = """
        import sys, support
        db = support.open_database(sys.argv[1])
        db.execute("SELECT n FROM t")
        db.close()
    """
    with open(tmp_path / "t.corv.lock") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        run_python(read, tmp_path)


def test_a_commit_that_waits_for_a_lock_keeps_no_reader_from_the_tables_that_it_has(tmp_path):
    """Not even where it finds deleted rows that nobody has counted."""
    safe, fast = open_database(tmp_path, durability="safe"), open_database(tmp_path)
    safe.execute("CREATE TABLE a (n BIGINT); CREATE TABLE b (n BIGINT)")
    safe.use_table("a")
    safe.store_columnar({"n": list(range(100))})
    safe.delete_batch([1, 2])  # by bits, to which one by one are added
    fast.use_table("a")
    fast.delete(3)
    count = """
        import sys, support
        db = support.open_database(sys.argv[1])
        print(support.scalar(db, "SELECT COUNT(*) FROM a"), flush=True)
    """
    commit = """
        db.execute("BEGIN; INSERT INTO a VALUES (0); INSERT INTO b VALUES (0); COMMIT")
    """
    with open(tmp_path / "b.corv.lock") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        writer = start_python(count + commit, tmp_path)
        assert writer.stdout.readline() == "97\n"
        time.sleep(0.2)
        assert run_python(count, tmp_path) == "97\n" and writer.poll() is None
    finish(writer)
    assert run_python(count, tmp_path) == "98\n"


def test_buffered_rows_meet_the_indexes_that_another_process_has_made(tmp_path):
    elsewhere = "import sys, support; support.open_database(sys.argv[1]).execute(sys.argv[2])"
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (k BIGINT, s TEXT); INSERT INTO t VALUES (1, 'a cat')")
    db.store_one_memtable({"k": 2, "s": "a dog"})
    run_python(elsewhere, tmp_path, "CREATE FTS INDEX ON t (s)")
    assert rows(db, "SELECT k FROM t WHERE MATCH('dog')") == [(2,)]

    db.execute("CREATE TABLE u (k BIGINT, s TEXT); INSERT INTO u VALUES (1, 'a cat')")
    db.use_table("u")
    db.store_one_memtable({"k": 1, "s": "a dog"})
    run_python(elsewhere, tmp_path, "CREATE UNIQUE INDEX by_k ON u (k); CREATE FTS INDEX ON u (s)")
    assert rows(db, "SELECT k FROM u WHERE MATCH('dog')") == [(1,)]
    statements = ("ALTER TABLE u ADD COLUMN n BIGINT", "CREATE INDEX by_s ON u (s)", "REINDEX u")
    for save in (db.flush, *(partial(db.execute, sql) for sql in statements)):
        with pytest.raises((OSError, RuntimeError), match="Duplicate key"):
            save()
    count = "import sys, support; print(support.scalar(support.open_database(sys.argv[1]), 'SELECT COUNT(*) FROM u'))"
    assert run_python(count, tmp_path) == "1\n"
    db.execute("DROP INDEX by_k ON u")
    assert run_python(count, tmp_path) == "2\n"


def test_durability_and_epoch_belong_to_the_write(tmp_path):
    fast, careful = open_database(tmp_path), open_database(tmp_path, durability="max")
    fast.create_table("t")
    fast.store_batch([{"n": 0}] * 10)
    fast.store({"n": 1})
    careful.use_table("t")

    def synced_by(write):
        epoch = fast._table_epoch()
        testing.begin_trace()
        write()
        trace = testing.take_trace()
        assert fast._table_epoch() == epoch + 1
        return [path.rpartition("/")[2] for kind, path, *_ in trace if kind == "sync"]

    assert "t.corv.delta" in synced_by(lambda: careful.store({"n": 2}))
    assert synced_by(lambda: careful.store_batch([{"n": 3}, {"n": 4}])) == ["t.corv.wal", "t.corv.delta"]
    assert synced_by(lambda: fast.store_batch([{"n": 5}, {"n": 6}])) == []


STORE_WITH_FAULT = """
    import sys, support
    from support.engine import testing
    db = support.open_database(sys.argv[1], durability="max")
    db.use_table("t")
    db.store({"n": 3})
    getattr(testing, sys.argv[2])(int(sys.argv[3]))
    db.store({"n": 4})
"""


def fill_and_find_sync(db) -> int:
    """Which change of a later `store` is the sync of its row."""
    db.create_table("t")
    db.store_batch([{"n": 0}] * 10)
    db.store({"n": 1})
    testing.begin_trace()
    db.store({"n": 2})
    return [kind for kind, *_ in testing.take_trace()].index("sync")


def test_a_row_is_synced_before_another_process_sees_it(tmp_path):
    """Its writer is killed before the sync, so whoever finds the row makes up for it."""
    db = open_database(tmp_path, durability="max")
    sync = fill_and_find_sync(db)
    assert start_python(STORE_WITH_FAULT, tmp_path, "kill_at", sync).wait() == testing.KILLED
    testing.begin_trace()
    seen = scalar(db, "SELECT MAX(n) FROM t")
    synced = [path.rpartition("/")[2] for kind, path, *_ in testing.take_trace() if kind == "sync"]
    assert seen == 4 and "t.corv.delta" in synced


def test_no_reader_shows_a_row_that_its_killed_writer_has_taken_back(tmp_path):
    """Its sync had failed. Before the first reader looks again, another has found the table without the row."""
    db = open_database(tmp_path, durability="max")
    sync = fill_and_find_sync(db)
    side_file = tmp_path / "t.corv.delta"
    record_size = side_file.stat().st_size // 2
    writer = start_python(STORE_WITH_FAULT, tmp_path, "stop_at", sync)
    os.waitpid(writer.pid, os.WUNTRACED)
    look = "import sys, support; db = support.open_database(sys.argv[1]); print(flush=True)\n"
    reader = start_python(look + "print(support.scalar(db, 'SELECT MAX(n) FROM t'))", tmp_path)
    reader.stdout.readline()
    time.sleep(0.5)
    reader.send_signal(signal.SIGSTOP)
    os.truncate(side_file, 3 * record_size)
    writer.kill()
    writer.communicate()
    seen = scalar(db, "SELECT MAX(n) FROM t")
    reader.send_signal(signal.SIGCONT)
    assert (seen, finish(reader)) == (3, "3\n")


@pytest.mark.parametrize("killed_write", ["db.store({'n': 7})", "db.replace(1, {'n': 7})"])
def test_a_busy_writer_notices_what_a_killed_one_left(tmp_path, killed_write):
    """The epoch says nothing, and the directory has long been quiet."""
    db = open_database(tmp_path)
    db.create_table("t")
    db.store_batch([{"n": 0}] * 10)
    db.store({"n": 0})
    time.sleep(0.05)
    db.store({"n": 0})
    with open(tmp_path / "t.corv.lock", "r+b", buffering=0) as lock:
        epoch = lock.read(8)
        write = "import sys, support; db = support.open_database(sys.argv[1]); db.use_table('t'); "
        run_python(write + killed_write, tmp_path)
        lock.seek(0)
        lock.write(epoch)
    db.store({"n": 1})
    seen = db.retrieve_all()
    db.close()
    assert seen == db.retrieve_all() and 7 in [row["n"] for row in seen]


@pytest.mark.skipif(os.geteuid() != 0, reason="only root can read as somebody else")
def test_a_killed_writer_holds_up_no_reader_who_may_not_write(quick_path):
    """Such a reader can't finish the write. It finds the rows from before it or from after it."""
    os.chmod(quick_path, 0o755)
    read = """
        import os, sys, support
        os.setgroups([])
        os.setgid(65534)
        os.setuid(65534)
        db = support.open_database(sys.argv[1])
        print(support.scalar(db, "SELECT COUNT(*) FROM t"), support.scalar(db, "SELECT COUNT(*) FROM t, t AS u"))
    """
    for change in itertools.count():
        db = open_database(quick_path / str(change))
        db.create_table("t")
        db.store_batch([{"n": 1}] * 10)
        db.close()
        status = start_python(INSERT_WITH_KILL, quick_path / str(change), change).wait()
        start = time.monotonic()
        assert run_python(read, quick_path / str(change)).strip() in ("10 100", "11 121")
        assert time.monotonic() - start < 15
        if status != testing.KILLED:
            break


@pytest.mark.skipif(os.geteuid() != 0, reason="only root can read as somebody else")
@pytest.mark.parametrize(
    ("commits_before", "change"),
    [(0, "INSERT INTO u VALUES (1)"), (40_000, "UPDATE t SET n = 2 WHERE _id = 1")],
    ids=["two tables", "long to read"],
)
def test_a_busy_writer_looks_dead_to_no_reader_who_may_not_write(quick_path, commits_before, change):
    """Nor does he change the table again and again before it is read."""
    os.chmod(quick_path, 0o755)
    db = open_database(quick_path)
    db.execute("CREATE TABLE t (n BIGINT); CREATE TABLE u (n BIGINT)")
    commit = f"BEGIN; INSERT INTO t VALUES (1); {change}; COMMIT"
    for _ in range(commits_before):
        db.execute(commit)
    read = """
        import os, sys, time, support
        os.setgroups([])
        os.setgid(65534)
        os.setuid(65534)
        end = time.monotonic() + 1
        while time.monotonic() < end:
            db = support.open_database(sys.argv[1])
            db.execute("SELECT COUNT(*) FROM t WHERE n IN (SELECT n FROM u)")
            db.close()
        assert time.monotonic() < end + 5
    """
    reader = start_python(read, quick_path)
    while reader.poll() is None:
        db.execute(commit)
    finish(reader)


INSERT_WITH_KILL = """
    import sys, support
    from support.engine import testing
    db = support.open_database(sys.argv[1])
    testing.kill_at(int(sys.argv[2]))
    db.execute("INSERT INTO t VALUES (2)")
"""


def test_readers_wait_for_no_index_file(tmp_path):
    """Its writer stands still in the middle of it, and is killed there."""
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1), (2); CREATE INDEX i ON t (n)")
    db.execute("INSERT INTO t VALUES (3)")
    testing.begin_trace()
    db.execute("INSERT INTO t VALUES (4)")
    to_index = next(place for place, change in enumerate(testing.take_trace()) if "/indexes/" in change[1])
    writer = start_python(
        """
        import sys, support
        from support.engine import testing
        db = support.open_database(sys.argv[1])
        db.execute("INSERT INTO t VALUES (5)")
        testing.stop_at(int(sys.argv[2]))
        db.execute("INSERT INTO t VALUES (6)")
        """,
        tmp_path,
        to_index,
    )
    os.waitpid(writer.pid, os.WUNTRACED)
    look = "import sys, support; print(support.scalar(support.open_database(sys.argv[1]), 'SELECT SUM(n) FROM t'))"
    assert run_python(look, tmp_path) == "21\n" and scalar(db, "SELECT SUM(n) FROM t") == 21
    writer.kill()
    writer.communicate()
    assert [scalar(db, f"SELECT COUNT(*) FROM t WHERE n = {n}") for n in range(1, 8)] == [1] * 6 + [0]


def test_an_idle_process_lets_go_of_a_replaced_file(tmp_path):
    """Else the disk lacks its room for as long as the process sleeps."""
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1), (2); CREATE INDEX i ON t (n)")
    assert rows(db, "SELECT n FROM t WHERE n = 2") == [(2,)]
    file = os.stat(tmp_path / "t.corv")
    run_python(
        "import sys, support; db = support.open_database(sys.argv[1]); db.use_table('t'); support.compact(db)", tmp_path
    )
    assert not os.path.samestat(os.stat(tmp_path / "t.corv"), file)

    (tmp_path / "t.corv.lock").unlink()

    def holds_old_file() -> bool:
        with open("/proc/self/maps") as maps:
            return f"{tmp_path}/t.corv (deleted)" in maps.read()

    end = time.monotonic() + 30
    while holds_old_file() and time.monotonic() < end:
        time.sleep(0.1)
    assert not holds_old_file()
    assert not (tmp_path / "t.corv.lock").exists(), "whoever copies a table there would cut that file off"
    assert rows(db, "SELECT n FROM t WHERE n = 2") == [(2,)]


def test_the_next_write_removes_the_file_of_a_killed_one(tmp_path):
    """Also in a process that has long looked for such files."""
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    testing.begin_trace()
    db.execute("INSERT OVERWRITE t SELECT 2 AS n")
    rename = [change[0] for change in testing.take_trace()].index("rename")
    overwrite = """
        import sys, support
        from support.engine import testing
        db = support.open_database(sys.argv[1])
        testing.kill_at(int(sys.argv[2]))
        db.execute("INSERT OVERWRITE t SELECT 3 AS n")
    """
    assert start_python(overwrite, tmp_path, rename).wait() == testing.KILLED
    assert len(list(tmp_path.glob("*.tmp"))) == 1
    db.execute("INSERT INTO t VALUES (4)")
    assert not list(tmp_path.glob("*.tmp")) and rows(db, "SELECT n FROM t") == [(2,), (4,)]
