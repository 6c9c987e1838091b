"""update_numeric_by_id_inplace and update_numeric_by_id_batch."""

import math
from datetime import date

import pytest
from support import TABLE_STATES, rows


@pytest.fixture(params=[state for state in TABLE_STATES if state.name != "indexed"], ids=lambda state: state.name)
def table(request, tmp_path):
    """Rows 1 to 4, of which 3 is deleted, in each state that a table without indexes can be in."""
    state = request.param
    db = state.open(tmp_path)
    db.execute("CREATE TABLE t (i BIGINT, f DOUBLE, s TEXT, kept BIGINT NOT NULL, d DATE)")
    db.execute("INSERT INTO t VALUES (1, 1.5, 'a', 0, '2020-01-01'), (NULL, NULL, 'b', 0, NULL), (3, 3, 'c', 0, NULL)")
    db.execute("DELETE FROM t WHERE i = 3; INSERT INTO t (i, kept) VALUES (4, 0)")
    state.settle(tmp_path)
    db.use_table("t")
    if state.name == "indexed":
        pytest.skip("no column is free of indexes")
    return db


def test_numbers_are_found_by_id_wherever_the_row_lies(table):
    ids = [row["_id"] for row in table.retrieve_all()]
    big = 2**62 + 1
    assert table.update_numeric_by_id_batch([*ids, 999, 3], "i", [2.9, -2.9, big, 0, 0]) == [1, 1, 1, 0, 0]
    assert table.update_numeric_by_id_batch(ids, "f", [1, math.inf, 0.5]) == [1, 1, 1]
    assert table.update_numeric_by_id_inplace(999, "i", 1) == 0
    for column, value in [("i", math.nan), ("i", math.inf), ("i", 1e300), ("d", math.nan), ("d", 1e12)]:
        with pytest.raises(ValueError, match=f"column '{column}'"):
            table.update_numeric_by_id_inplace(ids[1], column, value)
        with pytest.raises(ValueError, match=f"column '{column}'"):
            table.update_numeric_by_id_batch(ids, column, [7, value, 7])
    assert rows(table, "SELECT i, f, d FROM t") == [(2, 1.0, date(2020, 1, 1)), (-2, math.inf, None), (big, 0.5, None)]


def test_the_last_of_several_numbers_for_a_row_counts(db):
    db.execute("CREATE TABLE parent (n BIGINT); CREATE TABLE child (p BIGINT REFERENCES parent(n))")
    db.use_table("parent")
    db.store_columnar({"n": list(range(1000))})
    db.execute("INSERT INTO child SELECT n FROM parent; DELETE FROM child")  # so many keys are worth an index
    assert db.update_numeric_by_id_batch([1, 2, 1], "n", [-5, -6, -7]) == [1, 1, 1]
    db.execute("INSERT INTO child VALUES (-6), (-7)")
    with pytest.raises(RuntimeError, match="(?i)foreign key"):
        db.execute("INSERT INTO child VALUES (-5)")


def test_what_the_columns_and_arguments_decide(db):
    db.execute("CREATE TABLE t (i BIGINT, s TEXT, kept BIGINT NOT NULL, k BIGINT); INSERT INTO t VALUES (1, 'a', 0, 0)")
    db.execute("CREATE INDEX by_k ON t (k) USING BTREE")
    for column in ["s", "kept", "k", "missing", "_id"]:
        assert db.update_numeric_by_id_inplace(1, column, 5) is None
        assert db.update_numeric_by_id_batch([1], column, [5]) is None
    assert db.update_numeric_by_id_inplace(-1, "i", 5) is None
    assert db.update_numeric_by_id_batch([1, -1], "i", [5, 5]) is None
    assert db.update_numeric_by_id_batch([], "i", []) == []
    with pytest.raises(ValueError, match="ids and values must have the same length"):
        db.update_numeric_by_id_batch([1, 2], "i", [5])
    with pytest.raises(TypeError, match="argument 'values'"):
        db.update_numeric_by_id_batch([1, 1], "i", [5, "x"])
    assert rows(db, "SELECT i, s, kept, k FROM t") == [(1, "a", 0, 0)]
