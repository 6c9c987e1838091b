"""Every way in which a table's files change, interrupted at every step."""

import itertools
import os
import random
from pathlib import Path

import pytest
from support import compact, open_database, rows, seeds, table_path, without_rewrites
from support.engine import testing
from support.faults import Scenario, check_failures, check_kills, check_power_cuts, contents, store_in_every_table
from support.side_formats import side_record


def row(number):
    return {"n": number, "s": f"text {number}"}


def fill(db, compression="none"):
    """Rows 1 to 40 in a row group."""
    db.create_table("t")
    db.set_compression(compression)
    db.store_batch([row(number) for number in range(1, 41)])


def fill_every_file(db, compression="none"):
    """The same with deletion bits, rows 41 to 43 in the side file, and changes and deletions in the store."""
    fill(db, compression)
    db.delete(40)
    db.store_batch([row(41), row(42), row(43)])
    db.replace(2, row(-2))
    db.replace(41, row(-41))
    db.delete(42)


def leave_torn_end(db):
    """One row in the side file, and behind it a record that isn't whole, but for a part as long as the next row."""
    fill(db)
    db.store(row(41))
    with open(table_path(db) + ".delta", "ab") as side:
        side.write(b"\xff" * side.tell() + side_record([99], n=[99]))


def leave_uncounted_deletion(db):
    """A bit that a killed process has set, beside others that are counted."""
    fill_every_file(db)
    db.close()
    if (child := os.fork()) == 0:
        careful, fast = (open_database(Path(table_path(db)).parent, durability=level) for level in ("safe", "fast"))
        careful.use_table("t")
        careful.delete_batch([38, 39])
        fast.use_table("t")
        os._exit(not fast.delete(5))
    assert os.waitpid(child, 0)[1] == 0


def transaction(*statements):
    return lambda db: db.execute("; ".join(["BEGIN", *statements, "COMMIT"]))


def fold_with(new_row):
    def step(db):
        db.set_auto_flush(rows=1)
        db.store(new_row)

    return step


# The log has fewer types than a table. What it says of a day or a moment is no number that a user has written.
TYPES = "n BIGINT, day DATE, moment TIMESTAMP, yes BOOLEAN, x DOUBLE, f FLOAT, d DECIMAL(30, 2), j JSON, s TEXT"
VALUES = [
    "9223372036854775807, '+10000-01-01', '1970-01-01 00:00:20.240315', TRUE, 1e300, 0.1, 12345678901234567890.12, "
    "'[1, null]', '20240315'",
    "-9223372036854775808, '2024-03-15', '0001-01-01 00:00:00', FALSE, -0.0, 1e39, '0.10', '{}', ''",
]


SCENARIOS = [
    Scenario(
        "values of every type",
        lambda db: db.execute(f"CREATE TABLE t ({TYPES}); INSERT INTO t (n) VALUES (0)"),
        [
            lambda db: db.execute(f"INSERT INTO t VALUES ({VALUES[0]}), ({VALUES[1]}), (1{', NULL' * 8})"),
            transaction(f"INSERT INTO t VALUES ({VALUES[0]})", "UPDATE t SET day = '+10000-01-01' WHERE n = 0"),
        ],
        may_be_split=True,
    ),
    Scenario(
        "appends",
        lambda db: db.create_table("t", {"n": "int", "s": "string"}),
        [
            lambda db: db.store_batch([row(1), row(2), row(3), row(4), row(5)]),  # the file anew
            lambda db: db.store(row(6)),  # a new side file
            lambda db: db.store({"n": 7, "s": "long " * 2000}),
            lambda db: db.store_batch([{"n": 8}, {"s": "nine"}]),  # several records
            lambda db: db.store_batch([{"n": 10}, {"s": "long " * 2000}]),  # a row group, with the side file's rows
        ],
    ),
    Scenario(
        "new rows on several pages",
        fill,
        [lambda db, n=n: db.store_batch([{"n": n, "s": "long " * 4000}] * 2) for n in range(4)],
    ),
    Scenario("a row in place of a torn one", leave_torn_end, [lambda db: db.store(row(42))]),
    Scenario(
        "more rows than the file holds",
        fill_every_file,
        [lambda db: db.store_columnar({"n": [None, *range(50)], "new": [1.5] * 51})],
    ),
    Scenario(
        "updates",
        fill,
        [
            lambda db: db.replace(1, row(-1)),
            lambda db: db.replace(2, {"n": 0, "s": "long " * 2000}),
            lambda db: db.replace(1, {"n": 5, "s": "longer " * 2000}),
        ],
    ),
    Scenario(
        "deletions",
        fill,
        [
            lambda db: db.delete_batch([1, 20]),
            lambda db: db.delete(3),
            lambda db: db.delete_batch([4, 30]),
            lambda db: db.store(row(41)),
            lambda db: db.store(row(42)),
            lambda db: db.delete(42),  # the end of the side file
            lambda db: db.store(row(43)),
            lambda db: db.delete(41),
        ],
    ),
    Scenario(
        "rows and changes together",
        fill_every_file,
        [
            transaction(
                "INSERT INTO t VALUES (44, 'a')", "UPDATE t SET s = 'b' WHERE n = 5", "DELETE FROM t WHERE n = 6"
            ),
            transaction("INSERT INTO t VALUES (45, NULL), (NULL, 'c')", "DELETE FROM t WHERE n = 44"),
        ],
        may_be_split=True,
    ),
    Scenario(
        "a deletion that nobody has counted",
        leave_uncounted_deletion,
        [lambda db: db.replace(3, row(-3)), lambda db: db.delete(6)],
    ),
    Scenario("overwrite", fill_every_file, [lambda db: db.execute("INSERT OVERWRITE t SELECT n + 100 AS n, s FROM t")]),
    Scenario(
        "upsert",
        lambda db: (fill(db), db.execute("CREATE UNIQUE INDEX u ON t (n)")),
        [
            lambda db: db.execute(
                "INSERT INTO t VALUES (5, 'a'), (50, 'b') ON CONFLICT (n) DO UPDATE SET s = EXCLUDED.s"
            )
        ],
    ),
    Scenario(
        "a deletion in a marked row group, with a column's first vector",
        lambda db: (
            db.create_table("t", {"n": "int", "v": "float32_vector"}),
            db.store_batch([{"n": n, "v": None} for n in range(40)]),
            db.delete(40),
            db.delete(39),
        ),
        [transaction("DELETE FROM t WHERE n = 6", "INSERT INTO t VALUES (41, [1, 2])")],
        may_be_split=True,
    ),
    Scenario(
        "vectors of another dimension",
        lambda db: (
            db.create_table("t", {"n": "int", "v": "float32_vector"}),
            db.store_batch([{"n": n, "v": [1.0, 2.0]} for n in range(40)]),
            db.execute("DELETE FROM t WHERE n >= 0"),
        ),
        [
            lambda db: db.store_batch([{"n": 1, "v": [1.0, 2.0, 3.0]}, {"n": 2, "v": None}]),
            lambda db: db.execute("INSERT OVERWRITE t SELECT n, [7] AS v FROM t"),
        ],
    ),
    Scenario("fold", lambda db: fill_every_file(db, "lz4"), [fold_with(row(44))]),
    Scenario("compaction", fill_every_file, [compact]),
    Scenario(
        "rename", fill_every_file, [lambda db: db.rename_column("s", "u"), lambda db: db.add_column("s", "string")]
    ),
    Scenario("drop column", fill_every_file, [lambda db: db.drop_column("s")]),
    Scenario("truncate", fill_every_file, [lambda db: db.execute("TRUNCATE TABLE t")]),
    Scenario(
        "blobs",
        lambda db: (db.create_table("t", {"n": "int", "b": "blob"}), db.store({"n": 1, "b": b"small"})),
        [lambda db: db.store({"n": 2, "b": b"p" * 70_000}), lambda db: db.replace(1, {"n": 1, "b": b"q" * 70_000})],
    ),
]


@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
@pytest.mark.parametrize(
    ("check", "durability"),
    [(check_kills, "fast"), (check_failures, "max"), (check_power_cuts, "fast"), (check_power_cuts, "max")],
)
def test_writes_happen_wholly_or_not_at_all(check, scenario, durability, quick_path):
    check(scenario, quick_path, durability)


@pytest.mark.parametrize("scenario", SCENARIOS[:8], ids=lambda scenario: scenario.name)
@pytest.mark.parametrize(("check", "durability"), [(check_kills, "safe"), (check_failures, "fast")])
def test_changes_of_rows_at_the_other_durabilities(check, scenario, durability, quick_path):
    check(scenario, quick_path, durability)


def random_scenario(dice):
    """Three writes, each of which changes something whatever came before it, to a table with indexes."""
    others = ["x"]  # columns beside `n` and `s`; the first has a unique index
    fresh = itertools.count(1)

    def row():
        return {"n": dice.randrange(9), "s": dice.choice(["7", "", "long " * 2000]), others[0]: 1000 * next(fresh)}

    def define():
        new = "xy"[others[0] == "x"]
        if len(others) == 2:
            return f"ALTER TABLE t DROP COLUMN {others.pop(dice.randrange(2))}"
        if dice.random() < 0.4:
            others.append(new)
            return f"ALTER TABLE t ADD COLUMN {new} BIGINT"
        [old], others[:] = others, [new]
        return f"ALTER TABLE t RENAME COLUMN {old} TO {new}"

    def change():
        some = dice.choice(
            [f"WHERE _id <= (SELECT MIN(_id) FROM t) + {number}" for number in (0, 9)]
            + ["WHERE _id = (SELECT MAX(_id) FROM t)"]
        )
        return dice.choice(
            [
                f"INSERT INTO t (n, {others[0]}) VALUES (7, {1000 * next(fresh)}), (8, NULL)",
                f"INSERT INTO t (s, {others[0]}) SELECT s, _id + {1000 * next(fresh)} FROM t {some}",
                f"UPDATE t SET {others[0]} = NULL, s = '7' {some}",
                f"DELETE FROM t {some}",
            ]
        )

    def step():
        kind = dice.choice(["define", "define", "transaction", "transaction", "store", "fold", "bring", "overwrite"])
        if kind == "transaction":
            return transaction(*(change() for _ in range(dice.choice([1, 2, 3]))))
        if kind == "store":
            new = [row() for _ in range(dice.choice([1, 3, 200]))]
            return lambda db: db.store_batch(new)
        if kind in ("fold", "bring"):
            return fold_with(row()) if kind == "fold" else lambda db: db.store({"brought": 7})
        sql = define() if kind == "define" else "INSERT OVERWRITE t SELECT * FROM t"
        return lambda db: db.execute(sql)

    compression, has_words = dice.choice(["none", "lz4"]), dice.random() < 0.5

    def setup(db):
        fill_every_file(db, compression)
        db.execute("ALTER TABLE t ADD COLUMN x BIGINT; UPDATE t SET x = n WHERE n < 9")
        db.execute("CREATE UNIQUE INDEX on_x ON t (x); CREATE INDEX on_n ON t (n)")
        if has_words:
            db.execute("CREATE FTS INDEX ON t (s)")

    def observe(db):
        """All rows, and which of them an index finds."""
        tables = contents(db)
        conditions = [f"{name} = '7'" for name in tables["t"][0]] + ["MATCH('long')"] * has_words
        return tables, {text: rows(db, f"SELECT _id FROM t WHERE {text} ORDER BY _id") for text in conditions}

    def write_again(db):
        """A new column has nothing of one that had its name before."""
        for name in [name for name in "xy" if name not in db.list_fields()]:
            db.execute(f"ALTER TABLE t ADD COLUMN {name} BIGINT; INSERT INTO t ({name}) VALUES (7), (7)")
        store_in_every_table(db)
        with without_rewrites():
            expected = observe(db)
        assert observe(db) == expected

    steps = [step() for _ in range(3)]
    return Scenario("random", setup, steps, observe=observe, write_again=write_again, may_be_split=True)


@pytest.mark.parametrize("seed", seeds(10))
def test_a_random_series_of_writes(seed, quick_path):
    check, durability = [
        (check_kills, "fast"),
        (check_failures, "fast"),
        (check_kills, "safe"),
        (check_failures, "max"),
        (check_power_cuts, "max"),
    ][seed % 5]
    check(random_scenario(random.Random(seed)), quick_path, durability)


def test_buffered_rows_outlive_a_failed_flush(db):
    fill(db)
    db.store_one_memtable(row(41))
    testing.fail_at(0, full_disk=True)
    with pytest.raises(OSError, match="No space left"):
        db.flush()
    testing.end_faults()
    assert db.has_pending_memtable_rows()
    db.flush()
    db.close()
    db.use_table("t")
    assert db.retrieve(41) == {"_id": 41, **row(41)}


def test_a_failed_append_gives_its_room_back(db, tmp_path):
    db.create_table("t")
    db.store_columnar({"n": [number**2 for number in range(100_000)]})
    blocks = (tmp_path / "t.corv").stat().st_blocks
    testing.fail_at(3, full_disk=True)  # the footer, after the three writes of the row group
    with pytest.raises(OSError, match="No space left"):
        db.store_columnar({"n": [number**2 for number in range(50_000)]})
    testing.end_faults()
    after = (tmp_path / "t.corv").stat()
    assert after.st_size > 512 * blocks + 400_000 and after.st_blocks <= blocks + 16
