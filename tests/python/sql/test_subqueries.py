"""A correlated subquery gives each outer row the answer that it has alone with that row's values put in."""

import datetime
import random
import re

import pytest
from support import open_memory_database, rows, scalar

COLUMNS = ["k", "s", "d", "v", "f"]

# What follows SELECT. The first group can run once for all keys; the second has to run for each.
SUBQUERIES = [
    "v FROM u WHERE u.k = t.k",
    "v FROM u WHERE t.k = k AND (u.s = t.s AND v > 2)",
    "f FROM u WHERE u.d = t.d",
    "DISTINCT v FROM u WHERE u.f = t.k",
    "v FROM u WHERE u.k + 1 = t.f",
    "MAX(v) AS k FROM u WHERE k = t.k",
    "COUNT(*) FROM u WHERE u.k = t.k AND u.s = t.s",
    "COALESCE(AVG(v), 3) FROM u WHERE u.d = t.d",
    "MIN(v) FROM u WHERE u.k = t.k HAVING COUNT(*) > 4",
    "COUNT(*) FROM u WHERE u.k = t.k GROUP BY s",
    "u.v FROM u JOIN u w ON w.k = u.v WHERE w.s = t.s AND u.k = t.k",
    "v FROM u WHERE u.k = t.k LIMIT 1",
    #
    "COUNT(*) FROM u WHERE u.k = t.k HAVING COUNT(*) < 4",
    "v FROM u WHERE u.k = t.k ORDER BY v DESC LIMIT 2 OFFSET 1",
    "DISTINCT v FROM u WHERE u.k = t.k ORDER BY v LIMIT 2 OFFSET 4",
    "v FROM u WHERE u.k = t.k AND u.f > t.f",
    "v FROM u WHERE u.k = t.k OR u.d = t.d",
    "MAX(v) - t.k FROM u WHERE u.k = t.k",
    "v FROM u WHERE v BETWEEN t.k AND t.f AND LENGTH(t.s) = LENGTH(s)",
    "SUM(v * t.f) FROM u WHERE u.k = t.k HAVING COUNT(*) >= t.k",
    "v FROM u WHERE u.d < t.d AND u.v <> t.k ORDER BY u.d DESC, u.v LIMIT 1",
    "MIN(v) FROM u WHERE u.s > t.s",
    "ROW_NUMBER() OVER (ORDER BY v) FROM u WHERE u.s = t.s",
    "v FROM (SELECT v, k FROM u WHERE u.s = t.s) part WHERE part.k = t.k",
    "v FROM u WHERE u.k = t.k AND EXISTS (SELECT 1 FROM u w WHERE w.v = u.v AND w.d = t.d)",
    "MAX(v) FROM (SELECT v FROM u WHERE u.k = t.k ORDER BY v LIMIT 2) part",
    "v FROM (SELECT v FROM u WHERE u.k = t.k ORDER BY f DESC, s, v) part LIMIT 1",
    "v FROM (SELECT v FROM u WHERE u.k = t.k ORDER BY f DESC, s, v LIMIT 3) part LIMIT 1 OFFSET 1",
    "* FROM (SELECT _id FROM u WHERE u.k = t.k) part",
    "n + 1 FROM (SELECT COUNT(*) AS n FROM u WHERE u.k = t.k) part WHERE n <> t.f",
    "v FROM (SELECT v FROM u WHERE u.k = t.k UNION SELECT k FROM u WHERE u.d = t.d) part",
    "v FROM (SELECT v FROM u WHERE u.k = t.k UNION ALL SELECT k FROM u ORDER BY v LIMIT 3) part",
    "part.v FROM u LEFT JOIN (SELECT k, MAX(v) AS v FROM u WHERE s = t.s GROUP BY k) part ON part.k = u.v WHERE u.k = t.k",
    "w.v FROM u RIGHT JOIN u w ON u.v = w.k AND u.f > 2 WHERE w.k = t.k AND w.v > 2",
    "MAX(u.v) FROM u FULL JOIN u w ON u.v = w.k WHERE w.k = t.k OR u.s = t.s",
    "w.v FROM u RIGHT JOIN u w ON u.v = w.k AND u.f > t.f WHERE w.k = t.k",
    "w.v FROM u RIGHT JOIN (SELECT v, k FROM u WHERE u.s = t.s) w ON u.v = w.k",
]


def literal(value):
    return "NULL" if value is None else f"'{value}'" if isinstance(value, str | datetime.date) else repr(value)


@pytest.fixture(scope="module")
def db():
    generator = random.Random(6)
    choices = [range(7), ["a", "b", "cc"], ["2024-01-01", "2024-01-02", "1969-12-31"], range(6), [1.0, 2.0, 2.5, 5.0]]
    db = open_memory_database()
    for name, keys in ("t", 7), ("u", 5):
        choices[0] = range(keys)
        values = (", ".join(literal(generator.choice([*column, None])) for column in choices) for _ in range(40))
        db.execute(f"CREATE TABLE {name} (k INT, s TEXT, d DATE, v INT, f DOUBLE)")
        db.execute(f"INSERT INTO {name} VALUES ({'), ('.join(values)})")
    yield db
    db.close()


def answer_alone(db, subquery, row):
    values = dict(zip(COLUMNS, map(literal, row), strict=True))
    values["s"] = f"CAST({values['s']} AS TEXT)"
    sql = re.sub(r"\bt\.(\w)", lambda reference: values[reference[1]], subquery)
    return [value for (value,) in rows(db, f"SELECT {sql}")]


@pytest.mark.parametrize("subquery", SUBQUERIES)
def test_agrees_with_a_loop(db, subquery):
    outer = rows(db, "SELECT _id, k, s, d, v, f FROM t")
    answers = {row[0]: answer_alone(db, subquery, row[1:]) for row in outer}
    members = [id for id, _, _, _, v, _ in outer if v is not None and v in answers[id]]
    assert members and any(answers.values())

    def ids(condition):
        return [id for (id,) in rows(db, f"SELECT _id FROM t WHERE {condition} (SELECT {subquery})")]

    assert ids("EXISTS") == [id for id in answers if answers[id]]
    assert ids("v IN") == members
    assert ids("v NOT IN") == [id for id in answers if id not in members]

    single = {id: answer[0] if answer else None for id, answer in answers.items() if len(answer) <= 1}
    listed = ", ".join(map(str, single))
    assert dict(rows(db, f"SELECT _id, (SELECT {subquery}) FROM t WHERE _id IN ({listed})")) == single
    if len(single) < len(answers):
        with pytest.raises(RuntimeError, match="more than one row"):
            db.execute(f"SELECT (SELECT {subquery}) FROM t")


def test_many_keys_in_many_batches():
    """One run for each key would take minutes."""
    db = open_memory_database()
    count = 1_200_000  # beyond the first chunk of outer rows
    db.create_table("big")
    db.store_columnar({"k": list(range(count)), "half": [k // 2 for k in range(count)]})
    pairs = "FROM big other WHERE other.half = big.k"
    assert scalar(db, f"SELECT COUNT(*) FROM big WHERE EXISTS (SELECT 1 {pairs})") == count // 2
    assert scalar(db, f"SELECT SUM((SELECT COUNT(*) {pairs})) FROM big") == count
    assert scalar(db, f"SELECT COUNT(*) FROM big WHERE k IN (SELECT (k - 1) / 2 {pairs})") == count // 2
    for source in (
        f"(SELECT k {pairs}) part",
        "big other RIGHT JOIN big later ON other.k = later.k WHERE later.half = big.k",
    ):
        assert scalar(db, f"SELECT SUM((SELECT COUNT(*) FROM {source})) FROM big") == count
    assert scalar(db, "SELECT COUNT(*) FROM big WHERE k NOT IN (SELECT half FROM big)") == count // 2


@pytest.mark.parametrize(
    ("condition", "distance"),
    [
        ("p.at < r.at", 1),
        ("p.at < r.at - 10", 11),
        ("p.at + 10 < r.at AND p.k = r.k", 12),
        ("p.at < r.at AND (r.at - p.at) % 5 = 0", 5),
    ],
)
def test_the_row_before(monkeypatch, condition, distance):
    """All pairs would take a gigabyte."""
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    db = open_memory_database()
    count = 20_000
    ats = [n * 7 % count for n in range(count)]
    db.create_table("r")
    db.store_columnar({"at": ats, "v": [at + 1 for at in ats], "k": [at % 4 for at in ats]})
    before = f"SELECT p.v FROM r p WHERE {condition} ORDER BY p.at DESC LIMIT 1"
    rows_before = count - distance
    assert rows(db, f"SELECT COUNT(v), SUM(at + 1 - v) FROM (SELECT at, ({before}) AS v FROM r) x") == [
        (rows_before, rows_before * distance)
    ]


@pytest.mark.parametrize(
    ("condition", "expected"),
    [
        ("r.k IN (SELECT p.k FROM r p WHERE p.at > r.at)", 9000),
        ("r.k NOT IN (SELECT p.k FROM r p WHERE p.at > r.at)", 1000),
        ("4 = (SELECT COUNT(DISTINCT p.at) FROM r p WHERE p.at >= r.at)", 1),
        ("r.at IN (SELECT MIN(late.at) - 9000 FROM late WHERE late.at > r.at GROUP BY late.at)", 1000),
    ],
)
def test_partners_by_comparison(monkeypatch, condition, expected):
    """All pairs would take more than the budget."""
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    db = open_memory_database()
    ats = [n * 7 % 10_000 for n in range(10_000)]
    db.create_table("late")
    db.store_columnar({"at": list(range(9000, 10_000))})
    db.create_table("r")
    db.store_columnar({"at": ats, "k": [at % 1000 for at in ats]})
    assert scalar(db, f"SELECT COUNT(*) FROM r WHERE {condition}") == expected


@pytest.mark.parametrize(("page", "expected"), [("LIMIT 1", [1, 0, 3997]), ("LIMIT 1 OFFSET 1", [2, 2, 3999])])
def test_the_nearest_rows(monkeypatch, page, expected):
    """All pairs would take half a gigabyte."""
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    db = open_memory_database()
    count = 4000
    db.create_table("r")
    db.store_columnar({"at": [n * 7 % count for n in range(count)]})
    nearest = f"SELECT p.at FROM r p WHERE p.at <> r.at ORDER BY ABS(p.at - r.at), p.at {page}"
    found = dict(rows(db, f"SELECT at, ({nearest}) FROM r"))
    assert [found[0], found[1], found[3998]] == expected
    assert all(abs(near - at) == 1 for at, near in found.items() if 0 < at < count - 1)


def test_deep_nesting_is_not_exponential(db):
    sql = "SELECT MAX(k) FROM u"
    for _ in range(40):
        sql = f"SELECT MAX(k) FROM u WHERE k <= ({sql})"
    assert scalar(db, sql) == 4
    sql = "SELECT 3"
    for level in range(40):
        sql = f"SELECT MAX(k) FROM u u{level} WHERE k = u{level + 1}.k AND k <= ({sql})"
    assert scalar(db, f"SELECT MAX(({sql})) FROM u u40") == 3


def test_the_latest_row_before_with_nulls_last(db):
    db.execute("CREATE TABLE gaps (n BIGINT, at BIGINT)")
    db.use_table("gaps")
    ats = [None if i % 3 == 0 else i * 7 % 101 for i in range(100)]
    db.store_columnar({"n": list(range(100)), "at": ats})
    for order in ["DESC", "DESC NULLS LAST", "ASC", "ASC NULLS FIRST"]:
        got = rows(
            db,
            f"SELECT r.n, (SELECT p.at FROM gaps p WHERE p.at < r.at ORDER BY p.at {order} LIMIT 1) FROM gaps r ORDER BY r.n",
        )
        pick = max if "DESC" in order else min
        assert got == [
            (n, at and pick((a for a in ats if a is not None and a < at), default=None)) for n, at in enumerate(ats)
        ], order


def test_exists_with_a_late_partner(db):
    db.execute("CREATE TABLE a (k BIGINT, n BIGINT); CREATE TABLE b (k BIGINT, n BIGINT)")
    db.use_table("a")
    db.store_columnar({"k": [1, 1, 2], "n": [4999, -1, 5]})
    db.use_table("b")
    db.store_columnar({"k": [1] * 5000, "n": list(range(5000))})
    on = "b ON b.k = a.k AND (b.n + a.n) % 10007 = 9998"
    assert rows(db, f"SELECT n FROM a LEFT SEMI JOIN {on}") == [(4999,)]
    assert rows(db, f"SELECT n FROM a LEFT ANTI JOIN {on}") == [(-1,), (5,)]
    last = "(SELECT b.n FROM b WHERE b.k = a.k AND b.n <= a.n AND (b.n + a.n) % 10007 = 98 ORDER BY b.n DESC LIMIT 1)"
    assert rows(db, f"SELECT n, {last} FROM a") == [(4999, None), (-1, None), (5, None)]
    last = "(SELECT b.n FROM b WHERE b.k = a.k AND b.n <= a.n AND (b.n + a.n) % 5000 = 98 ORDER BY b.n DESC LIMIT 1)"
    assert rows(db, f"SELECT n, {last} FROM a") == [(4999, 99), (-1, None), (5, None)]


def test_the_row_before_another(db):
    db.create_table("r")
    ats = [n * 7 % 300 for n in range(300)]
    db.store_columnar({"at": ats, "w": [at % 5 for at in ats]})
    before = "SELECT p.at FROM r p WHERE p.at < r.at AND p.w <> r.w AND (p.w + r.w) % 3 <> 1 ORDER BY p.at DESC LIMIT 1"

    def expected(at):
        return next((b for b in range(at - 1, -1, -1) if b % 5 != at % 5 and (at % 5 + b % 5) % 3 != 1), None)

    assert rows(db, f"SELECT at, ({before}) FROM r") == [(at, expected(at)) for at in ats]
