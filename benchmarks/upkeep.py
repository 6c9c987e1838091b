"""What a database repeats that stays in use for long: edits, a queue, and tables that come and go."""

import itertools

from harness import Line, Work, arrow

CREATE = """CREATE TABLE queue (n BIGINT, s TEXT)
CREATE TABLE notes (n BIGINT PRIMARY KEY, s TEXT)
INSERT INTO notes VALUES (1, 'a'), (2, 'b')"""
DOCUMENTS = {
    "corvane": "CREATE TABLE documents (n BIGINT, s TEXT)\nCREATE FTS INDEX ON documents (s)",
    "sqlite": "CREATE VIRTUAL TABLE documents USING fts5(n UNINDEXED, s)",
}
SUMMARY = "SELECT (SELECT COUNT(*) FROM queue), (SELECT COUNT(s) FROM queue), (SELECT COUNT(*) FROM documents)"


def repeated(statements_of_round, tables=0):
    """Each round goes on where the last one ended, in a database that has lived for some rounds."""

    def contenders(bench):
        def work(db, engine, answer):
            for statement in [*CREATE.splitlines(), *DOCUMENTS[engine].splitlines()]:
                db.execute(statement)
            for n in range(20):
                db.execute(f"INSERT INTO documents VALUES ({n}, 'new')")
            for number in range(tables):
                db.execute(f"CREATE TABLE t{number} (n BIGINT)")
            rounds = itertools.count()

            def run():
                for statement in statements_of_round(bench, next(rounds)):
                    db.execute(statement)

            for _ in range(3):
                run()
            return Work(run, answer=lambda _: answer())

        corvane, sqlite = bench.corvane(), bench.sqlite()
        return {
            "corvane": work(corvane, "corvane", lambda: [c[0].as_py() for c in arrow(corvane, SUMMARY).columns]),
            "sqlite": work(sqlite, "sqlite", lambda: list(sqlite.execute(SUMMARY).fetchone())),
        }

    return contenders


def queue(bench, round):
    for n in range(bench.size(500)):
        yield f"INSERT INTO queue VALUES ({n}, 'job')"
        yield f"DELETE FROM queue WHERE n = {n}"


def some_nulls(bench, round):
    for n in range(bench.size(500)):
        yield f"INSERT INTO queue VALUES ({n}, 'job'), ({n}, NULL)"


def edits(bench, round):
    for n in range(bench.size(300)):
        text = " ".join(f"word{n * k % 997}" for k in range(3000))
        yield f"UPDATE documents SET s = '{text}' WHERE n = {n % 20}"


def passing_tables(bench, round):
    for n in range(bench.size(100)):
        yield f"CREATE TABLE passing{n} (n BIGINT)"
        yield f"DROP TABLE passing{n}"
        yield "DELETE FROM notes WHERE n = 3"


def unknown_names(bench, round):
    for n in range(bench.size(5_000)):
        yield f"DROP TABLE IF EXISTS gone{round}_{n}"


LINES = [
    Line("A queue that is nearly empty", repeated(queue), bar=8),
    Line("INSERT of two rows, one with a NULL", repeated(some_nulls), bar=5),
    Line("Edits of long indexed documents", repeated(edits), bar=2),
    Line("CREATE, DROP and a DELETE among 500 tables", repeated(passing_tables, tables=500), bar=20),
    Line("DROP TABLE IF EXISTS of unknown names", repeated(unknown_names), bar=5),
]
