"""Queries whose time depends on their plan: joins in any order, subqueries, few rows beside many, rows by an index."""

import random as shuffling
from types import SimpleNamespace

import pyarrow as pa
from harness import Line, Work, arrow


def make_orders(bench):
    """Six million items of 200,000 orders with two dimensions and, apart from them, 30,000 rows that some of them match."""
    random = bench.random()
    items, orders, few = bench.size(6_000_000), bench.size(200_000), bench.size(30_000)
    tables = {
        "items": pa.table(
            {
                "k": random.integers(orders, size=items),
                "supplier": random.integers(1000, size=items),
                "price": random.integers(100_000, size=items),
                "day": random.integers(1000, size=items),
            }
        ),
        "suppliers": pa.table({"supplier": range(1000), "region": [supplier % 30 for supplier in range(1000)]}),
        "days": pa.table({"day": range(1000), "month": [day // 31 for day in range(1000)]}),
        "few": pa.table(
            {
                "k": random.integers(2 * orders, size=few),
                "supplier": random.integers(1000, size=few),
                "kind": random.integers(10, size=few),
            }
        ),
    }
    return SimpleNamespace(corvane=bench.corvane(**tables), duckdb=bench.duckdb(**tables))


def make_visits(bench):
    """200,000 visits to 1,000 cities, 5,000 spans of time, and 10,000 readings of a meter."""
    random = bench.random()
    visits, spans, readings = bench.size(200_000), bench.size(5000), bench.size(10_000)
    begins = random.integers(1_000_000, size=spans)
    tables = {
        "visits": pa.table(
            {
                "moment": random.integers(1_000_000, size=visits),
                "city": [f"city {city}" for city in random.integers(1000, size=visits)],
            }
        ),
        "cities": pa.table({"name": [f"city {city}" for city in range(1000)], "size": random.integers(10, size=1000)}),
        "spans": pa.table({"low": begins, "high": begins + random.integers(1000, size=spans)}),
        "readings": pa.table({"moment": random.permutation(readings), "value": random.integers(1000, size=readings)}),
    }
    return SimpleNamespace(corvane=bench.corvane(**tables), duckdb=bench.duckdb(**tables))


def query_over(name, make_tables):
    def query(sql):
        def contenders(bench):
            tables = bench.shared(name, make_tables)
            theirs = sql.replace("LEFT SEMI", "SEMI").replace("LEFT ANTI", "ANTI")
            return {
                "corvane": lambda: arrow(tables.corvane, sql),
                "duckdb": lambda: tables.duckdb.sql(theirs).to_arrow_table(),
            }

        return contenders

    return query


order_query = query_over("orders", make_orders)
visit_query = query_over("visits", make_visits)


def chain_of_tables(bench):
    """Written as it comes, the query passes through products of many tables."""
    count = 64
    tables = {
        f"t{number}": pa.table({"a": range(10), "b": [key * 3 % 10 for key in range(10)], "x": [number] * 10})
        for number in range(count)
    }
    links = [f"t{number}.b = t{number + 1}.a" for number in range(count - 1)] + ["t0.a = 3"]
    names = list(tables)
    shuffling.Random(1).shuffle(names)
    shuffling.Random(2).shuffle(links)
    sql = f"SELECT t0.x, t{count - 1}.b FROM {', '.join(names)} WHERE {' AND '.join(links)}"
    corvane, duckdb = bench.corvane(**tables), bench.duckdb(**tables)
    return {"corvane": lambda: arrow(corvane, sql), "duckdb": lambda: duckdb.sql(sql).to_arrow_table()}


def delete_by_index(bench):
    """The peer is the same deletion by `_id`."""
    rows = bench.size(1_000_000)
    order = bench.random().permutation(rows)
    database = bench.corvane(t=pa.table({"k": order, "n": range(rows)}))
    database.execute("CREATE INDEX by_k ON t (k) USING BTREE")
    ids = iter(range(1, rows - 3, 3))

    def deletion(column, value_of):
        def prepare():
            first = next(ids)
            return ", ".join(str(value_of(id)) for id in range(first, first + 3))

        def run(values):
            return database.execute(f"DELETE FROM t WHERE {column} IN ({values})")["rows"]

        return Work(run, prepare)

    return {"corvane": deletion("k", lambda id: order[id - 1]), "by _id": deletion("_id", lambda id: id)}


EXISTS = "EXISTS (SELECT 1 FROM items WHERE items.k = few.k AND items.supplier <> few.supplier)"

LINES = [
    Line("64 joined tables of 10 rows, shuffled", chain_of_tables, bar=1.0),
    Line(
        "EXISTS before a selective condition", order_query(f"SELECT COUNT(*) FROM few WHERE {EXISTS} AND kind = 3"), 1.0
    ),
    Line(
        "EXISTS behind a selective condition", order_query(f"SELECT COUNT(*) FROM few WHERE kind = 3 AND {EXISTS}"), 1.0
    ),
    Line(
        "the cheapest item of each of 30,000 rows, by ORDER BY and LIMIT",
        order_query(
            "SELECT SUM(p) FROM (SELECT (SELECT price FROM items WHERE items.k = few.k ORDER BY price LIMIT 1) AS p FROM few) x"
        ),
        bar=1.0,
    ),
    Line(
        "30,000 rows SEMI joined to 6 M",
        order_query("SELECT COUNT(*) FROM few LEFT SEMI JOIN items ON few.k = items.k"),
        1.0,
    ),
    Line(
        "30,000 rows ANTI joined to 6 M",
        order_query("SELECT COUNT(*) FROM few LEFT ANTI JOIN items ON few.k = items.k"),
        1.0,
    ),
    Line(
        "30,000 rows LEFT joined to 6 M",
        order_query("SELECT COUNT(*) FROM few LEFT JOIN items ON few.k = items.k"),
        1.0,
    ),
    Line(
        "the pairs of a self-join on 200,000 values, counted",
        order_query("SELECT COUNT(*) FROM items a JOIN items b ON a.k = b.k"),
        bar=0.1,
    ),
    Line(
        "totals of 6 M rows by two dimensions",
        order_query(
            "SELECT region, month, SUM(price) AS p FROM items JOIN suppliers ON items.supplier = suppliers.supplier "
            "JOIN days ON items.day = days.day GROUP BY region, month"
        ),
        bar=1.0,
    ),
    Line(
        "200,000 moments in 5,000 spans, by BETWEEN",
        visit_query("SELECT COUNT(*), SUM(moment) FROM visits, spans WHERE moment BETWEEN low AND high"),
        1.0,
    ),
    Line(
        "the reading before each of 10,000, by ORDER BY and LIMIT",
        visit_query(
            "SELECT SUM(v) FROM (SELECT (SELECT p.value FROM readings p WHERE p.moment < readings.moment "
            "ORDER BY p.moment DESC LIMIT 1) AS v FROM readings) x"
        ),
        bar=0.1,
    ),
    Line(
        "a total of each of 30,000 rows and 6 M, with a column of theirs",
        order_query(
            "SELECT SUM(p) FROM (SELECT (SELECT SUM(items.price * few.kind) FROM items WHERE items.k = few.k) AS p FROM few) x"
        ),
        1.0,
    ),
    Line(
        "EXISTS by a text, over 1,000 rows",
        visit_query(
            "SELECT COUNT(*) FROM visits WHERE EXISTS (SELECT 1 FROM cities WHERE cities.name = visits.city AND size > 5)"
        ),
        1.0,
    ),
    Line("DELETE of three rows by an index, beside the same by _id", delete_by_index, bar=1.2, rounds=20),
]
