"""What a PostgreSQL client's session keeps and undoes: groups of statements, modes of transactions, settings."""

import asyncio
import datetime
import socket
import struct

import asyncpg
import psycopg
import pytest
from support.servers import message, open_client, read_messages, serving

ADDRESS = {"host": "127.0.0.1", "user": "me"}


@pytest.fixture(scope="module")
def server(tmp_path_factory):
    with serving("start_pg_server", tmp_path_factory.mktemp("database")) as server:
        yield server


def connect(server, **options):
    return psycopg.connect(**ADDRESS, port=server.port, autocommit=True, **options)


def refusal(connection, sql):
    with pytest.raises(psycopg.Error) as error:
        connection.execute(sql)
    return error.value.sqlstate


def test_statements_of_one_group_happen_together(server):
    insert = "INSERT INTO grouped VALUES (%s)"
    with connect(server) as connection:
        connection.execute("CREATE TABLE grouped (i BIGINT PRIMARY KEY)")

        def count():
            return connection.execute("SELECT COUNT(*) FROM grouped").fetchone()[0]

        with pytest.raises(psycopg.errors.DatabaseError):
            connection.cursor().executemany(insert, [(i % 100,) for i in range(101)])
        assert count() == 0
        with connection.pipeline():
            connection.execute(insert, [1])
            assert connection.execute("SELECT i FROM grouped").fetchall() == [(1,)]  # which ends the group
            connection.execute(insert, [2])
        with connection.pipeline():
            connection.execute("DELETE FROM grouped WHERE i = 5")
            connection.execute("SAVEPOINT s")
            connection.execute("ROLLBACK TO SAVEPOINT s")
        assert connection.info.transaction_status == psycopg.pq.TransactionStatus.IDLE
        assert count() == 2
        # The pieces of a simple query stand alone.
        with pytest.raises(psycopg.Error):
            connection.execute("INSERT INTO grouped VALUES (3); INSERT INTO grouped VALUES (3)")
        assert count() == 3
        # psycopg closes its statement behind the last Execute; an error has to come before that.
        for _ in range(3):
            with pytest.raises(psycopg.errors.UniqueViolation):
                connection.cursor().executemany(insert, [(1,)])
            assert connection.execute("SELECT COUNT(*) FROM grouped", prepare=True).fetchone() == (3,)

    async def work():
        connection = await asyncpg.connect(**ADDRESS, port=server.port)
        with pytest.raises(asyncpg.PostgresError):
            await connection.executemany("INSERT INTO grouped VALUES ($1::BIGINT)", [(i,) for i in [10, 11, 12, 1]])
        await connection.executemany("INSERT INTO grouped VALUES ($1::BIGINT)", [(i,) for i in [10, 11, 12]])
        assert await connection.fetchval("SELECT COUNT(*) FROM grouped") == 6
        await connection.close()

    asyncio.run(asyncio.wait_for(work(), 60))


def test_a_cancel_means_the_group_that_has_begun(server):
    client, greeting = open_client(server)
    parse, bind, execute = (message(b"P", b"\0SELECT 1\0\0\0"), message(b"B", bytes(8)), message(b"E", bytes(5)))
    sync, flush = message(b"S"), message(b"H")
    for before, answered, after, last in [
        (parse + bind + execute + sync + flush, b"Z", parse + bind + execute, b"C"),  # as `executemany` of psycopg ends
        (parse + bind + flush, b"2", execute, b"E"),
    ]:
        client.sendall(before)
        read_messages(client, answered)
        with socket.create_connection((ADDRESS["host"], server.port), 20) as cancel:
            cancel.sendall(struct.pack(">II", 16, 80877102) + dict(greeting)[b"K"])
            assert cancel.recv(1) == b""
        client.sendall(after + sync)
        assert read_messages(client)[-2][0] == last
    client.close()


def test_failures_that_programs_know(server):
    """By SQLSTATE they tell a key that is taken from a transaction that can be tried again."""
    with connect(server) as connection, connect(server) as other:
        connection.execute(
            "CREATE TABLE seats (line BIGINT, seat BIGINT); CREATE UNIQUE INDEX once ON seats (line, seat)"
        )
        connection.execute("INSERT INTO seats VALUES (1, 1), (1, 2)")
        for sql in ("INSERT INTO seats VALUES (1, 1)", "UPDATE seats SET seat = 2"):
            assert refusal(connection, sql) == "23505"
        assert refusal(connection, "SELECT missing FROM seats") == "42000"
        for client in (connection, other):
            client.execute("BEGIN; UPDATE seats SET line = 2 WHERE seat = 2")
        other.execute("COMMIT")
        assert refusal(connection, "COMMIT") == "40001"


def test_modes_of_transactions(server):
    """What is granted holds, and all else is refused."""
    with connect(server) as connection, connect(server) as other:
        connection.execute("CREATE TABLE modes (i BIGINT)")
        insert, count = "INSERT INTO modes VALUES (1)", "SELECT COUNT(*) FROM modes"

        for level, seen in [("REPEATABLE READ", 0), ("READ UNCOMMITTED", 1), ("READ COMMITTED", 1)]:
            connection.execute(f"SET SESSION CHARACTERISTICS AS TRANSACTION ISOLATION LEVEL {level}")
            assert connection.execute("SHOW transaction isolation level").fetchone() == (level.lower(),)
            with connection.transaction():
                before = connection.execute(count).fetchone()[0]
                other.execute(insert)
                assert connection.execute(count).fetchone()[0] - before == seen

        for statements in (
            ["BEGIN", "SET TRANSACTION READ ONLY"],
            ["BEGIN READ ONLY, ISOLATION LEVEL REPEATABLE READ"],
            ["BEGIN READ ONLY", "COMMIT AND CHAIN"],
            ["SET default_transaction_read_only TO 'on'", "BEGIN"],
            ["SET default_transaction_read_only TO DEFAULT", "BEGIN", insert, "SET transaction_read_only = 1"],
        ):
            for statement in statements:
                connection.execute(statement)
            assert refusal(connection, insert) == "25006"
            connection.execute("ROLLBACK")

        rows = connection.execute(count).fetchone()[0]
        connection.execute(f"BEGIN; {insert}; COMMIT AND CHAIN; {insert}; ROLLBACK")
        assert connection.execute(count).fetchone()[0] == rows + 1
        connection.execute(f"BEGIN; {insert}")
        assert refusal(connection, "COMMIT PREPARED 'x'") == "0A000"
        connection.execute("ROLLBACK")
        assert connection.execute(count).fetchone()[0] == rows + 1
        for refused in ("SET TRANSACTION READ ONLY", "COMMIT AND CHAIN", "BEGIN SOMETIMES", "BEGIN READ ONLY,"):
            assert refusal(connection, refused) in ("25P01", "42601")

    for options in (
        "-c default_transaction_read_only=on",
        "--default_transaction_read_only=1 -c application_name=b\\ c",
    ):
        with connect(server, options=options) as connection:
            assert refusal(connection, "INSERT INTO modes VALUES (1)") == "25006"
            assert connection.execute("SHOW transaction_read_only").fetchone() == ("on",)


def test_rows_that_a_client_moves_by_itself(server):
    with connect(server) as connection:
        connection.execute(
            "CREATE TABLE old (i BIGINT); INSERT INTO old VALUES (1), (2); CREATE TABLE moved (i BIGINT)"
        )
        connection.execute("BEGIN")
        found = connection.execute("SELECT i FROM old").fetchall()
        connection.cursor().executemany("INSERT INTO moved VALUES (%s)", found)
        connection.execute("DROP TABLE old")
        connection.execute("ROLLBACK")
        assert connection.execute("SELECT i FROM moved").fetchall() == found


def test_settings(server):
    """What a client sets is what holds, or it is refused."""
    with connect(server) as connection:
        for setting in (
            """search_path TO "$user", public""",
            "TIME ZONE 'UTC'",
            "datestyle TO 'ISO, MDY'",
            "statement_timeout = 0",
            "client_encoding TO 'utf-8'",
            "work_mem = '64MB'",
            "search_path TO DEFAULT",
        ):
            connection.execute(f"SET {setting}")
        for setting in (
            "search_path TO tenant_a",
            "LOCAL search_path = tenant_a, public",
            "TIME ZONE 'Europe/Oslo'",
            "timezone TO '+02'",
            "datestyle TO German",
            "statement_timeout TO '5s'",
            "client_encoding TO latin1",
            "ROLE reader",
            "app.tenant = '5'",
        ):
            assert refusal(connection, f"SET {setting}") == "0A000"
        assert connection.execute("SHOW TIME ZONE").fetchone() == ("UTC",)
        assert connection.execute("SHOW server_version_num").fetchone() == ("150000",)
    for options in ("-c search_path=tenant_a", "-c TimeZone=Europe/Oslo"):
        with pytest.raises(psycopg.OperationalError, match="cannot be set"):
            connect(server, options=options)


def test_a_session_goes_back_to_its_start(server):
    """As poolers and pools expect before the next client gets it."""
    with connect(server) as connection:
        connection.execute("CREATE TABLE home (i BIGINT)")
        for reset in ("DISCARD ALL", "SELECT pg_advisory_unlock_all(); CLOSE ALL; UNLISTEN *; RESET ALL;"):
            connection.pgconn.prepare(b"old", b"SELECT 1")
            connection.execute("USE elsewhere; SET VARIABLE v = 5; SET default_transaction_read_only = on")
            connection.execute(reset)
            connection.execute("INSERT INTO home VALUES (1)")
            assert connection.execute("SELECT $v").fetchone() == (None,)
        assert connection.execute("DEALLOCATE old").statusmessage == "DEALLOCATE"  # only DISCARD ALL takes it away
        connection.execute("BEGIN")
        assert refusal(connection, "DISCARD ALL") == "25001"
        connection.execute("ROLLBACK")
        fill = "CREATE TEMP TABLE passing (i BIGINT); INSERT INTO passing VALUES (1); INSERT INTO home VALUES (9)"
        for sql in ("BEGIN", *fill.split("; "), "DISCARD TEMP", "COMMIT"):
            connection.execute(sql)
        assert connection.execute("SELECT MAX(i) FROM home").fetchone() == (9,)


def test_times_as_clients_send_them(server):
    """Python's first and last day travel as infinities, and a zone says nothing where the column has none."""
    first, last = (datetime.date.min, datetime.datetime.min), (datetime.date.max, datetime.datetime.max)

    async def work():
        connection = await asyncpg.connect(**ADDRESS, port=server.port)
        await connection.execute("CREATE TABLE times (day DATE, at TIMESTAMP)")
        for times in (first, last):
            await connection.execute("INSERT INTO times VALUES ($1::DATE, $2::TIMESTAMP)", *times)
        assert await connection.fetch("SELECT day, at FROM times") == [first, last]
        await connection.close()

    asyncio.run(asyncio.wait_for(work(), 60))
    with connect(server) as connection:
        given = "2024-02-29 +02", "2024-02-29 00:30:00+02"  # as pgjdbc sends them
        connection.execute("INSERT INTO times VALUES (%s, %s), (%s, NULL)", [*given, given[1]])
        time = datetime.datetime(2024, 2, 29, 0, 30)
        found = connection.execute("SELECT day, at FROM times WHERE day = %s", given[:1]).fetchall()
        assert found == [(time.date(), time), (time.date(), None)]
        assert connection.execute("SELECT COUNT(*) FROM times WHERE at = %s", given[1:]).fetchone() == (1,)


def test_types_hold_behind_a_pooler(server):
    """There a statement is described over one connection, and runs over another."""

    async def work():
        connection = await asyncpg.connect(**ADDRESS, port=server.port, statement_cache_size=0)
        await connection.execute('CREATE TABLE pooled (zip BIGINT, "home.zip" TEXT, "ZIP" TEXT)')
        await connection.execute("INSERT INTO pooled VALUES ($1, $2, $3)", 5, "00123", "007")
        insert = 'INSERT INTO pooled ("ZIP", "home.zip", zip) VALUES ($1, $2, $3)'
        await connection.execute(insert, "007", "00123", 5)
        assert await connection.fetch("SELECT * EXCLUDE (_id) FROM pooled") == 2 * [(5, "00123", "007")]
        assert await connection.fetchval("SELECT COALESCE(NULLIF(zip, 5), $1) FROM pooled", "6") == 6
        for query in ("SELECT COALESCE(NULLIF(zip, 5), $1) FROM pooled", "SELECT MIN($1) FROM pooled"):
            with pytest.raises(asyncpg.PostgresError):
                await connection.fetchval(query, "unknown!")
        await connection.close()

    asyncio.run(asyncio.wait_for(work(), 60))


def test_a_client_knows_what_it_was_told(server):
    """One that has seen the columns of a statement once, as pgjdbc, gets the same ones, or an error that it knows."""
    client, _ = open_client(server)

    def run(*messages):
        client.sendall(b"".join(messages) + message(b"S"))
        return dict(read_messages(client))

    def bind(value):
        return message(b"B", b"\0s\0\0\0" + struct.pack(">HI", 1, len(value)) + value + b"\0\0")

    def parse(sql):
        return message(b"C", b"Ss\0") + message(b"P", b"s\0" + sql + b"\0" + struct.pack(">HI", 1, 1700))

    execute = message(b"E", b"\0\0\0\0\0")
    client.sendall(
        message(b"Q", b"CREATE TABLE told (n BIGINT, stock BIGINT, sold BIGINT); INSERT INTO told VALUES (3, 4, 5)\0")
    )
    read_messages(client)
    first = run(parse(b"SELECT n * $1 FROM told"), bind(b"2"), message(b"D", b"P\0"), execute)
    assert struct.pack(">I", 701) in first[b"T"] and first[b"D"].endswith(b"6")
    assert run(bind(b"2.5"), execute)[b"D"].endswith(b"7.5")

    run(parse(b"SELECT * EXCLUDE (_id) FROM told WHERE n > $1"), bind(b"2"), message(b"D", b"P\0"), execute)
    client.sendall(message(b"Q", b"ALTER TABLE told DROP COLUMN stock; ALTER TABLE told ADD COLUMN more BIGINT\0"))
    read_messages(client)
    insert = message(b"P", b"\0INSERT INTO told VALUES (9, 9, 9)\0\0\0") + message(b"B", bytes(8)) + execute
    error = run(insert, bind(b"2"), execute)[b"E"]
    assert b"C0A000\0" in error and b"RRevalidateCachedQuery\0" in error
    client.sendall(message(b"Q", b"SELECT COUNT(*) FROM told\0"))  # the insert of that group is undone
    assert dict(read_messages(client))[b"D"].endswith(b"1")

    # Told of no type for `$1`, a client sends a text, if in the binary format. Its eight bytes are no integer.
    untyped = message(b"C", b"Ss\0") + message(b"P", b"s\0SELECT n FROM told WHERE n + 0 > $1\0\0\0")
    binary = message(b"B", b"\0s\0" + struct.pack(">HHHI", 1, 1, 1, 8) + b"-1234567" + b"\0\0")
    assert run(untyped, message(b"D", b"Ss\0"), binary, execute)[b"D"].endswith(b"3")
    client.close()
