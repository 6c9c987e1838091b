"""Searches for the nearest vectors. The referee is numpy, over the vectors that SELECT gives back."""

import os
from math import inf, nan

import numpy as np
import pyarrow as pa
import pyarrow.parquet as pq
import pytest
from support import arrow, compress, open_database, rows, run_python, scalar
from support import table_format as tf

f32 = np.float32
CODECS = [name.lower() for name in tf.VECTORS.values()]
DIMENSION = 20


def cosine(v, q):
    return v @ q / np.sqrt((v * v).sum(1) * (q @ q))


# What searches report; DOT_PRODUCT gives the product itself.
METRICS = {
    "l2": ("L2_DISTANCE", lambda v, q: np.sqrt(((v - q) ** 2).sum(1))),
    "l2_squared": ("L2_SQUARED_DISTANCE", lambda v, q: ((v - q) ** 2).sum(1)),
    "l1": ("L1_DISTANCE", lambda v, q: abs(v - q).sum(1)),
    "linf": ("LINF_DISTANCE", lambda v, q: abs(v - q).max(1)),
    "dot": ("-DOT_PRODUCT", lambda v, q: -(v @ q)),
    "neg_inner_product": ("NEGATIVE_INNER_PRODUCT", lambda v, q: -(v @ q)),
    "cosine_similarity": ("COSINE_SIMILARITY", cosine),
    "cosine": ("COSINE_DISTANCE", lambda v, q: 1 - cosine(v, q)),
}


def search(db, column, query, k=1000, metric="l2"):
    """(_id, distance) of the nearest rows."""
    schema, array = db._topk_distance_ffi(column, f32(query).tobytes(), k, metric)
    found = pa.RecordBatch._import_from_c(array, schema)
    db._free_arrow_ffi(schema, array)
    return list(zip(found["_id"].to_pylist(), found["dist"].to_pylist(), strict=True))


def search_many(db, column, queries, k=1000, metric="l2"):
    answer = np.frombuffer(db._batch_topk_ffi(column, f32(queries).tobytes(), len(queries), k, metric))
    return [[(int(id), float(d)) for id, d in one if id >= 0] for one in answer.reshape(len(queries), k, 2)]


def texts(vector):
    return f"[{', '.join(repr(float(f32(x))) for x in vector)}]"


def test_all_forms_agree_with_the_stored_vectors(tmp_path, state):
    random = np.random.default_rng(5)
    vectors = random.normal(0, 2, (60, DIMENSION)).astype(f32)
    vectors[30:35] = vectors[5]  # equally near
    db = state.open(tmp_path)
    db.execute(f"CREATE TABLE t (n BIGINT, raw VARBINARY, {', '.join(f'{codec} {codec}_VECTOR' for codec in CODECS)})")
    state.settle(tmp_path)
    db = state.open(tmp_path)
    db.use_table("t")
    cells = [None if i % 7 == 3 else vector for i, vector in enumerate(vectors)]
    raw = [None if cell is None else cell.tobytes() for cell in cells]
    db.store_columnar({"n": list(range(60)), "raw": raw, **{codec: cells for codec in CODECS}})
    state.settle(tmp_path)
    db = state.open(tmp_path)
    db.use_table("t")
    db.execute("DELETE FROM t WHERE n IN (8, 30, 59)")
    db.execute(f"UPDATE t SET {', '.join(f'{codec} = {texts(vectors[0])}' for codec in CODECS)} WHERE n IN (3, 20)")
    state.settle(tmp_path, more_rows=False)
    db = state.open(tmp_path)
    db.use_table("t")

    queries = [random.normal(0, 2, DIMENSION).astype(f32), vectors[5]]
    for column in ["raw", *CODECS]:
        stored = arrow(db, f"SELECT _id, {column} AS v FROM t WHERE {column} IS NOT NULL")
        values = [np.frombuffer(v, f32) if isinstance(v, bytes) else v for v in stored["v"].to_pylist()]
        matrix, ids = np.array(values, float), stored["_id"].to_pylist()
        for metric, (function, distance) in METRICS.items():
            for query, batch in zip(queries, search_many(db, column, queries, metric=metric), strict=True):
                found = search(db, column, query, metric=metric)
                assert found == batch
                call = f"topk_distance({column}, {texts(query)}, 1000, '{metric}')"
                assert found == rows(db, f"SELECT _id, dist FROM {call}")
                assert found == rows(db, f"SELECT explode({call}) AS (id, d) FROM t")
                values = dict(rows(db, f"SELECT _id, {function}({column}, {texts(query)}) FROM t"))
                assert sorted(found) == sorted((id, d) for id, d in values.items() if d is not None)

                expected = dict(zip(ids, distance(matrix, query.astype(float)), strict=True))
                assert sorted(expected) == sorted(id for id, _ in found)
                np.testing.assert_allclose([d for _, d in found], [expected[id] for id, _ in found], 1e-4, 1e-4)
                order = [(-d if metric == "cosine_similarity" else d, id) for id, d in found]
                assert [key for key, _ in order] == sorted(key for key, _ in order)
                if metric != "l2":  # ranked by its square, in which two equal distances may differ
                    assert order == sorted(order)


def fill(db, count=300, dimension=3, **columns):
    db.execute("CREATE TABLE t (n BIGINT, v FLOAT32_VECTOR)")
    random = np.random.default_rng(1)
    vectors = random.integers(0, 6, (count, dimension)).astype(f32)  # many lie equally near
    db.store_columnar({"n": list(range(count)), "v": [None if i % 50 == 7 else v for i, v in enumerate(vectors)]})
    return vectors


def test_pages_of_an_order_by_distance_add_up(db):
    fill(db)
    order = "SELECT n, l2_distance(v, [1, 2, 3]) AS d FROM t ORDER BY d"
    pages = [row for first in range(0, 300, 10) for row in rows(db, f"{order} LIMIT 10 OFFSET {first}")]
    assert pages == rows(db, order)
    assert sorted(pages, key=lambda row: (row[1] is None, row[1] or 0, row[0])) == pages
    assert [d for _, d in pages].count(None) == 6


def test_a_search_is_a_source_like_any_other(db):
    vectors = fill(db)
    call = "topk_distance(v, [1, 2, 3], 20, 'l1')"
    nearest = rows(db, f"SELECT n, dist FROM {call}")
    assert rows(db, f"SELECT n, dist FROM {call} WHERE n % 2 = 0") == [row for row in nearest if row[0] % 2 == 0]
    assert rows(db, f"SELECT n, dist FROM {call} LIMIT 3 OFFSET 2") == nearest[2:5]
    assert rows(db, f"SELECT COUNT(*), MAX(dist) FROM {call}") == [(20, nearest[-1][1])]
    assert rows(db, f"SELECT t.n, near.dist FROM {call} near JOIN t ON near.n = t.n ORDER BY near.dist, t.n") == nearest
    assert rows(db, f"SELECT * FROM {call} LIMIT 1")[0][1:] == (
        nearest[0][0],
        vectors[nearest[0][0]].tolist(),
        nearest[0][1],
    )

    exploded = "SELECT explode(topk_distance(v, [1, 2, 3], 5, 'l1')) AS (id, d)"
    among = rows(db, f"{exploded} FROM t WHERE n >= 100")
    assert among == rows(db, "SELECT _id, l1_distance(v, [1, 2, 3]) AS d FROM t WHERE n >= 100 ORDER BY d LIMIT 5")
    assert rows(db, f"{exploded} FROM t WHERE n >= 100 ORDER BY id DESC LIMIT 2 OFFSET 1") == sorted(among)[::-1][1:3]
    # Without an `_id`, the rows' positions.
    assert rows(db, f"{exploded} FROM (SELECT v FROM t WHERE n >= 100) s") == [(id - 101, d) for id, d in among]
    entry = "WITH s AS (SELECT _id, n, v FROM t WHERE n >= 100)"
    assert rows(db, f"{entry} SELECT id, d FROM ({exploded} FROM s) x WHERE d >= (SELECT MIN(n) - 100 FROM s)") == among

    for_each = f"SELECT n, (SELECT s.id FROM ({exploded} FROM t WHERE t.n >= o.n LIMIT 1) s) FROM t o WHERE n"
    assert rows(db, f"{for_each} < 9") == [rows(db, f"{for_each} = {n}")[0] for n in range(9)]
    none = f"SELECT n FROM t o WHERE n < 9 AND NOT EXISTS ({exploded} FROM t WHERE t.n = o.n)"
    assert rows(db, none) == [(7,)]  # it has no vector

    db.execute("BEGIN")
    db.execute("INSERT INTO t VALUES (300, [1, 2, 3])")
    db.execute("DELETE FROM t WHERE n = 0")
    assert (300, 0.0) in rows(db, f"SELECT n, dist FROM {call}")
    assert 301 in [id for id, _ in rows(db, f"{exploded} FROM t")]
    db.execute("ROLLBACK")
    assert rows(db, f"SELECT n, dist FROM {call}") == nearest


def test_a_search_in_a_file_fills_a_table(db, tmp_path):
    vectors = pa.array([[1, 2], [3, 4], [5, 6], [1, 1]], pa.list_(pa.float32(), 2))
    pq.write_table(pa.table({"n": [1, 2, 3, 4], "v": vectors}), tmp_path / "x.parquet")
    db.execute("CREATE TABLE near (id BIGINT, d DOUBLE)")
    search = f"SELECT explode(topk_distance(v, [1, 2], 2, 'l2')) AS (id, d) FROM '{tmp_path}/x.parquet'"
    db.execute(f"INSERT INTO near {search}")
    assert rows(db, "SELECT id, d FROM near") == rows(db, search) == [(0, 0.0), (3, 1.0)]


def test_explain_names_the_route(db):
    fill(db)
    order = "ORDER BY l2_distance(v, [1, 2, 3]) LIMIT 5"
    for sql, route in {
        "SELECT n FROM topk_distance(v, [1, 2, 3], 5, 'l2')": "topk_distance",
        "SELECT explode(topk_distance(v, [1, 2, 3], 5, 'l2')) AS (id, d) FROM t": "topk_explode",
        f"SELECT n FROM t {order}": "order_by_distance_topk_direct",
        "SELECT n, l2_distance(v, '[1, 2, 3]') AS d FROM t ORDER BY D LIMIT 5": "order_by_distance_topk_direct",
        f"SELECT n FROM t WHERE n >= 2 AND n < 9 {order}": "filtered_distance_topk",
        f"SELECT n FROM t WHERE n % 2 = 0 {order}": "generic_executor",
        f"SELECT n FROM t {order} OFFSET 1": "generic_executor",
        "SELECT n FROM t ORDER BY cosine_similarity(v, [1, 2, 3]) LIMIT 5": "generic_executor",
    }.items():
        assert f"Actual Path: {route}\n" in scalar(db, f"EXPLAIN ANALYZE {sql}")


def test_binaries_of_another_length_are_passed_over(db):
    db.create_table("t", {"raw": "binary"})
    values = [None, [1, 2], [3], [4, 5, 6], [0, 0]]
    db.store_columnar({"raw": [value and f32(value).tobytes() for value in values]})
    assert search(db, "raw", [0, 0]) == [(5, 0.0), (2, float(np.sqrt(f32(5))))]
    db.execute("DELETE FROM t WHERE _id IN (3, 4)")
    with pytest.raises(RuntimeError, match="query dimension 3 does not match column dimension 2$"):
        search(db, "raw", [0, 0, 0])


def test_near_rows_of_coded_vectors_keep_their_digits(db):
    """A squared distance made of products would lose them all."""
    db.create_table("t", {"v": "turboquant4_vector", "b": "bit1_vector"})
    vector = f32([4096] * 8)
    db.store({"v": vector, "b": vector})
    for column in "vb":
        [(stored,)] = rows(db, f"SELECT {column} FROM t")
        assert search(db, column, stored, metric="l2_squared") == [(1, 0.0)]
        moved = f32(stored) + f32([0.5] + [0] * 7)
        assert search(db, column, moved, metric="l2_squared") == [(1, 0.25)]


def test_a_nan_distance_comes_last(db):
    """Products of infinities, which a float16 column can hold."""
    db.create_table("t", {"v": "float16_vector"})
    db.store_columnar({"v": [f32(v) for v in ([70000, 70000], [1, 1], [70000, 1])]})
    for metric in METRICS:
        found = search(db, "v", [1, -1], metric=metric)
        assert sorted(id for id, _ in found) == [1, 2, 3]
        distances = [d for _, d in found]
        assert not np.isnan(distances[0]) and np.isnan(distances).tolist() == sorted(np.isnan(distances).tolist())


def test_errors(db):
    fill(db)
    db.execute("CREATE TABLE fresh (v FLOAT32_VECTOR)")
    db.use_table("t")
    many = "topk_distance: "
    for call, message in {
        "v, [1, 2], 5, 'l2'": many + "query dimension 2 does not match column dimension 3",
        "w, [1, 2, 3], 5, 'l2'": many + "column 'w' not found",
        "n, [1, 2, 3], 5, 'l2'": many + "column 'n' is not a vector column",
        "v, [1, 2, 3], 5, 'l3'": many + "unknown metric 'l3'",
        "v, [], 5, 'l2'": many + "query vector must be non-empty and contain only finite values",
        "v, [1, 2, 1e39], 5, 'l2'": many + "query vector must be non-empty and contain only finite values",
    }.items():
        for sql in f"SELECT * FROM topk_distance({call})", f"SELECT explode(topk_distance({call})) AS (a, b) FROM t":
            with pytest.raises(RuntimeError, match=f"^{message}$"):
                db.execute(sql)
    call = "topk_distance(v, [1], 5, 'l2')"
    for sql in f"SELECT {call} FROM t", f"SELECT n, explode({call}) AS (a, b) FROM t", f"SELECT n FROM t WHERE {call}":
        with pytest.raises(RuntimeError, match="^Unsupported expression type"):
            db.execute(sql)
    with pytest.raises(RuntimeError, match="^topk_distance: table 'gone' does not exist$"):
        db.execute(f"SELECT explode({call}) AS (a, b) FROM gone")
    assert rows(db, f"SELECT explode({call}) AS (a, b) FROM fresh") == []

    query = f32([1, 2, 3]).tobytes()
    for arguments, error, message in [
        (("v", query[:10], 5, "l2"), ValueError, "query_bytes must be raw little-endian float32 bytes"),
        (("v", f32([nan]).tobytes(), 5, "l2"), ValueError, "must be non-empty and contain only finite values"),
        (("v", query, 5, "l3"), RuntimeError, "_topk_distance_ffi: unknown metric 'l3'"),
        (("n", query, 5, "l2"), RuntimeError, "column 'n' is not a vector column"),
        (("w", query, 5, "l2"), RuntimeError, "column 'w' not found"),
        (("v", query[:8], 5, "l2"), RuntimeError, "query dimension 2 does not match column dimension 3"),
        (("v", query, -1, "l2"), OverflowError, "argument 'k'"),
    ]:
        with pytest.raises(error, match=message):
            db._topk_distance_ffi(*arguments)
    for arguments, error, message in [
        ((b"1", 1, 5), ValueError, "length must be a multiple of 4"),
        ((query, 2, 5), ValueError, "length must be divisible by n_queries"),
        ((b"", 2, 5), ValueError, "must be non-empty and contain only finite values"),
        ((query, 1, 2**60), MemoryError, None),
    ]:
        with pytest.raises(error, match=message):
            db._batch_topk_ffi("v", *arguments, "l2")
    assert db._batch_topk_ffi("v", b"1", 0, 5, "l2") == b""
    assert len(search(db, "v", [1, 2, 3], 2**60)) == 294
    assert search(db, "v", [1, 2, 3], 0) == []
    db.use_table("fresh")
    assert search(db, "v", [1, 2, 3]) == []
    assert np.frombuffer(db._batch_topk_ffi("v", query, 1, 2, "l2")).tolist() == [-1, inf] * 2


def test_rescoring_candidates(db):
    random = np.random.default_rng(1)
    db.create_table("t", {"v": "float32_vector", "w": "float32_vector"})
    db.store_columnar({"v": list(random.normal(0, 1, (500, 24)).astype(f32))})
    db.create_quantized_column("v", "small", "int8")
    query = random.normal(0, 1, 24).astype(f32)

    def rescored(k, candidates, source="v", accelerator="small"):
        schema, array = db._topk_rescore_ffi(source, accelerator, query.tobytes(), k, candidates, "cosine")
        found = pa.RecordBatch._import_from_c(array, schema)
        return list(zip(found["_id"].to_pylist(), found["dist"].to_pylist(), strict=True))

    assert rescored(500, 500) == search(db, "v", query, metric="cosine")
    db.execute(f"UPDATE t SET v = {texts(query)} WHERE _id IN (70, 300)")
    db.flush()
    assert rescored(500, 500) == search(db, "v", query, metric="cosine")
    assert rescored(10, 40) == search(db, "v", query, 10, "cosine")
    for arguments, error, message in [
        ((5, 4), ValueError, "candidate_k must be greater than or equal to k"),
        ((0, 4), ValueError, "candidate_k must be greater than or equal to k"),
        ((5, 5, "v", "w"), RuntimeError, "column 'w' is not a registered quantized accelerator"),
        ((5, 5, "w"), RuntimeError, "quantized column 'small' derives from 'v', not 'w'"),
    ]:
        with pytest.raises(error, match=message):
            rescored(*arguments)


def test_cores_and_buffers_change_no_bit(tmp_path):
    """In compressed row groups, which a small buffer has read one after the other."""
    db = open_database(tmp_path)
    db.create_table("t", {codec: f"{codec}_vector" for codec in CODECS})
    vectors = np.random.default_rng(2).normal(0, 1, (9000, 96)).astype(f32)
    vectors[1::3] = vectors[::3]
    for first in range(0, 9000, 1500):
        db.store_columnar({codec: list(vectors[first : first + 1500]) for codec in CODECS})
    compress(db, 1)
    db.close()
    code = """
        import os, sys, zlib
        if sys.argv[2] == "one": os.sched_setaffinity(0, [min(os.sched_getaffinity(0))])
        import numpy as np
        from support import open_database
        db = open_database(sys.argv[1])
        db.use_table("t")
        queries = np.random.default_rng(3).normal(0, 1, (40, 96)).astype("f4")
        for column in db.list_fields()[1:]:
            for metric in "l2", "dot", "cosine", "l1":
                together = db._batch_topk_ffi(column, queries.tobytes(), 40, 30, metric)
                alone = [db._batch_topk_ffi(column, query.tobytes(), 1, 30, metric) for query in queries[::13]]
                assert b"".join(alone) == b"".join(together[i * 480 : (i + 1) * 480] for i in range(0, 40, 13))
                print(column, metric, zlib.crc32(together))
    """
    digests = {
        run_python(code, tmp_path, cores, env={**os.environ, "CORV_SCAN_BUFFER_MB": buffer})
        for cores, buffer in [("all", ""), ("one", ""), ("all", "1")]
    }
    assert len(digests) == 1
