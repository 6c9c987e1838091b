"""Text search against a plain Python model: what is found, in which order, and that nothing is ever built twice."""

import fcntl
import json
import math
import os
import random
import re
import threading
import time
from concurrent.futures import ThreadPoolExecutor

import pytest
from corvane import CorvStorage
from support import (
    SANITIZED,
    Elsewhere,
    finish,
    open_database,
    open_memory_database,
    rows,
    run_python,
    scalar,
    start_python,
)
from support.engine import testing

# A document that only the index has. It is gone once the index is built anew from the rows.
HIDDEN_ID = 1_000_000
WORDS = ["fox", "den", "bear", "hare", "owl", "elk", "stone", "river", "Fox", "moss"]


def words_of(row, columns):
    return [word for column in columns for word in re.findall(r"\w+", (row[column] or "").lower())]


def scores(table, query, columns):
    """BM25 as the engine computes it, for the rows that hold every word of the query."""
    documents = {id: words_of(row, columns) for id, row in table.items()}
    wanted = set(query.lower().split())
    average = max(sum(map(len, documents.values())) / max(len(documents), 1), 1)
    found = {}
    for id, words in documents.items():
        if not wanted <= set(words):
            continue
        norm = (len(words) * 0.75 / average + 0.25) * 1.2
        found[id] = 0
        for word in wanted:
            holders = sum(word in other for other in documents.values())
            idf = math.log((len(documents) - holders + 0.5) / (holders + 0.5) + 1)
            found[id] += idf * words.count(word) * 2.2 / (norm + words.count(word))
    return found


class Model:
    """A table `t` with the columns a and b, and the rows that it should have."""

    def __init__(self, db, seed):
        self.db, self.dice, self.rows, self.columns = db, random.Random(seed), {}, ["a", "b"]
        self.only_indexed = {}

    def text(self):
        return None if self.dice.random() < 0.1 else " ".join(self.dice.choices(WORDS, k=self.dice.randrange(6)))

    def row(self):
        return {column: self.text() for column in self.columns} | {"n": self.dice.randrange(5)}

    def insert(self):
        new = [self.row() for _ in range(self.dice.choice([1, 1, 3, 400]))]
        ids = [self.db.store(new[0])] if len(new) == 1 else self.db.store_batch(new)
        self.rows |= dict(zip(ids, new, strict=True))

    def import_file(self, path):
        new = [{"a": self.text() or "moss", "b": self.text() or "moss", "n": self.dice.randrange(5)} for _ in range(50)]
        path.write_text("a,b,n\n" + "".join(f"{row['a']},{row['b']},{row['n']}\n" for row in new))
        self.db.execute(f"COPY t FROM '{path}'")
        first_id = max(id for (id,) in rows(self.db, "SELECT _id FROM t")) - len(new) + 1
        self.rows |= dict(enumerate(new, first_id))

    def insert_buffered(self):
        row = self.row()
        if ids := self.db.store_one_memtable(row):
            self.rows[ids[0]] = row

    def update(self):
        column, text, number = self.dice.choice(self.columns), self.text() or "", self.dice.randrange(5)
        self.db.execute(f"UPDATE t SET {column} = '{text}' WHERE n = {number}")
        for row in self.rows.values():
            if row["n"] == number:
                row[column] = text

    def update_found(self):
        word = self.dice.choice(WORDS)
        self.db.execute(f"UPDATE t SET n = 7 WHERE MATCH('{word}')")
        for row in self.rows.values():
            if word.lower() in words_of(row, self.columns):
                row["n"] = 7

    def delete(self):
        number = self.dice.randrange(8)
        self.db.execute(f"DELETE FROM t WHERE n = {number} AND _id > {max(self.rows, default=0) // 2}")
        half = max(self.rows, default=0) // 2
        self.rows = {id: row for id, row in self.rows.items() if row["n"] != number or id <= half}

    def replace(self):
        if self.rows:
            id = self.dice.choice(list(self.rows))
            self.rows[id] = self.row()
            assert self.db.replace(id, self.rows[id])

    def transaction(self):
        before = {id: dict(row) for id, row in self.rows.items()}
        self.db.execute("BEGIN")
        row = self.rows["new"] = self.row()
        values = ["NULL" if value is None else repr(value) for value in row.values()]
        self.db.execute(f"INSERT INTO t ({', '.join(row)}) VALUES ({', '.join(values)})")
        self.update()
        found = rows(self.db, "SELECT a, b, n FROM t WHERE MATCH('fox')")
        own = [tuple(row[name] for name in "abn") for row in self.rows.values() if "fox" in words_of(row, self.columns)]
        assert sorted(found, key=repr) == sorted(own, key=repr)
        if self.dice.random() < 0.5:
            self.db.execute("ROLLBACK")
            self.rows = before
        else:
            self.db.execute("COMMIT")
            [new_id] = {id for (id,) in rows(self.db, "SELECT _id FROM t")} - self.rows.keys()
            self.rows[new_id] = self.rows.pop("new")

    def refuse(self):
        with pytest.raises(Exception, match="n"):
            self.db.execute("INSERT INTO t (n) VALUES (1), ('x')")

    def settle(self):
        self.db.flush()
        testing.compact(self.db.resolve_table_path_for_count("t"))

    def check(self):
        for query in [*self.dice.sample(WORDS, 2), " ".join(self.dice.sample(WORDS, 2))]:
            expected = scores(self.rows | self.only_indexed, query, self.columns)
            assert {id for (id,) in rows(self.db, f"SELECT _id FROM t WHERE MATCH('{query}')")} == expected.keys()
            hits = self.db.search_text(query, 10_000)
            assert dict(hits) == pytest.approx(expected, rel=1e-4)
            assert hits == sorted(hits, key=lambda hit: (-hit[1], hit[0]))


@pytest.mark.parametrize("seed", range(3))
@pytest.mark.parametrize("in_memory", [False, True])
def test_the_index_follows_every_write(tmp_path, in_memory, seed):
    db = open_memory_database() if in_memory else open_database(tmp_path, durability=["fast", "safe", "max"][seed])
    db.create_table("t", {"a": "text", "b": "text", "n": "int"})
    model = Model(db, seed)
    model.insert()
    db._init_fts(["a", "b"])
    db.execute("CREATE FTS INDEX ON t (a, b)")
    db._fts_index(HIDDEN_ID, "hidden")
    model.only_indexed = {HIDDEN_ID: {"a": "hidden", "b": None}}
    model.check()
    steps = [model.insert, model.insert, model.insert_buffered, model.update, model.update_found, model.delete]
    steps += [model.replace, model.transaction, model.refuse, model.settle]
    steps.append(lambda: model.import_file(tmp_path / "new.csv"))
    for step in range(50):
        model.dice.choice(steps)()
        if step == 20:
            db.execute("CREATE INDEX by_n ON t (n)")
            db.execute("ALTER TABLE t ADD COLUMN c TEXT")
        if step == 30:
            db.execute("ALTER TABLE t RENAME COLUMN c TO d")
        if step % 15 == 14 and not in_memory:
            db.close()
            db.use_table("t")
        if step == 40:
            db._fts_compact()
        model.check()
    assert db.search_text("hidden")
    db.execute("TRUNCATE TABLE t")
    assert db.search_text("hidden") == []
    model.rows, model.only_indexed = {}, {}
    model.insert()
    model.check()


def test_search_methods(tmp_path):
    db = open_database(tmp_path)
    db.create_table("t", {"title": "text", "body": "text", "n": "int"})
    assert (db._is_fts_enabled(), db.get_fts_stats(), db._fts_warmup(["x"]), db._fts_index(1, "x")) == (
        False,
        None,
        0,
        None,
    )
    for search in (db.search_text, db.fuzzy_search_text, db.search_and_retrieve):
        with pytest.raises(RuntimeError, match="^FTS not initialized$"):
            search("fox")
    db.store_batch([{"title": "red fox", "body": "den", "n": n} for n in range(120)])
    db.store({"title": "hello", "body": "world"})
    db._init_fts(["title", "body"])
    assert (db._is_fts_enabled(), db._get_fts_config(), db._fts_table_config()) == (True, ["title", "body"], None)
    assert db.get_fts_stats() == (121, 5)
    assert len(db.search_text("fox")) == 100
    assert [id for id, _ in db.search_text("fox", 2)] == [1, 2]
    assert db.search_text("fox", 0) == []
    assert db.search_and_retrieve("fox den", 2, offset=3)["columns_dict"]["n"] == [3, 4]
    assert db.fuzzy_search_text("helo wrld") == [(121, 1.0)]
    assert db.fuzzy_search_text("helo", max_distance=0) == []
    assert db._fts_warmup(["Fox", "fox", "cat"]) == 1

    # Documents that are no rows yet.
    db._fts_index(500, "early bird")
    assert db._fts_index_columns([501, 502], {"x": ["first", "second"], "y": ["bird", "bird"]}) == 2
    with pytest.raises(RuntimeError, match="^CorvFTS index error: document/column length mismatch$"):
        db._fts_index_columns([501, 502], {"x": ["first"]})
    db.index_for_fts(503, {"title": "late", "body": "bird", "other": "cat", "n": 1})
    db._fts_remove(501)
    assert sorted(id for id, _ in db.search_text("bird")) == [500, 502, 503]
    assert [id for id, _ in db.search_text('"late bird"')] == [503]
    db._fts_flush()
    db._fts_compact()
    db.close()
    db.use_table("t")
    assert sorted(id for id, _ in db.search_text("bird")) == [500, 502, 503]
    db._fts_remove_engine(True)
    assert db.search_text("bird") == []
    assert len(db.search_text("den", 500)) == 120


def test_settings_belong_to_the_table(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE docs (title TEXT, body TEXT)")
    db.execute("INSERT INTO docs VALUES ('fox', 'den')")
    db.execute("CREATE FTS INDEX ON docs (title) WITH (lazy_load = true, cache_size = 500)")
    config = tmp_path / "fts_config.json"
    assert config.read_text() == (
        '{"docs":{"config":{"cache_size":500,"lazy_load":true},"enabled":true,"index_fields":["title"]}}'
    )
    assert json.loads(db._fts_table_config())["index_fields"] == ["title"]
    # Another list rebuilds the index, and the entry follows it.
    db._init_fts(["body"])
    assert json.loads(config.read_text())["docs"]["index_fields"] == ["body"]
    assert rows(db, "SELECT title FROM docs WHERE MATCH('den')") == [("fox",)]
    assert rows(db, "SELECT title FROM docs WHERE MATCH('fox')") == []
    config.write_text(config.read_text().replace('"body"', '"body","text"'))  # as a killed rename leaves it
    db.execute("ALTER TABLE docs RENAME COLUMN body TO text")
    assert json.loads(config.read_text())["docs"]["index_fields"] == ["text"]

    config.write_text("[]")
    for sql in ("SELECT 1 FROM docs WHERE MATCH('den')", "CREATE FTS INDEX ON docs", "ALTER FTS INDEX ON docs ENABLE"):
        with pytest.raises(RuntimeError, match="Corrupt fts_config.json"):
            db.execute(sql)
    db.execute("INSERT INTO docs VALUES ('hare', 'den')")
    assert rows(db, "SHOW FTS INDEXES") == []
    assert config.read_text() == "[]"


@pytest.mark.parametrize("in_memory", [False, True])
def test_searches_writes_and_builds_at_the_same_time(tmp_path, in_memory):
    """Statements write one table and search another, in both directions, while the indexes are made anew."""
    db = open_memory_database() if in_memory else open_database(tmp_path)
    for table in "ab":
        db.execute(f"CREATE TABLE {table} (n BIGINT, s TEXT)")
        db.execute(f"INSERT INTO {table} VALUES " + ", ".join(f"({n}, 'w{n % 50} fox')" for n in range(1000)))
        db.execute(f"CREATE FTS INDEX ON {table}")

    def work(thread):
        dice = random.Random(thread)
        for _ in range(150):
            table, other = dice.sample("ab", 2)
            word = f"w{dice.randrange(50)}"
            changes = [
                f"UPDATE {table} SET s = '{word} hare' WHERE n IN (SELECT n FROM {other} WHERE MATCH('{word}')) AND n < 30",
                f"INSERT INTO {table} SELECT n, s FROM {other} WHERE MATCH('{word}') LIMIT 2",
                f"CREATE FTS INDEX ON {table}" if thread == 0 else f"DELETE FROM {table} WHERE MATCH('{word} hare')",
            ]
            db.execute(dice.choice(changes))
            [(found, like)] = rows(
                db,
                "SELECT SUM(CASE WHEN MATCH('fox') THEN 1 ELSE 0 END), SUM(CASE WHEN s LIKE '%fox%' THEN 1 ELSE 0 END) "
                f"FROM {table}",
            )
            assert found == like

    with ThreadPoolExecutor(4) as threads:
        list(threads.map(work, range(4)))


SEARCHER = """
    import sys
    from support import open_database, rows

    db = open_database(sys.argv[1])
    db.use_table("t")
    for step in range(150):
        db.execute(f"INSERT INTO t (s) VALUES ('{sys.argv[2]}x{step} fox')")
        assert rows(db, f"SELECT s FROM t WHERE MATCH('{sys.argv[2]}x{step}')") == [(f"{sys.argv[2]}x{step} fox",)]
        [(found, like)] = rows(db, "SELECT SUM(CASE WHEN MATCH('fox') THEN 1 ELSE 0 END), "
                                   "SUM(CASE WHEN s LIKE '%fox%' THEN 1 ELSE 0 END) FROM t")
        assert found == like
"""


def test_processes_share_an_index(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (s TEXT)")
    db.execute("CREATE FTS INDEX ON t")
    db._init_fts(["s"])
    db._fts_index(HIDDEN_ID, "hidden")
    for process in [start_python(SEARCHER, tmp_path, name) for name in "abc"]:
        finish(process)
    assert len(rows(db, "SELECT s FROM t WHERE MATCH('fox')")) == 450
    assert db.search_text("hidden")


COMPACTING_WRITER = """
    import fcntl, signal, sys
    from support import open_database

    signal.alarm(120)  # fails the test if a search waits for the lock
    db = open_database(sys.argv[1])
    db.use_table("t")
    with open(f"{sys.argv[1]}/fts_indexes/t.cfts.state") as state:
        fcntl.flock(state, fcntl.LOCK_EX)
        for _ in range(40):
            db.store_columnar({"s": ["red fox " * 30] * 1000})
        sys.stdin.read()
"""


def test_searches_beside_writes_do_not_wait_for_a_compaction(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t; INSERT INTO t VALUES ('fox')")
    assert rows(db, "SELECT s FROM t WHERE MATCH('fox')") == [("fox",)]
    writer, there = start_python(COMPACTING_WRITER, tmp_path, stdin=-1), 1
    while there < 40_001:
        [(found, there)] = rows(db, "SELECT SUM(CASE WHEN MATCH('fox') THEN 1 ELSE 0 END), COUNT(*) FROM t")
        assert found == there
    finish(writer)


@pytest.mark.skipif(os.geteuid() != 0, reason="only root can read as somebody else")
def test_a_reader_who_may_not_write_waits_for_a_compaction_that_ends(quick_path):
    """Otherwise he would index all rows himself, and miss a document that is no row."""
    quick_path.chmod(0o755)
    db = open_database(quick_path)
    db.execute("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t; INSERT INTO t VALUES ('fox')")
    db.use_table("t")
    db._init_fts()
    db._fts_index(HIDDEN_ID, "hidden")
    search = """
        import os, sys, support
        os.setgroups([])
        os.setgid(65534)
        os.setuid(65534)
        db = support.open_database(sys.argv[1])
        db.use_table("t")
        print(flush=True)
        db._init_fts()
        print([id for id, _ in db.search_text("hidden")])
    """
    with open(quick_path / "fts_indexes/t.cfts.state", "r+b", buffering=0) as state:
        fcntl.flock(state, fcntl.LOCK_EX)
        numbers = os.pread(state.fileno(), 32, 8)
        os.pwrite(state.fileno(), bytes(32), 8)  # the files no longer count, or don't yet
        reader = start_python(search, quick_path)
        reader.stdout.readline()
        time.sleep(0.2)
        os.pwrite(state.fileno(), numbers, 8)
    assert finish(reader).strip() == f"[{HIDDEN_ID}]"


def test_processes_compact_a_long_log_once(tmp_path):
    writers = [Elsewhere(tmp_path), Elsewhere(tmp_path)]
    writers[0].execute("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t; INSERT INTO t VALUES ('fox')")
    writers[0].execute("SELECT s FROM t WHERE MATCH('fox')")
    with open(tmp_path / "fts_indexes/t.cfts.state", "rb") as state:
        fcntl.flock(state, fcntl.LOCK_EX)
        for writer, count in zip(writers, (100_000, 1), strict=True):
            writer.use_table("t")
            writer.store_columnar({"s": ["fox"] * count})
        fcntl.flock(state, fcntl.LOCK_UN)  # both have been waiting for it
        generations, end = set(), time.monotonic() + 30
        while time.monotonic() < end:
            generations |= {os.pread(state.fileno(), 8, 16)} - {bytes(8)}
            end = min(end, time.monotonic() + 1) if len(generations) == 2 else end
            time.sleep(0.001)
    assert len(generations) == 2


@pytest.mark.parametrize("in_memory", [False, True])
def test_closing_compacting_and_choosing_columns_at_the_same_time(tmp_path, in_memory):
    """Whatever the others do, all is found in the columns that were chosen, and nobody meets a half-made index."""
    place = f"corvane_memory:{tmp_path}/main" if in_memory else str(tmp_path / "main")
    db = CorvStorage(place)
    db.execute("CREATE TABLE t (a TEXT, b TEXT); INSERT INTO t VALUES ('old', 'fox')")
    db.use_table("t")
    db._init_fts(["b"])
    stop = time.monotonic() + 3

    def work(thread):
        db = CorvStorage(place)
        db.use_table("t")
        db._init_fts(["b"])
        stored = 1
        while time.monotonic() < stop:
            if thread == 0 and not in_memory:
                db.close()
                db.use_table("t")
            elif thread == 1:
                db._fts_compact()
            elif thread == 2:
                db.execute("CREATE FTS INDEX ON t (b)")
            elif thread == 3:
                db._init_fts()
            else:
                db._init_fts(["b"])
                db.store({"a": "den", "b": f"fox t{thread}"})
                stored += 1
            assert db.search_text("old den") == db.search_text("den") == []
            assert len(db.search_text(f"t{thread}", 10**6)) == stored - 1
        return stored - 1

    with ThreadPoolExecutor(7) as threads:
        stored = sum(threads.map(work, range(7)))
    assert len(db.search_text("fox", 10**6)) == stored + 1
    if not in_memory:
        db.close()
        db.use_table("t")
        assert len(db.search_text("fox", 10**6)) == stored + 1


def test_a_list_of_columns_stays_unless_another_is_given(tmp_path):
    with ThreadPoolExecutor(2) as threads:
        for table in range(50):
            dbs = [open_database(tmp_path) for _ in range(2)]
            dbs[0].execute(f"CREATE TABLE t{table} (a TEXT, b TEXT); INSERT INTO t{table} VALUES ('fox', 'den')")
            begin = threading.Barrier(2)

            def init(db, *columns, table=table, begin=begin):
                db.use_table(f"t{table}")
                begin.wait()
                db._init_fts(*columns)

            list(threads.map(init, dbs, [["b"], None]))
            assert [len(dbs[0].search_text(word)) for word in ("fox", "den")] == [0, 1]


def test_no_build_in_the_background_brings_back_an_index_that_was_dropped(tmp_path):
    db = open_database(tmp_path)
    db.create_table("t", {"s": "text"})
    db.store_columnar({"s": ["fox den"] * 100_001})
    db._init_fts()
    db._fts_remove_engine(delete_files=True)
    db.execute("CREATE FTS INDEX ON t; DROP FTS INDEX ON t")
    db.close()
    assert list((tmp_path / "fts_indexes").iterdir()) == []


def test_edits_of_few_documents_leave_a_small_index(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('fox'), ('den'); CREATE FTS INDEX ON t")
    for edit in range(60):
        db.execute(f"UPDATE t SET s = 'edit{edit} {'ab ' * 300_000}' WHERE _id = 1")
    db.close()  # waits for the compaction that is under way, and the next write begins another if need be
    db.execute("UPDATE t SET s = 'hare' WHERE _id = 2")
    db.close()
    assert sum(path.stat().st_size for path in (tmp_path / "fts_indexes").iterdir()) < 50 << 20
    assert rows(db, "SELECT _id FROM t WHERE MATCH('edit59')") == [(1,)]
    assert rows(db, "SELECT _id FROM t WHERE MATCH('edit58')") == []


def test_texts_of_any_length(tmp_path):
    db = open_database(tmp_path)
    db.create_table("t", {"s": "text"})
    db.store_batch([{"s": "den"}, {"s": "fox " + "x" * 200_000_000 + " owl"}])
    db.execute("CREATE FTS INDEX ON t")
    assert rows(db, "SELECT _id FROM t WHERE MATCH('fox owl')") == [(2,)]
    # So many words make a long record of the index's log.
    db.execute("BEGIN")
    db.execute("INSERT INTO t VALUES ('" + "ab " * 17_000_000 + "elk')")
    assert rows(db, "SELECT _id FROM t WHERE MATCH('elk')") == [(3,)]
    db.execute("COMMIT")
    assert rows(db, "SELECT _id FROM t WHERE MATCH('ab elk')") == [(3,)]
    # Such a text is cut into words in parts of 16 MiB.
    across_the_cut = "," + "ab," * 5_592_404 + "wildebeest,yak"
    by_unicode_rules = "été " + "ab " * 6_000_000 + "can't"
    marks = "a" + "\u0301\u0323" * 250_000 + " gnu"  # out of their order
    db.store_batch([{"s": text} for text in (across_the_cut, by_unicode_rules, marks)])
    for found, query in enumerate(("wildebeest", "été can''t", "gnu"), 4):
        assert rows(db, f"SELECT _id FROM t WHERE MATCH('{query}')") == [(found,)]


def test_a_transaction_searches_between_its_changes(db):
    """Each search costs what has changed since the last one, and the scores are those that COMMIT leaves."""
    dice = random.Random(1)
    db.create_table("t", {"n": "int", "s": "text"})
    db.store_columnar({"n": [-1] * 20_000, "s": ["moss"] * 20_000})
    db.execute("CREATE FTS INDEX ON t; INSERT INTO t VALUES (0, 'old fox'), (1, 'old den'); BEGIN")
    db.execute("INSERT INTO t SELECT n, s FROM t WHERE n < 0")
    start = time.process_time()
    for _ in range(200):
        db.execute("SAVEPOINT s; INSERT INTO t VALUES (2, 'fox')")
        assert sorted(rows(db, "SELECT n FROM t WHERE MATCH('fox')")) == [(0,), (2,)]
        db.execute("ROLLBACK TO SAVEPOINT s")
    assert time.process_time() - start < 2
    texts, savepoints, start = {0: "old fox", 1: "old den"}, [], time.process_time()
    for step in range(2, 500):
        n, text = dice.choice([*texts]), " ".join(dice.choices(WORDS[:8], k=3))
        match dice.randrange(9):
            case 0 | 1:
                db.execute(f"UPDATE t SET s = '{text}' WHERE n = {n}")
                texts[n] = text
            case 2 if len(texts) > 1:
                db.execute(f"DELETE FROM t WHERE n = {n}")
                del texts[n]
            case 3:
                db.execute(f"SAVEPOINT s{step}")
                savepoints.append((step, dict(texts)))
            case 4 if savepoints:
                mark, texts = savepoints.pop()
                db.execute(f"ROLLBACK TO SAVEPOINT s{mark}")
            case _:
                db.execute(f"INSERT INTO t VALUES ({step}, '{text}')")
                texts[step] = text
        word = dice.choice(WORDS[:8])
        found = sorted(n for n, text in texts.items() if word in text.split())
        assert sorted(n for (n,) in rows(db, f"SELECT n FROM t WHERE MATCH('{word}')")) == found
    assert time.process_time() - start < 3
    search = "SELECT _id, FTS_SCORE() FROM t WHERE MATCH('fox den bear OR owl')"
    before = rows(db, search)
    db.execute("COMMIT")
    assert rows(db, search) == before != []


def test_a_transaction_searches_the_columns_that_it_sees(tmp_path):
    db, other = open_database(tmp_path), open_database(tmp_path)
    db.execute("CREATE TABLE t (a TEXT, b TEXT); INSERT INTO t VALUES ('fox', 'den'); CREATE FTS INDEX ON t (a)")
    db.execute("BEGIN; INSERT INTO t VALUES ('fox', 'den')")
    other.execute("ALTER TABLE t RENAME COLUMN a TO c")
    assert rows(db, "SELECT _id FROM t WHERE MATCH('fox')") == [(1,), (2,)]
    db.execute("ROLLBACK")
    assert rows(db, "SELECT _id FROM t WHERE MATCH('fox')") == [(1,)]


def test_a_transaction_searches_no_column_by_its_next_name(tmp_path):
    db, other = open_database(tmp_path), open_database(tmp_path)
    db.execute("CREATE TABLE t (a TEXT); INSERT INTO t VALUES ('fox'); BEGIN; SELECT a FROM t")
    other.execute("ALTER TABLE t ADD COLUMN b TEXT; CREATE FTS INDEX ON t (a, b)")
    assert rows(db, "SELECT _id FROM t WHERE MATCH('fox')") == [(1,)]
    other.execute("ALTER TABLE t RENAME COLUMN a TO c; ALTER TABLE t ADD COLUMN a TEXT")
    with pytest.raises(RuntimeError, match="Read-write conflict"):
        db.execute("SELECT _id FROM t WHERE MATCH('fox')")


def test_a_transaction_searches_the_index_of_its_state(tmp_path):
    """The scores count a document that is no row, which an index made anew from the rows would lack."""
    db, elsewhere = open_database(tmp_path), Elsewhere(tmp_path)
    db.execute("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t; INSERT INTO t VALUES ('fox'), ('den')")
    db.use_table("t")
    elsewhere.use_table("t")
    for one in (db, elsewhere):
        one._init_fts()
    db._fts_index(HIDDEN_ID, "grey fox")
    texts = {1: "fox", 2: "den", HIDDEN_ID: "grey fox"}
    for id in range(3, 9, 2):
        elsewhere.execute("INSERT INTO t VALUES ('red fox')")
        texts[id] = "red fox"
        db.execute("BEGIN; SELECT s FROM t; COMMIT")
        elsewhere._fts_compact()
        db.execute("BEGIN; SELECT s FROM t")
        elsewhere.execute(f"INSERT INTO t VALUES ('old fox'); UPDATE t SET s = 'den' WHERE _id = {id}")
        expected = scores({id: {"s": text} for id, text in texts.items()}, "fox", ["s"])
        expected.pop(HIDDEN_ID)
        assert dict(rows(db, "SELECT _id, FTS_SCORE() FROM t WHERE MATCH('fox')")) == pytest.approx(expected, rel=1e-4)
        db.execute("COMMIT")
        texts |= {id: "den", id + 1: "old fox"}


@pytest.mark.sizes
@pytest.mark.skipif(SANITIZED, reason="the size of the process says nothing")
def test_an_index_is_the_same_however_little_memory_its_build_has(tmp_path):
    db = open_database(tmp_path)
    db.create_table("t", {"s": "text"})
    for part in range(4):
        db.store_columnar({"s": [f"w{n} x{n} fox{n % 100}" for n in range(part * 150_000, (part + 1) * 150_000)]})
    db.flush()
    build = """
        import re, sys
        from support import open_database
        def peak():
            return int(re.search(r"VmHWM:\\s*(\\d+)", open("/proc/self/status").read())[1])
        db = open_database(sys.argv[1], durability="fast")
        db.use_table("t")
        db._init_fts()
        before = peak()
        assert len(db.search_text("fox7", 10**6)) == 6000
        print(peak() - before)
    """
    files, growth = [], []
    for megabytes in ["0", "1"]:
        growth.append(int(run_python(build, tmp_path, env={"CORV_QUERY_MEMORY_MB": megabytes})))
        files.append((tmp_path / "fts_indexes/t.cfts").read_bytes())
        db._init_fts()
        db._fts_remove_engine(delete_files=True)
    assert files[0] == files[1]
    assert growth[1] < 0.85 * growth[0], growth


def test_a_compacted_text_index_forgets_what_was_deleted(db):
    db.execute(
        "CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('old fox'), ('red fox'), ('old hen'); CREATE FTS INDEX ON t (s)"
    )
    rows(db, "SELECT s FROM t WHERE MATCH('fox')")
    db.execute("DELETE FROM t WHERE s = 'old fox'")
    search = "SELECT s, FTS_SCORE() FROM t WHERE MATCH('fox')"
    before = rows(db, search)
    db.use_table("t")
    db._init_fts()
    db._fts_compact()
    db.close()
    assert rows(db, search) == before


def test_a_word_is_found_within_others(db):
    """Texts with a character beyond ASCII keep what stands between two blanks whole, and are found all the same."""
    texts = ["Une option: l'option", "L'OPTION est à l’hôtel", "l’option d'été", "No option, don't pay 3.50", "été"]
    texts += ["We don’t pay 3.50 at www.example.com", "Don Quixote, example 50", "L'amico è all'amico.it"]
    words = [set(re.findall(r"\w\w+", text.lower())) for text in texts]
    db.execute("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t (s)")
    db.use_table("t")
    db._init_fts()
    for text in texts:
        db.store({"s": text})
    for _ in range(2):
        for word in set.union(*words):
            found = {id for id, of_text in enumerate(words, 1) if word in of_text}
            assert {id for (id,) in rows(db, f"SELECT _id FROM t WHERE MATCH('{word}')")} == found, word
            assert {id for id, _ in db.search_text(word)} == found, word
        for query, found in [
            ("option est", [2]),
            ('"option est"', [2]),
            ("don''t", [4, 6, 7]),
            ("pay -don''t", []),
            ("\"don''t pay\"", [4, 6]),
        ]:
            for typed in query, query.replace("''", "’"):  # as phones type it
                assert rows(db, f"SELECT _id FROM t WHERE MATCH('{typed}')") == [(id,) for id in found], typed
        assert rows(db, "SELECT _id FROM t WHERE FUZZY_MATCH('amicu')") == [(8,)]
        db._fts_compact()


def test_a_rare_word_with_a_common_one(db):
    for count, rare in [(3000, [2999]), (3000, [0, 2998, 2999]), (40_000, [1, 39_999]), (40_000, [7, 20_000])]:
        db.execute("DROP TABLE IF EXISTS t; CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t (s)")
        db.use_table("t")
        db._init_fts()
        db.store_columnar({"s": ["den"]})
        assert scalar(db, "SELECT COUNT(*) FROM t WHERE MATCH('den')") == 1
        db.store_columnar(
            {"s": [f"{'common' if i % 3 or i in rare else 'no'} {'rare' * (i in rare)}" for i in range(count)]}
        )
        for _ in range(2):
            found = [id for (id,) in rows(db, "SELECT _id FROM t WHERE MATCH('rare common')")]
            assert found == [i + 2 for i in rare], (count, rare)
            db._fts_compact()


def test_the_first_of_many_equal_hits(db):
    db.execute("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t (s)")
    db.use_table("t")
    db._init_fts()
    ids = [db.store({"s": "den"}) for _ in range(800)]
    assert db.search_text("fox") == []
    for id in reversed(ids):
        db.replace(id, {"s": "fox"})
    assert [id for id, _ in db.search_text("fox", 5)] == ids[:5]


def test_found_rows_come_in_the_order_of_the_table(db):
    db.execute(
        "CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t (s); INSERT INTO t VALUES ('fox'), ('fox'), ('hen'), ('fox')"
    )
    search = "SELECT _id FROM t WHERE MATCH('fox')"
    assert rows(db, search) == [(1,), (2,), (4,)]
    db.execute("UPDATE t SET s = 'red fox' WHERE _id = 1; UPDATE t SET s = 'old fox' WHERE _id = 3")
    assert rows(db, search) == [(1,), (2,), (3,), (4,)]
    assert rows(db, search + " AND s <> 'fox'") == [(1,), (3,)]
    assert rows(db, "SELECT COUNT(*) FROM t WHERE _id IN (SELECT _id FROM t WHERE MATCH('fox'))") == [(4,)]


def test_an_index_outlives_a_lost_lock_file(tmp_path):
    """The epochs begin anew, and come to the one that the index has noted."""
    search = "SELECT COUNT(*) FROM t WHERE MATCH('fox')"
    for writes in range(1, 25):
        db = open_database(tmp_path / str(writes))
        db.execute("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t (s)")
        for _ in range(5):
            db.execute("INSERT INTO t VALUES ('fox')")
        assert scalar(db, search) == 5
        db.close()
        (tmp_path / str(writes) / "t.corv.lock").unlink()
        for _ in range(writes):
            db.execute("INSERT INTO t VALUES ('fox')")
        assert scalar(db, search) == 5 + writes
        db.close()
