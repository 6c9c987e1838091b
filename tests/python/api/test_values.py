"""Python objects on their way into a table and out again."""

import datetime
import decimal
import math
import struct

import numpy as np
import pandas as pd
import polars as pl
import pyarrow as pa
import pytest
from support import SANITIZED, arrow, run_python


def floats(*numbers):
    return struct.pack(f"<{len(numbers)}f", *numbers)


SCHEMA = dict(b="bool", i="int64", f="double", s="text", x="binary", l="blob", t="timestamp", d="date", v="f32_vector")
ROWS = [
    dict(b=True, i=-(2**63), f=0.1, s="größer", x=b"\0\xff", l=b"large", t=1705312800500000, d=19737, v=[1.0, 2.5]),
    dict.fromkeys(SCHEMA),
    dict(b=False, i=2**63 - 1, f=float("-inf"), s="", x=b"", l=b"", t=-1, d=-1, v=[0.0, -1.0]),
    dict(b=False, i=0, f=0.0, s="\0__NULL__\0", x=b"x", l=b"y" * 100_000, t=0, d=0, v=[3.0, 4.0]),
]
EXPECTED = [{"_id": id, **row, "v": row["v"] and floats(*row["v"])} for id, row in enumerate(ROWS, 1)]

STORERS = {
    "store": lambda db: [db.store(row) for row in ROWS],
    "store_one": lambda db: [db.store_one({**row, "v": row["v"] and np.array(row["v"])})[0] for row in ROWS],
    "store_batch": lambda db: db.store_batch(ROWS),
    "store_columnar": lambda db: db.store_columnar({name: [row[name] for row in ROWS] for name in SCHEMA}),
    "replace": lambda db: [id for id, row in zip(db.store_batch(ROWS[::-1]), ROWS, strict=True) if db.replace(id, row)],
}


def as_rows(columns):
    return [dict(zip(columns, row, strict=True)) for row in zip(*columns.values(), strict=True)]


def from_arrow(table):
    """With the values that the other methods give."""
    columns = table.to_pydict()
    columns["t"] = table["t"].cast(pa.int64()).to_pylist()
    columns["d"] = table["d"].cast(pa.int32()).to_pylist()
    columns["v"] = [vector and floats(*vector) for vector in columns["v"]]
    return as_rows(columns)


def imported(db, addresses):
    batch = pa.RecordBatch._import_from_c(addresses[1], addresses[0])
    db._free_arrow_ffi(*addresses)
    batch.validate(full=True)
    return batch


@pytest.mark.parametrize("storer", STORERS)
def test_every_reader_gives_what_any_method_stored(storer, state, tmp_path):
    db = state.open(tmp_path)
    db.create_table("order", SCHEMA)
    state.settle(tmp_path)
    ids = STORERS[storer](db)
    state.settle(tmp_path)

    assert ids == [1, 2, 3, 4]
    sql, names = 'SELECT * FROM "order"', ["_id", *SCHEMA]
    answers = {
        "retrieve": [db.retrieve(id) for id in ids],
        "retrieve_projected": [db.retrieve_projected(id, names)["columns_dict"] for id in ids],
        "retrieve_projected_row": [db.retrieve_projected_row(id, names) for id in ids],
        "retrieve_many": as_rows(db.retrieve_many(ids)["columns_dict"]),
        "retrieve_many_projected": as_rows(db.retrieve_many_projected(ids, names)["columns_dict"]),
        "retrieve_all": db.retrieve_all(),
        "query": db.query("_id > 0"),
        "execute": as_rows(db.execute(sql)["columns_dict"]),
        "_execute_pylist": as_rows(db._execute_pylist(sql)),
        "_execute_arrow_ipc": from_arrow(arrow(db, sql)),
        "execute_batch": from_arrow(pa.ipc.open_stream(db.execute_batch([sql])[0]).read_all()),
        "_execute_arrow_ffi": from_arrow(imported(db, db._execute_arrow_ffi(sql))),
        "_query_arrow_ffi": from_arrow(imported(db, db._query_arrow_ffi(""))),
    }
    assert [reader for reader, rows in answers.items() if rows != EXPECTED] == []
    db.close()


def test_rows_outlive_their_process(db, tmp_path):
    db.create_table("t", SCHEMA)
    db.store_batch(ROWS)
    code = "import sys, support; db = support.open_database(sys.argv[1]); db.use_table('t'); print(db.retrieve_all())"
    assert run_python(code, tmp_path) == f"{EXPECTED}\n"


class Index:
    def __index__(self):
        return 7


@pytest.mark.parametrize(
    ("value", "stored"),
    [
        (np.True_, True),
        (np.int32(5), 5),
        (Index(), 7),
        (np.float32(0.5), 0.5),
        (decimal.Decimal("1.5"), 1.5),
        (np.str_("007"), "007"),
        (bytearray(b"ab"), b"ab"),
        ([1, 2, 3], floats(1, 2, 3)),
        ((1, 2.5), floats(1, 2.5)),
        (np.arange(6).reshape(2, 3), floats(*range(6))),
        (np.arange(6, dtype=np.float32).reshape(2, 3), floats(*range(6))),
        (np.arange(6, dtype=np.float32).reshape(2, 3).T, floats(0, 3, 1, 4, 2, 5)),
        (np.arange(6, dtype=">f4"), floats(*range(6))),
    ],
    ids=lambda value: type(value).__name__,
)
def test_values_of_other_types(db, value, stored):
    db.create_table("t")
    ids = [db.store({"a": value, "_id": 9}), *db.store_batch([{"b": value}]), *db.store_columnar({"c": [None, value]})]
    cells = [db.retrieve(ids[0])["a"], db.retrieve(ids[1])["b"], db.retrieve(ids[3])["c"]]
    assert [(cell, type(cell)) for cell in cells] == [(stored, type(stored))] * 3


@pytest.mark.parametrize(
    "sequence",
    [
        [*range(8)],
        (*range(8),),
        range(8),
        np.arange(8, dtype=np.uint8),
        np.arange(8),
        pa.array(range(8)),
        pd.Series(range(8), index=range(8, 0, -1)),
        pl.Series(range(8)),
    ],
    ids=lambda sequence: type(sequence).__name__,
)
def test_the_column_says_what_a_sequence_is(db, sequence):
    """A vector or bytes: the numbers could be either. Of an array they are the bytes in which it lies."""
    db.execute("CREATE TABLE t (v FLOAT32_VECTOR, content BLOB)")
    row = {"v": sequence, "content": sequence}
    db.store(row)
    db.replace(db.store({"v": None}), row)
    db.store_batch([row])
    db.store_columnar({"v": [floats(*range(8)), sequence], "content": [b"", sequence]})
    own = sequence.tobytes() if isinstance(sequence, np.ndarray) else bytes(range(8))
    assert [row["v"] for row in db.retrieve_all()] == [floats(*range(8))] * 5
    assert [row["content"] for row in db.retrieve_all()] == [own, own, own, b"", own]


def test_an_array_of_bytes_stays_so_in_a_binary_column(db):
    db.execute("CREATE TABLE t (data BINARY)")
    sent = {bytes(range(4)): np.arange(4, dtype=np.uint8), floats(0.5, 2): np.array([0.5, 2]), floats(3, 4): [3.0, 4]}
    for sequence in sent.values():
        db.store({"data": sequence})
        db.store_batch([{"data": sequence}])
        db.store_columnar({"data": [sequence]})
    assert [row["data"] for row in db.retrieve_all()] == [stored for stored in sent for _ in range(3)]


def test_a_blob_takes_nothing_but_bytes(db):
    db.execute("CREATE TABLE t (content BLOB)")
    db.store({"content": np.void(b"12")})
    assert db.read_blob("content", 1) == b"12"
    for other in [[0.5], [256], np.array([None, "x"])]:
        with pytest.raises(ValueError, match="unsupported Python value"):
            db.store({"content": other})


def test_a_text_column_keeps_all_digits_and_takes_nan_for_missing(db):
    db.execute("CREATE TABLE t (price DECIMAL(20, 2), x DOUBLE, n BIGINT)")
    long, small, whole = decimal.Decimal("99999999999999.99"), decimal.Decimal("-1.2345678901234567E-9"), 2**53 + 1
    row = {"price": long, "x": long, "n": decimal.Decimal(whole)}
    db.store(row)
    db.store_batch([row, {**row, "price": decimal.Decimal("1.50")}])
    db.store_columnar(
        {"price": ["a", long, small, math.nan], "x": [1, long, small, math.nan], "new": [math.nan, "a", 5, long]}
    )
    db.store_columnar({"price": [math.nan]})
    db.replace(1, {**row, "price": math.nan})
    digits, little = str(long), "-0.0000000012345678901234567"
    stored = db.execute("SELECT price, x, n, new FROM t")["columns_dict"]
    assert stored["price"] == [None, digits, "1.5", "a", digits, little, None, None]
    assert repr(stored["x"]) == repr([float(long)] * 3 + [1.0, float(long), float(small), math.nan, None])
    assert stored["n"] == [whole] * 3 + [None] * 5
    assert stored["new"] == [None] * 4 + ["a", "5", digits, None]


@pytest.mark.parametrize(
    ("method", "argument", "message"),
    [
        ("store", {"n": 2**63}, r"^integer 9223372036854775808 is out of range .* -9223372036854775808\.\.=9"),
        ("store", {"n": np.uint64(2**63)}, "out of range"),
        ("store", {"v": []}, "^vector must be non-empty and contain only finite values$"),
        ("store", {"v": [1.0, 1e39]}, "only finite values"),
        ("store", {"v": ["x"]}, "unsupported Python value of type 'list'"),
        ("store", {"n": datetime.date.min}, "type 'date' for a Corvane column; convert it explicitly or pass None"),
        ("store", {"n": "x"}, "'n'"),
        ("store", {"n": 0.75}, "'n'"),
        ("store_columnar", {"n": np.array([1.0, 0.5])}, "'n'"),
        ("store", {"v": [1.0]}, "'v'"),
        ("store_one", {"v": [1.5, 2.5]}, "type 'list'"),
        ("store_batch", [{"n": 1}, {"n": "x"}], "'n'.*row 1|row 1.*'n'"),
        ("store_batch", [{"n": 1}, {"n": 2**70}], "out of range"),
        ("store_batch", [{"v": [1.0, 2.0]}, {"v": [1.0, 2.0, 3.0]}], "dimension"),
        ("store_columnar", {"n": [1, 2**70]}, "out of range"),
        ("store_columnar", {"n": [1, "x"]}, "'n'.*row 1|row 1.*'n'"),
        ("store_columnar", {"n": [None, datetime.datetime.min]}, "'datetime'.*column 'n', row 1"),
        ("store_columnar", {"n": (1,)}, "^Column 'n' must be a list$"),
        ("store_columnar", {"n": [1, 2], "v": [None]}, "same length: 'v' has 1 rows, expected 2$"),
        ("store_columnar", {"v": [[1, 2], None, [1]]}, "^Vector column 'v' row 2 has dimension 1, expected 2$"),
        ("store_columnar", {"v": [[1, "x"]]}, "^Vector column 'v' contains a non-numeric value$"),
        ("store_columnar", {"v": [np.array([np.nan, 1])]}, "must contain non-empty finite vectors$"),
    ],
)
def test_refused_values_leave_the_table_alone(db, method, argument, message):
    db.create_table("t")
    db.store({"n": 1, "v": [1.0, 2.0]})
    before = db._table_epoch(), db.retrieve_all()
    with pytest.raises(ValueError, match=message):
        getattr(db, method)(argument)
    assert (db._table_epoch(), db.retrieve_all()) == before


def test_rows_of_a_batch_may_differ(db):
    db.execute("CREATE TABLE t (a BIGINT DEFAULT 7)")
    db.store_batch([{"b": None, "a": 1}, {}, {"c": "x", "b": 2}, {"a": None, "b": 2.5}])
    assert db.execute("SELECT a, b, c FROM t")["columns_dict"] == {
        "a": [1, 7, 7, None],
        "b": [None, None, 2.0, 2.5],
        "c": [None, None, "x", None],
    }


def test_a_value_that_changes_what_is_being_read(db):
    class Saboteur:
        def __init__(self, sabotage):
            self.sabotage = sabotage

        def __float__(self):
            self.sabotage()
            return 1.0

    def emptied(container, key, wrap=lambda value: value):
        container[key] = wrap(Saboteur(container.clear))
        return container

    db.create_table("t")
    with pytest.raises(RuntimeError, match="list changed size"):
        db.store_columnar({"a": emptied([float(n) for n in range(100)], 50)})
    with pytest.raises(RuntimeError, match="list changed size"):
        db.store_batch(emptied([{"a": 1.0} for _ in range(100)], 50, lambda value: {"a": value}))
    with pytest.raises(RuntimeError, match="dictionary changed size during iteration"):
        db.store(emptied({"a": 0, "b": "text " * 9}, "a"))
    assert db.row_count() == 0

    assert db.store({"v": emptied([2.0, 0, 3.0], 1)}) == 1
    assert db.store({"a": Saboteur(lambda: db.store({"a": 5.0}))}) == 3
    assert db._execute_pylist("SELECT v, a FROM t") == {"v": [floats(2, 1), None, None], "a": [None, 5.0, 1.0]}


def test_equal_values_of_a_column_share_their_object(db):
    db.create_table("t")
    db.store_columnar({"n": [1000 + row % 2 for row in range(500)], "s": [f"text {row % 2}" for row in range(500)]})
    for column in db._execute_pylist("SELECT n, s, UPPER(s) AS u FROM t").values():
        assert len(set(map(id, column))) == 2


@pytest.mark.skipif(SANITIZED, reason="the sanitizer keeps freed memory")
def test_exported_structs_are_freed(db):
    db.create_table("t")
    db.store_columnar({"n": list(range(1000))})

    def resident_pages_after(count):
        for _ in range(count):
            imported(db, db._execute_arrow_ffi("SELECT n + 1 FROM t"))
            db._free_arrow_ffi(*db._execute_arrow_ffi("SELECT n + 1 FROM t"))
        with open("/proc/self/statm") as sizes:
            return int(sizes.read().split()[1])

    before = resident_pages_after(1000)
    assert resident_pages_after(10_000) - before < 100
