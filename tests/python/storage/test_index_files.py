"""The files of secondary indexes and of the planner's statistics."""

import random
import struct

import pytest
from support import Elsewhere, arrow, compact, open_database, rows, seeds


def text(value):
    return struct.pack("<Q", len(value)) + value.encode()


def listed(*items):
    return struct.pack("<Q", len(items)) + b"".join(items)


def ids(*numbers):
    return listed(*(struct.pack("<Q", number) for number in numbers))


NULL = struct.pack("<I", 0)


def integer(number):
    return struct.pack("<Iq", 2, number)


def pair(*parts):
    return struct.pack("<IB", 7, 1) + listed(*parts)


@pytest.fixture
def indexed(db):
    db.execute("CREATE TABLE t (n BIGINT, s TEXT); INSERT INTO t VALUES (5, 'x'), (NULL, 'y'), (-1, NULL), (5, 'w')")
    db.execute("CREATE INDEX one ON t (n) USING BTREE; CREATE UNIQUE INDEX two ON t (s, n)")
    return db


def test_the_bytes_of_catalog_and_index_files(indexed, tmp_path):
    indexed.execute("DELETE FROM t WHERE s = 'w'; INSERT INTO t VALUES (5, 'z')")
    read = lambda name: (tmp_path / "indexes" / name).read_bytes()  # noqa: E731
    entries = listed(NULL + ids(2), integer(-1) + ids(3), integer(5) + ids(1, 5))
    assert read("t_one.btidx") == text("n") + b"\0" + entries + struct.pack("<Q", 4)
    string = lambda value: struct.pack("<I", 5) + text(value)  # noqa: E731
    entries = listed(
        pair(NULL, integer(-1)) + ids(3),
        pair(string("x"), integer(5)) + ids(1),
        pair(string("y"), NULL) + ids(2),
        pair(string("z"), integer(5)) + ids(5),
    )
    assert read("t_two.hashidx") == text("s") + b"\1" + entries + struct.pack("<Q", 4)
    head = struct.pack("<Q", 2) + 2 * text("one") + text("n") + struct.pack("<IBI", 0, 0, 5)
    assert read("t.idxcat").startswith(head)
    assert read("t.idxcat").endswith(listed(text("s"), text("n")) + b"\1")


def test_a_catalog_of_the_older_layout_guards_its_table_and_finds_rows(db, tmp_path):
    db.execute("CREATE TABLE t (n BIGINT, s TEXT)")
    db.store_columnar({"n": list(range(10_000)), "s": ["text"] * 10_000})
    db.close()
    (tmp_path / "indexes").mkdir()
    one, two = (
        2 * text(name) + text("n") + struct.pack("<IBIq", 0, unique, 5, 0) + listed(*map(text, columns))
        for name, unique, columns in [("old", 1, []), ("pair", 0, ["n", "s"])]
    )
    (tmp_path / "indexes" / "t.idxcat").write_bytes(listed(one, two))
    db = open_database(tmp_path)
    with pytest.raises(RuntimeError, match="Duplicate key in unique index 'n'"):
        db.execute("INSERT INTO t VALUES (1, 'text')")
    assert rows(db, "SELECT _id FROM t WHERE n = 7 AND s = 'text'") == [(8,)]


@pytest.mark.sizes
def test_index_files_of_a_large_table_wait_behind_the_mark_until_flush(db, tmp_path):
    db.create_table("t")
    db.store_columnar({"n": list(range(5000))})
    db.execute("CREATE INDEX i ON t (n)")
    mark, file = tmp_path / "t.corv.index.stale", tmp_path / "indexes" / "t_i.hashidx"
    assert not mark.exists()
    db.store({"n": 7})
    assert mark.read_bytes() == b"index maintenance incomplete\n"
    db.flush()
    assert not mark.exists()
    assert file.read_bytes().endswith(struct.pack("<Q", 5001))

    db.store_columnar({"n": list(range(6000))})
    before = file.read_bytes()
    db.store({"n": 7})
    db.flush()  # with more rows the files would cost far more than the write, and nothing reads them
    assert mark.exists() and file.read_bytes() == before


def test_an_index_may_be_longer_than_the_memory_of_a_query(tmp_path, monkeypatch):
    def index_files(name):
        db = open_database(tmp_path / name)
        db.create_table("t")
        texts = [f"{n * 7919 % 10_007}" * 5 if n % 11 else None for n in range(30_000)]
        db.store_columnar({"n": list(range(30_000)), "x": [n % 5 - 1.5 for n in range(30_000)], "s": texts})
        db.execute("CREATE INDEX one ON t (s); CREATE INDEX two ON t (x, s); CREATE UNIQUE INDEX three ON t (s, n)")
        with pytest.raises(RuntimeError, match="Duplicate key"):
            db.execute("CREATE UNIQUE INDEX four ON t (s)")
        db.execute("DELETE FROM t WHERE n % 3 = 0; UPDATE t SET s = 'new' WHERE n % 3 = 1 AND n < 20000")
        with pytest.raises(RuntimeError, match="Duplicate key"):
            db.execute("INSERT INTO t VALUES (1, 0, 'new')")
        assert rows(db, "SELECT COUNT(*), MIN(n) FROM t WHERE s = 'new'") == [(6667, 1)]
        assert rows(db, f"SELECT n FROM t WHERE s = '{texts[20]}'") == [(20,)]
        db.close()
        folder = tmp_path / name
        assert not list(folder.glob("*.tmp"))
        return {path.name: path.read_bytes() for path in (folder / "indexes").glob("*.hashidx")}

    whole = index_files("large_budget")
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "1")
    assert index_files("small_budget") == whole and len(whole) == 3


@pytest.mark.parametrize("seed", seeds(4))
def test_indexes_follow_whatever_other_processes_do_to_the_table(db, tmp_path, seed):
    dice, number = random.Random(seed), lambda: dice.randrange(40)
    other = Elsewhere(tmp_path)
    processes = [db, other]
    db.execute(
        "CREATE TABLE t (n BIGINT, s TEXT, m BIGINT); CREATE INDEX one ON t (n); INSERT INTO t VALUES (1, 'a', 2)"
    )
    other.execute("CREATE INDEX two ON t (m, s)")
    db.use_table("t")

    def insert(process, count):
        values = ", ".join(f"({dice.choice(['NULL', number()])}, 's{number()}', {number()})" for _ in range(count))
        process.execute(f"INSERT INTO t VALUES {values}")

    changes = [
        lambda process: insert(process, 1),
        lambda process: insert(process, dice.choice([10, 3000])),
        lambda process: process.execute(f"UPDATE t SET n = {number()}, s = 's{number()}' WHERE _id % 97 = {number()}"),
        lambda process: process.execute(f"UPDATE t SET m = {number()} WHERE _id % 3 = {number() % 3}"),
        lambda process: process.execute(f"DELETE FROM t WHERE _id % {dice.choice([4, 97])} = {number()}"),
        lambda process: process.execute("REINDEX t"),
        lambda _: compact(db),
    ]
    for _ in range(60):
        for _ in range(dice.choice([1, 1, 4])):
            dice.choice(changes)(dice.choice(processes))
        stored = rows(db, "SELECT _id, n, s, m FROM t")
        n, s, m = number(), f"s{number()}", number()
        assert rows(db, f"SELECT _id FROM t WHERE n = {n}") == [(row[0],) for row in stored if row[1] == n]
        found = other.execute(f"SELECT _id FROM t WHERE m = {m} AND s = '{s}'")["columns_dict"]["_id"]
        assert found == [row[0] for row in stored if (row[3], row[2]) == (m, s)]


def test_tables_never_share_index_files(db, tmp_path):
    for table, index in [("a", "b_c"), ("a_b", "c"), ("/srv/x", "../y")]:
        db.execute(f'CREATE TABLE "{table}" (n BIGINT); CREATE INDEX "{index}" ON "{table}" (n)')
    names = lambda: {path.name for path in (tmp_path / "indexes").iterdir()}  # noqa: E731
    others = {"a_b.idxcat", "a_b.c.hashidx", "_srv_x.idxcat", "_srv_x.___y.hashidx"}
    assert names() == {"a.idxcat", "a_b_c.hashidx", *others}
    db.execute("DROP TABLE a")
    assert names() == others


def damaged(content):
    for position in range(len(content)):
        yield content[:position]
        yield content[:position] + bytes([content[position] ^ 0x82]) + content[position + 1 :]


@pytest.mark.parametrize(
    "name", ["indexes/t.idxcat", "indexes/t_two.hashidx", "t.corv.cbo_stats", "t.corv.plan_feedback"]
)
def test_damaged_files_give_the_right_answer_or_are_named(indexed, tmp_path, name):
    indexed.flush()
    indexed.execute("ANALYZE t; EXPLAIN ANALYZE SELECT s FROM t WHERE n = 5")
    path = tmp_path / name
    sound = path.read_bytes()
    for content in list(damaged(sound))[:: 1 + len(sound) // 200 * 2]:
        indexed.close()
        path.write_bytes(content)
        db = open_database(tmp_path)
        assert rows(db, "SELECT s FROM t WHERE n = 5") == [("x",), ("w",)]
        db.execute("PRAGMA stats(t)")
        with pytest.raises(RuntimeError, match=r"Duplicate key|t\.idxcat"):
            db.execute("EXPLAIN ANALYZE SELECT s FROM t WHERE n = 5; INSERT INTO t VALUES (5, 'x')")
    if name.endswith("hashidx"):
        db.execute("REINDEX t")
        assert path.read_bytes() == sound


def test_statistics_hold_until_the_next_write(db, tmp_path):
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (0), (64), (64), (NULL)")
    db.execute("ANALYZE t")
    buckets = listed(*(struct.pack("<ddQ", 2 * k, 2 * k + 2, {0: 1, 31: 2}.get(k, 0)) for k in range(32)))
    column = text("n") + struct.pack("<QQ", 2, 1) + text("0") + text("64") + struct.pack("<BdBd", 1, 0, 1, 64) + buckets
    column += listed(text("64") + struct.pack("<Q", 2), text("0") + struct.pack("<Q", 1))
    content = (tmp_path / "t.corv.cbo_stats").read_bytes()
    assert content.startswith(struct.pack("<IQQQQ", 1, 0, 0, 4, 2))
    assert content[:-16].endswith(column)

    db.close()
    db = open_database(tmp_path)
    assert rows(db, "PRAGMA stats(t)") == [("t", 4, 2, struct.unpack("<Q", content[-16:-8])[0])]
    db.execute("DELETE FROM t WHERE n = 0")
    assert rows(db, "PRAGMA stats(t)") == [(0,)]


def test_a_large_table_is_sampled_for_distinct_values_only(db):
    db.create_table("t")
    db.store_columnar({"n": [row // 2 for row in range(400_001)]})
    [_, column] = arrow(db, "ANALYZE t").to_pylist()
    assert (column["ndv"], column["min_value"], column["max_value"]) == (400_001, "0", "99999")


def test_integrity_check_reports_a_damaged_table_in_its_rows(db, tmp_path):
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    db.close()
    db = open_database(tmp_path)
    (tmp_path / "t.corv").write_bytes(bytes(100))
    assert rows(db, "PRAGMA integrity_check(t)")[1:] == [
        ("header_valid", "FAIL: File too small (100 bytes, minimum 128)")
    ]
    (tmp_path / "t.corv").write_bytes(bytes(128))
    [(check, status)] = rows(db, "PRAGMA integrity_check(t)")[2:]
    assert check == "storage_open" and status.startswith("FAIL: ")


def test_integrity_check_reads_the_last_row_too(db, tmp_path):
    db.create_table("t")
    db.store_columnar({"n": list(range(100_000)), "s": [f"text {n}" for n in range(100_000)]})
    db.close()
    content = (tmp_path / "t.corv").read_bytes()
    last_group = content.rindex(b"CRVG")
    (tmp_path / "t.corv").write_bytes(content[:last_group] + b"?" + content[last_group + 1 :])
    statuses = dict(rows(db, "PRAGMA integrity_check(t)"))
    assert "row group" in statuses["data_readable"] and statuses["storage_open"] == "ok"


def test_composite_keys_with_zero_bytes(db):
    db.execute("CREATE TABLE t (a TEXT, b TEXT); CREATE UNIQUE INDEX i ON t (a, b)")
    db.use_table("t")
    db.store({"a": "x\0\0\1y", "b": "z"})
    db.store({"a": "x", "b": "y\0\0\1z"})
    assert db.count_rows() == 2
