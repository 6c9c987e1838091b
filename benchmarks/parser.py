"""From SQL text, and from the JSON of stored views, to syntax trees. The answer of each line is how many there were."""

import sqlite3
import subprocess
from pathlib import Path

import duckdb
from harness import Line, Work

PROGRAM = Path(__file__).parent.parent / "build" / "parse_texts"


def corvane(texts, *options):
    def run():
        done = subprocess.run(
            [PROGRAM, *options], input="\n".join(texts), stdout=subprocess.PIPE, text=True, check=True
        )
        seconds, trees = done.stdout.split()
        return float(seconds), int(trees)

    return Work(run, self_timed=True)


def sqlite(texts):
    explained = [f"EXPLAIN {text}" for text in texts]
    db = sqlite3.connect(":memory:", isolation_level=None, cached_statements=0)
    db.execute("CREATE TABLE t (a, b, c, d)")
    return lambda: sum(db.execute(text).description is not None for text in explained)


def make_selects(bench):
    return [
        f"SELECT a, b, COUNT(*) AS n, SUM(c * {number}) AS total FROM t"
        f" WHERE c > {number} AND b <> 'x{number}' AND d BETWEEN 1 AND {number}.5"
        f" GROUP BY a, b ORDER BY total DESC, a LIMIT {number + 1}"
        for number in range(bench.size(1000))
    ]


def selects(bench):
    texts = make_selects(bench)
    return {"corvane": corvane(texts), "sqlite": sqlite(texts)}


def long_insert(bench):
    rows = (f"({number}, 'name {number}', {number}.25, NULL)" for number in range(bench.size(100_000)))
    texts = [f"INSERT INTO t VALUES {', '.join(rows)}"]
    return {"corvane": corvane(texts), "sqlite": sqlite(texts)}


def long_filter(bench):
    pairs = (f"(a = {number} AND b = 'x{number}')" for number in range(bench.size(10_000)))
    text = f"SELECT a FROM t WHERE {' OR '.join(pairs)}"
    db = duckdb.connect()
    return {"corvane": corvane([text]), "duckdb": lambda: len(db.extract_statements(text))}


def selects_from_json(bench):
    texts = make_selects(bench)
    db = duckdb.connect()
    db.execute("CREATE TABLE trees AS SELECT json_serialize_sql(unnest(?::VARCHAR[])) AS tree", [texts])
    return {
        "corvane": corvane(texts, "--json"),
        "duckdb": lambda: db.execute("SELECT count(json_deserialize_sql(tree)) FROM trees").fetchone()[0],
    }


LINES = [
    Line("1,000 SELECTs with WHERE, GROUP BY and ORDER BY", selects, bar=1 / 3),
    Line("one INSERT of 100,000 rows", long_insert, bar=0.4),
    Line("one filter of 10,000 pairs joined by OR", long_filter, bar=0.1),
    Line("1,000 SELECTs from their JSON", selects_from_json, bar=0.5),
]
