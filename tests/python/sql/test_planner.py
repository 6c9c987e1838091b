"""Whatever the planner makes of a query, its answer is that of the query as it is written."""

import itertools
import random
from collections import Counter

import pytest
from support import open_memory_database, rows, scalar, without_rewrites

TABLES = "abcdef"


class JoinGenerator:
    """Joins of up to six tables with columns k, n (integers with NULLs), z (often 0) and s (text, partly numbers)."""

    def __init__(self, seed):
        self.random = random.Random(seed)

    def chance(self, share):
        return self.random.random() < share

    def column(self, names, of="kn"):
        return f"{self.random.choice(names)}.{self.random.choice(of)}"

    def test(self, names):
        """Some fail on rows that a test before them turns away."""
        one = self.random.choice(names)
        return self.random.choice(
            [
                f"{self.column(names)} {self.random.choice(['=', '<', '<>'])} {self.random.randrange(4)}",
                f"{self.column(names)} IN (0, 2)",
                f"{self.column(names)} IS NULL",
                f"{self.column(names)} <= {self.column(names)}",
                f"({one}.z <> 0 AND 10 / {one}.z > {self.random.randrange(6)})",
                f"{one}.z <> 0 AND 6 % {one}.z < 3",
                f"{one}.s < 'a' AND CAST({one}.s AS INT) > 1",
                f"EXISTS (SELECT 1 FROM b u WHERE u.k = {one}.k AND u.n <> {self.column(names)})",
                f"{one}.n > (SELECT AVG(u.n) FROM c u WHERE u.k = {one}.k)",
                f"{one}.n = (SELECT u.n FROM d u WHERE u.k >= {one}.k ORDER BY u.n, u.k DESC LIMIT 1)",
                f"{one}.k IN (SELECT u.k FROM e u WHERE u.n < {self.column(names)})",
                f"{one}.k NOT IN (SELECT u.k FROM e u WHERE u.n = 2)",
            ]
        )

    def condition(self, names):
        if self.chance(0.3):
            shared = f"{self.column(names)} = {self.column(names)}"
            branches = (f"({shared} AND {self.test(names)} AND {self.test(names)})" for _ in range(2))
            return f"({' OR '.join(branches)})"
        return self.test(names)

    def query(self):
        names = self.random.sample(TABLES, self.random.randrange(1, 7))
        text, joined = f"{names[0]}", [names[0]]
        for name in names[1:]:
            kind = self.random.choice([",", ",", "JOIN", "JOIN", "JOIN", "LEFT JOIN", "RIGHT JOIN", "FULL JOIN"])
            key = f"{self.column([name])} = {self.column(joined)}"
            joined.append(name)
            on = f"{key} AND {self.condition(joined)}" if self.chance(0.2) else key
            text += f", {name}" if kind == "," else f" {kind} {name} ON {on}"
            if kind == ",":
                self.links.append(key)
        where = [*self.links, *(self.condition(names) for _ in range(self.random.randrange(4)))]
        self.random.shuffle(where)
        return f"SELECT {', '.join(f'{name}.id' for name in sorted(names))} FROM {text} WHERE {' AND '.join(where or ['1 = 1'])}"

    def statement(self):
        self.links = []
        return self.query()


def fill(db, generator):
    for name, count in zip(TABLES, (9, 7, 5, 12, 3, 0), strict=True):
        db.execute(f"CREATE TABLE {name} (id INT, k INT, n INT, z INT, s TEXT)")
        cells = (
            (row, *(generator.random.choice([0, 1, 2, 3, "NULL"]) for _ in range(3)), generator.random.choice(["'1'", "'7'", "'x'"]))
            for row in range(count)
        )
        for row in cells:
            db.execute(f"INSERT INTO {name} VALUES ({', '.join(map(str, row))})")


@pytest.mark.parametrize("seed", range(4))
def test_plans_change_no_answer(seed):
    generator = JoinGenerator(seed)
    db = open_memory_database()
    fill(db, generator)
    succeeded = 0
    for _ in range(250):
        sql = generator.statement()
        with without_rewrites():
            try:
                expected = Counter(rows(db, sql))
            except RuntimeError as error:
                assert any(text in str(error) for text in ("Divide by zero", "CAST", "cast", "more than one row")), sql
                continue
        succeeded += 1
        assert Counter(rows(db, sql)) == expected, sql
    assert succeeded > 100


def test_a_chain_of_joins_in_any_order():
    """Written as it comes, such a query passes through products of many tables."""
    db = open_memory_database()
    numbers = range(1, 21)
    for number in numbers:
        values = ", ".join(f"({key}, {key % 10 + 1}, 'table {number} row {key}')" for key in range(1, 11))
        db.execute(f"CREATE TABLE t{number} (a INT, b INT, x TEXT); INSERT INTO t{number} VALUES {values}")
    names = [f"t{number}" for number in numbers]
    links = [f"{left}.b = {right}.a" for left, right in itertools.pairwise(names)] + ["t1.a = 3"]
    random.Random(1).shuffle(names)
    random.Random(2).shuffle(links)
    assert rows(db, f"SELECT t20.x, t1.x FROM {', '.join(names)} WHERE {' AND '.join(links)}") == [
        ("table 20 row 2", "table 1 row 3")
    ]


def test_a_small_budget(tmp_path, monkeypatch):
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    db = open_memory_database()
    db.execute("CREATE TABLE t (k INT, n INT)")
    db.store({"k": 1, "n": 1})
    for _ in range(20):
        db.execute("INSERT INTO t SELECT k + 1, n * 3 % 1000 FROM t")
    for sql in (
        "SELECT COUNT(*) FROM (SELECT a.n, b.k FROM t a, t b WHERE a.k = b.n ORDER BY a.n, b.k) x",
        "SELECT a.k, b.n FROM t a, t b LIMIT 30000000",
        "SELECT COUNT(*) FROM t WHERE n < (SELECT AVG(u.n) FROM t u WHERE u.n > t.k)",
    ):
        try:
            db.execute(sql)
        except RuntimeError as error:
            assert "memory" in str(error).lower(), sql
        assert scalar(db, "SELECT COUNT(*) FROM t a JOIN t b ON a.k = b.k WHERE a.k < 2") == 1
