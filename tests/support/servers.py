"""Servers under test, each in a process of its own on a free port of the loopback address."""

import re
import signal
import socket
import struct
import time
from contextlib import contextmanager

from support import start_python

START = """
import sys

import corvane

start, data_dir, port = sys.argv[1:]
answer = getattr(corvane, start)(data_dir, port=int(port))
print("returned", answer, flush=True)
"""


def free_port():
    with socket.socket() as probe:
        probe.bind(("127.0.0.1", 0))
        return probe.getsockname()[1]


def wait_for_port(port, process=None, seconds=30):
    deadline = time.monotonic() + seconds
    while time.monotonic() < deadline:
        assert process is None or process.poll() is None, "the server has ended"
        try:
            return socket.create_connection(("127.0.0.1", port), 1).close()
        except OSError:
            time.sleep(0.02)
    raise TimeoutError(f"nothing listens on port {port}")


class Server:
    def __init__(self, start, data_dir, **settings):
        self.port = free_port()
        self.process = start_python(START, start, data_dir, self.port, env=settings)
        wait_for_port(self.port, self.process)

    def interrupt(self):
        """Ctrl-C. Returns what the server has printed."""
        self.process.send_signal(signal.SIGINT)
        return self.process.communicate(timeout=30)[0]

    def memory(self):
        """The bytes that the process holds, but for mapped files."""
        with open(f"/proc/{self.process.pid}/status") as status:
            return int(re.search(r"RssAnon:\s*(\d+)", status.read())[1]) * 1024


@contextmanager
def serving(start, data_dir, **settings):
    server = Server(start, data_dir, **settings)
    try:
        yield server
    finally:
        if server.process.poll() is None:
            server.interrupt()


def startup(code=3 << 16, body=b"user\0me\0\0"):
    """The first packet of a PostgreSQL client."""
    return struct.pack(">II", len(body) + 8, code) + body


def message(kind, body=b""):
    return kind + struct.pack(">I", len(body) + 4) + body


def read_messages(client, until=b"Z", times=1):
    """The messages up to one of the kind `until`, the first unless it is to come more often, or to the end."""
    messages, buffer = [], b""
    while sum(kind == until for kind, _ in messages) < times:
        while len(buffer) < 5 or len(buffer) < (size := 1 + struct.unpack(">I", buffer[1:5])[0]):
            received = client.recv(65536)
            if not received:
                return messages
            buffer += received
        messages.append((buffer[:1], buffer[5:size]))
        buffer = buffer[size:]
    return messages


def open_client(server):
    client = socket.create_connection(("127.0.0.1", server.port), 20)
    client.sendall(startup())
    return client, read_messages(client)
