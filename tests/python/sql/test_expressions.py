"""What holds for all expressions. Single values are in tests/sql/expressions.test and functions.test."""

import math
import random
from datetime import datetime, timedelta

import pytest
from support import arrow, compact, open_database, open_memory_database, rows, scalar

# Arguments that fit, and the names that take them.
FUNCTIONS = {
    "": "E PI RAND RANDOM NOW CURRENT_DATE CURRENT_TIMESTAMP UNIX_TIMESTAMP",
    "n": """ABS ACOS ASIN ATAN CEIL CEILING CHAR CHR COS EXP FLOOR FROM_UNIXTIME LN LOG LOG10 LOG2 ROUND SIGN SIN SPACE
            SQRT TAN TRUNC TRUNCATE""",
    "n, n": "COALESCE GREATEST IFNULL ISNULL LEAST MOD NVL POW POWER",
    "n, 7": "NULLIF",
    "n, n, n": "DECODE IF NVL2",
    "s": """ARRAY ASCII CHAR_LENGTH CHARACTER_LENGTH CONCAT DAY DAYOFMONTH GROUP_CONCAT HOUR INITCAP JSON_ARRAY
            JSON_ARRAY_LENGTH JSON_TYPE JSON_VALID LCASE LEN LENGTH LISTAGG LOWER LTRIM MD5 MINUTE MONTH REVERSE RTRIM
            SECOND SIZE SORT_ARRAY STR_TO_MAP TO_DATE TRIM UCASE UPPER YEAR""",
    "s, n": "ADD_MONTHS DATE_ADD DATE_SUB LEFT MID REPEAT RIGHT SUBSTR SUBSTRING",
    "s, s": "CONCAT_WS DATE_FORMAT DATEDIFF INSTR JSON_OBJECT LOCATE MONTHS_BETWEEN REGEXP_EXTRACT REGEXP_LIKE SPLIT",
    "s, s, s": "REGEXP_REPLACE REPLACE",
    "s, n, s": "LPAD RPAD",
    "s, n, n": "SLICE",
    "j, '$.a'": "GET_JSON_OBJECT JSON_EXTRACT JSON_REMOVE JSON_VALUE",
    "j, '$.a', n": "JSON_INSERT JSON_REPLACE JSON_SET",
    "[1, 2]": "ARRAY_LENGTH ARRAY_TO_STRING L2_NORM VECTOR_DIM VECTOR_NORM VECTOR_TO_STRING",
    "x": "GETVARIABLE",
}

DISTANCES = {
    "L2_DISTANCE EUCLIDEAN_DISTANCE ARRAY_L2_DISTANCE ARRAY_DISTANCE": math.dist,
    "L2_SQUARED_DISTANCE SQUARED_L2": lambda a, b: math.dist(a, b) ** 2,
    "L1_DISTANCE MANHATTAN_DISTANCE ARRAY_L1_DISTANCE": lambda a, b: sum(gaps(a, b)),
    "LINF_DISTANCE CHEBYSHEV_DISTANCE ARRAY_LINF_DISTANCE": lambda a, b: max(gaps(a, b)),
    "DOT_PRODUCT INNER_PRODUCT ARRAY_INNER_PRODUCT": lambda a, b: dot(a, b),
    "NEGATIVE_INNER_PRODUCT ARRAY_NEGATIVE_INNER_PRODUCT": lambda a, b: -dot(a, b),
    "COSINE_SIMILARITY ARRAY_COSINE_SIMILARITY": lambda a, b: dot(a, b) / math.hypot(*a) / math.hypot(*b),
    "COSINE_DISTANCE ARRAY_COSINE_DISTANCE": lambda a, b: 1 - dot(a, b) / math.hypot(*a) / math.hypot(*b),
}

REFUSED = {
    "nosuch + 1": "Column 'nosuch' not found",
    "n < 0 AND nosuch = NULL": "Column 'nosuch' not found",
    "PI(nosuch)": "PI takes no arguments",
    "CONCAT_WS(',', nosuch)": "Column 'nosuch' not found",
    "nosuch IS NULL": "Column: nosuch",
    "s + 1": "Cannot add non-numeric types",
    "n / d": "Cannot divide non-numeric types",
    "f % 2": "Unsupported arithmetic operator: Mod",
    "-s": "Unary minus only supported for numeric types",
    "s = n": "Cannot compare Utf8 with Int64",
    "d = f": "Cannot compare Date32 with Float64",
    "s LIKE j": "LIKE pattern must be a string literal",
    "s NOT REGEXP j": "REGEXP pattern must be a string literal",
    "n LIKE 'a'": "LIKE requires string column",
    "n REGEXP 'a'": "REGEXP requires string column",
    "n REGEXP '('": "Invalid regular expression",
    "NOT TRUE": "Unsupported expression type in predicate: Literal(Bool(true))",
    "NOT n": 'Unsupported expression type in predicate: Column("n")',
    "NOT -n": "Unsupported unary operator in predicate",
    "NOT n + 1": "Unsupported comparison operator: Add",
    "NOT ABS(n)": "Predicate function must return BOOLEAN",
    "CASE WHEN n > 0 THEN d ELSE n END": "CASE cannot mix the types Date32 and Int64",
    "CAST(f AS BOOLEAN)": "Cannot cast to BOOL",
    "CAST(d AS INT)": "Cannot cast to INT32",
    "CAST(TRUE AS TEXT)": "Cannot cast to STRING",
    "CAST(n AS FLOAT)": "CAST to Float32 not supported",
    "ABS(n)[0]": "Array index requires array expression",
    "Foo(n)": "Unsupported function: Foo",
    "ROUND(nosuch, 1, 2)": "ROUND requires 1-2 arguments",
    "ceiling(1, 2)": "CEILING requires 1 argument",
    "POW(2)": "POWER requires 2 arguments",
    "SIN()": "SIN requires 1 argument",
    "SIN(n, n)": "SIN requires 1 argument",
    "LN(s)": "LN requires numeric argument",
    "GREATEST(n, s)": "GREATEST cannot mix the types Int64 and Utf8",
    "IF(s, 1, 2)": "IF requires a Boolean or an integer as its condition",
    "DECODE(n, '1', 2)": "DECODE cannot mix the types Int64 and Utf8",
    "CONCAT(s, [1, 2])": "CONCAT cannot take a value of type Binary",
    "SPLIT(s, ',')['b']": "An array index must be an integer",
    "STR_TO_MAP(s, ';')": "STR_TO_MAP knows only the delimiters ',' and ':'",
    "floor(s)": "FLOOR requires numeric argument",
    "TRUNC(s)": "TRUNCATE requires numeric",
    "MOD(7.5, 2)": "MOD requires integer arguments: 7.5 is no integer",
    "nvl(n)": "NVL requires exactly 2 arguments",
    "IFNULL(n, 'n/a')": "IFNULL/NVL argument types must match",
    "NULLIF(5, 'x')": "NULLIF type mismatch",
    "GETVARIABLE(1)": "GETVARIABLE argument must be a string",
    "LEN(5)": "LENGTH requires string argument",
    "ucase(n)": "UCASE requires string argument",
    "RPAD(s, s, s)": "RPAD type error",
    "MID(s, s)": "SUBSTR requires string and integer arguments",
    "CHAR(s)": "CHR requires int argument",
    "LISTAGG(n)": "GROUP_CONCAT requires string",
    "REGEXP_EXTRACT(s)": "REGEXP_EXTRACT requires 2-3 arguments",
    "json_set(j)": "json_set requires 3 arguments (json, path, value)",
    "JSON_OBJECT('a')": "JSON_OBJECT requires even number of arguments (key-value pairs)",
    "YEAR(n)": "Date function requires string argument",
    "DATE_SUB(s, 1.5)": "DATE_ADD type error",
    "ADD_MONTHS(s, s)": "ADD_MONTHS requires an integer month count",
    "SLICE(s, 1.5, 1)": "SLICE requires array, integer, integer",
    "ARRAY_LENGTH(s)": "VECTOR_DIM requires a binary or fixed-size list vector column",
    "L2_DISTANCE(s)": "Vector distance function requires exactly 2 arguments, got 1",
    "L2_DISTANCE(s, '3, 4')": "Vector literal must be a JSON array string like '[1.0,2.0]'",
    "L2_DISTANCE(s, '[3, x]')": "Invalid float in vector literal:  x",
    "L2_DISTANCE(n, n)": "Cannot extract query vector from argument",
    "L2_DISTANCE(n, [1])": "array_distance: first argument must be a Binary (vector), FixedSizeList, or String column",
}


def gaps(a, b):
    return [abs(x - y) for x, y in zip(a, b, strict=True)]


def dot(a, b):
    return sum(x * y for x, y in zip(a, b, strict=True))


def error_of(db, sql):
    with pytest.raises(RuntimeError) as caught:
        db.execute(sql)
    return str(caught.value)


@pytest.fixture
def empty():
    db = open_memory_database()
    db.execute("CREATE TABLE t (n INT, f DOUBLE, s TEXT, j TEXT, d DATE)")
    yield db
    db.close()


@pytest.fixture
def one_row(empty):
    empty.execute("""INSERT INTO t VALUES (1, 1.5, '2024-03-15 10:20:30', '{"a": 1}', '2024-03-15')""")
    return empty


def test_mistakes_are_reported_before_a_row_is_read(empty):
    for expression, message in REFUSED.items():
        assert message in error_of(empty, f"SELECT {expression} FROM t"), expression
    assert "Aggregate column 'SUM(n)' not found in result" in error_of(empty, "SELECT n FROM t WHERE sum(n) > 1")


def test_every_function_answers(one_row):
    one_row.execute("SET VARIABLE x = 1")
    for arguments, names in FUNCTIONS.items():
        for name in names.split():
            sql = f"SELECT {name.lower()}({arguments}) FROM t"
            assert scalar(one_row, sql) is not None, name
            assert arrow(one_row, f"{sql} WHERE n > 1").schema == arrow(one_row, sql).schema, name


def test_distances(one_row):
    generator = random.Random(1)
    a, b = ([generator.uniform(-1, 1) for _ in range(37)] for _ in range(2))
    for names, reference in DISTANCES.items():
        for name in names.split():
            assert scalar(one_row, f"SELECT {name}('{a}', '{b}')") == pytest.approx(reference(a, b), abs=1e-5), name


def random_columns(count, texts):
    generator = random.Random(count)

    def column(values):
        return [generator.choice(values) if generator.random() > 0.1 else None for _ in range(count)]

    return {
        "a": column([*range(-50, 50), 2**40]),
        "b": column(range(4)),
        "f": column([-1.5, 0.0, 2.0, 2.5, 7.0, math.nan]),
        "s": column(texts),
    }


FEW_TEXTS = ["beta", "Beta", "étà", "", "12", "a%b", '{"a": 1}']


def test_a_condition_and_its_negation_share_out_the_rows(tmp_path):
    columns = random_columns(5000, FEW_TEXTS)
    db = open_database(tmp_path)
    db.create_table("t")
    db.store_columnar(columns)
    compact(db)
    numbers = ["= 2", "<> 2.5", "< 2.5", ">= -1e300", "IN (2, 2.5, 7)", "BETWEEN -1.5 AND 2", "NOT BETWEEN 3 AND 1"]
    texts = ["= 'beta'", "> 'Beta'", "LIKE '%t_'", "REGEXP '^.e'", "NOT IN ('', 'x')", "BETWEEN 'a' AND 'z'"]
    for name, tests in {"a": numbers, "f": numbers, "s": texts}.items():
        comparable = sum(value is not None and value == value for value in columns[name])
        for condition in (f"{name} {test}" for test in tests):
            kept, dropped = (scalar(db, f"SELECT COUNT(*) FROM t WHERE {no} ({condition})") for no in ("", "NOT"))
            assert kept + dropped == comparable, condition
            as_value = [value for (value,) in rows(db, f"SELECT {condition} FROM t")]
            assert (as_value.count(True), as_value.count(False)) == (kept, dropped), condition


def quotient(a, b):
    return abs(a) // abs(b) * (1 if (a < 0) == (b < 0) else -1)


def strict(function):
    return lambda *values: None if None in values else function(*values)


# Each with the same in Python, of a, b and s.
EXPRESSIONS = {
    "a * 3 - b": lambda a, b, s: strict(lambda a, b: a * 3 - b)(a, b),
    "CASE WHEN b <> 0 THEN a / b ELSE b END": lambda a, b, s: strict(quotient)(a, b) if b else b,
    "IF(a > 45, (a - 60) % 7, NULL)": lambda a, b, s: a - 60 - quotient(a - 60, 7) * 7 if a and a > 45 else None,
    "a < b OR s = ''": lambda a, b, s: s == "" or strict(int.__lt__)(a, b) or (None if None in (a, b, s) else False),
    "UPPER(s)": lambda a, b, s: strict(str.upper)(s),
    "REVERSE(s)": lambda a, b, s: s and s[::-1],
    "LENGTH(s) > 3.5": lambda a, b, s: strict(lambda s: len(s) > 3.5)(s),
    "IFNULL(s, '?')": lambda a, b, s: "?" if s is None else s,
    "IF(b = 1, 'beta', IF(b = 2, UPPER(s), s))": lambda a, b, s: {1: "beta", 2: s and s.upper()}.get(b, s),
    "NULLIF(s, 'beta')": lambda a, b, s: None if s == "beta" else s,
    "CONCAT(s, '!')": lambda a, b, s: (s or "") + "!",
    "CONCAT(LOWER(s), b)": lambda a, b, s: (s or "").lower() + ("" if b is None else str(b)),
    "JSON_VALID(s)": lambda a, b, s: int(bool(s) and (s.isdigit() or s[0] == "{")),
    "IF(s = '12', CAST(s AS INT), a)": lambda a, b, s: 12 if s == "12" else a,
    "DECODE(b, 0, 'none', 1, 'one', 2, 'none')": lambda a, b, s: {0: "none", 1: "one", 2: "none"}.get(b),
    "IF(a = 7, LEFT(s, b), s)": lambda a, b, s: strict(lambda s, b: s[:b])(s, b) if a == 7 else s,
}


@pytest.mark.parametrize(
    "texts", [FEW_TEXTS, [*FEW_TEXTS * 99, *(f"No. {n}" for n in range(99_000))]], ids=["few", "many"]
)
def test_the_answer_depends_on_neither_coding_nor_batches(tmp_path, texts):
    count = 100_000
    columns = random_columns(count, texts)
    db = open_database(tmp_path)
    for table, piece in ("whole", count), ("pieces", count // 100):
        db.create_table(table)
        for first in range(0, count, piece):
            db.store_columnar({name: values[first : first + piece] for name, values in columns.items()})
        db.flush()
    for expression, reference in EXPRESSIONS.items():
        whole, pieces = (arrow(db, f"SELECT {expression} FROM {table}").column(0) for table in ("whole", "pieces"))
        assert whole.equals(pieces), expression
        assert whole.to_pylist() == list(map(reference, columns["a"], columns["b"], columns["s"])), expression
    # The other texts are entries of the dictionary that no row holds.
    assert scalar(db, "SELECT MAX(CAST(s AS INT)) FROM whole WHERE s = '12'") == 12
    assert scalar(db, "SELECT COUNT(DISTINCT CONCAT(s, CAST(RAND() AS TEXT))) FROM pieces") == count


def test_texts_that_many_moments_share(empty):
    """A day, an hour or a minute is written once for all of its rows, also before 1970."""
    random.seed(3)
    seconds = [random.randrange(-200_000, 200_000) for _ in range(5000)]
    moments = [datetime(1970, 1, 1) + timedelta(seconds=s, microseconds=s % 2 * 999_999) for s in seconds]
    moments[::7] = [None] * len(moments[::7])
    empty.execute("CREATE TABLE moments (at TIMESTAMP)")
    empty.store_columnar({"at": [moment and str(moment) for moment in moments]})
    for pattern in ["%a", "%Y-%m-%d", "%-H%%S", "%H:%M", "%d %T"]:
        expected = [(moment and moment.strftime(pattern),) for moment in moments]
        assert rows(empty, f"SELECT DATE_FORMAT(at, '{pattern}') FROM moments") == expected
    assert rows(empty, "SELECT TO_DATE(at) FROM moments") == [(moment and str(moment.date()),) for moment in moments]


def test_a_variable_has_its_value_in_all_threads(empty):
    empty.create_table("big")
    empty.store_columnar({"n": [1] * 2_000_000})
    empty.execute("SET VARIABLE x = 3")
    assert scalar(empty, "SELECT SUM(n * $x + GETVARIABLE('x')) FROM big") == 12_000_000


def test_large_and_deep_expressions(empty):
    count = 100_000  # several batches, so that worker threads evaluate
    empty.create_table("big")
    empty.store_columnar({"n": list(range(count))})
    equalities = " OR ".join(f"n = {2 * n}" for n in range(100_000))
    assert scalar(empty, f"SELECT COUNT(*) FROM big WHERE {equalities}") == count // 2
    ranges = " OR ".join(f"n + 1 = {-n}" for n in range(100_000))
    assert scalar(empty, f"SELECT COUNT(*) FROM big WHERE n < 10 AND ({ranges} OR n > 6)") == 3
    assert scalar(empty, f"SELECT MAX(n{' + 1' * 990}) FROM big") == count + 989
    assert scalar(empty, f"SELECT MAX({'ABS(' * 990}n{')' * 990}) FROM big") == count - 1
    # Each level tries all rows, fails, and tries again: that must not double from level to level.
    nested = "".join(f"CASE WHEN n > {level} THEN " for level in range(200))
    assert "Divide by zero" in error_of(empty, f"SELECT {nested} 1 / (n - 999) {'END ' * 200} FROM big WHERE n < 1000")


HOSTILE = {
    f"s LIKE '{'%a' * 1000}%b'": False,
    "s REGEXP '^(a|aa)+b?(?!$)$'": False,
    "REGEXP_EXTRACT(s, '^(a|aa)+b?(?!$)$')": None,
    "REGEXP_LIKE(s, '^(a|b)*$')": True,
    r"REGEXP_LIKE(CONCAT(LEFT(s, 400), '!'), '^(\w+\s?)*$')": False,
    r"REGEXP_EXTRACT(CONCAT(LEFT(s, 400), '!'), '^(\w+\s?)*$')": None,
    r"REGEXP_LIKE(CONCAT(s, '!'), '^(\w+\s?)*$')": "Regular expression failed",
    r"REGEXP_LIKE(CONCAT(s, '!'), '^(a+)+(?=b)')": "Regular expression failed",
    "REGEXP_LIKE(CONCAT(LEFT(s, 50), '!\nb'), '^(?:(a+)+(?=b)|(?m:.*!$))')": "Regular expression failed",
    "INSTR(REPEAT(s, 1000), CONCAT(REPEAT(s, 500), 'b'))": 0,
    "GET_JSON_OBJECT(REPEAT('[', 1000000), '$.a')": None,
    "GET_JSON_OBJECT('{\"a\":1}', REPEAT('.a', 3000000))": None,
    "JSON_SET(REPEAT('{\"a\":', 1000000), '$.a', 1)": None,
    "JSON_ARRAY_LENGTH(REPEAT('[', 1000000))": 1,
    "JSON_SET('{}', REPEAT('.a', 100000), 1)": None,
    "JSON_INSERT('[]', '$[18446744073709551615]', 1)": None,
    "JSON_REMOVE('{}', REPEAT('.a', 100000))": "{}",
    "JSON_EXTRACT('{\"a\":\"\\', REPEAT('.a', 100000))": None,
    "DATE_FORMAT('2024-01-01', '%2000000000Y%')": "DATE_FORMAT does not know '%2'",
}


@pytest.mark.parametrize(
    "end", [r"(?i:[[:upper:]])z", r"(?i:\p{Lu})z", "(?>a|az)z", "(a|az)++z", r"(a|az){1}+z", r"(a)z\1", "az(?m:$)\ny"]
)
def test_a_pattern_means_the_same_however_long_it_searches(empty, end):
    """After many steps another matcher takes over, unless it reads the pattern in another way."""
    empty.use_table("t")
    for text in "az", "azz", "aza", "az\ny", "az\ny\n":
        empty.execute("DELETE FROM t")
        empty.store_columnar({"s": [f"{'word ' * words}-{text}" for words in (1, 200)]})
        try:
            short, long = rows(empty, f"SELECT REGEXP_LIKE(s, '^([a-z]+ ?)*-{end}') FROM t")
        except RuntimeError as error:
            assert "Regular expression failed" in str(error)  # giving up is no wrong answer
        else:
            assert short == long, text


def test_hostile_input(empty):
    empty.execute(f"INSERT INTO t (s) VALUES ('{'a' * 20_000}')")
    for expression, expected in HOSTILE.items():
        try:
            answer = scalar(empty, f"SELECT {expression} FROM t")
        except RuntimeError as error:
            answer = expected if str(expected) in str(error) else error
        assert answer == expected, expression[:80]
    for call in f"REPEAT(s, {2**62})", f"SPACE({2**62})", f"LPAD(s, {2**62}, 'xy')":
        assert "too large" in error_of(empty, f"SELECT {call} FROM t")
    assert scalar(empty, "SELECT LENGTH(s) FROM t") == 20_000


@pytest.mark.sizes
def test_text_far_beyond_its_arguments_is_charged_to_the_budget(empty, monkeypatch):
    empty.create_table("big")
    empty.store_columnar({"n": [1] * 1_000_000, "s": ["x" * 40] * 1_000_000})
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "64")
    product = "(CONCAT(s, n, LEFT(s, n)), 'x', SPACE(10000))"
    # The last is within the budget batch by batch, and beyond it as a whole.
    for call in "REPEAT(s, n * 50000000)", f"REPLACE{product}", f"REGEXP_REPLACE{product}", "LPAD(s, n * 1000, '.')":
        assert "memory budget exceeded" in error_of(empty, f"SELECT {call} FROM big"), call
    assert "memory budget exceeded" in error_of(empty, "SELECT REPEAT('a', 40000000) AS a, REPEAT('b', 40000000) AS b")
    # A long text that each row gets a part of.
    long = "(SELECT LENGTH({}(REPEAT('x', 10000), n + {})) AS size FROM big) q"
    for call in ("LEFT", 9990), ("RIGHT", 9990), ("SUBSTR", 5):
        assert "memory budget exceeded" in error_of(empty, f"SELECT SUM(size) FROM {long.format(*call)}"), call
    # Text that has been used up is charged no longer.
    batches = " UNION ALL ".join(["SELECT LENGTH(SPACE(n * 30000000)) FROM (SELECT n FROM big LIMIT 1) one"] * 8)
    assert rows(empty, batches) == [(30_000_000,)] * 8
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "1")
    assert rows(empty, "SELECT SUM(LENGTH(LPAD(s, n * 100, '.'))) FROM big") == [(100_000_000,)]


def test_a_large_integer_between_two_floats(db):
    db.execute("CREATE TABLE t (x DOUBLE)")
    db.use_table("t")
    db.store_columnar({"x": [2.0**53, 2.0**53 + 2, 2.0**53 + 4]})
    for n in range(2**53, 2**53 + 5):
        assert scalar(db, f"SELECT COUNT(*) FROM t WHERE x < {n}") == sum(x < n for x in [2**53, 2**53 + 2, 2**53 + 4])


def test_days_before_1970_beside_times(db):
    db.execute("CREATE TABLE t (d DATE); INSERT INTO t VALUES ('1969-12-30'), ('1969-12-31')")
    assert rows(db, "SELECT d FROM t WHERE d > FROM_UNIXTIME(-100000)") == rows(
        db, "SELECT d FROM t WHERE d = '1969-12-31'"
    )
