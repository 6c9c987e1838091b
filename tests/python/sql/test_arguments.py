"""An argument of a function is used or refused, never ignored, and no value counts as NULL unless that is meant."""

import contextlib

import pytest
from support import open_memory_database, rows

# Two values and a NULL of each type. Functions of JSON get their text from `j` and `path`, all others from `s`.
COLUMNS = {
    "i": ("BIGINT", "1", "2"),
    "whole": ("DOUBLE", "1.0", "2.0"),
    "f": ("DOUBLE", "0.25", "0.75"),
    "s": ("TEXT", "'2024-03-15 10:20:30'", "'2023-02-14 11:21:31'"),
    "j": ("TEXT", """'{"a": [1]}'""", """'{"a": [2, 3]}'"""),
    "path": ("TEXT", "'a'", "'b'"),
    "b": ("BOOLEAN", "TRUE", "FALSE"),
    "d": ("DATE", "'2024-03-15'", "'2023-02-14'"),
    "at": ("TIMESTAMP", "'2024-03-15 10:20:30'", "'2023-02-14 11:21:31'"),
    "raw": ("BINARY", "'[1]'", "'[2, 3]'"),
    "v": ("FLOAT32_VECTOR", "'[3, 4]'", "'[1, 2]'"),
}

# Functions and arguments that fit. Each argument in turn gives way to every column, and so does one more behind them.
TEXT, JSON = "'2020-01-01 2 2'", """'{"a": [4, 5], "b": [6]}'"""
CALLS = {
    "E PI RAND RANDOM NOW CURRENT_DATE CURRENT_TIMESTAMP": [],
    "ABS ACOS ASIN ATAN CEIL CEILING COS EXP FLOOR LN LOG10 LOG2 SIGN SIN SQRT TAN": ["0.5"],
    "CHAR CHR FROM_UNIXTIME SPACE": ["65"],
    "LOG POW POWER": ["2.5", "3.5"],
    "ROUND TRUNC TRUNCATE": ["1234.5678", "3"],
    "MOD": ["7", "4"],
    "COALESCE GREATEST IFNULL ISNULL LEAST NVL": ["NULL", "NULL"],
    "ASCII CHAR_LENGTH CHARACTER_LENGTH INITCAP LCASE LEN LENGTH LOWER LTRIM MD5 REVERSE RTRIM SIZE SORT_ARRAY TRIM": [
        TEXT
    ],
    "UCASE UPPER DAY DAYOFMONTH HOUR MINUTE MONTH SECOND TO_DATE UNIX_TIMESTAMP YEAR STR_TO_MAP": [TEXT],
    "ADD_MONTHS DATE_ADD DATE_SUB LEFT REPEAT RIGHT": [TEXT, "5"],
    "MID SUBSTR SUBSTRING SLICE": [TEXT, "1", "5"],
    "DATEDIFF MONTHS_BETWEEN": [TEXT, "'2021-01-01'"],
    "DATE_FORMAT": [TEXT, "'%Y-%m %H'"],
    "INSTR REGEXP_LIKE SPLIT": ["'x2024-03-15 10:20:30'", "'5 1'"],
    "REGEXP_EXTRACT": ["'x2024-03-15 10:20:30'", "'(2)(0)'", "0"],
    "LOCATE": ["'2'", "'222222'", "2"],
    "REGEXP_REPLACE REPLACE": ["'x2024-03-15 10:20:30'", "'20'", "'y'"],
    "LPAD RPAD": [TEXT, "99", "'xy'"],
    "ARRAY CONCAT JSON_ARRAY": [TEXT, "5"],
    "CONCAT_WS": ["', '", TEXT, "5"],
    "JSON_ARRAY_LENGTH": [JSON, "'$.a'"],
    "GET_JSON_OBJECT JSON_EXTRACT JSON_REMOVE JSON_VALUE": [JSON, "'a'"],
    "JSON_TYPE JSON_VALID": [JSON],
    "JSON_OBJECT": ["'a'", "5"],
    "JSON_REPLACE JSON_SET": [JSON, "'$.a'", "5"],
    "JSON_INSERT": [JSON, "'$.c'", "5"],
    "ARRAY_LENGTH ARRAY_TO_STRING L2_NORM VECTOR_DIM VECTOR_NORM VECTOR_TO_STRING": ["[1, 2]"],
    "L2_DISTANCE L1_DISTANCE DOT_PRODUCT COSINE_DISTANCE": ["[1, 2]", "[2, 5]"],
}
CHOICES = [
    *("IF({}, 7, 8)", "IF(TRUE, {}, NULL)", "IF(FALSE, NULL, {})", "NULLIF({}, 5)", "NULLIF(1, {})"),
    *("NVL2({}, 7, 8)", "NVL2(1, {}, NULL)", "NVL2(NULL, NULL, {})", "STR_TO_MAP('a', {})"),
    *("DECODE({}, i, 'x', 'y')", "DECODE(1, {}, 'x')", "DECODE(1, 1, {})", "DECODE(1, 2, 'x', {})", "s[{}]", "{}[0]"),
]
AGGREGATES = (
    "COUNT COUNT_DISTINCT SUM AVG MIN MAX COLLECT_LIST COLLECT_SET GROUP_CONCAT LISTAGG PERCENTILE_APPROX".split()
)

# These also answer NULL, or what NULL gives, where they find nothing: text that is no JSON or no vector, a date without a
# time of day, a logarithm that does not exist. It is enough that some column shows that the argument is used.
MAY_FIND_NOTHING = {
    *"GET_JSON_OBJECT JSON_ARRAY_LENGTH JSON_EXTRACT JSON_INSERT JSON_REMOVE JSON_REPLACE JSON_SET JSON_TYPE JSON_VALID".split(),
    *"JSON_VALUE L2_DISTANCE L1_DISTANCE DOT_PRODUCT COSINE_DISTANCE REGEXP_EXTRACT HOUR MINUTE SECOND LOG LOCATE".split(),
    *"IF NULLIF DECODE".split(),
}


def calls():
    for names, arguments in CALLS.items():
        for name in names.split():
            for place in range(len(arguments) + 1):
                given = [*arguments[:place], "{}", *arguments[place + 1 :]]
                yield name, f"SELECT {name}({', '.join(given)}) FROM t"
    for choice in CHOICES:
        yield choice.split("(")[0], f"SELECT {choice} FROM t"
    for name in AGGREGATES:
        yield name, f"SELECT {name}({{}}) FROM t GROUP BY k"
        yield name, f"SELECT {name}(i, {{}}) FROM t GROUP BY k"


@pytest.fixture
def db():
    db = open_memory_database()
    db.execute(f"CREATE TABLE t (k INT, {', '.join(f'{name} {values[0]}' for name, values in COLUMNS.items())})")
    for row in 1, 2:
        db.execute(f"INSERT INTO t VALUES ({row}, {', '.join(values[row] for values in COLUMNS.values())})")
    db.execute("INSERT INTO t (k) VALUES (3)")
    yield db
    db.close()


def test_no_argument_is_ignored(db):
    ignored = []
    for name, template in calls():
        answers = {}
        for column in COLUMNS:
            if column not in (("s",) if "JSON" in name else ("j", "path")):
                with contextlib.suppress(RuntimeError):  # refused
                    answers[column] = [*map(repr, rows(db, template.replace("{}", column)))]
        unused = {column for column, (one, other, of_null) in answers.items() if of_null in (one, other)}
        if name in MAY_FIND_NOTHING:
            unused = {column for column, answer in answers.items() if len(set(answer)) == 1}
            unused = unused if unused == answers.keys() else set()
        ignored += [template.replace("{}", column) for column in unused]
    assert ignored == []
