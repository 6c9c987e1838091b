"""A random series of writes to a table reads like a dict that gets the same writes."""

import random

import pytest
from support import Elsewhere, compact, open_database, open_memory_database, rows, seeds

VECTORS = ["float32", "float16", "bfloat16", "int8", "uint8", "bit1", "turboquant2", "turboquant3", "turboquant4"]
PLAIN_TYPES = ["int64", "float64", "bool", "string", "timestamp", "date"]
ALL_TYPES = [*PLAIN_TYPES, "binary", "blob", *(f"{codec}_vector" for codec in VECTORS)]


@pytest.fixture(scope="module")
def samples() -> dict[str, list[tuple]]:
    """By type, values as they are given and as they come back. What a codec makes of a vector is tested elsewhere."""
    values = {
        "int64": [0, -1, 7, 2**53 + 1, -(2**63)],
        "float64": [0.0, 0.1, -2.5, 1e300],
        "bool": [True, False],
        "string": ["", "a", "zwölf", "x" * 300],
        "timestamp": [0, -1, 1_700_000_000_123_456],
        "date": [0, -1, 20_000],
        "binary": [b"", b"\0\xff"],
        "blob": [b"", b"CBLB\1" + bytes(30), b"blob"],
    }
    pairs = {type: list(zip(given, given, strict=True)) for type, given in values.items()}
    db = open_memory_database()
    for type in ALL_TYPES[len(values) :]:
        db.create_table(type, {"v": type})
        vectors = [[1.0, -2.5, 0.3], [0.0, 7.0, 100.0]]
        pairs[type] = [(vector, db.retrieve(db.store({"v": vector}))["v"]) for vector in vectors]
    db.close()
    return pairs


class Model:
    def __init__(self, db, other, dice, samples, types):
        self.db, self.other, self.dice, self.samples, self.types = db, other, dice, samples, types
        self.columns = {f"c{number}": type for number, type in enumerate(types)}
        self.rows, self.last_id, self.names = {}, 0, (f"c{number}" for number in range(100, 10_000))
        db.create_table("t", self.columns)
        other.use_table("t")

    def cells(self, nulls, names=None) -> tuple[dict, dict]:
        """As given, and as expected."""
        pairs = {
            name: (None, None) if self.dice.random() < nulls else self.dice.choice(self.samples[self.columns[name]])
            for name in names or self.columns
        }
        return {name: pair[0] for name, pair in pairs.items()}, {name: pair[1] for name, pair in pairs.items()}

    def some_ids(self, count):
        return self.dice.sample(list(self.rows), min(count, len(self.rows)))

    def stored(self, ids, rows):
        assert ids[0] > self.last_id
        self.rows |= zip(ids, map(dict, rows), strict=True)
        self.last_id = ids[-1]

    def store_one(self):
        given, expected = self.cells(self.dice.choice([0.1, 0.9]))
        self.stored([self.db.store(given)], [expected])

    def store_buffered(self):
        given, expected = self.cells(0)
        self.stored(self.db.store_one_memtable(given) or [self.db.store(given)], [expected])
        for _ in range(self.dice.choice([0, 0, 4])):  # while the row lies in memory
            self.dice.choice([Model.add_column, Model.drop_column, Model.rename_column])(self, self.other)

    def store_many(self):
        nulls = self.dice.choice([0, 0.2])
        kinds = [self.cells(nulls) for _ in range(7)]
        count = self.dice.choice([2, 30, 300, 300, 5000] if len(self.rows) < 2000 else [2, 30])
        given, expected = zip(*self.dice.choices(kinds, k=count), strict=True)
        self.stored(self.db.store_batch(list(given)), expected)

    def replace(self):
        for id in self.some_ids(self.dice.choice([1, 5])):
            given, self.rows[id] = self.cells(0.2)
            assert self.db.replace(id, given)

    def delete_one_by_one(self):
        for id in self.some_ids(self.dice.choice([1, 3, 20])):
            assert self.db.delete(id) and not self.db.delete(id)
            del self.rows[id]

    def delete_many(self):
        ids = self.some_ids(int(len(self.rows) * self.dice.choice([0.01, 0.1, 0.1, 0.6, 1])))
        self.db.delete_batch(ids)
        for id in ids:
            del self.rows[id]

    def update_and_insert_together(self):
        name, divisor = self.dice.choice(list(self.columns)), self.dice.choice([2, 50])
        self.db.execute(
            f"BEGIN; UPDATE t SET {name} = NULL WHERE _id % {divisor} = 0; DELETE FROM t WHERE _id % 97 = 1; "
            f"INSERT INTO t ({name}) VALUES (NULL); COMMIT"
        )
        self.rows = {id: row for id, row in self.rows.items() if id % 97 != 1}
        for id, row in self.rows.items():
            row[name] = row.get(name) if id % divisor else None
        self.stored(self.db._execute_pylist("SELECT MAX(_id) AS id FROM t")["id"], [{}])

    def add_column(self, db=None):
        name = self.dice.choice([next(self.names), "reused"])
        if name not in self.columns:
            self.columns[name] = self.dice.choice(self.types)
            (db or self.db).add_column(name, self.columns[name])

    def drop_column(self, db=None):
        if len(self.columns) > 2:
            name = self.dice.choice(list(self.columns))
            (db or self.db).drop_column(name)
            del self.columns[name]
            for row in self.rows.values():
                row.pop(name, None)

    def rename_column(self, db=None):
        old, new = self.dice.choice(list(self.columns)), self.dice.choice([next(self.names), "reused"])
        if new in self.columns:
            return
        (db or self.db).rename_column(old, new)
        self.columns = {new if name == old else name: type for name, type in self.columns.items()}
        for row in self.rows.values():
            row[new] = row.pop(old, None)

    def compact(self):
        compact(self.db)

    def reopen(self):
        self.db.close()
        self.db.use_table("t")

    def expected(self, id):
        return {"_id": id} | {name: self.rows[id].get(name) for name in self.columns}

    def check(self, wholly):
        assert self.db.list_fields() == list(self.columns)
        assert self.db.row_count() == len(self.rows)
        for id in [*self.some_ids(5), self.dice.randint(1, self.last_id + 1)]:
            assert self.db.retrieve(id) == (self.expected(id) if id in self.rows else None)
        for name in [name for name, type in self.columns.items() if type == "string"][:1]:
            _, text = self.dice.choice(self.samples["string"])
            expected = [(id,) for id, row in self.rows.items() if row.get(name) == text]
            assert rows(self.db, f"SELECT _id FROM t WHERE {name} = '{text}'") == expected
        if wholly:
            assert self.db.retrieve_all() == [self.expected(id) for id in self.rows]


STEPS = {
    Model.store_one: 8,
    Model.store_buffered: 3,
    Model.store_many: 4,
    Model.replace: 6,
    Model.delete_one_by_one: 4,
    Model.delete_many: 1,
    Model.update_and_insert_together: 2,
    Model.add_column: 0.7,
    Model.drop_column: 0.5,
    Model.rename_column: 0.5,
    Model.compact: 0.5,
    Model.reopen: 2,
}


@pytest.mark.parametrize("types", [PLAIN_TYPES, ALL_TYPES], ids=["side file", "all types"])
@pytest.mark.parametrize("place", ["fast", "safe", "zstd", "memory"])
@pytest.mark.parametrize("seed", seeds(2))
def test_a_table_reads_like_its_model(tmp_path, samples, place, types, seed):
    """Another process has a share in its definition."""
    durability = "safe" if place == "safe" else "fast"
    db = open_memory_database() if place == "memory" else open_database(tmp_path, durability=durability)
    dice = random.Random(f"{seed} {place}")
    model = Model(db, db if place == "memory" else Elsewhere(tmp_path), dice, samples, types)
    if place == "zstd":
        db.set_compression("zstd")
    for number, step in enumerate(dice.choices(list(STEPS), list(STEPS.values()), k=200), 1):
        if not (place == "memory" and step is Model.reopen):
            step(model)
        model.check(wholly=len(model.rows) < 500 or number % 20 == 0)
    db.close()
