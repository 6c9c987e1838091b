"""Creating, filling and dropping tables, interrupted at every step."""

import pytest
from support import open_database, rows, start_python, table_path
from support.engine import testing
from support.faults import Scenario, check_failures, check_kills, check_power_cuts, store_in_every_table
from support.wal_format import BEGIN, COMMIT, TXN_DELETE, batch, header, record, txn_insert, update


def sql(text):
    return lambda db: db.execute(text)


def fill(db):
    db.execute("CREATE TABLE u (s TEXT); CREATE TABLE t (n INT, b BLOB)")
    db.store_batch([{"n": 10, "b": bytes(70_000)}, {"n": 20}])
    db.execute("INSERT INTO t (n) VALUES (30); UPDATE t SET n = 10 WHERE n = 10")


def create_again(db):
    """Nothing of an interrupted CREATE or DROP joins the next table of that name."""
    store_in_every_table(db)
    if "t" not in db.list_tables():
        db.create_table("t")
        assert db.store({"new": 1}) == 1
        assert db.retrieve_all() == [{"_id": 1, "new": 1}]


SCENARIOS = [
    Scenario(
        "create",
        lambda db: None,
        [sql("CREATE TABLE u (s TEXT)"), sql("CREATE TABLE t (n INT)")],
        write_again=create_again,
    ),
    Scenario("drop", fill, [sql("DROP TABLE t"), sql("DROP TABLE u")], write_again=create_again),
    Scenario(
        "create with rows",
        sql("CREATE TABLE u (s TEXT); INSERT INTO u VALUES ('a'), ('b')"),
        [sql("CREATE TABLE t AS SELECT s FROM u")],
        write_again=create_again,
    ),
    Scenario(
        "logged batches",
        sql("CREATE TABLE t (n INT)"),
        [
            lambda db: db.store_batch([{"n": 1}, {"n": 2}, {"n": 3}]),
            lambda db: db.store_batch([{"n": 4}, {"n": 5}]),
            lambda db: db.delete_batch([2, 4]),
            lambda db: db.store_batch([{"n": 6, "s": "new"}, {}]),
        ],
    ),
]


@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
@pytest.mark.parametrize(
    ("check", "durability"), [(check_kills, "safe"), (check_failures, "max"), (check_power_cuts, "max")]
)
def test_tables_come_and_go_wholly_or_not_at_all(check, scenario, durability, quick_path):
    check(scenario, quick_path, durability)


@pytest.mark.parametrize("check", [check_kills, check_failures, check_power_cuts])
def test_foreign_keys_follow_a_renamed_column_whatever_happens(check, quick_path):
    setup = """
        CREATE TABLE t (k INT, n INT); INSERT INTO t VALUES (1, 1), (2, 2);
        CREATE TABLE a (k INT REFERENCES t(k)); INSERT INTO a VALUES (1); CREATE TABLE b (k INT REFERENCES t(k))
    """

    def keys_hold(db):
        db.execute("INSERT INTO a VALUES (1); INSERT INTO b VALUES (2)")
        for refused in "INSERT INTO b VALUES (3)", "DELETE FROM t WHERE n = 1", "DELETE FROM t WHERE n = 2":
            with pytest.raises(RuntimeError, match="FOREIGN KEY constraint violated"):
                db.execute(refused)

    def write_again(db):
        keys_hold(db)
        db.use_table("t")
        db.rename_column(db.list_fields()[0], "last")
        keys_hold(db)

    steps = [sql("ALTER TABLE t RENAME COLUMN k TO other")]
    check(Scenario("rename", sql(setup), steps, write_again=write_again), quick_path, "max")


def test_a_replay_that_is_killed_is_done_again(quick_path):
    changes = record(BEGIN, 1) + txn_insert(7, 1, 70) + update(1, 1, 11) + record(TXN_DELETE, 2, 1) + record(COMMIT, 1)

    def crash_and_open(db):
        with open(table_path(db) + ".wal", "wb") as file:
            file.write(header() + batch(4, 40, 50) + changes)
        db.close()
        db.row_count()

    def has_all_rows(db):
        store_in_every_table(db)
        assert dict(rows(db, "SELECT _id, n FROM t")) == {1: 11, 3: 30, 4: 40, 5: 50, 7: 70}

    check_kills(
        Scenario("replay", fill, [crash_and_open], observe=lambda db: None, write_again=has_all_rows),
        quick_path,
        "fast",
    )


def test_no_row_goes_into_a_table_whose_drop_was_interrupted(tmp_path):
    db = open_database(tmp_path)
    fill(db)
    db.store({"n": 40})
    killed = start_python(
        """
        import sys, support
        db = support.open_database(sys.argv[1])
        db.use_table("t")
        db.row_count()
        support.testing.kill_at(6)
        db.drop_table("t")
        """,
        tmp_path,
    )
    killed.communicate()
    assert killed.returncode == testing.KILLED and (tmp_path / "t.corv").exists()
    with pytest.raises(ValueError, match="Table not found"):
        db.store({"n": 50})
    assert not list(tmp_path.glob("t.*"))
