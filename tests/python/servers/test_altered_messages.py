"""Whatever a client sends, the server goes on and answers: altered statements, and altered messages around them."""

import os
import random
import re
import socket
import struct
from contextlib import suppress

from support.servers import message, open_client, read_messages, serving, startup
from test_pg_clients import psql

# More than a test takes, for a longer search.
ROUNDS = int(os.environ.get("CORVANE_ALTERED_MESSAGES", "3000"))

STATEMENTS = [
    "SELECT 'a'::varchar(10), '1.50'::numeric(10, 2), '2024-03-01 10:00+02'::timestamp with time zone; SELECT 2",
    "SELECT i, s, $1::bigint + i FROM t WHERE s LIKE '%' || $2 || 'x' OR i BETWEEN $1 AND 9 ORDER BY i DESC LIMIT $1",
    "SELECT s, COUNT(*), GREATEST(i, $1), SUBSTR('abc', $2) FROM t GROUP BY s, i HAVING COUNT(*) > $3",
    "INSERT INTO t (i, s) VALUES ($1, $2), (-5, 'it''s')",
    "UPDATE t SET s = $2 WHERE i = $1; DELETE FROM t WHERE i IN ($1, 3)",
    "WITH a AS (SELECT i FROM t UNION SELECT 7) SELECT a.i, t.s FROM a LEFT JOIN t ON a.i = t.i",
    "SELECT i FROM t WHERE MATCH('red fox') AND i > (SELECT MIN(i) FROM t x WHERE x.s = t.s)",
    "COPY t FROM STDIN",
    "COPY t (i, s) TO STDOUT WITH (FORMAT csv)",
    "BEGIN; SAVEPOINT a; INSERT INTO t VALUES (4, 'x'); ROLLBACK TO SAVEPOINT a; RELEASE SAVEPOINT a; COMMIT",
    "CREATE TEMP TABLE own (index SERIAL, s VARCHAR(9) NULL, CONSTRAINT k PRIMARY KEY (index), CHECK (s > 'a'));"
    " DROP TABLE IF EXISTS own; SHOW server_version; SET search_path TO public",
    "SELECT c.relname, format_type(a.atttypid, a.atttypmod) FROM pg_catalog.pg_class c JOIN pg_attribute a"
    " ON a.attrelid = c.oid WHERE c.relkind = ANY (ARRAY['r', 'v']) AND pg_table_is_visible(c.oid)"
    " AND c.relname ILIKE 't%' AND to_regclass('t') = (current_schemas(true))[1]",
    "DEALLOCATE ALL; USE default; EXPLAIN SELECT * FROM t; SHOW TABLES",
]
PIECES = [
    *"()[]',;*.$\"`\\-",
    "''",
    "::",
    "::varchar(10",
    " = ANY (ARRAY[",
    "OPERATOR(pg_catalog.",
    "format_type(",
    "$1",
    "$65535",
    "$0",
    "--",
    "/*",
    "NULL",
    " AND ",
    " NOT ",
    "CASE ",
    "E'",
    "9223372036854775808",
    "SELECT ",
    " FROM t",
    "\u00fc",
]
# What a statement finds: nothing open, a transaction, one with changes, or one that has failed.
SITUATIONS = [b"ROLLBACK", b"BEGIN", b"BEGIN; INSERT INTO t VALUES (1, 'a')", b"BEGIN; SELECT missing"]


def altered(numbers, sql, others):
    for _ in range(numbers.choice([0, 1, 1, 2, 4])):
        start = numbers.randrange(len(sql) + 1)
        end = min(len(sql), start + numbers.choice([0, 1, 5, 30]))
        other = numbers.choice(others)
        cut = numbers.randrange(len(other))
        piece = numbers.choice(PIECES) * (20_000 if numbers.randrange(200) == 0 else 1)
        middle = numbers.choice(["", piece, other[cut : cut + 20], sql[start:end] * 2])
        sql = sql[:start] + middle + sql[end:]
    return sql


def extended(numbers, sql):
    """The statement with as many parameters as it shows, described before or after they are bound, and run."""
    count = min(len(set(re.findall(r"\$\d+", sql))), 9)
    types = [numbers.choice([0, 16, 17, 20, 23, 25, 701, 1082, 1114, 1700]) for _ in range(count)]
    values = [numbers.choice([None, b"5", b"9.5", b"t", b"\\x00ff", b"a' OR 1=1", b"\0" * 8, b"\xff"]) for _ in types]
    binary = numbers.randrange(2)
    sizes_and_values = b"".join(
        struct.pack(">i", -1) if value is None else struct.pack(">i", len(value)) + value for value in values
    )
    parse = sql.encode() + b"\0" + struct.pack(f">H{count}I", count, *types)
    bind = b"\0\0" + struct.pack(">HHH", 1, binary, count) + sizes_and_values + struct.pack(">HH", 1, binary)
    parts = [message(b"P", b"\0" + parse), message(b"D", b"S\0"), message(b"B", bind), message(b"D", b"P\0")]
    parts = [part for part in parts if part[:1] != b"D" or numbers.randrange(2)]
    return [*parts, message(b"E", b"\0" + struct.pack(">I", numbers.choice([0, 1])))]


def altered_bytes(numbers, data):
    data = bytearray(data)
    for _ in range(numbers.randrange(1, 6)):
        data[numbers.randrange(len(data))] = numbers.randrange(256)
    del data[numbers.randrange(len(data)) :]
    return data


def end_sending(client):
    with suppress(OSError):  # the server may have hung up already
        client.shutdown(socket.SHUT_WR)


def test_altered_messages(tmp_path):
    numbers = random.Random(os.environ.get("CORVANE_ALTERED_SEED", "7"))
    with serving("start_pg_server", tmp_path) as server:
        psql(server, "-c", "CREATE TABLE t (i BIGINT, s TEXT)", "-c", "CREATE FTS INDEX ON t (s)")
        # psql shows the queries by which it learns of the tables.
        sent = psql(server, "-E", "-c", r"\d t", "-c", r"\dt", "-c", r"\l", "-c", r"\dn").stdout
        statements = [*STATEMENTS, *re.findall(r"\*+ QUERY \*+\n(.*?);?\n\*+", sent, re.DOTALL)]
        assert len(statements) > len(STATEMENTS) + 5

        client = None
        for _ in range(ROUNDS):
            client = client or open_client(server)[0]
            sql = altered(numbers, numbers.choice(statements), statements).replace("\0", "")
            situation = message(b"Q", numbers.choice(SITUATIONS) + b"\0")
            sent = [message(b"Q", sql.encode() + b"\0")] if numbers.randrange(2) else extended(numbers, sql)
            is_extended = len(sent) > 1
            if numbers.randrange(10) > 0:
                client.sendall(message(b"Q", b"ROLLBACK\0") + situation + b"".join(sent) + message(b"S") * is_extended)
                try:
                    answers = read_messages(client, times=3)
                except TimeoutError:
                    answers = []
                assert answers and answers[-1][0] == b"Z", sent
                continue
            with client, suppress(ConnectionError):
                client.sendall(situation + altered_bytes(numbers, b"".join(sent)))
                end_sending(client)
                while client.recv(65536):
                    pass
            client = None

        for endless in (struct.pack(">I", 2**31 - 1), b"", startup() + b"Q" + struct.pack(">I", 2**32 - 1)):
            with socket.create_connection(("127.0.0.1", server.port), 20) as client, suppress(ConnectionError):
                client.sendall(endless + b"x" * 100_000)  # the server may have hung up already
                end_sending(client)
                while client.recv(65536):
                    pass
        assert server.process.poll() is None
        assert psql(server, "-At", "-c", "SELECT 1").stdout == "1\n"
