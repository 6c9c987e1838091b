"""COPY FROM, COPY TO, and temporary tables made of files."""

import json
import math
import os
import re
from concurrent.futures import ThreadPoolExecutor
from decimal import Decimal
from pathlib import Path

import polars as pl
import pyarrow as pa
import pyarrow.parquet as pq
import pytest
from support import SANITIZED, arrow, open_database, open_memory_database, rows, run_python, scalar, start_python
from support.engine import testing
from support.faults import Scenario, check_failures, check_kills

COLUMNS = """(i BIGINT, f DOUBLE, "s, t" VARCHAR, price DECIMAL, b BOOLEAN, d DATE, at TIMESTAMP, raw VARBINARY, big BLOB,
              v FLOAT32_VECTOR, h FLOAT16_VECTOR, " " BIGINT)"""


@pytest.fixture(autouse=True)
def in_scratch_directory(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)


def names(db, table):
    return arrow(db, f"SELECT * FROM {table}").column_names[1:]


@pytest.mark.parametrize("target", ["'x.csv'", "'x.tsv'", "'x.csv' (DELIMITER '.')", "'x.jsonl'", "'x.parquet'"])
def test_a_table_comes_back_from_its_export(state, tmp_path, target):
    db = state.open(tmp_path)
    for table in ["back", "inserted", "filtered", "t"]:
        db.execute(f"CREATE TABLE {table} {COLUMNS}")
    texts = ["", "null", "01234", 'a,"b"\t', "two\r\nlines\r", '"', "é" * 40, None]
    binaries = [b"", b"null", b"a,b", b"[97,98]", "é".encode() if "sv" in target else b"\xff\0", None]
    floats = [0.1, -0.0, 1e300, 5e-324, 1 / 3, 12.0, math.nan, math.inf, -math.inf, None]
    given = {
        "i": [-(2**63), 2**63 - 1, 0, None],
        "f": floats,
        "s, t": texts,
        "price": ["1.50", "9007199254740993.25", None],
        "b": [True, False, None],
        "d": ["1960-01-02", "2024-03-01", "+10000-01-01", None],
        "at": ["2024-03-01 12:30:00.000001", "1970-01-01 00:00:20.240229", "+10000-01-01 00:00:00", None],
        "raw": binaries,
        "big": binaries[::-1],
        "v": ["[0.1, -2]", "[1e30, 3]", None],
        "h": ["[1e6, -1e6]", "[0.5, 3]", None],  # the first two are infinities there
        " ": [7, None],
    }
    db.store_batch([{name: values[row % len(values)] for name, values in given.items()} for row in range(1500)])
    db.delete(1500)
    state.settle(tmp_path, more_rows=False)

    assert db.execute(f"COPY t TO {target}") == db.execute(f"COPY back FROM {target}")
    file = target.replace("'x.csv' (DELIMITER", "READ_CSV('x.csv', delimiter =")
    names = ", ".join(f'"{name}"' for name in given) if "json" in target else "*"  # members are sorted by their keys
    db.execute(f"INSERT INTO inserted SELECT {names} FROM {file}")
    db.execute(f"INSERT INTO filtered SELECT {names} FROM {file} WHERE _id IN (SELECT _id FROM {file}) ORDER BY _id")
    exported, far = arrow(db, "SELECT * FROM t"), ["d", "at"]  # Python's dates end with the year 9999
    for table in ["back", "inserted", "filtered"]:
        found = arrow(db, f"SELECT * FROM {table}")
        assert len(found) == 1499 and found.select(far) == exported.select(far)
        assert repr(found.drop(far).to_pydict()) == repr(exported.drop(far).to_pydict())
    db.close()


def test_what_an_export_looks_like(db):
    db.execute("CREATE TABLE t (s VARCHAR, f DOUBLE, b BOOLEAN)")
    db.execute("COPY t TO 'empty.csv'; COPY t TO 'empty.json'; COPY t TO 'empty.parquet'")
    assert (Path("empty.csv").read_text(), Path("empty.json").read_text()) == ("_id,s,f,b\n", "")
    assert pq.read_table("empty.parquet").column_names == ["_id", "s", "f", "b"]

    db.execute("INSERT INTO t VALUES ('a,b', 1, TRUE), ('a;b', NULL, NULL)")
    db.execute("COPY t TO 'x' (FORMAT csv, HEADER false, DELIMITER ';')")
    assert Path("x").read_text() == '1;a,b;1;true\n2;"a;b";null;null\n'
    db.execute("COPY t TO 'x.txt'")
    assert Path("x.txt").read_text().splitlines()[1] == '1,"a,b",1,true'
    db.execute("COPY t TO 'x' (FORMAT json)")
    assert Path("x").read_text().splitlines()[0] == '{"_id":1,"b":true,"f":1.0,"s":"a,b"}'

    db.execute("CREATE VIEW v AS SELECT s FROM t; UPDATE t SET s = ''; COPY v TO 'x.csv'")
    assert Path("x.csv").read_text() == 's\n""\n""\n'  # an empty line is no row
    db.execute("UPDATE t SET s = '\ufeff'; COPY v TO 'x' (FORMAT csv, HEADER false); UPDATE t SET s = ''")
    assert rows(db, "SELECT f0 FROM READ_CSV('x', header = false)") == [("\ufeff",)] * 2
    db.execute("CREATE VIEW w AS SELECT a.s, b.f, b.s FROM t a JOIN t b ON a._id = b._id; COPY w TO 'x.jsonl'")
    assert Path("x.jsonl").read_text().splitlines()[0] == '{"f":1.0,"s":"","s_1":""}'

    for target, message in {
        "'y' (FORMAT xml)": "Unsupported COPY TO format: XML",
        "'y' (FORMAT csv, DELIMITER 'l')": "The delimiter cannot be",
        "'y.parquet' (COMPRESSION zstd)": "Unknown option 'compression' for the file 'y.parquet'",
        "'y.csv.gz'": "COPY TO does not compress text: y.csv.gz",
        "'t.corv'": "Cannot export to 't.corv'",
        "'t.corv.blobs/packed.blob'": "Cannot export to",
        "'elsewhere/../indexes/t.idxcat'": "Cannot export to",
        "'fts_config.json'": "Cannot export to",
        "'none/y.parquet'": "Cannot create parquet file 'none/y.parquet': No such file",
    }.items():
        with pytest.raises(RuntimeError, match=message):
            db.execute(f"COPY t TO {target}")
    assert not list(Path().glob("y*"))
    Path("elsewhere/indexes").mkdir(parents=True)
    db.execute("COPY t TO 'elsewhere/indexes/x.csv'")

    db.create_table("bytes")
    db.store({"raw": b"\xff\x00"})
    with pytest.raises(RuntimeError, match="cannot hold bytes that are not UTF-8"):
        db.execute("COPY bytes TO 'y.csv'")


def test_an_export_keeps_links_pipes_and_permissions(db):
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (7)")
    Path("private").touch(0o600)
    Path("link.csv").symlink_to("private")
    Path("early.csv").symlink_to("link to later.csv")
    Path("link to later.csv").symlink_to("later.csv")
    db.execute("COPY t TO 'link.csv'; COPY t TO 'early.csv'")
    assert Path("later.csv").read_text() == "_id,n\n1,7\n" and not Path("later.csv").is_symlink()
    assert Path("private").read_text() == "_id,n\n1,7\n" and Path("private").stat().st_mode & 0o777 == 0o600
    db.execute(f"COPY t TO '{'n' * 251}.csv'")  # the longest name there is
    assert Path("n" * 251 + ".csv").read_text() == "_id,n\n1,7\n"
    os.mkfifo("pipe.csv")
    with ThreadPoolExecutor() as threads:
        received = threads.submit(Path("pipe.csv").read_text)
        db.execute("COPY t TO 'pipe.csv'")
        assert received.result() == "_id,n\n1,7\n"
    # What goes into a pipe can't be written again, so a text must not count as the name of a late key.
    Path("x.jsonl").write_text('{"n":7}\n' * 200 + '{"n":7,"late":1}\n')
    db.execute("CREATE VIEW v AS SELECT n FROM 'x.jsonl' ORDER BY IF(n = 8, 'late', 'early')")
    with ThreadPoolExecutor() as threads:
        received = threads.submit(Path("pipe.csv").read_text)
        db.execute("COPY v TO 'pipe.csv'")
        assert received.result() == "n\n" + "7\n" * 201
    with open("open.txt", "w") as file:  # as `/dev/stdout` is
        print("before", file=file, flush=True)
        db.execute(f"COPY t TO '/dev/fd/{file.fileno()}' (FORMAT csv)")
        print("after", file=file)
    assert Path("open.txt").read_text() == "before\n_id,n\n1,7\nafter\n"


@pytest.mark.parametrize("name", ["out.csv", "out.parquet"])
def test_an_export_that_fails_leaves_the_old_file(db, name):
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (7)")
    Path(name).touch()
    testing.begin_trace()
    db.execute(f"COPY t TO '{name}'")
    for change in range(len(testing.take_trace())):
        Path(name).write_text("old")
        testing.fail_at(change, full_disk=True)
        with pytest.raises(RuntimeError, match="No space left"):
            db.execute(f"COPY t TO '{name}'")
        testing.end_faults()
        assert [path.read_text() for path in Path().glob("out.*")] == ["old"]


def test_the_table_says_how_fields_are_read(db):
    db.execute("CREATE TABLE t (zip VARCHAR, n BIGINT CHECK (n > 0), note VARCHAR DEFAULT 'none')")
    Path("named.csv").write_text("n,_id,zip\n3.0,9,01234\n")
    Path("bare.csv").write_text("007,4,given\n")
    Path("x.json").write_text('{"columns":["zip","n"],"data":[[1.50,5]]}')
    db.execute("COPY t FROM 'named.csv'; COPY t FROM 'bare.csv' (HEADER false); COPY t FROM 'x.json'")
    stored = [(1, "01234", 3, "none"), (2, "007", 4, "given"), (3, "1.50", 5, "none")]
    assert rows(db, "SELECT * FROM t") == stored
    db.execute("CREATE TABLE both (n BIGINT, zip VARCHAR)")
    db.execute("INSERT INTO both SELECT f0, f0 FROM READ_CSV('bare.csv', header = false)")
    Path("x.csv").write_text("n,zip\n08,08\nN/A,none\n9,09\n")
    db.execute("INSERT INTO both SELECT n, zip FROM 'x.csv' WHERE zip <> 'none'")
    with pytest.raises(RuntimeError, match="CSV row 2: BIGINT column 'n' cannot take 'N/A'"):
        db.execute("INSERT INTO both SELECT n, zip FROM 'x.csv' WHERE zip <> '09'")
    assert rows(db, "SELECT n, zip FROM both") == [(7, "007"), (8, "08"), (9, "09")]
    bare = "SELECT f0, f0 FROM READ_CSV('bare.csv', header = false)"
    db.execute(f"DELETE FROM both; INSERT INTO both {bare} UNION ALL SELECT 5, 5 UNION ALL {bare}")
    assert rows(db, "SELECT n, zip FROM both") == [(7, "007"), (5, "5"), (7, "007")]
    Path("x.csv").write_text("n\n07\n7\n8\n")
    db.execute("DELETE FROM both; INSERT INTO both SELECT DISTINCT n, n FROM 'x.csv' ORDER BY n")
    assert rows(db, "SELECT n, zip FROM both") == [(7, "07"), (8, "8")]

    Path("x.csv").write_text("b\nt\nF\nTRUE\n0\n")  # PostgreSQL writes letters
    db.execute("CREATE TABLE flags (b BOOLEAN); COPY flags FROM 'x.csv'")
    assert rows(db, "SELECT b FROM flags") == [(True,), (False,), (True,), (False,)]

    for content, options, message in [
        ("n\n" + "1\n" * 600_000 + "3.5", "(on_bad_lines skip)", "CSV row 600001: BIGINT column 'n' cannot take '3.5'"),
        ("n\n1\n0", "", "CHECK"),
        ("n,other\n1,2", "", "INSERT target column 'other' does not exist"),
        ("1,2,3,4", "(HEADER false)", "The file has 4 columns but the table has 3"),
        ("n\n1", "(HEADER match)", "The option 'header' is true or false, and not 'match'"),
        ("n\n1", "(on_bad_lines 'drop')", "on_bad_lines must be 'error', 'skip', or 'warn'"),
        ("n\n1", "(FORMAT parquet)", "Parquet reader error: "),
        ("n\n1", "(FORMAT text)", "Unsupported COPY FROM format: TEXT"),
        ("n\n1", "(DELIMTER ';')", "Unknown option 'delimter' for the file 'x.csv'"),
        ("n\n1", "(FORMAT json, on_bad_lines skip)", "Bad lines can be passed over in CSV files only"),
        ("n\n1", "(FORMAT json, on_bad_lines pass)", "on_bad_lines must be 'error', 'skip', or 'warn'"),
    ]:
        Path("x.csv").write_text(content)
        with pytest.raises(RuntimeError, match=re.escape(message)):
            db.execute(f"COPY t FROM 'x.csv' {options}")
    pq.write_table(pa.table({"n": [None] * 40_000 + ["x"]}), "x.parquet")
    with pytest.raises(RuntimeError, match=r"column 'n'.* \(row 40001\)"):
        db.execute("COPY t FROM 'x.parquet'")
    assert rows(db, "SELECT * FROM t") == stored


@pytest.mark.parametrize("kind", ["csv", "jsonl", "json"])
def test_an_insert_reads_a_file_as_far_as_its_rows_go(db, kind):
    """Values that don't fit stand in rows that are left out, and the last row has a column that the first ones lack."""
    values = [*range(150), "N/A", *range(151, 160)]
    records = [{"n": value, "s": f"row {row}"} for row, value in enumerate(values)]
    match kind:
        case "csv":
            Path("x.csv").write_text("n,s\n" + "".join(f"{row['n']},{row['s']}\n" for row in records))
        case "jsonl":
            Path("x.jsonl").write_text("\n".join(map(json.dumps, [*records, {"n": 160, "s": "row 160", "late": 1}])))
        case "json":
            Path("x.json").write_text(
                json.dumps({name: {n: row[name] for n, row in enumerate(records)} for name in "ns"})
            )
    db.execute("CREATE TABLE t (n BIGINT, s TEXT)")
    for rest, count in [
        ("LIMIT 10", 10),
        ("WHERE n <> 'N/A' AND s <> 'row 160'", 159),
        ("WHERE s > 'row 1' LIMIT 70", 70),
    ]:
        db.execute(f"DELETE FROM t; INSERT INTO t SELECT n, s FROM 'x.{kind}' {rest}")
        assert rows(db, "SELECT COUNT(*), COUNT(n) FROM t") == [(count, count)]
    with pytest.raises(RuntimeError, match="row 151: BIGINT column 'n' cannot take 'N/A'"):
        db.execute(f"INSERT INTO t SELECT n, s FROM 'x.{kind}' LIMIT 151")
    if kind == "jsonl":
        with pytest.raises(RuntimeError, match="returns 3 columns but target has 2"):
            db.execute("INSERT INTO t SELECT * FROM 'x.jsonl' LIMIT 10")
        db.execute("INSERT INTO t SELECT (SELECT MAX(late) FROM 'x.jsonl') AS late, s FROM 'x.jsonl'")
        assert scalar(db, "SELECT COUNT(*) FROM t WHERE n = 1") >= 161


def test_the_keys_of_other_databases_are_not_lost(db):
    """A table has an `_id` of its own. The numbers in that column of a file may go, as another table gave them."""
    records = [{"_id": "507f1f77bcf86cd799439011", "n": 1}]
    Path("x.json").write_text(json.dumps(records))
    pl.DataFrame(records).write_parquet("x.parquet")
    Path("x.csv").write_text("_id,n\n" + "1,1\n" * 200 + "507f1f77bcf86cd799439011,1\n")
    db.execute("CREATE TABLE t (n BIGINT)")
    for source in ["x.json", "x.parquet", "x.csv"]:
        for load in [
            "COPY t FROM",
            "COPY new FROM",
            "CREATE TABLE new AS SELECT * FROM",
            "INSERT INTO t SELECT * FROM",
        ]:
            with pytest.raises(RuntimeError, match="SELECT _id AS key, "):
                db.execute(f"{load} '{source}'")
        db.execute(f"DROP TABLE IF EXISTS kept; CREATE TABLE kept AS SELECT _id AS key, * FROM '{source}'")
        assert rows(db, "SELECT key, n FROM kept ORDER BY key DESC LIMIT 1") == [("507f1f77bcf86cd799439011", 1)]
    with pytest.raises(RuntimeError, match="SELECT _id AS key, "):
        db.execute("INSERT INTO t (_id, n) VALUES ('507f1f77bcf86cd799439011', 1)")
    db.use_table("t")
    for store in [
        db.store,
        lambda row: db.store_batch([row]),
        lambda row: db.store_columnar({k: [row[k]] for k in row}),
    ]:
        with pytest.raises(ValueError, match="_id"):
            store(records[0])
        store({"_id": 7, "n": 2})
    assert rows(db, "SELECT * FROM t") == [(1, 2), (2, 2), (3, 2)]


def test_an_import_loses_no_column_and_no_digit(db):
    db.execute("CREATE TABLE t (n BIGINT, late VARCHAR DEFAULT 'none', price DECIMAL(38, 2))")
    Path("x.jsonl").write_text('{"n":1}\n' * 150 + '{"n":2,"late":"here"}\n')
    db.execute("COPY t FROM 'x.jsonl'")
    assert rows(db, "SELECT late FROM t WHERE n = 2") == [("here",)]
    db.execute("COPY fresh FROM 'x.jsonl'")
    assert rows(db, "SELECT n, late FROM fresh WHERE n = 2") == [(2, "here")]

    types = pa.schema({"n": pa.decimal128(30, 2), "price": pa.decimal128(30, 8)})
    prices = [Decimal("9007199254740993.25"), Decimal(0), Decimal("-0.00000001"), None]
    table = pa.table({"n": [Decimal("9007199254740993"), None, Decimal(-1), None], "price": prices}).cast(types)
    pq.write_table(table, "x.parquet")
    db.execute("DELETE FROM t; COPY t FROM 'x.parquet'")
    stored = [(2**53 + 1, "9007199254740993.25"), (None, "0"), (-1, "-0.00000001"), (None, None)]
    assert rows(db, "SELECT n, price FROM t") == stored

    Path("x.csv").write_text("n\n3.5\n")
    Path("x.jsonl").write_text('{"n": 3.5}\n')
    for name, type in [("float.parquet", pa.float64()), ("decimal.parquet", pa.decimal128(9, 2))]:
        pq.write_table(pa.table({"n": [Decimal("3.5")]}).cast(pa.schema({"n": type})), name)
    for name in ["x.csv", "x.jsonl", "float.parquet", "decimal.parquet"]:
        with pytest.raises(RuntimeError):
            db.execute(f"COPY t FROM '{name}'")
    assert rows(db, "SELECT n, price FROM t") == stored


def test_floats_come_back_from_csv_as_numbers(db):
    numbers = [1e19, 9.5, -1.5e300, 2.0**64]
    db.execute("CREATE TABLE t (x DOUBLE)")
    db.store_columnar({"x": numbers})
    db.execute("COPY t TO 'x.csv'")
    assert rows(db, "SELECT x FROM 'x.csv'") == [(number,) for number in numbers]
    Path("x.csv").write_text("x\n12345678901234567891\n")  # this one no float prints
    assert rows(db, "SELECT x FROM 'x.csv'") == [("12345678901234567891",)]


def test_new_tables_take_the_columns_of_the_file(db):
    pq.write_table(pa.table({"z": [b"x"], "_id": [9], "unit price": [1.5], "a INT PRIMARY KEY": [1]}), "x.parquet")
    db.create_table("bare")
    for table in ["bare", "new"]:
        db.execute(f"COPY {table} FROM 'x.parquet'")
        assert rows(db, f"SELECT * FROM {table}") == [(1, b"x", 1.5, 1)]
        assert names(db, table) == ["z", "unit price", "a INT PRIMARY KEY"]
        db.use_table(table)
        assert db.get_column_dtype("z") == "Binary"

    for name, content in {"x.csv": "a,b\n\n", "y.csv": "", "x.json": " \n", "y.json": "[]"}.items():
        Path(name).write_text(content)
        assert db.execute(f"COPY none FROM '{name}'") == db.execute("DELETE FROM new WHERE _id = 0")
        assert scalar(db, f"SELECT COUNT(*) FROM '{name}'") == len(arrow(db, f"SELECT * FROM '{name}'")) == 0
    assert db.list_tables() == ["bare", "new"]


def test_an_import_belongs_to_the_transaction(db):
    Path("x.csv").write_text("n\n" + "1\n" * 200 + "1.5\n")
    db.execute("CREATE TABLE old (n DOUBLE)")
    for end, kept in [("ROLLBACK", None), ("COMMIT", 201.5)]:
        db.execute("DROP TABLE IF EXISTS new; BEGIN; COPY old FROM 'x.csv'; COPY new FROM 'x.csv'")
        assert [scalar(db, f"SELECT SUM(n) FROM {table}") for table in ["old", "new"]] == [201.5] * 2
        db.execute(end)
        assert [scalar(db, f"SELECT SUM(n) FROM {table}") for table in ["old", "new"]] == [kept] * 2


@pytest.mark.parametrize("check", [check_kills, check_failures])
def test_an_import_happens_wholly_or_not_at_all(check, quick_path):
    Path("x.csv").write_text("n,s\n" + "1,a\n" * 3000)
    steps = [lambda db: db.execute("COPY t FROM 'x.csv'"), lambda db: db.execute("COPY new FROM 'x.csv'")]
    setup = "CREATE TABLE t (n BIGINT, s VARCHAR); INSERT INTO t VALUES (0, 'old')"
    check(Scenario("imports", lambda db: db.execute(setup), steps), quick_path, "fast")


def test_an_import_that_fails_when_much_is_written_leaves_nothing(db):
    """More rows than are held at once, so that row groups are in the file before the last line is seen."""
    line = ",".join("1" * 20) + "\n"
    Path("x.csv").write_text(line * 1_500_000 + "1\n")
    Path("one.csv").write_text(line)
    db.execute("COPY t FROM 'one.csv' (HEADER false)")
    for table in ["t", "new"]:
        with pytest.raises(RuntimeError, match="CSV row 1500001 has 1 fields"):
            db.execute(f"COPY {table} FROM 'x.csv' (HEADER false)")
    db.close()
    assert db.list_tables() == ["t"] and scalar(db, "SELECT COUNT(*) FROM t") == 1


@pytest.mark.parametrize(("unique", "megabytes"), [("UNIQUE)", "1024"), ("); CREATE UNIQUE INDEX by_k ON t (k)", "16")])
def test_keys_hold_across_the_parts_of_an_import(db, unique, megabytes, monkeypatch):
    """With the smaller budget most of the keys wait in files."""
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", megabytes)
    count, filler = 1_000_000, [f"c{number}" for number in range(20)]
    pl.DataFrame({"k": range(count)}).with_columns(**dict.fromkeys(filler, 1)).write_csv("x.csv")
    db.execute(f"CREATE TABLE t (n BIGINT AUTOINCREMENT, {' INT, '.join(filler)} INT, k BIGINT {unique}")
    Path("repeats.csv").write_text(Path("x.csv").read_text() + "0" + ",1" * len(filler))
    with pytest.raises(RuntimeError, match="[Dd]uplicate"):
        db.execute("COPY t FROM 'repeats.csv'")
    db.execute("COPY t FROM 'x.csv'")
    assert rows(db, "SELECT COUNT(*), MIN(n - k), MAX(n - k) FROM t") == [(count, 1, 1)]
    with pytest.raises(RuntimeError, match="[Dd]uplicate"):
        db.execute("INSERT INTO t (k) VALUES (7)")


@pytest.mark.skipif(SANITIZED, reason="the sanitizer's own memory hides the engine's")
def test_files_are_not_held_in_memory(tmp_path):
    block = pl.DataFrame({"n": range(10_000)}).with_columns(
        k=pl.col("n") % 7, s=pl.col("n").cast(str).str.pad_start(200, "x")
    )
    with open("x.csv", "wb") as file:
        for number in range(500):
            block.write_csv(file, include_header=number == 0)
    # Tables are mapped, and the system takes those pages back when it needs them. This limit counts all others.
    limited = """
        import os, resource
        resource.setrlimit(resource.RLIMIT_DATA, [os.path.getsize("x.csv") * 9 // 20] * 2)
        from support import *
        db = open_database(".")
        assert rows(db, "SELECT k, COUNT(s) FROM 'x.csv' GROUP BY k")[0] == (0, 714_500)
        db.execute("COPY t FROM 'x.csv'; COPY t TO 'x.parquet'; DROP TABLE t")
        os.remove("x.csv")
        db.execute("COPY t FROM 'x.parquet'; COPY t TO 'x.csv'; DROP TABLE t")
        assert scalar(db, "SELECT COUNT(*) FROM 'x.csv'") == 5_000_000
    """
    run_python(limited, env={"OPENBLAS_NUM_THREADS": "1"})
    os.remove("x.csv")


@pytest.mark.parametrize("in_memory", [False, True])
def test_temporary_tables(tmp_path, in_memory):
    db = open_memory_database() if in_memory else open_database(tmp_path)
    db.execute("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (0); CREATE VIEW v AS SELECT n FROM t")
    Path("x.TSV").write_text("n\ts\n1\ta,b\n2\n")
    with pytest.raises(OSError, match="Failed to register temp table: CSV row 2 has 1 fields"):
        db.register_temp_table("x", "x.TSV")
    db.register_temp_table("x", "x.TSV", on_bad_lines="skip")
    assert rows(db, "SELECT * FROM x") == [(1, 1, "a,b")]
    with pytest.raises(ValueError, match=re.escape("Temp table 'x' already exists. Use drop_temp_table() first.")):
        db.register_temp_table("x", "x.TSV")
    # It would hide a stored table of its name, and the rows meant for that would be gone with it.
    for name in ["t", "v"]:
        with pytest.raises(OSError, match=f"Failed to register temp table: Table '{name}' already exists"):
            db.register_temp_table(name, "x.TSV", on_bad_lines="skip")
    with pytest.raises(ValueError, match="Table already exists: x"):
        db.create_table("x")
    with pytest.raises(RuntimeError, match="already exists"):
        db.execute("CREATE TABLE x AS SELECT 1 AS n")

    Path("x.csv").write_text("a,b\n")
    db.register_temp_table("empty", "x.csv")
    assert names(db, "empty") == ["a", "b"] and db.list_tables() == ["t"]
    for name in ["x", "t", "../t", ""]:
        db.use_table("t")
        db.drop_temp_table(name)
        assert rows(db, "SELECT * FROM t") == [(1, 0)]
    db.close()
    assert not Path(".corv_tmp").exists()


def test_the_temporary_table_of_a_killed_process_is_in_nobodys_way(db):
    Path("x.csv").write_text("n\n1\n")
    killed = (
        "import os; from support import *; db = open_database('.'); db.register_temp_table('x', 'x.csv'); os._exit(9)"
    )
    with start_python(killed) as process:
        assert process.wait() == 9
    db.register_temp_table("x", "x.csv")
    assert scalar(db, "SELECT n FROM x") == 1


def test_route_families(db):
    texts = {
        "SELECT 1": "read",
        "COPY t TO 'x'": "write",
        "BEGIN": "transaction",
        "RESET x": "session",
        "a; b": "multi",
    }
    assert {text: db._query_route_family(text) for text in texts} == texts
