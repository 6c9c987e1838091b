"""Random transactions that append to lists and read them, and the search of their history for cycles.

Every appended value is unique, so a list that is read tells which transactions came before the reader, and which after:

    append x · read [… x …]        the append comes before the read
    read […] · append x            the read comes before the append that it has missed
    append x · append y to a text  the first comes before the second; rows may be added side by side
    end · begin                    what has ended comes before what begins later

Under snapshot isolation a cycle of such steps misses two appends in a row. Any other cycle is an answer that no moment
explains.
"""

import json
import os
import random
import signal
import threading
import time
from bisect import bisect_left
from collections import defaultdict
from graphlib import CycleError, TopologicalSorter
from itertools import count
from pathlib import Path

import corvane
import psycopg

from support import open_database, rows
from support.engine import testing
from support.servers import free_port, wait_for_port

TEXTS, TABLES = "ab", "abcd"  # a list is one text in the first two tables, and several rows in the others
SECONDS_PER_LIST, LISTS = 0.2, 500
UPKEEP = [  # of which no list tells
    "CREATE INDEX IF NOT EXISTS by_v ON {} (v)",
    "DROP INDEX IF EXISTS by_v ON {}",
    "REINDEX {}",
    "ANALYZE {}",
    "ALTER TABLE {} ADD COLUMN extra BIGINT",
    "ALTER TABLE {} DROP COLUMN extra",
    "INSERT INTO {0} (k) VALUES (-1); DELETE FROM {0} WHERE k = -1",
    "INSERT OVERWRITE {0} SELECT * FROM {0}",
]


def set_up(directory):
    db = open_database(directory)
    lists = ", ".join(f"({k}, '')" for k in range(LISTS))
    for table in TABLES:
        db.execute(f"CREATE TABLE {table} (k BIGINT, v TEXT)")
    for table in TEXTS:
        db.execute(f"INSERT INTO {table} VALUES {lists}")
    db.execute("CREATE INDEX by_k ON a (k) USING BTREE; CREATE TABLE others (k BIGINT, v TEXT)")
    db.execute("INSERT INTO others VALUES " + ", ".join(["(-1, '')"] * 5000))
    db.close()


class Client:
    """Runs transactions of one to four statements, and notes each before it begins and after it has ended."""

    def __init__(self, name, log, execute, query, begin):
        self.name, self.log, self.execute, self.query, self.begin = name, log, execute, query, begin
        self.dice = random.Random(name)

    def run(self, start, stop):
        numbers = count()
        while not stop.exists():
            if self.dice.random() < 0.02:
                self.keep_up(self.dice.choice(UPKEEP).format(self.dice.choice(TABLES)))
            self.run_one(f"{self.name}.{next(numbers)}", int((time.time() - start) / SECONDS_PER_LIST) % LISTS)

    def keep_up(self, sql):
        try:
            self.execute(sql)
        except (RuntimeError, psycopg.Error) as error:
            if not any(text in str(error) for text in ("conflict", "already exists", "not found")):
                self.note(name="upkeep", error=f"{sql}: {error}")

    def run_one(self, name, k):
        dice, appends, steps = self.dice, defaultdict(list), []
        for number in range(dice.choice([1, 1, 2, 3, 4])):
            tables, value = dice.sample(TABLES, dice.choice([1, 1, 2, 4])), None
            if dice.random() < 0.5:
                tables, value = tables[:1], f"{name}.{number}"
                appends[f"{tables[0]}{k}"].append(value)
            steps.append((tables, value))
        in_transaction = len(steps) > 1 or bool(steps[0][1] and steps[0][0][0] in TEXTS)
        self.note(name=name, appends=appends, start=time.monotonic())
        reads, outcome = [], "ok"
        try:
            if in_transaction:
                self.execute(self.begin)
            for tables, value in steps:
                if not value or tables[0] in TEXTS:
                    reads.append(self.read(tables, k))
                if value:
                    self.append(tables[0], k, value, reads)
            if in_transaction:
                self.execute("COMMIT")
        except (RuntimeError, psycopg.Error) as error:
            outcome = "unknown" if "outcome=unknown" in str(error) else "failed"
            if "conflict" not in str(error):
                self.note(name=name, error=str(error))
            if in_transaction and "commit_outcome" not in str(error):
                self.execute("ROLLBACK")
        self.note(name=name, outcome=outcome, reads=reads, end=time.monotonic())

    def read(self, tables, k):
        queries = [f"SELECT '{table}' AS name, _id, v FROM {table} WHERE k = {k}" for table in tables]
        found = sorted(self.query(" UNION ALL ".join(queries)))
        return {f"{table}{k}": " ".join(v for name, _, v in found if name == table).split() for table in tables}

    def append(self, table, k, value, reads):
        if table in TEXTS:
            text = " ".join([*reads[-1][f"{table}{k}"], value])
            self.execute(f"UPDATE {table} SET v = '{text}' WHERE k = {k}")
        elif self.dice.random() < 0.97:
            self.execute(f"INSERT INTO {table} (k, v) VALUES ({k}, '{value}')")
        else:  # it takes longer
            self.execute(
                f"INSERT INTO {table} (k, v) SELECT {k} AS k, '{value}' AS v UNION ALL SELECT k, v FROM others"
            )

    def note(self, **event):
        os.write(self.log, json.dumps(event).encode() + b"\n")


def work(kind, number, directory, log, durability, start):
    """One process of clients: threads with objects of their own, or sessions of its PostgreSQL server."""
    signal.alarm(60)  # whatever becomes of the parent
    if kind == "threads":  # it dies inside of a write
        signal.signal(signal.SIGUSR1, lambda *_: testing.kill_at(random.randrange(100)))
    log = os.open(log, os.O_WRONLY | os.O_APPEND | os.O_CREAT)

    def run(thread):
        name = f"{number}.{thread}"
        if kind == "threads":
            db = open_database(directory, durability=durability)
            client = Client(name, log, db.execute, lambda sql: rows(db, sql), "BEGIN")
        else:
            wait_for_port(port)
            db = psycopg.connect(host="127.0.0.1", port=port, user="me", dbname="any", autocommit=True)
            client = Client(
                name, log, db.execute, lambda sql: db.execute(sql).fetchall(), "BEGIN ISOLATION LEVEL REPEATABLE READ"
            )
        print("ready", flush=True)
        client.run(float(start), Path(directory, "stop"))

    port = free_port()
    clients = [threading.Thread(target=run, args=[thread]) for thread in range(3)]
    for client in clients:
        client.start()

    def end_with_clients():
        for client in clients:
            client.join()
        os._exit(0)

    if kind == "sessions":
        threading.Thread(target=end_with_clients).start()
        corvane.start_pg_server(directory, port=port)


def read_log(log):
    transactions, errors = {}, []
    for line in log.read_text().splitlines():
        event = json.loads(line)
        if "error" in event:
            errors.append(event)
        transactions.setdefault(event["name"], {"outcome": "unknown", "reads": []}).update(event)
    return transactions, errors


def find_fault(transactions, final):
    """Says what no order of the transactions explains, if there is such a thing. `final` has every list at the end."""
    final = defaultdict(list, final)
    writers = {value: name for name, t in transactions.items() for values in t["appends"].values() for value in values}
    for name, values in final.items():
        if len(set(values)) < len(values):
            return f"{name} has a value twice: {values}"
    for name, t in transactions.items():
        seen = [value in final[key] for key, values in t["appends"].items() for value in values]
        if (t["outcome"] == "ok" and not all(seen)) or (t["outcome"] == "failed" and any(seen)) or len(set(seen)) > 1:
            return f"{name} is not whole at the end: {t}"

    # Rows have no order of their own, but each reader has seen all that came before some moment.
    readers = [
        (name, key, values) for name, t in transactions.items() for found in t["reads"] for key, values in found.items()
    ]
    readers = [(name, key, [value for value in values if writers.get(value) != name]) for name, key, values in readers]
    first_seen = {}
    for _, _, values in sorted(readers, key=lambda reader: -len(reader[2])):
        first_seen |= dict.fromkeys(values, len(values))
    for key, values in final.items():
        if key[0] not in TEXTS:
            values.sort(key=lambda value: first_seen.get(value, len(first_seen) + 1))

    before = defaultdict(set)

    def add(earlier, later):
        before[later, False] |= {(earlier, False), (earlier, True)}

    # A node for each way to come to it, since behind a step that misses something there is no second one.
    for name, values in final.items():
        for i, value in enumerate(values):
            add(writers[value], (name, i))
            add((name, i - 1), (name, i))
            if name[0] in TEXTS and (i == 0 or writers[values[i - 1]] != writers[value]):
                add((name, i - 1), writers[value])
            before[writers[value], True].add(((name, i), "missed"))
            before[(name, i), "missed"].add(((name, i - 1), "missed"))
    for name, key, values in readers:
        there = final[key][: len(values)]
        if values != there and (key[0] in TEXTS or set(values) != set(there)):
            return f"{name} has read {key} as it never was: {values}, and in the end {final[key]}"
        add((key, len(values) - 1), name)
        before[(key, len(values)), "missed"].add((name, False))
    ends = sorted((t["end"], name) for name, t in transactions.items() if "end" in t)
    for i, (_, name) in enumerate(ends):
        add(name, i)
        add(i - 1, i)
    for name, t in transactions.items():
        add(bisect_left(ends, (t["start"],)) - 1, name)
    try:
        TopologicalSorter(before).prepare()
    except CycleError as error:
        cycle = [node for node, _ in error.args[1]]
        return "no order: " + "\n".join(f"{node}: {transactions.get(node, '')}" for node in cycle)
    return None


def read_all(directory):
    db = open_database(directory)
    found = defaultdict(list)
    for table in TABLES:
        for _, k, v in sorted(rows(db, f"SELECT _id, k, v FROM {table} WHERE k >= 0")):
            found[f"{table}{k}"] += v.split()
    print(json.dumps(found))
