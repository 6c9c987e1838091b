"""Runs every `*.test` file of this folder once for each state that a table can be in (`support.TABLE_STATES`).

The files have the sqllogictest form: records with empty lines between them, and comment lines that begin with `#`.

    statement ok                    the SQL on the following lines succeeds
    statement count 3               and reports that many rows
    statement error Divide by zero  it fails with a message that contains the rest of the line

    query [TYPES] [rowsort] [names]
    SELECT 1 AS a, 'x' AS b
    ----
    1 | x                           one line for each row; none for an empty answer

TYPES has a letter for each column: I integer, R float, T text, B boolean, D date, S timestamp, X binary, L list or
vector. With `rowsort` the order of rows is free. With `names` the first line holds the column names.
Values read NULL, true, false, 1.0 and 0.333333333333 (twelve digits), NaN, inf, (empty), 2024-01-15,
2024-01-15 10:00:00, x'00ff', [1.0, 2.5]; a line break or tab in a text reads \\n or \\t.

A line `skipif STATE` or `onlyif STATE` may stand before a record. In SQL, `__DIR__` is the database's directory.
"""

import math
import re
from dataclasses import dataclass, field
from pathlib import Path

import pyarrow as pa
import pytest
from support import arrow

TYPE_LETTERS = {
    "I": pa.types.is_integer,
    "R": pa.types.is_floating,
    "T": pa.types.is_string,
    "B": pa.types.is_boolean,
    "D": pa.types.is_date,
    "S": pa.types.is_timestamp,
    "X": lambda type: type in (pa.binary(), pa.large_binary()),
    "L": pa.types.is_nested,
}


@dataclass
class Record:
    line: int
    head: str = ""
    sql: list[str] = field(default_factory=list)
    expected: list[str] | None = None
    conditions: list[str] = field(default_factory=list)

    def runs_in(self, state):
        only = [condition for condition in self.conditions if condition.startswith("onlyif")]
        return f"skipif {state.name}" not in self.conditions and (not only or f"onlyif {state.name}" in only)


def read_records(path):
    record = None
    for number, line in enumerate([*path.read_text().split("\n"), ""], 1):
        if not line.strip():
            if record:
                yield record
            record = None
        elif record and record.expected is not None:
            record.expected.append(line.rstrip())
        elif not line.startswith("#"):
            record = record or Record(number)
            if not record.head and line.startswith(("skipif ", "onlyif ")):
                record.conditions.append(line.strip())
            elif not record.head:
                record.head = line.strip()
            elif line == "----":
                record.expected = []
            else:
                record.sql.append(line)


def show(value):
    match value:
        case None:
            return "NULL"
        case bool():
            return str(value).lower()
        case float():
            return "NaN" if math.isnan(value) else repr(float(f"{value:.12g}"))
        case str():
            return value.replace("\n", "\\n").replace("\t", "\\t") or "(empty)"
        case bytes():
            return f"x'{value.hex()}'"
        case list():
            return f"[{', '.join(map(show, value))}]"
    return str(value)


def check_query(db, sql, options, expected):
    table = arrow(db, sql)
    letters = "".join(
        next((letter for letter, fits in TYPE_LETTERS.items() if fits(type)), "?") for type in table.schema.types
    )
    for option in options:
        assert option in ("rowsort", "names", letters), f"the columns have the types {letters}"
    if "names" in options:
        names, *expected = expected
        assert " | ".join(table.column_names) == names, f"the columns are {' | '.join(table.column_names)}"
    columns = (column.to_pylist() for column in table.columns)
    lines = [" | ".join(map(show, row)).rstrip() for row in zip(*columns, strict=True)]
    order = sorted if "rowsort" in options else list
    assert order(lines) == order(expected), "\n".join(["expected:", *expected, "but got:", *lines[:50]])


def check(db, record, sql):
    match record.head.split(maxsplit=2):
        case ["query", *_]:
            check_query(db, sql, record.head.split()[1:], record.expected or [])
        case ["statement", "ok"]:
            db.execute(sql)
        case ["statement", "count", count]:
            answer = db.execute(sql)
            assert answer.get("rows") == [[int(count)]], f"the answer is {answer}"
        case ["statement", "error", message]:
            try:
                db.execute(sql)
            except RuntimeError as error:
                assert message in str(error), f"the message is: {error}"
            else:
                raise AssertionError("it succeeded")
        case _:
            raise AssertionError("no such kind of record")


@pytest.mark.parametrize("path", sorted(Path(__file__).parent.glob("*.test")), ids=lambda path: path.stem)
def test_cases(path, state, tmp_path):
    db = state.open(tmp_path)
    failures = []
    in_transaction = False
    records = [record for record in read_records(path) if record.runs_in(state)]
    last_insert = max((each.line for each in records if re.search("INSERT|COPY", "".join(each.sql).upper())), default=0)
    for record in records:
        sql = "\n".join(record.sql).replace("__DIR__", str(tmp_path))
        try:
            check(db, record, sql)
        except (AssertionError, RuntimeError) as error:
            problem = str(error).split("\nassert ")[0]
            failures.append(f"{path.name}:{record.line}: {record.head}\n{sql}\n{problem}")
        succeeds = record.head.startswith(("statement ok", "statement count"))
        for word in re.findall(r"(?:^|;)\s*(BEGIN|COMMIT|ROLLBACK(?! TO))", sql.upper()):
            in_transaction = word == "BEGIN" and (succeeds or in_transaction)
        if succeeds and not in_transaction:
            state.settle(tmp_path, more_rows=record.line < last_insert)
    db.close()
    if failures:
        pytest.fail("\n\n".join(failures[:20]), pytrace=False)
