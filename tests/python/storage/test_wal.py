"""The log: its bytes, and what a replay makes of them."""

import fcntl
import shutil
import struct

import pytest
from support import open_database, rows
from support.wal_format import (
    ABORT,
    BATCH,
    BEGIN,
    COMMIT,
    DELETE,
    INSERT,
    MARKER,
    TXN_DELETE,
    TXN_INSERT,
    UPDATE,
    batch,
    counted,
    fields,
    header,
    record,
    records_of,
    sized,
    txn_insert,
    update,
)


def table_with_log(directory, log, checkpoint=None):
    """Rows 1 and 2 in a row group, row 3 in the side file, and a log as a crash has left it."""
    db = open_database(directory)
    db.create_table("t", {"n": "int64"})
    db.store_batch([{"n": 10}, {"n": 20}])
    db.store({"n": 30})
    db.close()
    (directory / "t.corv.wal").write_bytes(log)
    if checkpoint:
        (directory / "t.corv.wal.meta").write_bytes(struct.pack("<Q", checkpoint))
    return db


def content(db):
    return dict(rows(db, "SELECT _id, n FROM t"))


def test_what_is_logged(tmp_path):
    db, log = open_database(tmp_path, durability="safe"), tmp_path / "t.corv.wal"
    db.create_table("t", {"n": "int8", "s": "text"})
    db.store({"n": 1})
    assert log.read_bytes() == header()
    db.store_batch([{"n": -2, "s": "é"}, {"n": 3}])
    assert log.read_bytes()[:24] == header(2)
    assert records_of(log) == [(BATCH, struct.pack("<Q", 2) + counted([fields(n=-2, s="é"), fields(n=3, s=None)]))]

    db.execute(
        "BEGIN; INSERT INTO t VALUES (4, 'x'); UPDATE t SET n = 9 WHERE n = 1; DELETE FROM t WHERE n = 3; COMMIT"
    )
    transaction = records_of(log)[0][1]
    assert records_of(log) == [
        (BEGIN, transaction),
        (TXN_INSERT, struct.pack("<Q", 4) + transaction + fields(n=4, s="x")),
        (UPDATE, struct.pack("<Q", 1) + transaction + counted([sized(b"n", "H") + sized(struct.pack("<Bq", 5, 9))])),
        (TXN_DELETE, struct.pack("<Q", 3) + transaction),
        (COMMIT, transaction),
    ]
    assert (tmp_path / "t.corv.wal.meta").read_bytes() == struct.pack("<Q", log.stat().st_size)

    with pytest.raises(ValueError):
        db.store_batch([{"n": 5}, {"n": "five"}])
    db.delete(4)
    assert records_of(log) == []

    db.store_batch([{"s": "long" * 2**18}, {}])
    assert records_of(log) == []  # the next write may be long in coming


STORED = {1: 10, 2: 20, 3: 30}
CHANGES = [record(BEGIN, 7), update(1, 7, 11), record(TXN_DELETE, 2, 7), txn_insert(4, 7, 40)]
REPLAYS = {
    "a batch that is partly there": ([batch(2, 0, 0, 40, 50)], STORED | {4: 40, 5: 50}, 6),
    "single rows": (
        [record(INSERT, 5, rest=fields(n=50)), record(MARKER, 1), record(INSERT, 9, rest=fields()), record(DELETE, 1)],
        {2: 20, 3: 30, 5: 50, 9: None},
        10,
    ),
    "committed": ([*CHANGES, update(4, 7, 44), record(COMMIT, 7)], {1: 11, 3: 30, 4: 44}, 5),
    "unfinished": (CHANGES, STORED, 5),
    "aborted": ([*CHANGES, record(ABORT, 7), record(COMMIT, 7)], STORED, 5),
    "an id used again": ([*CHANGES, record(BEGIN, 7), update(3, 7, 33), record(COMMIT, 7)], STORED | {3: 33}, 5),
    "interleaved": (
        [record(BEGIN, 1), record(BEGIN, 2), update(1, 2, 12), update(1, 1, 11), record(COMMIT, 1), record(COMMIT, 2)],
        STORED | {1: 11},
        4,
    ),
    "a dead row in the side file": ([record(BEGIN, 7), txn_insert(3, 7, 30)], {1: 10, 2: 20}, 4),
}


@pytest.mark.parametrize("name", REPLAYS)
def test_replay(tmp_path, name):
    records, expected, next_id = REPLAYS[name]
    db = table_with_log(tmp_path, header() + b"".join(records))
    assert content(db) == expected
    assert db.store({"n": 0}) == next_id
    db.execute("DELETE FROM t")
    db.close()
    assert content(db) == {}


@pytest.mark.parametrize(
    "shift, expected", [(0, STORED | {2: 22}), (1, STORED | {1: 11, 2: 22}), (999, STORED | {1: 11, 2: 22})]
)
def test_checkpoint_counts_only_between_records(tmp_path, shift, expected):
    first, second = (record(BEGIN, 1) + update(id, 1, 11 * id) + record(COMMIT, 1) for id in (1, 2))
    assert content(table_with_log(tmp_path, header() + first + second, 24 + len(first) + shift)) == expected


def test_log_of_version_1_is_read_and_begun_anew(tmp_path):
    table_with_log(tmp_path, header(version=1) + record(INSERT, 4, rest=fields(n=40), version=1))
    db = open_database(tmp_path, durability="safe")
    db.use_table("t")
    assert db.store_batch([{"n": 50}, {"n": 60}]) == [5, 6]
    assert content(db) == STORED | {4: 40, 5: 50, 6: 60}
    assert (tmp_path / "t.corv.wal").read_bytes()[:24] == header(5)


def test_damaged_log_gives_the_records_before_the_damage(tmp_path):
    one, two = batch(4, 40, 50), batch(6, 60, 70)
    whole = header() + one + two
    table_with_log(tmp_path / "0", b"")
    cases = [(at, whole[:at]) for at in range(1, len(whole), 3)]
    cases += [(at, whole[:at] + bytes([whole[at] ^ 0x81]) + whole[at + 1 :]) for at in [0, *range(24, len(whole), 2)]]
    for number, (at, log) in enumerate(cases, 1):
        directory = shutil.copytree(tmp_path / "0", tmp_path / str(number), ignore=shutil.ignore_patterns(".*"))
        (directory / "t.corv.wal").write_bytes(log)
        db = open_database(directory)
        db.use_table("t")
        if at < 24:
            with pytest.raises(OSError, match=r"Invalid WAL header: .*t\.corv\.wal"):
                db.row_count()
            with pytest.raises(OSError, match="Invalid WAL header"):
                db.store({"n": 0})
            assert (directory / "t.corv.wal").read_bytes() == log
        else:
            assert content(db) == (STORED if at < 24 + len(one) else STORED | {4: 40, 5: 50})
        db.close()


def test_a_log_is_noticed_that_another_process_leaves_beside_an_open_table(tmp_path):
    db = table_with_log(tmp_path, b"")
    db.execute("UPDATE t SET n = 5 WHERE _id = 1")
    (tmp_path / "t.corv.wal").write_bytes(
        header() + record(BEGIN, 1) + update(1, 1, 11) + record(COMMIT, 1) + batch(4, 40)
    )
    db.execute("UPDATE t SET n = 12 WHERE _id = 1")
    db.close()
    assert content(open_database(tmp_path)) == STORED | {1: 12, 4: 40}


def test_a_transaction_gets_no_id_that_the_log_has(tmp_path):
    """A power cut has taken the numbers of the lock file, and another process is about to replay the log."""
    db = table_with_log(tmp_path, header() + batch(4, 40, 50))
    (tmp_path / "t.corv.lock").write_bytes(b"")
    with (tmp_path / "t.corv.lock").open("rb") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        db.execute("BEGIN; INSERT INTO t VALUES (60)")
    db.execute("COMMIT")
    assert content(db) == STORED | {4: 40, 5: 50, 6: 60}


def test_replay_gives_every_kind_of_value_again(tmp_path):
    types = ["bool", "float32", "binary", "blob", "date", "timestamp", "float32_vector", "float16_vector"]
    values = [True, 0.1, b"\xff", bytes(300_000), 19_000, 1 << 50, [0.1, 0.2], [0.3, 65_000.0]]
    db = open_database(tmp_path / "a", durability="safe")
    db.create_table("t", {f"c_{type}": type for type in types})
    db.create_quantized_column("c_float32_vector", "companion", "int8")
    shutil.copytree(tmp_path / "a", tmp_path / "b")
    row = {f"c_{type}": value for type, value in zip(types, values, strict=True)}
    db.store_batch([row | {"new": 1.5}, dict.fromkeys(row)])
    shutil.copy(tmp_path / "a" / "t.corv.wal", tmp_path / "b")
    assert open_database(tmp_path / "b").execute("SELECT * FROM t") == db.execute("SELECT * FROM t")
