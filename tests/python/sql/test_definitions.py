"""Definitions beside everything else: other definitions, open transactions, and the temporary tables of others."""

import threading
from concurrent.futures import ThreadPoolExecutor

import pytest
from support import open_database, rows, run_python, scalar, start_python

ELSEWHERE = "import sys, support; support.open_database(sys.argv[1]).execute(sys.argv[2])"


@pytest.fixture(params=["thread", "process"])
def elsewhere(request, db, tmp_path):
    """Runs SQL in another session."""
    if request.param == "process":
        return lambda sql: run_python(ELSEWHERE, tmp_path, sql)
    return open_database(tmp_path).execute


def race(tmp_path, tries, prepare, *statements):
    """Runs the statements at once, `tries` times, and yields the errors of each time; None for a success."""
    together = threading.Barrier(len(statements), timeout=60)

    def run(session, sql):
        together.wait()
        try:
            session.execute(sql)
        except RuntimeError as error:
            return str(error)

    sessions = [open_database(tmp_path) for _ in statements]
    with ThreadPoolExecutor() as pool:
        for _ in range(tries):
            sessions[0].execute(prepare)
            yield list(pool.map(run, sessions, statements))


def test_an_index_is_never_made_of_a_column_that_goes_meanwhile(db, tmp_path):
    prepare = "DROP TABLE IF EXISTS t; CREATE TABLE t (s TEXT, n INT); INSERT INTO t VALUES ('fox', 1)"
    statements = ["CREATE FTS INDEX ON t (s)", "ALTER TABLE t RENAME COLUMN s TO z"]
    for index_error, alter_error in race(tmp_path, 150, prepare, *statements):
        assert alter_error is None
        if index_error:
            assert "Column 's' not found" in index_error
        else:
            assert scalar(db, "SELECT COUNT(*) FROM t WHERE MATCH('fox')") == 1


@pytest.mark.parametrize("change", ["RENAME COLUMN k TO z", "DROP COLUMN k"])
def test_a_foreign_key_never_names_a_column_that_goes_meanwhile(db, tmp_path, change):
    prepare = (
        "DROP TABLE IF EXISTS c; DROP TABLE IF EXISTS t; CREATE TABLE t (k INT, n INT); INSERT INTO t VALUES (1, 1)"
    )
    statements = ["CREATE TABLE c (p INT REFERENCES t(k))", f"ALTER TABLE t {change}"]
    outcomes = set()
    for child_error, alter_error in race(tmp_path, 150, prepare, *statements):
        if child_error is None:
            db.execute("INSERT INTO c VALUES (1)")
        outcomes.add((child_error is None, alter_error is None))
    assert (False, False) not in outcomes and (("DROP" in change) <= ((True, True) not in outcomes))


def test_a_view_and_a_table_never_share_a_name(db, tmp_path):
    prepare = "DROP VIEW c; DROP TABLE IF EXISTS C; DROP TABLE IF EXISTS c"
    for statement in ["CREATE TABLE c (n INT)", "CREATE TABLE C (n INT)", "CREATE TABLE c AS SELECT 2 AS n"]:
        for errors in race(tmp_path, 60, prepare, "CREATE VIEW c AS SELECT 1 AS one", statement):
            assert len([error for error in errors if error]) == 1, errors


def test_a_transaction_finds_the_words_of_a_column_that_another_has_dropped(db, elsewhere):
    db.execute("CREATE TABLE t (s TEXT, n INT); INSERT INTO t VALUES ('red fox', 1), ('hare', 2)")
    db.execute("CREATE FTS INDEX ON t (s)")
    db.execute("BEGIN; SELECT COUNT(*) FROM t")
    elsewhere("ALTER TABLE t DROP COLUMN s")
    assert rows(db, "SELECT n FROM t WHERE MATCH('fox')") == [(1,)]
    db.execute("UPDATE t SET n = 9 WHERE MATCH('fox')")
    db.execute("COMMIT")
    assert rows(db, "SELECT n FROM t") == [(9,), (2,)]


def test_a_transaction_goes_on_without_the_indexes_that_came_later(db, tmp_path):
    run_python(ELSEWHERE, tmp_path, "CREATE TABLE t (k INT); INSERT INTO t VALUES (1), (2), (3)")
    db.execute("BEGIN; SELECT COUNT(*) FROM t")
    run_python(ELSEWHERE, tmp_path, "ALTER TABLE t ADD COLUMN n INT; CREATE INDEX i ON t (n)")
    db.execute("UPDATE t SET k = 9 WHERE k = 1; DELETE FROM t WHERE k = 2; COMMIT")
    assert rows(db, "SELECT * FROM t") == [(1, 9, None), (3, 3, None)]


@pytest.mark.parametrize("drop", ["DROP TABLE t", "DROP TABLE t; CREATE TABLE t (b BLOB)"])
def test_a_transaction_is_told_that_the_table_of_its_blobs_is_gone(db, elsewhere, drop):
    db.execute("CREATE TABLE t (b BLOB, n INT)")
    db.use_table("t")
    db.store_batch([{"b": bytes([n]) * 100_000, "n": n} for n in range(2)])
    db.execute("BEGIN; SELECT n FROM t")
    elsewhere(drop)
    assert rows(db, "SELECT n FROM t") == [(0,), (1,)]
    with pytest.raises(RuntimeError, match="Table 't' does not exist"):
        db.execute("SELECT b FROM t")


def test_new_rows_keep_the_numbers_that_their_transaction_has_seen(db, elsewhere, tmp_path):
    db.execute("""
        CREATE TABLE notes (id BIGINT PRIMARY KEY AUTOINCREMENT, title TEXT);
        CREATE TABLE lines (note BIGINT REFERENCES notes(id), of_row BIGINT REFERENCES notes(_id), s TEXT);
        INSERT INTO notes (title) VALUES ('a')
    """)
    other = open_database(tmp_path)
    for session in (db, other):
        session.execute("BEGIN; INSERT INTO notes (title) VALUES ('b'), ('c')")
    db.execute("INSERT INTO notes (title) VALUES ('d')")
    seen = rows(db, "SELECT _id, id, title FROM notes")
    for id, number, title in seen[1:]:
        db.execute(f"INSERT INTO lines VALUES ({number}, {id}, '{title}')")
    other.execute("COMMIT; INSERT INTO notes (title) VALUES ('e')")
    db.execute("COMMIT")
    stored = rows(db, "SELECT _id, id, title FROM notes")
    assert set(seen) <= set(stored) and len(stored) == 7
    assert len({id for id, _, _ in stored}) == len({number for _, number, _ in stored}) == 7
    joined = rows(
        db, "SELECT s, a.title, b.title FROM lines JOIN notes a ON a.id = note JOIN notes b ON b._id = of_row"
    )
    assert sorted(joined) == [(title, title, title) for title in "bcd"]


def test_no_other_process_is_given_the_number_of_a_row_to_come(db, tmp_path):
    db.execute("CREATE TABLE t (id BIGINT AUTOINCREMENT, n INT); INSERT INTO t (n) VALUES (1)")
    db.execute("BEGIN; INSERT INTO t (n) VALUES (2)")
    run_python(ELSEWHERE, tmp_path, "INSERT INTO t (n) VALUES (3)")
    db.execute("COMMIT")
    assert sorted(rows(db, "SELECT id, n FROM t")) == [(1, 1), (2, 2), (3, 3)]


def test_sessions_have_temporary_tables_of_one_name(db, elsewhere, tmp_path):
    killed = """
        import os, support
        db = support.open_database(".")
        db.execute("CREATE TEMP TABLE r (n INT)")
        os._exit(9)
    """
    with start_python(killed, cwd=tmp_path) as process:
        assert process.wait() == 9
    assert list(tmp_path.glob(".corv_tmp/*/r.corv"))
    db.execute("CREATE TEMP TABLE r (n INT); INSERT INTO r VALUES (1)")
    assert len(list(tmp_path.glob(".corv_tmp/*/r.corv"))) == 1
    elsewhere("CREATE TEMP TABLE r (s TEXT); INSERT INTO r VALUES ('x'); DROP TABLE r")
    assert rows(db, "SELECT * FROM r") == [(1, 1)]
    with pytest.raises(RuntimeError, match="Table 'r' already exists"):
        db.execute("CREATE TEMP TABLE r (n INT)")


def test_a_forked_child_leaves_the_temporary_tables_of_its_parent(tmp_path):
    forks = """
        import os, sys
        from support import *
        db = open_database(sys.argv[1])
        db.execute("CREATE TEMP TABLE r (n INT); INSERT INTO r VALUES (1)")
        if not (child := os.fork()):
            assert rows(db, "SELECT n FROM r") == [(1,)]
            db.execute("DROP TABLE r; CREATE TEMP TABLE r (n INT); INSERT INTO r VALUES (2)")
            assert rows(db, "SELECT n FROM r") == [(2,)]
            db.close()
            os._exit(0)
        assert os.waitpid(child, 0)[1] == 0
        assert rows(db, "SELECT n FROM r") == [(1,)]
    """
    run_python(forks, tmp_path)


def test_temporary_tables_are_made_while_others_are_closed(tmp_path):
    def use(_):
        for n in range(60):
            db = open_database(tmp_path)
            db.execute(f"CREATE TEMP TABLE r (n INT); INSERT INTO r VALUES ({n})")
            assert rows(db, "SELECT n FROM r") == [(n,)]
            db.close()

    with ThreadPoolExecutor() as pool:
        list(pool.map(use, range(4)))
    assert not (tmp_path / ".corv_tmp").exists()


def test_an_index_of_unknown_columns_is_refused(db):
    db.execute("CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('fox'); CREATE FTS INDEX ON t (s)")
    db.use_table("t")
    with pytest.raises(OSError, match="Column 'typo' not found in table 't'"):
        db._init_fts(["typo"])
    assert scalar(db, "SELECT COUNT(*) FROM t WHERE MATCH('fox')") == 1
