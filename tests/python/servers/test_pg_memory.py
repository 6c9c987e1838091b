"""What clients can make the PostgreSQL server hold."""

import asyncio
import resource
import socket
import time

import asyncpg
import psycopg
import pytest
from support import SANITIZED, open_database
from support.servers import message, open_client, read_messages, serving

ROWS = 1 << 18


@pytest.fixture(scope="module")
def server(tmp_path_factory):
    directory = tmp_path_factory.mktemp("database")
    db = open_database(directory)
    db.execute("CREATE TABLE t (i BIGINT, s TEXT)")
    db.store_columnar({"i": list(range(ROWS)), "s": ["text"] * ROWS})
    db.execute(f"CREATE TABLE words AS SELECT 'text' AS kind, '{'x' * 5_000_000}' AS word")
    db.execute("CREATE TABLE documents (a TEXT, b TEXT)")
    db.store_columnar({"a": ["a", "x" * 9_000_000], "b": ["b", "y" * 9_000_000]})
    db.close()
    with serving("start_pg_server", directory, CORV_QUERY_MEMORY_MB="16") as server:
        yield server


def connect(server):
    return psycopg.connect(host="127.0.0.1", port=server.port, user="me", autocommit=True)


def test_open_cursors_count_as_working_memory(server):
    async def work():
        connection = await asyncpg.connect(host="127.0.0.1", port=server.port, user="me")
        with pytest.raises(asyncpg.PostgresError, match="open cursors hold"):
            async with connection.transaction():
                for _ in range(40):
                    cursor = await connection.cursor("SELECT * FROM t")
                    assert len(await cursor.fetch(1)) == 1
        assert await connection.fetchval("SELECT COUNT(*) FROM t") == ROWS
        await connection.close()

    asyncio.run(asyncio.wait_for(work(), 60))


def test_who_wants_the_first_rows_waits_for_no_others(server):
    async def work():
        connection = await asyncpg.connect(host="127.0.0.1", port=server.port, user="me")
        pairs = "SELECT a.i, b.i FROM t a CROSS JOIN t b"  # 68 billion
        queries = [pairs, f"{pairs} UNION ALL {pairs}", f"WITH p AS ({pairs} WHERE a.i = 0) SELECT * FROM p"]
        for query in queries:
            assert await connection.fetchrow(query) == (0, 0)
        async with connection.transaction():
            assert await connection.fetchrow(pairs) == (0, 0)
            # A named portal keeps its rows, and a text that many of them have only once.
            cursor = await connection.cursor("SELECT i, word FROM t JOIN words ON s = kind")
            assert [row[0] for row in await cursor.fetch(2) + await cursor.fetch(2)] == [0, 1, 2, 3]
        await connection.close()

    asyncio.run(asyncio.wait_for(work(), 60))


def test_a_cancel_ends_an_answer_on_its_way(server):
    with connect(server) as connection:
        query = " UNION ALL ".join(16 * ["SELECT * FROM t"])
        with pytest.raises(psycopg.errors.QueryCanceled):
            for position, _ in enumerate(connection.cursor().stream(query)):
                if position == 10:
                    connection.cancel_safe()
        assert connection.execute("SELECT COUNT(*) FROM t").fetchone() == (ROWS,)


def test_prepared_statements_count_as_working_memory(server):
    long = b"SELECT 1" + b",1" * 100_000  # about 5 MB of tokens
    client, _ = open_client(server)
    client.settimeout(20)

    def codes(*messages):
        client.sendall(b"".join(messages) + message(b"S"))
        return b"".join(kind for kind, _ in read_messages(client))

    def named(name):
        return message(b"P", name + b"\0" + long + b"\0\0\0")

    assert codes(*map(named, (b"a", b"b", b"c", b"d", b"e"))) == b"111EZ"
    assert codes(message(b"C", b"Sa\0"), named(b"f")) == b"31Z"
    assert codes(message(b"C", b"Sb\0"), message(b"C", b"Sc\0")) == b"33Z"
    # Statements without a name replace each other, unless portals keep them.
    assert codes(*[named(b"")] * 8) == b"1" * 8 + b"Z"
    pairs = [named(b"") + message(b"B", b"%d\0\0\0\0\0\0\0\0" % i) for i in range(8)]
    assert codes(*pairs) == b"12121EZ"
    client.close()


def test_a_row_that_does_not_fit(server):
    with connect(server) as connection:
        with pytest.raises(psycopg.errors.ProgramLimitExceeded, match="a row of 18000000 bytes can't be sent"):
            connection.execute("SELECT a, b FROM documents")
        assert connection.execute("SELECT LENGTH(a) FROM documents ORDER BY 1").fetchall() == [(1,), (9_000_000,)]


@pytest.mark.skipif(SANITIZED, reason="the sanitizer keeps what is freed")
def test_memory_goes_back_while_clients_idle(server):
    with connect(server) as connection:
        used = 0
        for _ in range(5):
            connection.execute("SELECT i, i + 1, i + 2, i * 2, i * 3, s FROM t")
            used = max(used, server.memory())  # which may go back at once
        deadline = time.monotonic() + 20
        while server.memory() > 0.8 * used and time.monotonic() < deadline:
            time.sleep(0.1)
        assert server.memory() <= 0.8 * used


@pytest.mark.skipif(SANITIZED, reason="measures memory")
@pytest.mark.parametrize(("columns", "count", "megabytes"), [(8, 20_000, 50), (1000, 1000, 250)])
def test_many_rows_of_one_transaction_take_little_memory(server, columns, count, megabytes):
    """`to_sql` of pandas sends each by a statement of its own."""
    with connect(server) as connection:
        connection.execute(f"CREATE TABLE sent{columns} ({', '.join(f'c{i} BIGINT' for i in range(columns))})")
        before = server.memory()
        insert = f"INSERT INTO sent{columns} VALUES ({', '.join(columns * ['%s'])})"
        connection.cursor().executemany(insert, [columns * [i] for i in range(count)])
        assert server.memory() - before < megabytes << 20
        sent = connection.execute(f"SELECT COUNT(*), SUM(c7) FROM sent{columns}").fetchone()
        assert sent == (count, sum(range(count)))


def test_silent_clients_leave_room_for_the_others(server):
    """They end after a minute, which is too long for a test."""
    with connect(server) as connection:
        limits = resource.prlimit(server.process.pid, resource.RLIMIT_NOFILE)
        resource.prlimit(server.process.pid, resource.RLIMIT_NOFILE, (200, limits[1]))
        silent = [socket.create_connection(("127.0.0.1", server.port), 20) for _ in range(250)]
        for number in range(5):
            connection.execute(f"CREATE TABLE new{number} (i BIGINT)")
            connection.execute(f"INSERT INTO new{number} VALUES (1)")
        for client in silent:
            client.close()
        resource.prlimit(server.process.pid, resource.RLIMIT_NOFILE, limits)
