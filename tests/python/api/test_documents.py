"""The examples of the documents do what the documents say.

A line of Python or SQL that ends in `# → value` or `-- → value` has that answer. The blocks of a document run in order.
What docs/sql.md says to write instead of DuckDB's SQL has DuckDB's answer.
"""

import ast
import re
from decimal import Decimal
from pathlib import Path

import duckdb
import pytest
from support import rows

ROOT = Path(__file__).parents[3]
DOCUMENTS = [ROOT / "README.md", *sorted((ROOT / "docs").glob("*.md"))]


def blocks(text, language):
    """The line and the text of each code block."""
    for block in re.finditer(rf"^```{language}\n(.*?)^```$", text, re.MULTILINE | re.DOTALL):
        yield text.count("\n", 0, block.start(1)), block[1]


def run_python(code, names, place):
    lines = code.splitlines()
    for statement in ast.parse(code).body:
        expected = re.search(r"# → (.+)$", lines[statement.end_lineno - 1])
        if expected:
            value = eval(ast.unparse(statement), names)
            assert repr(value) == expected[1], (place, ast.unparse(statement))
        else:
            exec(compile(ast.Module([statement], []), str(place), "exec"), names)


def run_sql(code, db, place):
    for statement, expected in re.findall(r"(.+?;)[ ]*(?:-- → ([^\n]+))?(?:\n|$)", code, re.DOTALL):
        if expected and expected.startswith("error"):
            with pytest.raises((OSError, RuntimeError, ValueError)):
                db.execute(statement)
        elif expected:
            answer = rows(db, statement)
            shown = answer[0][0] if len(answer) == 1 and len(answer[0]) == 1 else answer
            assert repr(shown) == expected, (place, statement)
        else:
            db.execute(statement)


@pytest.mark.parametrize("document", DOCUMENTS, ids=lambda path: path.stem)
def test_examples(document, db, tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    text = document.read_text()
    names = {}
    for line, code in blocks(text, "python"):
        run_python(code, names, f"{document.name}:{line}")
    for line, code in blocks(text, "sql"):
        run_sql(code, db, f"{document.name}:{line}")


def test_every_function_is_documented():
    """The names in the tables of `src/query/executor/functions/` are those in the tables of docs/sql.md."""
    entries = "".join(path.read_text() for path in (ROOT / "src/query/executor/functions").glob("*.cc"))
    names = {name for row in re.findall(r'^    \{"([A-Z0-9_ ]+)", \d', entries, re.MULTILINE) for name in row.split()}
    assert len(names) > 100
    text = (ROOT / "docs/sql.md").read_text()
    assert {name for name in names if not re.search(rf"`{name}\b", text)} == set()


DIFFERENCES = (ROOT / "docs/sql.md").read_text().split("\n## If you come from DuckDB")[1]

# Halves, large numbers and a group far from them, NULLs, texts with a quote or a separator, and times of day.
COMPARED_ROWS = """
INSERT INTO t VALUES
  (1, NULL, NULL, NULL, NULL, NULL, NULL, NULL),
  (2, 3, 1000000000.25, 9.5, 'Oslo', '2024-01-31', '2024-01-31 23:59:59', TRUE),
  (3, 4, 1000000001.75, 10.25, 'rome,oslo', '2024-02-29', '2024-02-29 00:00:00', FALSE),
  (4, 7, 1000000003, 100.5, 'O''Neill', '2024-12-30', '2024-12-30 12:30:00', TRUE),
  (5, NULL, NULL, NULL, NULL, NULL, NULL, NULL),
  (6, 7, 1000000007, -1.5, '', '2023-03-01', '2023-03-01 08:00:00', FALSE),
  (7, 5, 0.5, 2.5, 'Oslo', '2024-02-28', '2024-03-01 08:00:00.25', TRUE),
  (8, 5, 2.5, 3.5, 'Rome', '2024-03-01', '1969-12-31 08:00:00.75', NULL),
  (9, 5, -2.5, 4.5, '31/12/2023', '2024-03-04', '2024-03-01 23:59:59.999999', FALSE),
  (10, 3, 2000000000, 5.5, NULL, '2024-03-03', '2024-02-23 12:00:00', TRUE),
  (11, NULL, 3.5, 6.5, '-9.25', NULL, NULL, TRUE);
INSERT INTO u VALUES (3, 'three'), (4, 'O''Neill'), (9, 'nine');
"""

# What happens to `u` after the row of that number has been deleted from `t`.
U_CHANGES = {3: "INSERT INTO u VALUES (NULL, NULL)", 4: "DELETE FROM u"}


def replacements():
    """What the list of differences replaces, and what it says to write: the code of a row's first and last cell."""
    for row in re.findall(r"^\| `.+\|$", DIFFERENCES, re.MULTILINE):
        cells = [re.findall("`(.+?)`", cell.replace(r"\|", "|")) for cell in re.split(r"(?<!\\)\|", row)[1:-1]]
        yield from zip(cells[0], cells[-1], strict=True)


def statement(code):
    """An expression or a condition stands for a query of `t`."""
    if re.match(r"\(?(SELECT|WITH|INSERT|UPDATE|DELETE|CREATE|DROP|ALTER|COPY) ", code):
        return code
    return f"SELECT id FROM t {code}" if code.startswith("WHERE") else f"SELECT {code} FROM t"


def comparable(answer, ordered=False):
    """Numbers to six decimal places; dates as text, and as days where they are midnight."""

    def cell(value):
        if isinstance(value, str) and re.fullmatch(r"-?\d+\.\d+", value):  # a DECIMAL
            value = Decimal(value)
        return f"{value:.6f}" if isinstance(value, int | float | Decimal) else str(value).removesuffix(" 00:00:00")

    answer = [tuple(map(cell, row)) for row in answer]
    return answer if ordered else sorted(answer)


def advises(refusal):
    """Whether an error says what to write, in a hint or in its own words."""
    return hasattr(refusal, "__notes__") or "; write " in str(refusal)


@pytest.mark.parametrize(("theirs", "ours"), list(replacements()))
def test_differences(theirs, ours, db, tmp_path, monkeypatch):
    """What the list says to write answers as the replaced code does in DuckDB. That differs here, or is refused with a hint."""
    monkeypatch.chdir(tmp_path)
    peer = duckdb.connect(config={"threads": 1})
    for engine in (db, peer):
        engine.execute("".join(code for _, code in blocks(DIFFERENCES, "sql")) + COMPARED_ROWS)

    if statement(theirs).startswith(("SELECT", "(SELECT", "WITH")):
        queries = [(statement(theirs), statement(ours))]
        if queries[0][0] == f"SELECT {theirs} FROM t" and peer.execute(f"{queries[0][0]} WHERE FALSE").fetchall():
            # An aggregate, which answers even for no rows, answers for groups too.
            queries.append(tuple(f"{query} GROUP BY n".replace("SELECT", "SELECT n,", 1) for query in queries[0]))
        ordered = bool(re.search(r"ORDER BY [^)]+$", theirs))
        differs = False
        for id in range(1, 13):  # down to no rows, so also with an even and an odd number of them
            for replaced, written in queries:
                expected = comparable(peer.execute(replaced).fetchall(), ordered)
                assert comparable(rows(db, written), ordered) == expected
                try:
                    differs |= comparable(rows(db, replaced), ordered) != expected
                except RuntimeError as refusal:
                    differs |= advises(refusal)
            for engine in (db, peer):
                engine.execute(f"DELETE FROM t WHERE id = {id}")
                if id in U_CHANGES:
                    engine.execute(U_CHANGES[id])
        assert differs
    else:
        with pytest.raises(RuntimeError) as refusal:
            db.execute(theirs)
        assert advises(refusal.value)
        peer.execute(theirs)
        db.execute(ours)
        tables = peer.execute("SHOW TABLES").fetchall()
        assert sorted(rows(db, "SHOW TABLES")) == sorted(tables)
        for (table,) in tables:
            expected = comparable(peer.execute(f"SELECT * FROM {table}").fetchall())
            assert comparable(rows(db, f"SELECT * EXCLUDE (_id) FROM {table}")) == expected


@pytest.mark.parametrize(
    "refused", ["UPDATE t SET n = n + 1 WHERE id > 7", "UPDATE t SET n = u.n FROM u WHERE u.id = t.id"]
)
def test_a_hint_changes_what_was_refused_and_no_more(refused, db):
    """Its SQL as it stands, on a table with more rows and columns than the statement is about."""
    peer = duckdb.connect()
    for engine in (db, peer):
        engine.execute("CREATE TABLE t (id BIGINT, n BIGINT, s TEXT); CREATE TABLE u (id BIGINT, n BIGINT)")
        engine.execute("INSERT INTO t VALUES (6, 1, 'a'), (7, 2, NULL), (8, NULL, 'c'), (9, 4, 'd')")
        engine.execute("INSERT INTO u VALUES (7, 5), (9, NULL), (400, 6)")
    with pytest.raises(RuntimeError) as refusal:
        db.execute(refused)
    db.execute(re.search("INSERT OVERWRITE .+ FROM t", refusal.value.__notes__[0])[0])
    peer.execute(refused)
    query = "SELECT id, n, s FROM t ORDER BY id"
    assert rows(db, query) == peer.execute(query).fetchall()


@pytest.mark.parametrize(
    ("refused", "advice"),
    [
        ("SELECT count FROM t", "double quotes"),
        ("WITH first AS (SELECT 1) SELECT 1", "double quotes"),
        ("CREATE INDEX i ON archive.t (id)", "double quotes"),
        ("CREATE TABLE v (a INT, FOREIGN KEY (a) REFERENCES t(id))", "a BIGINT REFERENCES u(id)"),
        ("CREATE TABLE v (a INT, b INT, UNIQUE (a, b))", "CREATE UNIQUE INDEX"),
        ("CREATE OR REPLACE VIEW v AS SELECT id FROM t", "write CREATE VIEW"),
        ("CREATE OR REPLACE TABLE t AS SELECT id FROM t", "INSERT OVERWRITE t"),
        ("ALTER TABLE t ADD CONSTRAINT id_is_positive CHECK (id > 0)", "in CREATE TABLE: a BIGINT CHECK (a < b)"),
        ("CREATE TABLE v (a INT, CONSTRAINT a_is_positive CHECK (a > 0))", "in CREATE TABLE: a BIGINT CHECK (a < b)"),
        ("DROP INDEX i;", "DROP INDEX name ON t"),
        ("ALTER TABLE t ALTER COLUMN id SET NOT NULL", "NOT NULL and DEFAULT need a new table"),
        ("SELECT id FROM t WHERE flag IS NOT TRUE", "flag <> TRUE OR flag IS NULL"),
        ("SELECT STDDEV_POP(x) FROM t", "SQRT(AVG("),
        ("SELECT CORR(id, x) FROM t", "WHERE a IS NOT NULL AND b IS NOT NULL"),
        ("INSERT OR IGNORE INTO t (id) VALUES (1)", "DO NOTHING"),
        ("INSERT INTO t SELECT * FROM t ON CONFLICT (id) DO NOTHING", "to keep the rows that are there"),
        ("INSERT INTO t VALUES (1) ON CONFLICT (id) DO UPDATE SET version = EXCLUDED.version WHERE id", "DO NOTHING"),
        ("CREATE VIEW v AS SELECT id FROM t UNION SELECT 1", "FROM (SELECT ... UNION SELECT ...) q"),
        ("CREATE VIEW v AS SELECT id FROM t EXCEPT SELECT 1", "also for EXCEPT"),
        ("CREATE VIEW v AS\nWITH a AS (SELECT 1 AS b) SELECT b FROM a", "write FROM (SELECT ...) a"),
        ("SELECT b FROM (WITH a AS (SELECT 1 AS b) SELECT b FROM a) q", "before the whole query"),
        ("ALTER TABLE t ADD COLUMN IF NOT EXISTS c INT", "leave out IF"),
        ("SELECT 1 / 0", "NULLIF(b, 0)"),
        ("SELECT s ->> 'a' FROM t", "GET_JSON_OBJECT"),
        ("UPDATE t SET seen = CURRENT_TIMESTAMP", "as a text"),
        ("INSERT INTO t (id) VALUES (1 + 1)", "INSERT INTO t (id) SELECT"),
        ("SELECT id FROM t WHERE MATCH('fox')", "CREATE FTS INDEX"),
        ("SELECT id FROM t WHERE FUZZY_MATCH(s, 'fox')", "write only the words"),
        ("SELECT id FROM t WHERE COUNT(*) > 1", "HAVING"),
        ("SELECT id FROM t WHERE ROW_NUMBER() OVER (ORDER BY x) = 1", "WHERE place = 1"),
        ("SELECT * FROM 'semicolons.csv'", "delimiter='auto'"),
        ("COPY t FROM 'semicolons.csv'", "(DELIMITER ';')"),
        ("INSERT INTO t (seen) VALUES ('01/02/2024')", "'2024-03-01 10:00:00'"),
        ("SELECT SUM(ID) FROM t", "letter case counts"),
        ("SELECT größe FROM t", "stands in double quotes"),
        ("SELECT DATEDIFF('day', seen, seen) FROM t", "DATEDIFF(later, earlier)"),
        ("SELECT LAST(x) FROM t", "DESC NULLS LAST"),
        ("CREATE TABLE v AS SELECT id + 1, id + 2 FROM t", "id + 1 AS next"),
        ("SELECT a.id FROM t a JOIN t A ON a.id = A.x", "a name of its own"),
        ("DELETE FROM t WHERE seen > 2024-01-15", "the date as a text"),
        ("SELECT id FROM t WHERE seen BETWEEN '2024-01-01' AND 2024-1-5", "the date as a text"),
        ("INSERT INTO t (id, seen) VALUES (1, 2024-01-15)", "the date as a text"),
        ("SELECT id FROM t WHERE x > ALL (SELECT x FROM t)", "> (SELECT MAX("),
        ("SELECT id FROM t WHERE x > ANY (SELECT x FROM t)", "> (SELECT MIN("),
        (
            "CREATE TABLE v (e FLOAT32_VECTOR); INSERT INTO v VALUES ([1]); BEGIN; DELETE FROM v; "
            "INSERT INTO v VALUES ([1, 2])",
            "INSERT OVERWRITE t SELECT ... outside of a transaction",
        ),
        ("SELECT id FROM t WHERE s = ‘Oslo’", "plain quotes"),
        ("SELECT\u00a0id FROM t", "plain quotes"),
        ("\ufeffSELECT id FROM t", "byte order mark"),
    ],
)
def test_hints(refused, advice, db, tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    Path("semicolons.csv").write_text("item;price\nbolt;1,5\n")
    db.execute("CREATE TABLE t (id BIGINT, x DOUBLE, s TEXT, seen TIMESTAMP, flag BOOLEAN)")
    with pytest.raises(RuntimeError) as refusal:
        db.execute(refused)
    assert advice in refusal.value.__notes__[0]


@pytest.mark.parametrize(
    ("query", "theirs", "ours", "answer"),
    [
        ("SELECT id FROM t ORDER BY {}", "v <-> '[1, 2]'", "L2_DISTANCE(v, [1, 2])", [1, 2]),
        ("SELECT id FROM t ORDER BY {}", "v <=> '[1, 2]'", "COSINE_DISTANCE(v, [1, 2])", [1, 2]),
        ("SELECT id FROM t ORDER BY {}", "v <#> '[1, 2]'", "NEGATIVE_INNER_PRODUCT(v, [1, 2])", [2, 1]),
        ("SELECT {} FROM t", "list_distance(v, [1, 2])", "L2_DISTANCE(v, [1, 2])", [0, 5]),
        ("SELECT id FROM t WHERE day IN (SELECT {} FROM 'f.csv')", "day", "NULLIF(CAST(day AS TEXT), '')", [1]),
        (
            "INSERT INTO t (day) SELECT {} FROM 'f.csv' JOIN (SELECT 1 AS i) u ON i <= id; SELECT COUNT(day) FROM t",
            "day",
            "NULLIF(CAST(day AS TEXT), '')",
            [3],
        ),
        ("SELECT id FROM 'f.csv' WHERE {} = 'late'", "note", "CAST(note AS TEXT)", []),
        ("SELECT {} FROM 'f.csv' UNION SELECT 'late'", "note", "CAST(note AS TEXT) AS note", [None, "late"]),
        ("{}; CREATE VIEW w AS SELECT id FROM t; SELECT id FROM w", "DROP VIEW IF EXISTS w", "DROP VIEW v", [1, 2]),
        ("CREATE VIEW w {} FROM t; SELECT a FROM w", "(a) AS SELECT id", "AS SELECT id AS a", [1, 2]),
        (
            "CREATE {} AS WITH RECURSIVE g(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM g WHERE i < 3) SELECT i FROM g; "
            "SELECT i FROM v",
            "VIEW v",
            "TABLE v",
            [1, 2, 3],
        ),
        (
            "{}; UPDATE t SET v = [1, 2, 3]; SELECT MAX(VECTOR_DIM(v)) FROM t",
            "UPDATE t SET v = NULL",
            "ALTER TABLE t DROP COLUMN v; ALTER TABLE t ADD COLUMN v FLOAT32_VECTOR",
            [3],
        ),
    ],
)
def test_a_hint_gives_what_is_to_be_written(query, theirs, ours, answer, db, tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    Path("f.csv").write_text("id,day,note\n1,2024-03-01,\n2,,\n")
    db.execute("CREATE TABLE t (id BIGINT, day DATE, s TEXT, v FLOAT32_VECTOR)")
    db.execute("INSERT INTO t VALUES (1, '2024-03-01', 'a', [1, 2]), (2, '2024-03-02', 'b', [4, 6])")
    with pytest.raises(RuntimeError) as refusal:
        db.execute(query.format(theirs))
    assert ours in refusal.value.__notes__[0]
    assert [value for (value,) in rows(db, query.format(ours))] == answer
