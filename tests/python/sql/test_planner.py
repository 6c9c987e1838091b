"""Whatever the planner makes of a query, its answer is that of the query as it is written."""

import itertools
import random
import time
from collections import Counter

import pytest
from support import compress, finish, open_memory_database, rows, scalar, seeds, start_python, without_rewrites

TABLES = "abcdef"
SIZE = 1_000_000  # of a table whose product with itself is never made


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
                self.equal_or_both_null(self.column(names), self.column(names)),
                f"{self.column(names)} = (SELECT MAX(u.n) FROM d u WHERE u.k = {one}.k)",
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

    def equal_or_both_null(self, a, b):
        """In any of its spellings."""
        branches = [
            f"{a} = {b}",
            self.random.choice([f"{a} IS NULL AND {b} IS NULL", f"({b} IS NULL AND {a} IS NULL)"]),
        ]
        self.random.shuffle(branches)
        return f"({' OR '.join(branches)})"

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
            a, b = self.column([name]), self.column(joined)
            key = self.equal_or_both_null(a, b) if self.chance(0.2) else f"{a} = {b}"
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
            (
                row,
                *(generator.random.choice([0, 1, 2, 3, "NULL"]) for _ in range(3)),
                generator.random.choice(["'1'", "'7'", "'x'"]),
            )
            for row in range(count)
        )
        for row in cells:
            db.execute(f"INSERT INTO {name} VALUES ({', '.join(map(str, row))})")


@pytest.mark.parametrize("seed", seeds(4))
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


@pytest.mark.parametrize("seed", seeds(2))
def test_all_readers_of_an_entry_see_the_same_rows(db, seed):
    """There are enough pairs that a reader with a condition might read the entry by itself."""
    choose = random.Random(seed).choice
    for name in "ab":
        db.create_table(name)
        db.store_columnar(
            {"id": list(range(400)), **{column: [choose(range(4)) for _ in range(400)] for column in "kn"}}
        )
        db.flush()
    for _ in range(40):
        source = f"FROM a x JOIN b y ON x.{choose('kn')} = y.{choose('kn')}"
        order = f"{choose('xy')}.{choose('kn')}"
        entry = choose(
            [
                f"SELECT x.id, y.id AS n, x.k, ROW_NUMBER() OVER (PARTITION BY x.k ORDER BY {order}) AS r {source}",
                f"SELECT x.id, y.id AS n, x.k, 1 AS r {source} ORDER BY {order} LIMIT 5000",
                f"SELECT DISTINCT ON (x.k) x.id, y.id AS n, x.k, 1 AS r {source}",
                f"SELECT x.id, y.id AS n, x.k, COUNT(*) AS r {source} GROUP BY x.k",
                f"SELECT x.id, x.k, COUNT(*) AS n, SUM(y.id) AS r {source} GROUP BY x.id, x.k",
            ]
        )
        some = f"SELECT id, n, r FROM e WHERE k = {choose(range(4))}"
        assert rows(db, f"WITH e AS ({entry}) {some} EXCEPT SELECT id, n, r FROM e") == [], entry


@pytest.mark.parametrize(
    "level",
    [
        "SELECT q.a, SUM(q.b) AS b FROM ({}) q JOIN t r ON q.a = r.a GROUP BY q.a",
        "SELECT q.a, r.b FROM ({} UNION ALL SELECT a + 1000, b FROM t) q JOIN t r ON q.a = r.a AND q.b = r.b",
        "SELECT q.a + 0 AS a, r.b + 0 AS b FROM ({}) q LEFT JOIN t r ON q.a = r.a AND q.b = r.b WHERE q.a + q.b >= 0",
    ],
)
def test_nested_queries_are_planned_soon(level):
    """If each level asked those below only twice for what it needs to know, there would be a million questions."""
    db = open_memory_database()
    db.create_table("t")
    db.store_columnar({"a": list(range(200)), "b": [0] * 200})
    sql = "SELECT a, b FROM t"
    for _ in range(20):
        sql = level.format(sql)
    start = time.process_time()
    assert scalar(db, f"SELECT COUNT(*) FROM ({sql}) q") == 200
    assert time.process_time() - start < 5


@pytest.mark.parametrize(
    "query",
    [
        "SELECT {} FROM t".format(", ".join(f"AVG(c{n} + 1) AS m{n}" for n in range(2000))),
        "SELECT {0}, COUNT(*) FROM t GROUP BY {0}".format(", ".join(f"c{n}" for n in range(2000))),
        "SELECT {} FROM t".format(", ".join(f"SUM(t.c{n}) OVER (ORDER BY c0) AS s{n}" for n in range(2000))),
    ],
    ids=["aggregates", "keys", "windows"],
)
def test_a_query_of_many_columns_is_bound_soon(query):
    db = open_memory_database()
    db.create_table("t")
    db.store({f"c{n}": n for n in range(2000)})
    start = time.process_time()
    assert rows(db, query)[0][1999] in (1999, 2000)
    assert time.process_time() - start < 5


def test_keys_that_no_sample_tells_of_do_not_pass_for_unique():
    """Rows are counted by key before they are joined, so these 10^14 need little memory."""
    db = open_memory_database()
    db.execute("CREATE TABLE numbers (n BIGINT)")
    db.use_table("numbers")
    db.store_columnar({"n": list(range(10_000))})
    for table, size in {"a": 1000, "b": 10_000, "c": 10_000, "d": 10_000}.items():
        db.execute(
            f"CREATE TABLE {table} (k BOOLEAN); INSERT INTO {table} SELECT n % 2 = 0 FROM numbers WHERE n < {size}"
        )
    joined = "a JOIN b ON a.k = b.k JOIN c ON a.k = c.k JOIN d ON a.k = d.k"
    assert scalar(db, f"SELECT COUNT(*) FROM {joined}") == 2 * 500 * 5000**3


@pytest.mark.parametrize("tail", ["", "ON CONFLICT (c0) DO UPDATE SET {}"], ids=["insert", "upsert"])
def test_a_write_that_names_many_columns_is_bound_soon(tail):
    db = open_memory_database()
    names = [f"c{n}" for n in range(30_000)]
    db.execute(f"CREATE TABLE t (c0 BIGINT PRIMARY KEY, {', '.join(f'{name} INT' for name in names[1:])})")
    update = tail.format(", ".join(f"{name} = EXCLUDED.{name}" for name in names))
    start = time.process_time()
    for key in range(2):
        db.execute(f"INSERT INTO t ({', '.join(names)}) VALUES ({key}{', 1' * 29_999}) {update}")
    assert time.process_time() - start < 2


def test_a_union_of_many_parts_removes_duplicates_once():
    """To do so after each part would be 5 * 10^8 look-ups."""
    db = open_memory_database()
    db.create_table("t")
    db.store_columnar({"n": list(range(10_000))})
    parts = " UNION ".join(f"SELECT n + {5000 * part} AS n FROM t" for part in range(400))
    start = time.process_time()
    assert scalar(db, f"SELECT COUNT(*) FROM ({parts}) q") == 401 * 5000
    assert time.process_time() - start < 3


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


@pytest.mark.parametrize(
    ("source", "count"),
    [
        ("t a JOIN t b ON a.n = b.n OR (a.n IS NULL AND b.n IS NULL)", SIZE),
        ("t a JOIN t b ON a.s IS NULL AND b.s IS NULL OR b.s = a.s", SIZE),
        ("t a LEFT JOIN t b ON a.n = b.even OR (b.even IS NULL AND a.n IS NULL)", SIZE),
        ("t a WHERE NOT EXISTS (SELECT 1 FROM t b WHERE a.n = b.even OR (a.n IS NULL AND b.even IS NULL))", SIZE // 2),
        # NULL is no 0, though both are in most rows.
        ("t a JOIN t b ON a.zero = b.gap OR (a.zero IS NULL AND b.gap IS NULL)", 2 * SIZE - 2),
        ("t a JOIN t b ON b.n = (SELECT MAX(c.n) FROM t c WHERE c.even = a.n)", SIZE // 2 - 1),
        ("t a JOIN t b ON b.n = (SELECT MAX(c.n) FROM t c WHERE c.even = a.n) AND a.n > b.zero", SIZE // 2 - 1),
        # The first join is that by a key of many values.
        (
            "t a JOIN t b ON a.n = b.n JOIN t c ON a.even = c.n AND (b.gap = c.gap OR b.gap IS NULL AND c.gap IS NULL)",
            SIZE // 2 - 1,
        ),
        (
            "t a JOIN t b ON a.n = b.n JOIN t c ON a.even = c.n AND ABS(b.zero) = ABS(c.zero) WHERE b.n < 500000 AND c.n < 500000",
            SIZE // 4 - 1,
        ),
        # The subquery takes a while, so it runs for the few rows in a range.
        (
            "t a JOIN (SELECT 5 AS n UNION ALL SELECT 70) b ON a.n BETWEEN b.n AND b.n + 9 AND b.n = (SELECT COUNT(*) FROM t c WHERE c.n <= a.n AND c.even <= a.n)",
            2,
        ),
        # Nearly all rows make pairs with each other, so they are grouped first.
        (
            "(SELECT a.zero, MAX(LENGTH(REPEAT(a.s, 100))) AS m FROM t a JOIN t b ON a.zero = b.zero OR a.zero IS NULL AND b.zero IS NULL WHERE a.n < 90000 AND b.n < 90000 GROUP BY a.zero) q WHERE m > 0",
            1,
        ),
        # So are few rows of several tables.
        (
            "t a JOIN t b ON ABS(a.zero) = ABS(b.zero) JOIN t c ON ABS(b.zero) = ABS(c.zero) JOIN t d ON ABS(c.zero) = ABS(d.zero) WHERE a.n < 1000 AND b.n < 1000 AND c.n < 1000 AND d.n < 1000",
            999**4,
        ),
    ],
)
def test_pairs_are_found_by_keys_of_any_spelling(source, count):
    """All pairs would take minutes."""
    db = open_memory_database()
    db.create_table("t")
    numbers = range(1, SIZE)
    db.store_columnar(
        {
            "n": [None, *numbers],
            "s": [None, *map(str, numbers)],
            "even": [None, *(n if n % 2 == 0 else -n for n in numbers)],
            "zero": [None, *(0 for _ in numbers)],
            "gap": [0, *(None for _ in numbers)],
        }
    )
    assert scalar(db, f"SELECT COUNT(*) FROM {source}") == count


@pytest.mark.parametrize("join", ["JOIN", "LEFT JOIN"])
def test_a_key_of_many_values_may_have_a_popular_one(join):
    """Most rows have a value of their own in `k`, but those that share one make 1.6 * 10^9 pairs."""
    db = open_memory_database()
    db.create_table("t")
    db.store_columnar({"k": [max(n, 40_000) for n in range(200_000)], "n": list(range(200_000))})
    db.execute("ANALYZE t")
    start = time.process_time()
    pairs = f"t a {join} t b ON a.k = b.k AND (a.n = b.n OR a.n IS NULL AND b.n IS NULL)"
    assert scalar(db, f"SELECT COUNT(*) FROM {pairs}") == 200_000
    assert time.process_time() - start < 3


def test_a_key_that_may_overflow_finds_partners_behind_another():
    db = open_memory_database()
    db.create_table("t")
    db.store_columnar({"region": [n % 4 for n in range(100_000)], "day": [n // 4 for n in range(100_000)]})
    start = time.process_time()
    pairs = "t LEFT JOIN t p ON p.region = t.region AND p.day = t.day - 1"
    assert rows(db, f"SELECT COUNT(*), COUNT(p.day) FROM {pairs}") == [(100_000, 99_996)]
    assert time.process_time() - start < 2


@pytest.mark.parametrize("key", ["a", "k{}"], ids=["one-key", "many-keys"])
def test_a_join_of_many_tables_is_planned_soon(key):
    db = open_memory_database()
    numbers = range(200)
    db.execute(f"CREATE TABLE f (a INT, {', '.join(f'k{n} INT' for n in numbers)}); INSERT INTO f (a) VALUES (1)")
    db.execute("CREATE TABLE t (a INT); INSERT INTO t VALUES (1), (2), (3)")
    joins = " ".join(f"JOIN t t{n} ON t{n}.a = f.{key.format(n)}" for n in numbers)
    start = time.process_time()
    assert scalar(db, f"SELECT COUNT(*) FROM f {joins}") == (key == "a")
    assert time.process_time() - start < 5


@pytest.mark.parametrize(
    "query",
    [
        "SELECT COUNT(*), COUNT(f.v), SUM(f.v), AVG(f.v), MIN(f.v), MAX(f.s), SUM(f.x), AVG(f.x) FROM f JOIN d ON f.k = d.k",
        "SELECT d.name, COUNT(*), SUM(f.v), AVG(f.v), SUM(f.x) FROM f JOIN d ON f.k = d.k GROUP BY d.name",
        "SELECT f.k, d.name, AVG(f.x), COUNT(f.x) FROM f, d WHERE f.k = d.k AND f.k > 3 AND d.name <> 'text 1' GROUP BY f.k, d.name",
        "SELECT COUNT(*), SUM(f.v), AVG(f.v) FROM f JOIN d ON f.k = d.k WHERE d.name = 'text 9'",
        "SELECT SUM(f.huge), AVG(f.huge) FROM f JOIN d ON f.k = d.k",  # for each key far outside of 64 bits
        "SELECT SUM(10 / f.k) FROM f JOIN d ON f.k = d.k",  # 0 has no partner
        "SELECT d.name, SUM(f.v), SUM(d.k), AVG(f.x), COUNT(f.s), COUNT(DISTINCT d.k) FROM f JOIN d ON f.k = d.k GROUP BY d.name",
        "SELECT d.name, SUM(CASE WHEN f.k IS NULL THEN 5 ELSE 1 END), SUM(f.v), SUM(d.k) FROM f RIGHT JOIN d ON f.k = d.k GROUP BY d.name",
        "SELECT f.s, SUM(f.v), SUM(d.k), COUNT(*), SUM(f.v * d.k) FROM f FULL JOIN d ON f.k = d.k AND d.name <> 'text 1' AND f.s <> 'text 3' GROUP BY f.s",
        "SELECT SUM(IF(d.k < 9, 1, 0)), AVG(CASE WHEN f.v > 99 THEN 1 ELSE 0 END), COUNT(CASE WHEN d.k < 9 THEN 1 END) FROM f LEFT JOIN d ON f.k = d.k",
        "SELECT d.k, f.v FROM d JOIN f ON f.s = d.name WHERE d.k = 4",
        "SELECT d.k, f.v FROM d LEFT JOIN f ON f.x = d.k WHERE d.k < 5",
        "SELECT d.name, COUNT(*), COUNT(f.v), SUM(f.v) FROM d LEFT JOIN f ON f.k = d.k AND f.k > 30 GROUP BY d.name",
        "SELECT f.s, d.k, COUNT(*) FROM d LEFT JOIN f ON f.k = d.k GROUP BY f.s",  # d.k of the first row
        "SELECT d.k, COUNT(*), MAX(f.s) FROM f RIGHT JOIN d ON f.k = d.k AND f.v < d.k * 9 GROUP BY d.k",
        "SELECT d.k, g.n FROM d JOIN (SELECT v, COUNT(*) AS n FROM f GROUP BY v) g ON g.v = d.k",
    ],
)
def test_joins_of_a_large_table(query):
    db = open_memory_database()
    rows_of_f = range(150_000)
    db.create_table("f")
    db.store_columnar(
        {
            "k": [row % 50 for row in rows_of_f],
            "v": [None if row % 7 == 0 else row for row in rows_of_f],
            "huge": [(-1) ** (row % 50) * 2**62 for row in rows_of_f],
            "x": [row % 13 / 4 for row in rows_of_f],
            "s": [f"text {row % 11}" for row in rows_of_f],
        }
    )
    db.execute("CREATE TABLE d (k INT, name TEXT)")
    db.execute("INSERT INTO d VALUES (NULL, 'text 0')")
    for key in range(88):
        db.store({"k": key % 44 + 1, "name": f"text {key % 3}"})
    with without_rewrites():
        expected = Counter(rows(db, query))
    assert Counter(rows(db, query)) == expected


@pytest.mark.parametrize("join", ["JOIN", "LEFT JOIN", "FULL JOIN"])
def test_totals_of_pairs_that_are_never_made(join):
    """There are 10^13 of them."""
    db = open_memory_database()
    db.create_table("t")
    size, keys = 100_000, 10
    numbers = range(size)
    db.store_columnar(
        {"k": [n % keys for n in numbers], "v": [n // keys % 7 for n in numbers], "x": [n / 4 for n in numbers]}
    )
    per_key = size // keys
    sql = (
        f"SELECT a.k, COUNT(*), SUM(a.v), SUM(b.x), AVG(c.v), COUNT(DISTINCT c.v), MIN(b.x), SUM(b.v + 1) "
        f"FROM t a {join} t b ON a.k = b.k {join} t c ON b.k = c.k GROUP BY a.k"
    )
    v = [n % 7 for n in range(per_key)]
    for k, count, a_v, b_x, c_v, distinct, least, b_v in rows(db, sql):
        assert (count, a_v, b_v) == (per_key**3, sum(v) * per_key**2, (sum(v) + per_key) * per_key**2)
        assert b_x == sum(range(k, size, keys)) / 4 * per_key**2
        assert (round(c_v, 9), distinct, least) == (round(sum(v) / per_key, 9), 7, k / 4)
    assert sorted(rows(db, f"SELECT DISTINCT a.k, c.k FROM t a {join} t b ON a.k = b.k {join} t c ON b.k = c.k")) == [
        (k, k) for k in range(keys)
    ]


@pytest.mark.parametrize(
    ("source", "counts"),
    [
        ("t a CROSS JOIN t b WHERE a.n > 5", ((SIZE - 6) * SIZE, SIZE)),
        ("t a CROSS JOIN t b WHERE a.n < 0", (0, None)),
        ("t a LEFT JOIN t b ON a.n > 5", ((SIZE - 6) * SIZE + 6, SIZE)),
        ("t a CROSS JOIN empty b", (0, None)),
        ("t a LEFT JOIN empty b ON 1 = 1", (SIZE, None)),
    ],
)
def test_a_product_is_counted_by_its_sides(source, counts):
    db = open_memory_database()
    db.execute("CREATE TABLE empty (n INT)")
    db.create_table("t")
    db.store_columnar({"n": list(range(SIZE))})
    assert rows(db, f"SELECT COUNT(*), MAX(b.n) + 1 FROM {source}") == [counts]


@pytest.mark.parametrize(("size", "is_analyzed"), [(100_000, False), (100_000, True), (2000, False)])
def test_values_are_counted_without_recent_statistics(db, size, is_analyzed):
    """The keys lie far apart, so only a sample or ANALYZE tells how few they are. There are up to 10^17 rows."""
    db.create_table("t")
    db.store_columnar({"k": [n % 10 * 10**9 for n in range(size)]})
    compress(db, 2)
    if is_analyzed:
        db.execute("ANALYZE t")
    db.execute("INSERT INTO t (k) VALUES (5)")
    sql = "SELECT COUNT(*) FROM t a JOIN t b ON a.k = b.k JOIN t c ON b.k = c.k JOIN t d ON c.k = d.k"
    assert scalar(db, sql) == 10 * (size // 10) ** 4 + 1


def test_keys_that_may_fail():
    """Whatever stands before them, they find their pairs: the product of these tables has 10^12 rows."""
    db = open_memory_database()
    db.execute("CREATE TABLE a (w INT); INSERT INTO a VALUES (0), (2), (5)")
    for name in TABLES[1:]:
        db.create_table(name)
        db.store_columnar({"k": [*range(1, 301)]})
    guard = "EXISTS (SELECT 1 FROM b u WHERE u.k = a.w)"
    assert sorted(rows(db, f"SELECT a.w, b.k FROM a, b WHERE {guard} AND 10 / a.w = b.k")) == [(2, 5), (5, 2)]
    links = " AND ".join(f"{left}.k = {right}.k + 1" for left, right in itertools.pairwise("fedcb"))
    assert scalar(db, f"SELECT COUNT(*) FROM b, c, d, e, f WHERE {links}") == 296
    with pytest.raises(RuntimeError, match="Divide by zero"):
        db.execute("SELECT a.w FROM a JOIN b ON 10 / a.w = b.k")


@pytest.mark.parametrize(
    ("join", "counts"),
    [
        ("LEFT JOIN big b ON a.n = 7 AND a.n > b.n", (100_006, 7)),
        ("RIGHT JOIN big b ON b.n IS NULL", (100_000, 100_000)),
        ("FULL JOIN big b ON a.n < 2 AND b.n < 3", (200_001, 100_003)),
    ],
)
def test_an_outer_join_without_a_key_makes_few_pairs(join, counts):
    """All pairs would take minutes."""
    db = open_memory_database()
    db.create_table("big")
    db.store_columnar({"n": list(range(100_000))})
    assert rows(db, f"SELECT COUNT(*), COUNT(b.n) FROM big a {join}") == [counts]


def test_few_groups_of_many_rows_keep_their_place_in_an_outer_join(db):
    for name, keys in (("big", [n % 1000 for n in range(1_200_000)]), ("other", range(0, 280_000, 2))):
        db.create_table(name)
        db.store_columnar({"k": list(keys)})
        db.flush()
    groups = "(SELECT k, COUNT(*) AS n FROM big GROUP BY k) g"
    assert rows(db, f"SELECT COUNT(*), COUNT(o.k) FROM {groups} LEFT JOIN other o ON g.k = o.k") == [(1000, 500)]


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
    # The outer rows don't fit, but half of them do.
    assert (
        scalar(db, "SELECT COUNT(*) FROM t WHERE EXISTS (SELECT 1 FROM t u WHERE u.n = t._id AND u.k > t.k - 50)") == 21
    )


def plan(db, sql):
    return scalar(db, sql).split("\n")


def candidates(db, sql):
    lines = [line.strip() for line in plan(db, f"EXPLAIN {sql}")]
    return [line.removeprefix("Candidate: ") for line in lines if line.startswith("Candidate: ")]


@pytest.fixture
def indexed(db):
    db.execute("CREATE TABLE t (a INT, b INT, c INT, s TEXT, u INT UNIQUE)")
    db.store_columnar(
        {
            "a": [*range(5000)] * 2,
            "b": [*range(10_000)],
            "c": [7] * 10_000,
            "s": ["x", "y"] * 5000,
            "u": [*range(10_000)],
        }
    )
    db.execute("CREATE INDEX on_a ON t (a) USING BTREE; CREATE INDEX on_b ON t (b) USING BTREE")
    db.execute("CREATE INDEX on_all ON t (s, a, b) USING BTREE; CREATE INDEX on_c ON t (c) USING HASH")
    return db


@pytest.mark.parametrize(
    ("sql", "expected"),
    [
        (
            "SELECT a FROM t WHERE a = 1",
            ["sequential-filtered-scan cost=3875.000 rows=100.0", "index-scan(a) cost=141.500 rows=100.0 [chosen]"],
        ),
        (
            "SELECT * FROM t WHERE a = 1 LIMIT 10",
            ["sequential-filtered-scan cost=10000.000 rows=10.0", "index-scan(a) cost=35.250 rows=10.0 [chosen]"],
        ),
        (
            "SELECT a FROM t WHERE a = 1 OR b = 2",
            [
                "sequential-filtered-scan cost=3875.000 rows=2.0",
                "index-union(deduplicated) cost=6.915 rows=2.0 [chosen]",
            ],
        ),
        (
            "SELECT b FROM t WHERE s = 'x' AND a = 2 AND b > 3",
            [
                "sequential-filtered-scan cost=3875.000 rows=0.3",
                "index-scan(a) cost=4.609 rows=0.3 [chosen]",
                "index-range-scan(b) cost=4.609 rows=0.3",
                "index-intersection cost=4.622 rows=0.3",
                "composite-prefix-range(s,a,b) cost=4.750 rows=0.3",
            ],
        ),
        ("SELECT a FROM t WHERE c > 5", ["sequential-filtered-scan cost=3875.000 rows=3000.0 [chosen]"]),
        ("SELECT a FROM t WHERE u = 5", ["sequential-filtered-scan cost=3875.000 rows=100.0 [chosen]"]),
        ("SELECT a FROM t", ["sequential-scan cost=3875.000 rows=10000.0 [chosen]"]),
    ],
)
def test_candidates_of_an_access_path(indexed, sql, expected):
    assert candidates(indexed, sql) == expected


def test_explain_names_one_composite_index(db):
    db.execute("CREATE TABLE t (a INT, b INT, c INT)")
    db.execute("CREATE INDEX ab ON t (a, b) USING BTREE; CREATE INDEX ac ON t (a, c) USING BTREE")
    lines = plan(db, "EXPLAIN SELECT b FROM t WHERE a = 1 AND b > 5")
    assert [line for line in lines if "composite-prefix-range(a,b)" in line and "[chosen]" in line]
    assert [line for line in lines if 'composite=Some(["a", "b"])' in line]


CONDITIONS = [
    "a = 17",
    "a IN (3, 9, 4000)",
    "b BETWEEN 40 AND 90",
    "b > 9950",
    "a = 17 AND b > 20",
    "a = 5 OR b = 77",
    "(a = 5 OR b = 77) AND s = 'y'",
    "s = 'x' AND a = 24",
    "s = 'x' AND a = 24 AND b = 24",
    "a = '17'",
    "u = 99",
    "u IN (1, 2, 70000)",
    "c = 7 AND a = 1",
    "a = 5 AND b = 6",
    "t.a = 17 AND t.u < 6000",
]


@pytest.mark.parametrize("condition", CONDITIONS)
def test_index_reads_give_the_rows_of_a_scan(indexed, condition):
    def check(db):
        sql = f"SELECT _id, a, b, s FROM t WHERE {condition}"
        with without_rewrites():
            expected = rows(db, sql)
        assert rows(db, sql) == expected
        return len(expected)

    count = check(indexed)
    indexed.execute(
        "BEGIN; UPDATE t SET a = 17 WHERE b = 50; DELETE FROM t WHERE b = 17; INSERT INTO t (a, b) VALUES (17, 77)"
    )
    check(indexed)
    indexed.execute("ROLLBACK")
    assert check(indexed) == count
    assert indexed.execute(f"DELETE FROM t WHERE {condition}")["rows"] == [[count]]
    assert check(indexed) == 0


@pytest.mark.parametrize("type, quote", [("BIGINT", ""), ("TEXT", "'")])
@pytest.mark.parametrize("step", [1, 37])
def test_a_key_finds_its_rows_before_there_is_an_index(db, type, quote, step):
    """In the order of the rows or not; a transaction may have a key twice until its end."""
    keys = [2 * (n * step % 500) + 1000 for n in range(500)]
    db.execute(f"CREATE TABLE t (k {type} PRIMARY KEY, n BIGINT)")
    db.use_table("t")
    db.store_columnar({"k": [str(key) for key in keys] if quote else keys, "n": list(range(500))})
    for change in [
        "SELECT 1",
        "DELETE FROM t WHERE k = '1010'; INSERT INTO t VALUES ('1010', -1)",
        "UPDATE t SET k = '1021' WHERE k = '1020'",
        "BEGIN; INSERT INTO t VALUES ('1030', -2); UPDATE t SET k = '1040' WHERE k = '1050'",
    ]:
        db.execute(change.replace("'", quote))
        for key in [1000, 1001, 1010, 1020, 1021, 1030, 1040, 1050, 1998, 2000]:
            sql = f"SELECT k, n FROM t WHERE k = {quote}{key}{quote}"
            with without_rewrites():
                expected = rows(db, sql)
            assert rows(db, sql) == expected


# Each statement leaves ten rows with a = 3.
CHANGES = """
import sys
from support import open_database
db = open_database(sys.argv[1])
for step in range(150):
    db.execute(f"UPDATE t SET b = {step} WHERE a = 3")
    db.execute(f"INSERT INTO t (a, b) VALUES (50, {step}), (5, {step})")
    db.execute("UPDATE t SET a = 7 WHERE a = 50")
    db.execute(f"DELETE FROM t WHERE a = 7 AND b = {step}")
"""


@pytest.mark.parametrize("kind", ["BTREE", "HASH"])
def test_index_reads_while_other_processes_write(db, tmp_path, kind):
    db.execute("CREATE TABLE t (a INT, b INT)")
    db.store_columnar({"a": [*range(20)] * 10, "b": [*range(200)]})
    db.execute(f"CREATE INDEX on_a ON t (a) USING {kind}")
    conditions = ["a = 3", "a BETWEEN 5 AND 7", "a = 50 OR a = 7"]
    writers = [start_python(CHANGES, tmp_path) for _ in range(2)]
    paths = set()
    while any(writer.poll() is None for writer in writers):
        assert len(rows(db, "SELECT b FROM t WHERE a = 3")) == 10
        db.execute("BEGIN")
        for condition in conditions:
            sql = f"SELECT _id, a, b FROM t WHERE {condition}"
            with without_rewrites():
                expected = rows(db, sql)
            for _ in range(20):  # the first ones scan, until an index is worth building
                assert rows(db, sql) == expected
        paths.add("  Actual Path: index_accelerated_read" in plan(db, "EXPLAIN ANALYZE SELECT b FROM t WHERE a = 3"))
        db.execute("ROLLBACK")
    for writer in writers:
        finish(writer)
    assert True in paths


def test_indexes_that_another_process_makes_and_drops(db, tmp_path):
    def elsewhere(sql):
        code = "import sys; from support import open_database; open_database(sys.argv[1]).execute(sys.argv[2])"
        finish(start_python(code, tmp_path, sql))

    db.execute("CREATE TABLE t (a INT, b INT); INSERT INTO t VALUES (1, 2), (1, 3)")
    assert len(candidates(db, "SELECT a FROM t WHERE b = 2")) == 1
    elsewhere("CREATE UNIQUE INDEX u ON t (b)")
    assert len(candidates(db, "SELECT a FROM t WHERE b = 2")) == 2
    with pytest.raises(RuntimeError, match="Duplicate key"):
        db.execute("INSERT INTO t VALUES (4, 2)")
    elsewhere("DROP INDEX u ON t")
    db.execute("INSERT INTO t VALUES (4, 2)")
    assert rows(db, "SELECT a FROM t WHERE b = 2") == [(1,), (4,)]


def test_an_index_read_and_its_feedback(indexed):
    sql = "SELECT b FROM t WHERE a = 17"
    assert "  Actual Path: index_accelerated_read" in plan(indexed, f"EXPLAIN ANALYZE {sql}")
    assert "    Feedback: applied" in plan(indexed, f"EXPLAIN {sql}")
    # Half of the rows are more than an index is good for.
    assert [line for line in plan(indexed, "EXPLAIN ANALYZE SELECT b FROM t WHERE c = 7") if "Divergence" in line] == [
        "  Plan Divergence: plan chose index access; index route unavailable at execution; fell back to scan"
    ]


ROUTES = {
    "fast_deep_offset": [
        "a, b FROM t ORDER BY a, b LIMIT 5 OFFSET 100",
    ],
    "generic_executor": [
        "a, b FROM t ORDER BY a DESC, b LIMIT 5 OFFSET 100",
        "a, b FROM t ORDER BY f, b LIMIT 5 OFFSET 100",
        "DISTINCT a, b, c, s, r FROM t",
        "b FROM p WHERE a IS NOT NULL ORDER BY b LIMIT 3",
        "COUNT(DISTINCT s), COUNT(*) FROM t",
        "SUM(CASE WHEN a > 5 THEN 2 ELSE 0 END) FROM t",
        "MAX(a) + 1 FROM t",
        "SUM(a), SUM(b) FROM p WHERE s LIKE 'x%'",
        "COUNT(*) FROM p WHERE s LIKE 'x%'",
        "SUM(a) FROM t WHERE s LIKE 'x%'",
        "SUM(a) FROM p WHERE s IN ('x', 'z')",
        "COUNT(*) FROM p WHERE 5 = b",
        "COUNT(*) FROM p WHERE b > 5 OR c < 3",
        "COUNT(2) FROM t WHERE UPPER(s) = 'X'",
        "COUNT(*) FROM p WHERE LENGTH(s) + LENGTH(r) = 2",
        "COUNT(*) FROM t WHERE EXISTS (SELECT 1 FROM p u WHERE u.a > 5)",
        "s, SUM(a) FROM t WHERE s LIKE 'x%' GROUP BY s",
        "a FROM t WHERE _id = 999999",
        "SUBSTR(s, 1, 1), MAX(a) FROM t GROUP BY SUBSTR(s, 1, 1)",
        "s, MAX(a) FROM t GROUP BY s",
        "s, COUNT(*) FROM t GROUP BY s WITH ROLLUP",
        "c, COUNT(CASE WHEN a > 5 THEN 1 END) FROM t GROUP BY c",
    ],
    "count_star_metadata": [
        "COUNT(1) FROM t",
        "COUNT(7) AS n FROM t LIMIT 1",
    ],
    "fast_distinct_projection": [
        "DISTINCT s, c FROM t",
    ],
    "fast_numeric_filter_topk": [
        "b FROM t WHERE a > 5 ORDER BY b LIMIT 3",
    ],
    "fast_not_null_topk": [
        "b FROM t WHERE b IS NOT NULL ORDER BY b LIMIT 3",
    ],
    "fast_count_distinct_scalars": [
        "COUNT(DISTINCT s), COUNT(DISTINCT a) FROM t",
        "COUNT(DISTINCT d) FROM t",
    ],
    "fast_numeric_case_aggregation": [
        "SUM(CASE WHEN a > 5 THEN 1 ELSE 0 END) FROM t",
        "SUM(CASE WHEN f > 0 THEN 1 ELSE 0 END) AS n FROM t",
    ],
    "fast_null_count_aggregation": [
        "SUM(CASE WHEN a IS NULL THEN 1 ELSE 0 END), SUM(CASE WHEN s IS NOT NULL THEN 1 ELSE 0 END) FROM t",
    ],
    "mmap_aggregation": [
        "COUNT(*), SUM(a), MIN(f), COUNT(s) FROM t",
    ],
    "fast_not_filter_count": [
        "COUNT(*) FROM t WHERE (s NOT LIKE 'x%') AND (a NOT BETWEEN 1 AND 5)",
    ],
    "empty_string_filter_agg": [
        "SUM(a) FROM t WHERE s = 'z'",
        "SUM(a) FROM p WHERE s = 'z' LIMIT 1",
    ],
    "filtered_aggregation": [
        "SUM(a) FROM t WHERE s = 'x'",
        "SUM(a + 1), COUNT(DISTINCT r) FROM p WHERE s = 'x'",
    ],
    "fast_filtered_string_agg": [
        "SUM(a), COUNT(*) FROM p WHERE s = 'x'",
        "SUM(a) FROM p WHERE s LIKE 'x%'",
        "COUNT(*), COUNT(a) FROM p WHERE s IN ('x', 'z')",
    ],
    "fast_filtered_numeric_agg": [
        "SUM(a) FROM t WHERE b > 5",
        "COUNT(*) FROM p WHERE b = 5",
    ],
    "fast_in_subquery_count": [
        "COUNT(*) FROM t WHERE s IN (SELECT 'x' FROM t)",
    ],
    "fast_dict_scalar_count": [
        "COUNT(*) FROM t WHERE UPPER(s) = 'X'",
    ],
    "fast_exists_count": [
        "COUNT(*) FROM t WHERE EXISTS (SELECT 1 FROM p u WHERE u.s = t.s AND u.a > 5)",
    ],
    "fast_numeric_filter_group_by": [
        "s, SUM(a), AVG(a), COUNT(1) FROM t WHERE b BETWEEN 1 AND 5 GROUP BY s ORDER BY s LIMIT 2",
    ],
    "scan_group_pipeline": [
        "s, SUM(a), AVG(b) FROM t WHERE b > 5 GROUP BY s",
        "s, COUNT(b) FROM t WHERE r = 'x' GROUP BY s HAVING s > 'a'",
        "s, r, c, COUNT(*) FROM t WHERE b > 5 GROUP BY s, r, c",
        "s, c, COUNT(a) FROM t WHERE b > 5 GROUP BY s, c",
    ],
    "fast_fused_group_by": [
        "s, MAX(a) FROM t WHERE b > 5 GROUP BY s",
        "s, COUNT(*) FROM t WHERE b > 5 AND a < 50 GROUP BY s HAVING COUNT(*) > 1",
        "s, COUNT(*) FROM t WHERE b IN (5, 6, 7) AND a < 50 GROUP BY s",
        "s, COUNT(*) FROM t WHERE b > 5 AND s = 'x' GROUP BY s",
    ],
    "batched_scan_pipeline": [
        "s, COUNT(1) FROM t WHERE b > 5 AND a < 50 GROUP BY s",
        "s, c, COUNT(*) FROM t WHERE b > 5 GROUP BY s, c",
        "c, SUM(a), MIN(a) FROM t WHERE b > 5 OR r IS NULL GROUP BY c",
        "c, COUNT(*) AS n FROM t WHERE s = 'x' GROUP BY c ORDER BY n LIMIT 5",
    ],
    "storage_string_eq_group_by": [
        "c, SUM(a) FROM t WHERE s = 'x' GROUP BY c",
    ],
    "fused_filter_group_order": [
        "r, COUNT(*) AS n FROM t WHERE s = 'x' GROUP BY r ORDER BY n LIMIT 5",
    ],
    "fused_between_group_agg": [
        "s, UPPER(s), SUM(a) FROM t WHERE b BETWEEN 1 AND 5 GROUP BY s ORDER BY s LIMIT 2",
    ],
    "id_point_lookup": [
        "a FROM t WHERE _id = 7",
        "a FROM t WHERE 7 = t._id",
        "COUNT(*) FROM t WHERE _id = 7",
    ],
    "bounded_projection": [
        "a FROM t LIMIT 5",
        "* FROM (SELECT a FROM t LIMIT 3) z",
        "d.k FROM d JOIN (SELECT a FROM t LIMIT 3) z ON d.k = z.a",
        "a + 1 FROM w",
    ],
    "fast_transform_group_by": [
        "SUBSTR(s, 1, 1), COUNT(*) FROM t GROUP BY SUBSTR(s, 1, 1)",
    ],
    "fast_ratio_group_by": [
        "s, AVG(a / (b + 1)) FROM t GROUP BY s",
    ],
    "fast_numeric_group_by": [
        "c, SUM(a) FROM t GROUP BY c",
        "d, COUNT(*), MIN(a), MAX(b) FROM t GROUP BY d HAVING COUNT(*) > 1",
        "MOD(a, 10) AS m, COUNT(*) FROM t GROUP BY MOD(a, 10)",
    ],
    "fast_native_string_group_by": [
        "s, MAX(r) FROM t GROUP BY s",
        "s, COUNT(*), COUNT(DISTINCT r), SUM(CASE WHEN r IN ('q', 'v') THEN 1 ELSE 0 END) AS n FROM t GROUP BY s",
    ],
    "fast_numeric_case_group_by": [
        "s, SUM(CASE WHEN a > 5 THEN 1 ELSE 0 END), COUNT(*) FROM t GROUP BY s",
    ],
    "fast_cached_group_by": [
        "s, COUNT(*) FROM t GROUP BY s",
        "COUNT(*), AVG(a), SUM(b) FROM t GROUP BY s HAVING COUNT(*) > 1 ORDER BY COUNT(*) LIMIT 3",
        "a, c, COUNT(*), MAX(b) FROM t GROUP BY a, c",
    ],
    "fast_cached_case_count": [
        "s, COUNT(CASE WHEN a > 5 THEN 1 END) FROM t GROUP BY s",
    ],
    "fast_order_by_length": [
        "s FROM t ORDER BY LENGTH(s) LIMIT 2",
        "* FROM t ORDER BY LENGTH(s) DESC, a LIMIT 2",
    ],
    "join_count_fast_path": [
        "COUNT(*) FROM t JOIN d ON t.c = d.k",
        "COUNT(*) FROM t JOIN d ON t.c = d.k AND d.name = 'x' WHERE t.a > 5 AND d.k < 9",
        "COUNT(*) FROM t LEFT JOIN d ON t.c = d.k WHERE d.k > 1",
        "COUNT(*) FROM t CROSS JOIN d WHERE a > 4998",
    ],
    "hash_join": [
        "x.a FROM t x JOIN t y ON x.a = y.a JOIN d ON d.k = y.a",
        "COUNT(2) FROM t JOIN d ON t.c = d.k",
        "COUNT(*) FROM t JOIN d ON t.c = d.k AND d.name = t.s",
        "COUNT(*) FROM t JOIN d ON t.c = d.k WHERE t.a < d.k",
        "COUNT(*) FROM t LEFT JOIN d ON t.c = d.k WHERE d.k IS NULL",
        "d.name, SUM(a) FROM t JOIN d ON t.s = d.name2 GROUP BY d.name",
        "s, COUNT(*) AS n FROM t JOIN d ON d.name = t.s GROUP BY s ORDER BY n NULLS FIRST",
        "t.a FROM t FULL JOIN d ON t.c = d.k WHERE t.a > 5 AND t.b > 1 LIMIT 3",
        "t.a FROM t FULL JOIN d ON t.c = d.k AND d.name = 'x' WHERE t.a > 5 LIMIT 3",
        "t.a FROM t JOIN d ON t.c = d.k WHERE t.a < 3",
    ],
    "join_preaggregated_dimension": [
        "d.name, SUM(a) FROM t JOIN d ON t.c = d.k GROUP BY d.name",
    ],
    "join_groupby_count_pushdown": [
        "s, COUNT(*) FROM t JOIN d ON t.s = d.name GROUP BY s",
    ],
    "join_bounded_full_outer": [
        "t.a, d.name FROM t FULL JOIN d ON t.c = d.k WHERE t.a > 5 LIMIT 3",
        "t.a FROM t FULL JOIN d ON t.c = d.k WHERE t.a > 5 AND d.k > 1 LIMIT 3",
    ],
}


def path(db, sql):
    return next(line for line in plan(db, f"EXPLAIN ANALYZE {sql}") if "Actual Path" in line)[15:]


@pytest.mark.sizes
def test_every_route_name(db, tmp_path, monkeypatch):
    columns = {"a": [*range(500)] * 2, "b": range(1000), "c": [7] * 1000, "f": [0.5] * 1000, "d": [3] * 1000}
    columns |= {"s": ["x", "y"] * 500, "r": ["q", "v"] * 500}
    for table in "t", "p":
        db.execute(f"CREATE TABLE {table} (a INT, b INT, c INT, f DOUBLE, d DATE, s TEXT, r TEXT)")
        db.store_columnar({name: [*values] for name, values in columns.items()})
    db.execute("CREATE INDEX on_c ON t (c)")
    db.execute("CREATE TABLE d (k INT, name TEXT, name2 TEXT); INSERT INTO d VALUES (7, 'x', 'x'), (8, 'z', 'y')")
    db.execute("CREATE VIEW w AS SELECT a FROM p LIMIT 9")
    figures = {"batched_scan_pipeline": "(batches=1)"}
    for name, queries in ROUTES.items():
        found = {sql: path(db, f"SELECT {sql}") for sql in queries}
        assert found == dict.fromkeys(queries, name + figures.get(name, ""))
    monkeypatch.setenv("CORV_BATCH_SCAN", "0")
    assert path(db, f"SELECT {ROUTES['batched_scan_pipeline'][0]}") == "scan_group_pipeline"
    db.execute("UPDATE t SET c = 8 WHERE _id = 9")
    assert path(db, "SELECT a FROM t WHERE _id = 7") == "id_point_lookup_overlay"

    (tmp_path / "f.csv").write_text("p,q\n1,2\n")
    assert path(db, f"SELECT p FROM read_csv('{tmp_path}/f.csv')") == "table_function"
    assert path(db, f"SELECT p FROM '{tmp_path}/f.csv'") == "direct_file"
    db.execute("CREATE TEMP TABLE kept (a INT)")
    assert path(db, "SELECT a FROM kept") == "cte_batch"


def test_the_route_name_of_a_text_search(db):
    db.execute("CREATE TABLE t (s TEXT, n INT)")
    db.store_columnar({"s": ["red fox", "red hen", "old owl", "red ant"], "n": [1, 2, 3, 4]})
    db.execute("CREATE FTS INDEX ON t (s)")
    assert path(db, "SELECT n FROM t WHERE n > 0 AND MATCH('owl')") == "fts_row_selection"
    assert path(db, "SELECT n FROM t WHERE MATCH('red') LIMIT 2") == "fts_row_selection"
    assert path(db, "SELECT n FROM t WHERE MATCH('red')") == "generic_executor"  # most rows match


def test_keys_that_all_branches_share():
    """The product of the tables has 8 billion rows."""
    db = open_memory_database()
    for name in "abc":
        db.create_table(name)
        db.store_columnar({"k": [float(k) for k in range(2000)]})
    either = "(a.k = b.k AND b.k = c.k AND a.k < 5) OR (c.k = b.k AND b.k = a.k AND c.k > 1990)"
    assert scalar(db, f"SELECT COUNT(*) FROM a, b, c WHERE {either}") == 14
