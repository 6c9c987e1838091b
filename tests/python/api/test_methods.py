"""What the methods of `CorvStorage` answer, and what they leave behind."""

import fcntl
import threading
import time

import pyarrow as pa
import pytest
from corvane import CorvStorage
from support import finish, open_database, rows, scalar, start_python

NOTHING = {"columns": [], "rows": [], "rows_affected": 0}


def counted(name, count):
    return {"columns": [name], "rows": [[count]], "rows_affected": 0}


@pytest.fixture
def db(db):
    db.create_table("t", {"a": "int64", "s": "text"})
    db.store_batch([{"a": 10, "s": "one"}, {"a": 20, "s": "two"}, {"a": 30, "s": "three"}])
    return db


def test_the_current_table(db, tmp_path):
    assert open_database(tmp_path).current_table() == ""
    db.execute("CREATE TABLE Foo (a INT)")
    db.store({"a": 1})
    assert (db.current_table(), db.list_tables()) == ("Foo", ["Foo", "t"])
    assert db.fast_row_count_for('"Foo"') == 1
    assert db.resolve_table_path_for_count("Foo") == str(tmp_path / "Foo.corv")
    with pytest.raises(ValueError, match="^Table already exists: t$"):
        db.create_table("t")
    with pytest.raises(ValueError, match="^Unknown column type 'Int128' for column 'a'. Supported: int8"):
        db.create_table("u", {"a": "Int128"})
    for method in (db.use_table, db.drop_table, db.fast_row_count_for):
        for name in ("u", "default", ""):
            with pytest.raises(ValueError, match=f"^Table not found: {name}$"):
                method(name)

    open_database(tmp_path).drop_table("Foo")
    for call in (db.row_count, db.retrieve_all, lambda: db.store({"a": 2}), lambda: db.query("a = 1")):
        with pytest.raises(ValueError, match="^Table not found: Foo$"):
            call()
    db.use_table("t")
    db.drop_table("t")
    assert (db.current_table(), db.list_tables()) == ("", [])


def test_named_databases(db, tmp_path):
    db.execute("CREATE INDEX by_a ON t (a)")
    db.use_database_("sales")
    assert (db.current_database_(), db.current_table(), db.list_tables()) == ("sales", "", [])
    db.create_table("t")
    db.store({"b": 1})
    db.use_database_("DEFAULT")
    assert db.list_databases_() == ["default", "sales"]
    assert (scalar(db, "SELECT COUNT(*) FROM t"), scalar(db, "SELECT COUNT(*) FROM sales.t")) == (3, 1)


def test_drop_if_exists_leaves_nothing_for_the_next_table(db, tmp_path):
    db.execute("CREATE UNIQUE INDEX by_a ON t (a)")
    db.store({"a": 40})
    db.replace(1, {"a": 11})
    db.execute("CREATE VIEW v AS SELECT a FROM t")
    again = open_database(tmp_path, drop_if_exists=True)
    assert again.list_tables() == []
    again.create_table("t")
    again.create_table("v")
    again.use_table("t")
    assert again.store_batch([{"a": 40}, {"a": 40}]) == [1, 2]
    assert again.retrieve_all() == [{"_id": 1, "a": 40}, {"_id": 2, "a": 40}]


def test_a_database_in_memory_writes_no_file(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    db = CorvStorage("corvane_memory:x")
    db.use_database_("other")
    db.create_table("t", {"l": "blob"})
    db.store({"l": b"x" * 5_000_000})
    db.flush()
    assert (db.list_databases_(), db.read_blob_range("l", 1, 4_999_998)) == (["default", "other"], b"xx")
    db.close()
    assert (db.list_tables(), list(tmp_path.iterdir())) == ([], [])


def test_reading_by_id(db):
    db.delete(2)
    assert [db.retrieve(id) for id in (-1, 2, 4)] == [None] * 3
    assert db.retrieve_many([3, 2, 1, 3, -1]) == {
        "columns_dict": {"_id": [3, 1, 3], "a": [30, 10, 30], "s": ["three", "one", "three"]},
        "rows_affected": 3,
    }
    assert db.retrieve_many([]) == {"columns_dict": {}, "rows_affected": 0}
    assert db.retrieve_projected(1, ["a"]) == {"columns_dict": {"a": 10}, "rows_affected": 0}
    assert list(db.retrieve_projected_row(1, ["s", "a"])) == ["s", "a"]
    assert db.retrieve_many_projected([3, 1, 3, -5], ["a"]) == {"columns_dict": {"a": [10, 30]}, "rows_affected": 2}
    assert db.retrieve_many_projected([1, 2], ["a"]) is None
    assert db.retrieve_projected(1, ["nosuch"]) is None


def test_replacing_and_deleting(db):
    epoch = db._table_epoch()
    assert db.replace(1, {"_id": 9, "a": 10, "s": "one"})
    assert not any([db.replace(4, {"a": 1}), db.replace(-1, {}), db.delete(4), db.delete_batch([-1])])
    assert db.delete_batch([])
    assert db._table_epoch() == epoch

    db.execute("CREATE UNIQUE INDEX by_a ON t (a)")
    assert db.replace(1, {"a": 5000})
    assert db.query("a = 5000") == [{"_id": 1, "a": 5000, "s": None}]
    with pytest.raises(OSError, match="Duplicate key"):
        db.replace(2, {"a": 5000})
    assert [db.delete_batch([1, 1]), db.delete(1)] == [True, False]
    db.store({"a": 5000})
    assert [db.delete_where("a < 25"), db.delete_where("1 = 0"), db.delete_all(), db.row_count()] == [1, 0, 2, 0]


def test_replace_brings_new_columns(state, tmp_path):
    db = state.open(tmp_path)
    db.create_table("u")
    db.store_batch([{"a": 1}, {"a": 2}])
    state.settle(tmp_path)
    assert not db.replace(3, {"missing": 1})
    assert db.replace(2, {"s": "x", "n": 5, "untyped": None})
    assert db.list_fields() == ["a", "n", "s"]
    assert rows(db, "SELECT * FROM u") == [(1, 1, None, None), (2, None, 5, "x")]
    db.close()


def test_no_epoch_stands_for_two_answers(db):
    answers = {}
    for statement in (
        "INSERT INTO t VALUES (7, 'x')",
        "BEGIN",
        "INSERT INTO t VALUES (8, 'x')",
        "ROLLBACK",
        "DROP TABLE t; CREATE TABLE t AS SELECT 1 AS a",
        "DROP TABLE t; CREATE TABLE t AS SELECT 2 AS a",
    ):
        db.execute(statement)
        answer = rows(db, "SELECT SUM(a) FROM t")
        assert answers.setdefault(db._stable_table_epoch() or statement, answer) == answer


@pytest.mark.parametrize("change", [lambda db: db.replace(1, {"a": 0, "s": ""}), lambda db: db.delete(1)])
def test_a_change_by_id_is_pending_until_flush(db, change):
    change(db)
    assert (db.has_pending_overlay_writes(), db._stable_table_epoch()) == (True, None)
    assert (db.has_pending_memtable_rows(), db.execute_pk("SELECT * FROM t WHERE _id = 2")) == (False, None)
    db.flush()
    assert (db.has_pending_overlay_writes(), db._stable_table_epoch()) == (False, db._table_epoch())


def test_a_condition_is_only_a_condition(db):
    for condition in ("1=1; DELETE FROM t", "1=1 UNION SELECT * FROM t", "1=1; DROP TABLE t"):
        for method, error in (
            (db.query, RuntimeError),
            (db._query_arrow_ffi, RuntimeError),
            (db.delete_where, OSError),
        ):
            with pytest.raises(error):
                method(condition)
    assert [row["a"] for row in db.query("t.a > 0 ORDER BY a DESC LIMIT 2")] == [30, 20]
    assert [row["a"] for row in db.query("s <> 'x;''y' -- remark", limit=1)] == [10]
    assert db._query_arrow_ffi("a < 0") == (0, 0)


def test_the_methods_that_may_decline(db, tmp_path):
    row = {"a": 1, "s": "x"}
    for method in (db.store_one_delta, db.store_one_delta_durable, db.store_one_memtable):
        assert [method(each) for each in ({"a": 1}, {**row, "b": 2}, {"a": 1.5, "s": "x"}, {})] == [
            None,
            None,
            None,
            [],
        ]
    assert db.store_one_delta({"a": None, "s": "x"}) is None
    assert [db.store_rows_delta(each) for each in ([row, {"a": 1}], [{}, "no row"], [])] == [None, None, []]
    with pytest.raises(ValueError, match="unsupported Python value of type 'int'"):
        db.store_one_memtable({"a": 1, "s": 5})
    assert db.store_one_delta(row) + db.store_one_delta_durable(row) + db.store_rows_delta([row, row]) == [4, 5, 6, 7]

    db.execute("CREATE INDEX by_a ON t (a)")
    assert (db.has_secondary_indexes(), db.store_one_delta(row), db.store_one_memtable(row)) == (True, None, None)


@pytest.mark.parametrize(
    "next_call",
    [
        CorvStorage.flush,
        CorvStorage.close,
        lambda db: db.add_column("b", "int"),
        lambda db: db.execute("INSERT INTO t VALUES (0, 'x')"),
        lambda db: (db.execute("CREATE TABLE u (a INT); DROP TABLE u"), db.use_table("t"), db.flush()),
    ],
)
def test_buffered_rows_are_seen_and_never_dropped(db, tmp_path, next_call):
    assert db.store_one_memtable({"a": 40, "s": None}) == [4]
    assert (db.has_pending_memtable_rows(), db._stable_table_epoch()) == (True, None)
    assert (db.row_count(), db.retrieve(4)["a"], scalar(db, "SELECT MAX(a) FROM t")) == (4, 40, 40)
    next_call(db)
    assert (db.has_pending_overlay_writes(), db._stable_table_epoch()) == (False, db._table_epoch())
    code = "import sys, support; print(support.scalar(support.open_database(sys.argv[1]), 'SELECT MAX(a) FROM t'))"
    assert finish(start_python(code, tmp_path)) == "40\n"


def test_columns_and_settings(db):
    db.replace(1, {"a": 11, "s": "one"})
    db.rename_column("a", "n")
    db.add_column("v", "F32_Vector")
    db.drop_column("s")
    db.replace(2, {"n": 20, "v": [1.0, -2.0]})
    db.create_quantized_column("v", "q", "Float-16")
    assert (db.list_fields(), [db.get_column_dtype(name) for name in "nqN"]) == (
        ["n", "v", "q"],
        ["Int64", "Float16Vector", None],
    )
    assert rows(db, "SELECT n, q FROM t") == [(11, None), (20, [1.0, -2.0]), (30, None)]
    for call, error, message in [
        (lambda: db.rename_column("n", "v"), OSError, "Column 'v' already exists"),
        (lambda: db.drop_column("v"), OSError, "quantized columns depend on it: q"),
        (lambda: db.replace(1, {"q": [1.0, 2.0]}), OSError, "'q' is system-maintained"),
        (lambda: db.drop_quantized_column("n"), OSError, "not a registered quantized accelerator"),
        (lambda: db.add_column("u", "UInt64"), ValueError, "Unknown column type 'uint64' for column 'u'"),
        (lambda: db.create_quantized_column("v", "r", "Float32"), ValueError, "Unsupported vector codec 'Float32'"),
        (lambda: db.set_compression("gzip"), ValueError, "Invalid compression type 'gzip'"),
    ]:
        with pytest.raises(error, match=message):
            call()
    db.drop_quantized_column("q")
    assert (db.set_compression("lz4"), db.get_compression()) == (False, "none")
    db.create_table("u")
    assert (db.set_compression("ZStandard"), db.get_compression()) == (True, "zstd")
    db.set_auto_flush(bytes=5)
    assert db.get_auto_flush() == (0, 5)


def test_blobs(db):
    blobs = [b"small", bytes(range(256)) * 400, bytes(range(256)) * 20_000]
    db.create_table("u", {"l": "blob"})
    ids = [db.store({"l": blob}) for blob in [*blobs, None]]
    assert db.read_blobs("l", [*ids, -1, 9]) == [*blobs, None, None, None]
    assert db.read_blob_ranges("l", [1, 2, 3, 1], [3, 257, 258, 99], 4) == [b"ll", b"\1\2\3\4", b"\2\3\4\5", b""]
    assert [info["mode"] for info in db.read_blob_infos("l", ids[:3])] == ["inline", "packed", "dedicated"]
    assert (db.read_blob_info("l", 2)["locator_length"], len(db.read_blob_descriptor("l", 2))) == (8, 30)
    assert (db.read_blob("l", 1), db.read_blob("", 1), db.read_blobs("", [1])) == (b"small", None, [])
    with pytest.raises(ValueError, match="ids and offsets must have the same length"):
        db.read_blob_ranges("l", [1, 2], [0])


def test_key_reads_and_like(db):
    assert db.execute_pk("SELECT * FROM t WHERE _id = 2") == {"row": db.retrieve(2), "rows_affected": 0}
    assert db.execute_pk("SELECT a FROM t WHERE _id IN (3, 1, 3, 9)")["columns_dict"] == {"a": [10, 30]}
    for sql in ["* FROM t WHERE _id = 9", "b FROM t WHERE _id = 1", "COUNT(*) FROM t WHERE _id = 1", "* FROM t", "("]:
        assert db.execute_pk(f"SELECT {sql}") is None

    addresses = db._execute_like_ffi("SELECT * FROM t WHERE s LIKE 't%'")
    assert pa.RecordBatch._import_from_c(addresses[1], addresses[0])["a"].to_pylist() == [20, 30]
    db._free_arrow_ffi(*addresses)
    for condition in ["s LIKE 'one'", "s LIKE 'x%'", "s = 'one'", "b LIKE '%'"]:
        assert db._execute_like_ffi(f"SELECT * FROM t WHERE {condition}") == (0, 0)


def test_answers_of_statements(db):
    assert db.execute("SELECT a FROM t WHERE a < 0") == {"columns_dict": {"a": []}, "rows_affected": 0}
    repeated = db.execute("SELECT x.a, x.a * 2, y.a, y.a + 1 FROM t x JOIN t y ON x._id = y._id WHERE x.a = 10")
    assert repeated["columns_dict"] == {"a": [10], "expr": [20], "a_1": [10], "expr_1": [11]}
    assert db.execute("DELETE FROM t WHERE a = 10") == counted("rows_affected", 1)
    assert db._execute_pylist("DELETE FROM t WHERE a = 10") == {"result": [0]}
    assert [db.execute(sql) for sql in ("COMMIT", "ROLLBACK", "SAVEPOINT a", "RELEASE a")] == [NOTHING] * 4
    assert [len(batch) for batch in pa.ipc.open_stream(db._execute_arrow_ipc("SELECT * FROM t LIMIT 0"))] == [0]

    with pytest.raises(RuntimeError, match="second"):
        db.execute_batch(["INSERT INTO t (a) VALUES (1)", "SELECT second FROM t", "(", "INSERT INTO t (a) VALUES (2)"])
    assert db.row_count() == 4


def test_a_transaction_shows_in_the_sql_methods_of_its_object_alone(db, tmp_path):
    sql = "SELECT a FROM t WHERE _id = 1"
    assert db.execute("BEGIN")["columns"] == ["txn_id"]
    assert db.execute("UPDATE t SET a = 11, s = 'x;y' WHERE a = 10") == counted("rows_buffered", 1)
    with pytest.raises(RuntimeError):
        db.execute("BEGIN")
    assert db.execute("Savepoint a") == NOTHING
    db._execute_pylist("DELETE FROM t")
    db.execute("ROLLBACK TO a")

    assert (scalar(db, sql), db._execute_pylist(sql), db.query("_id = 1")[0]["a"]) == (11, {"a": [11]}, 11)
    assert db.execute_pk(sql) is None
    assert pa.ipc.open_stream(db.execute_batch([sql])[0]).read_all().to_pydict() == {"a": [10]}
    assert scalar(open_database(tmp_path), sql) == 10
    assert (db.execute("ROLLBACK"), scalar(db, sql)) == (NOTHING, 10)

    db.execute("BEGIN; INSERT INTO t VALUES (40, 'four')")
    assert (db.row_count(), db.execute("commit;"), db.row_count()) == (3, counted("rows_applied", 1), 4)


def test_a_damaged_table_is_an_error_in_every_method(db, tmp_path):
    db.close()
    (tmp_path / "t.corv").write_bytes(b"no table" * 100)
    for call in [
        lambda: db.retrieve(1),
        lambda: db.retrieve_many([1]),
        lambda: db.retrieve_projected(1, ["a"]),
        lambda: db.retrieve_many_projected([1], ["a"]),
        lambda: db.read_blob("a", 1),
        lambda: db.store({"a": 1}),
        lambda: db.replace(1, {}),
        lambda: db.delete(1),
        db.retrieve_all,
        db.row_count,
        db.list_fields,
    ]:
        with pytest.raises((OSError, RuntimeError), match="t.corv"):
            call()
    assert (tmp_path / "t.corv").read_bytes() == b"no table" * 100


def test_other_threads_go_on_while_one_waits_for_a_table(db, tmp_path):
    with open(tmp_path / "t.corv.lock") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        writer = threading.Thread(target=db.store, args=[{"a": 40}])
        writer.start()
        time.sleep(0.2)
        assert (writer.is_alive(), db.row_count()) == (True, 3)
    writer.join()
    assert db.row_count() == 4


MIXED_CALLS = """
    import random, sys, threading
    from support import open_database, rows

    def work(owner, unfinished):
        rng, model, db = random.Random(owner), {}, open_database(sys.argv[1])
        db.use_table("u")
        for step in range(300):
            row, id = {"owner": owner, "n": step}, rng.choice([*model, 0])
            match rng.randrange(12):
                case 0: model[db.store(row)] = step
                case 1: model.update(dict.fromkeys(db.store_batch([row] * 3), step))
                case 2: model.update(dict.fromkeys(db.store_columnar({"owner": [owner] * 2, "n": [step] * 2}), step))
                case 3: model[db.store_one_memtable(row)[0]] = step
                case 4: model[db.store_one_delta(row)[0]] = step
                case 5 if db.replace(id, row): model[id] = step
                case 6: assert db.delete(id) == (model.pop(id, None) is not None)
                case 7:
                    db.execute(f"BEGIN; UPDATE u SET n = {step} WHERE owner = {owner}; COMMIT")
                    model = dict.fromkeys(model, step)
                case 8:
                    db.delete_where(f"owner = {owner} AND n % 17 = {step % 17}")
                    model = {id: n for id, n in model.items() if n % 17 != step % 17}
                case 9: rng.choice([db.flush, db.close])()
                case 10: assert (db.retrieve(id) or {}).get("n") == model.get(id)
                case _: assert dict(rows(db, f"SELECT _id, n FROM u WHERE owner = {owner}")) == model
        db.close()
        models.update(model)
        unfinished.remove(owner)

    models, owners = {}, [int(sys.argv[2]), int(sys.argv[2]) + 1]
    threads = [threading.Thread(target=work, args=[owner, owners]) for owner in list(owners)]
    [thread.start() for thread in threads]
    [thread.join() for thread in threads]
    assert not owners
    print(models)
"""


def test_mixed_calls_of_two_objects_in_each_of_two_processes(db, tmp_path):
    db.create_table("u", {"owner": "int64", "n": "int64"})
    processes = [start_python(MIXED_CALLS, tmp_path, first_owner) for first_owner in (0, 2)]
    expected = {id: n for process in processes for id, n in eval(finish(process)).items()}
    assert dict(rows(db, "SELECT _id, n FROM u")) == expected
