"""What a database that stays in use for long repeats: edits, a queue, and tables that come and go."""

import itertools

from harness import Line, Work

TABLES = "CREATE TABLE queue (n BIGINT, s TEXT); CREATE TABLE notes (n BIGINT PRIMARY KEY, s TEXT)"


def repeated(statements_of_round, tables=0):
    """Each round goes on where the last one ended, in a database that has lived for some rounds."""

    def contenders(bench):
        corvane, sqlite = bench.corvane(), bench.sqlite()
        setup = [*TABLES.split(";"), "INSERT INTO notes VALUES (1, 'a'), (2, 'b')"]
        setup += [f"CREATE TABLE t{number} (n BIGINT)" for number in range(tables)]

        def work(db):
            for statement in setup:
                db.execute(statement)
            rounds = itertools.count()

            def run():
                for statement in statements_of_round(bench, next(rounds)):
                    db.execute(statement)

            for _ in range(3):
                run()
            return Work(run, answer=lambda _: True)

        return {"corvane": work(corvane), "sqlite": work(sqlite)}

    return contenders


def queue(bench, round):
    for n in range(bench.size(500)):
        yield f"INSERT INTO queue VALUES ({n}, 'job')"
        yield f"DELETE FROM queue WHERE n = {n}"


def some_nulls(bench, round):
    for n in range(bench.size(500)):
        yield f"INSERT INTO queue VALUES ({n}, 'job'), ({n}, NULL)"


def tables_that_go(bench, round):
    for n in range(bench.size(100)):
        yield f"CREATE TABLE passing{n} (n BIGINT)"
        yield f"DROP TABLE passing{n}"
        yield "DELETE FROM notes WHERE n = 3"


def unknown_names(bench, round):
    for n in range(bench.size(5_000)):
        yield f"DROP TABLE IF EXISTS gone{round}_{n}"


LINES = [
    Line("A queue that is nearly empty", repeated(queue), bar=20),
    Line("INSERT of two rows, one with a NULL", repeated(some_nulls), bar=5),
    Line("CREATE, DROP and a DELETE among 500 tables", repeated(tables_that_go, tables=500), bar=20),
    Line("DROP TABLE IF EXISTS of unknown names", repeated(unknown_names), bar=3),
]
