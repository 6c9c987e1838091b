"""The PostgreSQL server itself: start, end, limits, and clients that do not keep to the protocol."""

import fcntl
import socket
import struct
import threading
import time
from concurrent.futures import ThreadPoolExecutor

import psycopg
import pytest
from corvane import CorvStorage, start_pg_server
from support import open_database, rows
from support.servers import free_port, message, open_client, read_messages, serving, startup

LONG_CATALOG_QUERY = "SELECT COUNT(*) FROM pg_type a" + "".join(f" CROSS JOIN pg_type t{i}" for i in range(12))
LONG_QUERY = "SELECT COUNT(*) FROM n a CROSS JOIN n b CROSS JOIN n c WHERE a.i + b.i + c.i = -1"


def connect(server):
    return psycopg.connect(host="127.0.0.1", port=server.port, user="me", autocommit=True)


def test_start_and_end(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (i BIGINT)")
    with serving("start_pg_server", tmp_path, CORV_SERVER_QUERY_CONCURRENCY=" +12 ") as server:
        with connect(server) as connection, connect(server) as idle:
            parameters = ("server_version", "standard_conforming_strings", "client_encoding")
            assert [idle.info.parameter_status(name) for name in parameters] == ["15.0", "on", "UTF8"]
            for i in range(20):
                connection.execute("INSERT INTO t VALUES (%s)", [i])
            output = server.interrupt()
            with pytest.raises(psycopg.OperationalError):
                connection.execute("SELECT 1")
    assert output == (
        "Corvane PostgreSQL-compatible server\n"
        f"  Listening on: 127.0.0.1:{server.port}\n"
        f"  Data dir:     {tmp_path}\n"
        "  Concurrency:  12 statement(s) at once, 30000 ms admission wait\n"
        f"  Connect with: psql -h 127.0.0.1 -p {server.port}\n"
        "\nShutting down Corvane server...\n"
        "returned None\n"
    )
    assert rows(open_database(tmp_path), "SELECT COUNT(*) FROM t") == [(20,)]


def test_refused_starts(tmp_path):
    with socket.socket() as taken:
        taken.bind(("127.0.0.1", 0))
        taken.listen()
        with pytest.raises(RuntimeError, match="^Server error: "):
            start_pg_server(str(tmp_path), port=taken.getsockname()[1])
    with pytest.raises(RuntimeError, match="^Server error: "):
        start_pg_server(str(tmp_path), "no such host", free_port())
    with pytest.raises(TypeError, match="data_dir"):
        start_pg_server(5)
    for port in (-1, 65536):
        with pytest.raises(OverflowError):
            start_pg_server(str(tmp_path), port=port)


def test_busy_slots(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE n (i BIGINT)")
    db.store_columnar({"i": list(range(1200))})
    settings = {"CORV_SERVER_QUERY_CONCURRENCY": "1", "CORV_SERVER_QUERY_WAIT_MS": "200"}
    with serving("start_pg_server", tmp_path, **settings) as server, connect(server) as busy, connect(server) as other:
        outcome = []

        def work():
            try:
                busy.execute(LONG_QUERY)
            except psycopg.Error as error:
                outcome.append(error)

        thread = threading.Thread(target=work)
        thread.start()
        with pytest.raises(psycopg.errors.TooManyConnections) as refusal:
            while thread.is_alive():  # until the long query has begun
                other.execute("SELECT COUNT(*) FROM n")
                time.sleep(0.1)
        assert refusal.value.diag.message_primary == "too many concurrent statements: all 1 query slots are busy"
        assert other.execute("SELECT version()").fetchone() == ("PostgreSQL 15.0 (Corvane)",)
        assert thread.is_alive()
        busy.cancel_safe()
        thread.join(5)
        assert not thread.is_alive() and isinstance(outcome[0], psycopg.errors.QueryCanceled)
        assert other.execute("SELECT COUNT(*) FROM n").fetchone() == busy.execute("SELECT COUNT(*) FROM n").fetchone()


def test_writers_that_wait_leave_their_slots_to_others(tmp_path):
    """One waits for another process, and one for the first."""
    open_database(tmp_path).execute(
        "CREATE TABLE t (i BIGINT); INSERT INTO t VALUES (0); CREATE TABLE other (i BIGINT)"
    )
    with (
        serving("start_pg_server", tmp_path, CORV_SERVER_QUERY_CONCURRENCY="2") as server,
        ThreadPoolExecutor() as threads,
        open(tmp_path / "t.corv.lock") as lock,
    ):
        fcntl.flock(lock, fcntl.LOCK_EX)
        clients = [connect(server) for _ in range(3)]
        writes = [threads.submit(client.execute, "INSERT INTO t VALUES (1)") for client in clients[:2]]
        time.sleep(0.3)
        assert clients[2].execute("SELECT COUNT(*) FROM other").fetchone() == (0,)
        assert not any(write.done() for write in writes)
        fcntl.flock(lock, fcntl.LOCK_UN)
        assert [write.result().rowcount for write in writes] == [1, 1]
        for client in clients:
            client.close()


def test_queries_of_clients_that_have_gone(tmp_path):
    """They give their slots back, and don't hold up the end of the server."""
    db = open_database(tmp_path)
    db.execute("CREATE TABLE n (i BIGINT)")
    db.store_columnar({"i": list(range(3000))})
    with serving("start_pg_server", tmp_path, CORV_SERVER_QUERY_CONCURRENCY="1") as server:

        def begin_long_query(query=LONG_QUERY):
            client, _ = open_client(server)
            client.sendall(2 * message(b"Q", query.encode() + b"\0"))
            time.sleep(0.3)
            return client

        begin_long_query().close()
        with connect(server) as other:
            assert other.execute("SELECT COUNT(*) FROM n").fetchone() == (3000,)
        begin_long_query(LONG_CATALOG_QUERY).close()
        client = begin_long_query()
        assert server.interrupt().endswith("returned None\n")
        client.close()


def test_protocol(tmp_path):
    with serving("start_pg_server", tmp_path) as server:
        client = socket.create_connection(("127.0.0.1", server.port), 20)
        for code in (80877103, 80877104):  # TLS, then Kerberos
            client.sendall(struct.pack(">II", 8, code))
            assert client.recv(1) == b"N"
        client.sendall(startup())
        assert read_messages(client)[-1] == (b"Z", b"I")

        # What is done is answered even when the next statement fails.
        client.sendall(message(b"Q", b"CREATE TABLE t (i BIGINT); INSERT INTO t VALUES (1); SELECT * FROM missing\0"))
        assert [kind for kind, _ in read_messages(client)] == [b"C", b"C", b"E", b"Z"]
        client.sendall(message(b"Q", b" ;; \0"))
        assert [kind for kind, _ in read_messages(client)] == [b"I", b"Z"]
        client.sendall(message(b"F", bytes(10)))  # a call of a function has no Sync behind it
        assert [kind for kind, _ in read_messages(client)] == [b"E", b"Z"]

        # After an error everything up to Sync is skipped.
        parse = message(b"P", b"\0SELECT i FROM t WHERE i = $1\0\0\0")
        bind = message(b"B", b"\0\0\0\0\0\x01\0\0\0\x011\0\0")
        execute = message(b"E", b"\0\0\0\0\0")
        describe = message(b"D", b"P\0")
        client.sendall(message(b"P", b"\0SELEC 1\0\0\0") + bind + execute + message(b"S") + parse + bind)
        assert [kind for kind, _ in read_messages(client)] == [b"1", b"E", b"Z"]
        client.sendall(describe + message(b"H"))
        assert [kind for kind, _ in read_messages(client, b"T")] == [b"1", b"2", b"T"]
        client.sendall(execute + message(b"S"))
        assert read_messages(client)[:2] == [(b"D", b"\0\x01\0\0\0\x011"), (b"C", b"SELECT 1\0")]

        # pg8000 binds before it hears that Describe has failed, and may send a Query next.
        client.sendall(message(b"P", b"\0SELECT x FROM t WHERE i = $1\0\0\0") + message(b"D", b"S\0") + message(b"S"))
        assert [kind for kind, _ in read_messages(client)] == [b"1", b"E", b"Z"]
        for values in (b"\0\x01\0\0\0\x01x", b"\0\0"):  # no integer, and none at all
            bind = message(b"B", b"\0\0\0\0" + values + b"\0\0")
            client.sendall(bind + message(b"Q", b"SELECT 1\0") + bind + execute + message(b"S"))
            assert b"".join(kind for kind, _ in read_messages(client, times=2)) == b"2TDCZ2EZ"

        client.sendall(message(b"E", b"no portal\0\0\0\0\0"))  # an error is told at once
        assert read_messages(client, b"E")

        cancel = socket.create_connection(("127.0.0.1", server.port), 20)
        cancel.sendall(struct.pack(">IIII", 16, 80877102, 1, 2))
        assert cancel.recv(1) == b""


def test_both_servers_and_storage_in_one_process(tmp_path):
    from support import finish, start_python

    process = start_python(
        """
        import os, signal, sys, threading, time
        import corvane, psycopg, pyarrow.flight
        from support.servers import free_port, wait_for_port

        data_dir = sys.argv[1]
        ports = free_port(), free_port()
        storage = corvane.CorvStorage(data_dir + "/main")
        storage.execute("CREATE TABLE t (i BIGINT)")

        def work():
            for port in ports:
                wait_for_port(port)
            with psycopg.connect(host="127.0.0.1", port=ports[0], user="me", autocommit=True) as client:
                client.execute("INSERT INTO t VALUES (1)")
            flight = pyarrow.flight.connect(f"grpc://127.0.0.1:{ports[1]}")
            list(flight.do_action(("sql", b"INSERT INTO t VALUES (2)")))
            storage.execute("INSERT INTO t VALUES (3)")
            found = flight.do_get(pyarrow.flight.Ticket(b"SELECT i FROM t")).read_all()
            assert found["i"].to_pylist() == [1, 2, 3], found
            os.kill(os.getpid(), signal.SIGINT)

        flight_server = threading.Thread(target=corvane.start_flight_server, args=[data_dir], kwargs={"port": ports[1]})
        flight_server.start()
        threading.Thread(target=work).start()
        corvane.start_pg_server(data_dir, port=ports[0])
        flight_server.join()
        print("both ended")

        # With no server on the main thread, Ctrl-C interrupts Python too.
        flight_server = threading.Thread(target=corvane.start_flight_server, args=[data_dir], kwargs={"port": ports[1]})
        flight_server.start()
        wait_for_port(ports[1])
        try:
            threading.Timer(0.3, os.kill, (os.getpid(), signal.SIGINT)).start()
            time.sleep(20)
        except KeyboardInterrupt:
            flight_server.join()
            print("interrupted")
        """,
        tmp_path,
    )
    output = finish(process)
    assert "both ended" in output and "interrupted" in output
    assert rows(CorvStorage(str(tmp_path / "main")), "SELECT COUNT(*) FROM t") == [(3,)]
