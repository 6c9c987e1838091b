"""Groups, joins, windows and sorts over ten million rows, and the smallest query."""

from types import SimpleNamespace

import numpy as np
import polars as pl
import pyarrow as pa
from harness import Line, arrow

KINDS = ["books", "clothes", "electronics", "food", "garden", "music", "sports", "toys"]


def make_shop(bench):
    random = bench.random()
    rows, customers, visitors = bench.size(10_000_000), bench.size(1_000_000), bench.size(100_000)

    def texts(values, count):
        return pa.array(values).take(random.integers(len(values), size=count))

    tables = {
        "sales": pa.table(
            {
                "kind": texts(KINDS, rows),
                "customer": random.integers(customers, size=rows),
                "visitor": texts([f"visitor_{number}" for number in range(visitors)], rows),
                "price": np.round(random.random(rows) * 1000, 2),
                "quantity": random.integers(1, 100, size=rows),
            }
        ),
        "customers": pa.table(
            {
                "id": random.permutation(customers),
                "region": texts([f"region {number}" for number in range(100)], customers),
            }
        ),
    }
    frames = {name: pl.from_arrow(table).lazy() for name, table in tables.items()}
    return SimpleNamespace(corvane=bench.corvane(**tables), duckdb=bench.duckdb(**tables), **frames)


def shop_query(sql, in_polars):
    def contenders(bench):
        shop = bench.shared("shop", make_shop)
        return {
            "corvane": lambda: arrow(shop.corvane, sql),
            "duckdb": lambda: shop.duckdb.sql(sql).to_arrow_table(),
            "polars": lambda: in_polars(shop).collect(),
        }

    return contenders


def count_and_sum(frame, key):
    return frame.group_by(key).agg(pl.len(), pl.col("price").sum())


def page(bench):
    offset = bench.size(500_000)
    return shop_query(
        f"SELECT price, quantity FROM sales ORDER BY price, quantity LIMIT 10 OFFSET {offset}",
        lambda shop: shop.sales.select("price", "quantity").sort("price", "quantity").slice(offset, 10),
    )(bench)


def point_queries(bench):
    count, random = bench.size(100_000), bench.random()
    table = pa.table({"a": random.integers(1_000_000, size=count), "s": [f"text {number}" for number in range(count)]})
    corvane, sqlite = bench.corvane(t=table), bench.sqlite(t=table)
    ids = random.permutation(count) + 1
    ours = [f"SELECT a, s FROM t WHERE _id = {id}" for id in ids]
    theirs = [f"SELECT a, s FROM t WHERE rowid = {id}" for id in ids]
    # Each answer is dropped at once: kept, a hundred thousand of them would time Python's garbage collector.
    return {
        "corvane": lambda: sum(corvane.execute(sql)["columns_dict"]["a"][0] for sql in ours),
        "sqlite": lambda: sum(sqlite.execute(sql).fetchall()[0][0] for sql in theirs),
    }


LINES = [
    Line(
        "COUNT and SUM by a text with 8 values",
        shop_query(
            "SELECT kind, COUNT(*), SUM(price) FROM sales GROUP BY kind", lambda shop: count_and_sum(shop.sales, "kind")
        ),
        bar=1.0,
    ),
    Line(
        "COUNT and SUM by an integer with 1 million values",
        shop_query(
            "SELECT customer, COUNT(*), SUM(price) FROM sales GROUP BY customer",
            lambda shop: count_and_sum(shop.sales, "customer"),
        ),
        bar=1.0,
    ),
    Line(
        "COUNT(DISTINCT) of a text with 100,000 values",
        shop_query(
            "SELECT COUNT(DISTINCT visitor) FROM sales", lambda shop: shop.sales.select(pl.col("visitor").n_unique())
        ),
        bar=0.5,
    ),
    Line(
        "join to 1 million rows, COUNT and SUM by a text of theirs",
        shop_query(
            "SELECT c.region, COUNT(*), SUM(s.price) FROM sales s JOIN customers c ON s.customer = c.id "
            "GROUP BY c.region",
            lambda shop: count_and_sum(shop.sales.join(shop.customers, left_on="customer", right_on="id"), "region"),
        ),
        bar=1.0,
    ),
    Line(
        "ROW_NUMBER over 1 million partitions, ordered by a float",
        # Rows that tie have the same price, so the sum is the same in whatever order they are numbered.
        shop_query(
            "SELECT SUM(n * price) FROM "
            "(SELECT price, ROW_NUMBER() OVER (PARTITION BY customer ORDER BY price) AS n FROM sales) numbered",
            lambda shop: shop.sales.select((pl.col("price").rank("ordinal").over("customer") * pl.col("price")).sum()),
        ),
        bar=1.0,
        rounds=3,
    ),
    Line("ORDER BY a float and an integer, LIMIT 10 OFFSET 500,000", page, bar=0.5),
    Line("SELECT by _id, a new text each time", point_queries, bar=1.0),
]
