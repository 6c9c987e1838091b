"""Scans, filters and rows by id give one answer, wherever the rows lie."""

import concurrent.futures
import math
import operator
import random
import re
from pathlib import Path

import pyarrow as pa
import pytest
from support import SANITIZED, arrow, compact, open_database, open_memory_database, rows, run_python, scalar, table_path
from support import table_format as tf

BIG = 2**53
SCHEMA = dict(
    i="int64", big="int64", f="double", rate="double", s="text", city="text", b="bool", d="date", late="int64"
)


def make_row(number, draw):
    """Most columns grow with `number`, so that zone maps rule row groups out."""
    row = dict(
        i=number // 3 - 20,
        big=draw.choice([BIG, BIG + 1, BIG + 2, -(2**63), 2**63 - 1]),
        f=draw.choice([number / 8, number / 8, 0.3, 0.1 + 0.2, math.nan, float(BIG), -0.0]),
        rate=draw.choice([0.07, 0.05, math.nan, -0.0, 2.5, 0.06]),
        s=f"abcdefgh{number // 500}" + draw.choice(["", "_é", "%", "\\x", "x" * 40 + "needle"]),
        city=draw.choice(["", "Berlin", "Bern", "Köln", f"city {number // 700}"]),
        b=number % 1000 < 300,
        d=number // 100,
    )
    return {name: None if draw.random() < 0.1 else value for name, value in row.items()} | {"late": None}


class Table:
    """A table, and a model of it."""

    def __init__(self, db, columns=SCHEMA):
        self.db, self.rows, self.draw, self.columns = db, {}, random.Random(7), list(columns)
        db.create_table("t", dict(columns))

    def new_row(self, number):
        return {name: value for name, value in make_row(number, self.draw).items() if name in self.columns}

    def add(self, count, store=None):
        new = [self.new_row(len(self.rows) + number) for number in range(count)]
        ids = [store(row)[0] for row in new] if store else self.db.store_batch(new)
        self.rows |= {id: {"_id": id, "late": None, **row} for id, row in zip(ids, new, strict=True)}
        return self

    def compressed(self, codec):
        assert self.db.set_compression(codec)
        return self

    def compact(self):
        compact(self.db)
        return self

    def change(self):
        for id in self.draw.sample(sorted(self.rows), 60):
            row = self.new_row(self.draw.randrange(9000))
            assert self.db.replace(id, row)
            self.rows[id] |= row
        deleted = [1, *self.draw.sample(sorted(self.rows)[1:], 200)]
        self.db.delete_batch(deleted)
        self.rows = {id: row for id, row in self.rows.items() if id not in deleted}
        return self

    def add_late_column(self):
        self.db.add_column("late", "int64")
        [id] = self.db.store_one({"late": 5})
        self.rows[id] = {**dict.fromkeys(SCHEMA), "_id": id, "late": 5}
        return self

    def split(self, size):
        """The same rows in row groups of `size`."""
        path = Path(table_path(self.compact().db))
        table = tf.read_table(path.read_bytes())
        parts = [
            list(zip(*table.rows()[first : first + size], strict=True)) for first in range(0, len(self.rows), size)
        ]
        table.row_groups = [tf.RowGroup(ids, cells) for ids, *cells in parts]
        self.db.close()
        path.unlink()
        path.write_bytes(tf.write_table(table))
        self.db.use_table("t")
        return self


def without_late(db):
    return Table(db, {name: type for name, type in SCHEMA.items() if name != "late"})


STATES = {
    "one row group": lambda db: Table(db).add(9000).compact(),
    "several batches": lambda db: Table(db).add(40_000).compact().change(),
    "many row groups": lambda db: Table(db).add(3000).split(250),
    "lz4": lambda db: Table(db).compressed("lz4").add(9000),
    "zstd, changed": lambda db: Table(db).compressed("zstd").add(9000).change(),
    "side file": lambda db: Table(db).add(3000).compact().add(40, db.store_one),
    "buffered": lambda db: Table(db).add(3000).add(20, db.store_one).add(40, db.store_one_memtable),
    "changed": lambda db: Table(db).add(3000).split(250).add(300, db.store_one).change(),
    "late column": lambda db: without_late(db).add(3000).compact().add_late_column(),
    "memory": lambda db: Table(open_memory_database()).add(3000).change(),
}


@pytest.fixture(scope="module", params=STATES)
def table(request, tmp_path_factory):
    table = STATES[request.param](open_database(tmp_path_factory.mktemp("reading")))
    yield table
    table.db.close()


def on(column, holds):
    """A condition of three values."""
    return lambda row: None if (value := row[column]) is None or value != value else holds(value)


def like(column, expression):
    return on(column, lambda text: re.fullmatch(expression, text) is not None)


def both(*conditions):
    return lambda row: min((condition(row) for condition in conditions), key=[False, None, True].index)


def either(*conditions):
    return lambda row: max((condition(row) for condition in conditions), key=[False, None, True].index)


COMPARISONS = {"=": operator.eq, "<>": operator.ne, "<": operator.lt, "<=": operator.le}
CONSTANTS = {
    "_id": [5, 300.5],
    "i": [100, 2.5, -20, 1e30],
    "big": [BIG + 1, float(BIG), 2**63 - 1, 2.0**63],
    "f": [0.3, 0, 40, BIG + 1],
    "rate": [0, 0.06, 3],
    "s": ["abcdefgh1", "abcdefgh3_é", "abcdefgh"],
    "city": ["Bern", "", "Bonn"],
    "b": [0, 0.5],
    "late": [5],
}
CONDITIONS = {
    f"{column} {symbol} {constant!r}": on(column, lambda value, test=test, constant=constant: test(value, constant))
    for column, constants in CONSTANTS.items()
    for constant in constants
    for symbol, test in COMPARISONS.items()
} | {
    "b = TRUE": on("b", bool),
    "d >= '1970-01-11'": on("d", lambda day: day >= 10),
    "d IN ('1970-01-02', '1970-01-05')": on("d", lambda day: day in (1, 4)),
    "i BETWEEN 99.5 AND 200": on("i", lambda i: 99.5 <= i <= 200),
    "i BETWEEN NULL AND 200": on("i", lambda i: None if i <= 200 else False),
    "f BETWEEN 1 AND 200": on("f", lambda f: 1 <= f <= 200),
    "city BETWEEN 'Bern' AND 'Köln'": on("city", lambda city: "Bern" <= city <= "Köln"),
    "i IN (1, 2.5, 700)": on("i", lambda i: i in (1, 700)),
    "rate BETWEEN 0.05 AND 0.065": on("rate", lambda rate: 0.05 <= rate <= 0.065),
    "i IN (1, NULL)": on("i", lambda i: i == 1 or None),
    f"i IN {tuple(range(-20, 900, 7))}": on("i", lambda i: i in range(-20, 900, 7)),
    f"f IN {tuple(range(40))}": on("f", lambda f: f in range(40)),
    "city IN ('Köln', 'city 2', '')": on("city", lambda city: city in ("Köln", "city 2", "")),
    f"s IN {tuple(f'abcdefgh{n}%' for n in range(10))}": like("s", r"abcdefgh\d%"),
    "_id IN (2900, 1, 7, 7, -1, 99999)": on("_id", lambda id: id in (2900, 1, 7)),
    "s LIKE '%needle%'": like("s", ".*needle.*"),
    "s LIKE '%1abc%'": like("s", ".*1abc.*"),
    "s LIKE 'abcdefgh2%'": like("s", "abcdefgh2.*"),
    "s LIKE '%1\\__'": like("s", ".*1_."),
    "city LIKE 'K_ln'": like("city", "K.ln"),
    "city LIKE '%er%n'": like("city", ".*er.*n"),
    "f IS NULL": lambda row: row["f"] is None,
    "city IS NULL": lambda row: row["city"] is None,
    "late IS NULL": lambda row: row["late"] is None,
    "i < 0 AND city = 'Bern' AND f <> 0.3": both(
        on("i", lambda i: i < 0), on("city", lambda city: city == "Bern"), on("f", lambda f: f != 0.3)
    ),
    "i > 900 OR s LIKE '%é' AND b = TRUE": either(on("i", lambda i: i > 900), both(like("s", ".*é"), on("b", bool))),
    "_id IN (2, 3, 4, 5, 2000) AND i % 2 = 0": both(
        on("_id", lambda id: id in (2, 3, 4, 5, 2000)), on("i", lambda i: i % 2 == 0)
    ),
}


def columns_of(rows):
    return repr({name: [row[name] for row in rows] for name in ["_id", *SCHEMA]})


def test_conditions(table):
    wrong = []
    for text, condition in CONDITIONS.items():
        truths = [condition(row) for row in table.rows.values()]
        for sql, wanted in (text, True), (f"NOT ({text})", False):
            expected = [id for id, truth in zip(table.rows, truths, strict=True) if truth is wanted]
            if arrow(table.db, f"SELECT _id FROM t WHERE {sql}")["_id"].to_pylist() != expected:
                wrong.append(sql)
    assert wrong == []


@pytest.mark.parametrize("limit", [3, 1500, 10**6])
def test_columns_of_the_first_rows_that_pass(table, limit):
    for text in "_id <> 0.5", "b = TRUE", "s LIKE '%needle%'", "i IN (1, 2.5, 700)":
        expected = [row for row in table.rows.values() if CONDITIONS.get(text, bool)(row)][:limit]
        answer = table.db.execute(f"SELECT * FROM t WHERE {text} LIMIT {limit}")
        assert repr(answer["columns_dict"]) == columns_of(expected), text
    assert rows(table.db, f"SELECT _id FROM t LIMIT {limit}") == [(id,) for id in table.rows][:limit]


def test_one_schema_with_and_without_rows(table):
    conditions = "_id > 0", "_id = 2", "_id = 0", "i > 1e30"
    assert len({arrow(table.db, f"SELECT * FROM t WHERE {text}").schema for text in conditions}) == 1


@pytest.mark.parametrize(
    ("sql", "id_is_nullable"),
    [
        ("SELECT * FROM t", False),
        ("SELECT _id, content, bytes FROM (SELECT * FROM t WHERE _id > 9) u ORDER BY content", False),
        ("SELECT u._id, u.content, u.bytes FROM t LEFT JOIN t u ON u._id = t._id + 1", True),
        ("SELECT _id, content, bytes FROM t GROUP BY _id, content, bytes WITH ROLLUP", True),
    ],
)
def test_arrow_fields_of_ids_and_blobs(db, sql, id_is_nullable):
    db.create_table("t", {"content": "blob", "bytes": "binary"})
    db.store_batch([{"content": b"abc", "bytes": b"d"}, {}])
    answer = arrow(db, sql)
    answer.validate(full=True)
    fields = [("_id", pa.int64(), id_is_nullable), ("content", pa.large_binary()), ("bytes", pa.binary())]
    assert answer.schema == pa.schema(fields)
    assert answer.to_pydict() == db.execute(sql)["columns_dict"]


def test_rows_by_id(table):
    last = max(table.rows)
    ids = [last, 1, 0, last + 1, 2, 2, *random.Random(1).choices(range(last), k=5000)]
    expected = [table.rows[id] for id in ids if id in table.rows]
    assert repr(table.db.retrieve_many(ids)["columns_dict"]) == columns_of(expected)
    assert columns_of([row for id in ids if (row := table.db.retrieve(id))]) == columns_of(expected)


def test_like_patterns(db):
    def expression(pattern):
        inner = pattern.removeprefix("%").removesuffix("%")
        if "%" not in inner and "_" not in inner:
            return ".*".join(map(re.escape, pattern.split("%")))
        open_end = pattern.endswith("%") and not pattern.startswith("%") and "%" not in inner
        tokens = re.findall(r"\\[%_\\]|.", inner if open_end else pattern) + ["%"] * open_end
        return "".join({"%": ".*", "_": "."}.get(token, re.escape(token[-1])) for token in tokens)

    draw = random.Random(3)
    texts = ["".join(draw.choices("aabé%_\\", k=draw.choice([0, 1, 2, 3, 5, 50]))) for _ in range(400)]
    db.create_table("t", {"s": "text"})
    db.store_columnar({"s": texts})
    for pattern in {"".join(draw.choices("aabé%%_\\", k=draw.randrange(7))) for _ in range(1500)}:
        expected = [(text,) for text in texts if re.fullmatch(expression(pattern), text)]
        assert rows(db, f"SELECT s FROM t WHERE s LIKE '{pattern}'") == expected, pattern


def test_large_blobs_come_in_several_batches(db):
    blobs = [bytes([number]) * (9 << 20) for number in range(9)]
    db.create_table("t", {"n": "int64", "content": "blob"})
    db.store_columnar({"n": list(range(10)), "content": [*blobs, None]})
    assert db.execute("SELECT content FROM t WHERE n <> 4")["columns_dict"]["content"] == [*blobs[:4], *blobs[5:], None]
    assert rows(db, "SELECT n FROM t WHERE content IS NULL") == [(9,)]


@pytest.mark.skipif(SANITIZED, reason="the sanitizer has page faults of its own")
def test_ten_rows_touch_one_row_group(db, tmp_path):
    db.create_table("t", {"a": "int64"})
    db.store({"a": 1})
    path = Path(table_path(db))
    db.close()
    groups = [tf.RowGroup([number + 1], [[number], [bytes(70_000)]]) for number in range(1000)]
    path.unlink()
    path.write_bytes(tf.write_table(tf.TableFile([tf.Column("a", tf.INT64), tf.Column("x", tf.BINARY)], groups)))

    # The pages of the file that the process has faulted in, in kilobytes.
    code = """
        import re, sys, support
        db = support.open_database(sys.argv[1])
        assert len(support.rows(db, sys.argv[2])) == 10
        print(sum(map(int, re.findall(r"/t\\.corv\\n(?:.*\\n)+?Rss: *(\\d+)", open("/proc/self/smaps").read()))))
    """
    for sql in "SELECT a FROM t LIMIT 10", "SELECT a FROM t WHERE a BETWEEN 500 AND 509":
        assert 0 < int(run_python(code, tmp_path, sql)) < 7000, sql


@pytest.mark.skipif(SANITIZED, reason="the sanitizer has page faults of its own")
def test_a_page_touches_few_of_the_rows_before_it(db, tmp_path):
    count = 1_000_000
    db.create_table("t")
    db.store_columnar(
        {"i": list(range(count)), "x": [float(number ^ 1) if number else None for number in range(count)]}
    )
    compact(db)
    size = Path(table_path(db)).stat().st_size
    db.close()
    code = """
        import re, sys, support
        db = support.open_database(sys.argv[1])
        print(support.rows(db, sys.argv[2])[0][0])
        print(sum(map(int, re.findall(r"/t\\.corv\\n(?:.*\\n)+?Rss: *(\\d+)", open("/proc/self/smaps").read()))))
    """
    for sql, first in {
        "SELECT i FROM t ORDER BY x DESC NULLS LAST LIMIT 5": count - 2,
        "SELECT i, x FROM t WHERE i <> 5 ORDER BY x DESC NULLS LAST, i LIMIT 5": count - 2,
        "SELECT i, x FROM t LIMIT 5 OFFSET 900000": 900_000,
    }.items():
        # Each thread begins with a row group of its own.
        answer, kilobytes = run_python(code, tmp_path, sql, env={"CORV_SCAN_THREADS": "1"}).splitlines()
        assert int(answer) == first, sql
        assert int(kilobytes) << 10 < size / 2, sql


def test_threads_scan_while_one_writes(db):
    """Every write keeps the sum of `a` at 0. The subquery scans from inside the parallel loop of the outer scan."""
    db.create_table("t", {"a": "int64", "k": "int64"})
    db.store_columnar({"a": [1, -1] * 40_000, "k": [number // 2 % 3 for number in range(80_000)]})

    def write():
        for number in range(30):
            ids = db.store_batch([{"a": 5, "k": 1}, {"a": -5, "k": 1}] * (1 + number % 3 * 3000))
            db.delete_batch([*ids[:2], 2 * number + 1, 2 * number + 2])
            if number % 10 == 9:
                compact(db)

    def read(sql):
        while not writer.done():
            assert rows(db, sql) == [(0,)]

    nested = "SELECT SUM(a) FROM t WHERE (SELECT SUM(u.a) FROM t u WHERE u.k <= t.k) = 0"
    with concurrent.futures.ThreadPoolExecutor(4) as pool:
        writer = pool.submit(write)
        readers = [
            pool.submit(read, sql) for sql in ["SELECT SUM(a) FROM t", "SELECT SUM(a) FROM t WHERE k = 1", nested]
        ]
        for task in writer, *readers:
            task.result()


def test_text_borders_of_row_groups(db):
    db.execute("CREATE TABLE t (s TEXT)")
    db.use_table("t")
    db.store_columnar({"s": ["a" * 16 + c for c in "bcd"]})
    compact(db)
    db.close()
    for c in "abcde":
        text = "a" * 16 + c
        assert scalar(db, f"SELECT COUNT(*) FROM t WHERE s >= '{text}'") == sum(d >= c for d in "bcd")
        assert scalar(db, f"SELECT COUNT(*) FROM t WHERE s IN ('{text}', 'x')") == (c in "bcd")
        assert scalar(db, f"SELECT COUNT(*) FROM t WHERE s LIKE '{text}%'") == (c in "bcd")
    db.store_columnar({"s": ["a", "b"]})
    assert [scalar(db, f"SELECT COUNT(*) FROM t WHERE s IN ('{c}')") for c in "ab"] == [1, 1]
