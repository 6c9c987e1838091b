"""Directories as databases: names, the catalog and the schema registry, creating and dropping, closing."""

import contextlib
import mmap
import os
import resource
import shutil
import struct
import time
import zlib
from pathlib import Path

import pytest
from corvane import CorvStorage
from support import SANITIZED, open_database, rows, run_python, scalar
from support.engine import testing


def names_in(directory):
    return sorted(str(path.relative_to(directory)) for path in directory.rglob("*"))


def read_catalog(directory):
    """(generation, count, highest slot, the names of the slots up to it)"""
    content = (directory / ".corv_tables").read_bytes()
    assert len(content) == 139_296 and content[:16] == b"CRVTBL02" + struct.pack("<II", 2, 1024)
    generation, count, highest = struct.unpack_from("<QII", content, 16)
    names = []
    for start in range(32, 32 + 136 * (highest + 1), 136):
        length, name, checksum = struct.unpack_from("<I128sI", content, start)
        assert checksum == (zlib.crc32(content[start : start + 132]) if length else 0)
        names.append(name[:length].decode())
    return generation, count, highest, names


def read_registry(directory):
    content = (directory / ".corv_schemas").read_bytes()
    assert len(content) == 262_168 and content[:12] == b"CRVSCM01" + struct.pack("<I", 1)
    count, end = struct.unpack_from("<II", content, 12)
    records, start = {}, 24
    while start < end:
        name_length, schema_length = struct.unpack_from("<II", content, start)
        schema = start + 8 + name_length
        stop = schema + schema_length
        assert struct.unpack_from("<I", content, stop) == (zlib.crc32(content[start:stop]),)
        records[content[start + 8 : schema].decode()] = content[schema:stop]
        start = stop + 4
    assert len(records) == count
    return records


def test_catalog_and_registry_files(tmp_path):
    db = open_database(tmp_path)
    db.create_table("a", {"n": "int32"})
    db.create_table("b")
    db.execute('CREATE TABLE "c d" (s TEXT)')
    assert read_catalog(tmp_path) == (3, 3, 2, ["a", "b", "c d"])
    assert list(read_registry(tmp_path)) == ["a", "c d"]
    assert read_registry(tmp_path)["a"].startswith(struct.pack("<IH", 1, 1) + b"n\x04")
    assert not list(tmp_path.glob("*.corv"))

    db.drop_table("a")
    assert read_catalog(tmp_path) == (4, 2, 2, ["", "b", "c d"])
    db.create_table("E")
    db.drop_table("c_d")
    assert read_catalog(tmp_path) == (6, 2, 1, ["E", "b"])
    assert read_registry(tmp_path) == {}
    assert db.list_tables() == ["E", "b"]


def test_another_build_may_add_tables_through_maps(tmp_path):
    def sealed(content):
        return content + struct.pack("<I", zlib.crc32(content))

    db = open_database(tmp_path)
    db.create_table("a", {"n": "int32"})
    schema = read_registry(tmp_path)["a"]
    with open(tmp_path / ".corv_tables", "r+b") as names, open(tmp_path / ".corv_schemas", "r+b") as schemas:
        catalog, registry = mmap.mmap(names.fileno(), 0), mmap.mmap(schemas.fileno(), 0)
    for slot, name in enumerate([b"b", b"c"], start=1):
        catalog[32 + 136 * slot : 168 + 136 * slot] = sealed(struct.pack("<I128s", 1, name))
        catalog[16:32] = struct.pack("<QII", slot + 1, slot + 1, slot)
        record = sealed(struct.pack("<II", 1, len(schema)) + name + schema)
        start = 24 + slot * len(record)
        registry[start : start + len(record)] = record
        registry[12:24] = struct.pack("<III", slot + 1, start + len(record), slot + 1)
        db.list_tables()
    db.create_table("d", {"n": "int32"})
    assert read_catalog(tmp_path) == (4, 4, 3, ["a", "b", "c", "d"])
    assert read_registry(tmp_path) == dict.fromkeys("abcd", schema)


def test_full_catalog_and_registry_refuse_a_table(tmp_path):
    db = open_database(tmp_path)
    with pytest.raises(OSError, match=r"table schema registry .*\.corv_schemas is full"):
        db.create_table("wide", {letter * 60_000: "int" for letter in "abcde"})
    assert db.list_tables() == []

    for number in range(1024):
        (tmp_path / f"t{number}.corv").touch()
    with pytest.raises(OSError, match=r"table catalog .*\.corv_tables is full \(1024 tables\)"):
        db.create_table("more", {"n": "int"})
    assert "more" not in db.list_tables() and read_registry(tmp_path) == {}


def test_table_files_count_without_a_catalog(tmp_path):
    db = open_database(tmp_path / "old")
    for name in "abc":
        db.create_table(name)
        db.store({"name": name})
    shutil.copytree(tmp_path / "old", tmp_path / "new", ignore=shutil.ignore_patterns(".*", "c.corv*"))

    copy = open_database(tmp_path / "new")
    assert copy.list_tables() == ["a", "b"]
    with pytest.raises(ValueError, match="Table already exists: a"):
        copy.create_table("a")
    copy.create_table("z")
    assert read_catalog(tmp_path / "new") == (2, 3, 2, ["a", "b", "z"])

    shutil.copy(tmp_path / "old" / "c.corv", tmp_path / "new")
    copy.execute("CREATE TABLE IF NOT EXISTS c (other INT)")
    assert rows(copy, "SELECT name FROM c") == [("c",)]
    for name in "abcz":
        copy.drop_table(name)
    assert copy.list_tables() == []


@pytest.mark.parametrize("file", [".corv_tables", ".corv_schemas"])
def test_damaged_catalog_gives_the_answer_or_its_name(tmp_path, file):
    db = open_database(tmp_path)
    db.create_table("a", {"n": "int"})
    db.create_table("b", {"s": "text"})
    path = tmp_path / file
    whole = path.read_bytes()
    used = len(whole.rstrip(b"\0")) + 8
    damaged = [whole[:length] for length in [*range(used), len(whole) - 1]]
    for at in range(used):
        damaged += [whole[:at] + bytes([byte]) + whole[at + 1 :] for byte in {0, whole[at] ^ 1, whole[at] ^ 0xFF}]

    for content in damaged:
        path.write_bytes(content)
        try:
            assert db.list_tables() == ["a", "b"]
            db.use_table("b")
            assert db.list_fields() == ["s"]
        except OSError as error:
            assert str(path) in str(error)
            with pytest.raises(OSError):
                db.create_table("c", {"n": "int"})
            with pytest.raises(OSError):
                db.drop_table("a")
        assert path.read_bytes() == content


def test_names_stay_inside_the_directory(tmp_path):
    db = open_database(tmp_path / "root")
    for name, file in [
        ("../x", "__x"),
        ("/tmp/x", "_tmp_x"),
        ("été 2", "été_2"),
        ("a.b.c", "a/b_c"),
        ("/up.t", "_up/t"),
    ]:
        db.create_table(name)
        db.store({"n": 1})
        assert db.resolve_table_path_for_count(name) == str(tmp_path / "root" / f"{file}.corv")
    for name in ["x" * 300, "", "a.", "indexes.t"]:
        with pytest.raises((OSError, ValueError)):
            db.create_table(name)
    with pytest.raises(ValueError, match="Table already exists"):
        db.create_table("été!2")
    db.use_database_("../out")
    assert os.listdir(tmp_path) == ["root"] and not list(tmp_path.rglob("xxx*"))
    assert db.list_databases_() == ["___out", "_up", "a", "default"]
    db.use_database_("a")
    assert db.list_tables() == ["b.c"]


def test_memory_database_touches_no_file():
    testing.begin_trace()
    db, other = CorvStorage("corvane_memory:alone", durability="max"), CorvStorage("corvane_memory:alone")
    db.execute("CREATE TABLE t (n INT); CREATE TABLE sales.u (n INT); CREATE TEMP TABLE v (n INT); DROP TABLE v")
    db.execute("INSERT INTO t VALUES (1), (2)")
    db.use_database_("empty")
    assert rows(other, "SELECT n FROM t") == [(1,), (2,)]
    assert db.list_databases_() == ["default", "empty", "sales"]
    db.close()
    assert other.list_tables() == []
    assert testing.take_trace() == []


@pytest.mark.parametrize("way", ["drop_table", "drop_if_exists"])
def test_nothing_of_a_dropped_table_joins_the_next(tmp_path, way):
    db = open_database(tmp_path, durability="safe")
    db.create_table("t", {"n": "int", "b": "blob"})
    db.store_batch([{"n": 1, "b": bytes(1 << 20)}, {"n": 2}])
    db.execute("CREATE INDEX by_n ON t (n); INSERT INTO t (n) VALUES (3); UPDATE t SET n = 5 WHERE n = 1; ANALYZE t")
    db.drop_table("t") if way == "drop_table" else open_database(tmp_path, drop_if_exists=True)
    assert [name for name in names_in(tmp_path) if name[0] != "."] == ["indexes"]
    assert db.list_tables() == []

    db.create_table("t")
    assert db.store({"s": "new"}) == 1
    assert rows(db, "SELECT * FROM t") == [(1, "new")]


def test_directory_that_is_removed_and_made_again(tmp_path):
    for round in range(3):
        db = open_database(tmp_path / "db")
        db.create_table("t")
        assert [db.store({f"c{round}": n}) for n in range(2)] == [1, 2]
        db.store_one_memtable({f"c{round}": 2})
        assert db.list_fields() == [f"c{round}"]
        assert struct.unpack("<QQ", (tmp_path / "db" / "t.corv.lock").read_bytes()[:16]) == (4, 4)
        shutil.rmtree(tmp_path / "db")


def test_temporary_tables_belong_to_their_object(tmp_path):
    db, other = open_database(tmp_path), open_database(tmp_path)
    db.execute("CREATE TABLE t (n INT); INSERT INTO t VALUES (1); CREATE TEMP TABLE t (s TEXT)")
    other.execute("CREATE TEMP TABLE u (n INT); INSERT INTO u VALUES (7)")
    assert rows(db, "SELECT * FROM t") == [] and rows(other, "SELECT n FROM t") == [(1,)]
    db.execute("DROP TABLE t; CREATE TEMP TABLE v (n INT)")
    assert rows(db, "SELECT n FROM t") == [(1,)] and db.list_tables() == ["t"]
    db.close()
    assert [path.name for path in (tmp_path / ".corv_tmp").glob("*/*.corv")] == ["u.corv"]
    assert rows(other, "SELECT n FROM u") == [(7,)]
    other.close()
    assert not (tmp_path / ".corv_tmp").exists()


def test_sql_never_makes_a_temporary_table_the_current_one(tmp_path):
    with contextlib.closing(open_database(tmp_path)) as db:
        db.execute("CREATE TABLE t (n INT); CREATE TEMP TABLE r AS SELECT 1 AS n; CREATE TABLE IF NOT EXISTS r (n INT)")
        assert db.store({"n": 7}) == 1
    with contextlib.closing(open_database(tmp_path)) as db:
        assert rows(db, "SELECT n FROM t") == [(7,)]


def open_locks(directory):
    links = (os.path.realpath(f"/proc/self/fd/{number}") for number in os.listdir("/proc/self/fd"))
    return sum(link.startswith(str(directory)) and link.endswith(".corv.lock") for link in links)


with_many_descriptors = pytest.mark.skipif(
    resource.getrlimit(resource.RLIMIT_NOFILE)[1] < 2048, reason="the limit can't be raised"
)


@with_many_descriptors
def test_the_numbers_that_select_knows_are_left_to_the_program(tmp_path):
    open_database(tmp_path).execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    paths = {int(number): os.path.realpath(f"/proc/self/fd/{number}") for number in os.listdir("/proc/self/fd")}
    ours = [number for number, path in paths.items() if path.startswith(str(tmp_path))]
    assert ours and min(ours) >= 1024


@with_many_descriptors
def test_the_kernel_makes_room_for_these_numbers_before_there_are_threads():
    """The first statement of each process would else wait for it, and that of each child."""
    run_python("""
        import os
        room = lambda: int(open("/proc/self/status").read().split("FDSize:")[1].split()[0])

        def go_on_in_child():  # whose room is what the open files need
            if child := os.fork():
                os._exit(os.waitpid(child, 0)[1] != 0)

        go_on_in_child()
        assert room() < 1024
        import corvane
        go_on_in_child()
        assert room() > 1024
    """)


@pytest.fixture
def usual_limit():
    """As many open files as most systems allow."""
    limits = resource.getrlimit(resource.RLIMIT_NOFILE)
    resource.setrlimit(resource.RLIMIT_NOFILE, (1024, limits[1]))
    yield
    resource.setrlimit(resource.RLIMIT_NOFILE, limits)


@pytest.mark.usefixtures("usual_limit")
def test_few_files_of_many_databases_stay_open(tmp_path):
    def most_of_one_name():
        links = (os.path.realpath(f"/proc/self/fd/{number}") for number in os.listdir("/proc/self/fd"))
        names = [os.path.basename(link) for link in links if link.startswith(str(tmp_path))]
        return max(map(names.count, names))

    databases = [open_database(tmp_path / str(number)) for number in range(200)]
    for db in databases:
        db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1); CREATE VIEW v AS SELECT n FROM t")
        assert rows(db, "SELECT n FROM v") == [(1,)]
    assert most_of_one_name() <= 128
    for db in databases:
        db.close()
        assert db.list_tables() == ["t"]
    assert most_of_one_name() <= 128


def test_a_database_is_opened_again_and_again_beside_an_object_that_stays(tmp_path):
    code = """
        import resource, sys
        from support import open_database
        resource.setrlimit(resource.RLIMIT_NOFILE, (1024, 1024))
        first = open_database(sys.argv[1])
        first.execute("CREATE TABLE t (n BIGINT)")
        first.use_table("t")
        first.store_columnar({"n": list(range(100))})
        for number in range(100):
            db = open_database(sys.argv[1])
            db.execute(f"DELETE FROM t WHERE n = {number}")
            db.close()
    """
    run_python(code, tmp_path)


@pytest.mark.usefixtures("usual_limit")
def test_few_tables_stay_open_and_buffered_rows_are_kept(tmp_path):
    db = open_database(tmp_path)
    db.create_table("oldest", {"n": "int"})
    db.store_one_memtable({"n": 1})
    for number in range(80):
        db.create_table(f"t{number}")
        db.store({"n": number})
    assert open_locks(tmp_path) == 65
    assert rows(db, "SELECT n FROM t0 UNION ALL SELECT n FROM oldest") == [(0,), (1,)]
    db.close()
    assert open_locks(tmp_path) == 0
    read = "import sys, support; print(support.rows(support.open_database(sys.argv[1]), 'SELECT n FROM oldest'))"
    assert run_python(read, tmp_path) == "[(1,)]\n"


@pytest.mark.usefixtures("usual_limit")
def test_a_table_that_is_made_again_and_again_closes_no_other(tmp_path):
    db = open_database(tmp_path)
    db.execute("; ".join(f"CREATE TABLE t{number} (n INT)" for number in range(40)))
    for _ in range(100):
        db.execute("CREATE TABLE again (n INT); DROP TABLE again")
    assert open_locks(tmp_path) >= 40


def test_a_deletion_looks_for_foreign_keys_without_opening_every_table(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE parent (n INT PRIMARY KEY); INSERT INTO parent VALUES (1), (2)")
    for number in range(9):
        db.execute(f"CREATE TABLE t{number} (n INT); INSERT INTO t{number} VALUES (1)")
    db.execute("CREATE TABLE child (n INT REFERENCES parent (n)); INSERT INTO child VALUES (1)")
    db.close()
    db.execute("DELETE FROM parent WHERE n = 2")
    assert open_locks(tmp_path) == 2
    with pytest.raises(RuntimeError, match="referenced"):
        db.execute("DELETE FROM parent")


@pytest.mark.parametrize("in_memory", [False, True])
def test_names_of_no_table_take_no_memory(in_memory, tmp_path):
    place = f"corvane_memory:{tmp_path}/main" if in_memory else str(tmp_path / "main")
    db, reader = CorvStorage(place), CorvStorage(place)
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1)")
    reader.execute("BEGIN")
    assert rows(reader, "SELECT n FROM t") == [(1,)]
    db.execute("DROP TABLE t")

    def resident_after(names):
        for number in names:
            db.execute(f"DROP TABLE IF EXISTS gone{number}")
        return int(Path("/proc/self/statm").read_text().split()[1]) * os.sysconf("SC_PAGE_SIZE")

    before = resident_after(range(5_000))
    assert resident_after(range(5_000, 25_000)) - before < 10 << 20 or SANITIZED

    db.execute("CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('new')")
    assert (rows(reader, "SELECT * FROM t"), rows(db, "SELECT * FROM t")) == ([(1, 1)], [(1, "new")])
    with pytest.raises(RuntimeError, match="does not exist"):
        reader.execute("INSERT INTO t VALUES (2); COMMIT")
    db.close()


def test_failed_auto_flush_waits_for_flush(db):
    db.create_table("t", {"n": "int"})
    db.store_batch([{"n": 0}] * 10)
    db.set_auto_flush(rows=2)
    db.store_one_memtable({"n": 1})
    testing.fail_at(0, full_disk=True)
    assert db.store_one_memtable({"n": 2}) == [12]
    assert testing.end_faults()
    with pytest.raises(OSError, match="Failed to flush: No space left"):
        db.flush()
    db.flush()
    db.store_one_memtable({"n": 3})
    assert not db.has_pending_memtable_rows() and db.row_count() == 13


def test_a_kill_loses_few_buffered_rows(tmp_path):
    code = """
        import os, sys, support
        db = support.open_database(sys.argv[1])
        db.create_table("t", {"n": "int64"})
        for n in range(25_000):
            db.store_one_memtable({"n": n})
        os._exit(0)
    """
    run_python(code, tmp_path)
    assert scalar(open_database(tmp_path), "SELECT COUNT(*) FROM t") == 20_000


def test_few_bytes_of_buffered_rows_stay_in_memory(db):
    db.create_table("t", {"s": "string"})
    pending = [db.store_one_memtable({"s": "x" * (50 << 20)}) and db.has_pending_memtable_rows() for _ in range(10)]
    assert pending == [True] * 9 + [False]


def test_only_leftovers_are_swept(tmp_path):
    """Those without numbers only when they are old, as their writers lock nothing."""
    ages = {"a.corv.42.7.tmp": 0, "a.corv.deltastore.tmp": 61, "fts_config.json.42.7.tmp": 61}
    ages |= {"b.corv.tmp": 10, "c.corv.x.7.tmp": 3600, "d.corv.1.2.3.tmp": 3600}
    for name, age in ages.items():
        (tmp_path / name).touch()
        os.utime(tmp_path / name, (time.time() - age,) * 2)
    decision = tmp_path / ".corv_commit.7"
    decision.write_bytes(bytes(9))  # as after a power cut
    db = open_database(tmp_path)
    db.create_table("t")
    db.store({"n": 1})
    assert sorted(path.name for path in tmp_path.glob("*.tmp")) == list(ages)[3:]
    db.close()
    assert not decision.exists()
