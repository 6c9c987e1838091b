"""A value is the same by whatever road it comes: literals, parameters, files, Python, frames and other tables."""

import json
import random
from datetime import date, datetime, timedelta
from decimal import Decimal
from pathlib import Path

import duckdb
import pandas as pd
import polars as pl
import psycopg
import pyarrow as pa
import pyarrow.parquet as pq
import pytest
from support import arrow, rows, seeds
from support.servers import serving

COUNT = 60


def samples(type, dice):
    """Random values of a type as Python holds them, with some at the ends of its range."""

    def digits(most):
        return "".join(dice.choices("0123456789", k=dice.randint(1, most)))

    def moment():
        return datetime(1970, 1, 1) + timedelta(microseconds=dice.randrange(-(10**16), 10**17))

    makers = {
        "BIGINT": lambda: dice.choice([-(2**63), 2**63 - 1, 0, 2**53 + 1, dice.randrange(-(10**18), 10**18)]),
        "DOUBLE": lambda: dice.choice([1e19, -1e-7, 0.1, 1e300, dice.uniform(-1e9, 1e9), dice.randrange(10**6) / 100]),
        "TEXT": lambda: dice.choice(["", "it's", "null", "1.50", "NaN", "2024-01-01", 'a,"b"\nc', "ü\\x", digits(30)]),
        "DECIMAL(38, 12)": lambda: Decimal(f"{dice.choice(['', '-'])}{digits(20)}.{digits(12)}").normalize(),
        "BOOLEAN": lambda: dice.random() < 0.5,
        "DATE": lambda: moment().date(),
        "TIMESTAMP": moment,
    }
    return [makers[type]() if dice.random() > 0.1 else None for _ in range(COUNT)]


def plain(value):
    """As texts and numbers, which is how rows, frames and JSON hold it."""
    return str(value) if isinstance(value, date) else value


def literal(value):
    match value:
        case None:
            return "NULL"
        case bool() | int() | float():
            return str(value)
        case Decimal():
            return f"{value:f}" if "." in f"{value:f}" else f"{value:f}.0"
    return "'" + str(value).replace("'", "''") + "'"


def by_literals(db, values):
    db.execute(f"INSERT INTO t (x) VALUES {', '.join(f'({literal(value)})' for value in values)}")


def by_updates(db, values):
    db.execute(f"INSERT INTO t (x) VALUES {', '.join(['(NULL)'] * len(values))}")
    for id, value in enumerate(values, 1):
        db.execute(f"UPDATE t SET x = {literal(value)} WHERE _id = {id}")


def by_store(db, values):
    for value in values:
        db.store({"x": plain(value)})


def by_rows(db, values):
    db.store_batch([{"x": plain(value)} for value in values])


def by_frame(db, values):
    """Among texts, pandas has NaN for what is missing."""
    cells = [plain(value) for value in values]
    is_text = all(isinstance(cell, str | None) for cell in cells)
    db.store_columnar(pd.DataFrame({"x": pd.Series(cells, dtype="str" if is_text else object)}).to_dict("list"))


def by_replace(db, values):
    for id in db.store_batch([{"x": None}] * len(values)):
        db.replace(id, {"x": plain(values[id - 1])})


def by_json(db, values):
    def written(value):
        return literal(value) if isinstance(value, Decimal) else json.dumps(plain(value))

    Path("x.jsonl").write_text("".join(f'{{"x": {written(value)}}}\n' for value in values))
    db.execute("COPY t FROM 'x.jsonl'")


def by_parquet(db, values):
    is_decimal = any(isinstance(value, Decimal) for value in values)
    pq.write_table(pa.table({"x": pa.array(values, pa.decimal128(38, 12) if is_decimal else None)}), "x.parquet")
    db.execute("COPY t FROM 'x.parquet'")


def by_csv(db, values):
    by_literals(db, values)
    db.execute("COPY t TO 'x.csv'; DELETE FROM t; COPY t FROM 'x.csv'")


def by_select(db, values):
    by_literals(db, values)
    db.execute("CREATE TABLE other AS SELECT x FROM t; DELETE FROM t; INSERT INTO t (x) SELECT x FROM other")


def by_parameters(db, values):
    with serving("start_pg_server", Path.cwd()) as server:
        with psycopg.connect(f"postgresql://me@127.0.0.1:{server.port}/any", autocommit=True) as connection:
            connection.cursor().executemany("INSERT INTO t (x) VALUES (%s)", [(value,) for value in values])


ROADS = [by_literals, by_updates, by_store, by_rows, by_frame, by_replace]
ROADS += [by_json, by_parquet, by_csv, by_select, by_parameters]
TYPES = ["BIGINT", "DOUBLE", "TEXT", "DECIMAL(38, 12)", "BOOLEAN", "DATE", "TIMESTAMP"]


@pytest.mark.parametrize("type", TYPES)
@pytest.mark.parametrize("road", ROADS)
def test_every_road_stores_the_same(db, tmp_path, monkeypatch, road, type, seed=1):
    monkeypatch.chdir(tmp_path)
    values = samples(type, random.Random(f"{type} {seed}"))
    db.execute(f"CREATE TABLE t (x {type})")
    db.use_table("t")
    road(db, values)
    stored = [value for (value,) in rows(db, "SELECT x FROM t")]
    if type.startswith("DECIMAL"):  # of a file they have all the places of its type
        stored = [value and Decimal(value) for value in stored]
    assert stored == values


def by_r(table, path):
    """`write.csv`: row numbers, texts and dates in quotes, and NA for what is missing."""

    def written(value):
        match value:
            case None:
                return "NA"
            case bool():
                return str(value).upper()
            case str() | date():
                return '"' + str(value).replace('"', '""') + '"'
        return str(value)

    lines = [["", *table.column_names], *([str(n), *row.values()] for n, row in enumerate(table.to_pylist(), 1))]
    Path(path).write_text("".join(",".join(map(written, line)) + "\n" for line in lines))


def by_excel(table, path):
    table.to_pandas().to_csv(path, index=False, lineterminator="\r\n", encoding="utf-8-sig", date_format="%m/%d/%Y")


def by_duckdb(table, path):
    duckdb.connect().from_arrow(table).query("t", f"COPY t TO '{path}'")


WRITERS = [
    ("csv", by_r),
    ("csv", by_excel),
    *((ending, by_duckdb) for ending in ["csv", "json", "parquet"]),
    ("csv", lambda table, path: pl.from_arrow(table).write_csv(path)),
    ("json", lambda table, path: pl.from_arrow(table).write_json(path)),
    ("jsonl", lambda table, path: pl.from_arrow(table).write_ndjson(path)),
    ("parquet", lambda table, path: pl.from_arrow(table).write_parquet(path)),
    ("json", lambda table, path: table.to_pandas().to_json(path, date_format="iso")),
    ("jsonl", lambda table, path: table.to_pandas().to_json(path, orient="records", lines=True, date_format="iso")),
    ("parquet", lambda table, path: table.to_pandas().to_parquet(path)),
]


@pytest.mark.parametrize("seed", seeds(3))
def test_a_file_is_the_same_by_every_road(db, tmp_path, monkeypatch, seed):
    """COPY, INSERT and CREATE TABLE AS store the same values, or refuse the same one."""
    monkeypatch.chdir(tmp_path)
    dice = random.Random(seed)

    def outcome(*statements):
        try:
            db.execute("DROP TABLE IF EXISTS t;" + ";".join(statements))
        except RuntimeError as error:
            return str(error)
        return repr(arrow(db, "SELECT * FROM t").to_pydict())

    for number, (ending, write) in enumerate(WRITERS):
        types = {f"c{column}": dice.choice(TYPES) for column in range(dice.randint(2, 4))}
        columns = {}
        for name, type in types.items():
            # DuckDB's integers end before 1e19, and pandas' dates before 2262.
            values = [
                value for value in samples(type, dice) if value != 1e19 and 1700 < getattr(value, "year", 2000) < 2262
            ]
            columns[name] = pa.array((values * 60)[:180], pa.decimal128(38, 12) if type.startswith("DECIMAL") else None)
        file = f"{number}.{ending}"
        write(pa.table(columns), file)
        assert outcome(f"COPY t FROM '{file}'") == outcome(f"CREATE TABLE t AS SELECT * FROM '{file}'"), file

        # Members of a document are sorted, and R's files begin with the number of the row.
        names = arrow(db, f"SELECT * FROM '{file}' LIMIT 0").column_names
        declared = ", ".join(f"{name} {types.get(name, 'BIGINT')}" for name in names)
        table = f"CREATE TABLE t ({declared})"
        copied = outcome(table, f"COPY t FROM '{file}'")
        for rest in ["", "WHERE 1 = 1", "LIMIT 1000"]:
            assert outcome(table, f"INSERT INTO t SELECT * FROM '{file}' {rest}") == copied, (file, rest)


CONSTANTS = {"2": 2, "1.5": 1.5, "'a'": "a", "NULL": None}


class Expressions:
    """Random expressions over columns of all types. Some are refused."""

    def __init__(self, seed, constants=tuple(CONSTANTS)):
        self.dice = random.Random(seed)
        self.leaves = ["t.n", "t.x", "t.s", "t.d", "t.at", "t.n", "t.s", "t.d", *constants]

    def value(self, depth):
        if depth == 0 or self.dice.random() < 0.3:
            return self.dice.choice(self.leaves)
        a, b, c = (self.value(depth - 1) for _ in range(3))
        column = self.dice.choice(["t.n", "t.s", "t.d", "t.at"])
        return self.dice.choice(
            [
                f"COALESCE({a}, {b})",
                f"CASE WHEN {self.condition(depth - 1)} THEN {a} ELSE {b} END",
                f"CASE WHEN {column} IS NULL THEN {a} END",
                f"({a} {self.dice.choice('+-*/')} {b})",
                f"CONCAT({a}, {b})",
                f"{self.dice.choice(['GREATEST', 'LEAST', 'IFNULL', 'NULLIF'])}({a}, {b})",
                f"IF({self.condition(depth - 1)}, {a}, {b})",
                f"DECODE({column}, {a}, {b}, {c})",
                f"{self.dice.choice(['UPPER', 'LENGTH', 'ABS', 'YEAR', 'TO_DATE'])}({a})",
                f"DATE_ADD({a}, 1)",
            ]
        )

    def condition(self, depth):
        a, b = self.value(depth), self.value(depth)
        column = self.dice.choice(["t.n", "t.s", "t.d", "t.at"])
        return self.dice.choice(
            [
                f"{a} {self.dice.choice(['=', '<', '>=', '<>'])} {b}",
                f"{column} IS NOT NULL",
                f"{column} BETWEEN {a} AND {b}",
                f"{column} IN ({self.dice.choice(['1, 5', chr(39) + '2024-01-01' + chr(39)])})",
                f"INSTR(t.s, '{self.dice.choice('a12')}') > 0",
            ]
        )


def fill_table(db, seed):
    dice = random.Random(seed)
    texts = ["a", "12", "2024-01-01", "2024-01-01 10:00:00", "", None]
    db.execute("CREATE TABLE t (n BIGINT, x DOUBLE, s TEXT, d DATE, at TIMESTAMP); CREATE TABLE one AS SELECT 1 AS one")
    for _ in range(12):
        numbers = dice.choice([None, -1, 0, 5]), dice.choice([None, 0.5, -2.0])
        moments = (dice.choice([None, "2024-01-01", "1969-12-31"]) for _ in range(2))
        db.execute(f"INSERT INTO t VALUES ({', '.join(map(literal, [*numbers, dice.choice(texts), *moments]))})")


@pytest.mark.parametrize("seed", seeds(4))
def test_an_outer_column_is_what_it_is_in_its_own_query(db, seed):
    """Whether the subquery runs for each of a few rows or for many at once."""

    def outcome(sql):
        try:
            answer = arrow(db, sql)
        except RuntimeError:
            return "fails"
        return answer.schema.types, repr(answer.column(0).to_pylist())

    fill_table(db, seed)
    expressions = Expressions(seed)
    for _ in range(300):
        expression = expressions.value(3)
        for page in "", "WHERE _id <= 2", "WHERE _id = 5":
            inside = outcome(f"SELECT {expression} AS v FROM t {page}")
            below = outcome(f"SELECT (SELECT {expression} FROM one) AS v FROM t {page}")
            assert below == inside, (expression, page)


def test_a_parameter_is_what_its_literal_is(db, tmp_path, seed=5):
    fill_table(db, seed)
    names = {f"c{number}": value for number, value in enumerate(CONSTANTS.values())}
    written, bound = Expressions(seed), Expressions(seed, [f"%({name})s" for name in names])
    with serving("start_pg_server", tmp_path) as server:
        with psycopg.connect(f"postgresql://me@127.0.0.1:{server.port}/any", autocommit=True) as connection:

            def outcome(expression, values=None):
                try:
                    cursor = connection.execute(f"SELECT {expression} AS v FROM t", values)
                except psycopg.Error:
                    return "fails"
                return cursor.description[0].type_code, repr(cursor.fetchall())

            for _ in range(1000):
                expression = written.value(3)
                assert outcome(bound.value(3), names) == outcome(expression), expression
