"""Damage, and changes from outside, that must not pass for a table with fewer or other rows."""

import shutil
from pathlib import Path

import pytest
from support import compact, open_database, rows, run_python, start_python
from support.engine import testing


@pytest.fixture
def table(db):
    db.create_table("t", {"n": "int", "s": "string"})
    db.store_batch([{"n": n, "s": f"text {n}"} for n in range(100)])
    return db


def test_a_damaged_record_of_the_side_file_hides_none_behind_it(table, tmp_path):
    for n in range(1000):
        table.store({"n": n, "s": "x"})
    table.close()
    side_file = tmp_path / "t.corv.delta"
    whole = side_file.read_bytes()
    side_file.write_bytes(whole[:3] + bytes([whole[3] ^ 1]) + whole[4:])
    for use in [lambda: rows(table, "SELECT COUNT(*) FROM t"), lambda: table.store({"n": 1, "s": "x"})]:
        with pytest.raises((OSError, RuntimeError), match=r"Corrupt side file.*t\.corv\.delta"):
            use()
    side_file.write_bytes(whole[:-5])
    assert table.row_count() == 1099


@pytest.mark.parametrize(
    ("change", "expected"),
    [
        ("ALTER TABLE t RENAME COLUMN s TO other", {"other": "buffered"}),
        ("ALTER TABLE t RENAME COLUMN s TO other; ALTER TABLE t ADD COLUMN s TEXT", {"other": "buffered", "s": None}),
        ("ALTER TABLE t DROP COLUMN n", {"s": "buffered"}),
        (
            "ALTER TABLE t RENAME COLUMN s TO x; ALTER TABLE t RENAME COLUMN more TO s; ALTER TABLE t RENAME COLUMN x TO more;"
            "ALTER TABLE t ADD COLUMN new TEXT; ALTER TABLE t DROP COLUMN n; ALTER TABLE t DROP COLUMN new",
            {"more": "buffered", "s": "too"},
        ),
    ],
)
def test_a_buffered_row_keeps_its_columns_while_another_process_alters_them(table, tmp_path, change, expected):
    table.add_column("more", "string")
    [new_id] = table.store_one_memtable({"n": 1, "s": "buffered", "more": "too"})
    run_python("import sys, support; support.open_database(sys.argv[1]).execute(sys.argv[2])", tmp_path, change)
    row = table.retrieve(new_id)
    assert {name: row[name] for name in expected} == expected


def test_a_buffered_row_keeps_its_columns_when_a_drop_is_killed(table, tmp_path):
    alter = """
        import sys, support
        from support.engine import testing
        db = support.open_database(sys.argv[1])
        if sys.argv[3:]:
            testing.kill_at(int(sys.argv[3]))
        db.execute(sys.argv[2])
    """
    for number in range(100):
        table.execute("DROP TABLE t; CREATE TABLE t (n BIGINT, a TEXT, b TEXT); INSERT INTO t VALUES (0, '', '')")
        [new_id] = table.store_one_memtable({"n": 1, "a": "first", "b": "second"})
        killed = start_python(alter, tmp_path, "ALTER TABLE t DROP COLUMN a", number).wait() == testing.KILLED
        run_python(alter, tmp_path, "ALTER TABLE t ADD COLUMN c TEXT")
        row = table.retrieve(new_id)
        assert (row.get("a", "first"), row["b"], row["c"]) == ("first", "second", None), (
            f"killed before change {number}"
        )
        if not killed:
            break
    assert number > 5


def test_no_child_outlives_a_buffered_parent(tmp_path):
    write = """
        import os, sys, support
        db = support.open_database(sys.argv[1])
        db.execute("CREATE TABLE p (k BIGINT); INSERT INTO p VALUES (0); CREATE TABLE c (k BIGINT REFERENCES p (k))")
        db.use_table("p")
        db.store_one_memtable({"k": 1})
        db.store_one_memtable({"k": 2})
        db.execute("INSERT INTO c VALUES (1); BEGIN; INSERT INTO c VALUES (2); COMMIT")
        os._exit(0)
    """
    run_python(write, tmp_path)
    assert rows(open_database(tmp_path), "SELECT p.k FROM p JOIN c ON p.k = c.k ORDER BY p.k") == [(1,), (2,)]


def test_a_file_copied_over_an_open_one_is_read_anew(table, tmp_path):
    compact(table)
    table.close()
    older = (tmp_path / "t.corv").read_bytes()
    table.execute("DELETE FROM t; INSERT INTO t VALUES " + ", ".join(f"({-n}, 'tear {n}')" for n in range(100)))
    compact(table)
    table.close()
    assert rows(table, "SELECT n, s FROM t LIMIT 1") == [(0, "tear 0")]
    (tmp_path / "t.corv").write_bytes(older)
    assert rows(table, "SELECT n, s FROM t") == [(n, f"text {n}") for n in range(100)]


def test_the_keys_of_a_file_copied_over_an_open_one_count(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES " + ", ".join(f"({n})" for n in range(100)))
    compact(db)
    older = (tmp_path / "t.corv").read_bytes()
    db.execute("UPDATE t SET n = 100 WHERE n = 50")
    compact(db)
    db.execute("CREATE UNIQUE INDEX i ON t (n)")
    (tmp_path / "t.corv").write_bytes(older)
    db.execute("INSERT INTO t VALUES (100)")
    with pytest.raises(RuntimeError, match="Duplicate key"):
        db.execute("INSERT INTO t VALUES (50)")


@pytest.mark.parametrize("reads_first", [True, False])
def test_a_backup_copied_over_an_open_database_counts(tmp_path, reads_first):
    live, backup = tmp_path / "live", tmp_path / "backup"
    db = open_database(live)
    db.create_table("t")
    db.store_columnar({"n": list(range(400)), "s": ["text"] * 400})
    for n in range(400, 420):
        db.store({"n": n, "s": "text"})
    db.execute("UPDATE t SET s = 'changed' WHERE n < 30")
    db.close()
    shutil.copytree(live, backup)
    expected = rows(db, "SELECT n, s FROM t")
    compact(db)
    db.execute("UPDATE t SET s = 'later' WHERE n = 300; DELETE FROM t WHERE n = 100; INSERT INTO t VALUES (5, 'new')")
    assert len(rows(db, "SELECT n, s FROM t")) == len(expected)
    for path in filter(Path.is_file, backup.rglob("*")):
        shutil.copyfile(path, live / path.relative_to(backup))
    if reads_first:
        assert rows(db, "SELECT n, s FROM t") == expected
    db.store({"n": -1})
    for one in [db, open_database(live)]:
        assert rows(one, "SELECT n, s FROM t") == [*expected, (-1, None)]


def test_deletions_that_nobody_has_counted_are_counted_by_the_next_writer_or_at_a_close(table, tmp_path):
    safe = open_database(tmp_path, durability="safe")
    safe.use_table("t")
    safe.delete_batch([1, 2])  # by bits, to which one by one are added
    safe.close()
    delete = """
        import os, sys, support
        from support.engine import testing
        db = support.open_database(sys.argv[1])
        db.use_table("t")
        testing.begin_trace()
        assert db.delete(int(sys.argv[2]))
        print([path.rpartition("/")[2] for kind, path, *_ in testing.take_trace() if "sync" in kind], flush=True)
        os._exit(0)
    """
    living = lambda: int.from_bytes((tmp_path / "t.corv").read_bytes()[16:24], "little")  # noqa: E731
    before = living()
    assert run_python(delete, tmp_path, 10) == "[]\n"
    assert living() == before
    assert run_python(delete, tmp_path, 11) == "['t.corv']\n"
    assert living() == before - 2
    run_python(delete, tmp_path, 12)
    assert living() == before - 2
    run_python(
        "import sys, support; support.rows(db := support.open_database(sys.argv[1]), 'SELECT n FROM t'); db.close()",
        tmp_path,
    )
    assert living() == before - 3


def test_what_closing_and_flushing_leave_behind(tmp_path):
    db = open_database(tmp_path, durability="max")
    db.create_table("t", {"n": "int"})
    db.store({"n": 1})
    db.store_one_memtable({"n": 2})
    testing.begin_trace()
    db.close()
    assert "t.corv.delta" in [path.rpartition("/")[2] for kind, path, *_ in testing.take_trace() if kind == "sync"]
    for end in [db.flush, db.close]:
        db.store_batch([{"n": 3}, {"n": 4}])
        assert (tmp_path / "t.corv.wal").stat().st_size > 24
        end()
        assert (tmp_path / "t.corv.wal").stat().st_size == 24


def test_no_table_file_is_made_beside_changes_to_a_lost_one(table, tmp_path):
    table.store({"n": 1, "s": "x"})
    table.close()
    (tmp_path / "t.corv").unlink()
    with pytest.raises((OSError, RuntimeError), match=r"t\.corv\.delta"):
        table.execute("INSERT INTO t VALUES (2, 'y')")
    table.execute("DROP TABLE t; CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (2)")
    assert rows(table, "SELECT n FROM t") == [(2,)]
