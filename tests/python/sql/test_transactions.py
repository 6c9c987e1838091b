"""What transactions of several connections see of each other."""

import os
import random
from concurrent.futures import ThreadPoolExecutor
from contextlib import suppress
from pathlib import Path

import pytest
from corvane import CorvStorage
from support import SANITIZED, Elsewhere, open_database, open_memory_database, rows, run_python, scalar, seeds

# What a transaction has done to a table holds through its own definitions.
RENAME_TWICE = "ALTER TABLE t RENAME COLUMN k TO id; ALTER TABLE t RENAME COLUMN id TO k"


@pytest.fixture
def other(db, tmp_path):
    db.execute("CREATE TABLE t (k BIGINT PRIMARY KEY AUTOINCREMENT, n BIGINT, s TEXT)")
    db.execute("INSERT INTO t (n) VALUES (10), (20), (30)")
    return open_database(tmp_path)


@pytest.mark.parametrize(
    "write", ["UPDATE t SET n = 0", "BEGIN; DELETE FROM t; COMMIT", "TRUNCATE TABLE t", "ALTER TABLE t DROP COLUMN n"]
)
def test_a_transaction_sees_the_state_at_begin_of_a_table_that_it_has_not_used_yet(db, other, write):
    db.execute("BEGIN READ ONLY")
    other.execute(write)
    assert scalar(db, "SELECT SUM(n) FROM t") == 60


def test_the_first_to_commit_a_row_wins(db, other):
    [[winner]], [[loser]] = db.execute("BEGIN")["rows"], other.execute("BEGIN")["rows"]
    db.execute("UPDATE t SET n = 1 WHERE k = 2")
    other.execute("INSERT INTO t (n) VALUES (40); UPDATE default.t SET s = 'x' WHERE k >= 2")
    assert scalar(other, "SELECT n FROM t WHERE k = 2") == 20
    db.execute("COMMIT")
    with pytest.raises(RuntimeError) as failure:
        other.execute("COMMIT")
    assert str(failure.value).endswith(
        f"commit_outcome=not_committed txn_id={loser}: Write-write conflict: row 2 in table 't' was also written by "
        f"txn {winner}; retry requires a new transaction and resolving the cause"
    )
    assert rows(other, "SELECT n, s FROM t") == [(10, None), (1, None), (30, None)]


@pytest.mark.parametrize(
    ("ours", "theirs", "conflicts"),
    [
        ("UPDATE t SET n = 1 WHERE k = 1", "UPDATE t SET n = 2 WHERE k = 1", True),
        ("UPDATE t SET n = 1 WHERE k = 1", "DELETE FROM t WHERE k = 1", True),
        ("DELETE FROM t WHERE k = 1", "UPDATE t SET s = 'x' WHERE k = 1", True),
        ("UPDATE t SET n = 1 WHERE k = 1", "UPDATE t SET n = 2 WHERE k = 2", False),
        ("UPDATE t SET n = 1 WHERE k = 1", "ALTER TABLE t DROP COLUMN s", False),
    ],
)
def test_a_cell_that_another_process_has_changed_is_a_conflict(db, other, tmp_path, ours, theirs, conflicts):
    db.execute(f"BEGIN; {ours}")
    run_python("import sys, support; support.open_database(sys.argv[1]).execute(sys.argv[2])", tmp_path, theirs)
    if conflicts:
        with pytest.raises(RuntimeError, match=r"not_committed.*conflict: row 1 "):
            db.execute("COMMIT")
    else:
        db.execute("COMMIT")
    assert (rows(db, "SELECT n FROM t WHERE k = 1") == [(1,)]) != conflicts


def test_only_a_later_commit_over_several_tables_is_a_read_conflict(db, other, tmp_path):
    def elsewhere(sql):
        run_python("import sys, support; support.open_database(sys.argv[1]).execute(sys.argv[2])", tmp_path, sql)

    db.execute("CREATE TABLE u (n BIGINT); INSERT INTO u VALUES (1)")
    assert scalar(db, "SELECT COUNT(*) FROM t") + scalar(db, "SELECT COUNT(*) FROM u") == 4
    elsewhere(
        "CREATE TABLE v (n BIGINT); BEGIN; UPDATE t SET n = 0; UPDATE u SET n = 0; INSERT INTO v VALUES (0); COMMIT"
    )
    db.execute("BEGIN")
    assert scalar(db, "SELECT SUM(n) FROM t") == scalar(db, "SELECT SUM(n) FROM u") == 0
    elsewhere("DROP TABLE t; CREATE TABLE t (n BIGINT)")
    assert scalar(db, "SELECT SUM(n) FROM v") == 0
    db.execute("ROLLBACK; BEGIN")
    assert scalar(db, "SELECT COUNT(*) FROM t") == 0
    elsewhere("CREATE TABLE w (n BIGINT); BEGIN; INSERT INTO t VALUES (1); INSERT INTO w VALUES (1); COMMIT")
    with pytest.raises(RuntimeError, match="Read-write conflict: table 't'"):
        db.execute("SELECT * FROM w")
    db.execute("ROLLBACK")


def test_blobs_and_first_vectors_pass_through_a_transaction(db):
    db.execute("CREATE TABLE files (k BIGINT, content BLOB, v FLOAT32_VECTOR)")
    db.store({"k": 1, "content": (large := bytes(range(256)) * 2000)})
    db.execute("BEGIN; INSERT INTO files (k, content) SELECT 2, content FROM files; UPDATE files SET v = [1, 2]")
    for end in ["SELECT 1", "COMMIT"]:
        db.execute(end)
        assert rows(db, "SELECT k, content, v FROM files") == [(1, large, [1, 2]), (2, large, [1, 2])]


@pytest.mark.parametrize(
    ("insert", "error"),
    [
        ("INSERT INTO t (k, n) VALUES (9, 1) ON CONFLICT (k) DO UPDATE SET n = 1", "Write-write conflict"),
        ("INSERT INTO t (k, n) VALUES (9, 1)", "PRIMARY KEY constraint violated"),
    ],
)
def test_a_key_that_another_inserts_before_the_commit(db, other, insert, error):
    db.execute(f"BEGIN; {insert}; {RENAME_TWICE}")
    other.execute("INSERT INTO t (k, n) VALUES (9, 2)")
    with pytest.raises(RuntimeError, match=error):
        db.execute("COMMIT")
    if "ON CONFLICT" in insert:
        db.execute(f"BEGIN; {insert}; COMMIT")
        assert scalar(db, "SELECT n FROM t WHERE k = 9") == 1


@pytest.mark.parametrize(
    "definition", ["SELECT 1", "ALTER TABLE t ADD COLUMN later BIGINT", "ALTER TABLE t RENAME COLUMN n TO m"]
)
def test_a_new_key_of_a_column_that_may_repeat_others(db, other, definition):
    db.execute("BEGIN; INSERT INTO t (n) VALUES (10); INSERT INTO t (n) VALUES (9) ON CONFLICT (n) DO NOTHING")
    other.execute("INSERT INTO t (n) VALUES (9)")
    db.execute(definition)
    with pytest.raises(RuntimeError, match="Write-write conflict: a new key in column 'n'"):
        db.execute("COMMIT")


def test_inserts_never_conflict(db, other):
    db.execute("BEGIN; INSERT INTO t (n) VALUES (40), (41); UPDATE t SET s = 'own' WHERE _id = 5")
    db.execute(RENAME_TWICE)
    other.execute("BEGIN; INSERT INTO t (n) VALUES (50); COMMIT; ALTER TABLE t ADD COLUMN later BIGINT")
    db.execute("COMMIT")
    stored = rows(db, "SELECT _id, k, n, s FROM t WHERE k > 3 ORDER BY k")
    assert stored == [(4, 4, 40, None), (5, 5, 41, "own"), (6, 6, 50, None)]


def test_a_column_that_the_transaction_drops_itself(db, other):
    """As migrations do that fill a new column from an old one. What they have written there goes with it."""
    db.execute("BEGIN; CREATE TABLE u AS SELECT k, n, s FROM t; INSERT INTO u (k, n, s) VALUES (4, 40, 'new')")
    db.execute("UPDATE u SET n = 30, s = 'gone' WHERE k = 3; UPDATE u SET s = 'gone' WHERE k = 1")
    db.execute("SAVEPOINT kept; UPDATE u SET s = 'gone', n = 0")
    db.execute("ALTER TABLE u DROP COLUMN s; ROLLBACK TO SAVEPOINT kept")
    db.execute("INSERT INTO u VALUES (5, 50); SAVEPOINT more; DELETE FROM u; ROLLBACK TO SAVEPOINT more")
    other.execute("UPDATE u SET n = 11 WHERE k = 1")
    changed = [(20,), (30,), (40,), (50,)]
    assert rows(db, "SELECT n FROM u WHERE k > 1 ORDER BY k") == changed
    db.execute("COMMIT")
    assert rows(db, "SELECT n FROM u ORDER BY k") == [(11,), *changed]


COPY = "BEGIN; CREATE TABLE copy (n BIGINT); INSERT INTO copy SELECT n FROM t"
COPIED_AND_LOST = [
    (COPY, "DROP TABLE t", "SELECT n FROM copy"),
    (f"{COPY}; {RENAME_TWICE}", "TRUNCATE TABLE t", "SELECT n FROM copy"),
    ("BEGIN; ALTER TABLE t ADD COLUMN m BIGINT; UPDATE t SET m = n", "ALTER TABLE t DROP COLUMN n", "SELECT m FROM t"),
]


@pytest.mark.parametrize(("copy", "lose", "read"), COPIED_AND_LOST)
@pytest.mark.parametrize(
    "write", ["SELECT 1", "UPDATE t SET n = 21 WHERE k = 2", "INSERT INTO t (n) VALUES (40)", "DELETE FROM t"]
)
def test_values_that_were_copied_outlive_their_table(db, other, tmp_path, copy, lose, read, write):
    db.execute(copy)
    run_python("import sys, support; support.open_database(sys.argv[1]).execute(sys.argv[2])", tmp_path, write)
    if write == "SELECT 1":
        db.execute(f"{lose}; ROLLBACK")
        assert rows(other, read) == [(10,), (20,), (30,)]
    else:
        present = rows(other, "SELECT n FROM t")
        with pytest.raises(RuntimeError, match="conflict"):
            db.execute(lose)
        db.execute("ROLLBACK")
        assert rows(other, "SELECT n FROM t") == present


@pytest.mark.parametrize(
    ("changes", "read", "stored"),
    [
        (
            "ALTER TABLE t ADD COLUMN m BIGINT; UPDATE t SET m = 2 WHERE n = 20; ALTER TABLE t RENAME COLUMN n TO old; "
            "ALTER TABLE t DROP COLUMN old",
            "SELECT m FROM t",
            [(None,), (2,), (None,)],
        ),
        ("UPDATE t SET n = 0 WHERE k IN (SELECT k FROM v); DROP TABLE u", "SELECT n FROM t", [(0,), (20,), (30,)]),
        ("DELETE FROM t WHERE MATCH('fox'); ALTER TABLE t DROP COLUMN s", "SELECT k FROM t", [(1,), (3,)]),
    ],
)
def test_what_conditions_have_asked_outlives_its_column_or_table(db, other, changes, read, stored):
    db.execute("CREATE TABLE u (k BIGINT); INSERT INTO u VALUES (1); CREATE VIEW v AS SELECT * FROM u")
    db.execute("UPDATE t SET s = 'red fox' WHERE k = 2; CREATE FTS INDEX ON t (s)")
    db.execute(f"BEGIN; {changes}; ROLLBACK")
    assert rows(other, read) == stored


@pytest.mark.parametrize(
    ("meanwhile", "lose"),
    [
        ("ALTER TABLE t ADD COLUMN later BIGINT; SELECT * FROM t", "DROP TABLE t"),
        ("ALTER TABLE t RENAME COLUMN n TO old", "ALTER TABLE t DROP COLUMN old"),
    ],
)
def test_what_others_write_to_a_copied_table_stays_though_it_was_changed_since(db, other, meanwhile, lose):
    db.execute(COPY)
    other.execute("UPDATE t SET n = 21 WHERE k = 2")
    db.execute(meanwhile)
    with pytest.raises(RuntimeError, match="conflict"):
        db.execute(lose)
    assert 21 in rows(other, "SELECT * FROM t")[1]


def test_a_table_that_the_transaction_itself_has_changed_and_altered_goes(db, other):
    db.execute(
        "BEGIN; ALTER TABLE t ADD COLUMN m BIGINT; UPDATE t SET m = n WHERE n > 10; INSERT INTO t (m) VALUES (40)"
    )
    db.execute("ALTER TABLE t DROP COLUMN n; ALTER TABLE t RENAME COLUMN m TO n; CREATE TABLE copy AS SELECT n FROM t")
    db.execute("DROP TABLE t; COMMIT")
    assert rows(other, "SELECT n FROM copy") == [(None,), (20,), (30,), (40,)]


def test_upkeep_by_another_is_no_conflict(db, other):
    db.execute("UPDATE t SET n = 11 WHERE k = 1")
    db.execute(COPY)
    other.execute("REINDEX t")
    db.execute("DROP TABLE t; COMMIT")
    assert rows(other, "SELECT n FROM copy") == [(11,), (20,), (30,)]


def test_rows_that_another_process_saves_only_now_are_no_upkeep(db, other, tmp_path):
    db.execute("CREATE TABLE u (n BIGINT); INSERT INTO u VALUES (1)")
    elsewhere = Elsewhere(tmp_path)
    elsewhere.use_table("u")
    assert elsewhere.store_one_memtable({"n": 2})
    db.execute("BEGIN; CREATE TABLE copy (n BIGINT); INSERT INTO copy SELECT n FROM u")
    elsewhere.execute("REINDEX u")
    with pytest.raises(RuntimeError, match="conflict"):
        db.execute("DROP TABLE u")
    assert rows(other, "SELECT n FROM u") == [(1,), (2,)]


def test_a_table_that_can_no_longer_be_read_stays_while_its_copy_waits(db, other, tmp_path):
    db.execute(COPY)
    with open(tmp_path / "t.corv", "r+b") as file:
        file.write(bytes(8))
    with pytest.raises(RuntimeError, match="Invalid file magic"):
        db.execute("DROP TABLE t")
    db.execute("COMMIT; DROP TABLE t")
    assert rows(other, "SELECT n FROM copy") == [(10,), (20,), (30,)]


@pytest.mark.parametrize(
    "statements",
    [
        "UPDATE t SET n = 0; DROP TABLE u",
        "CREATE TEMP TABLE own AS SELECT n FROM t; ALTER TABLE own ADD COLUMN m BIGINT; "
        "UPDATE t SET n = 0; SELECT * FROM own; DROP TABLE own",
        "INSERT INTO t (n) SELECT n FROM u; ALTER TABLE u DROP COLUMN missing",
        "INSERT INTO t (n) SELECT n FROM u; ALTER TABLE u DROP COLUMN v",  # on which another depends
        "CREATE TABLE child (k BIGINT REFERENCES u(k)); INSERT INTO t (n) SELECT n FROM u; DROP TABLE u",
    ],
)
def test_changes_that_are_no_copies_are_rolled_back(db, other, statements):
    db.execute("CREATE TABLE u (k BIGINT, n BIGINT, v FLOAT32_VECTOR); INSERT INTO u (k, n) VALUES (1, 1)")
    db.use_table("u")
    db.create_quantized_column("v", "half", "float16")
    with suppress(RuntimeError):
        db.execute(f"BEGIN; {statements}")
    db.execute("ROLLBACK")
    assert rows(other, "SELECT n FROM t") == [(10,), (20,), (30,)]


@pytest.mark.parametrize(
    ("definition", "read"),
    [
        ("ALTER TABLE t ADD COLUMN m BIGINT", "SELECT SUM(n) FROM t"),
        ("UPDATE t SET s = 'x'; ALTER TABLE t DROP COLUMN s", "SELECT SUM(n) FROM t"),
        ("CREATE TABLE copy AS SELECT n FROM t", "SELECT SUM(n) FROM copy"),
        ("TRUNCATE TABLE t; INSERT INTO t (n) VALUES (60)", "SELECT SUM(n) FROM t"),
        (
            "CREATE TABLE child (n BIGINT REFERENCES t(n)); ALTER TABLE t RENAME COLUMN n TO m; "
            "ALTER TABLE child ADD COLUMN s TEXT; INSERT INTO child (n) VALUES (30), (30)",
            "SELECT SUM(n) FROM child",
        ),
    ],
)
def test_what_a_transaction_defines_fits_all_that_it_has_read(db, other, definition, read):
    db.execute("CREATE TABLE u (n BIGINT); INSERT INTO u VALUES (1); BEGIN; SELECT * FROM t; SELECT * FROM u")
    other.execute("UPDATE u SET n = 2")
    db.execute(definition)
    assert (scalar(db, read), scalar(db, "SELECT n FROM u")) == (60, 1)


def test_a_table_whose_parent_the_transaction_has_altered_counts_as_unchanged(db, other, tmp_path):
    db.execute("CREATE TABLE u (n BIGINT); CREATE TABLE child (k BIGINT REFERENCES t(k)); INSERT INTO child VALUES (1)")
    db.execute("BEGIN; ALTER TABLE t RENAME COLUMN k TO id; SELECT * FROM child")
    Elsewhere(tmp_path).execute("INSERT INTO u VALUES (1)")
    db.execute("SELECT * FROM u; DROP TABLE child; COMMIT")


def test_a_new_column_is_filled_also_where_others_have_added_rows_meanwhile(db, other, tmp_path):
    db.execute("SELECT * FROM t; BEGIN; ALTER TABLE t ADD COLUMN m BIGINT")
    Elsewhere(tmp_path).execute("INSERT INTO t (k, n) VALUES (4, 40)")
    db.execute("UPDATE t SET m = n; COMMIT")
    assert rows(db, "SELECT m FROM t ORDER BY k") == [(10,), (20,), (30,), (40,)]


def test_a_transaction_goes_on_behind_what_it_has_stored(db, other):
    db.execute("BEGIN; ALTER TABLE t ADD COLUMN m BIGINT; SAVEPOINT one; UPDATE t SET m = n; SAVEPOINT two")
    db.execute("ALTER TABLE t DROP COLUMN n; DELETE FROM t; ROLLBACK TO SAVEPOINT two; DELETE FROM t WHERE k = 1")
    with pytest.raises(RuntimeError, match="Cannot roll back to savepoint 'one': later changes were stored"):
        db.execute("ROLLBACK TO SAVEPOINT one")
    other.execute("UPDATE t SET m = 31 WHERE k = 3")
    assert rows(db, "SELECT k, m FROM t") == [(2, 20), (3, 30)]
    assert db.execute("COMMIT")["rows"] == [[4]]
    assert rows(other, "SELECT k, m FROM t") == [(2, 20), (3, 31)]


@pytest.mark.parametrize("change", ["SELECT 1", "UPDATE u SET n = 1 WHERE k = 1"])
def test_what_others_write_to_the_other_tables_stays_too(db, other, change):
    """And nobody begins again, which would store the copy twice."""
    db.execute("CREATE TABLE u (k BIGINT, n BIGINT); INSERT INTO u VALUES (1, 0), (2, 0)")
    db.execute(f"{COPY}; SELECT * FROM u; {change}")
    other.execute("UPDATE u SET n = 5 WHERE k = 2")
    db.execute("DROP TABLE t")
    assert scalar(db, "SELECT n FROM u WHERE k = 2") == 0
    assert scalar(db, "SELECT COUNT(*) FROM copy") == 3
    db.execute("UPDATE u SET n = 1 WHERE k = 2")
    with pytest.raises(RuntimeError, match="commit_outcome=unknown") as failure:
        db.execute("COMMIT")
    assert "conflict" not in str(failure.value)
    assert scalar(other, "SELECT n FROM u WHERE k = 2") == 5


def test_a_column_without_a_name(db, other):
    """As the index that pandas writes into a CSV file."""
    other.execute('ALTER TABLE t RENAME COLUMN s TO ""; BEGIN; INSERT INTO t (n, "") VALUES (40, \'kept\')')
    db.execute("ALTER TABLE t ADD COLUMN later BIGINT")
    other.execute("COMMIT; BEGIN; INSERT INTO t (n, \"\") VALUES (50, 'goes'); UPDATE t SET n = 51 WHERE n = 50")
    assert rows(db, 'SELECT "" FROM t WHERE n = 40') == [("kept",)]
    other.execute('ALTER TABLE t DROP COLUMN ""; COMMIT')
    assert rows(db, "SELECT n FROM t WHERE n > 30") == [(40,), (51,)]


def test_savepoints_among_many_inserts(db, other):
    def insert(first, end):
        for n in range(first, end):
            db.execute(f"INSERT INTO t (n) VALUES ({n})")

    db.execute("DELETE FROM t; BEGIN")
    insert(0, 300)
    db.execute("SAVEPOINT a")
    insert(300, 305)
    db.execute("ALTER TABLE t ADD COLUMN later BIGINT; SAVEPOINT b")
    insert(305, 900)
    db.execute("ROLLBACK TO SAVEPOINT b")
    assert scalar(db, "SELECT COUNT(*) FROM t") == 305
    insert(900, 910)
    db.execute("ROLLBACK TO SAVEPOINT a")
    insert(910, 1500)
    db.execute("UPDATE t SET s = 'own' WHERE n = 910; COMMIT")
    assert rows(db, "SELECT n FROM t ORDER BY _id") == [(n,) for n in [*range(300), *range(910, 1500)]]
    assert scalar(db, "SELECT n FROM t WHERE s = 'own'") == 910


@pytest.mark.skipif(SANITIZED, reason="measures memory")
@pytest.mark.sizes
@pytest.mark.parametrize("singles_before", [0, 1])
def test_many_rows_are_not_copied_when_single_ones_follow(singles_before):
    script = """
        import sys
        from support import open_memory_database

        def used():
            return int(open("/proc/self/status").read().split("RssAnon:")[1].split()[0]) >> 10

        db = open_memory_database()
        db.execute("CREATE TABLE numbers (n BIGINT)")
        db.use_table("numbers")
        db.store_columnar({"n": list(range(98_400))})  # the last batch is short
        db.execute(f"CREATE TABLE t ({', '.join(f'c{i} BIGINT' for i in range(100))})")
        db.execute("BEGIN")
        for _ in range(int(sys.argv[1])):
            db.execute("INSERT INTO t (c0) VALUES (1)")
        db.execute(f"INSERT INTO t SELECT {', '.join(f'n + {i}' for i in range(100))} FROM numbers")
        before = used()
        for _ in range(300):
            db.execute("INSERT INTO t (c0) VALUES (1)")
        print(used() - before)
    """
    assert int(run_python(script, singles_before)) < 50  # the many take 80


@pytest.mark.skipif(SANITIZED, reason="measures memory")
def test_single_rows_take_little_memory_where_many_come_between_them():
    megabytes = run_python("""
        from support import open_memory_database

        def used():
            return int(open("/proc/self/status").read().split("RssAnon:")[1].split()[0]) >> 10

        db = open_memory_database()
        db.execute("CREATE TABLE t (a INT, b INT, c INT, d INT, e INT, f INT, g INT, h INT); BEGIN")
        before = used()
        for _ in range(100):
            db.execute("INSERT INTO t (a) VALUES " + ", ".join(256 * ["(1)"]))
            for _ in range(200):
                db.execute("INSERT INTO t (a) VALUES (1)")
        print(used() - before)
    """)
    assert int(megabytes) < 40


@pytest.mark.skipif(SANITIZED, reason="measures memory")
@pytest.mark.parametrize("between", ["UPDATE t SET c1 = 2 WHERE c0 = {}", "SAVEPOINT s; RELEASE SAVEPOINT s"])
def test_new_rows_take_little_memory_whatever_comes_between_them(between):
    script = """
        import sys
        from support import open_memory_database

        def used():
            return int(open("/proc/self/status").read().split("RssAnon:")[1].split()[0]) >> 10

        db = open_memory_database()
        db.execute(f"CREATE TABLE t ({', '.join(f'c{i} BIGINT' for i in range(100))}); BEGIN")
        before = used()
        for n in range(1000):
            db.execute(f"INSERT INTO t (c0) VALUES ({n}); " + sys.argv[1].format(n))
        print(used() - before)
    """
    assert int(run_python(script, between)) < 30  # their values take 1


def test_rows_are_found_by_their_ids_in_whatever_order_they_were_committed(db, tmp_path):
    dice, sessions = random.Random(1), [open_database(tmp_path) for _ in range(5)]
    db.execute("CREATE TABLE t (n BIGINT)")
    for _ in range(30):
        for session in sessions:
            session.execute("BEGIN; INSERT INTO t VALUES " + ", ".join(["(0)"] * dice.randint(1, 9)))
        for session in dice.sample(sessions, len(sessions)):
            session.execute("COMMIT")
        db.execute(f"UPDATE t SET n = _id WHERE _id % 7 = {dice.randrange(7)}")
    stored = rows(db, "SELECT _id, n FROM t")
    assert stored != sorted(stored)
    assert all(n in (0, id) for id, n in stored)
    assert [(id, scalar(db, f"SELECT n FROM t WHERE _id = {id}")) for id, _ in stored] == stored


@pytest.mark.parametrize("drop", ["DROP TABLE u", "DROP TABLE u; CREATE TABLE u (a BIGINT)"])
def test_rows_for_a_table_that_another_has_dropped_fail_the_commit(db, other, drop):
    db.execute("CREATE TABLE u (a BIGINT); BEGIN; DELETE FROM t; INSERT INTO u VALUES (1)")
    other.execute(drop)
    with pytest.raises(RuntimeError, match=r"not_committed.*does not exist"):
        db.execute("COMMIT")
    assert scalar(db, "SELECT COUNT(*) FROM t") == 3


def test_an_overwrite_makes_a_table_anew_that_another_has_dropped(db, other):
    db.execute("BEGIN; SELECT * FROM t")
    other.execute("DROP TABLE t")
    db.execute("INSERT OVERWRITE TABLE t SELECT 7 AS a; COMMIT")
    assert rows(db, "SELECT * FROM t") == [(1, 7)]


def test_readers_find_the_same_total_while_amounts_move_between_tables(db, tmp_path):
    for table in "ab":
        db.execute(
            f"CREATE TABLE {table} (k BIGINT PRIMARY KEY, n BIGINT); INSERT INTO {table} VALUES (0, 50), (1, 50)"
        )

    def move(seed):
        mover, rng, moved = open_database(tmp_path), random.Random(seed), 0
        while moved < 150:
            mover.execute("BEGIN")
            for table, amount in [("a", -3), ("b", 3)]:
                k = rng.randrange(2)
                n = scalar(mover, f"SELECT n FROM {table} WHERE k = {k}")
                mover.execute(f"UPDATE {table} SET n = {n + amount} WHERE k = {k}")
            try:
                mover.execute("COMMIT")
                moved += 1
            except RuntimeError as error:
                assert "Write-write conflict" in str(error)

    both = "SELECT n FROM a UNION ALL SELECT n FROM b"
    with ThreadPoolExecutor() as pool:
        movers = [pool.submit(move, seed) for seed in range(2)]
        while not all(mover.done() for mover in movers):
            db.execute("BEGIN")
            first = rows(db, both)
            assert sum(n for (n,) in first) == 200
            db.execute("INSERT INTO b VALUES (2, 1)")
            assert rows(db, both) == [*first, (1,)]
            db.execute("ROLLBACK")
        for mover in movers:
            mover.result()
    assert scalar(db, "SELECT SUM(n) FROM b") == 100 + 2 * 150 * 3


@pytest.mark.parametrize(
    "change", ["TRUNCATE TABLE t", "ALTER TABLE t DROP COLUMN s", "DROP TABLE t; CREATE TABLE t (other TEXT)"]
)
def test_a_reader_keeps_its_rows_when_the_table_file_goes(db, tmp_path, change):
    db.create_table("t")
    db.store_columnar({"n": list(range(200_000)), "s": ["text"] * 200_000})
    db.execute("BEGIN; SELECT n FROM t LIMIT 1")
    open_database(tmp_path).execute(change)
    assert rows(db, "SELECT MAX(n), COUNT(s) FROM t") == [(199_999, 200_000)]


def test_a_transaction_deletes_its_own_new_row_alone(db, tmp_path):
    db.execute("CREATE TABLE t (n BIGINT); BEGIN; INSERT INTO t VALUES (1); INSERT INTO t VALUES (2)")
    open_database(tmp_path).execute("INSERT INTO t VALUES (3), (4)")
    db.execute("DELETE FROM t WHERE n = 1; COMMIT")
    assert sorted(rows(db, "SELECT n FROM t")) == [(2,), (3,), (4,)]


def test_a_number_of_an_open_transaction_is_given_to_no_other_process(db, other, tmp_path):
    elsewhere = Elsewhere(tmp_path)
    db.execute("BEGIN; INSERT INTO t (n) VALUES (1)")
    elsewhere.execute("BEGIN; INSERT INTO t (n) VALUES (2), (2)")
    other.execute("INSERT INTO t (k, n) VALUES (-1, 0)")  # whose later id hides those that are reserved
    elsewhere.execute("COMMIT")
    db.execute("COMMIT")
    elsewhere.execute("BEGIN; INSERT INTO t (n) VALUES (0)")
    elsewhere.execute("ROLLBACK")
    other.execute("INSERT INTO t (n) VALUES (3)")
    assert rows(db, "SELECT k, n FROM t WHERE n < 10 ORDER BY k") == [(-1, 0), (4, 1), (5, 2), (6, 2), (7, 3)]


def test_transactions_that_insert_in_turn_hold_one_lock_each_for_their_numbers(db, other, tmp_path):
    for session in (db, other):
        session.execute("BEGIN")
    for _ in range(20):
        for session in (db, other):
            session.execute("INSERT INTO t (n) VALUES (0)")
    file = f":{(tmp_path / 't.corv.lock').stat().st_ino} "
    # While other processes take locks, the system may list one repeatedly, or leave it out.
    locks = {line.partition(":")[2] for line in Path("/proc/locks").read_text().splitlines() if file in line}
    assert len(locks) <= 2
    Elsewhere(tmp_path).execute("INSERT INTO t (n) VALUES (1)")
    other.execute("COMMIT")
    db.execute("COMMIT")
    assert sorted(rows(db, "SELECT k, n FROM t WHERE n < 10")) == [(k, int(k == 44)) for k in range(4, 45)]


def test_a_great_number_in_one_column_moves_no_other(db, tmp_path):
    db.execute("CREATE TABLE t (a BIGINT AUTOINCREMENT, b BIGINT AUTOINCREMENT, n BIGINT)")
    db.execute("BEGIN; INSERT INTO t (n) VALUES (1); INSERT INTO t (a, n) VALUES (1000000000000, 2)")
    db.execute("INSERT INTO t (n) VALUES (3)")
    open_database(tmp_path).execute("INSERT INTO t (n) VALUES (4)")
    db.execute("COMMIT")
    assert rows(db, "SELECT b FROM t ORDER BY n") == [(1,), (2,), (3,), (4,)]


def test_a_column_that_keeps_its_name_keeps_its_numbers(tmp_path):
    db, other = (CorvStorage(f"corvane_memory:{tmp_path}/main") for _ in range(2))
    db.execute("CREATE TABLE t (k BIGINT AUTOINCREMENT, n BIGINT); BEGIN; INSERT INTO t (n) VALUES (1)")
    db.execute("ALTER TABLE t RENAME COLUMN k TO k")
    other.execute("INSERT INTO t (n) VALUES (2)")
    db.execute("COMMIT")
    assert rows(db, "SELECT k FROM t ORDER BY n") == [(1,), (2,)]


def test_autoincrement_follows_a_changed_number(db):
    db.execute("CREATE TABLE t (id BIGINT PRIMARY KEY AUTOINCREMENT, n BIGINT); INSERT INTO t (n) VALUES (1)")
    db.execute("BEGIN; UPDATE t SET id = 7 WHERE n = 1; INSERT INTO t (n) VALUES (2); COMMIT")
    assert rows(db, "SELECT id, n FROM t") == [(7, 1), (8, 2)]


@pytest.mark.parametrize("seed", seeds(6))
def test_autoincrement_goes_on_from_the_greatest_number(tmp_path, seed):
    dice = random.Random(seed)
    db = open_memory_database() if seed % 2 else open_database(tmp_path)
    other = db if seed % 2 else Elsewhere(tmp_path)
    db.execute(f"CREATE TABLE t (id BIGINT {dice.choice(['', 'PRIMARY KEY'])} AUTOINCREMENT, n BIGINT)")
    db.use_table("t")
    db.store_columnar({"n": [0] * dice.choice([3, 3000])})
    for _ in range(150):
        last = scalar(db, "SELECT MAX(id) FROM t") or 0
        step, given = dice.choice(
            [
                ("INSERT INTO t (n) VALUES (1)", 1),
                ("INSERT INTO t (n) VALUES (1), (2), (3)", 3),
                ("BEGIN; INSERT INTO t (n) VALUES (1); INSERT INTO t (n) VALUES (2), (3); COMMIT", 3),
                ("BEGIN; INSERT INTO t (n) VALUES (1); ROLLBACK", 0),
                (f"INSERT INTO t VALUES ({last + 5}, 1), ({last + 3}, 1)", 0),
                (f"DELETE FROM t WHERE id = {last}", 0),
                (f"DELETE FROM t WHERE id % 50 = {dice.randrange(50)}", 0),
                (f"UPDATE t SET id = {last + 2} WHERE id = {dice.choice([last, last // 2])}", 0),
                (f"UPDATE t SET n = {dice.randrange(9)}", 0),
            ]
        )
        dice.choice([db, db, other]).execute(step)
        if given:
            assert rows(db, f"SELECT id FROM t WHERE id > {last}") == [(last + n + 1,) for n in range(given)]


def test_numbers_of_a_column_whose_place_another_has_taken(db, other):
    db.store_columnar({"n": list(range(300_000))})
    db.execute("BEGIN; INSERT INTO t (n) VALUES (-1)")
    other.execute("ALTER TABLE t DROP COLUMN k; ALTER TABLE t ADD COLUMN k TEXT; UPDATE t SET k = 'text'")
    db.execute("COMMIT")
    assert scalar(db, "SELECT COUNT(*) FROM t WHERE n = -1") == 1


def test_a_new_key_of_a_column_whose_place_another_has_taken(db, other):
    db.execute("BEGIN; INSERT INTO t (n) VALUES (9) ON CONFLICT (n) DO NOTHING")
    other.execute("ALTER TABLE t DROP COLUMN n; ALTER TABLE t ADD COLUMN n TEXT")
    db.execute("COMMIT")
    assert scalar(db, "SELECT n FROM t WHERE k = 4") == "9"


def test_closing_waits_for_no_statement_of_another_thread(db, tmp_path):
    db.execute("CREATE TABLE t (n BIGINT)")
    db.store_columnar({"n": [*range(30_000)]})
    os.mkfifo(tmp_path / "pipe.csv")
    db.execute("BEGIN")
    with ThreadPoolExecutor() as threads:
        export = threads.submit(db.execute, f"COPY t TO '{tmp_path}/pipe.csv'")
        with open(tmp_path / "pipe.csv") as pipe:  # which is full until it is read
            try:
                threads.submit(db.close).result(timeout=30)
            finally:
                assert len(pipe.readlines()) == 30_001
        export.result()
