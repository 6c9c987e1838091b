"""The five methods that read rows by one condition on one column."""

import pytest
from support import TABLE_STATES


@pytest.fixture(params=TABLE_STATES, ids=lambda state: state.name)
def table(request, tmp_path):
    state = request.param
    db = state.open(tmp_path)
    db.create_table("t")
    cells = {"s": ["a", "b", "a", None, "a"], "n": [1, 2, 2**53 + 1, 4, None], "x": [0.5, 1.5, None, 2.5, 3.5]}
    db.store_columnar(cells)
    state.settle(tmp_path)
    db.use_table("t")
    yield db
    db.close()


def columns(answer):
    return answer and answer["columns_dict"]


def test_pages_and_totals(table):
    by_text = table.retrieve_projected_by_string_eq_limit
    assert columns(by_text("s", "a", ["x", "_id"], 2, 1)) == {"x": [None, 3.5], "_id": [3, 5]}
    assert columns(by_text("s", "a", ["x"], 0, 0)) == {"x": []}
    assert columns(by_text("s", "z", ["x"], 2**64 - 1, 5)) == {"x": []}

    by_number = table.retrieve_by_numeric_range_limit
    assert columns(by_number("x", ">=", 1.5, 2, 0)) == {"_id": [2, 4], "s": ["b", None], "n": [2, 4], "x": [1.5, 2.5]}
    assert columns(by_number("n", ">", 2.0**53, 9, 0))["n"] == [2**53 + 1]
    assert columns(by_number("n", "=", 2**53 + 1, 9, 0))["n"] == [2**53 + 1]

    sql = "SELECT COUNT(*), SUM(n) AS total, AVG(x), MIN(n), COUNT(x) FROM whatever"
    totals = table.execute_filtered_numeric_agg(sql, "t", "n", "<=", 4)
    assert columns(totals) == {"COUNT(*)": [3], "total": [7], "AVG(x)": [1.5], "MIN(n)": [1], "COUNT(x)": [3]}
    exact = table.execute_filtered_numeric_agg("SELECT COUNT(*)", "t", "n", "=", 2**53 + 1)
    assert columns(exact) == {"COUNT(*)": [1]}
    none = table.execute_filtered_numeric_agg(sql, '"t"', "n", "<", 0)
    assert columns(none) == {"COUNT(*)": [0], "total": [None], "AVG(x)": [None], "MIN(n)": [None], "COUNT(x)": [0]}


def test_dates_times_and_booleans_by_their_numbers(db):
    db.create_table("t", {"day": "date", "at": "timestamp", "flag": "bool"})
    db.store_columnar({"day": [1, 5, 9], "at": [10, 50, 90], "flag": [False, True, True]})
    cases = [("day", ">", 4, [2, 3]), ("day", "<", 5.5, [1, 2]), ("day", "<=", float("inf"), [1, 2, 3])]
    cases += [("at", ">=", 49.5, [2, 3]), ("at", "=", 50.5, []), ("flag", "=", True, [2, 3]), ("flag", "<", 0.5, [1])]
    for column, op, bound, ids in cases:
        assert columns(db.retrieve_by_numeric_range_limit(column, op, bound, 9, 0))["_id"] == ids
        count = db.execute_filtered_numeric_agg("SELECT COUNT(*)", "t", column, op, bound)
        assert columns(count) == {"COUNT(*)": [len(ids)]}


def test_first_rows(table):
    first = table.retrieve_projected_first_by_string_eq_limit1
    assert columns(first("s", "a", ["x", "n"])) == {"x": 0.5, "n": 1}
    whole = table.retrieve_first_by_string_eq_limit1("s", "b")
    assert columns(whole) in (None, {"_id": 2, "s": "b", "n": 2, "x": 1.5})  # none beside a side file


def test_what_is_refused(table):
    assert table.retrieve_projected_first_by_string_eq_limit1("s", "z", ["x"]) is None
    assert table.retrieve_projected_first_by_string_eq_limit1("s", "a", ["nope"]) is None
    assert table.retrieve_projected_by_string_eq_limit("nope", "a", ["x"], 1, 0) is None
    assert table.retrieve_projected_by_string_eq_limit("s", "a", [], 1, 0) is None
    with pytest.raises(IOError, match="column 'n' is not a string column"):
        table.retrieve_projected_by_string_eq_limit("n", "a", ["x"], 1, 0)
    assert table.retrieve_by_numeric_range_limit("x", "<>", 1, 1, 0) is None
    assert table.retrieve_by_numeric_range_limit("s", "<", 1, 1, 0) is None
    assert table.execute_filtered_numeric_agg("SELECT n", "t", "n", "<", 1) is None
    left = table.execute_filtered_numeric_agg("SELECT COUNT(*), MEDIAN(n)", "t", "n", "<", -9)
    assert left == {"columns_dict": {"COUNT(*)": [0]}, "rows_affected": 0}
    assert table.execute_filtered_numeric_agg("SELECT SUM(n)", "nope", "n", "<", 1) is None
    with pytest.raises((TypeError, OverflowError, ValueError)):
        table.retrieve_by_numeric_range_limit("x", "<", 1, -1, 0)
