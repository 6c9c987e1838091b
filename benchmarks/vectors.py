"""Nearest neighbours among stored vectors, and the way in for these. All peers but DuckDB search arrays in memory."""

import faiss
import numpy as np
import pyarrow as pa
import pyarrow.parquet as pq
import simsimd
from corvane import CorvStorage
from harness import Line, Work, arrow

DIMENSION = 768
CODECS = ["float32", "float16", "int8", "turboquant4", "bit1"]


def make_vectors(bench) -> np.ndarray:
    """Of length 1, so that their products rank as cosine distances do."""
    random = bench.random()
    vectors = np.empty((bench.size(250_000), DIMENSION), np.float32)
    for part in np.array_split(vectors, 50):
        part[:] = random.standard_normal(part.shape, np.float32)
        part /= np.linalg.norm(part, axis=1, keepdims=True)
    return vectors


def query_of(bench) -> np.ndarray:
    # Not too far from one of the vectors: coded ones have to find it too.
    return bench.shared("vectors", make_vectors)[7] + 0.05 * bench.random(1).standard_normal(DIMENSION, np.float32)


def text(vector) -> str:
    return f"[{', '.join(map(str, vector.tolist()))}]"


def store(db, vectors, columns=("v",)) -> CorvStorage:
    for first in range(0, len(vectors), 50_000):
        rows = list(vectors[first : first + 50_000])
        db.store_columnar({"n": list(range(first, first + len(rows))), **dict.fromkeys(columns, rows)})
    return db


def empty_table(bench, codecs) -> CorvStorage:
    db = bench.corvane()
    db.create_table("t", {"n": "int64", **{codec: f"{codec}_vector" for codec in codecs}})
    return db


def filled_corvane(bench) -> CorvStorage:
    db = store(empty_table(bench, CODECS), bench.shared("vectors", make_vectors), CODECS)
    db.flush()
    return db


def filled_duckdb(bench):
    vectors = bench.shared("vectors", make_vectors)
    db = bench.duckdb()
    db.execute(f"CREATE TABLE t (n BIGINT, v FLOAT[{DIMENSION}])")
    for first in range(0, len(vectors), 50_000):
        part = arrow_table(vectors[first : first + 50_000], first)  # noqa: F841
        db.execute("INSERT INTO t FROM part")
    db.execute("CHECKPOINT")
    return db


def arrow_table(vectors, first=0) -> pa.Table:
    values = pa.FixedSizeListArray.from_arrays(vectors.ravel(), vectors.shape[1])
    return pa.table({"n": np.arange(first, first + len(vectors)), "v": values})


def ten_nearest(distances) -> list[int]:
    nearest = np.argpartition(distances, 10)[:10]
    return nearest[np.argsort(distances[nearest])].tolist()


def cosine_in_sql(bench, condition=""):
    query = query_of(bench)
    corvane, duckdb = bench.shared("corvane", filled_corvane), bench.shared("duckdb", filled_duckdb)
    sql = f"SELECT n FROM t {condition} ORDER BY {{}} LIMIT 10"
    ours, theirs = (
        f"cosine_distance(float32, {text(query)})",
        f"array_cosine_distance(v, {text(query)}::FLOAT[{DIMENSION}])",
    )
    return {
        "corvane": lambda: arrow(corvane, sql.format(ours))["n"].to_pylist(),
        "duckdb": lambda: [n for (n,) in duckdb.sql(sql.format(theirs)).fetchall()],
    }


def nearest_by_cosine(bench):
    vectors, query = bench.shared("vectors", make_vectors), query_of(bench)
    return cosine_in_sql(bench) | {
        "numpy": lambda: ten_nearest(-(vectors @ query)),
        "simsimd": lambda: ten_nearest(np.array(simsimd.cdist(query[None], vectors, "cosine", threads=0))[0]),
        "faiss": lambda: faiss.knn(query[None], vectors, 10, metric=faiss.METRIC_INNER_PRODUCT)[1][0].tolist(),
    }


def nearest_of_a_tenth(bench):
    return cosine_in_sql(bench, f"WHERE n < {bench.size(250_000) // 10}")


def faiss_index(bench, quantizer):
    vectors = bench.shared("vectors", make_vectors)
    index = faiss.IndexScalarQuantizer(DIMENSION, quantizer, faiss.METRIC_INNER_PRODUCT)
    index.train(vectors[:10_000])
    index.add(vectors)
    return index


def nearest_of_codes(codec, quantizer, simsimd_type=None):
    """Codes round each vector in their own way, so only the best row is the same."""

    def contenders(bench):
        query, corvane = query_of(bench), bench.shared("corvane", filled_corvane)
        sql = f"SELECT n FROM t ORDER BY cosine_distance({codec}, {text(query)}) LIMIT 10"
        index = faiss_index(bench, quantizer)
        work = {
            "corvane": lambda: arrow(corvane, sql)["n"][0].as_py(),
            "faiss": lambda: index.search(query[None], 10)[1][0][0].item(),
        }
        if simsimd_type:
            scale = 127 / 0.25 if simsimd_type == np.int8 else 1
            vectors = np.clip(bench.shared("vectors", make_vectors) * scale, -127, 127).astype(simsimd_type)
            coded = np.clip(query * scale, -127, 127).astype(simsimd_type)
            work["simsimd"] = lambda: ten_nearest(
                np.array(simsimd.cdist(coded[None], vectors, "cosine", threads=0))[0]
            )[0]
        return work

    return contenders


def batch(db, column, queries) -> list[list[int]]:
    answer = np.frombuffer(db._batch_topk_ffi(column, queries.tobytes(), len(queries), 10, "dot"))
    return (answer.reshape(-1, 10, 2)[:, :, 0].astype(int) - 1).tolist()  # the first `_id` is 1


def many_queries(bench):
    vectors, corvane = bench.shared("vectors", make_vectors), bench.shared("corvane", filled_corvane)
    queries = bench.random(2).standard_normal((32, DIMENSION), np.float32)
    return {
        "corvane": lambda: batch(corvane, "float32", queries),
        "numpy": lambda: [ten_nearest(distances) for distances in -(queries @ vectors.T)],
        "faiss": lambda: faiss.knn(queries, vectors, 10, metric=faiss.METRIC_INNER_PRODUCT)[1].tolist(),
    }


def small_table(bench):
    vectors = bench.random(3).standard_normal((10_000, 384), np.float32)
    queries = bench.random(4).standard_normal((100, 384), np.float32)
    corvane = store(empty_table(bench, ["float32"]), vectors, ["float32"])
    corvane.flush()

    def nearest(query):
        schema, array = corvane._topk_distance_ffi("float32", query.tobytes(), 10, "dot")
        return [id - 1 for id in pa.RecordBatch._import_from_c(array, schema)["_id"].to_pylist()]

    def by_faiss(query):
        return faiss.knn(query[None], vectors, 10, metric=faiss.METRIC_INNER_PRODUCT)[1][0].tolist()

    return {
        "corvane": lambda: [nearest(query) for query in queries],
        "numpy": lambda: [ten_nearest(-(vectors @ query)) for query in queries],
        "faiss": lambda: [by_faiss(query) for query in queries],
    }


def rows_to_load(bench) -> np.ndarray:
    return bench.shared("vectors", make_vectors)[: bench.size(100_000)]


def duckdb_load(bench, source):
    def load(db):
        db.execute(f"CREATE TABLE t (n BIGINT, v FLOAT[{DIMENSION}])")
        return db.execute(f"INSERT INTO t FROM {source}").fetchone()[0]

    return Work(load, prepare=bench.duckdb)


def load_rows(bench):
    vectors = rows_to_load(bench)
    table = arrow_table(vectors)

    def load(db):
        db.register("rows", table)
        db.execute(f"CREATE TABLE t (n BIGINT, v FLOAT[{DIMENSION}])")
        return db.execute("INSERT INTO t FROM rows").fetchone()[0]

    return {
        "corvane": Work(
            lambda db: store(db, vectors, ["float32"]).row_count(), prepare=lambda: empty_table(bench, ["float32"])
        ),
        "duckdb": Work(load, prepare=bench.duckdb),
    }


def load_parquet(bench):
    path = bench.directory() / "vectors.parquet"
    pq.write_table(arrow_table(rows_to_load(bench)).rename_columns(["n", "float32"]), path)

    def copy(db):
        db.execute(f"COPY t FROM '{path}' (FORMAT PARQUET)")
        return db.row_count()

    return {
        "corvane": Work(copy, prepare=lambda: empty_table(bench, ["float32"])),
        "duckdb": duckdb_load(bench, f"'{path}'"),
    }


def load_codes(bench):
    vectors = rows_to_load(bench)

    def contender(codec):
        return Work(lambda db: store(db, vectors, [codec]).row_count(), prepare=lambda: empty_table(bench, [codec]))

    return {"corvane": contender("turboquant4"), "float32": contender("float32")}


LINES = [
    Line("ORDER BY cosine_distance LIMIT 10", nearest_by_cosine, bar=1.1),
    Line("the same where a WHERE keeps a tenth", nearest_of_a_tenth, bar=0.1),
    Line("the same on float16", nearest_of_codes("float16", faiss.ScalarQuantizer.QT_fp16, np.float16), bar=1.0),
    Line("the same on int8", nearest_of_codes("int8", faiss.ScalarQuantizer.QT_8bit, np.int8), bar=1.0),
    Line("the same on turboquant4", nearest_of_codes("turboquant4", faiss.ScalarQuantizer.QT_4bit), bar=0.25),
    Line("the same on bit1", nearest_of_codes("bit1", faiss.ScalarQuantizer.QT_4bit), bar=0.25),
    Line("32 queries at once by DOT", many_queries, bar=1.0),
    Line("100 queries, one by one, over 10,000 vectors of 384", small_table, bar=0.7),
    Line("100,000 vectors by store_columnar", load_rows, bar=0.2),
    Line("100,000 vectors by COPY from Parquet", load_parquet, bar=0.2),
    Line("store_columnar into turboquant4, beside float32", load_codes, bar=1.5),
]
