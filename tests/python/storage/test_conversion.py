"""What direct writes make of their values: new columns, single precision, companions."""

import struct

import pytest
from support import rows


def floats(content):
    return content and list(struct.unpack(f"<{len(content) // 4}f", content))


def test_new_columns_take_the_type_that_holds_all_their_values(db):
    db.create_table("t")
    db.store_batch(
        [
            {"flag": None, "z": None, "mixed": 1, "x": 1, "nothing": None, "raw": b"1"},
            {},
            {"flag": True, "z": 2, "mixed": "two", "x": 2.5, "a": 3, "_id": 99},
        ]
    )
    assert list(db.execute("SELECT * FROM t")["columns_dict"].items()) == [
        ("_id", [1, 2, 3]),
        ("a", [None, None, 3]),
        ("z", [None, None, 2]),
        ("x", [1.0, None, 2.5]),
        ("mixed", ["1", None, "two"]),
        ("nothing", [None] * 3),
        ("raw", [b"1", None, None]),
        ("flag", [None, None, True]),
    ]


def test_single_precision_is_the_same_wherever_the_row_lies(db):
    db.create_table("t", {"x": "float32"})
    ids = [db.store({"x": 0.1}), db.store({"x": 0.1}), *db.store_columnar({"x": [0.1] * 9000})]
    assert {db.retrieve(id)["x"] for id in ids[:3]} == set(floats(struct.pack("<f", 0.1)))
    assert [db.retrieve(id)["x"] for id in db.store_batch([{"x": 1e300}, {"x": 0.1}])] == [1e300, 0.1]


def test_companions_follow_their_source(db):
    db.create_table("t", {"n": "int", "v": "float32_vector"})
    db.create_quantized_column("v", "small", "bit1")
    db.store_batch([{"v": None}, {"v": [1.0, -3.0]}])
    db.store_columnar({"v": [[2.0, 4.0], None]})
    db.execute("UPDATE t SET v = '[-5, -1]' WHERE _id = 1")
    assert [floats(db.retrieve(id)["small"]) for id in range(1, 5)] == [[-3, -3], [2, -2], [3, 3], None]

    with pytest.raises(OSError, match="quantized vector column 'small' is system-maintained"):
        db.store({"v": [1.0, 2.0], "small": [1.0, 2.0]})
    with pytest.raises(OSError, match="write must include source vector column 'v' required by 'small'"):
        db.store_batch([{"v": [1.0, 2.0]}, {"n": 1}])
    assert db.row_count() == 4


def test_more_rows_than_are_held_at_once_arrive_together_or_not_at_all(db):
    db.create_table("few")
    db.store_columnar({"n": list(range(1500)), "s": ["x" * 100] * 1500})
    db.execute("CREATE TABLE t (x DOUBLE CHECK (x < 2998), s TEXT, d INT DEFAULT 7)")
    insert = "INSERT INTO t (x, s) SELECT a.n + b.n, CONCAT(a.s, b.n) FROM few a CROSS JOIN few b"
    with pytest.raises(RuntimeError, match="CHECK constraint violated"):
        db.execute(insert)
    assert db.row_count() == 0
    db.execute(insert + " WHERE a.n > 0 AND a.n < 1499")
    assert rows(db, "SELECT COUNT(*), MAX(x), SUM(d) FROM t") == [(1498 * 1500, 2997.0, 7 * 1498 * 1500)]


def test_a_replaced_row_brings_the_first_vectors_to_a_table_with_a_check(db):
    db.execute("CREATE TABLE t (n BIGINT CHECK (n > 0)); INSERT INTO t VALUES (1)")
    db.use_table("t")
    with pytest.raises(OSError, match="CHECK constraint violated"):
        db.replace(1, {"n": 0, "v": [1.0, 2.0]})
    assert db.replace(1, {"n": 2, "v": [1.0, 2.0]})
    assert rows(db, "SELECT n, v FROM t") == [(2, [1.0, 2.0])]
