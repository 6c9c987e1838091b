"""The PostgreSQL server as its usual clients see it."""

import asyncio
import datetime
import glob
import io
import json
import os
import subprocess
import threading
import time
import uuid
from decimal import Decimal

import asyncpg
import pandas
import psycopg
import pytest
import sqlalchemy
from support import open_database, rows
from support.servers import serving


@pytest.fixture(scope="module")
def database(tmp_path_factory):
    return tmp_path_factory.mktemp("database")


@pytest.fixture(scope="module")
def server(database):
    with serving("start_pg_server", database) as server:
        yield server


def connect(server, **options):
    return psycopg.connect(host="127.0.0.1", port=server.port, user="me", dbname="any", **options)


def psql(server, *arguments, script=None):
    command = ["psql", "-X", "-h", "127.0.0.1", "-p", str(server.port), "-U", "me", "any", "-v", "ON_ERROR_STOP=1"]
    environment = {**os.environ, "LD_PRELOAD": ""}  # a sanitizer is meant for the server alone
    return subprocess.run(
        [*command, *arguments], input=script, capture_output=True, text=True, timeout=60, env=environment
    )


HARD_TEXTS = [
    "it's",
    "a;b--c",
    "'; DROP TABLE texts; --",
    "$1 and $2",
    r"back\slash \x00 \'",
    "current_schema; pg_class",
    "/* no comment */",
    "007",
    "true",
    "",
    "ü€😀",
]


def test_psql(server, database):
    created = psql(server, "-c", "CREATE TABLE people (name TEXT, age BIGINT)")
    assert (created.stdout, created.stderr) == ("CREATE TABLE\n", "")
    listed = psql(server, "-c", r"\dt").stdout
    assert " public | people | table | corv" in listed
    described = psql(server, "-c", r"\d people").stdout
    assert all(line in described for line in ('Table "public.people"', " name   | text ", " age    | bigint"))
    for listing in (r"\l", r"\l+"):
        assert " corvane | corv " in psql(server, "-c", listing).stdout
    assert r'Did not find any relation named "missing"' in psql(server, "-c", r"\d missing").stderr

    script = "INSERT INTO people VALUES ('a', 1), ('b', 2);\nINSERT INTO people VALUES ('c', 'x');\n"
    assert psql(server, "-1", "-f", "-", script=script).returncode != 0
    assert rows(open_database(database), "SELECT * FROM people") == []
    assert psql(server, "-f", "-", script=script).stdout == "INSERT 0 2\n"

    answers = psql(server, "-At", "-c", "SELECT name FROM people; UPDATE people SET age = 3 WHERE age = 2; SHOW TABLES")
    assert answers.stdout == "a\nb\nUPDATE 1\npeople\n"
    for text in HARD_TEXTS:
        literal = "'" + text.replace("'", "''") + "'"
        script = f"INSERT INTO people (name) VALUES ({literal}); SELECT name FROM people WHERE name = {literal}"
        assert psql(server, "-At", "-c", f"{script}; DELETE FROM people").stdout.startswith(
            f"INSERT 0 1\n{text}\nDELETE"
        )
    assert psql(server, "-At", "-c", "SELECT version()").stdout == "PostgreSQL 15.0 (Corvane)\n"
    assert psql(server, "-At", "-c", "SELECT SPLIT('a;b', ';')").stdout == "a,b\n"


VALUES = {
    "BIGINT": [0, -5, 2**63 - 1, 70_000],
    "DOUBLE": [0.1, -1e300, 1e-10, float("inf")],
    "TEXT": HARD_TEXTS,
    "BOOLEAN": [True, False],
    "DATE": [datetime.date(2024, 2, 29), datetime.date(1969, 1, 2)],
    "TIMESTAMP": [datetime.datetime(2024, 2, 29, 12, 30, 1, 250_000), datetime.datetime(1969, 1, 2)],
    "BLOB": [b"", b"\x00\xff'\\"],
}


@pytest.mark.parametrize("binary", [False, True], ids=["text", "binary"])
@pytest.mark.parametrize("prepare", [False, True], ids=["unprepared", "prepared"])
def test_values(server, binary, prepare):
    with connect(server, autocommit=True) as connection, connection.cursor(binary=binary) as cursor:
        for type_name, values in VALUES.items():
            cursor.execute("DROP TABLE IF EXISTS v")
            cursor.execute(f"CREATE TABLE v (n BIGINT, x {type_name})")
            given = [(i, value) for i, value in enumerate([*values, None])]
            cursor.execute("INSERT INTO v VALUES (%s, %s)", given[0], prepare=prepare)
            cursor.executemany("INSERT INTO v VALUES (%s, %s)", given[1:])
            read = cursor.execute("SELECT n, x FROM v ORDER BY n", prepare=prepare).fetchall()
            assert read == given, type_name
            for number, value in given[:-1]:
                found = cursor.execute("SELECT n FROM v WHERE x = %s", [value], prepare=prepare).fetchall()
                assert found == [(number,)], (type_name, value)


def test_parameters(server):
    """A parameter is one value, of the type that its place needs, and never a piece of SQL."""
    with connect(server, autocommit=True) as connection:

        def ask(sql, *values):
            return connection.execute(sql, values).fetchall()

        connection.execute("CREATE TABLE p (a BIGINT, b DOUBLE, c BOOLEAN, d TEXT, e BLOB, f DATE, g DECIMAL(9, 2))")
        values = ["8", "1.5", "true", "007", r"\x00ff", "2024-03-01", Decimal("9.50")]
        connection.execute("INSERT INTO p VALUES (%s, %s, %s, %s, %s, %s, %s)", values)
        connection.execute("UPDATE p SET a = %s", ["9"])
        day = datetime.date(2024, 3, 1)
        assert ask("SELECT a, b, c, d, e, f, g FROM p") == [(9, 1.5, True, "007", b"\0\xff", day, "9.5")]
        connection.execute("CREATE VIEW bound AS SELECT IF(a > 9, a, %s) AS x FROM p", [Decimal("20.0")])
        assert ask("SELECT x FROM bound") == [(20.0,)]
        connection.execute("UPDATE p SET g = '+.1234567890123456789'::NUMERIC")
        assert ask("SELECT g FROM p") == [("0.1234567890123456789",)]
        connection.execute("UPDATE p SET g = '99.12345678901234567895'::NUMERIC(21, 19)")
        assert ask("SELECT g FROM p") == [("99.123456789012345679",)]
        for condition, value in [
            ("a = %s", "9"),
            ("a > %s", Decimal("8.5")),
            ("a IN (%s)", Decimal("9")),
            ("b < %s", "2"),
            ("c = %s", "t"),
            ("c AND NOT (NOT c OR a = %s) AND CASE WHEN c THEN TRUE END", 8),
            ("d = %s", "007"),
            ("e = %s", r"\x00ff"),
            ("f >= %s", "2024-02-01"),
            ("GREATEST(a, %s) = 10", "10"),
            ("COALESCE(NULLIF(a, %s), -1) = -1", "9"),
            ("SUBSTR(d, %s) = '7'", "3"),
            ("d LIKE %s", "0%"),
            ("d LIKE '%%' || %s::VARCHAR || '7%%'", "0"),
            ("a = ANY(%s)", [9, None]),
            ("NOT a = ANY(%s::BIGINT[])", []),
            ("d = ANY(%s)", ['a,"\\', "{x}", "007"]),
            ("a = ANY(ARRAY[%s, -1])", 9),  # as psycopg2 writes a list
            ("d = ANY(ARRAY['{x}', %s]::TEXT[])", "007"),
            ("a = ANY(%s::INT2[]::BIGINT[])", [9]),  # the first type is the driver's
            ("a <> ALL(%s)", [8, 10]),
            ("NOT a <> ALL(%s::BIGINT[])", [8, 9]),
            ("LOWER(d) <> ALL(%s) AND NOT NULLIF(d, d) = ANY('{}')", []),
            ("LOWER(CONCAT('É', d)) LIKE LOWER(%s)", "É0%"),
            ("d::varchar(2) = %s AND CAST(d AS VARCHAR(1)) = '0'", "00"),
            ("a::float / 2 = %s", 4.5),
            ("a = ANY(SELECT a FROM p WHERE d = %s)", "007"),
            (
                "a = CAST(%s AS INT) AND a IN (9.2::BIGINT) AND CAST(7 AS BOOLEAN) GROUP BY a, CAST('9'::TEXT AS INT)",
                9.7,
            ),
            ("CONCAT('É', d) ~* '^é' || %s AND CONCAT('É', d) ~~* 'é%%' AND d ~~ '0%%'", "0"),
            ("CONCAT('É', d) !~* '^e' AND CONCAT('É', d) !~~* 'e%%' AND d !~~ %s", "1%"),
        ]:
            assert ask(f"SELECT a FROM p WHERE {condition}", value) == [(9,)], condition
        binary = "SELECT a FROM p WHERE a = ANY(%b) AND f = ANY(%b) AND d = ANY(%b) AND b = ANY(%b)"
        assert ask(binary, [8, None, 9], [day], ['"\\', "007"], [1.5]) == [(9,)]
        assert ask("SELECT %s + 1, a * %s, a -%s, %s FROM p", "5", Decimal("0.5"), -5, "05") == [(6, 4.5, 14, "05")]
        assert ask("SELECT LAG(a, %s, %s) OVER (ORDER BY a) FROM p", "1", "7") == [(7,)]
        assert ask("SELECT '%%s', %s", "$1") == [("%s", "$1")]
        typed = "SELECT 7::BIGINT, 1.50::NUMERIC(9, 2), 2::TEXT, NULL::DATE, TRUE::BOOLEAN, CAST(a AS DOUBLE PRECISION)"
        assert ask(f"{typed} FROM p WHERE a = 9::INT") == [(7, 1.5, "2", None, True, 9.0)]
        assert ask("SELECT COUNT(CAST( -5 AS BIGINT)) FROM p WHERE a = 9") == [(1,)]
        assert ask("SELECT d FROM p WHERE d LIKE %s LIMIT %s", "0%", 1) == [("007",)]
        assert ask("SELECT d FROM p WHERE d LIKE %s", None) == []
        for refused, value in [
            ("SELECT d FROM p WHERE a = %s", "0 OR 1=1"),
            ("SELECT d FROM p WHERE g > %s", Decimal("9.5")),  # as texts they would compare wrongly
            ("SELECT d FROM p WHERE a OR c = %s", True),  # a number is no condition
            ("SELECT %s::TEXT[]", ["a"]),
            ("SELECT d FROM p WHERE NOT d = ANY(%s)", '{"a}'),
            ("SELECT %s; DELETE FROM p", 1),
            ("SELECT 1 + OPERATOR(%s)", 1),
        ]:
            with pytest.raises(psycopg.ProgrammingError):
                ask(refused, value)

        connection.execute("CREATE FTS INDEX ON p (d)")
        connection.execute("INSERT INTO p (a, d) VALUES (1, 'red fox'), (2, 'red')")
        search = "SELECT a, FTS_SCORE() = FTS_SCORE(%s) FROM p WHERE MATCH(%s) ORDER BY a"
        assert ask(search, "fox", "fox") == [(1, True)]
        assert ask("SELECT a FROM p WHERE FUZZY_MATCH(%s)", "foxx") == [(1,)]
        assert ask("SELECT a FROM p WHERE MATCH(%s)", "nothing') OR (a = a") == []
        assert ask("SELECT a FROM p WHERE MATCH(%s)", None) == []


DAY, NOON = datetime.date(2024, 3, 1), datetime.datetime(2024, 3, 1, 12)


@pytest.mark.parametrize(
    ("kind", "written", "value", "stored"),
    [
        ("BOOLEAN", "%s", "yes", True),
        ("BOOLEAN", "%s::boolean", "off", False),
        ("BOOLEAN", "CAST(%s AS BOOLEAN)", "on", True),
        ("BOOLEAN", "%s::boolean", "banana", None),
        ("BOOLEAN", "'on'", None, True),
        ("BOOLEAN", "'2024-03-01'::boolean", None, None),
        ("BIGINT", "%s::int", 2.0, 2),
        ("BIGINT", "%s::int", 2.7, None),
        ("BIGINT", "%s::int", 1 << 40, None),
        ("BIGINT", "%s::bigint", NOON, None),
        ("BIGINT", "CAST( -5 AS BIGINT)", None, -5),  # as psycopg2 binds a number with a sign
        ("BIGINT", "- -5", None, 5),
        ("BIGINT", "(-5)::bigint", None, -5),
        ("BIGINT", "(%s::text)::int", "5", 5),
        ("BIGINT", "CAST('5'::text AS int)", None, 5),
        ("DOUBLE PRECISION", "'-Infinity'", None, float("-inf")),
        ("DOUBLE PRECISION", "0.1::real", None, 0.10000000149011612),
        ("DOUBLE PRECISION", "1e39::real", None, None),
        ("DOUBLE PRECISION", "-2.5::float", None, -2.5),
        ("DOUBLE PRECISION", "%s::numeric(10, 2)", 3.3449999999999998, 3.35),  # which PostgreSQL takes for 3.345
        ("DOUBLE PRECISION", "'-999.995'::numeric(6, 2)", None, -1000.0),
        ("DOUBLE PRECISION", "999.995::numeric(5, 2)", None, None),
        ("TEXT", "%s::text", NOON, "2024-03-01 12:00:00"),
        ("TEXT", "%s::varchar", b"\x00\xff", r"\x00ff"),
        ("TEXT", "'007'", None, "007"),
        ("TEXT", "%s::varchar(3)", "äbcdef", "äbc"),
        ("TEXT", "CAST(%s::text AS varchar(3))", "äbcdef", "äbc"),
        ("TEXT", "%s::int::text::varchar(3)", -5678, "-56"),
        ("DATE", "%s::date", NOON, DAY),
        ("DATE", "'2024-03-01 12:00:00'::timestamp::date", None, DAY),
        ("DATE", "CAST('2024-03-01'::date AS date)", None, DAY),  # as SQLAlchemy writes a cast
        ("DATE", "%s", "2024-03-01T12:00:00.000+02:00", DAY),  # as node-pg sends a time
        ("BYTEA", r"'\x00ff'", None, b"\x00\xff"),
        ("TIMESTAMP", "%s::timestamp", DAY, datetime.datetime(2024, 3, 1)),
        ("TIMESTAMP", "%s", "2024-03-01 12:00:00+02", NOON),
        ("TIMESTAMP", "'2024-03-01 12:00:00+02'", None, NOON),
        ("TIMESTAMP", "'2024-03-01 14:00:00+02'::timestamptz", None, NOON),
        ("TIMESTAMP", "%s::timestamp(0) without time zone", "2024-03-01 11:59:59.5", NOON),
        ("TIMESTAMP", "'1999-12-31 23:59:59.5'::timestamp(0)", None, datetime.datetime(1999, 12, 31, 23, 59, 59)),
    ],
)
def test_a_value_is_what_its_type_says_or_refused(server, kind, written, value, stored):
    with connect(server, autocommit=True) as connection:
        connection.execute(f"DROP TABLE IF EXISTS one; CREATE TABLE one (x {kind})")
        insert = f"INSERT INTO one VALUES ({written})", None if value is None else [value]
        if stored is None:
            with pytest.raises(psycopg.Error):
                connection.execute(*insert)
        else:
            connection.execute(*insert)
            assert connection.execute("SELECT x FROM one").fetchall() == [(stored,)]
            assert connection.execute(f"SELECT COUNT(*) FROM one WHERE x = {written}", insert[1]).fetchone() == (1,)
            change = f"UPDATE one SET x = {written} WHERE x IN ({written})", insert[1] and 2 * insert[1]
            assert connection.execute(*change).rowcount == 1


def test_an_item_of_a_list_is_what_it_is_alone(server):
    zone = datetime.timezone(datetime.timedelta(hours=2))
    with connect(server, autocommit=True) as connection:
        for kind, items in [
            ("TEXT", [uuid.UUID(int=1), uuid.UUID(int=2)]),
            ("TIMESTAMP", [NOON.replace(tzinfo=zone), NOON]),
            ("DECIMAL(9, 2)", [Decimal("2.50"), Decimal("7")]),
            ("BLOB", [b"{", b'"']),
        ]:
            connection.execute(f"DROP TABLE IF EXISTS listed; CREATE TABLE listed (x {kind})")
            for item in items:
                connection.execute("INSERT INTO listed VALUES (%s)", [item])
            assert connection.execute("DELETE FROM listed WHERE x = ANY(%s)", [items]).rowcount == 2, kind


def test_a_list_of_numbers_is_a_vector_where_one_belongs(server):
    with connect(server, autocommit=True) as connection:
        connection.execute("CREATE TABLE points (n BIGINT, v FLOAT32_VECTOR)")
        connection.execute("INSERT INTO points VALUES (1, %s), (2, %b)", [[1.0, 0.0], [0.5, 2.0]])
        connection.execute("INSERT INTO points VALUES (3, ARRAY[3.0, -1])")  # as psycopg2 writes a list
        nearest = "SELECT n FROM points ORDER BY l2_distance(v, {}) LIMIT 1"
        assert connection.execute(nearest.format("%s"), [[0, 1]]).fetchall() == [(2,)]
        assert connection.execute(nearest.format("ARRAY[2.5, -2]::FLOAT8[]")).fetchall() == [(3,)]
        with pytest.raises(psycopg.ProgrammingError, match="a vector of numbers"):
            connection.execute("SELECT %s", [[True]])
        with pytest.raises(psycopg.ProgrammingError):  # which would be NULL
            connection.execute("SELECT (ARRAY[1, 2])[1]")


def test_inserted_items_have_the_types_of_their_columns(server):
    """A SELECT gives them as VALUES does, whether the client has been told of the types or not."""
    select = "SELECT {}, {} WHERE NOT EXISTS (SELECT 1 FROM visits WHERE n = 7)"
    with connect(server, autocommit=True) as connection:
        connection.execute("CREATE TABLE visits (n BIGINT, at TIMESTAMP)")
        connection.execute(f"INSERT INTO visits (at, n) {select.format('%s', '%s')}", ["2024-03-01 12:00+02", "5"])

        async def insert():
            client = await asyncpg.connect(host="127.0.0.1", port=server.port, user="me")
            await client.execute(f"INSERT INTO visits {select.format('$1', '$2')}", 6, NOON)
            await client.execute("INSERT INTO visits VALUES (-$1::INT, $2)", -7, NOON)
            await client.close()

        asyncio.run(asyncio.wait_for(insert(), 60))
        assert connection.execute("SELECT n, at FROM visits ORDER BY n").fetchall() == [(5, NOON), (6, NOON), (7, NOON)]


def test_transactions(server):
    with connect(server, autocommit=True) as other, connect(server) as connection:
        other.execute("CREATE TABLE tx (i BIGINT)")
        count = "SELECT COUNT(*) FROM tx"
        assert connection.execute(count).fetchone() == (0,)
        other.execute("INSERT INTO tx VALUES (1)")
        assert connection.execute(count).fetchone() == (1,)

        connection.execute("INSERT INTO tx VALUES (2)")
        with pytest.raises(psycopg.Error), connection.transaction():
            connection.execute("INSERT INTO tx VALUES (3)")
            connection.execute("SELECT * FROM missing")
        with connection.transaction():
            connection.execute("INSERT INTO tx VALUES (4)")
        assert other.execute(count).fetchone() == (1,)
        connection.commit()
        assert other.execute("SELECT i FROM tx ORDER BY i").fetchall() == [(1,), (2,), (4,)]

        connection.execute("DELETE FROM tx")
        with pytest.raises(psycopg.Error):
            connection.execute("SELECT * FROM missing")
        with pytest.raises(psycopg.errors.InFailedSqlTransaction):
            connection.execute(count)
        connection.commit()  # which rolls back
        assert connection.execute(count).fetchone() == (3,)
        connection.rollback()
        connection.read_only = True
        with pytest.raises(psycopg.Error, match="read-only"):
            connection.execute("INSERT INTO tx VALUES (5)")


def test_changed_transactions(server):
    """With changes of their own open, clients still learn of the tables and of what a statement answers."""
    script = r"""CREATE TABLE changed (i BIGINT, s TEXT);
                 START TRANSACTION;
                 INSERT INTO changed VALUES (1, 'a');
                 \d changed
                 \d
                 \dt
                 \l
                 \dn
                 SELECT COUNT(*), current_schema() FROM changed;
                 COMMIT;"""
    shown = psql(server, script=script)
    assert shown.stderr == "" and shown.stdout.count("| changed | table |") == 2
    assert " i      | bigint " in shown.stdout and "     1 | public" in shown.stdout

    async def work():
        connection = await asyncpg.connect(host="127.0.0.1", port=server.port, user="me", database="any")
        async with connection.transaction():
            await connection.execute("INSERT INTO changed VALUES (2, 'b')")
            compared = "SELECT i FROM changed WHERE s = $1 AND i > $2 AND i BETWEEN $3 AND $4 AND i IN ($5)"
            assert await connection.fetch(compared, "b", 1, 2, 3, 2) == [(2,)]
            typed = "SELECT i * $1::FLOAT8, i + $2::INT, $3::NUMERIC + i, $4::DATE FROM changed WHERE i = $2::INT"
            for factor, number in (0.5, Decimal("-10000.5")), (None, Decimal(3)):
                [row] = await connection.fetch(typed, factor, 2, number, datetime.date(2024, 3, 1))
                assert row == (factor and 1.0, 4, number + 2, datetime.date(2024, 3, 1))
            # While the statement is prepared, the value of `$1` and its type are unknown.
            for call, value, answer in [
                ("INSTR(s, $1)", "b", 1),
                ("REPLACE(s, $1, 'x')", "b", "x"),
                ("YEAR($1)", "2024-01-01", 2024),
                ("L2_DISTANCE([3, 4], $1)", "[0, 0]", 5.0),
                ("LAG(i, $1) OVER ()", "0", 2),
            ]:
                assert await connection.fetchval(f"SELECT {call} FROM changed WHERE i = 2", value) == answer
            rows = await connection.cursor("SELECT i FROM changed ORDER BY i")
            assert [await rows.fetch(1), await rows.fetch(5), await rows.fetch(5)] == [[(1,)], [(2,)], []]
        # It sends its rows without waiting for the answer to COPY.
        with pytest.raises(asyncpg.FeatureNotSupportedError, match="files of the server"):
            await connection.copy_to_table("changed", source=io.BytesIO(b"3\tc\n" * 100_000))
        assert await connection.fetchval("SELECT COUNT(*) FROM changed") == 2
        await connection.close()

    asyncio.run(asyncio.wait_for(work(), 60))

    engine = sqlalchemy.create_engine(f"postgresql+psycopg://me@127.0.0.1:{server.port}/any")
    with engine.connect() as connection:
        connection.execute(sqlalchemy.text("INSERT INTO changed VALUES (3, 'c')"))
        assert [column["name"] for column in sqlalchemy.inspect(connection).get_columns("changed")] == ["i", "s"]
        assert list(pandas.read_sql_table("changed", connection)["i"]) == [1, 2, 3]
    engine.dispose()


def test_unclosed_and_deep_statements(server):
    with connect(server) as connection:  # functions are called for the rows of pg_class, so it needs one
        connection.execute("CREATE TABLE nested (n BIGINT)")
    for sql in (
        "SELECT 'a'::varchar(10; SELECT 2",
        "SELECT 1 FROM pg_class WHERE " + "a = ANY (ARRAY[" * 200_000,
        "SELECT 1 FROM pg_class WHERE " + "a OPERATOR(" * 200_000,
        "SELECT " + "format_type(" * 30 + "23" + ")" * 30 + " FROM pg_class",
    ):
        with connect(server) as connection, pytest.raises(psycopg.ProgrammingError):
            connection.execute(sql)
    with connect(server) as connection:
        assert connection.execute("SELECT 'a'::varchar(10), '1.5'::numeric(10, 2)").fetchone()[0] == "a"


@pytest.mark.parametrize(
    ("begin", "second"),
    [
        ("BEGIN", 3),
        ("START TRANSACTION ISOLATION LEVEL SERIALIZABLE", 1),
        ("BEGIN; SET TRANSACTION ISOLATION LEVEL REPEATABLE READ, READ ONLY", 1),
    ],
)
def test_a_client_may_ask_for_one_state(server, begin, second):
    with connect(server, autocommit=True) as other, connect(server, autocommit=True) as connection:
        other.execute("DROP TABLE IF EXISTS moving; CREATE TABLE moving (n BIGINT); INSERT INTO moving VALUES (1)")
        total = "SELECT SUM(n) FROM moving"
        connection.execute(begin)
        assert connection.execute(total).fetchone() == (1,)
        other.execute("INSERT INTO moving VALUES (2)")
        assert connection.execute(total).fetchone() == (second,)
        connection.execute("COMMIT")
        assert connection.execute(total).fetchone() == (3,)


@pytest.mark.parametrize(
    "level",
    [
        "BEGIN ISOLATION LEVEL {}",
        "BEGIN; SET TRANSACTION ISOLATION LEVEL {}",
        "SET SESSION CHARACTERISTICS AS TRANSACTION ISOLATION LEVEL {}",
    ],
)
@pytest.mark.parametrize(("name", "left"), [("SERIALIZABLE", 1), ("REPEATABLE READ", 0)])
def test_of_two_doctors_on_call_one_stays(server, level, name, left):
    with connect(server, autocommit=True) as first, connect(server, autocommit=True) as second:
        first.execute("DROP TABLE IF EXISTS doctors; CREATE TABLE doctors (name TEXT, on_call BIGINT)")
        first.execute("INSERT INTO doctors VALUES ('Ada', 1), ('Bo', 1)")
        count = "SELECT SUM(on_call) FROM doctors"
        for doctor, name_of_doctor in [(first, "Ada"), (second, "Bo")]:
            doctor.execute(level.format(name))
            if "SESSION" in level:
                doctor.execute("BEGIN")
            assert doctor.execute(count).fetchone() == (2,)
            doctor.execute(f"UPDATE doctors SET on_call = 0 WHERE name = '{name_of_doctor}'")
        first.execute("COMMIT")
        if left:
            with pytest.raises(psycopg.errors.SerializationFailure, match="Read-write conflict"):
                second.execute("COMMIT")
        else:
            second.execute("COMMIT")
        assert first.execute(count).fetchone() == (left,)


@pytest.mark.parametrize("change_comes", ["first", "last", "never"])
def test_what_was_read_before_a_definition_is_held_too(server, change_comes):
    with connect(server, autocommit=True) as other, connect(server, autocommit=True) as connection:
        other.execute("DROP TABLE IF EXISTS held; CREATE TABLE held (n BIGINT); INSERT INTO held VALUES (1)")
        other.execute("DROP TABLE IF EXISTS sums; CREATE TABLE sums (n BIGINT)")
        connection.execute("BEGIN ISOLATION LEVEL SERIALIZABLE")
        assert connection.execute("SELECT SUM(n) FROM held").fetchone() == (1,)
        if change_comes == "first":
            other.execute("INSERT INTO held VALUES (2)")
        connection.execute("ALTER TABLE held RENAME COLUMN n TO m; INSERT INTO sums VALUES (1)")
        if change_comes == "last":
            other.execute("INSERT INTO held VALUES (2)")
        if change_comes == "never":
            connection.execute("COMMIT")
        else:
            with pytest.raises(psycopg.errors.SerializationFailure, match="Read-write conflict"):
                connection.execute("COMMIT")


def test_temporary_tables_end_with_their_connection(server, database):
    for number in range(2):
        with connect(server, autocommit=True) as connection:
            connection.execute("CREATE TEMP TABLE own (i BIGINT)")
            connection.execute("INSERT INTO own VALUES (%s)", [number])
            assert connection.execute("SELECT i FROM own").fetchall() == [(number,)]
            connection.execute("BEGIN; INSERT INTO own VALUES (9)")
        deadline = time.monotonic() + 20
        # `Path.glob` fails where a folder goes away meanwhile.
        while glob.glob(f"{database}/.corv_tmp/*/own.corv"):
            assert time.monotonic() < deadline
            time.sleep(0.01)


def test_databases(server, database):
    with connect(server, autocommit=True) as connection, connect(server, autocommit=True) as other:
        open_database(database).use_database_("my_sales")
        assert connection.execute('USE "my sales"').statusmessage == "USE"
        connection.execute("CREATE TABLE orders (i BIGINT)")
        assert connection.execute("SHOW TABLES").fetchall() == [("orders",)]
        assert connection.execute("SELECT table_name FROM information_schema.tables").fetchall() == [("orders",)]
        connection.execute("USE default")
        with pytest.raises(psycopg.Error):
            connection.execute("SELECT * FROM orders")
        assert other.execute("SELECT COUNT(*) FROM my_sales.orders").fetchone() == (0,)


# What clients send to learn of a database with the table `described`, and what they have to hear.
CATALOG_QUERIES = {
    "psql completes a table": (
        r"""SELECT c.relname, NULL::pg_catalog.text FROM pg_catalog.pg_class c
           WHERE c.relkind IN ('r', 'S', 'v', 'm', 'f', 'p') AND (c.relname) LIKE 'descr%'
             AND pg_catalog.pg_table_is_visible(c.oid)
             AND c.relnamespace <> (SELECT oid FROM pg_catalog.pg_namespace WHERE nspname = 'pg_catalog')
           UNION ALL SELECT NULL::pg_catalog.text, n.nspname FROM pg_catalog.pg_namespace n
           WHERE n.nspname LIKE 'descr%' AND n.nspname NOT LIKE E'pg\\_%' LIMIT 1000""",
        [("described", None)],
    ),
    "psql completes a setting": (
        "SELECT pg_catalog.lower(name) FROM pg_catalog.pg_settings WHERE pg_catalog.lower(name) "
        "LIKE pg_catalog.lower('server_v%')",
        [("server_version",)],
    ),
    "psqlODBC connects": ("select oid, typbasetype from pg_type where typname = 'int8'", [(20, 0)]),
    "psqlODBC lists columns": (
        """select c.relname, a.attname, t.typname, case t.typtype when 'd' then t.typbasetype else 0 end, attidentity
           from (((pg_catalog.pg_class c inner join pg_catalog.pg_namespace n on n.oid = c.relnamespace
             and c.relname = E'described' and n.nspname = E'public') inner join pg_catalog.pg_attribute a
             on (not a.attisdropped) and a.attnum > 1 and a.attrelid = c.oid)
             inner join pg_catalog.pg_type t on t.oid = a.atttypid)
             left outer join pg_attrdef d on a.atthasdef and d.adrelid = a.attrelid and d.adnum = a.attnum
           order by n.nspname, c.relname, attnum""",
        [("described", "n", "int8", 0, ""), ("described", "s", "text", 0, "")],
    ),
    "ADBC connects": (
        """SELECT typname, typreceive, typrelid, typarray FROM pg_catalog.pg_type
           WHERE (typreceive != 0 OR typsend != 0) AND typtype != 'r' AND typreceive::TEXT != 'array_recv'
           ORDER BY typname LIMIT 3""",
        [("bool", "boolrecv", 0, 0), ("bytea", "bytearecv", 0, 0), ("date", "date_recv", 0, 0)],
    ),
    "ADBC reads a schema": (
        """SELECT attname, atttypid FROM pg_catalog.pg_class AS cls INNER JOIN pg_catalog.pg_attribute AS attr
           ON cls.oid = attr.attrelid WHERE attr.attnum >= 2 AND cls.oid = '"described"'::regclass::oid
           ORDER BY attr.attnum""",
        [("n", 20), ("s", 25)],
    ),
    "ADBC lists tables": (
        "SELECT c.relname FROM pg_class c WHERE c.relkind = ANY('{p,r,v}') AND relname LIKE 'descr%'",
        [("described",)],
    ),
    "SQLAlchemy lists schemas": (
        "SELECT nspname FROM pg_catalog.pg_namespace WHERE (nspname NOT LIKE 'pg/_'::VARCHAR || '%' ESCAPE '/')",
        [("public",)],
    ),
    "dbt lists tables": (
        """select 'any' as database, tablename as name from pg_tables where schemaname ilike 'PUB_ic'
           and tablename = 'described' union all
           select 'any' as database, viewname as name from pg_views where schemaname ilike 'public'""",
        [("any", "described")],
    ),
    "Rails lists columns": (
        """SELECT a.attname, format_type(a.atttypid, a.atttypmod), pg_get_expr(d.adbin, d.adrelid), c.collname,
             col_description(a.attrelid, a.attnum) AS comment, attidentity AS identity, attgenerated as attgenerated
           FROM pg_attribute a LEFT JOIN pg_attrdef d ON a.attrelid = d.adrelid AND a.attnum = d.adnum
             LEFT JOIN pg_type t ON a.atttypid = t.oid
             LEFT JOIN pg_collation c ON a.attcollation = c.oid AND a.attcollation <> t.typcollation
           WHERE a.attrelid = '"described"'::regclass AND a.attnum > 1 AND NOT a.attisdropped ORDER BY a.attnum""",
        [("n", "bigint", None, None, None, "", ""), ("s", "text", None, None, None, "", "")],
    ),
    "Grafana looks for a table": (
        "SELECT quote_ident(table_name) FROM information_schema.tables WHERE quote_ident(table_schema) NOT IN ('x') "
        "AND quote_ident(table_name) = 'described'",
        [("described",)],
    ),
    "is there a table": ("SELECT to_regclass('public.described'), to_regclass('missing')", [("described", None)]),
    "pgjdbc asks for limits": (
        """SELECT s.setting, t.typlen FROM pg_catalog.pg_settings s, pg_catalog.pg_type t, pg_catalog.pg_namespace n
           WHERE s.name = 'max_index_keys' AND t.typnamespace = n.oid AND t.typname = 'name'""",
        [("32", 64)],
    ),
    "pgjdbc lists schemas": (
        """SELECT nspname AS TABLE_SCHEM, NULL AS TABLE_CATALOG FROM pg_catalog.pg_namespace
           WHERE nspname <> 'pg_toast' AND (nspname !~ '^pg_temp_' OR nspname = (pg_catalog.current_schemas(true))[1])
           AND (nspname !~ '^pg_toast_temp_' OR nspname = replace((pg_catalog.current_schemas(true))[1], 'pg_temp_', 'x'))
           ORDER BY TABLE_SCHEM""",
        [("pg_catalog", None), ("public", None)],
    ),
    "a tool lists databases": ("SELECT datname FROM pg_database WHERE datistemplate = false", [("corvane",)]),
    "a tool asks for defaults": (
        "SELECT c.column_name, c.column_default, is_nullable FROM information_schema.columns c "
        "WHERE table_name = 'described' ORDER BY ordinal_position",
        [("_id", None, "NO"), ("n", None, "YES"), ("s", None, "YES")],
    ),
    "a tool asks for schemas": (
        "SELECT schema_name FROM information_schema.schemata WHERE schema_name = ANY (current_schemas(false))",
        [("public",)],
    ),
    "TypeORM asks where it is": ("SELECT * FROM current_schema()", [("public",)]),
    "psql 17 lists databases": (
        """SELECT d.datname as "Name", CASE WHEN pg_catalog.array_length(d.datacl, 1) = 0 THEN '(none)'
             ELSE pg_catalog.array_to_string(d.datacl, E'\\n') END AS "Access privileges", d.datcollate as collate
           FROM pg_catalog.pg_database d ORDER BY 1""",
        [("corvane", None, None)],
    ),
    "psql 14 completes a table": (
        """SELECT pg_catalog.quote_ident(c.relname) FROM pg_catalog.pg_class c
           WHERE substring(pg_catalog.quote_ident(c.relname),1,5)='descr' AND pg_catalog.pg_table_is_visible(c.oid)
           UNION SELECT pg_catalog.quote_ident(n.nspname) || '.' FROM pg_catalog.pg_namespace n
           WHERE substring(pg_catalog.quote_ident(n.nspname) || '.',1,5)='descr' LIMIT 1000""",
        [("described",)],
    ),
    "pgcli describes a table": (
        """SELECT a.attname, (SELECT substring(pg_catalog.pg_get_expr(d.adbin, d.adrelid, true) for 128)
             FROM pg_catalog.pg_attrdef d WHERE d.adrelid = a.attrelid AND d.adnum = a.attnum AND a.atthasdef)
           FROM pg_catalog.pg_attribute a WHERE a.attrelid = 'described'::regclass AND a.attnum > 1 ORDER BY a.attnum""",
        [("n", None), ("s", None)],
    ),
    "pgcli asks for schemas": ("SELECT * FROM unnest(current_schemas(true))", [("public",)]),
    "Metabase looks for what it may read": (
        """SELECT c.relname FROM pg_class c JOIN information_schema.columns k ON k.table_name = c.relname
           WHERE has_table_privilege(c.oid, 'SELECT') AND c.relname ~ '^descr' AND (k.column_default = 'x') IS NOT TRUE""",
        3 * [("described",)],
    ),
    "Npgsql loads types": (
        """SELECT nspname, t.oid, t.typname, t.typtype, t.typnotnull, t.element FROM (
             SELECT typ.oid, typ.typname, typ.typnamespace, typ.typnotnull,
               CASE WHEN proc.proname='array_recv' THEN 'a' ELSE typ.typtype END AS typtype,
               CASE WHEN typ.typtype='r' THEN rngsubtype
                    WHEN typ.typtype='m' THEN (SELECT rngtypid FROM pg_range WHERE rngmultitypid = typ.oid) END AS element
             FROM pg_type AS typ LEFT JOIN pg_class AS cls ON (cls.oid = typ.typrelid)
             LEFT JOIN pg_proc AS proc ON proc.oid = typ.typreceive LEFT JOIN pg_range ON (pg_range.rngtypid = typ.oid)
           ) AS t JOIN pg_namespace AS ns ON (ns.oid = typnamespace) WHERE typtype IN ('b', 'r') AND t.oid < 21
           ORDER BY CASE WHEN typtype IN ('b', 'e') THEN 0 WHEN typtype = 'r' THEN 1 END, t.oid""",
        [("pg_catalog", *known, "b", False, None) for known in [(16, "bool"), (17, "bytea"), (20, "int8")]],
    ),
    "a tool writes in capitals": (
        """SELECT C.TABLE_NAME, COLUMN_NAME AS FIELD, IS_IDENTITY FROM INFORMATION_SCHEMA.COLUMNS C
           WHERE TABLE_NAME = 'described' AND ORDINAL_POSITION > 1 ORDER BY FIELD""",
        [("described", "n", "NO"), ("described", "s", "NO")],
    ),
    "where am I": (
        "SELECT current_schema AS s, current_user, current_setting('server_version'), pg_catalog.pg_is_in_recovery()",
        [("public", "corv", "15.0", False)],
    ),
}


@pytest.mark.parametrize("case", CATALOG_QUERIES)
def test_catalogs(server, case):
    query, answer = CATALOG_QUERIES[case]
    refused = []
    with connect(server, autocommit=True, options="-c client_min_messages=debug1") as connection:
        connection.add_notice_handler(lambda notice: refused.append(notice.message_primary))
        connection.execute("CREATE TABLE IF NOT EXISTS described (n BIGINT, s TEXT)")
        assert connection.execute(query).fetchall() == answer and refused == []
        # The engine can't compute this one. Without rows it is right, as there are none.
        assert connection.execute("SELECT ARRAY(SELECT oid) FROM pg_policy").fetchall() == [] and len(refused) == 1


def test_only_queries_of_catalogs_alone_are_answered_from_them(server, tmp_path):
    with connect(server, autocommit=True) as connection:
        connection.execute("CREATE TABLE cities (name TEXT, pg_count BIGINT); INSERT INTO cities VALUES ('Oslo,A', 1)")
        connection.execute("CREATE VIEW pg_cities AS SELECT name FROM cities")
        connection.execute('CREATE TABLE "Old_Cities" (name TEXT)')
        for query, answer in [
            ("SELECT lower(name), current_database() FROM cities", ("oslo,a", "corvane")),
            ("SELECT SPLIT(name, ',')[1], version() FROM cities", ("A", "PostgreSQL 15.0 (Corvane)")),
            ("SELECT lower('ABC'), current_schema", ("abc", "public")),
            (
                "SELECT name FROM cities WHERE lower(name) LIKE 'os!_%' ESCAPE '!' OR name ILIKE 'OS%' LIMIT ALL",
                ("Oslo,A",),
            ),
            ("SELECT name FROM cities WHERE pg_count::text IN ('1') AND (name = 'x') IS NOT TRUE", ("Oslo,A",)),
            ("SELECT name FROM pg_cities", ("Oslo,A",)),
            ("SELECT relname FROM pg_class WHERE lower(relname) LIKE 'old%'", ("Old_Cities",)),
            (r"SELECT relname::varchar(63) FROM pg_class WHERE relname ILIKE 'old\_c%'", ("Old_Cities",)),
            ("SELECT name FROM cities WHERE current_database() IS NOT NULL AND NOT lower(name) IS NULL", ("Oslo,A",)),
        ]:
            assert connection.execute(query).fetchall() == [answer]
        (tmp_path / "x.csv").write_text("oid,current_user\n5000000000,ada\n")
        of_file = f"SELECT oid, current_user, lower(version()) <> '' FROM '{tmp_path}/x.csv'"
        assert connection.execute(of_file, binary=True).fetchall() == [(5_000_000_000, "ada", True)]
        # As pgjdbc asks for primary keys: the engine can't read it, but there are none.
        keys = "SELECT k.n FROM (SELECT (f(i.indkey)).n FROM pg_class c JOIN pg_index i ON i.indrelid = c.oid) k"
        assert connection.execute(keys).fetchall() == []
        largest = "SELECT ARRAY(SELECT 1) FROM (SELECT MAX(oid) AS n FROM pg_class) m JOIN pg_policy ON polrelid = n"
        assert connection.execute(largest).fetchall() == []
        for refused in (
            keys.replace("JOIN", "LEFT JOIN"),
            keys.replace("JOIN", "LEFT JOIN pg_class d JOIN").replace(") k", " ON d.oid = c.oid) k"),
            keys.replace("pg_index", "pg_indexx"),
            "SELECT * FROM pg_typo",
            "WITH pg_roles AS (SELECT 1 AS n) SELECT ARRAY(SELECT n) FROM pg_roles",
            "SELECT relname FROM pg_class WHERE relname IS DISTINCT FROM pg_roles.rolname",
            "SELECT COUNT(*) FILTER (WHERE pg_count > 0) FROM cities",
            "SELECT COUNT(*), ARRAY(SELECT oid) FROM pg_policy",
            "SELECT ARRAY(SELECT oid) FROM pg_policy HAVING COUNT(*) = 0",
            "SELECT relname, ARRAY(SELECT 1) FROM pg_class EXCEPT SELECT relname, 1 FROM pg_class",
            "SELECT relname, ARRAY(SELECT polname FROM pg_policy) FROM pg_class",
            "SELECT 12 / (LENGTH(relname) - 6) k, COUNT(*) n FROM pg_class GROUP BY k",  # 'cities' has six letters
            largest.replace("JOIN", "LEFT JOIN"),
            f"SELECT ARRAY(SELECT 1) FROM {', '.join(f'pg_type t{i}' for i in range(20))}",  # 9 ** 20 rows
            "WITH RECURSIVE r AS (SELECT 1 n UNION ALL SELECT n + 1 FROM r WHERE n < 3) SELECT ARRAY(SELECT oid) FROM r, pg_type",
            "WITH w AS (SELECT pid FROM pg_stat_activity) DELETE FROM cities WHERE pg_count NOT IN (SELECT pid FROM w)",
        ):
            with pytest.raises(psycopg.Error):
                connection.execute(refused)

        # A name that a query gives is no column of the catalogs, unless it reads one that is called the same.
        kinds = (
            "SELECT UPPER(data_type) kind, COUNT({}) n FROM information_schema.columns WHERE table_name = 'cities' "
            "GROUP BY kind ORDER BY kind"
        )
        for query, answer in [
            (kinds.format("*"), [("BIGINT", 2), ("TEXT", 1)]),
            (kinds.format("udt_name"), [("BIGINT", 0), ("TEXT", 0)]),
            (kinds.format("udt_name) udt_name, COUNT(*"), [("BIGINT", 0, 2), ("TEXT", 0, 1)]),
            (
                "SELECT nspname, number FROM pg_namespace, (SELECT ROW_NUMBER() OVER (ORDER BY oid) number FROM pg_type) t "
                "WHERE nspacl IS NULL AND nspname = 'public' AND number < 3",
                [("public", 1), ("public", 2)],
            ),
            (
                "SELECT typname, place, item FROM pg_type LATERAL VIEW POSEXPLODE(SPLIT('a', ',')) e AS place, item "
                "WHERE typacl IS NULL AND typname = 'bool'",
                [("bool", 0, "a")],
            ),
            (
                "WITH lim(size) AS (SELECT 4) SELECT typname FROM pg_type, lim WHERE typlen > size AND oid = 20",
                [("int8",)],
            ),
            ("SELECT COALESCE(datacl, 'all') datacl FROM pg_database", [("all",)]),
        ]:
            assert connection.execute(query).fetchall() == answer
        assert len(connection.execute("SELECT * FROM information_schema.tables").description) == 4

        oid = connection.execute("SELECT oid FROM pg_class WHERE relname = 'cities'").fetchone()
        connection.execute("CREATE TABLE another (n BIGINT)")
        columns = connection.execute("SELECT attname FROM pg_attribute WHERE attrelid = %s AND attnum > 1", oid)
        assert columns.fetchall() == [("name",), ("pg_count",)]


def test_empty_catalogs(server):
    with connect(server, autocommit=True) as connection:
        for query in ("SELECT * FROM pg_index", "SELECT * FROM pg_catalog.pg_index AS i"):
            assert [column.name for column in connection.execute(query).description] == ["indexrelid", "indrelid"]


def test_schema_public(server, database):
    """Tables stand there for clients, unless a database has that name."""
    with connect(server, autocommit=True) as connection:
        connection.execute('CREATE TABLE public.placed (n BIGINT); INSERT INTO "public".placed VALUES (1)')
        assert connection.execute("SELECT public.placed.n, placed.n FROM public.placed").fetchall() == [(1, 1)]
        assert connection.execute("SELECT public.n FROM placed public").fetchall() == [(1,)]
        connection.execute("CREATE TABLE public.posts (public BIGINT, n BIGINT); INSERT INTO posts (public) VALUES (5)")
        for query in (
            'SELECT "public"."posts"."public" FROM "public"."posts"',
            "SELECT posts.public FROM public.posts JOIN placed public ON public.n = 1",  # whose `n` isn't that of posts
            "SELECT posts.public FROM placed, public.posts",
        ):
            assert connection.execute(query).fetchall() == [(5,)]
    engine = sqlalchemy.create_engine(f"postgresql+psycopg://me@127.0.0.1:{server.port}/any")
    assert "public" in sqlalchemy.inspect(engine).get_schema_names()
    pandas.DataFrame({"n": [7]}).to_sql("placed", engine, schema="public", if_exists="append", index=False)
    assert list(pandas.read_sql_table("placed", engine, schema="public")["n"]) == [1, 7]
    engine.dispose()
    assert rows(open_database(database), "SELECT n FROM placed") == [(1,), (7,)]


def test_an_error_brings_its_hint(server):
    with connect(server, autocommit=True) as connection:
        connection.execute("CREATE TABLE hinted (id BIGINT, s VARCHAR(9))")
        for refused, hint in {
            "SELECT DATE_TRUNC('month', NOW())": "DATE_FORMAT(",
            "INSERT INTO hinted (id) VALUES (1) RETURNING id": "insert_returning = False, and give each row its key",
            "SELECT id FROM hinted FOR UPDATE": "REPEATABLE READ",  # without that, the last of two changes wins
            "SELECT id FROM hinted WHERE s ILIKE 'a' b c": None,  # which may be written here
            "CREATE TABLE refused (s MONEY, UNIQUE (s))": "there are BIGINT",
            "SELECT id FROM hinted WHERE id > ANY (SELECT id FROM hinted)": "> (SELECT MIN(",
        }.items():
            with pytest.raises(psycopg.Error) as refusal:
                connection.execute(refused)
            found = refusal.value.diag.message_hint
            assert hint in found if hint else found is None, (refused, found)


def test_values_that_only_clients_write(server):
    """Strings with escapes, UUIDs, and JSON in its binary form."""
    number, document = uuid.UUID("6F1C0E2A-0D5B-4C1E-8F3A-2B9D7E5C1A40"), {"a": [1, "ü"]}
    with connect(server, autocommit=True) as connection:
        for text in HARD_TEXTS:
            assert psycopg.ClientCursor(connection).execute("SELECT %s", [text]).fetchone() == (text,)
        assert connection.execute(r"SELECT E'\'\t\x41\101\u00fc''\q' AS e").fetchone() == ("'\tAAü'q",)
        connection.execute("CREATE TABLE written (u TEXT, j TEXT)")
        # As JDBC writes values that it may not bind.
        connection.execute("INSERT INTO written VALUES (('1'::int8), ('a')), ((('2')), ('b'))")
        enclosed = "SELECT u FROM written WHERE j IN (('b'), ('a')) AND j LIKE (('b') || '%') LIMIT ('1'::int8) OFFSET ('0'::int8)"
        assert connection.execute(enclosed).fetchall() == [("2",)]
        listed = "SELECT j FROM written WHERE u = ANY (('{1,3}'::text[]))"
        assert connection.execute(listed).fetchall() == [("a",)]
        connection.execute("DELETE FROM written")
        for binary in (False, True):
            for wrapped in (psycopg.types.json.Jsonb(document), psycopg.types.json.Json(document)):
                connection.execute("INSERT INTO written VALUES (%s, %s)", [number, wrapped], binary=binary)
        found = connection.execute("SELECT u, j FROM written WHERE u = %s", [number]).fetchall()
        assert [(u, json.loads(j)) for u, j in found] == 4 * [(str(number), document)]
    assert psql(server, "-At", "-v", r"v=C:\temp", script="SELECT :'v'").stdout == "C:\\temp\n"


def test_definitions(server):
    """Types and constraints as PostgreSQL spells them hold what they promise, or are refused."""
    with connect(server, autocommit=True) as connection:
        connection.execute("CREATE TABLE parents (id BIGINT PRIMARY KEY); INSERT INTO parents VALUES (1)")
        connection.execute(
            """CREATE TABLE defined (id SERIAL NOT NULL, code CHAR(2) NULL, name CHARACTER VARYING(3), "check" VARCHAR,
                 size DOUBLE PRECISION, parent INT8, "unique" FLOAT8, PRIMARY KEY (id), CONSTRAINT one UNIQUE (code),
                 CONSTRAINT known FOREIGN KEY (parent) REFERENCES parents (id), CHECK (size < "unique"))"""
        )
        insert = 'INSERT INTO defined (code, name, "check", size, parent, "unique") VALUES (%s, %s, %s, %s, %s, %s)'
        good = ["ab", "äöü", "long text", 1.5, 1, 2.5]
        connection.execute(insert, good)
        for place, value in enumerate(["abc", "four", None, 3.5, 2]):
            row = ["cd", *good[1:]] if value else good
            with pytest.raises(psycopg.Error, match="constraint violated"):
                connection.execute(insert, [*row[:place], value, *row[place + 1 :]])
        assert connection.execute("SELECT id, code, size FROM defined").fetchall() == [(1, "ab", 1.5)]
        fallbacks = "n BIGINT DEFAULT '5', b BOOLEAN DEFAULT 'yes', d DATE DEFAULT '2024-03-01', s TEXT DEFAULT '07'"
        fallbacks += ", eve DATE DEFAULT '1969-12-31 23:00'"
        connection.execute(f"CREATE TABLE fallbacks (x BIGINT, {fallbacks}, CHECK (x > CAST('2' AS INT)))")
        for x in (3, 4):
            connection.execute("INSERT INTO fallbacks (x) VALUES (%s)", [x])
        with pytest.raises(psycopg.errors.CheckViolation):
            connection.execute("INSERT INTO fallbacks (x) VALUES (2)")
        assert connection.execute("SELECT n, b, d, s FROM fallbacks").fetchall() == 2 * [(5, True, DAY, "07")]
        assert connection.execute("SELECT eve FROM fallbacks").fetchone() == (datetime.date(1969, 12, 31),)
        for refused in (
            "CREATE TABLE refused (a BIGINT, b BIGINT, PRIMARY KEY (a, b))",
            "CREATE TABLE refused (a BIGINT, PRIMARY KEY (b))",
            "CREATE TABLE refused (a BIGINT, FOREIGN KEY (a) REFERENCES parents (id) ON DELETE CASCADE)",
            "CREATE TABLE refused (a TIMESTAMP WITH TIME ZONE)",
            "CREATE TABLE refused (a VARCHAR(x))",
            "ALTER TABLE parents ADD COLUMN number SERIAL",
        ):
            with pytest.raises(psycopg.Error, match="Syntax error"):
                connection.execute(refused)
        connection.execute("CREATE TABLE unwritten (id BIGINT)")
        for table in ("parents", "unwritten"):  # one has its file by now
            connection.execute(f"ALTER TABLE {table} ADD COLUMN name CHARACTER VARYING(3)")
            connection.execute(f"ALTER TABLE {table} ADD COLUMN size DOUBLE PRECISION")
            connection.execute(f"INSERT INTO {table} (id, name, size) VALUES (7, 'äöü', 0.5)")
            with pytest.raises(psycopg.errors.CheckViolation):
                connection.execute(f"INSERT INTO {table} (id, name) VALUES (8, 'four')")
        assert connection.execute("SELECT id, name, size FROM parents").fetchall() == [(1, None, None), (7, "äöü", 0.5)]


def test_words_that_postgresql_does_not_reserve(server):
    """Clients write them as names without quotes."""
    with connect(server, autocommit=True) as connection:
        for sql in (
            "CREATE TABLE transaction (index BIGINT PRIMARY KEY, count BIGINT, first TEXT, values DOUBLE)",
            "CREATE TABLE IF NOT EXISTS read (view BIGINT, FOREIGN KEY (view) REFERENCES transaction (index))",
            "CREATE INDEX ix ON transaction (first)",
            "INSERT INTO transaction (index, count, first, values) VALUES (1, 2, 'a', 0.5), (2, 3, 'b', 1)",
            "UPDATE transaction SET count = 4, first = 'c' WHERE transaction.index = 2",
            "ALTER TABLE transaction ADD COLUMN last TEXT",
        ):
            connection.execute(sql)
        query = """SELECT first, t.count * index AS max, COUNT(*) AS count, MIN(values) OVER (PARTITION BY index) AS view
                   FROM transaction t WHERE EXISTS (SELECT 1 FROM transaction) AND count > 2 AND first NOT REGEXP 'x'
                   GROUP BY first, count, index, values ORDER BY first DESC NULLS LAST, index"""
        assert connection.execute(query).fetchall() == [("c", 8, 1, 1.0)]
        assert connection.execute("DROP TABLE IF EXISTS read; SELECT index FROM transaction LIMIT 0").statusmessage
        for sql in (
            "CREATE TABLE set (by BIGINT PRIMARY KEY, set BIGINT, min BIGINT, read BOOLEAN)",
            "INSERT INTO set (by, set, min) VALUES (1, 2, 3) ON CONFLICT (by) DO UPDATE SET set = 4",
            "UPDATE set SET set = 5, read = FALSE WHERE by = 1 AND NOT min = 4",
        ):
            connection.execute(sql)
        query = """SELECT by, set.set FROM set WHERE NOT read AND min NOT BETWEEN 4 AND 5 AND 4 BETWEEN min AND set
                   GROUP BY by, set ORDER BY by, set"""
        assert connection.execute(query).fetchall() == [(1, 5)]


def test_description_is_kept(server):
    """A statement that was described with some columns does not answer with others."""
    with connect(server, autocommit=True) as connection:
        connection.execute("CREATE TABLE d (a BIGINT)")
        raw = connection.pgconn
        assert raw.prepare(b"s", b"SELECT * FROM d").status == psycopg.pq.ExecStatus.COMMAND_OK
        assert raw.describe_prepared(b"s").nfields == 2
        described = raw.describe_prepared(b"s")
        assert [described.fname(i) for i in range(2)] == [b"_id", b"a"]
        insert = raw.prepare(b"i", b"INSERT INTO d VALUES ($1)")
        assert raw.describe_prepared(b"i").nparams == 1
        assert insert.status == psycopg.pq.ExecStatus.COMMAND_OK
        assert connection.execute("SELECT COUNT(*) FROM d").fetchone() == (0,)
        assert connection.execute("DEALLOCATE ALL").statusmessage == "DEALLOCATE ALL"
        assert raw.describe_prepared(b"s").status == psycopg.pq.ExecStatus.FATAL_ERROR


def test_sqlalchemy_and_pandas(server, database):
    storage = open_database(database)
    storage.execute("CREATE TABLE measures (name TEXT, size BIGINT, weight DOUBLE, day DATE, seen TIMESTAMP)")
    engine = sqlalchemy.create_engine(f"postgresql+psycopg://me@127.0.0.1:{server.port}/any")
    inspector = sqlalchemy.inspect(engine)
    assert "measures" in inspector.get_table_names()
    assert inspector.has_table("measures") and not inspector.has_table("missing")
    assert inspector.get_table_options("measures") == {}
    columns = {column["name"]: str(column["type"]) for column in inspector.get_columns("measures")}
    assert columns == {
        "name": "TEXT",
        "size": "BIGINT",
        "weight": "DOUBLE PRECISION",
        "day": "DATE",
        "seen": "TIMESTAMP",
    }

    frame = pandas.DataFrame(
        {
            "name": ["a", "it's", None],
            "size": [1, 2, 3],
            "weight": [0.5, 1.5, 2.5],
            "day": [datetime.date(2024, 1, day) for day in (1, 2, 3)],
            "seen": pandas.to_datetime(["2024-01-01 10:00", "2024-01-02", "2024-01-03 00:00:00.5"], format="ISO8601"),
        }
    )
    frame.to_sql("measures", engine, if_exists="append", index=False)
    frame.to_sql("measures", engine, if_exists="replace", index=False)
    read = pandas.read_sql("SELECT name, size, weight, day, seen FROM measures ORDER BY size", engine)
    assert read.equals(frame.astype(read.dtypes)) and list(read["seen"]) == list(frame["seen"])
    assert len(pandas.read_sql_table("measures", engine)) == 3
    everything = pandas.read_sql("SELECT * FROM measures", engine)
    everything.to_sql("measures", engine, if_exists="replace", index=False)
    assert pandas.read_sql("SELECT * FROM measures", engine).equals(everything)
    engine.dispose()


def test_many_connections(server):
    with connect(server, autocommit=True) as connection:
        connection.execute("CREATE TABLE many (i BIGINT)")
        connection.cursor().executemany("INSERT INTO many VALUES (%s)", [(i,) for i in range(100)])
    failures = []

    def work(first):
        try:
            with connect(server, autocommit=True) as connection:
                for i in range(100):
                    wanted = (first + i) % 100
                    found = connection.execute("SELECT i FROM many WHERE i = %s", [wanted], prepare=True).fetchall()
                    assert found == [(wanted,)]
        except Exception as error:
            failures.append(error)

    threads = [threading.Thread(target=work, args=[i]) for i in range(50)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    assert failures == []
