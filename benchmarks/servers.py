"""Clients of the two servers, over loopback. The peers are PostgreSQL and a Flight server with its rows in memory."""

import os
import shutil
import signal
import subprocess
from pathlib import Path

import polars as pl
import psycopg
import pyarrow as pa
import pyarrow.flight as flight
from corvane import CorvStorage
from harness import Line
from support import start_python
from support.servers import Server, free_port, wait_for_port

POSTGRES = Path("/usr/lib/postgresql/15/bin")  # of Debian's package `postgresql`; without it, its lines are left out


def make_rows(bench, count):
    random = bench.random()
    numbers = random.integers(0, 1 << 40, count)
    columns = {
        "id": range(count),
        "number": numbers,
        "share": random.random(count),
        "name": [f"name {number % 1000}" for number in numbers],
    }
    return pa.table({name: pa.array(values) for name, values in columns.items()})


def serve(bench, start, table):
    """One of Corvane's servers on a database that holds `t`."""
    directory = bench.directory()
    storage = CorvStorage(str(directory / "main"))
    storage.create_table("t")
    for first in range(0, len(table), 1 << 20):
        storage.store_columnar(pl.from_arrow(table.slice(first, 1 << 20)).to_dict(as_series=False))
    storage.close()
    return Server(start, directory)


class Postgres:
    """A server with default settings and a directory of its own. It refuses to run as root."""

    def __init__(self, directory):
        self.port = free_port()
        self.user = ["runuser", "-u", "postgres", "--"] if os.geteuid() == 0 else []
        if self.user:
            directory.parent.chmod(0o755)
            shutil.chown(directory, "postgres")
        self.data = directory / "data"
        self.run("initdb", "-U", "me", "-A", "trust")
        self.run("pg_ctl", "start", "-w", "-o", f"-p {self.port} -k '' -h 127.0.0.1")
        self.pid = int((self.data / "postmaster.pid").read_text().split()[0])

    def run(self, program, *arguments):
        command = [*self.user, POSTGRES / program, "-D", self.data, *arguments]
        subprocess.run(command, check=True, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, cwd="/")

    def __del__(self):
        os.kill(self.pid, signal.SIGQUIT)  # its directory may be gone already


class PgClients:
    """A connection to each server, with one table in both."""

    def __init__(self, bench):
        table = make_rows(bench, bench.size(1_000_000))
        self.servers = serve(bench, "start_pg_server", table), Postgres(bench.directory())
        self.corvane, self.postgres = (
            psycopg.connect(host="127.0.0.1", port=server.port, user="me", dbname="postgres", autocommit=True)
            for server in self.servers
        )
        self.postgres.execute("CREATE TABLE t (id BIGINT PRIMARY KEY, number BIGINT, share FLOAT8, name TEXT)")
        with self.postgres.cursor().copy("COPY t FROM STDIN") as copy:
            for row in pl.from_arrow(table).iter_rows():
                copy.write_row(row)
        self.postgres.execute("VACUUM ANALYZE t")

    def __del__(self):
        self.servers[0].interrupt()


def all_rows(bench):
    clients = bench.shared("clients", PgClients)
    query = "SELECT id, number, share, name FROM t"
    return {
        "corvane": lambda: clients.corvane.execute(query).fetchall(),
        "postgres": lambda: clients.postgres.execute(query).fetchall(),
    }


def single_rows(bench):
    clients = bench.shared("clients", PgClients)
    ids = [int(number) for number in bench.random().integers(0, bench.size(1_000_000), bench.size(5_000))]

    def look_up(client, key, shift):
        query = f"SELECT id, number, share, name FROM t WHERE {key} = %s"
        return [client.execute(query, [number + shift], prepare=True).fetchone() for number in ids]

    [(first,)] = clients.corvane.execute("SELECT MIN(_id) FROM t").fetchall()
    return {
        "corvane": lambda: look_up(clients.corvane, "_id", first),
        "postgres": lambda: look_up(clients.postgres, "id", 0),
    }


IN_MEMORY_SERVER = """
import sys

import pyarrow as pa
import pyarrow.flight as flight


class Server(flight.FlightServerBase):
    def do_get(self, context, ticket):
        return flight.RecordBatchStream(table)


with pa.memory_map(sys.argv[1]) as file:
    table = pa.Table.from_batches(pa.ipc.open_file(pa.py_buffer(file.read())).read_all().to_batches())
Server(f"grpc://127.0.0.1:{sys.argv[2]}").serve()
"""


class FlightClients:
    def __init__(self, bench):
        table = make_rows(bench, bench.size(5_000_000))
        file, port = bench.directory() / "t.arrow", free_port()
        with pa.ipc.new_file(file, table.schema) as writer:
            writer.write_table(table, max_chunksize=1 << 16)
        self.peer = start_python(IN_MEMORY_SERVER, file, port)
        wait_for_port(port, self.peer)
        self.server = serve(bench, "start_flight_server", table)
        self.corvane, self.pyarrow = (
            flight.connect(f"grpc://127.0.0.1:{number}") for number in (self.server.port, port)
        )

    def __del__(self):
        self.peer.kill()
        self.server.interrupt()


def flight_stream(bench):
    clients = bench.shared("flight", FlightClients)
    ticket = flight.Ticket(b"SELECT id, number, share, name FROM t")
    return {
        "corvane": lambda: clients.corvane.do_get(ticket).read_all(),
        "pyarrow": lambda: clients.pyarrow.do_get(ticket).read_all(),
    }


LINES = [Line("Flight: 5 M rows", flight_stream, bar=1.1)]
if (POSTGRES / "postgres").exists():
    LINES += [
        Line("psycopg: fetchall() of 1 M rows", all_rows, bar=0.75),
        Line("psycopg: 5,000 prepared queries for one row by its key", single_rows, bar=0.8),
    ]
