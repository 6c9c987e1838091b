"""Conditions, CASE, functions and subqueries, each engine from its own saved file."""

import numpy as np
import pyarrow as pa
from harness import Line, arrow

WORDS = ["alpha", "beta", "gamma", "delta", "epsilon", "zeta", "eta", "theta"]


def both(bench, **tables):
    return bench.corvane(**tables), bench.duckdb(**tables)


def facts(bench):
    count, inner, random = bench.size(10_000_000), bench.size(1_000_000), bench.random()
    outer = {
        "a": random.integers(0, 100, count),
        "b": random.integers(0, 1000, count),
        "c": random.integers(0, 1000, count),
        "s": pa.array(WORDS).take(random.integers(0, len(WORDS), count)),
    }
    details = {"k": random.integers(500, 1500, inner), "v": random.integers(0, 100, inner)}
    return both(bench, t=pa.table(outer), u=pa.table(details))


def notes(bench):
    words = np.take(WORDS, bench.random().integers(0, len(WORDS), bench.size(3_000_000)))
    return both(bench, t=pa.table({"s": [f"customer {n} order {word} shipped" for n, word in enumerate(words)]}))


def documents(bench):
    texts = [
        f'{{"id": {n}, "tags": ["a", "b"], "user": {{"age": {n % 90}, "name": "user{n}"}}, "ok": true}}'
        for n in range(bench.size(1_000_000))
    ]
    return both(bench, t=pa.table({"j": texts}))


def query(data, sql, peer_sql=None):
    def contenders(bench):
        corvane, duckdb = bench.shared(data.__name__, data)
        return {"corvane": lambda: arrow(corvane, sql), "duckdb": lambda: duckdb.sql(peer_sql or sql).to_arrow_table()}

    return contenders


def count_where(data, condition):
    return query(data, f"SELECT COUNT(*) FROM t WHERE {condition}")


# Over 3 million different texts.
TEXT_FUNCTIONS = {
    "LENGTH": "SUM(LENGTH(s))",
    "SUBSTR": "MAX(SUBSTR(s, 10, 6))",
    "UPPER": "MAX(UPPER(s))",
    "REPLACE": "MAX(REPLACE(s, 'order', 'x'))",
    "CONCAT": "MAX(CONCAT(s, '-', s))",
    "REGEXP_EXTRACT": "MAX(REGEXP_EXTRACT(s, 'order ([a-z]+)', 1))",
}


def four_members(form):
    calls = [form.format(path) for path in ["id", "ok", "user.age", "user.name"]]
    return f"SELECT {', '.join(f'{call} AS c{number}' for number, call in enumerate(calls))} FROM t"


LINES = [
    *(
        Line(f"{name} of texts", query(notes, f"SELECT {call} FROM t"), bar=1.0)
        for name, call in TEXT_FUNCTIONS.items()
    ),
    Line("COUNT where a * 2 + b > 900 AND c < 500", count_where(facts, "a * 2 + b > 900 AND c < 500"), bar=1.2),
    Line("LIKE over 8 different texts", count_where(facts, "s LIKE '%eta%'"), bar=1.0),
    Line("UPPER(s) = 'BETA' over 8 different texts", count_where(facts, "UPPER(s) = 'BETA'"), bar=1.0),
    Line("LIKE over 3 million different texts", count_where(notes, "s LIKE '%9 order beta%'"), bar=0.5),
    Line("SUM of a CASE", query(facts, "SELECT SUM(CASE WHEN a > 90 THEN b ELSE 0 END) FROM t"), bar=2 / 3),
    Line(
        "JSON_EXTRACT from a million documents",
        query(
            documents,
            "SELECT JSON_EXTRACT(j, '$.user.name') FROM t",
            "SELECT json_extract_string(j, '$.user.name') FROM t",
        ),
        bar=1.0,
    ),
    Line(
        "four members of a million JSON documents",
        query(documents, four_members("GET_JSON_OBJECT(j, '$.{}')"), four_members("j->>'$.{}'")),
        bar=0.6,
    ),
    Line("correlated EXISTS", count_where(facts, "EXISTS (SELECT 1 FROM u WHERE u.k = t.c)"), bar=1.0),
    Line("correlated AVG", count_where(facts, "a > (SELECT AVG(v) FROM u WHERE u.k = t.c)"), bar=1.2),
]
