"""SQL in the background."""

import fcntl
import os
import threading
import time

import pytest
from corvane import (
    CorvStorage,
    ScheduledHandle,
    execute_scheduled,
    execute_scheduled_batch,
    get_scheduler_status,
    init_query_scheduler,
    submit_scheduled,
)

NOT_SUBMITTED = "Scheduler not initialized or queue full"
LONG_QUERY = "SELECT COUNT(*) FROM n a CROSS JOIN n b CROSS JOIN n c WHERE a.i + b.i + c.i = -1"


def on_new_thread(work):
    """Runs `work` on a thread of its own, where no other test has left a scheduler."""
    outcome = []

    def run():
        try:
            outcome.append(work())
        except BaseException as error:
            outcome.append(error)

    thread = threading.Thread(target=run)
    thread.start()
    thread.join()
    if isinstance(outcome[0], BaseException):
        raise outcome[0]
    return outcome[0]


@pytest.fixture
def table_path(db, tmp_path):
    db.execute("CREATE TABLE n (i BIGINT)")
    db.store_columnar({"i": list(range(3000))})
    return str(tmp_path / "n.corv")


def wait_until(condition):
    deadline = time.monotonic() + 20
    while not condition():
        assert time.monotonic() < deadline
        time.sleep(0.005)


def test_results_and_refusals(table_path, db, tmp_path):
    def work():
        assert get_scheduler_status() == (False, -1)
        assert execute_scheduled("SELECT 1", table_path) == (False, NOT_SUBMITTED)
        for submit in (submit_scheduled, lambda sql, path: execute_scheduled_batch([sql], path)):
            with pytest.raises(RuntimeError, match=NOT_SUBMITTED):
                submit("SELECT 1", table_path)
        with pytest.raises(ValueError):
            init_query_scheduler(0)

        init_query_scheduler()
        assert get_scheduler_status() == (True, 0)
        # `default` is the table of the path, and other names are looked up beside it.
        texts = ["INSERT INTO default VALUES (5000)", "SELECT * FROM missing", "DELETE FROM n WHERE i < 10"]
        done, missing, deleted = execute_scheduled_batch(texts, table_path)
        assert done == deleted == (True, "")
        assert not missing[0] and "missing" in missing[1]
        assert execute_scheduled_batch([], table_path) == []
        with pytest.raises(TypeError):
            execute_scheduled_batch("SELECT 1", table_path)

        ok, message = execute_scheduled("BEGIN; INSERT INTO n VALUES (6000)", table_path)
        assert not ok and "transaction" in message

        handle = submit_scheduled("SELECT 1", table_path)
        assert handle.wait() == (True, "")
        assert handle.cancel() is None
        with pytest.raises(RuntimeError, match="already waited"):
            handle.wait()
        with pytest.raises(TypeError):
            ScheduledHandle()

    on_new_thread(work)
    assert db.execute("SELECT COUNT(*) AS n, MAX(i) AS m FROM n")["columns_dict"] == {"n": [2991], "m": [5000]}


def test_directories(db, tmp_path):
    """`root_dir` is where named databases are; the tables in `temp_dir` hide stored ones."""
    elsewhere, temporary = tmp_path / "elsewhere", tmp_path / "temporary"
    db.execute("CREATE TABLE t (i BIGINT)")
    sales = CorvStorage(str(elsewhere / "db"))
    sales.use_database_("sales")
    sales.execute("CREATE TABLE orders (i BIGINT)")

    def work():
        init_query_scheduler(2)

        def run(sql):
            return execute_scheduled(sql, str(tmp_path / "t.corv"), str(elsewhere), temp_dir=str(temporary))

        assert run("INSERT INTO sales.orders VALUES (1)") == (True, "")
        assert run("CREATE TEMP TABLE t (i BIGINT); INSERT INTO t VALUES (7)") == (True, "")
        assert run("INSERT INTO t SELECT i + 1 FROM t") == (True, "")
        # Without such a directory a temporary table ends with its job.
        for _ in range(2):
            assert execute_scheduled("CREATE TEMP TABLE u AS SELECT 1 AS x", str(tmp_path / "t.corv")) == (True, "")

    on_new_thread(work)
    assert sales.execute("SELECT i FROM orders")["columns_dict"] == {"i": [1]}
    assert db.execute("SELECT COUNT(*) AS n FROM t")["columns_dict"] == {"n": [0]}
    assert CorvStorage(str(temporary / "db")).execute("SELECT i FROM t ORDER BY i")["columns_dict"] == {"i": [7, 8]}


@pytest.mark.parametrize(
    "query",
    [
        "SELECT i FROM n WHERE i IN (SELECT a.i FROM n a CROSS JOIN n b CROSS JOIN n c WHERE a.i + b.i + c.i = -1)",
        LONG_QUERY,
        "SELECT a.i + b.i + c.i AS s, COUNT(*) FROM n a CROSS JOIN n b CROSS JOIN n c GROUP BY a.i + b.i + c.i",
        "SELECT a.i FROM n a CROSS JOIN n b CROSS JOIN n c ORDER BY a.i * b.i * c.i LIMIT 5",
        "WITH m AS (SELECT a.i * 3000 + b.i AS x, (a.i * 7919 + b.i * 104729) % 1000003 AS y "
        "FROM n a CROSS JOIN n b WHERE a.i < 400) SELECT COUNT(*) FROM m a JOIN m b ON a.x < b.x AND a.y < b.y",
        "CREATE TABLE checked (s TEXT CHECK (s REGEXP '^(?!(a+)+b)')); "
        "INSERT INTO checked SELECT CONCAT(REPEAT('a', 20), i) FROM n",
    ],
    ids=["subquery", "join", "grouping", "sort", "comparisons", "check"],
)
def test_cancel(table_path, query):
    """`cancel` stops a statement while another thread waits for it, and other threads go on meanwhile."""

    def work():
        init_query_scheduler(1, 1)
        handle = submit_scheduled(query, table_path)
        wait_until(lambda: get_scheduler_status() == (True, 1))
        waiting = submit_scheduled("SELECT 1", table_path)
        with pytest.raises(RuntimeError, match=NOT_SUBMITTED) as refusal:
            submit_scheduled("SELECT 1", table_path)
        assert "wait for earlier jobs" in refusal.value.__notes__[0]  # a new scheduler would drop them

        outcome = []
        waiter = threading.Thread(target=lambda: outcome.append(handle.wait()))
        waiter.start()
        time.sleep(1)
        assert not outcome
        handle.cancel()
        waiter.join(20)
        [(succeeded, message)] = outcome
        assert not succeeded and message.endswith("query cancelled")
        assert waiting.wait() == (True, "")

    on_new_thread(work)


def test_cancel_of_an_export_to_a_pipe(table_path, tmp_path):
    pipe = tmp_path / "pipe.csv"
    os.mkfifo(pipe)

    def work():
        init_query_scheduler(1)
        for is_open in (False, True):
            if is_open:  # but nobody reads
                reader = os.open(pipe, os.O_RDONLY | os.O_NONBLOCK)
                fcntl.fcntl(reader, fcntl.F_SETPIPE_SZ, 4096)
            handle = submit_scheduled(f"COPY n TO '{pipe}'", table_path)
            time.sleep(0.1)
            handle.cancel()
            assert handle.wait() == (False, "query cancelled")
        os.close(reader)

    on_new_thread(work)


def test_end_of_a_scheduler(table_path):
    def work():
        init_query_scheduler(1)
        running = submit_scheduled(LONG_QUERY, table_path)
        wait_until(lambda: get_scheduler_status() == (True, 1))
        queued = submit_scheduled("SELECT 1", table_path)
        threading.Timer(0.1, running.cancel).start()
        init_query_scheduler(1)  # waits for the running job alone
        assert queued.wait() == (False, "Scheduler channel closed")
        assert running.wait() == (False, "query cancelled")

    on_new_thread(work)
