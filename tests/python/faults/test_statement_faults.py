"""Statements and transactions that are killed, or fail, at each of their changes to the file system."""

import pytest
from support import rows
from support.faults import Scenario, check_failures, check_kills, check_power_cuts, contents


def sql(text):
    return lambda db: db.execute(text)


def observe(db):
    """The rows, and how many indexes each table has."""
    return contents(db), [rows(db, f"PRAGMA integrity_check({name})")[-1] for name in db.list_tables()]


def write_again(db):
    """Every stored key is still taken, and a new one is not."""
    for k, name in rows(db, "SELECT k, name FROM t" if "name" in contents(db)["t"][0] else "SELECT k, NULL FROM t"):
        with pytest.raises(RuntimeError, match="PRIMARY KEY"):
            db.execute(f"INSERT INTO t (k) VALUES ({k})")
        if name:
            with pytest.raises(RuntimeError, match="Duplicate key"):
                db.execute(f"INSERT INTO t (k, name) VALUES (100, '{name}')")
    db.execute("INSERT INTO t (k) VALUES (100); REINDEX t")


def scenario(name, *statements, setup="", write_again=write_again):
    setup = (
        """
        CREATE TABLE t (k BIGINT PRIMARY KEY, n BIGINT, name TEXT); CREATE UNIQUE INDEX names ON t (name);
        INSERT INTO t VALUES (1, 50, 'a'), (2, 50, 'b'); INSERT INTO t VALUES (3, 0, 'c'); UPDATE t SET n = 1 WHERE k = 3;
    """
        + setup
    )
    return Scenario(name, sql(setup), [sql(text) for text in statements], observe=observe, write_again=write_again)


def use_both_names(db):
    """A column that comes now by the other name has neither the index nor the child of the one that was renamed."""
    key, other = ("name", "other") if "name" in contents(db)["t"][0] else ("other", "name")
    assert len(rows(db, "SELECT k FROM t WHERE n = 50")) == 2
    db.use_table("t")
    db.store_batch([{"k": 100, other: "new"}, {"k": 101, other: "new"}])
    db.execute("INSERT INTO child VALUES ('b')")
    for insert in [f"t (k, {key}) VALUES (102, 'a')", "child VALUES ('new')"]:
        with pytest.raises(RuntimeError, match="Duplicate key|FOREIGN KEY"):
            db.execute(f"INSERT INTO {insert}")


def transfer(step):
    return f"""
        BEGIN; UPDATE t SET n = {50 - step} WHERE k = 1; UPDATE t SET n = {50 + step} WHERE k = 2;
        DELETE FROM t WHERE k = {2 + step}; INSERT INTO t VALUES ({3 + step}, 0, 'step {step}'); COMMIT
    """


SCENARIOS = [
    scenario("transactions", transfer(1), transfer(2)),
    scenario(
        "on conflict",
        "INSERT INTO t VALUES (1, 0, 'x'), (4, 0, 'a') ON CONFLICT (k) DO UPDATE SET name = EXCLUDED.name",
    ),
    scenario("overwrite", "INSERT OVERWRITE TABLE t SELECT k + 1 AS k, name FROM t"),
    scenario("truncate", "TRUNCATE TABLE t", "INSERT INTO t VALUES (1, 0, 'a')"),
    scenario(
        "alter",
        "ALTER TABLE t ADD COLUMN more TEXT",
        "ALTER TABLE t RENAME COLUMN name TO other",
        "ALTER TABLE t DROP COLUMN other",
    ),
    scenario(
        "rename of a key",
        "ALTER TABLE t RENAME COLUMN name TO other",
        setup="CREATE TABLE child (name TEXT REFERENCES t (name)); INSERT INTO child VALUES ('a')",
        write_again=use_both_names,
    ),
    scenario("indexes", "CREATE INDEX amounts ON t (n) USING BTREE", "REINDEX t", "DROP INDEX amounts ON t"),
    scenario("create as", "CREATE TABLE copy AS SELECT * FROM t"),
]


@pytest.mark.parametrize("check", [check_kills, check_failures])
@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
def test_a_statement_happens_wholly_or_not_at_all(scenario, check, quick_path):
    check(scenario, quick_path, "fast")


@pytest.mark.parametrize("check", [check_kills, check_failures])
def test_a_logged_transaction_happens_wholly_or_not_at_all(check, quick_path):
    check(SCENARIOS[0], quick_path, "max")


@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
def test_a_power_cut_costs_no_acknowledged_statement_at_max(scenario, quick_path):
    check_power_cuts(scenario, quick_path, "max")
