"""The files of a text index, beside a reader and a writer in plain Python; damaged ones; and faults in every write."""

import json
import shutil

import pytest
from support import open_database, rows
from support.engine import testing
from support.faults import Scenario, check_failures, check_kills, check_power_cuts, contents
from support.text_index_format import read_snapshot, read_wal, snapshot, snapshot_v2, wal

WORDS = ["fox", "den", "hare", "owl"]


def check_words(db, table, stored, columns=("s", "more")):
    for word in WORDS:
        found = {id for (id,) in rows(db, f"SELECT _id FROM {table} WHERE MATCH('{word}')")}
        assert found == {row["_id"] for row in stored if any(word in (row[c] or "").split() for c in columns)}, word


def observe(db):
    """The rows of every table, which the words of its indexed columns find, and what is said of its text index."""
    tables, indexes = contents(db), {}
    for name, (columns, stored) in tables.items():
        db.use_table(name)
        indexes[name] = json.loads(db._fts_table_config() or "{}")
        if indexes[name].get("enabled"):
            listed = [column for column in columns if column in (indexes[name]["index_fields"] or columns)]
            indexes[name]["index_fields"] = listed
            check_words(db, name, stored, listed)
    return tables, indexes


def found_by_searches(db):
    """For an index without an entry: what is in it tells of its columns."""
    db.use_table("t")
    db._init_fts()
    return [sorted(id for id, _ in db.search_text(word)) for word in WORDS]


def write_again(db):
    for name in db.list_tables():
        db.use_table(name)
        db.store({db.list_fields()[0]: "fox and owl"})
    if "t" not in db.list_tables():
        db.execute("CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('den'); CREATE FTS INDEX ON t")


def bring_columns_back(db):
    """A new column has the name of an earlier one, and is not searched for all that."""
    write_again(db)
    listed = observe(db)[1]["t"]["index_fields"]
    lost = {"more", "rest"} - set(db.list_fields())
    if "more" in lost:
        db.execute("ALTER TABLE t ADD COLUMN more TEXT")
    if "rest" in lost:
        db.store({"rest": "hare"})
    assert observe(db)[1]["t"]["index_fields"] == listed


def setup(*statements):
    table = """CREATE TABLE t (s TEXT, more TEXT);
               INSERT INTO t VALUES ('red fox', 'owl'), ('fox den', NULL), ('hare', 'hare'), (NULL, 'fox')"""
    return lambda db: [db.execute(sql) for sql in (table, *statements)] and observe(db)


def sql(text):
    return lambda db: db.execute(text)


INDEXED = setup("CREATE FTS INDEX ON t", "INSERT INTO t (s) VALUES ('owl')")


def index_documents(db):
    """One lies in the index as it was last compacted, one in the log."""
    setup()(db)
    db.use_table("t")
    db._init_fts(["s"])
    db._fts_index(500, "fox")
    db._fts_compact()
    db._fts_index(501, "owl")


def scenario(name, setup, *steps, write_again=write_again):
    return Scenario(name, setup, list(steps), observe=observe, write_again=write_again)


SCENARIOS = [
    scenario(
        "writes",
        INDEXED,
        sql("INSERT INTO t VALUES ('den owl', NULL), ('fox', 'red')"),
        sql("UPDATE t SET s = 'owl' WHERE MATCH('hare')"),
        sql("DELETE FROM t WHERE MATCH('fox -red')"),
        sql("TRUNCATE TABLE t"),
    ),
    scenario("build", setup(), lambda db: db.execute("CREATE FTS INDEX ON t") and observe(db)),
    scenario(
        "columns",
        setup("CREATE FTS INDEX ON t (s)"),
        sql("CREATE FTS INDEX ON t (more)"),
        sql("ALTER TABLE t RENAME COLUMN more TO rest"),
        lambda db: db._init_fts(["s", "rest"]),
        sql("ALTER TABLE t DROP COLUMN rest"),
        write_again=bring_columns_back,
    ),
    scenario(
        "rename",
        setup("CREATE FTS INDEX ON t (more)"),
        sql("ALTER TABLE t RENAME COLUMN more TO rest"),
        write_again=bring_columns_back,
    ),
    scenario(
        "settings",
        INDEXED,
        *[sql(f"ALTER FTS INDEX ON t {to}") for to in ("DISABLE", "ENABLE")],
        sql("DROP FTS INDEX ON t"),
    ),
    Scenario(
        "columns without an entry",
        lambda db: setup()(db) and db.use_table("t") or db._init_fts(["s"]) or db.search_text("fox"),
        [
            lambda db: db._init_fts(["more"]),
            sql("ALTER TABLE t RENAME COLUMN more TO rest"),
            sql("DELETE FROM t WHERE _id = 1"),
        ],
        observe=found_by_searches,
        write_again=write_again,
    ),
    scenario("compaction", INDEXED, lambda db: db._init_fts() or db._fts_compact()),
    Scenario(
        "documents that are no rows",
        index_documents,
        [lambda db: db._init_fts() or db._fts_compact()],
        observe=found_by_searches,
        write_again=write_again,
    ),
    scenario("drop", INDEXED, sql("DROP TABLE t")),
]


@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
@pytest.mark.parametrize("check", [check_kills, check_failures])
def test_words_find_their_rows_after_kills_and_failures(scenario, check, quick_path):
    check(scenario, quick_path, "fast")


@pytest.mark.parametrize("durability", ["fast", "max"])
@pytest.mark.parametrize("scenario", SCENARIOS, ids=lambda scenario: scenario.name)
def test_words_find_their_rows_after_a_power_cut(scenario, durability, quick_path):
    check_power_cuts(scenario, quick_path, durability)


def test_words_find_replayed_rows_although_a_write_comes_first(tmp_path):
    """Of the last COMMIT, only the log was on disk when the power went."""
    db = open_database(tmp_path / "live")
    INDEXED(db)
    db.close()
    shutil.copytree(tmp_path / "live", tmp_path / "left")
    testing.begin_trace()
    db.execute(
        "BEGIN; INSERT INTO t VALUES ('fox', 'new'), ('owl', 'new'); UPDATE t SET s = 'den' WHERE s = 'hare'; COMMIT"
    )
    [log] = [
        written for kind, path, *_, written in testing.take_trace() if kind == "write" and path.endswith("t.corv.wal")
    ]
    (tmp_path / "left" / "t.corv.wal").write_bytes(log)
    left = open_database(tmp_path / "left")
    left.execute("INSERT INTO t VALUES ('fox', 'last')")
    assert len(rows(left, "SELECT * FROM t")) == 8
    observe(left)


def test_an_index_without_a_file_is_made_once_on_a_full_disk(tmp_path):
    db = open_database(tmp_path)
    INDEXED(db)
    (tmp_path / "fts_indexes/t.cfts").unlink()
    for before, builds in (("SELECT s FROM t", True), ("BEGIN; SELECT s FROM t", False)):
        db.execute(before)
        testing.fail_at(0, full_disk=True)
        found = rows(db, "SELECT _id FROM t WHERE MATCH('den')")
        assert (testing.end_faults(), found) == (builds, [(2,)])


def test_plain_python_reads_the_files(tmp_path):
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (s TEXT, more TEXT)")
    db.execute("INSERT INTO t VALUES ('red fox', 'den'), ('Fox', NULL), ('東京 café', '!'), (NULL, NULL)")
    db.execute("CREATE FTS INDEX ON t")
    assert len(rows(db, "SELECT 1 FROM t WHERE MATCH('fox')")) == 2
    files = tmp_path / "fts_indexes"
    terms, documents = read_snapshot((files / "t.cfts").read_bytes())
    assert terms == {"café": [3], "den": [1], "fox": [1, 2], "red": [1], "東": [3], "京": [3], "東京": [3]}
    assert documents == {1: ["red", "fox", None, "den"], 2: ["fox"], 3: ["東", "京", "café"], 4: []}
    db.execute("UPDATE t SET more = 'owl' WHERE _id = 2; DELETE FROM t WHERE _id = 1")
    assert read_wal((files / "t.cfts.wal").read_bytes()) == [(2, ["fox", "owl"], ["fox", None, "owl"]), (1,)]

    # Many documents need bitsets, and ids beyond 32 bits a second bitmap.
    db._init_fts()
    db._fts_index_columns([2**40, 2**40 + 1], {"s": ["fox", "fox"]})
    db.store_columnar({"s": [f"fox {'even' * (n % 2 == 0)}" for n in range(70_000)]})
    db._fts_compact()
    terms, documents = read_snapshot((files / "t.cfts").read_bytes())
    assert (len(terms["fox"]), len(terms["even"]), len(documents)) == (70_003, 35_000, 70_005)
    assert terms["fox"][-1] == 2**40 + 1
    assert (files / "t.cfts.wal").stat().st_size == 0 if (files / "t.cfts.wal").exists() else True


@pytest.mark.parametrize("write", [snapshot, snapshot_v2])
def test_files_of_plain_python_are_read(tmp_path, write):
    """They come without a state file: their documents count where the table has no row yet."""
    db = open_database(tmp_path)
    db.execute("CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('red fox'), ('den')")
    (tmp_path / "fts_indexes").mkdir(exist_ok=True)
    runs = list(range(100, 170))
    terms = {"old": [1, 2, 50], "fox": [50, 60, *runs], "bird": [60], "東": [50], "東京": [50], "京": [50]}
    documents = {1: ["old"], 2: ["old"], 50: ["old", "fox", None, "東", "京"], 60: ["fox", "bird"]}
    documents |= {id: ["fox"] for id in runs}
    (tmp_path / "fts_indexes/t.cfts").write_bytes(write(terms, documents))
    (tmp_path / "fts_indexes/t.cfts.wal").write_bytes(
        wal([(60,), (61, ["late"], ["late"]), (2, ["x1"], ["x1"])]) + b"?"
    )
    db._init_fts()

    def found(query):
        return sorted(id for id, _ in db.search_text(query))

    assert (found("old"), found("東京"), found("late"), found("bird"), found("x1")) == ([50], [50], [61], [], [])
    assert found("fox") == [1, 50, *runs]
    assert found("den") == [2]


def test_damage_changes_no_answer(quick_path):
    start, place = quick_path / "start", quick_path / "run"
    start.mkdir()
    db = open_database(start)
    INDEXED(db)
    stored = contents(db)["t"][1]
    db.close()
    for name in ("t.cfts", "t.cfts.wal", "t.cfts.state"):
        content = (start / "fts_indexes" / name).read_bytes()
        for at in range(0, len(content), 3):
            for damaged in (content[:at], content[:at] + bytes([content[at] ^ 0x41]) + content[at + 1 :]):
                shutil.rmtree(place, ignore_errors=True)
                shutil.copytree(start, place)
                (place / "fts_indexes" / name).write_bytes(damaged)
                db = open_database(place)
                check_words(db, "t", stored)
                db.execute("INSERT INTO t VALUES ('new fox', NULL)")
                new = {"_id": max(row["_id"] for row in stored) + 1, "s": "new fox", "more": None}
                check_words(db, "t", [*stored, new])
                db.close()

    for name in ("t.cfts", "t.cfts.wal", "t.cfts.state"):
        db = open_database(start)
        check_words(db, "t", stored)
        (start / "fts_indexes" / name).write_bytes(b"")  # as the copy of a backup begins
        check_words(db, "t", stored)
        db.close()
