"""A random statement does the same whether its values are written in it, or in a view, or bound in whatever form."""

import datetime
import random
import struct

import psycopg
import pytest
from psycopg.adapt import PyFormat, Transformer
from support import seeds
from support.servers import serving

STATEMENTS = 150
DAY, NOON = datetime.date(2024, 2, 29), datetime.datetime(2024, 2, 29, 12, 30, 1, 500_000)
POOLS = {
    "n": [0, 1, -7, 70_000, 2**40],
    "x": [0.5, -2.0, 1e-9, 7.0],
    "s": ["", "a", "it's", "7", "a%", "{b,c}", "null", '"'],
    "d": [DAY, datetime.date(1969, 1, 2)],
    "at": [NOON, datetime.datetime(2024, 2, 29)],
    "ok": [True, False],
    "b": [b"", b"\x00\xff", b"a"],
}
TYPES = dict(n="BIGINT", x="DOUBLE", s="TEXT", d="DATE", at="TIMESTAMP", ok="BOOLEAN", b="BLOB")


def literal(value):
    if isinstance(value, list):
        return ", ".join(literal(item) for item in value)
    if value is None or isinstance(value, (bool, int, float)):
        return "NULL" if value is None else repr(value).upper()
    text = rf"\x{value.hex()}" if isinstance(value, bytes) else str(value).replace("'", "''")
    return f"'{text}'"


class Statement:
    """Has `{}` where a value stands. A list stands in `= ANY ({})` or `<> ALL ({})`, which is IN for literals."""

    def __init__(self, rng):
        self.rng, self.values = rng, []
        names = rng.sample(list(POOLS), rng.randint(1, 4))
        columns, items = ", ".join(names), [self.value(name) for name in names]
        self.text = rng.choice(
            [
                lambda: f"INSERT INTO t ({columns}) VALUES ({', '.join(items)})",
                lambda: f"INSERT INTO t ({columns}) SELECT {', '.join(items)} FROM t WHERE {self.condition()}",
                lambda: f"UPDATE t SET {', '.join(map('{} = {}'.format, names, items))} WHERE {self.condition()}",
            ]
        )
        if rng.random() < 0.6:
            self.values, self.text = (
                [],
                lambda: f"{rng.choice(['DELETE', 'SELECT n, s'])} FROM t WHERE {self.condition()}",
            )
        self.text = self.text()

    def value(self, column, most=1):
        value = self.rng.choice([*POOLS[column], None])
        if most > 1:
            value = [self.rng.choice(POOLS[column]) for _ in range(self.rng.randint(1, most))]
        self.values.append(value)
        return "{}"

    def condition(self, depth=2):
        if depth and self.rng.random() < 0.4:
            return (
                f"({self.condition(depth - 1)} {self.rng.choice(['AND', 'OR', 'AND NOT'])} {self.condition(depth - 1)})"
            )
        column = self.rng.choice(list(POOLS))
        comparison = self.rng.choice(["=", "<>", "<", ">="])
        shapes = [
            lambda: f"{column} {comparison} {self.value(column)}",
            lambda: f"{self.value(column)} {comparison} {column}",
            lambda: f"{column} IN ({self.value(column)}, {self.value(column)})",
            lambda: f"{column} BETWEEN {self.value(column)} AND {self.value(column)}",
            lambda: f"{column} = ANY ({self.value(column, 3)})",
            lambda: f"{column} <> ALL ({self.value(column, 3)})",
            lambda: f"s LIKE {self.value('s')}",
        ]
        return self.rng.choice(shapes)()

    def with_literals(self):
        text = self.text.replace("= ANY (", "IN (").replace("<> ALL (", "NOT IN (")
        return text.format(*map(literal, self.values))

    def with_parameters(self):
        return self.text.format(*[f"${number + 1}" for number in range(len(self.values))])


def as_told(value, told):
    """In binary, as a client sends a value of the type that the server has told of."""
    if told in (17, 705):
        return value if told == 17 else as_text(value)[0]
    since = {1082: datetime.date(2000, 1, 1), 1114: datetime.datetime(2000, 1, 1)}.get(told)
    if since:
        value = (value - since) // datetime.timedelta(**{"days" if told == 1082 else "microseconds": 1})
    return struct.pack({16: ">?", 20: ">q", 701: ">d", 1082: ">i", 1114: ">q"}[told], value)


def dumped(value, form):
    dumper = Transformer().get_dumper(value, form)
    return bytes(dumper.dump(value)), dumper.oid


def as_text(value):
    return dumped(value, PyFormat.TEXT)


def run(client, send, *arguments):
    """What the statement answers and leaves behind, or None when it is refused. Nothing stays."""
    client.exec_(b"BEGIN")
    result = send(*arguments)
    refused = result.status not in (psycopg.pq.ExecStatus.COMMAND_OK, psycopg.pq.ExecStatus.TUPLES_OK)
    seen = [result] if refused else [result, client.exec_(b"SELECT n, x, s, d, at, ok, b FROM t ORDER BY _id")]
    rows = [[r.get_value(row, column) for row in range(r.ntuples) for column in range(r.nfields)] for r in seen]
    client.exec_(b"ROLLBACK")
    return None if refused else (result.command_status, rows)


def bind(client, sql, values, form, typed):
    given = [(None, 0) if value is None else dumped(value, form) for value in values]
    types = [oid if typed else 0 for _, oid in given]
    return client.exec_params(sql, [data for data, _ in given], types, [form == PyFormat.BINARY] * len(given))


def bind_as_described(client, sql, values):
    client.prepare(b"", sql)
    told = client.describe_prepared(b"")
    given = [
        (None, 0) if value is None else (as_text(value)[0], 0) if isinstance(value, list) else (as_told(value, oid), 1)
        for value, oid in zip(values, map(told.param_type, range(told.nparams)), strict=True)
    ]
    return client.exec_prepared(b"", [data for data, _ in given], [form for _, form in given])


@pytest.mark.parametrize("seed", seeds(2))
def test_bound_values_do_what_literals_do(tmp_path, seed):
    rng = random.Random(seed)
    with serving("start_pg_server", tmp_path) as server:
        client = psycopg.pq.PGconn.connect(f"host=127.0.0.1 port={server.port} user=me dbname=any".encode())
        client.exec_(f"CREATE TABLE t ({', '.join(f'{name} {kind}' for name, kind in TYPES.items())})".encode())
        for _ in range(12):
            row = ", ".join(literal(rng.choice([*pool, None])) for pool in POOLS.values())
            assert client.exec_(f"INSERT INTO t VALUES ({row})".encode()).command_status == b"INSERT 0 1"
        refused = 0
        for _ in range(STATEMENTS):
            statement = Statement(rng)
            written, bound = statement.with_literals(), (client, statement.with_parameters().encode(), statement.values)
            expected = run(client, client.exec_, written.encode())
            refused += expected is None
            if written.startswith("SELECT"):
                client.exec_(f"CREATE VIEW v AS {written}".encode())
                assert run(client, client.exec_, b"SELECT * FROM v") == expected, ("view", written)
            assert run(client, bind_as_described, *bound) == expected, ("described", written)
            for form, typed in [(PyFormat.TEXT, True), (PyFormat.BINARY, True), (PyFormat.TEXT, False)]:
                assert run(client, bind, *bound, form, typed) == expected, (form, typed, written)
        assert refused < STATEMENTS / 10
        client.finish()
