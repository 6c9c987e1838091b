"""Small random queries that SQLite understands too: both engines must give the same rows."""

import random
import sqlite3
from collections import Counter

import pytest
from support import TABLE_STATES, arrow, rows, seeds, without_rewrites

TABLES = {"p": 14, "q": 9, "r": 5, "empty": 0}
TEXTS = ["''", "'a'", "'ab'", "'B'"]
CUMULATIVE = "BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW"
GUARD = "{guard}"  # stands at the end of every WHERE


class Generator:
    """Every table and every query has the same columns: integers k and n, a float x, a text s, and in tables a
    unique `id`. Floats are multiples of 0.25, so that no sum depends on its order."""

    def __init__(self, seed):
        self.random = random.Random(seed)
        self.aliases = 0
        self.outer = []  # what a query in FROM sees of those around it

    def one_of(self, *choices):
        """A choice that is a function is called only when it is taken."""
        choice = self.random.choice(choices)
        return choice() if callable(choice) else choice

    def chance(self, share):
        return self.random.random() < share

    def table_rows(self, count):
        for row in range(count):
            cells = (
                self.random.randrange(4),
                self.random.randrange(-3, 7),
                self.random.randrange(12) / 4,
                self.one_of(*TEXTS),
            )
            yield f"({row}, {', '.join('NULL' if self.chance(0.2) else str(cell) for cell in cells)})"

    def alias(self):
        self.aliases += 1
        return f"t{self.aliases}"

    def column(self, sources, name):
        return f"{self.one_of(*sources)}.{name}"

    def integer(self, sources):
        def column():
            return self.column(sources, self.one_of("k", "n"))

        return self.one_of(
            column,
            column,
            column,
            lambda: f"({column()} {self.one_of('+', '-', '*')} {self.one_of(column, 2)})",
            lambda: f"COALESCE({column()}, 1)",
            lambda: f"CASE WHEN {self.comparison(sources)} THEN {column()} END",
        )

    def comparison(self, sources):
        operator = self.one_of("=", "<>", "<", "<=", ">", ">=")
        no = self.one_of("", "NOT ")
        return self.one_of(
            lambda: f"{self.integer(sources)} {operator} {self.one_of(1, 2, 1.5, lambda: self.integer(sources))}",
            lambda: f"{self.column(sources, 'x')} {operator} {self.column(sources, 'n')}",
            lambda: f"{self.column(sources, 's')} {operator} {self.one_of(*TEXTS, self.column(sources, 's'))}",
            lambda: f"{self.column(sources, self.one_of(*'knxs'))} IS {no}NULL",
            lambda: f"{self.column(sources, 'n')} {no}BETWEEN {self.column(sources, 'k')} AND 4",
            lambda: f"{self.column(sources, 'k')} {no}IN (0, 2)",
        )

    def condition(self, sources, depth):
        if depth > 0 and self.chance(0.2):
            return self.subquery_condition(sources, depth - 1)
        return self.one_of(
            lambda: self.comparison(sources),
            lambda: self.comparison(sources),
            lambda: f"{self.column(sources, 'k')} = {self.column(sources, self.one_of('k', 'n', 'x'))}",
            lambda: f"({self.condition(sources, depth)} {self.one_of('AND', 'OR', 'OR')} {self.comparison(sources)})",
            lambda: f"NOT ({self.comparison(sources)})",
        )

    def subquery_rows(self, outer, depth):
        before, self.outer = self.outer, self.one_of([], outer)
        source, name = self.source(depth)
        sources = [name]
        if self.chance(0.3):
            other, beside = self.source(depth)
            sources.append(beside)
            on = f"{name}.k = {beside}.{self.one_of('k', 'n')} AND {self.comparison([*sources, *outer])}"
            source += f" {self.one_of('JOIN', 'LEFT JOIN', 'FULL JOIN')} {other} ON {on}"
        self.outer = before
        link = f"{self.column(sources, 'k')} = {self.column(outer, 'k')}"
        where = self.one_of(link, f"{link} AND {self.condition([*sources, *outer], depth)}", self.comparison(sources))
        return f"FROM {source} WHERE {where}", name

    def scalar_subquery(self, outer, depth):
        body, name = self.subquery_rows(outer, depth)
        value = self.one_of(
            f"{self.one_of('COUNT', 'SUM', 'MIN')}({name}.n)",
            f"COALESCE({self.column(outer, 'n')}, MAX({name}.n))",
            lambda: (
                f"MAX(CASE WHEN {self.comparison([name, *outer])} THEN {name}.n ELSE {self.column(outer, 'k')} END)"
            ),
        )
        return f"(SELECT {value} {body})"

    def ordered_texts(self, outer, depth):
        body, name = self.subquery_rows(outer, depth)
        page = self.one_of("", " LIMIT 3", " LIMIT 4 OFFSET 1")
        part = f"SELECT 1 AS one, {name}.s {body} ORDER BY {name}.s {self.direction()}{page}"
        return f"(SELECT COALESCE(GROUP_CONCAT(part.s, ','), '') FROM ({part}) part GROUP BY part.one)"

    def subquery_condition(self, outer, depth):
        body, name = self.subquery_rows(outer, depth)
        no, n = self.one_of("", "NOT "), self.column(outer, "n")
        offset = f"LIMIT 9 OFFSET {self.one_of(0, 1, 2)}"
        return self.one_of(
            f"{no}EXISTS (SELECT 1 {body})",
            f"{no}EXISTS (SELECT {name}.s {body} {self.one_of('', f'GROUP BY {name}.s')} {offset})",
            f"{no}EXISTS (SELECT {name}.n AS m {body} GROUP BY {name}.n HAVING {self.one_of('COUNT(*) > 1', 'm > 2')})",
            f"({n} IS NOT NULL AND {n} {no}IN (SELECT COALESCE({name}.n, 3) {body}))",
            f"{n} IN (SELECT {name}.n {body} ORDER BY {name}.n {self.direction()} {offset})",
            lambda: f"{n} < {self.scalar_subquery(outer, depth)}",
        )

    def source(self, depth):
        name = self.alias()
        if depth > 0 and self.chance(0.3):
            return f"({self.query(depth - 1)}) {name}", name
        return f"{self.one_of(*self.named)} {name}", name

    def joined_rows(self, depth):
        text, first = self.source(depth)
        sources = [first]
        for _ in range(self.one_of(0, 0, 1, 1, 2)):
            source, name = self.source(depth)
            kind = self.one_of("JOIN", "LEFT JOIN", "RIGHT JOIN", "FULL JOIN", "CROSS JOIN")
            key = self.one_of(
                [self.column(sources, "k"), f"{name}.{self.one_of('k', 'x')}"],
                [self.column(sources, "s"), f"{name}.s"],
                [self.integer(sources), self.integer([name])],
            )
            self.random.shuffle(key)
            sources.append(name)
            key, other = " = ".join(key), self.condition(sources, 0)
            text += f" {kind} {source}"
            text += "" if kind == "CROSS JOIN" else f" ON {self.one_of(key, key, f'{key} AND {other}', other)}"
        seen = [*sources, *self.outer]
        conditions = [self.condition(seen, depth) for _ in range(self.one_of(0, 1, 1, 2))]
        return f"FROM {text} WHERE {' AND '.join(conditions or ['1 = 1'])}{GUARD}", sources

    def plain_select(self, depth):
        body, sources = self.joined_rows(depth)
        n = self.scalar_subquery(sources, depth - 1) if depth > 0 and self.chance(0.2) else self.integer(sources)
        s = self.ordered_texts(sources, depth - 1) if depth > 0 and self.chance(0.2) else self.column(sources, "s")
        return [self.integer(sources), n, self.column(sources, "x"), s], body

    def grouped_select(self, depth):
        body, sources = self.joined_rows(depth)

        def aggregate():
            value = self.one_of(
                lambda: self.integer(sources), lambda: f"CASE WHEN {self.comparison(sources)} THEN 1 ELSE 0 END"
            )
            return self.one_of(
                "COUNT(*)", f"COUNT(DISTINCT {value})", *(f"{name}({value})" for name in ("COUNT", "SUM", "MIN", "MAX"))
            )

        k, s = self.column(sources, "k"), self.column(sources, "s")
        k = self.one_of(k, f"ABS({k} - 2)")
        keys = self.one_of([], [k], [s], [k, s])
        n = self.one_of(
            aggregate, aggregate, lambda: f"{aggregate()} + {aggregate()}", "RANK() OVER (ORDER BY COUNT(*))"
        )
        body += f" GROUP BY {', '.join(keys)}" if keys else ""
        body += f" HAVING {aggregate()} > 1" if self.chance(0.3) else ""
        return [
            k if k in keys else aggregate(),
            n,
            f"SUM({self.column(sources, 'x')})",
            s if s in keys else f"MAX({s})",
        ], body

    def window_select(self, depth):
        name = self.alias()

        def window(column):
            partition = self.one_of("", f"PARTITION BY {name}.k", f"PARTITION BY {name}.s, {name}.k")
            order = f"{partition} ORDER BY {self.one_of(self.integer([name]), f'{name}.s')} {self.direction()}"
            aggregate = f"{self.one_of('MIN', 'MAX', 'MAX' if column == 's' else 'SUM')}({name}.{column})"
            value = self.one_of(
                f"FIRST_VALUE({name}.{column})", f"LAST_VALUE({name}.{column})", f"NTH_VALUE({name}.{column}, 2)"
            )
            ranks = [
                f"{call} OVER ({order} RANGE {CUMULATIVE})" for call in ("RANK()", "DENSE_RANK()", f"COUNT({name}.s)")
            ]
            return self.one_of(
                f"{aggregate} OVER ({partition})",
                f"{aggregate} OVER ({order} RANGE {CUMULATIVE})",
                f"{self.one_of(aggregate, value)} OVER ({order}, {name}.id ROWS {CUMULATIVE})",
                f"{self.one_of('LAG', 'LEAD')}({name}.{column}, {self.one_of(1, 2)}) OVER ({order}, {name}.id)",
                *([*ranks, f"ROW_NUMBER() OVER ({order}, {name}.id)"] if column == "n" else []),
            )

        body = f"FROM {self.one_of(*TABLES)} {name} WHERE {self.one_of('1 = 1', self.condition([name], depth))}{GUARD}"
        return [f"{name}.k", window("n"), window("x"), window("s")], body

    def first_rows_select(self, depth):
        name, place = self.alias(), self.alias()
        order = (
            f"PARTITION BY {name}.{self.one_of(*'knxs')} ORDER BY {self.integer([name])} {self.direction()}, {name}.id"
        )
        numbered = f"SELECT *, ROW_NUMBER() OVER ({order}) AS place FROM {self.one_of(*TABLES)} {name}"
        body = f"FROM ({numbered}) {place} WHERE {place}.place {self.one_of('<= 2', '= 1', '< 4')}{GUARD}"
        return [f"{place}.{column}" for column in "knxs"], body

    def direction(self):
        return f"{self.one_of('ASC', 'DESC')} NULLS {self.one_of('FIRST', 'LAST')}"

    def select(self, depth):
        items, body = self.random.choice(
            [
                *[self.plain_select, self.grouped_select, self.window_select] * 2,
                self.plain_select,
                self.first_rows_select,
            ]
        )(depth)
        named = ", ".join(f"{item} AS {name}" for item, name in zip(items, "knxs", strict=True))
        return f"SELECT {'DISTINCT ' if self.chance(0.15) else ''}{named} {body}"

    def total_order(self):
        keys = [self.one_of(name, position) for position, name in enumerate("knxs", 1)]
        self.random.shuffle(keys)
        page = self.one_of("", " LIMIT 3", " LIMIT 5 OFFSET 2")
        return f" ORDER BY {', '.join(f'{key} {self.direction()}' for key in keys)}{page}"

    def query(self, depth):
        text = self.select(depth)
        while self.chance(0.2):
            text += f" {self.one_of('UNION', 'UNION ALL', 'INTERSECT', 'EXCEPT')} {self.select(depth)}"
        self.ordered = self.chance(0.3)
        return text + (self.total_order() if self.ordered else "")

    def statement(self):
        self.named = ["p", "p", "q", "q", "r", *TABLES, "v"]
        entries = []
        for name in ["c", "d"][: self.one_of(0, 0, 0, 1, 2)]:
            entries.append(f"{name} AS ({self.query(1)})")
            self.named += [name] * 5
        return (f"WITH {', '.join(entries)} " if entries else "") + self.query(2)


def open_both(db, generator, scale=1):
    peer = sqlite3.connect(":memory:")
    peer.set_progress_handler(lambda: 1, 2_000_000)  # steps that a query may take, about 50 ms
    statements = []
    for name, count in TABLES.items():
        statements.append(f"CREATE TABLE {name} (id BIGINT, k BIGINT, n BIGINT, x DOUBLE, s TEXT)")
        if count:
            statements.append(f"INSERT INTO {name} VALUES {', '.join(generator.table_rows(scale * count))}")
    statements.append("CREATE VIEW v AS SELECT n AS k, k + 1 AS n, x, s FROM p WHERE id > 3")
    for sql in statements:
        db.execute(sql)
        peer.execute(sql)
    return peer


@pytest.mark.skipif(sqlite3.sqlite_version_info < (3, 39), reason="SQLite has no RIGHT and FULL joins")
@pytest.mark.parametrize("seed", seeds(9))
def test_random_queries(tmp_path, seed):
    generator, state = Generator(seed), TABLE_STATES[seed % len(TABLE_STATES)]
    db = state.open(tmp_path)
    peer = open_both(db, generator, scale=1 if seed % 4 else 10)
    state.settle(tmp_path)
    for _ in range(300):
        template = generator.statement()
        sql = template.replace(GUARD, "")
        try:
            expected = peer.execute(sql).fetchall()
        except sqlite3.OperationalError as error:
            # Of its own rewriting of some RIGHT joins, and after those steps.
            assert "references tables to its right" in str(error) or "interrupted" in str(error)
            continue
        comparable = list if generator.ordered else Counter
        assert comparable(rows(db, sql)) == comparable(expected), sql
        with without_rewrites():
            assert comparable(rows(db, sql)) == comparable(expected), f"as it is written: {sql}"
        assert arrow(db, template.replace(GUARD, " AND 1 = 0")).schema == arrow(db, sql).schema, sql
    db.close()


@pytest.mark.parametrize("seed", seeds(2))
def test_semi_and_anti_joins_are_exists(db, seed):
    generator = Generator(seed)
    peer = open_both(db, generator)
    for _ in range(100):
        left, right = generator.one_of(*TABLES), generator.one_of(*TABLES)
        on = generator.one_of("", "a.k = b.k AND ") + generator.condition(["a", "b"], 0)
        where = generator.condition(["a"], 0)
        for kind, test in (("SEMI", "EXISTS"), ("ANTI", "NOT EXISTS")):
            sql = f"SELECT id FROM {left} a LEFT {kind} JOIN {right} b ON {on} WHERE {where}"
            same = f"SELECT id FROM {left} a WHERE {test} (SELECT 1 FROM {right} b WHERE {on}) AND {where} ORDER BY id"
            assert rows(db, sql) == list(peer.execute(same)), sql
