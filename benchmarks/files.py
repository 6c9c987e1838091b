"""Querying, importing and exporting CSV, JSON Lines and Parquet files."""

from dataclasses import dataclass
from pathlib import Path

import duckdb
import numpy as np
import polars as pl
import pyarrow as pa
import pyarrow.parquet as pq
from harness import Line, Work, arrow

GROUPS = "SELECT city, COUNT(*), SUM(qty) FROM '{}' GROUP BY city"
HALF = "SELECT SUM(price) FROM '{}' WHERE qty BETWEEN 100 AND 599"
TOTALS = "SELECT COUNT(*), SUM(id), SUM(qty), SUM(price), COUNT(DISTINCT city), SUM(LENGTH(address)) FROM {}"


@dataclass(frozen=True)
class Files:
    csv: Path
    json: Path
    parquet: Path


def make_files(bench) -> Files:
    count, random, directory = bench.size(5_000_000), bench.random(), bench.directory()
    frame = pl.DataFrame(
        {
            "id": np.arange(count),
            "qty": random.integers(0, 1000, count),
            "price": random.integers(0, 100_000, count) / 100,
            "city": random.integers(0, 100, count),
            "address": random.integers(0, 1_000_000, count),
        }
    ).with_columns(city=pl.format("city {}", "city"), address=pl.format("{}, Main Street, floor {}", "address", "qty"))
    files = Files(directory / "sales.csv", directory / "sales.jsonl", directory / "sales.parquet")
    frame.write_csv(files.csv)
    frame.head(bench.size(1_000_000)).write_ndjson(files.json)
    pq.write_table(frame.to_arrow(), files.parquet)
    return files


def query(sql, kind, in_polars):
    """`sql` has {} in place of the file's path, and `in_polars` makes the same query of a lazy frame."""

    def contenders(bench):
        path = getattr(bench.shared("files", make_files), kind)
        scan = {"csv": pl.scan_csv, "json": pl.scan_ndjson, "parquet": pl.scan_parquet}[kind]
        db, peer, text = bench.corvane(), duckdb.connect(), sql.format(path)
        return {
            "corvane": lambda: arrow(db, text),
            "duckdb": lambda: peer.sql(text).to_arrow_table(),
            "polars": lambda: in_polars(scan(path)).collect(),
        }

    return contenders


def by_city(frame):
    return frame.group_by("city").agg(pl.len(), pl.sum("qty"))


def count(frame):
    return frame.select(pl.len())


def prices_of_half(frame):
    return frame.filter(pl.col("qty").is_between(100, 599)).select(pl.sum("price"))


def rows_at_a_price(frame):
    return frame.filter(pl.col("price") == 123.45)


def count_lines(bench):
    """A file with one column, where a blank line is no row."""
    path = bench.directory() / "ids.csv"
    pl.DataFrame({"id": np.arange(bench.size(20_000_000))}).write_csv(path)
    db, peer, sql = bench.corvane(), duckdb.connect(), f"SELECT COUNT(*) FROM '{path}'"
    return {
        "corvane": lambda: arrow(db, sql),
        "duckdb": lambda: peer.sql(sql).to_arrow_table(),
        "polars": lambda: count(pl.scan_csv(path)).collect(),
    }


def copy_from(bench):
    path = bench.shared("files", make_files).csv

    def load(open_database, sql, drop, totals):
        """Each round begins without the table of the round before, and so gets its page cache."""
        opened = []

        def prepare():
            if opened:
                opened.pop().execute(drop)
            opened.append(open_database())
            return opened[0]

        return Work(lambda db: db.execute(sql), prepare, lambda _: totals(opened[0], TOTALS.format("sales")))

    return {
        "corvane": load(bench.corvane, f"COPY sales FROM '{path}'", "DROP TABLE sales", arrow),
        "duckdb": load(
            bench.duckdb,
            f"CREATE TABLE sales AS FROM '{path}'",
            "DROP TABLE sales; CHECKPOINT",
            lambda db, sql: db.sql(sql).to_arrow_table(),
        ),
    }


def copy_to(bench):
    path = bench.shared("files", make_files).csv
    db, peer, target = bench.corvane(), bench.duckdb(), bench.directory() / "out.csv"
    db.execute(f"COPY sales FROM '{path}'")
    peer.execute(f"CREATE TABLE sales AS FROM '{path}'; CHECKPOINT")

    def export(engine):
        return Work(
            lambda _: engine.execute(f"COPY sales TO '{target}'"),
            lambda: target.unlink(missing_ok=True),
            lambda _: duckdb.sql(TOTALS.format(f"'{target}'")).to_arrow_table(),
        )

    return {"corvane": export(db), "duckdb": export(peer)}


def nearest_lists(bench):
    """The vectors are lists of any length, as pandas writes them."""
    path, vectors = bench.directory() / "vectors.parquet", bench.random().random((bench.size(50_000), 256), "f4")
    pq.write_table(pa.table({"id": range(len(vectors)), "v": pa.array(list(vectors), pa.list_(pa.float32()))}), path)
    db, peer, query = bench.corvane(), duckdb.connect(), str([0.5] * 256)
    sql = f"SELECT id FROM '{path}' ORDER BY {{}} LIMIT 10"
    return {
        "corvane": lambda: arrow(db, sql.format(f"l2_distance(v, {query})")),
        "duckdb": lambda: peer.sql(sql.format(f"array_distance(v::FLOAT[256], {query}::FLOAT[256])")).to_arrow_table(),
    }


LINES = [
    Line("COUNT and SUM by a text with 100 values, from CSV", query(GROUPS, "csv", by_city), bar=1.2),
    Line("COUNT and SUM by a text with 100 values, from JSON Lines", query(GROUPS, "json", by_city), bar=1.5),
    Line("SUM under a range condition, from Parquet", query(HALF, "parquet", prices_of_half), bar=1.5),
    Line("SUM under a range condition, from CSV", query(HALF, "csv", prices_of_half), bar=1.0),
    Line("COUNT(*) from CSV", query("SELECT COUNT(*) FROM '{}'", "csv", count), bar=1.0),
    Line("COUNT(*) from CSV with one column", count_lines, bar=1.5),
    Line("COUNT(*) from JSON Lines", query("SELECT COUNT(*) FROM read_json('{}')", "json", count), bar=1.0),
    Line(
        "COUNT(*) under a condition, from JSON Lines",
        query(
            "SELECT COUNT(*) FROM read_json('{}') WHERE qty > 500",
            "json",
            lambda f: count(f.filter(pl.col("qty") > 500)),
        ),
        bar=1.0,
    ),
    Line(
        "COUNT(*) under a condition, from Parquet",
        query("SELECT COUNT(*) FROM '{}' WHERE qty > 500", "parquet", lambda f: count(f.filter(pl.col("qty") > 500))),
        bar=1.0,
    ),
    Line(
        "All columns of 50 rows, from Parquet",
        query("SELECT * FROM '{}' WHERE price = 123.45", "parquet", rows_at_a_price),
        bar=1.5,
    ),
    Line(
        "MIN and MAX, from Parquet",
        query("SELECT MIN(id), MAX(id) FROM '{}'", "parquet", lambda f: f.select(pl.min("id"), most=pl.max("id"))),
        bar=1.0,
    ),
    Line(
        "5 rows behind 4 million, from Parquet",
        query(
            "SELECT id, city FROM '{}' LIMIT 5 OFFSET 4000000",
            "parquet",
            lambda f: f.select("id", "city")[4_000_000:4_000_005],
        ),
        bar=4.0,
    ),
    Line("the nearest of 50,000 lists of floats, from Parquet", nearest_lists, bar=1.0),
    Line(
        "COUNT(DISTINCT) of two columns, from CSV",
        query(
            "SELECT COUNT(DISTINCT city), COUNT(DISTINCT qty) FROM '{}'",
            "csv",
            lambda frame: frame.select(pl.n_unique("city", "qty")),
        ),
        bar=1.0,
    ),
    Line("COPY FROM a CSV file into a new table", copy_from, bar=0.5),
    Line("COPY TO a CSV file", copy_to, bar=0.5),
]
