"""COMMITs that are killed, fail or race, and what other threads and processes see of them."""

import contextlib
import fcntl
import itertools
import os
import random
import shutil
import signal
import threading
import time
from collections import Counter
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import pytest
from support import Elsewhere, compact, open_database, rows, run_python, scalar, start_python
from support.engine import testing
from support.faults import Disk, Scenario, check_failures, check_kills, check_power_cuts, contents


def sql(text):
    return lambda db: db.execute(text)


def everything(db):
    """The contents of the default database and of `other`."""
    found = [contents(db)]
    if "other" in db.list_databases_():
        db.use_database_("other")
        found.append(contents(db))
        db.use_database_("")
    return found


def transfer(step, second):
    return sql(f"""
        BEGIN; UPDATE t SET n = {50 - step} WHERE k = 1; INSERT INTO t VALUES ({step + 5}, 0);
        UPDATE {second} SET n = {50 + step} WHERE k = 1; INSERT INTO {second} VALUES ({step + 5}, {step}); COMMIT
    """)


SETUP = "CREATE TABLE {0} (k BIGINT, n BIGINT); INSERT INTO {0} VALUES (1, 50), (2, 50), (3, 0); DELETE FROM {0} WHERE k = 3"


def set_up(*tables):
    def setup(db):
        for table in tables:
            db.use_database_(table.partition(".")[0] if "." in table else "")
            db.execute(SETUP.format(table.rpartition(".")[2]))
        db.use_database_("")

    return setup


ONE_TABLE = Scenario(
    "one table",
    set_up("t"),
    [
        sql(
            "BEGIN; UPDATE t SET n = 49 WHERE k = 1; INSERT INTO t VALUES (4, 1), (5, NULL); DELETE FROM t WHERE k = 2; COMMIT"
        )
    ],
)
TWO_TABLES = Scenario("two tables", set_up("t", "u"), [transfer(1, "u"), transfer(2, "u")])
TWO_DATABASES = Scenario("two databases", set_up("t", "other.u"), [transfer(1, "other.u")], observe=everything)
SCENARIOS = [ONE_TABLE, TWO_TABLES, TWO_DATABASES]


def by_id(db):
    return {
        name: (fields, sorted(stored, key=lambda row: row["_id"])) for name, (fields, stored) in contents(db).items()
    }


def store_one_more(db):
    before = by_id(db)
    db.use_table("t")
    assert db.delete(db.store({"k": 0}))
    compact(db)
    assert by_id(db) == before


# The rows of the transaction have lower ids than one that is in a row group before them.
LATER_ROWS_FIRST = Scenario(
    "later rows first",
    set_up("t"),
    [
        lambda db: db.execute("BEGIN; INSERT INTO t VALUES (4, 1)") and db.store({"k": 9}),
        compact,
        sql("INSERT INTO t VALUES (5, 1); UPDATE t SET n = 49 WHERE k = 1; COMMIT"),
    ],
    observe=by_id,
    write_again=store_one_more,
)

# It is emptied as soon as the COMMIT shows.
LONG_LOG = Scenario(
    "a long log",
    sql("CREATE TABLE t (s TEXT); CREATE TABLE u (n BIGINT); INSERT INTO u VALUES (1)"),
    [sql(f"BEGIN; INSERT INTO t VALUES ('{'long' * 2**18}'); UPDATE u SET n = 2; COMMIT")],
)


@pytest.mark.parametrize("durability", ["fast", "max"])
@pytest.mark.parametrize("check", [check_kills, check_failures])
@pytest.mark.parametrize("scenario", [*SCENARIOS, LATER_ROWS_FIRST, LONG_LOG], ids=lambda scenario: scenario.name)
def test_a_commit_is_whole(scenario, check, durability, quick_path):
    check(scenario, quick_path, durability)


def test_rows_that_move_to_a_new_table_are_in_one_of_both(quick_path):
    move = "FROM t INSERT OVERWRITE new SELECT k WHERE k = 1 INSERT OVERWRITE t SELECT k WHERE k > 1"

    def filled(db):  # the new table may stay behind without rows
        return {name: table for name, table in contents(db).items() if table[1]}

    check_failures(Scenario("a new table", set_up("t"), [sql(move)], observe=filled), quick_path, "fast")


@pytest.mark.parametrize("check", [check_kills, check_failures])
@pytest.mark.parametrize(
    "move",
    [
        "CREATE TABLE u (m BIGINT); INSERT INTO u SELECT n FROM t; DROP TABLE t",
        "ALTER TABLE t ADD COLUMN m BIGINT; UPDATE t SET m = n; ALTER TABLE t DROP COLUMN n",
    ],
)
def test_what_a_transaction_moves_is_always_somewhere(move, check, quick_path):
    def values(db):
        return {row.get(name) for _, stored in contents(db).values() for row in stored for name in "nm"} - {None}

    check(Scenario("a move", set_up("t"), [sql(f"BEGIN; {move}; COMMIT")], observe=values), quick_path, "fast")


def test_an_error_tells_whether_a_rollback_leaves_what_was_moved(quick_path):
    db = open_database(quick_path, durability="fast")
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1); CREATE TABLE u (n BIGINT)")
    outcomes = set()
    for number in itertools.count():
        db.execute("TRUNCATE TABLE u; BEGIN; INSERT INTO u SELECT n FROM t")
        testing.fail_at(number, True)
        try:
            db.execute("TRUNCATE TABLE t")
            break
        except RuntimeError as error:
            message = str(error)
        finally:
            testing.end_faults()
        db.execute("ROLLBACK")
        outcomes.add(("are stored" in message, scalar(db, "SELECT COUNT(*) FROM u")))
    assert outcomes == {(False, 0), (True, 1)}


def test_a_temporary_table_tears_no_commit_in_half(quick_path):
    def transfer(db):
        db.execute("CREATE TEMP TABLE passing (k BIGINT); BEGIN; INSERT INTO passing VALUES (1)")
        db.execute("UPDATE t SET n = 49 WHERE k = 1; UPDATE u SET n = 51 WHERE k = 1; COMMIT")

    check_kills(Scenario("a temporary table", set_up("t", "u"), [transfer]), quick_path, "fast")


@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
def test_a_power_cut_leaves_a_commit_whole_at_max(scenario, quick_path):
    check_power_cuts(scenario, quick_path, "max")


def set_up_at_fast(db):
    """No log file is there yet, and no name is sure to be on the disk."""
    db.create_table("first")
    careless = open_database(Path(db.resolve_table_path_for_count("first")).parent, durability="fast")
    for table in "tu":
        careless.execute(SETUP.format(table))


@pytest.mark.parametrize("scenario", [ONE_TABLE, TWO_TABLES], ids=lambda scenario: scenario.name)
def test_a_power_cut_after_the_first_commits_at_max(scenario, quick_path):
    check_power_cuts(Scenario("first", set_up_at_fast, scenario.steps), quick_path, "max")


def test_a_power_cut_leaves_a_commit_whole_at_max_beside_batches_at_safe(quick_path):
    """A batch has made the checkpoint of an earlier COMMIT void, but not synced that."""

    def store_batch(db):
        careless = open_database(Path(db.resolve_table_path_for_count("t")).parent, durability="safe")
        careless.execute("INSERT INTO t VALUES (0, 0), (0, 0)")

    transfers = [transfer(1, "u"), store_batch, transfer(2, "u")]
    moved = lambda db: [rows(db, f"SELECT n FROM {table} WHERE k > 0") for table in "tu"]  # noqa: E731
    check_power_cuts(Scenario("beside batches", set_up("t", "u"), transfers, observe=moved), quick_path, "max")


def test_a_power_cut_leaves_what_was_flushed_behind_a_commit(quick_path):
    """Nobody has synced the log since it was emptied, and it had the earlier values."""

    def change_and_flush(db):
        careless = open_database(Path(db.resolve_table_path_for_count("t")).parent, durability="fast")
        careless.execute("UPDATE t SET n = 7 WHERE k = 1")
        careless.use_table("t")
        careless.flush()

    check_power_cuts(Scenario("flush", set_up("t"), [*ONE_TABLE.steps, change_and_flush]), quick_path, "max")


def run_killed(number, directory, durability, work, before=lambda db: None) -> bool:
    """Runs `before` and `work` in a child that ends before change `number` of `work` to the file system. False when it
    had fewer."""
    if (child := os.fork()) == 0:
        try:
            db = open_database(directory, durability=durability)
            before(db)
            testing.kill_at(number)
            work(db)
        finally:
            os._exit(1)
    return os.waitstatus_to_exitcode(os.waitpid(child, 0)[1]) == testing.KILLED


@pytest.mark.parametrize("durability", ["fast", "max"])
def test_a_killed_commit_leaves_no_table_half_changed_that_is_not_logged(durability, quick_path):
    start, place = quick_path / "start", quick_path / "run"
    db = open_database(start, durability=durability)
    db.create_table("t", {"k": "int64", "v": "int8_vector"})
    db.store_batch([{"k": k, "v": [0.5, k]} for k in range(3)])
    db.execute("CREATE TABLE u (k BIGINT); INSERT INTO u VALUES (1)")
    db.close()
    commit = sql("""
        BEGIN; DELETE FROM t WHERE k = 1; UPDATE t SET k = 5 WHERE k = 2; INSERT INTO t (k, v) VALUES (1, [0.25, 1.0]);
        INSERT INTO u VALUES (2); COMMIT
    """)
    ids = lambda: rows(open_database(place), "SELECT _id, k FROM t")  # noqa: E731
    outcomes = set()
    for number in range(1000):
        shutil.rmtree(place, ignore_errors=True)
        shutil.copytree(start, place)
        was_killed = run_killed(number, place, durability, commit)
        outcomes.add(str(ids()))
        if not was_killed:
            break
    assert len(outcomes) == 2


@contextlib.contextmanager
def still_locked(directory, table):
    """The system takes the locks of a killed process one after the other. Inside, this one is yet to go."""
    with open(directory / f"{table}.corv.lock") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        release = threading.Timer(0.05, fcntl.flock, [lock, fcntl.LOCK_UN])
        release.start()
        try:
            yield
        finally:
            release.join()


@pytest.mark.parametrize(("first", "last"), ["ab", "ba"])
def test_a_commit_is_whole_while_its_writer_loses_its_locks(first, last, quick_path):
    db = open_database(quick_path)
    db.execute(
        "CREATE TABLE a (n BIGINT); CREATE TABLE b (n BIGINT); INSERT INTO a VALUES (0); INSERT INTO b VALUES (0)"
    )
    for number in range(100):
        assert scalar(db, "SELECT a.n + b.n FROM a CROSS JOIN b") == 0
        move = sql(f"BEGIN; UPDATE a SET n = {number + 1}; UPDATE b SET n = {-number - 1}; COMMIT")
        was_killed = run_killed(number, quick_path, "fast", move)
        with still_locked(quick_path, last):
            db.execute("BEGIN")
            assert sum(scalar(db, f"SELECT n FROM {table}") for table in (first, last)) == 0, number
            db.execute("COMMIT")
        if not was_killed:
            break
    assert number > 10


def test_a_commit_is_whole_that_is_as_long_as_the_last_one_of_another_process(quick_path):
    """That one has left a checkpoint, which would pass for one of the next log of this length."""
    db, other = open_database(quick_path), Elsewhere(quick_path)
    db.execute("CREATE TABLE a (n BIGINT); CREATE TABLE b (n BIGINT)")
    count = lambda db: [scalar(db, f"SELECT COUNT(*) FROM {table} WHERE n = 1") for table in "ab"]  # noqa: E731
    commit = "BEGIN; INSERT INTO a VALUES (1); INSERT INTO b VALUES (1); COMMIT"
    empty_log = "INSERT INTO a VALUES (0)"

    def take_turns(db):
        db.execute(f"{commit}; INSERT INTO a VALUES (0), (0); {empty_log}")
        other.execute(f"{commit}; {empty_log}")
        count(db)

    for number in range(100):
        was_killed = run_killed(number, quick_path, "safe", sql(commit), take_turns)
        assert len(set(count(db))) == 1, number
        if not was_killed:
            break
    assert number > 10


def run_failing(number, directory, durability, work) -> bool:
    """Runs `work` while its change `number` fails. False when it had fewer."""
    db = open_database(directory, durability=durability)
    testing.fail_at(number)
    try:
        work(db)
    except (OSError, RuntimeError) as error:
        assert "No space left" in str(error)
    finally:
        was_reached = testing.end_faults()
        db.close()
    return was_reached


@pytest.mark.parametrize("run_with_fault", [run_killed, run_failing])
@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
def test_a_replay_may_be_killed_or_fail_too(scenario, run_with_fault, quick_path):
    start, killed, place = (quick_path / name for name in ("start", "killed", "run"))
    start.mkdir()
    db = open_database(start)
    scenario.setup(db)
    before = scenario.observe(db)
    db.close()
    shutil.copytree(start, place)
    scenario.steps[0](db := open_database(place))
    after = scenario.observe(db)
    db.close()

    outcomes = set()
    for number in range(1000):
        shutil.rmtree(killed, ignore_errors=True)
        shutil.copytree(start, killed)
        if not run_killed(number, killed, "fast", scenario.steps[0]):
            break
        for replay_number in range(1000):
            shutil.rmtree(place)
            shutil.copytree(killed, place)
            had_fault = run_with_fault(replay_number, place, "fast", scenario.observe)
            db = open_database(place)
            seen = scenario.observe(db)
            assert seen in (before, after), f"commit killed at {number}, fault of the replay at {replay_number}"
            db.close()
            outcomes.add(seen == after)
            if not had_fault:
                break
    assert outcomes == {False, True}


@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
def test_a_power_cut_during_a_replay_leaves_a_commit_whole_at_max(scenario, quick_path):
    start, killed, place = (quick_path / name for name in ("start", "killed", "run"))
    start.mkdir()
    db = open_database(start, durability="max")
    scenario.setup(db)
    states = [scenario.observe(db)]
    db.close()
    shutil.copytree(start, killed)
    scenario.steps[0](db := open_database(killed, durability="max"))
    states.append(scenario.observe(db))
    db.close()

    replays = 0
    for number in range(1000):
        shutil.rmtree(killed)
        shutil.copytree(start, killed)
        if not run_killed(number, killed, "max", scenario.steps[0]):
            break
        shutil.rmtree(place, ignore_errors=True)
        shutil.copytree(killed, place)
        db = open_database(place, durability="max")
        testing.begin_trace()
        try:
            scenario.observe(db)
        finally:
            changes = testing.take_trace()
        db.close()
        replays += any(change[0] == "write" for change in changes)
        disk, dice = Disk(killed, place, has_journal=False), random.Random(number)
        for change in changes:
            disk.apply(*change)
            for share in [0, 0.7]:
                disk.cut_power(lambda share=share, dice=dice: dice.random() < share)
                db = open_database(place, durability="max")
                assert scenario.observe(db) in states, f"killed at {number}, power cut after {change[:3]}, {share}"
                db.close()
    assert replays > 0


MOVER = """
    import random, sys
    from support import open_database, scalar
    directory, durability, seed = sys.argv[1:]
    db, rng = open_database(directory, durability=durability), random.Random(int(seed))
    receipt = 0
    while True:
        amount, k = rng.randrange(1, 9), rng.randrange(10)
        try:
            db.execute("BEGIN")
            a, b = (scalar(db, f"SELECT SUM(n) FROM {table} WHERE k = {k}") for table in "ab")
            # In one table the row is changed, in the other a new one takes its place, which the text index has to learn.
            db.execute(f"UPDATE a SET n = {a - amount} WHERE k = {k}; DELETE FROM b WHERE k = {k}")
            db.execute(f"INSERT INTO b VALUES ({k}, {b + amount}, 'money', '[1, 2]')")
            db.execute(f"INSERT INTO receipts VALUES ({seed}, {receipt}, {amount})")
            db.execute("COMMIT")
        except RuntimeError as error:
            assert "conflict" in str(error), error
            try:
                db.execute("ROLLBACK")
            except RuntimeError:
                pass
            continue
        print(receipt, flush=True)
        receipt += 1
"""


class Auditor:
    """Asks for the total in many ways, each time in one transaction or one statement."""

    ONE_STATEMENT = [
        "SELECT SUM(n) FROM (SELECT n FROM a UNION ALL SELECT n FROM b) t",
        "SELECT SUM(a.n + b.n) FROM a JOIN (SELECT k, SUM(n) AS n FROM b GROUP BY k) b ON a.k = b.k",
        "SELECT SUM(n) + (SELECT SUM(n) FROM b) FROM a WHERE MATCH('money')",
    ]

    def __init__(self, directory, seed, durability):
        self.db, self.dice = open_database(directory, durability=durability), random.Random(seed)
        self.file = directory / f"{seed}.parquet"
        self.nothing = directory / "nothing.csv"
        self.answers, self.conflicts = Counter(), Counter()

    def plain(self, table):
        return scalar(self.db, f"SELECT SUM(n) FROM {table}")

    def searched(self, table):
        return scalar(self.db, f"SELECT SUM(n) FROM {table} WHERE MATCH('money')")

    def nearest(self, table):
        self.db.use_table(table)
        return scalar(self.db, "SELECT SUM(n) FROM topk_distance(v, [1, 2], 1000000, 'l2')")

    def exported(self, table):
        self.db.execute(f"COPY {table} TO '{self.file}'")
        return scalar(self.db, f"SELECT SUM(n) FROM '{self.file}'")

    def write_nothing(self, table):
        """Writes that change no total."""
        row = "-1, 0, 'money', '[1, 2]'"
        self.db.execute(
            self.dice.choice(
                [
                    f"INSERT INTO {table} VALUES ({row})",
                    f"INSERT INTO {table} SELECT -1 AS k, 0 AS n, s, v FROM a WHERE k = 1",
                    f"COPY {table} FROM '{self.nothing}'",
                    f"DELETE FROM {table} WHERE k = -1",
                ]
            )
        )

    def ask(self):
        ways = [self.plain, self.searched, self.nearest, self.exported]
        if self.dice.random() < 0.3:
            assert scalar(self.db, self.dice.choice(self.ONE_STATEMENT)) == 2000
        if self.dice.random() < 0.2:
            self.write_nothing(self.dice.choice("ab"))
        used = []
        only_reads = self.dice.random() < 0.3
        self.db.execute("BEGIN READ ONLY" if only_reads else "BEGIN")
        try:
            total = 0
            for table in self.dice.sample("ab", 2):
                if not only_reads and self.dice.random() < 0.3:
                    self.write_nothing(table)
                used.append(self.dice.choice(ways))
                total += used[-1](table)
            assert total == 2000, used
            self.db.execute("COMMIT")
            self.answers.update(way.__name__ for way in used)
        except RuntimeError as error:
            assert "conflict" in str(error), error
            self.conflicts[used[-1].__name__] += 1
            with contextlib.suppress(RuntimeError):
                self.db.execute("ROLLBACK")


@pytest.mark.parametrize("durability", ["fast", "safe", "max"])
def test_money_moves_between_tables_under_kills(quick_path, durability, seconds=6):
    """Every answer is the right total or a conflict, and no acknowledged receipt is lost."""
    db = open_database(quick_path, durability=durability)
    for table in "ab":
        db.execute(f"CREATE TABLE {table} (k BIGINT, n BIGINT, s TEXT, v FLOAT32_VECTOR)")
        db.execute(f"INSERT INTO {table} VALUES " + ", ".join(f"({k}, 100, 'money', '[1, 2]')" for k in range(10)))
        db.execute(f"CREATE FTS INDEX ON {table} (s)")
    db.execute("CREATE TABLE receipts (who BIGINT, number BIGINT, amount BIGINT)")
    (quick_path / "nothing.csv").write_text('k,n,s,v\n-1,0,money,"[1, 2]"\n')

    stop, auditors = threading.Event(), [Auditor(quick_path, seed, durability) for seed in range(3)]

    def audit(auditor):
        while not stop.is_set():
            auditor.ask()

    dice, seeds, acknowledged = random.Random(1), iter(range(100000)), {}
    with ThreadPoolExecutor() as pool:
        audits = [pool.submit(audit, auditor) for auditor in auditors]
        deadline = time.monotonic() + seconds
        try:
            while time.monotonic() < deadline and not any(done.done() for done in audits):
                movers = {
                    seed: start_python(MOVER, quick_path, durability, seed) for seed in [next(seeds), next(seeds)]
                }
                first = [mover.stdout.readline() for mover in movers.values()]
                assert all(first)
                time.sleep(dice.random() / 2)
                for seed, mover in movers.items():
                    mover.send_signal(signal.SIGKILL)
                    acknowledged[seed] = 1 + len(mover.communicate()[0].splitlines())
        finally:
            stop.set()
        for done in audits:
            done.result()
    answers = sum((auditor.answers for auditor in auditors), Counter())
    assert set(answers) == {"plain", "searched", "nearest", "exported"}
    stored = dict(rows(db, "SELECT who, COUNT(*) FROM receipts GROUP BY who"))
    for seed, count in acknowledged.items():
        assert stored.get(seed, 0) in (count, count + 1)
    moved = scalar(db, "SELECT SUM(amount) FROM receipts")
    assert rows(db, "SELECT SUM(n) FROM a UNION ALL SELECT SUM(n) FROM b") == [(1000 - moved,), (1000 + moved,)]


def test_a_join_sees_no_half_of_another_threads_commit(db, tmp_path):
    db.execute(
        "CREATE TABLE a (n BIGINT); CREATE TABLE b (n BIGINT); INSERT INTO a VALUES (0); INSERT INTO b VALUES (0)"
    )
    db.execute("CREATE VIEW both AS SELECT a.n + b.n AS total FROM a CROSS JOIN b")

    def move():
        mover = open_database(tmp_path)
        for n in range(400):
            mover.execute(f"BEGIN; UPDATE a SET n = {n}; UPDATE b SET n = {-n}; COMMIT")

    with ThreadPoolExecutor() as pool:
        moves = pool.submit(move)
        while not moves.done():
            assert scalar(db, "SELECT a.n + b.n FROM a CROSS JOIN b") == 0
            assert scalar(db, "SELECT total FROM both") == 0
        moves.result()


@pytest.mark.parametrize("is_dead", [lambda *_: contextlib.nullcontext(), still_locked], ids=["dead", "dying"])
def test_a_parent_stays_under_the_child_that_a_killed_writer_has_logged(is_dead, quick_path):
    db = open_database(quick_path, durability="safe")
    db.execute(
        "CREATE TABLE p (k BIGINT PRIMARY KEY); CREATE TABLE c (k BIGINT REFERENCES p (k)); INSERT INTO p VALUES (1)"
    )
    db.execute("INSERT INTO c VALUES (1); DELETE FROM c")
    for number in range(100):
        if not run_killed(number, quick_path, "safe", sql("INSERT INTO c VALUES (1), (1)")):
            break
        try:
            with is_dead(quick_path, "c"):
                db.execute("DELETE FROM p")
            assert rows(db, "SELECT * FROM c") == []
            db.execute("INSERT INTO p VALUES (1)")
        except RuntimeError as error:
            assert "FOREIGN KEY" in str(error)
            db.execute("DELETE FROM c")
    assert number > 3


@pytest.mark.parametrize("read", ["SELECT * FROM t", "BEGIN; SELECT * FROM t"])
def test_a_drop_waits_for_no_killed_writer(read, quick_path):
    for number in range(100):
        db = open_database(quick_path)
        db.create_table("t")  # without columns, so that only the table itself can tell of foreign keys
        db.use_table("t")
        db.store_batch([{"n": 1}])
        db.execute(read)
        was_killed = run_killed(number, quick_path, "safe", sql("UPDATE t SET n = 2"))
        with still_locked(quick_path, "t"):
            try:
                db.execute("DROP TABLE t")
            except RuntimeError as error:
                assert "conflict" in str(error)
                db.execute("ROLLBACK; DROP TABLE t")
        if not was_killed:
            break
    assert number > 3


# After a power cut, the lock file may not tell of the write.
@pytest.mark.parametrize("damaged", ["t.corv.lock", "t.corv"])
def test_a_damaged_table_can_be_dropped_behind_a_killed_commit(damaged, quick_path):
    for number in range(100):
        db = open_database(quick_path)
        for table in "tu":
            db.create_table(table)
            db.use_table(table)
            db.store({"n": 1})
        db.close()
        was_killed = run_killed(
            number, quick_path, "safe", sql("BEGIN; UPDATE t SET n = 2; UPDATE u SET n = 2; COMMIT")
        )
        (quick_path / damaged).write_bytes(bytes(24))
        db.execute("DROP TABLE t; DROP TABLE u")
        if not was_killed:
            break
    assert number > 3


def test_a_drop_replays_no_log(db, tmp_path):
    """That may take long, and more memory than there is."""
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    assert run_killed(4, tmp_path, "safe", sql("UPDATE t SET n = 2"))
    testing.begin_trace()
    try:
        db.execute("DROP TABLE t")
    finally:
        changes = testing.take_trace()
    assert {kind for kind, path, *_ in changes if "/t.corv" in path} == {"remove"}


def test_a_drop_on_a_full_disk_loses_no_row_that_others_have_added(quick_path):
    db = open_database(quick_path)
    for number in range(100):
        db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1); BEGIN; SELECT * FROM t")
        assert not run_killed(100, quick_path, "fast", sql("INSERT INTO t VALUES (2)"))
        was_killed = run_killed(number, quick_path, "fast", sql("UPDATE t SET n = 3"))
        testing.fail_at(0, True)
        try:
            with pytest.raises(RuntimeError, match="conflict"):
                db.execute("DROP TABLE t")
        finally:
            testing.end_faults()
        db.execute("ROLLBACK; DROP TABLE t")
        if not was_killed:
            break
    assert number > 3


def test_processes_that_change_other_columns_of_one_row_conflict(db, tmp_path):
    db.execute("CREATE TABLE t (a BIGINT, b BIGINT); INSERT INTO t VALUES (1, 1); BEGIN; UPDATE t SET a = 2")
    run_python("import sys, support; support.open_database(sys.argv[1]).execute('UPDATE t SET b = 2')", tmp_path)
    with pytest.raises(RuntimeError, match=r"not_committed.*Write-write conflict"):
        db.execute("COMMIT")


def test_a_commit_misses_a_table_that_another_process_has_made_anew(db, tmp_path):
    make = "CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1), (2)"
    db.execute(make + "; BEGIN; UPDATE t SET n = 5 WHERE n = 1")
    run_python(
        "import sys, support; support.open_database(sys.argv[1]).execute('DROP TABLE t; ' + sys.argv[2])",
        tmp_path,
        make,
    )
    with pytest.raises(RuntimeError, match=r"not_committed.*does not exist"):
        db.execute("COMMIT")
    assert rows(db, "SELECT n FROM t") == [(1,), (2,)]


def test_a_forked_child_has_no_transaction(db, tmp_path):
    db.execute("CREATE TABLE t (n BIGINT); BEGIN; INSERT INTO t VALUES (1)")
    if (child := os.fork()) == 0:
        try:
            with pytest.raises(RuntimeError, match="not found"):
                db.execute("COMMIT")
            db.execute("BEGIN; INSERT INTO t VALUES (2); COMMIT")
            os._exit(0)
        finally:
            os._exit(1)
    assert os.waitpid(child, 0)[1] == 0
    db.execute("COMMIT")
    assert sorted(rows(db, "SELECT n FROM t")) == [(1,), (2,)]


@pytest.mark.parametrize(
    "statement",
    ["TRUNCATE TABLE t", "DROP TABLE t", "CREATE TABLE u (n BIGINT)", "ALTER TABLE t ADD COLUMN m BIGINT",
     "CREATE VIEW v AS SELECT 1 AS n", "INSERT INTO t VALUES (1)", "INSERT OVERWRITE TABLE u SELECT n FROM t WHERE n > 9"],
)  # fmt: skip
def test_a_read_only_transaction_changes_nothing(db, statement):
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (7); BEGIN READ ONLY")
    with pytest.raises(RuntimeError, match="Cannot write in a read-only transaction"):
        db.execute(statement)
    db.execute("ROLLBACK")
    assert (db.list_tables(), rows(db, "SELECT n FROM t")) == (["t"], [(7,)])


BUSY = """
    import sys, support
    db = support.open_database(sys.argv[1])
    db.use_table("t")
    print("ready", flush=True)
    n = 0
    while n := n + 1:
        db.execute(f"BEGIN; UPDATE t SET n = {n} WHERE k = 1; UPDATE u SET n = {n}; COMMIT")
"""


def test_others_get_their_turn_beside_a_process_that_commits_without_pause(db, tmp_path):
    db.execute("CREATE TABLE t (k BIGINT, n BIGINT); CREATE TABLE u (n BIGINT)")
    db.execute("INSERT INTO t VALUES (1, 0); INSERT INTO u VALUES (0)")
    busy = start_python(BUSY, tmp_path)
    try:
        assert busy.stdout.readline() == "ready\n"
        db.use_table("t")
        for work in [lambda: db.store({"k": 0}), lambda: rows(db, "SELECT SUM(t.n) FROM t JOIN u ON t.n = u.n")] * 10:
            before = scalar(db, "SELECT n FROM u")
            work()
            assert scalar(db, "SELECT n FROM u") - before < 500  # most often it waits for fewer than ten
            time.sleep(0.02)
    finally:
        busy.kill()
        busy.communicate()


def test_a_process_may_end_while_a_daemon_thread_is_inside_a_method(tmp_path):
    ends = """
        import sys, threading, time, support
        db = support.open_database(sys.argv[1])
        db.create_table("t")
        def store():
            while True:
                db.store_batch([{"n": 1}] * 2000)
        for _ in range(3):
            threading.Thread(target=store, daemon=True).start()
        time.sleep(0.2)
    """
    for number in range(5):
        run_python(ends, tmp_path / str(number))


@pytest.mark.parametrize(
    "write",
    [
        lambda db: db.store({"n": 2}),
        lambda db: db.execute("INSERT INTO t VALUES (2), (3)"),
        lambda db: db.execute("UPDATE t SET n = 2 WHERE n = 1"),
        lambda db: db.execute("BEGIN; UPDATE t SET n = 2; INSERT INTO u VALUES (2); COMMIT"),
    ],
)
@pytest.mark.parametrize("is_first", [True, False])
def test_a_write_at_max_saves_what_it_builds_on(write, is_first, quick_path):
    start, place = quick_path / "start", quick_path / "run"
    start.mkdir()
    db = open_database(start)
    db.execute("CREATE TABLE t (n BIGINT); CREATE TABLE u (n BIGINT)")
    db.close()
    shutil.copytree(start, place)
    testing.begin_trace()
    try:
        careless, careful = open_database(place), open_database(place, durability="max")
        if not is_first:
            careful.execute("INSERT INTO t VALUES (7); INSERT INTO t VALUES (8); UPDATE t SET n = 9 WHERE n = 8")
        careless.execute("INSERT INTO t VALUES (0); INSERT INTO t VALUES (1)")
        careful.use_table("t")
        write(careful)
    finally:
        changes = testing.take_trace()
    before = rows(careful, "SELECT n FROM t")
    careful.close()
    disk = Disk(start, place, has_journal=False)
    for change in changes:
        disk.apply(*change)
    disk.cut_power(lambda: False)
    assert rows(open_database(place), "SELECT n FROM t") == before


def test_an_unlogged_share_is_never_called_undone(quick_path):
    """The share of a table that the log can't hold shows before the decision. Indexes follow what has happened."""
    start, place = quick_path / "start", quick_path / "run"
    start.mkdir()
    db = open_database(start)
    db.execute(
        "CREATE TABLE a (n BIGINT); CREATE TABLE b (n BIGINT, v INT8_VECTOR); INSERT INTO a VALUES (1); INSERT INTO b VALUES (1, [1, 2])"
    )
    db.close()
    for number in range(100):
        shutil.rmtree(place, ignore_errors=True)
        shutil.copytree(start, place)
        db = open_database(place)
        db.execute("CREATE UNIQUE INDEX by_n ON a (n)")
        testing.fail_at(number)
        try:
            db.execute("BEGIN; UPDATE a SET n = 2; INSERT INTO b VALUES (2, [3, 4]); COMMIT")
            error = ""
        except (OSError, RuntimeError) as caught:
            error = str(caught)
        finally:
            was_reached = testing.end_faults()
        with pytest.raises((OSError, RuntimeError), match="Duplicate key"):
            db.execute("INSERT INTO a SELECT n FROM a")
        db.close()
        if "not_committed" in error:
            assert scalar(db, "SELECT n FROM a") == scalar(db, "SELECT COUNT(*) FROM b") == 1, number
        db.close()
        if not was_reached:
            break
    assert number > 10
