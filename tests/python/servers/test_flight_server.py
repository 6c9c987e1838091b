"""The Arrow Flight server."""

import json
import socket
import time

import pyarrow as pa
import pyarrow.flight as flight
import pytest
from corvane import start_flight_server
from support import SANITIZED, open_database
from support.servers import free_port, serving

ROWS = 6_400_000  # about 240 MB as Arrow


@pytest.fixture(scope="module")
def database(tmp_path_factory):
    directory = tmp_path_factory.mktemp("database")
    db = open_database(directory)
    db.execute("CREATE TABLE t (i BIGINT, s TEXT)")
    db.execute("INSERT INTO t VALUES (1, 'a'), (2, NULL), (3, 'a')")
    db.execute("CREATE TABLE big (i BIGINT, x DOUBLE, s TEXT)")
    numbers = range(ROWS // 16)
    db.store_columnar({"i": list(numbers), "x": [n / 7 for n in numbers], "s": [f"row {n}" for n in numbers]})
    for _ in range(4):
        db.execute("INSERT INTO big SELECT i, x, s FROM big")
    db.execute("CREATE TABLE documents AS SELECT i, REPEAT('x', 100000) AS body FROM big WHERE i < 300")
    db.close()
    return directory


@pytest.fixture(scope="module")
def server(database):
    with serving("start_flight_server", database) as server:
        yield server


@pytest.fixture
def client(server):
    with flight.connect(f"grpc://127.0.0.1:{server.port}") as client:
        yield client


def get(client, sql):
    return client.do_get(flight.Ticket(sql.encode())).read_all()


def test_calls(client):
    query = "SELECT i, s FROM t WHERE i > 1"
    info = client.get_flight_info(flight.FlightDescriptor.for_command(query))
    schema = pa.schema([("i", pa.int64()), ("s", pa.string())])
    assert info.schema.equals(schema)
    assert (info.total_records, info.total_bytes, len(info.endpoints)) == (-1, -1, 1)
    assert info.endpoints[0].ticket.ticket == query.encode() and info.endpoints[0].locations == []
    assert client.get_schema(flight.FlightDescriptor.for_command(query)).schema.equals(schema)
    table = client.do_get(info.endpoints[0].ticket).read_all()
    assert table.schema.equals(schema) and table.to_pydict() == {"i": [2, 3], "s": [None, "a"]}
    assert get(client, "SELECT i, s FROM t WHERE i > 9").schema.equals(schema)

    # Describing a change does not make it.
    insert = "WITH new AS (SELECT 4 AS i) INSERT INTO t (i) SELECT i FROM new"
    assert client.get_flight_info(flight.FlightDescriptor.for_command(insert)).schema.names == ["result"]
    index = flight.FlightDescriptor.for_command("CREATE FTS INDEX ON t")
    assert client.get_flight_info(index).schema.names == ["status"]
    assert get(client, "SELECT COUNT(*) AS n FROM t").to_pydict() == {"n": [3]}
    for sql, count in [(insert, 1), ("SELECT * FROM t", 4), ("DELETE FROM t WHERE i = 4", 1)]:
        [result] = client.do_action(flight.Action("any", sql.encode()))
        assert json.loads(result.body.to_pybytes()) == {"affected_rows": count}
    assert get(client, "INSERT INTO t (i) VALUES (5)").to_pydict() == {"result": [1]}
    assert get(client, "DELETE FROM t WHERE i = 5").to_pydict() == {"result": [1]}

    assert client.authenticate_basic_token is not None and list(client.list_flights()) == []
    assert [action.type for action in client.list_actions()] == ["sql"]


def test_a_view_of_a_file_whose_last_row_tells_its_types(client, database):
    (database / "late.csv").write_text("n,pad\n" + f"7,{'x' * 1000}\n" * 40_000 + "last,\n")
    get(client, f"CREATE VIEW late AS SELECT n FROM '{database}/late.csv'")
    assert get(client, "SELECT * FROM late")["n"].to_pylist()[-2:] == ["7", "last"]


@pytest.mark.parametrize(
    ("call", "error", "message"),
    [
        (lambda c: get(c, "  "), pa.ArrowInvalid, "Empty SQL in ticket"),
        (lambda c: c.do_get(flight.Ticket(b"\xff")), pa.ArrowInvalid, "Ticket must be valid UTF-8 SQL"),
        (lambda c: get(c, "SELECT * FROM missing"), flight.FlightInternalError, "missing"),
        (lambda c: c.get_flight_info(flight.FlightDescriptor.for_path("x")), pa.ArrowInvalid, "Empty SQL"),
        (lambda c: list(c.do_action(flight.Action("sql", b"SELEC"))), flight.FlightInternalError, "Expected SQL"),
        (lambda c: list(c.do_action(flight.Action("sql", b"BEGIN"))), flight.FlightInternalError, "transaction"),
        (
            lambda c: c.do_exchange(flight.FlightDescriptor.for_path("x"))[1].read_chunk(),
            pa.ArrowException,
            "do_exchange",
        ),
    ],
)
def test_errors(client, call, error, message):
    with pytest.raises(error, match=message):
        call(client)


def test_messages_are_short_wherever_the_long_rows_lie(server):
    """Clients in Go, Rust and C# take no more than 4 MiB at once."""
    limit = [("grpc.max_receive_message_length", 4 << 20)]
    with flight.FlightClient(f"grpc://127.0.0.1:{server.port}", generic_options=limit) as client:
        mixed = "SELECT body FROM documents WHERE i < 10 UNION ALL SELECT s FROM big WHERE i < 5000"
        assert get(client, mixed).num_rows == 16 * 5010
        get(client, "CREATE TABLE vectors (v FLOAT32_VECTOR)")
        get(client, f"INSERT INTO vectors VALUES {', '.join(1500 * ['([' + '1, ' * 767 + '1])'])}")
        assert get(client, "SELECT v FROM vectors ORDER BY v").num_rows == 1500


def test_a_join_whose_rows_multiply_is_streamed_within_the_budget(database):
    with (
        serving("start_flight_server", database, CORV_QUERY_MEMORY_MB="16") as server,
        flight.connect(f"grpc://127.0.0.1:{server.port}") as client,
    ):
        for table, end in [("many", 15_000), ("few", 3750)]:
            get(client, f"CREATE TABLE {table} AS SELECT i % 1000 AS k, i FROM big WHERE i < {end}")
        get(client, "CREATE VIEW pairs AS SELECT many.k, many.i, few.i AS j FROM many JOIN few ON many.k = few.k")
        chunks = client.do_get(flight.Ticket(b"SELECT * FROM pairs"))
        assert sum(chunk.data.num_rows for chunk in chunks) == 15 * 16 * 3750 * 16


@pytest.mark.skipif(SANITIZED, reason="measures memory")
def test_slow_readers(database):
    with (
        serving("start_flight_server", database) as server,
        flight.connect(f"grpc://127.0.0.1:{server.port}") as client,
    ):
        get(client, "SELECT i FROM t")
        for table, rows in [("big", ROWS), ("documents", 16 * 300)]:
            before = most = server.memory()
            count = 0
            for position, batch in enumerate(client.do_get(flight.Ticket(f"SELECT * FROM {table}".encode()))):
                count += batch.data.num_rows
                if position < 20:
                    time.sleep(0.02)
                    most = max(most, server.memory())
            assert count == rows
            assert most - before < 120 << 20

        # What many have been sent at once isn't kept for the next.
        readers = [client.do_get(flight.Ticket(b"SELECT * FROM big")) for _ in range(20)]
        for reader in readers:
            reader.read_chunk()
        time.sleep(2)
        most = server.memory()
        for reader in readers:
            reader.cancel()
        deadline = time.monotonic() + 30
        while server.memory() > most / 2 and time.monotonic() < deadline:
            time.sleep(0.1)
        assert server.memory() <= most / 2

        # One goes away, another has waited long enough, and one stops reading. None keeps the server from ending.
        client.do_get(flight.Ticket(b"SELECT * FROM big")).cancel()
        pairs = flight.Action("sql", b"SELECT COUNT(*) FROM big a CROSS JOIN big b WHERE a.i + b.i = -1")
        with pytest.raises(flight.FlightTimedOutError):
            list(client.do_action(pairs, flight.FlightCallOptions(timeout=0.2)))
        stuck = client.do_get(flight.Ticket(b"SELECT * FROM big"))
        stuck.read_chunk()
        start = time.monotonic()
        assert server.interrupt().endswith("returned None\n")
        assert time.monotonic() - start < 10


def test_refused_starts(tmp_path, capfd):
    for host in ("localhost", "::1", "127.0.0.1\0"):
        with pytest.raises(RuntimeError, match="^Flight server error: invalid socket address syntax$"):
            start_flight_server(str(tmp_path), host)
    assert capfd.readouterr().out == ""
    with socket.socket() as taken:
        taken.bind(("127.0.0.1", 0))
        taken.listen()
        port = taken.getsockname()[1]
        with pytest.raises(RuntimeError, match="^Flight server error: transport error$"):
            start_flight_server(str(tmp_path), port=port)
    assert capfd.readouterr().out == (
        "Corvane Arrow Flight Server\n"
        f"  Listening on: grpc://127.0.0.1:{port}\n"
        f"  Data dir:     {tmp_path}\n"
        f'  Python:       pyarrow.flight.connect("grpc://127.0.0.1:{port}")\n'
    )
    assert free_port() != 0
