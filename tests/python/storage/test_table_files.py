"""A table's files: where writes go, what stands in them, and what becomes of damage and of other processes."""

import hashlib
import json
import os
import re
import struct
import subprocess
import zlib

import pyarrow as pa
import pytest
from support import SANITIZED, compact, finish, open_database, rows, run_python, scalar, start_python, table_path
from support.engine import testing
from support.side_formats import delta_store, read_delta_store, read_side_file, read_statistics, side_record
from support.table_format import Column, RowGroup, TableFile, read_table, write_table


def files(directory) -> set[str]:
    """What stands behind `t.corv` in the names of the files that hold rows or say something of them."""
    return {path.name.removeprefix("t.corv") for path in directory.glob("t.corv?*")} - {
        ".lock",
        ".life",
        ".wal",
        ".wal.meta",
    }


def group_ids(directory) -> list[list[int]]:
    return [group.ids for group in read_table((directory / "t.corv").read_bytes()).row_groups]


def reopened(db):
    db.close()
    db.use_table("t")
    return db


@pytest.fixture
def table(db):
    """Ids 1 to 3 in the table file."""
    db.create_table("t", {"n": "int64", "s": "string"})
    db.store_batch([{"n": 1, "s": "a"}, {"n": 2, "s": "b"}, {"n": 3, "s": "c"}])
    return db


def test_side_file_and_store_follow_their_formats(db, tmp_path):
    db.create_table("t", {"b": "bool", "s": "string", "f": "float64", "d": "date", "v": "float32_vector"})
    db.store({"v": [1.0, 2.0]})
    db.store({"b": True, "s": "é", "f": 0.5, "d": -1})
    db.store_batch([{"s": ""}, {"s": "x"}])
    assert read_side_file((tmp_path / "t.corv.delta").read_bytes()) == [
        ([2], {"d": [-1], "f": [0.5], "s": ["é"], "b": [True]}),
        ([3, 4], {"s": ["", "x"]}),
    ]
    assert (tmp_path / "t.corv.delta.meta").read_bytes() == struct.pack("<Q", 4)

    db.delete_batch([4, 3])
    db.execute("UPDATE t SET f = 5, d = 7 WHERE _id = 1")
    inode = (tmp_path / "t.corv.deltastore").stat().st_ino
    db.replace(2, {"b": False, "v": [3.0, 4.0]})
    db.execute("UPDATE t SET s = 'later' WHERE _id = 2")
    assert (tmp_path / "t.corv.deltastore").stat().st_ino == inode
    deleted, cells = read_delta_store((tmp_path / "t.corv.deltastore").read_bytes())
    assert deleted == [3, 4]
    assert cells == {
        (1, "f"): ("Float64", 5.0),
        (1, "d"): ("Date", 7),
        (2, "b"): ("Bool", False),
        (2, "s"): ("String", b"later"),
        (2, "f"): ("Null", False),
        (2, "d"): ("Null", False),
        (2, "v"): ("FixedList", struct.pack("<2f", 3, 4)),
    }


def test_files_from_elsewhere_are_read_and_compacted_in_order(db, tmp_path):
    columns = [Column("n", 5), Column("f", 11), Column("s", 12)]
    groups = [RowGroup([1, 50, 100], [[1, 50, 100]]), RowGroup([7, 6], [[7, 6], [0.7, 0.6], ["seven", "six"]])]
    (tmp_path / "t.corv").write_bytes(write_table(TableFile(columns, groups)))
    side = (
        side_record([105, 103, 109], f=[5, 3, 9]) + side_record([]) + side_record([50, 110], n=[0, 110], new=["", "x"])
    )
    (tmp_path / "t.corv.delta").write_bytes(side + side_record([111], n=[111])[:-1])
    cells = [(1, "n", "Int8", -1), (1, "f", "Float32", 1.5), (6, "n", "String", b"six"), (6, "f", "UInt16", 6)]
    cells += [(7, "N", "Int64", 0), (7, "f", "Array", [("Null",)]), (110, "new", "Json", b"[]"), (200, "n", "Int64", 0)]
    (tmp_path / "t.corv.deltastore").write_bytes(delta_store([100, 109], cells))

    db.use_table("t")
    expected = [
        (1, -1, 1.5, None, None),
        (50, 50, None, None, None),
        (7, 7, None, "seven", None),
        (6, None, 6.0, "six", None),
        (105, None, 5.0, None, None),
        (103, None, 3.0, None, None),
        (110, 110, None, None, "[]"),
    ]
    assert rows(db, "SELECT _id, n, f, s, new FROM t") == expected
    assert [db.retrieve(id)["_id"] for id, *_ in expected] == [id for id, *_ in expected]
    assert db.store({}) == 201  # else it would get the changes of a row that was lost
    compact(db)
    assert rows(db, "SELECT _id, n, f, s, new FROM t WHERE _id < 201") == sorted(expected)
    assert files(tmp_path) == {".stats"}


def test_a_column_outlives_the_row_that_brought_it(table, tmp_path):
    (tmp_path / "t.corv.delta").write_bytes(side_record([4], new=["x"]))
    assert reopened(table).delete(4)
    assert "new" in reopened(table).list_fields()


def test_text_of_the_side_file_that_is_not_utf8_is_repaired(table, tmp_path):
    (tmp_path / "t.corv.delta").write_bytes(side_record([4], s=["a?b"]).replace(b"?", b"\xff"))
    assert reopened(table).retrieve(4)["s"] == "a\ufffdb"


def test_a_torn_record_is_cut_off_before_the_next(table, tmp_path):
    table.store({"n": 4})
    with (tmp_path / "t.corv.delta").open("ab") as side:
        # Its numbers look like a later record, which ends with row 4.
        side.write(side_record([5, 6, 7, 8], n=[1, 4, 0, 0], s=["never acknowledged"] * 4)[:-20])
    table.store({"n": 5})
    assert rows(reopened(table), "SELECT n FROM t WHERE n > 3") == [(4,), (5,)]
    assert len(read_side_file((tmp_path / "t.corv.delta").read_bytes())) == 2


def test_where_new_rows_go(table, tmp_path):
    assert (tmp_path / "t.corv").read_bytes()[256:264] == b"CRVG\3\0\0\0"
    table.store({"n": 4})
    table.store_batch([{"n": 5}, {"n": None, "s": "e"}, {"n": 7, "s": "f"}, {"n": 8, "s": "g"}])
    assert files(tmp_path) == {".delta", ".delta.meta"}
    columns = [(ids, list(columns)) for ids, columns in read_side_file((tmp_path / "t.corv.delta").read_bytes())]
    assert columns == [([4], ["n"]), ([5], ["n"]), ([6], ["s"]), ([7, 8], ["n", "s"])]
    stored = rows(table, "SELECT n, s FROM t WHERE _id > 3")
    assert stored == rows(reopened(table), "SELECT n, s FROM t WHERE _id > 3")
    assert stored == [(4, None), (5, None), (None, "e"), (7, "f"), (8, "g")]

    inode = (tmp_path / "t.corv").stat().st_ino
    table.store_columnar({"n": list(range(70_000)), "s": ["same"] * 70_000})
    assert (tmp_path / "t.corv").stat().st_ino != inode and files(tmp_path) == {".stats"}
    before = (tmp_path / "t.corv").read_bytes()
    assert read_table(before).columns[1].type == 14  # coded as suits the bulk

    # Rows that the side file cannot hold gather in few row groups, behind everything that was there.
    for _ in range(50):
        table.store_batch([{"n": 1}, {"s": "one" * 2000}])
    assert (tmp_path / "t.corv").read_bytes()[256 : len(before)] == before[256:]
    assert len(group_ids(tmp_path)) <= 3 and files(tmp_path) == set()


@pytest.mark.parametrize("durability", ["fast", "safe"])
def test_deletions_become_bits_and_waste_is_rewritten(tmp_path, durability):
    db = open_database(tmp_path, durability=durability)
    db.create_table("t")
    db.store_columnar({"n": list(range(20_000))})
    for id in range(1, 41):
        db.delete(id)
    if durability == "fast":
        db.flush()
    assert files(tmp_path) == set()
    assert read_table((tmp_path / "t.corv").read_bytes()).row_groups[0].deleted == set(range(40))

    db.delete_where("_id <= 10000")
    assert len(group_ids(tmp_path)[0]) == 20_000
    db.delete(20_000)
    assert group_ids(tmp_path) == [list(range(10_001, 20_000))]
    assert reopened(db).store({"n": 0}) == 20_001


def test_rows_that_come_and_go_leave_nothing_to_fold(table, tmp_path):
    """And whoever knows the side file from before sees the rows that are there now."""
    table.store_batch([{"n": 4}, {"n": 5}])
    for n in (6, 7, 8):
        table.store({"n": n})
    seen = run_python(
        """
        import sys
        from support import open_database, rows
        db = open_database(sys.argv[1])
        db.use_table("t")
        for n in range(1000):
            assert db.delete(db.store({"n": n}))
        for id in (8, 6, 7):
            assert db.delete(id)
        db.store_batch([{"n": n} for n in range(4)])
        print(rows(db, "SELECT _id, n FROM t"))
        """,
        tmp_path,
    )
    assert files(tmp_path) == {".delta", ".delta.meta"}
    assert [ids for ids, _ in read_side_file((tmp_path / "t.corv.delta").read_bytes())] == [
        [4, 5],
        [*range(1009, 1013)],
    ]
    assert str(rows(table, "SELECT _id, n FROM t")) == seen.strip()
    table.store({"n": 9})
    assert scalar(reopened(table), "SELECT COUNT(*) FROM t") == 10


def test_the_bit_of_a_killed_process_holds_only_where_bits_count(tmp_path):
    def set_bit_of(id):
        with (tmp_path / "t.corv").open("r+b") as file:
            file.seek(256 + 32 + 100 * 8 + (id - 1) // 8)
            file.write(bytes([1 << (id - 1) % 8]))

    db = open_database(tmp_path, durability="safe")
    db.create_table("t")
    db.store_columnar({"n": list(range(100))})
    set_bit_of(50)
    db.delete(1)
    set_bit_of(70)
    compact(db)
    assert group_ids(tmp_path) == [[id for id in range(1, 101) if id not in (1, 70)]]


def test_a_kill_between_a_deletion_bit_and_the_epoch_is_noticed(tmp_path):
    db = open_database(tmp_path, durability="safe")
    db.create_table("t")
    db.store_columnar({"n": list(range(100))})
    code = """
        import sys
        from support.engine import testing
        from support import open_database
        db = open_database(sys.argv[1], durability="safe")
        db.use_table("t")
        print(db.delete(1), db.delete(3), flush=True)
        sys.stdin.read()
        testing.kill_at(1)  # the sync of the bit
        db.delete(2)
    """
    writer = start_python(code, tmp_path, stdin=subprocess.PIPE)
    writer.stdout.readline()
    assert not db.delete(1)
    epoch = db._table_epoch()
    writer.communicate()
    assert writer.returncode == testing.KILLED
    assert db.retrieve(2) is None and db._table_epoch() > epoch
    epoch = db._table_epoch()
    assert not db.replace(2, {"n": -1})
    assert (tmp_path / "t.corv.lock").read_bytes()[:8] == struct.pack("<Q", epoch)


def test_a_changed_vector_outlives_the_rows_that_gave_its_dimension(tmp_path):
    db = open_database(tmp_path, durability="safe")
    db.create_table("t", {"n": "int64", "v": "float16_vector"})
    db.store_batch([{"v": [1.0, 2.0]}] * 2)
    db.store({"n": 3})
    db.replace(3, {"v": [3.0, 4.0]})
    db.delete_batch([1, 2])
    assert scalar(reopened(db), "SELECT v FROM t") == [3.0, 4.0]


@pytest.mark.sizes
def test_side_file_and_store_do_not_grow_for_ever(table, tmp_path):
    text = "x" * 100_000
    for number in range(120):
        table.store({"n": number, "s": text})
    assert (tmp_path / "t.corv.delta").stat().st_size < 5 << 20
    for number in range(400):
        table.replace(1, {"n": number, "s": text})
    assert sum(path.stat().st_size for path in tmp_path.glob("t.corv.deltastore")) < 20 << 20
    assert reopened(table).retrieve(1)["n"] == 399 and table.row_count() == 123


def bytes_written(work) -> int:
    testing.begin_trace()
    work()
    return sum(len(written) for *_, written in testing.take_trace())


def test_long_rows_that_come_alone_are_seldom_written_again(db):
    db.execute("CREATE TABLE t (n BIGINT, b BINARY)")
    db.use_table("t")
    size, count = 20_000, 500
    written = bytes_written(lambda: [db.store({"n": n, "b": b"%05d" % n * (size // 5)}) for n in range(count)])
    assert written < 6 * size * count
    assert scalar(db, "SELECT COUNT(DISTINCT b) FROM t") == count


def test_truncate_writes_no_row_that_it_removes(table):
    table.store_columnar({"n": list(range(100_000))})
    table.execute("UPDATE t SET n = -1 WHERE n % 10000 = 1; INSERT INTO t (n) VALUES (7)")
    assert bytes_written(lambda: table.execute("TRUNCATE TABLE t")) < 10_000
    assert table.row_count() == 0


def test_a_fold_copies_columns_that_no_cache_keeps(db):
    db.create_table("t", {"n": "int", "s": "string"})
    db.set_compression("lz4")
    texts = [f"{n:06}" * 3000 for n in range(6000)]  # the first row group unpacks to more than the cache holds
    db.store_columnar({"n": list(range(6000)), "s": texts})
    db.execute("UPDATE t SET n = -1 WHERE n = 100")
    compact(db)
    assert rows(reopened(db), "SELECT s FROM t") == [(text,) for text in texts]


def test_a_change_of_every_row_passes_the_store_by(db, tmp_path):
    db.create_table("t")
    db.store_columnar({"n": list(range(300_000)), "x": [1] * 300_000})
    db.execute("UPDATE t SET x = n")
    assert ".deltastore" not in files(tmp_path)
    assert scalar(reopened(db), "SELECT COUNT(*) FROM t WHERE x = n") == 300_000


def test_statistics_are_left_by_a_rewrite_and_go_with_the_next_change(db, tmp_path):
    db.create_table("t")
    db.store_columnar(
        {"n": [5, None, -3], "f": [float("nan"), 2.0, 1.0], "b": [True, False, None], "s": ["a", None, "b"]}
        | {"huge": [2**53 + 1, 0, 0]}
    )
    statistics = read_statistics((tmp_path / "t.corv.stats").read_bytes())
    assert str(statistics.pop("f")) == "(3, nan, 1.0, 2.0, False)"
    assert statistics == {"n": (2, 2, -3, 5, True), "b": (2, 1, 0, 1, True), "s": (2, 0, 0, 0, False)}
    db.delete(1)
    assert ".stats" not in files(tmp_path)


def test_companions_are_derived_from_the_vectors_as_they_are_now(db):
    db.create_table("t", {"v": "float32_vector"})
    db.store_batch([{"v": None}] * 3)
    db.create_quantized_column("v", "early", "bf16")
    db.replace(2, {"v": [1.0, 2.0]})
    db.replace(3, {"v": [3.0, 4.0]})
    db.create_quantized_column("v", "late", "f16")
    with pytest.raises(
        OSError, match="Cannot drop source vector column 'v'; quantized columns depend on it: early, late"
    ):
        db.drop_column("v")
    db.rename_column("v", "w")
    db.store({"w": [5.0, 6.0]})
    vectors = [None, [1.0, 2.0], [3.0, 4.0], [5.0, 6.0]]
    assert rows(reopened(db), "SELECT w, early, late FROM t") == [(vector,) * 3 for vector in vectors]


def test_blobs_lie_where_their_size_says(db, tmp_path):
    db.create_table("t", {"b": "blob"})
    blobs = [os.urandom(size) for size in (0, 65_536, 65_537, 4_194_304, 4_194_305)]
    ids = [db.store({"b": blob}) for blob in [*blobs, blobs[-1]]] + db.store_batch([{"b": blobs[-1]}] * 2)
    modes = [info["mode"] for info in reopened(db).read_blob_infos("b", ids)]
    assert modes == ["inline"] * 2 + ["packed"] * 2 + ["dedicated"] * 4
    assert db.read_blobs("b", ids[:5]) == blobs and [row["b"] for row in db.retrieve_all()][:5] == blobs
    assert db.read_blob_ranges("b", ids[:5], [65_530] * 5, 100) == [blob[65_530:65_630] for blob in blobs]
    head = struct.pack("<4sBBQII", b"CBLB", 1, 1, len(blobs[3]), zlib.crc32(blobs[3]), 8)
    assert db.read_blob_descriptor("b", ids[3]) == head + struct.pack("<Q", 65_537)

    ending = f"-{zlib.crc32(blobs[-1]):08x}-4194305.blob"
    alone = tmp_path / "t.corv.blobs/objects" / (hashlib.md5(blobs[-1]).hexdigest() + ending)
    in_a_batch = {path.name for path in alone.parent.iterdir()} - {alone.name}
    assert len(in_a_batch) == 2 and all(re.fullmatch("[0-9a-f]{32}-[0-9a-f]{16}" + ending, name) for name in in_a_batch)

    os.truncate(alone, 1000)
    with pytest.raises(OSError, match=f"Blob length mismatch.*{alone.name}"):
        db.read_blob("b", ids[4])
    assert db.read_blob("b", db.store({"b": blobs[-1]})) == blobs[-1]  # half an object is not reused

    with (tmp_path / "t.corv.blobs/packed.blob").open("r+b") as packed:
        packed.write(bytes([blobs[2][0] ^ 1]))
        packed.truncate(100_000)
    assert db.read_blob_range("b", ids[2], 1) == blobs[2][1:]
    for id, message in [(ids[2], "Blob checksum mismatch"), (ids[3], "past the end")]:
        with pytest.raises(OSError, match=f"{message}.*packed.blob"):
            db.read_blob("b", id)


@pytest.mark.parametrize(
    ("mode", "length", "payload", "message"),
    [
        (0, 2**60, b"abc", "Blob length mismatch"),
        (1, 1, bytes(7), "Invalid packed blob descriptor"),
        (1, 2**60, bytes(8), "past the end"),
        (2, 1, b"../../t.corv", "Invalid dedicated blob object id"),
        (3, 1, b"file:///etc/passwd", "External blob URI descriptors are not materialized locally"),
        (4, 1, b"", "Unknown blob descriptor mode"),
    ],
)
def test_descriptors_that_lead_nowhere(db, tmp_path, mode, length, payload, message):
    cell = struct.pack("<4sBBQII", b"CBLB", 1, mode, length, 0, len(payload)) + payload
    (tmp_path / "t.corv").write_bytes(write_table(TableFile([Column("b", 19)], [RowGroup([1, 2], [[cell, b"plain"]])])))
    (tmp_path / "t.corv.blobs").mkdir()
    (tmp_path / "t.corv.blobs/packed.blob").write_bytes(b"packed")
    db.use_table("t")
    assert db.read_blob("b", 2) == b"plain"
    for read in (lambda: db.read_blob("b", 1), lambda: db.read_blob_range("b", 1, 0)):
        with pytest.raises(OSError, match=message):
            read()


LITTLE_MEMORY = f"""
import resource
def limit_memory(more):
    used = int(open("/proc/self/statm").read().split()[5]) * resource.getpagesize()
    if not {SANITIZED}:
        resource.setrlimit(resource.RLIMIT_DATA, (used + more, used + more))
"""

DAMAGE = """
import pathlib, sys
from support import open_database
path = pathlib.Path(sys.argv[1])
db, whole, errors = open_database(path.parent), path.read_bytes(), 0
limit_memory(2 << 30)
cut = [whole[:length] for length in range(len(whole))]
changed = [whole[:at] + bytes([whole[at] ^ bits]) + whole[at + 1:] for at in range(len(whole)) for bits in (1, 0xFF)]
for data in [*cut, *changed, whole + bytes(100), whole + b"\\xff" * 100, whole + whole]:
    db.close()
    path.write_bytes(data)
    try:
        db.use_table("t")
        assert len(db.retrieve_all()) == db.row_count() >= 2
    except (OSError, RuntimeError) as error:
        assert path.name in str(error), error
        assert path.read_bytes() == data
        errors += 1
print(errors)
"""


@pytest.mark.parametrize("name", ["t.corv.delta", "t.corv.deltastore"])
def test_damage_gives_rows_or_an_error_that_names_the_file(db, tmp_path, name):
    db.create_table("t", {"n": "int64", "s": "string", "b": "bool", "v": "int8_vector"})
    db.store_batch([{"v": [1.0, 2.0]}] * 3)
    db.store_batch([{"n": 1, "s": "one", "b": True}, {"n": 2, "s": "two", "b": False}])
    db.store({"s": "three"})
    db.delete(4)
    db.replace(1, {"s": "new", "b": True, "v": [3.0, 4.0]})
    assert int(run_python(LITTLE_MEMORY + DAMAGE, tmp_path / name)) > 0


def test_a_store_that_lacks_records_is_damaged_unless_an_append_was_lost(table, tmp_path):
    table.execute("UPDATE t SET n = 0")
    table.close()
    path = tmp_path / "t.corv.deltastore"
    whole = path.read_bytes()
    record = (len(whole) - 24) // 3
    for end in [16 + 2 * record, 24 + 2 * record]:
        path.write_bytes(whole[:end])
        assert rows(reopened(table), "SELECT n FROM t") == [(0,), (0,), (3,)]
        table.close()
    wrong_length = whole[:24] + struct.pack("<Q", 1000) + whole[32:]  # of the first record's name
    for damaged in [whole[:-20], whole[: len(whole) // 2], wrong_length]:
        path.write_bytes(damaged)
        for use in ["SELECT n FROM t", "UPDATE t SET n = 1"]:
            with pytest.raises(RuntimeError, match=r"Corrupt delta store.*t\.corv\.deltastore"):
                reopened(table).execute(use)
        table.close()
        assert path.read_bytes() == damaged


def test_a_snapshot_keeps_its_rows(table, tmp_path):
    table.store_columnar({"n": list(range(5000))})
    for id in range(100, 120):
        table.delete(id)
    table.store({"n": -1})
    table.replace(1, {"n": -2})
    reader = open_database(tmp_path)
    reader.execute("BEGIN")
    before = rows(reader, "SELECT * FROM t")
    for write in [
        lambda: table.delete(2),
        lambda: table.store({"n": -3}),
        lambda: table.replace(1, {"n": -4}),
        lambda: compact(table),
        table.delete_all,
    ]:
        write()
        assert rows(reader, "SELECT * FROM t") == before


def test_buffered_rows_outlive_what_other_processes_do(table, tmp_path):
    [first] = table.store_one_memtable({"n": 4, "s": "d"})
    run_python(
        """
        import sys
        from support import open_database
        db = open_database(sys.argv[1])
        db.use_table("t")
        db.store({"n": 5, "s": "e"})
        db.add_column("more", "bool")
        db.drop_column("n")
        """,
        tmp_path,
    )
    assert table.retrieve(first) == {"_id": 4, "s": "d", "more": None}
    table.store_one_memtable({"s": "f", "more": True})
    compact(table)
    assert rows(reopened(table), "SELECT _id, s FROM t WHERE _id > 3") == [(4, "d"), (5, "e"), (6, "f")]


# Each write keeps the sum of n at 0, and the rows of the churning process come and go in pairs.
CHURN = """
import random, sys
from support import compact, open_database
db, dice, pairs = open_database(sys.argv[1]), random.Random(0), []
db.use_table("t")
for step in range(1, 600):
    pairs.append(db.store_batch([{"n": step}, {"n": -step, "s": dice.choice([None, None, None, "row group"])}]))
    if step % 3 == 0:
        db.delete_batch(pairs.pop(dice.randrange(len(pairs))))
    if step % 7 == 0:
        db.execute(f"BEGIN; UPDATE t SET n = {step} WHERE _id = 1; UPDATE t SET n = -{step} WHERE _id = 2; "
                   "INSERT INTO t VALUES (0, 'together'); COMMIT")
    if step % 50 == 0:
        compact(db)
print([id for pair in pairs for id in pair])
"""

APPEND = """
import sys
from support import open_database
db = open_database(sys.argv[1])
db.use_table("t")
ids = [db.store({"n": 0, "s": "single"}) for _ in range(3000)]
assert all(db.delete(id) for id in ids[::3])
print([id for index, id in enumerate(ids) if index % 3])
"""


def test_readers_see_whole_writes_of_other_processes(db, tmp_path):
    db.create_table("t", {"n": "int64", "s": "string"})
    kept = db.store_batch([{"n": 0}, {"n": 0}])
    writers = [start_python(code, tmp_path) for code in (CHURN, APPEND)]
    while any(writer.poll() is None for writer in writers):
        [(total, count, distinct, first, together)] = rows(
            db,
            "SELECT SUM(n), COUNT(*), COUNT(DISTINCT _id), MAX(CASE WHEN _id = 1 THEN n END), "
            "SUM(CASE WHEN s = 'together' THEN 7 ELSE 0 END) FROM t",
        )
        assert (total, count, first) == (0, distinct, together)
    for writer in writers:
        kept += json.loads(finish(writer))
    assert [id for (id,) in rows(db, "SELECT _id FROM t WHERE s IS NULL OR s <> 'together'")] == sorted(kept)


def test_a_table_far_larger_than_memory_is_streamed_in_and_compacted(db, tmp_path):
    db.create_table("t")
    batch = pa.record_batch({"n": [*range(1000)] * 100, "s": [f"{number:0100}" for number in range(100_000)]})
    for _ in range(2):  # into a new file, then behind its end
        testing.append_arrow(table_path(db), pa.Table.from_batches([batch] * 20))
    db.delete_where("n = 7")
    db.store({"n": 7})
    size = (tmp_path / "t.corv").stat().st_size
    code = """
        import os, sys, threading
        os.sched_setaffinity(0, sorted(os.sched_getaffinity(0))[:2])
        from support import compact, open_database
        db = open_database(sys.argv[1])
        db.use_table("t")
        used = lambda: int(open("/proc/self/status").read().split("RssAnon:")[1].split()[0]) * 1024
        before = peak = used()
        (thread := threading.Thread(target=compact, args=[db])).start()
        while thread.is_alive():
            peak = max(peak, used())
            thread.join(0.002)
        print(peak - before)
    """
    assert int(run_python(code, tmp_path)) < size / 3 or SANITIZED
    assert files(tmp_path) == {".stats"}
    assert rows(db, "SELECT COUNT(*), SUM(n), MAX(_id) FROM t") == [(3_996_001, 4000 * (499_500 - 7) + 7, 4_000_001)]


def test_ids_are_not_given_again_without_the_lock_file(db, tmp_path):
    db.create_table("t")
    ids = [db.store({"n": n}) for n in range(3)]
    db.close()
    (tmp_path / "t.corv.lock").unlink()
    db.use_table("t")
    db.delete(ids[2])
    compact(db)
    db.close()
    assert db.store({"n": 4}) > ids[2]
