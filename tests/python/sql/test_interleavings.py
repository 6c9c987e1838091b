"""Random statements of sessions in threads and in another process, taken in turns, beside a model in plain Python."""

import json
import random
from concurrent.futures import ThreadPoolExecutor
from copy import deepcopy
from itertools import count

import pytest
from support import open_database, seeds, start_python

WORDS = ["fox", "hare", "owl", "red", "quick"]

ELSEWHERE = """
    import json, sys
    from support import open_database
    sessions = {}
    for line in sys.stdin:
        name, sql = json.loads(line)
        db = sessions.get(name) or sessions.setdefault(name, open_database(sys.argv[1]))
        try:
            answer = db.execute(sql).get("columns_dict")
        except RuntimeError as error:
            answer = str(error)
        print(json.dumps(answer), flush=True)
"""


class Table:
    """Rows by their key `k`. A column that begins with "s" holds text."""

    lives = count()

    def __init__(self, indexed):
        self.life, self.columns, self.indexed = next(self.lives), ["s", "n"], indexed
        self.rows, self.versions = {}, {}

    def found(self, word):
        texts = [c for c in self.columns if c[0] == "s" and (self.indexed is None or c in self.indexed)]
        return {key for key, row in self.rows.items() if any(word in (row[c] or "").split() for c in texts)}

    def set(self, key, column, value):
        self.rows[key][column] = value
        self.versions[key] = self.versions.get(key, 0) + 1


class Transaction:
    def __init__(self, tables):
        self.base, self.view = deepcopy(tables), deepcopy(tables)
        self.written = {name: {} for name in tables}  # columns by key

    def merge(self, tables):
        """What COMMIT makes of the tables. It has to fail if that is None, and may where the second answer says so."""
        merged, may_fail = deepcopy(tables), False
        for name, now in merged.items():
            base, view, written = self.base[name], self.view[name], self.written[name]
            gone, new = base.rows.keys() - view.rows.keys(), view.rows.keys() - base.rows.keys()
            if (gone or new or written) and now.life != base.life:
                return None, True
            for key in gone | (written.keys() & base.rows.keys()):
                shared = [column for column in ["id", *base.columns] if column in ["id", *now.columns]]
                if key not in now.rows or any(base.rows[key][c] != now.rows[key][c] for c in shared):
                    return None, True
                may_fail |= now.versions.get(key) != base.versions.get(key)
            numbers = {row["id"] for row in now.rows.values()}
            for key in new:
                row = view.rows[key]
                lost = [column for column in base.columns if column not in now.columns and row[column] is not None]
                if lost or row["id"] in numbers:
                    return None, True
                now.rows[key] = {column: row.get(column) for column in ["_id", "k", "id", *now.columns]}
            for key, columns in written.items():
                if key in gone or key not in base.rows:
                    continue
                for column in columns:
                    if column not in now.columns:
                        return None, True
                    now.set(key, column, view.rows[key][column])
            for key in gone:
                del now.rows[key]
        return merged, may_fail


class Sessions:
    """The sessions 0 and 1 have a thread each, and 2 and 3 share another process."""

    def __init__(self, directory):
        self.databases = [open_database(directory) for _ in range(2)]
        self.threads = [ThreadPoolExecutor(1) for _ in range(2)]
        self.process = start_python(ELSEWHERE, directory, stdin=-1)

    def run(self, session, sql):
        """The columns of the answer, or the message of a failure."""
        if session >= 2:
            print(json.dumps([session, sql]), file=self.process.stdin, flush=True)
            return json.loads(self.process.stdout.readline())
        try:
            return self.threads[session].submit(self.databases[session].execute, sql).result().get("columns_dict")
        except RuntimeError as error:
            return str(error)

    def close(self):
        self.process.stdin.close()
        assert self.process.wait() == 0
        for database in self.databases:
            database.close()


class Interleaving:
    def __init__(self, sessions, seed):
        self.sessions, self.rng, self.numbers = sessions, random.Random(seed), count(1)
        self.tables = {"a": Table(None), "b": Table(["s"])}
        self.transactions, self.private = {}, {}
        self.log = []
        for name in self.tables:
            self.define(0, name)

    def run(self, session, sql):
        self.log.append((session, sql))
        answer = self.sessions.run(session, sql)
        assert not isinstance(answer, str), (answer, self.log[-30:])
        return answer

    def define(self, session, name):
        indexed = self.tables[name].indexed
        self.run(
            session,
            f"DROP TABLE IF EXISTS {name}; CREATE TABLE {name} (k BIGINT, id BIGINT AUTOINCREMENT, s TEXT, n BIGINT); "
            f"CREATE FTS INDEX ON {name}" + (f" ({', '.join(indexed)})" if indexed else ""),
        )

    def value(self, column):
        if column[0] == "s":
            return " ".join([*self.rng.choices(WORDS, k=2), f"x{next(self.numbers)}"])
        return next(self.numbers)

    def change_rows(self, session, name):
        transaction = self.transactions.get(session)
        table = (transaction.view if transaction else self.tables)[name]
        column, word, key = self.rng.choice(table.columns), self.rng.choice(WORDS), next(self.numbers)
        kind = self.rng.choice(["insert", "insert", "insert", "update", "search", "delete"])
        if kind == "insert" or not table.rows:
            value = self.value(column)
            self.run(session, f"INSERT INTO {name} (k, {column}) VALUES ({key}, {value!r})")
            given = self.run(session, f"SELECT _id, id FROM {name} WHERE k = {key}")
            table.rows[key] = {**dict.fromkeys(table.columns), "k": key, column: value}
            table.rows[key].update({column: values[0] for column, values in given.items()})
            return
        one = self.rng.choice([*table.rows])
        where, keys = (f"MATCH('{word}')", table.found(word)) if kind == "search" else (f"k = {one}", {one})
        if kind == "delete":
            self.run(session, f"DELETE FROM {name} WHERE {where}")
            del table.rows[one]
            return
        value = self.value(column)
        self.run(session, f"UPDATE {name} SET {column} = {value!r} WHERE {where}")
        for key in keys:
            table.set(key, column, value)
            if transaction:
                transaction.written[name].setdefault(key, set()).add(column)

    def change_columns(self, session, name):
        table, new = self.tables[name], f"{self.rng.choice('sn')}{next(self.numbers)}"
        old = self.rng.choice(table.columns)
        kind = self.rng.choice(["add", "drop", "rename", "anew"])
        is_last = len(table.columns) == 1 or table.indexed == [old]
        if kind == "anew":
            self.tables[name] = Table(None if table.indexed is None else ["s"])
            self.define(session, name)
        elif kind == "rename":
            new = old[0] + new[1:]
            self.run(session, f"ALTER TABLE {name} RENAME COLUMN {old} TO {new}")
            table.columns[table.columns.index(old)] = new
            table.indexed = table.indexed and [new if column == old else column for column in table.indexed]
            for row in table.rows.values():
                row[new] = row.pop(old)
        elif kind == "add" or is_last:
            self.run(session, f"ALTER TABLE {name} ADD COLUMN {new} {'TEXT' if new[0] == 's' else 'BIGINT'}")
            table.columns.append(new)
            for row in table.rows.values():
                row[new] = None
        else:
            self.run(session, f"ALTER TABLE {name} DROP COLUMN {old}")
            table.columns.remove(old)
            table.indexed = table.indexed and [column for column in table.indexed if column != old]
            for row in table.rows.values():
                del row[old]

    def change_private(self, session, _):
        """All sessions call theirs the same."""
        if session not in self.private:
            self.run(session, "CREATE TEMP TABLE private (n BIGINT)")
            self.private[session] = []
        elif self.rng.random() < 0.2:
            self.run(session, "DROP TABLE private")
            del self.private[session]
        else:
            self.private[session].append(next(self.numbers))
            self.run(session, f"INSERT INTO private VALUES ({self.private[session][-1]})")

    def end(self, session):
        transaction = self.transactions.pop(session)
        if self.rng.random() < 0.2:
            self.run(session, "ROLLBACK")
            return
        merged, may_fail = transaction.merge(self.tables)
        self.log.append((session, "COMMIT"))
        answer = self.sessions.run(session, "COMMIT")
        failed = isinstance(answer, str)
        assert failed <= may_fail and failed >= (merged is None), (answer, merged is None, self.log[-40:])
        if not failed:
            self.tables = merged

    def check(self, session):
        transaction = self.transactions.get(session)
        for name, table in (transaction.view if transaction else self.tables).items():
            answer = self.run(session, f"SELECT * FROM {name}")
            rows = {row[1]: dict(zip(answer, row, strict=True)) for row in zip(*answer.values(), strict=True)}
            assert rows == table.rows, (name, self.log[-30:])
            word = self.rng.choice(WORDS)
            found = self.run(session, f"SELECT k FROM {name} WHERE MATCH('{word}')")["k"]
            assert sorted(found) == sorted(table.found(word)), (name, word, self.log[-30:])
        if session in self.private:
            assert self.run(session, "SELECT n FROM private")["n"] == self.private[session]

    def step(self):
        session, name = self.rng.randrange(4), self.rng.choice([*self.tables])
        is_open = session in self.transactions
        if self.rng.random() < 0.15:
            if is_open:
                self.end(session)
            else:
                self.run(session, "BEGIN; SELECT (SELECT COUNT(*) FROM a) + (SELECT COUNT(*) FROM b) AS n")
                self.transactions[session] = Transaction(self.tables)
        elif is_open or self.rng.random() < 0.7:
            self.change_rows(session, name)
        else:
            self.rng.choice([self.change_columns, self.change_private])(session, name)
        self.check(self.rng.randrange(4))


@pytest.mark.parametrize("seed", seeds(4))
def test_sessions_see_what_the_model_says(tmp_path, seed):
    sessions = Sessions(tmp_path)
    interleaving = Interleaving(sessions, seed)
    for _ in range(300):
        interleaving.step()
    sessions.close()
