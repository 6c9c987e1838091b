"""What surrounds the engine: the program that it is a part of, and the machine."""

import contextlib
import fcntl
import os
import shutil
import signal
import subprocess
import time
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import pytest
from corvane import CorvStorage
from support import SANITIZED, finish, open_database, rows, run_python, start_python


@pytest.fixture(params=["btrfs", "vfat"])
def other_disk(request, tmp_path):
    """A small file system of another kind."""
    size, options = {"btrfs": ("109M", ["--mixed"]), "vfat": ("16M", [])}[request.param]
    make = shutil.which(f"mkfs.{request.param}")
    subprocess.run(["truncate", "-s", size, tmp_path / "image"], check=True)
    disk = tmp_path / "disk"
    disk.mkdir()
    commands = [[make, *options, tmp_path / "image"], ["mount", "-o", "loop", tmp_path / "image", disk]]
    if not make or any(subprocess.run(command, capture_output=True).returncode for command in commands):
        pytest.skip("no such file system can be made or mounted here")
    yield disk
    subprocess.run(["umount", "-l", disk], check=True)


def test_standard_streams_that_are_closed(tmp_path):
    code = """
        import os, sys
        from corvane import CorvStorage
        db = CorvStorage(f"{sys.argv[1]}/main")
        db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
        for stream in range(3):
            try:
                os.write(stream, b"a message for nobody")
            except OSError:
                pass
        db.execute("INSERT INTO t VALUES (2)")
    """
    run_python(
        """
        import os, subprocess, sys
        os.closerange(0, 3)
        os.execv(sys.executable, [sys.executable, "-c", *sys.argv[1:]])
        """,
        "\n".join(line[8:] for line in code.splitlines()),
        tmp_path,
    )
    assert rows(open_database(tmp_path), "SELECT n FROM t") == [(1,), (2,)]


@pytest.mark.skipif(SANITIZED, reason="a fork may leave the sanitizer's own memory locked")
def test_children_of_a_busy_process(tmp_path):
    """Each is forked while other threads are anywhere in the engine. A daemon also closes all descriptors."""
    run_python(
        """
        import contextlib, os, signal, sys, threading
        from corvane import CorvStorage
        from support import open_database, scalar
        memory = "corvane_memory:forks/main"
        databases = open_database(sys.argv[1]), CorvStorage(memory)
        for db in databases:
            db.execute("CREATE TABLE t (s TEXT); CREATE VIEW v AS SELECT s FROM t; CREATE FTS INDEX ON t (s)")
            db.execute("INSERT INTO t VALUES ('common'); CREATE TABLE a (n BIGINT); CREATE TABLE b (n BIGINT)")

        def work(db):
            db.execute("INSERT INTO t VALUES ('common')")
            assert scalar(db, "SELECT COUNT(*) FROM v") > 0
            assert scalar(db, "SELECT COUNT(*) FROM t WHERE MATCH('common')") > 0

        def work_on(db):
            while not done:
                work(db)

        def create_and_drop():
            while not done:
                databases[0].execute("CREATE TABLE brief (n BIGINT); DROP TABLE brief")

        def commit():
            other = CorvStorage(memory)
            while not done:
                other.execute("BEGIN; INSERT INTO a VALUES (1); INSERT INTO b VALUES (1); COMMIT")

        def check_inheritance():
            for number in range(1000):  # a copy of a descriptor would keep its lock
                with contextlib.suppress(OSError):
                    assert not os.readlink(f"/proc/self/fd/{number}").startswith(sys.argv[1])
            assert len({scalar(databases[1], f"SELECT COUNT(*) FROM {table}") for table in "ab"}) == 1

        done = False
        threads = [threading.Thread(target=work_on, args=[db]) for db in databases * 2]
        threads += [threading.Thread(target=target) for target in (create_and_drop, commit)]
        for thread in threads:
            thread.start()
        for number in range(100):
            child = os.fork()
            if not child:
                signal.alarm(30)
                check_inheritance()
                if number % 2:
                    os.closerange(3, 1000)
                for db in databases:
                    work(db)
                    db.close()
                os._exit(0)
            status = os.waitpid(child, 0)[1]
            if status:
                break
        done = True
        for thread in threads:
            thread.join()
        assert status == 0
        """,
        tmp_path,
    )


@pytest.mark.skipif(SANITIZED, reason="a fork may leave the sanitizer's own memory locked")
def test_children_that_are_forked_during_the_first_statement():
    """They don't wait for what the other thread was setting up."""
    run_python("""
        import os, signal, threading, time
        from corvane import CorvStorage
        databases = [CorvStorage(f"corvane_memory:{name}/main") for name in "ab"]

        def work(db):
            db.execute("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t (s); INSERT INTO t VALUES ('Füchse')")

        for number in range(100):
            if not (process := os.fork()):  # has run nothing yet
                threading.Thread(target=work, args=[databases[0]]).start()
                time.sleep(number * 2e-5)
                if not (child := os.fork()):
                    signal.alarm(20)
                    work(databases[1])
                    os._exit(0)
                os._exit(os.waitpid(child, 0)[1] != 0)
            assert os.waitpid(process, 0)[1] == 0, number
    """)


@pytest.mark.skipif(SANITIZED, reason="a fork may leave the sanitizer's own memory locked")
def test_children_that_exit_as_a_program_does():
    """They don't wait for what the parent's threads were at, which begin and end with each query here."""
    run_python("""
        import os, signal, sys, threading
        from corvane import CorvStorage
        db = CorvStorage("corvane_memory:exits/main")
        db.create_table("t")
        db.store_columnar({"n": list(range(140_000))})

        def work():
            db.execute("SELECT SUM(n) FROM t")
            threading.Thread(target=work, daemon=True).start()

        for _ in range(4):
            work()
        for _ in range(50):
            if not (child := os.fork()):
                signal.alarm(20)
                sys.exit(7)
            assert os.waitstatus_to_exitcode(os.waitpid(child, 0)[1]) == 7
    """)


@pytest.mark.skipif(SANITIZED, reason="a fork may leave the sanitizer's own memory locked")
def test_children_that_are_forked_while_regular_expressions_are_compiled():
    run_python("""
        import os, signal, threading
        from corvane import CorvStorage
        db, other = (CorvStorage(f"corvane_memory:{name}/main") for name in "ab")
        db.create_table("t")
        db.store_columnar({"s": [f"a*{n}" for n in range(30_000)]})
        thread = threading.Thread(target=db.execute, args=["SELECT COUNT(*) FROM t WHERE REGEXP_LIKE(s, s)"])
        thread.start()
        while thread.is_alive():
            if not (child := os.fork()):
                signal.alarm(20)
                other.execute("SELECT REGEXP_LIKE('a', 'a|b')")
                os._exit(0)
            assert os.waitpid(child, 0)[1] == 0
    """)


def test_variables_that_change_during_queries(tmp_path):
    run_python("""
        import os, threading, time
        from support import open_memory_database
        db = open_memory_database()
        db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")

        def query():
            while time.monotonic() < end:
                db.execute("SELECT n FROM t")

        end = time.monotonic() + 2
        threads = [threading.Thread(target=query) for _ in range(3)]
        for thread in threads:
            thread.start()
        while time.monotonic() < end:
            for number in range(500):
                os.environ[f"VARIABLE_{number}"] = str(time.monotonic())
            for number in range(500):
                del os.environ[f"VARIABLE_{number}"]
    """)


@pytest.mark.parametrize(
    "work",
    [
        "db._execute_arrow_ipc('SELECT s, COUNT(*) FROM t GROUP BY s')",
        "corvane.init_query_scheduler(4); corvane.execute_scheduled('SELECT s FROM t ORDER BY s', path)",
    ],
)
def test_a_process_ends_while_its_threads_work(tmp_path, work):
    code = f"""
        import sys, threading, time, corvane
        from support import open_database
        db = open_database(sys.argv[1])
        path = sys.argv[1] + "/t.corv"
        db.create_table("t")
        db.store_columnar({{"s": [str(n % 1000) for n in range(100_000)]}})

        def work():
            while True:
                {work}

        for _ in range(4):
            threading.Thread(target=work, daemon=True).start()
        time.sleep(float(sys.argv[2]))
    """
    for process in [start_python(code, tmp_path / str(n), 0.1 + n / 50) for n in range(12)]:
        finish(process)


def test_a_database_that_is_replaced(tmp_path):
    for word in ["old", "new"]:
        run_python(
            """
            import sys
            from support import open_database, rows
            db = open_database(sys.argv[1])
            db.execute(f"CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('{sys.argv[2]}'); CREATE FTS INDEX ON t (s)")
            rows(db, f"SELECT s FROM t WHERE MATCH('{sys.argv[2]}')")
            db.close()
            """,
            tmp_path / word,
            word,
        )
    (tmp_path / "current").symlink_to("old")
    db = open_database(tmp_path / "current")
    assert rows(db, "SELECT s FROM t WHERE MATCH('old')") == [("old",)]
    (tmp_path / "next").symlink_to("new")
    (tmp_path / "next").rename(tmp_path / "current")
    assert rows(db, "SELECT s FROM t WHERE MATCH('new')") == [("new",)]


def test_files_keep_their_mode_and_owner(db, tmp_path):
    db.execute("CREATE TABLE t (n BIGINT, s TEXT); CREATE VIEW v AS SELECT n FROM t")
    db.store_columnar({"n": list(range(5000)), "s": ["word"] * 5000})
    db.flush()
    for path in [path for path in tmp_path.rglob("*") if path.is_file()]:
        path.chmod(0o640)
        os.chown(path, -1, os.getgroups()[-1] if os.getuid() else 54321)
    group = (tmp_path / "t.corv").stat().st_gid
    db.execute("CREATE INDEX i ON t (n); CREATE FTS INDEX ON t (s); CREATE VIEW w AS SELECT n FROM t")
    db.execute("SELECT n FROM t WHERE MATCH('word')")
    db.execute(
        "INSERT INTO t VALUES (1, 'one'); BEGIN; UPDATE t SET n = 7 WHERE n = 6; INSERT INTO t VALUES (2, 'a'); COMMIT"
    )
    db.execute("DELETE FROM t WHERE n < 4000; ALTER TABLE t ADD COLUMN more TEXT; ANALYZE t")
    db.flush()
    stats = {path.name: path.stat() for path in tmp_path.rglob("*") if path.is_file()}
    assert {name: (oct(stat.st_mode & 0o777), stat.st_gid) for name, stat in stats.items()} == dict.fromkeys(
        stats, ("0o640", group)
    )


def threads_that_take(signal_number, process):
    """Their names."""
    threads = [path.read_text().split() for path in Path(f"/proc/{process}/task").glob("*/status")]
    bit = 1 << (signal_number - 1)
    return [words[1] for words in threads if not int(words[words.index("SigBlk:") + 1], 16) & bit]


def test_signals_are_left_to_the_threads_of_the_program(tmp_path):
    """It may have blocked them, or wait for them in one of its threads. A fault in a thread still finds its handler."""
    process = start_python(
        """
        import sys, corvane
        db = corvane.CorvStorage(f"{sys.argv[1]}/main")
        db.create_table("t")
        db.store_columnar({"n": list(range(300_000)), "s": [str(n) for n in range(300_000)]})
        db.execute("SELECT s, COUNT(*) FROM t GROUP BY s; CREATE INDEX i ON t (s)")
        db.execute(f"COPY t TO '{sys.argv[1]}/t.parquet'")
        corvane.init_query_scheduler(2)
        print(flush=True)
        sys.stdin.read()
        """,
        tmp_path,
        stdin=subprocess.PIPE,
    )
    process.stdout.readline()
    assert threads_that_take(signal.SIGINT, process.pid) == ["python"]
    assert len(threads_that_take(signal.SIGBUS, process.pid)) > 1
    process.communicate()


def test_a_process_can_be_ended_while_nobody_reads_its_export(tmp_path):
    pipe = tmp_path / "t.parquet"
    os.mkfifo(pipe)
    process = start_python(
        """
        import sys, corvane
        db = corvane.CorvStorage(f"{sys.argv[1]}/main")
        db.create_table("t")
        db.store_columnar({"n": list(range(300_000))})
        db.execute(f"COPY t TO '{sys.argv[1]}/t.parquet'")
        """,
        tmp_path,
    )
    with open(pipe, "rb", buffering=0) as reader:
        assert reader.read(4) == b"PAR1" and reader.read(1)
        process.terminate()
        assert process.wait(timeout=30) == -signal.SIGTERM


@pytest.mark.parametrize("server", ["start_pg_server", "start_flight_server"])
def test_handlers_of_signals_run_beside_a_server(tmp_path, server):
    process = start_python(
        f"""
        import signal, sys, corvane
        signal.signal(signal.SIGUSR1, lambda *_: print("noticed", flush=True))
        signal.signal(signal.SIGTERM, lambda *_: sys.exit(7))
        corvane.{server}(sys.argv[1], port=0)
        """,
        tmp_path,
    )
    while "Data dir" not in process.stdout.readline():
        pass
    process.send_signal(signal.SIGUSR1)
    while "noticed" not in process.stdout.readline():
        pass
    assert len(threads_that_take(signal.SIGINT, process.pid)) == 1
    process.terminate()
    assert process.wait(timeout=30) == 7


@pytest.mark.parametrize("ending", [signal.SIGINT, signal.SIGTERM])
def test_a_flight_server_that_gets_too_few_threads_can_be_ended(ending):
    process = start_python(
        """
        import os, resource, sys, corvane
        if os.getuid() == 0:
            os.setresuid(*[54320 + int(sys.argv[1])] * 3)  # root has no limit
        resource.setrlimit(resource.RLIMIT_NPROC, (4, 4))
        corvane.start_flight_server("/nowhere", port=0)
        """,
        int(ending),
    )
    while "Data dir" not in process.stdout.readline():
        pass
    time.sleep(0.5)
    process.send_signal(ending)
    process.wait(timeout=30)


def test_an_abandoned_file_is_known_by_its_lock(db, tmp_path):
    """Not by its age: a write may take long, a clock may be set, and a service may be back at once after a kill."""
    db.execute("CREATE TABLE t (n BIGINT)")
    writer = start_python(
        """
        import fcntl, sys
        files = [open(f"{sys.argv[1]}/{name}", "w") for name in (".corv_tables.1.2.tmp", "t.corv.1.2.tmp")]
        fcntl.flock(files[1], fcntl.LOCK_EX)
        print(flush=True)
        sys.stdin.read()
        """,
        tmp_path,
        stdin=subprocess.PIPE,
    )
    writer.stdout.readline()
    os.utime(tmp_path / "t.corv.1.2.tmp", (0, 0))
    run_python("import sys, support; support.open_database(sys.argv[1]).execute('INSERT INTO t VALUES (1)')", tmp_path)
    assert [path.name for path in tmp_path.glob("*.tmp")] == ["t.corv.1.2.tmp"]
    writer.communicate()


def test_other_file_systems(other_disk):
    """The first row makes a file that must not exist, and a full disk refuses writes without a signal."""
    db = open_database(other_disk)
    db.execute("CREATE TABLE large (s TEXT); CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    db.use_table("large")
    db.store_columnar({"s": [os.urandom(1000).hex() for _ in range(2000)]})
    db.flush()
    filler = os.open(other_disk / "filler", os.O_CREAT | os.O_WRONLY)
    with contextlib.suppress(OSError):
        while os.write(filler, os.urandom(4096)):
            pass
    stored = 1
    for number in range(200):
        with contextlib.suppress(RuntimeError):
            db.execute(f"INSERT INTO t VALUES ({number})")
            stored += 1
    assert rows(db, "SELECT COUNT(*) FROM t") == [(stored,)]
    db.execute("DROP TABLE large")
    db.close()
    os.close(filler)


@pytest.mark.parametrize("other_disk", ["btrfs"], indirect=True)
def test_a_power_cut_where_no_journal_keeps_the_order(other_disk, tmp_path):
    """What was folded or dropped doesn't lie beside the new rows, though another table's flush has synced those."""
    changes = [
        "INSERT OVERWRITE {t} SELECT n + 10 AS n FROM {t}",
        "TRUNCATE TABLE {t}; INSERT INTO {t} VALUES (11), (12), (13)",
        "DROP TABLE {t}; CREATE TABLE {t} (n BIGINT); INSERT INTO {t} VALUES (11), (12), (13)",
        "DELETE FROM {t} WHERE n = 1",
    ]
    db = open_database(other_disk)
    for number in range(len(changes)):
        db.execute(f"CREATE TABLE t{number} (n BIGINT); CREATE UNIQUE INDEX u ON t{number} (n)")
        db.execute(f"INSERT INTO t{number} VALUES (1), (2), (0)")
        db.execute(
            f"INSERT INTO t{number} VALUES (4); UPDATE t{number} SET n = 3 WHERE n = 0; DELETE FROM t{number} WHERE n = 4"
        )
    os.sync()
    for number, change in enumerate(changes):
        db.execute(change.format(t=f"t{number}"))
    db.execute("CREATE TABLE other (n BIGINT); INSERT INTO other VALUES (1)")
    db.use_table("other")
    db.flush()
    shutil.copy(tmp_path / "image", tmp_path / "after")
    db.close()
    subprocess.run(["umount", other_disk], check=True)
    subprocess.run(["mount", "-o", "loop", tmp_path / "after", other_disk], check=True)
    db = open_database(other_disk)
    for number in range(len(changes)):
        found = [n for (n,) in rows(db, f"SELECT n FROM t{number} ORDER BY n")]
        assert found in ([1, 2, 3], [11, 12, 13], [2, 3], []), changes[number]
    db.execute("INSERT INTO t2 VALUES (13)")  # where it is there already, the unique index is gone
    db.close()


def test_a_database_in_the_image_of_a_container(quick_path):
    """A reader copies no table out of it, and notices the copy that a writer makes."""
    quick_path.chmod(0o755)
    for name in ["image", "upper", "work", "merged"]:
        (quick_path / name).mkdir()
    db = open_database(quick_path / "image")
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    db.flush()
    db.close()
    subprocess.run(["chmod", "-R", "a+rX", quick_path / "image"], check=True)
    layers = f"lowerdir={quick_path}/image,upperdir={quick_path}/upper,workdir={quick_path}/work"
    mount = ["mount", "-t", "overlay", "overlay", "-o", layers, quick_path / "merged"]
    if subprocess.run(mount, capture_output=True).returncode:
        pytest.skip("no layers can be mounted here")
    try:
        code = """
            import os, sys
            from support import open_database, rows
            os.setresuid(54321, 54321, 54321)
            db = open_database(sys.argv[1])
            for _ in sys.stdin:
                print(rows(db, "SELECT n FROM t"), flush=True)
        """
        reader = start_python(code, quick_path / "merged", stdin=subprocess.PIPE)

        def read_by_other():
            reader.stdin.write("\n")
            reader.stdin.flush()
            return reader.stdout.readline()

        db = open_database(quick_path / "merged")
        assert rows(db, "SELECT n FROM t") == [(1,)] and read_by_other() == "[(1,)]\n"
        assert not (quick_path / "upper" / "t.corv").exists()
        for sql in ["INSERT INTO t VALUES (2)", "DELETE FROM t WHERE n = 1"]:
            db.execute(sql)
            assert read_by_other() == f"{rows(db, 'SELECT n FROM t')}\n"
        assert rows(db, "SELECT n FROM t") == [(2,)]
        reader.communicate()
    finally:
        subprocess.run(["umount", "-l", quick_path / "merged"], check=True)


def test_temporary_tables_beside_a_process_with_the_same_id(tmp_path):
    """As in two containers that share a volume."""
    run_python(
        """
        import fcntl, os, sys
        from support import open_database, rows
        os.mkdir(f"{sys.argv[1]}/.corv_tmp")
        others = [open(f"{sys.argv[1]}/.corv_tmp/{os.getpid()}-{number}.lock", "w") for number in range(9)]
        for other in others:
            fcntl.flock(other, fcntl.LOCK_EX)
        db = open_database(sys.argv[1])
        db.execute("CREATE TEMP TABLE t AS SELECT 1 AS n")
        assert rows(db, "SELECT n FROM t") == [(1,)]
        """,
        tmp_path,
    )


def test_paths(tmp_path):
    (tmp_path / "far" / "away").mkdir(parents=True)
    (tmp_path / "link").symlink_to("far/away")
    CorvStorage(tmp_path / "link" / ".." / "main").create_table("t")
    assert (tmp_path / "far" / ".corv_tables").exists()


def test_a_stopped_process_holds_up_no_definition_or_row_for_ever(db, tmp_path):
    db.create_table("t")
    db.store({"n": 1})
    with open(tmp_path / ".corv_tables.lock") as lock, open(tmp_path / "t.corv.lock") as lock_of_table:
        fcntl.flock(lock, fcntl.LOCK_EX)
        fcntl.flock(lock_of_table, fcntl.LOCK_EX)
        with ThreadPoolExecutor() as pool:
            storing = pool.submit(db.store, {"n": 2})
            with pytest.raises(RuntimeError, match="Database is locked .*corv_tables.lock"):
                db.execute("CREATE VIEW v AS SELECT 1")
            with pytest.raises(BlockingIOError, match="Database is locked .*t.corv.lock"):
                storing.result()
    db.execute("CREATE VIEW v AS SELECT 1")


def test_pyarrow_in_another_place(tmp_path):
    """As after `pip install --user` or in the layers of a function service; or another release of it."""
    import corvane
    import pyarrow

    package = tmp_path / "corvane"
    package.mkdir()
    core, libraries = Path(corvane._core.__file__), str(Path(pyarrow.__file__).parent).encode()
    (package / core.name).write_bytes(core.read_bytes().replace(libraries, b"-" * len(libraries)))
    shutil.copy(Path(corvane.__file__), package)
    code = """
        import sys
        sys.meta_path = [finder for finder in sys.meta_path if "Redirect" not in type(finder).__name__]
        sys.path.insert(0, sys.argv[1])
        import corvane
        assert corvane.__file__.startswith(sys.argv[1])
    """
    run_python(code, tmp_path)
    (tmp_path / "pyarrow").mkdir()
    (tmp_path / "pyarrow" / "__init__.py").write_text("__version__ = '11.0.0'")
    old = start_python(code, tmp_path, stderr=subprocess.PIPE)
    assert "needs pyarrow 27.0, but" in old.communicate()[1]
