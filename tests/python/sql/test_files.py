"""Files as sources of queries: CSV, JSON and Parquet."""

import csv
import gzip
import io
import json
import os
import random
import re
import threading
from datetime import UTC, date, datetime, time, timedelta
from decimal import Decimal
from pathlib import Path
from uuid import UUID

import duckdb
import pandas as pd
import polars as pl
import pyarrow as pa
import pyarrow.parquet as pq
import pytest
from support import SANITIZED, arrow, rows, run_python, scalar, seeds


@pytest.fixture(autouse=True)
def in_scratch_directory(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)


def write(name, content):
    Path(name).write_bytes(content.encode() if isinstance(content, str) else content)


def columns(db, source) -> str:
    """As a text, in which 1 is not 1.0 and the order of the columns counts."""
    return repr(arrow(db, f"SELECT * FROM {source}").to_pydict())


MANY_TEXTS = [f"x{number}" for number in range(400)]


@pytest.mark.parametrize(
    ("content", "options", "expected"),
    [
        ("a,b\n", "", {"a": [], "b": []}),
        ("a,b,c\n1,1,1\n-2,2.5,x\n+3,1e3,07", "", {"a": [1, -2, 3], "b": [1.0, 2.5, 1000.0], "c": ["1", "x", "07"]}),
        (
            'a,b\r\n"12",\r\n\r\n"",x\r\nnull,null\r\n,"null"\r',
            "",
            {"a": [12, None, None, None], "b": ["", "x", None, "null"]},
        ),
        ("a,b,c,d\n0x10,-,nan(1),1 1\n", "", {"a": ["0x10"], "b": ["-"], "c": ["nan(1)"], "d": ["1 1"]}),
        (
            "a, b, c\n39, x, 2.5\n\t, , \n-7 ,y ,\n",
            "",
            {"a": [39, None, -7], "b": [" x", " ", "y "], "c": [2.5, None, None]},
        ),
        ("a,b\n-9223372036854775808,9223372036854775808\n", "", {"a": [-(2**63)], "b": [str(2**63)]}),
        ('\ufeff "id" ,,"a,""b"""\n1,2,3\n', "", {"id": [1], "col_1": [2], 'a,"b"': [3]}),
        (b"caf\xe9\n1\n", "", {"caf\ufffd": [1]}),
        ('a\n5" nail\n""\n', "", {"a": ['5" nail', ""]}),
        ("1,a\n2,b\n", ", header = FALSE", {"f0": [1, 2], "f1": ["a", "b"]}),
        ("a\tb\n1,5\t2\n", r", header = on, sep = '\t'", {"a": ["1,5"], "b": [2]}),
        ("\ufeff1,a\n2,b\n", ", header = off", {"f0": [1, 2], "f1": ["a", "b"]}),
        ('"a,,";b|c;d\n1;2;3\n', ", sep = 'Auto'", {"a,,": [1], "b|c": [2], "d": [3]}),
        ('a§b\nç§"§"\n', ", delim = '§§'", {"a": ["ç"], "b": ["§"]}),
        ('a,b\n1,2,3\n4,"x,y"\n5\n', ", on_bad_lines = 'error', ignore_errors = true", {"a": [4], "b": ["x,y"]}),
        ("a,b\n1,2\n3,4\nTotal,,\n", ", on_bad_lines = 'skip'", {"a": [1, 3], "b": [2, 4]}),
        ("a,a,b,a_1,a\n1,2,3,4,5\n", "", {"a": [1], "a_2": [2], "b": [3], "a_1": [4], "a_3": [5]}),
        ("a,b\n9,x\n10,y\n,z\n", ", filter = 'a>=10', columns = 'b'", {"b": ["y"]}),
        ("a\n9\n10\nten\n", ", filter = 'a>9.5'", {"a": ["10"]}),
        pytest.param("a\n" + "\n".join(MANY_TEXTS), "", {"a": MANY_TEXTS}, id="many texts"),
    ],
)
def test_csv_rules(db, content, options, expected):
    write("x.csv", content)
    assert columns(db, f"READ_CSV('x.csv'{options})") == repr(expected)


def test_the_ending_tells_the_format(db):
    files = {
        "X.CSV": "a,b\n1,2",
        "x.tsv": "a\tb\n1\t2",
        "x.txt": "a|b\n1|2",
        "x.csv.gz": gzip.compress(b"a,b\n1,") + gzip.compress(b"2\n") + bytes(1000),
        "x.jsonl.gz": gzip.compress(b'{"a":1,"b":2}\n'),
    }
    for name, content in files.items():
        write(name, content)
        db.execute(f"DROP TABLE IF EXISTS t; COPY t FROM '{name}'")
        for source in [f"'{name}'", "t"]:
            assert rows(db, f"SELECT a, b FROM {source}") == [(1, 2)]
    assert rows(db, "SELECT x.a, y.b FROM read_csv('x.tsv') x JOIN 'X.CSV' y ON x.a = y.a") == [(1, 2)]

    # In a document these would be two rows, numbered 17 and 42. A line is a row.
    for name, target in [("x.ndjson", "x.ndjson"), ("x", "x' (FORMAT jsonl) --")]:
        write(name, '{"cart":{"17":2,"42":1}}\n')
        db.execute(f"DROP TABLE IF EXISTS t; COPY t FROM '{target}'")
        assert rows(db, "SELECT cart FROM t") == [('{"17":2,"42":1}',)]


def test_numbers_are_read_and_written_to_the_last_digit(db):
    chance = random.Random(1)

    def digits(most):
        return "".join(chance.choices("0123456789", k=chance.randint(1, most)))

    texts = [(f"{sign}{digits(18)}", f"{sign}{digits(10)}.{digits(15)}") for sign in ["", "-"] * 10_000]
    write("x.csv", "i,f\n" + "\n".join(map(",".join, texts)))
    assert rows(db, "SELECT * FROM 'x.csv'") == [(int(whole), float(fraction)) for whole, fraction in texts]
    db.execute("COPY t FROM 'x.csv'; COPY t TO 'x.jsonl'")
    for line, (whole, fraction) in zip(Path("x.jsonl").read_text().splitlines(), texts, strict=True):
        written = json.loads(line, parse_int=str, parse_float=Decimal)
        assert (written["i"], written["f"]) == (str(int(whole)), Decimal(repr(float(fraction))))


def awkward_csv(kind) -> str:
    """Some megabytes, so that windows and pieces end in all kinds of places."""
    chance = random.Random(kind)
    pieces = {
        "breaks": ["a", "é", ",", '""', "\n", "\r\n", " "],
        # Wherever a piece begins inside these quotes, the text reads like good records.
        "records": ["\n1,b,c", "\n1,b,c" * 300],
        "long": ["x" * 1_300_000, "\n" * 70_000, "y"],
        "stray": ["z"],
    }[kind]
    text = io.StringIO("id,quoted,bare\n")
    text.seek(0, io.SEEK_END)
    while text.tell() < 3_000_000:
        quoted = '"' + "".join(chance.choices(pieces, k=chance.randrange(4))) + '"'
        bare = chance.choice(['5"', 'a""b', "c"] if kind == "stray" else ["", "some", "other"])
        text.write(f"{text.tell()},{quoted},t{bare}" + chance.choice(["\n", "\r\n", "\n\n"]))
    return text.getvalue()


@pytest.mark.parametrize("kind", ["breaks", "records", "long", "stray"])
def test_every_road_reads_what_python_reads(db, kind, monkeypatch):
    text = awkward_csv(kind)
    write("x.csv", text)
    write("x.csv.gz", gzip.compress(text.encode(), 1))
    csv.field_size_limit(1 << 30)
    expected = [(int(id), *rest) for id, *rest in list(filter(None, csv.reader(io.StringIO(text, newline=""))))[1:]]
    for window in ["1", "0"]:
        monkeypatch.setenv("CORV_CSV_WINDOW_MB", window)
        db.execute(f"COPY t{window} FROM 'x.csv'")
        db.register_temp_table(f"temp{window}", "x.csv")
        for source in ["'x.csv'", "READ_CSV('x.csv.gz')", f"t{window}", f"temp{window}", f"'x.csv' LIMIT {len(text)}"]:
            assert rows(db, f"SELECT id, quoted, bare FROM {source}") == expected, (source, window)
        assert scalar(db, "SELECT COUNT(*) FROM 'x.csv'") == len(expected)

    totals = "SELECT COUNT(*), SUM(id), SUM(LENGTH(quoted)) FROM 'x.csv'"
    on_one_core = """
        import os, sys
        os.sched_setaffinity(0, [min(os.sched_getaffinity(0))])
        from support import *
        print(rows(open_memory_database(), sys.argv[1]))
    """
    assert run_python(on_one_core, totals) == f"{rows(db, totals)}\n"


def test_a_count_of_one_column_leaves_out_blank_lines(db):
    for before in range(70):
        for blank in ["\n", "\r\n"]:
            write("x.csv", "a\n" + "1" * before + "\r\n" + blank + "2\n" * 70)
            assert scalar(db, "SELECT COUNT(*) FROM 'x.csv'") == 70 + (before > 0), (before, blank)


AWKWARD = {
    "integer": [0, 7, "+7", "007", -(2**63), 2**53 + 1, None],
    "float": [0.25, -0.0, 1e300, "nan", "-inf", "1e400", None, 5],
    "text": ["", "a", "é", " a ", 'q"q', "a,b", "two\nlines", "null", "3", None],
    "any": [True, 3, 3.5, "x", [1, {"a": None}], {"b": 1, "a": 2}, 2**64, None],
}
QUESTIONS = [
    "SELECT COUNT(*) AS n, COUNT({0}) AS c, COUNT(DISTINCT {0}) AS d, MIN({0}) AS a, MAX({0}) AS z FROM {1}",
    "SELECT SUM({0}) AS s, AVG({0}) AS m FROM {1}",
    "SELECT {0}, COUNT(*) AS n, MAX(integer) AS m FROM {1} GROUP BY {0}",
    "SELECT COUNT(*) AS n, SUM(integer) AS s FROM {1} WHERE {0} > 2",
    "SELECT COUNT(*) AS n, COUNT({0}) AS c FROM {1} WHERE {0} <> '' OR {0} IS NULL",
    "SELECT integer FROM {1} WHERE {0} = 7 OR {0} <= -1.5",
]


@pytest.mark.parametrize("seed", seeds(12))
def test_a_file_answers_as_its_copy_in_a_table_does(db, seed):
    chance = random.Random(seed)
    values = {name: chance.sample(some, chance.randint(1, len(some))) for name, some in AWKWARD.items()}
    # Some columns get other values only behind the rows that are sampled.
    early = {name: some[: chance.randint(1, len(some))] for name, some in values.items()}
    records = [
        {name: chance.choice(some) for name, some in (early if row < 150 else values).items()} for row in range(400)
    ]
    line_end = chance.choice(["\n", "\r\n", "\n\n"])
    with open("x.csv", "w", newline="", encoding=chance.choice(["utf-8", "utf-8-sig"])) as file:
        writer = csv.DictWriter(file, AWKWARD, lineterminator=line_end, quoting=chance.choice([0, csv.QUOTE_ALL]))
        writer.writeheader()
        writer.writerows(records)
    members = [{name: value for name, value in record.items() if chance.random() < 0.9} for record in records]
    write("x.jsonl", line_end.join(map(json.dumps, [dict.fromkeys(AWKWARD), *members])))

    def answer(sql):
        try:
            return repr(arrow(db, sql).to_pydict())
        except RuntimeError as error:
            return str(error).partition(" (in ")[0]

    for name in ["x.csv", "x.jsonl"]:
        db.execute(f"DROP TABLE IF EXISTS t; COPY t FROM '{name}'")
        for column in AWKWARD:
            for question in QUESTIONS:
                sql = question.format(column, "{}")
                assert answer(sql.format(f"'{name}'")) == answer(sql.format("t")), (name, sql)


def test_bad_rows_are_numbered_through_the_file(db, capfd):
    good = '1,"two\nlines"\n\n' * 100_000
    write("x.csv", f"a,b\n{good}1,2,3\n{good}x,y\n")
    with pytest.raises(RuntimeError, match=r"CSV row 200001 has 3 fields; expected 2 \(in 'x.csv'\)"):
        db.execute("SELECT COUNT(*) FROM 'x.csv'")
    assert len(rows(db, "SELECT * FROM 'x.csv' LIMIT 100000")) == 100_000

    # The last row has the statement run again, and the warning still comes once.
    assert scalar(db, "SELECT COUNT(a) FROM READ_CSV('x.csv', on_bad_lines = 'Warn')") == 200_001
    assert capfd.readouterr().err == "Corvane CSV warning: skipped row 200001 with 3 fields; expected 2\n"


def test_a_broken_quote_costs_its_own_line_and_no_other(db, monkeypatch):
    lines = [f'{id},"é, ""{id}"""' if id < 150_000 and id % 5 else f"{id},bare" for id in range(200_000)]
    broken = {7: '7,"Giliap', 9: '9,"9" or so', 90_001: '90001,"two', 150_000: '150000,"open'}
    for id, line in broken.items():
        lines[id] = line
    write("x.csv", "id,text\n" + "\n".join(lines))
    expected = [id for id in range(200_000) if id not in broken]
    for window in ["1", "0"]:
        monkeypatch.setenv("CORV_CSV_WINDOW_MB", window)
        source = "READ_CSV('x.csv', on_bad_lines = 'skip')"
        assert [id for (id,) in rows(db, f"SELECT id FROM {source}")] == expected
        assert scalar(db, f"SELECT COUNT(*) FROM {source}") == len(expected)

    for content, message in {
        "\n".join(["id,text", *lines[:10]]): "CSV row 8 has text after a closing quote",
        'id,text\n1,"open\n' + "1,2\n" * 500_000: "CSV row 1 has a quote that is never closed",
    }.items():
        write("x.csv", content)
        for sql in ["SELECT * FROM 'x.csv'", "SELECT COUNT(*) FROM 'x.csv'", "COPY t FROM 'x.csv'"]:
            with pytest.raises(RuntimeError, match=message):
                db.execute(sql)


def test_types_widen_to_what_the_file_holds(db):
    write("x.csv", "n,f,late,same\n" + "7,1,,1\n" * 1000 + "07,1,a,1\n" * 998_999 + "N/A,3.5,b,1\n")
    assert rows(db, "SELECT n, COUNT(*) FROM 'x.csv' GROUP BY n") == [("7", 1000), ("07", 998_999), ("N/A", 1)]
    assert rows(db, "SELECT SUM(f), SUM(same) FROM 'x.csv'") == [(1_000_002.5, 1_000_000)]
    # These would be refused before a row is read, if the guess were the last word.
    for condition in ["late = 'b'", "late LIKE 'b%'", "UPPER(late) = 'B'", "n IN ('N/A', 'none')"]:
        assert scalar(db, f"SELECT COUNT(*) FROM 'x.csv' WHERE {condition}") == 1
    db.execute("COPY t FROM 'x.csv'")
    db.execute("CREATE TABLE u AS SELECT * FROM 'x.csv'")
    for table in "tu":
        assert rows(db, f"SELECT n, f, late, same FROM {table} WHERE _id = 1000000") == [("N/A", 3.5, "b", 1)]

    write("x.jsonl", '{"a":1,"b":null,"c":true}\n' * 200 + '{"a":2.5,"b":7,"c":[1],"late":1}')
    # Each of these names the file twice, and only the second mention shows what the first has guessed wrongly.
    assert scalar(db, "SELECT a FROM 'x.jsonl' WHERE a > (SELECT AVG(a) FROM 'x.jsonl')") == 2.5
    join = "SELECT x.a FROM 'x.jsonl' x JOIN 'x.jsonl' y ON x.late = y.late"
    assert rows(db, f"SELECT SUM(a) FROM 'x.jsonl' UNION ALL {join}") == [(202.5,), (2.5,)]
    for source in ["'x.jsonl'", "READ_JSON('x.jsonl')"]:
        assert columns(db, f"{source} WHERE a > 1") == repr({"a": [2.5], "b": [7], "c": ["[1]"], "late": [1]})
    assert scalar(db, "SELECT SUM(late) FROM 'x.jsonl'") == 1
    write("late.jsonl", "{}\n" * 100 + '{"a":1}')
    for source in ["'late.jsonl'", "'late.jsonl' LIMIT 101"]:
        assert columns(db, source) == repr({"a": [None] * 100 + [1]})
    db.execute("CREATE TABLE v AS SELECT * FROM 'x.jsonl' LIMIT 1")
    assert scalar(db, "SELECT (SELECT SUM(late) FROM 'x.jsonl') FROM v") == 1  # not the outer `late`

    write("x.csv", "k,n\n" + "007,1\n,1\n" * 200 + "x,2.5\n")
    for source in ["'x.csv'", "(SELECT * FROM 'x.csv') q", "READ_CSV('x.csv') UNION ALL SELECT 'y', 2"]:
        assert columns(db, f"{source} LIMIT 2") == repr({"k": ["007", ""], "n": [1.0, 1.0]})


@pytest.mark.parametrize(
    "query",
    [
        "SELECT a AS late, COUNT(*) AS n FROM {} GROUP BY late ORDER BY n",
        "SELECT 'x' AS late, COUNT(*) AS n FROM {} GROUP BY late ORDER BY n",
        "SELECT a % 7 AS late FROM {} ORDER BY -late, a LIMIT 3",
        "SELECT a, a % 7 AS late, ROW_NUMBER() OVER (ORDER BY late, a) AS place FROM {} ORDER BY place LIMIT 3",
        "SELECT DISTINCT ON (late) a % 7 AS late FROM {}",
    ],
)
def test_a_late_key_goes_before_an_alias(query, db):
    """As the column of a table does."""
    write("x.jsonl", "".join(f'{{"a":{i}}}\n' for i in range(200)) + '{"a":200,"late":1}\n{"a":201,"late":2}\n')
    db.execute("CREATE TABLE t AS SELECT * FROM 'x.jsonl'")
    assert rows(db, query.format("'x.jsonl'")) == rows(db, query.format("t"))


@pytest.mark.parametrize(
    ("content", "expected"),
    [
        (
            '{"b":1,"a":"2024-01-01"}\n\n{"c":true,"b":-0.5e1}',
            {"b": [1.0, -5.0], "a": ["2024-01-01", None], "c": [None, True]},
        ),
        ('{"a":1}\n{"a":"-Infinity"}\n{"a":"NaN"}', {"a": [1.0, float("-inf"), float("nan")]}),
        ('{"a":123456789012345678901}\n{"a":"\\u00e9\\n"}\n', {"a": ["123456789012345678901", "é\n"]}),
        (
            '[{"b":3},\n 7, {"b":3.5, "a":"x"}, {"a":7, "a":8}]',
            {"a": [None, None, "x", "8"], "b": [3.0, None, 3.5, None]},
        ),
        ('[{"a":{"x": [1, "\\"", null, {}, []]}},{"a":true}]', {"a": ['{"x":[1,"\\"",null,{},[]]}', "true"]}),
        (
            '{"columns":["a",1,"b"],"data":[[1,2,3],[4],5]}',
            {"a": [1, 4, None], "1": [2, None, None], "b": [3, None, None]},
        ),
        ('{"z":{"10":"x","2":"y"},"a":{"2":null,"10":1.5}}', {"z": ["y", "x"], "a": [None, 1.5]}),
        ("[{},{}]", {}),
        ('{"10":{"a":1},"7":{"a":2}}', {"a": [2, 1]}),
        ('{"user":{"name":"x"},"n":1}\n', {"n": [1], "user": ['{"name":"x"}']}),
        ('\ufeff[{"a":1}]', {"a": [1]}),
        ('\ufeff{"a":1}\n{"a":2}', {"a": [1, 2]}),
    ],
)
def test_json_shapes(db, content, expected):
    write("x.json", content)
    assert columns(db, "(SELECT DISTINCT * FROM 'x.json') x") == repr(expected)


@pytest.mark.parametrize(
    ("name", "content", "message"),
    [
        ("x.xlsx", "", "Unsupported file format for 'x.xlsx'. Supported: .csv, .tsv"),
        ("x.csv", None, "Cannot open CSV file 'x.csv': No such file"),
        ("x.json", None, "Cannot open JSON file 'x.json': No such file"),
        ("x.parquet", None, "Cannot open Parquet file 'x.parquet': No such file"),
        ("x.csv", b"a\nx\n\xc3\n\xa9\n", "CSV row 2: column 'a' holds bytes that are not UTF-8"),
        ("x.csv", "a,b\r1,2\r", "CSV lines must end in a line feed"),
        ("x.csv", '"a","b"\r"1","2"\r', "CSV lines must end in a line feed"),
        ("x.csv", '"a"b,c\n1,2\n', "CSV header has text after a closing quote"),
        ("x.csv", "a,b\n1,2".encode("utf-16"), "The text is UTF-16"),
        ("x.json", b"\xfe\xff" + '{"a":1}'.encode("utf-16-be"), "The text is UTF-16"),
        ("x.csv", b"\x28\xb5\x2f\xfd\x04\0A\0\0a,b\n1,2\n", "The text is compressed by zstd"),
        ("x.json", "7", "Unsupported top-level JSON type"),
        ("x.json", '[1,{"a":1}]', "Expected array of objects"),
        ("x.json", '7\n{"a":1}', "JSON schema inference: Expected JSON record to be an object, found number"),
        ("x.json", '[{"a":1},', "JSON schema inference: Not valid JSON"),
        ("x.json", '{"a":1}\n' * 200 + '{"a":', "Not valid JSON: Invalid value at row 201 (in 'x.json')"),
        ("x.json", '{"a":1}\n' * 200 + '{"b":1}\n{"a":', "Not valid JSON: Invalid value at row 202 (in 'x.json')"),
        ("x.json", '{"a":' * 100_000, "Nested too deeply"),
        ("x.json", '{"a":{"0":1,"1":2},"b":{"1":5,"2":6}}', "columns 'a' and 'b' do not have the same row numbers"),
    ],
    ids=range(19),
)
def test_refusals(db, name, content, message):
    if content is not None:
        write(name, content)
    with pytest.raises(RuntimeError, match=re.escape(message)):
        db.execute(f"SELECT * FROM '{name}'")


def test_an_option_is_used_or_refused(db):
    table = pa.table({"g": ["a", "b"], "n": [1, 2]})
    pq.write_table(table, "x.parquet")
    write("x.csv", "g,n\na,1\nb,2\n")
    write("x.json", '{"g":"a","n":1}\n{"g":"b","n":2}')
    for option, message in {
        "filter = 'g=a'": "takes a column, an operator and a number, not 'g=a'",
        "filter = 'n'": "takes a column, an operator and a number, not 'n'",
        "filter = 'nosuch>1'": "Column 'nosuch' not found",
        "columns = 'nosuch'": "Column 'nosuch' not found",
    }.items():
        for source in ["READ_CSV('x.csv'", "READ_PARQUET('x.parquet'"]:
            with pytest.raises(RuntimeError, match=message):
                db.execute(f"SELECT * FROM {source}, {option})")
    with pytest.raises(RuntimeError, match="takes a column of numbers"):
        db.execute("SELECT * FROM READ_PARQUET('x.parquet', filter = 'g>1')")
    with pytest.raises(RuntimeError, match="takes a column, an operator and a number"):
        db.execute("COPY t FROM 'x.csv' (filter 'g=a')")
    for source in ["READ_JSON('x.json'", "READ_PARQUET('x.parquet'"]:
        assert len(rows(db, f"SELECT * FROM {source}, on_bad_lines = 'error')")) == 2
        with pytest.raises(RuntimeError, match="Bad lines can be passed over in CSV files only"):
            db.execute(f"SELECT * FROM {source}, on_bad_lines = 'skip')")


@pytest.mark.parametrize("indent", [None, 2])
def test_long_json_is_cut_between_its_records(db, indent, monkeypatch):
    monkeypatch.setenv("CORV_CSV_WINDOW_MB", "1")
    records = [
        {"id": id, "items": [{"k": "},{"}] * (id % 4), "text": "\\é" * (id % 9000 == 1) * 99_999}
        for id in range(30_000)
    ]
    write("x.json", json.dumps(records, indent=indent))
    write("x.jsonl", "\n".join(json.dumps(record, indent=indent) for record in records))
    for name in ["x.json", "x.jsonl"]:
        found = arrow(db, f"SELECT * FROM '{name}'").to_pylist()
        assert [row | {"items": json.loads(row["items"])} for row in found] == records


@pytest.mark.skipif(SANITIZED, reason="the sanitizer's own memory hides the engine's")
def test_many_columns_take_little_memory_or_are_refused(db):
    write("wide.csv.gz", gzip.compress(b"," * 4_000_000 + b"\n"))
    write("keys.jsonl", "".join(f'{{"id":1,"key{n}":1}}\n' for n in range(10_000)))
    # Here few rows fit a batch, and its arrays take far more than their values.
    write("few.jsonl", "".join(json.dumps({f"key{n}_{k}": 1 for k in range(100)}) + "\n" for n in range(1000)))
    write("values.json.gz", gzip.compress(b"[1" + b",1" * (8 << 20) + b"]"))
    # In the worst case each of 10,000 rows has a field and a value for each key: 2.4 GB.
    limited = """
        import os, resource
        from support import *
        db = open_memory_database()
        scalar(db, "SELECT 1")
        resource.setrlimit(resource.RLIMIT_DATA, [1_500_000_000] * 2)
        assert len(rows(db, "SELECT * FROM 'keys.jsonl' WHERE key7 = 1")[0]) == 10_001
        os.environ["CORV_QUERY_MEMORY_MB"] = "64"
        for query in "SELECT COUNT(*) FROM 'wide.csv.gz'", "SELECT * FROM 'few.jsonl'", "SELECT * FROM 'values.json.gz'":
            try:
                print(len(rows(db, query)))
            except RuntimeError as error:
                print(error)
    """
    assert run_python(limited, env={"OPENBLAS_NUM_THREADS": "1"}).count("query memory budget exceeded") == 3


@pytest.mark.skipif(SANITIZED, reason="the sanitizer's own memory hides the engine's")
def test_an_export_of_many_columns_takes_little_memory():
    """The longest text of a DOUBLE has more than 300 digits, for which each cell needs room."""
    export = """
        from support import *
        db = open_memory_database()
        db.create_table("wide")
        db.store_columnar(dict.fromkeys((f"c{n}" for n in range(1500)), [0.5] * 1024))
        def peak():
            return int(open("/proc/self/status").read().split("VmHWM:")[1].split()[0]) / 1024
        before = peak()
        for name in "wide.csv", "wide.jsonl":
            db.execute(f"COPY wide TO '{name}'")
            assert scalar(db, f"SELECT SUM(c7 + c1499) FROM '{name}'") == 1024
        print(peak() - before)
    """
    assert float(run_python(export)) < 300  # MB


def test_files_of_other_writers(db):
    data = {"flag": [True, False, None], "n": [1, -2, 2**53 + 1], "s": ['a,"b"\n', "é", "c"], "x": [0.5, None, 1e-3]}
    table, frame, polars = pa.table(data), pd.DataFrame(data), pl.DataFrame(data)
    for orient in ["records", "split", "columns", "index"]:
        frame.to_json(f"pandas_{orient}.json", orient=orient)
    frame.to_json("pandas.jsonl", orient="records", lines=True)
    frame.to_csv("pandas.csv", index=False)
    frame.to_parquet("pandas.parquet")
    polars.write_json("polars.json")
    polars.write_ndjson("polars.ndjson")
    polars.write_csv("polars.csv")
    polars.write_parquet("polars.parquet")
    for name in ["duckdb.csv", "duckdb.json", "duckdb.parquet"]:
        duckdb.connect().from_arrow(table).query("t", f"COPY t TO '{name}'")
    for path in Path().glob("[pd]*.*"):
        names = ["n", "s", "x"] if path.suffix == ".csv" else list(data)
        assert arrow(db, f"SELECT {', '.join(names)} FROM '{path}'") == table.select(names), path


def test_what_parquet_columns_become(db):
    noon = datetime(2024, 3, 1, 12, 0, 0, 5)
    cases = [
        (pa.int8(), -5, -5),
        (pa.uint64(), 2**63 - 1, 2**63 - 1),
        (pa.float32(), 1.5, 1.5),
        (pa.decimal128(18, 0), Decimal(10**18 - 1), 10**18 - 1),
        (pa.decimal128(10, 2), Decimal("-1234.57"), -1234.57),
        (pa.decimal256(50, 20), Decimal("1.1"), 1.1),
        (pa.large_string(), "é", "é"),
        (pa.dictionary(pa.int8(), pa.string()), "a", "a"),
        (pa.date64(), date(1960, 1, 2), date(1960, 1, 2)),
        (pa.timestamp("ns", "Asia/Tokyo"), pd.Timestamp(noon, tz=UTC) + pd.Timedelta(7, "ns"), noon),
        (pa.timestamp("ns"), pd.Timestamp(-1), datetime(1969, 12, 31, 23, 59, 59, 999999)),
        (pa.timestamp("s"), datetime(1960, 1, 2), datetime(1960, 1, 2)),
        (pa.list_(pa.float32(), 2), [1.0, 2.5], [1.0, 2.5]),
        (pa.binary(2), b"\xff\0", b"\xff\0"),
        (pa.uuid(), UUID(int=10), "00000000-0000-0000-0000-00000000000a"),
        (pa.time32("ms"), time(12, 30), "12:30:00.000"),
        (pa.duration("ms"), timedelta(seconds=1.5), "1500 ms"),
        (pa.list_(pa.uint64()), [2**64 - 1, None], f"[{2**64 - 1},null]"),
        (
            pa.struct({"d": pa.date32(), "l": pa.list_(pa.string())}),
            {"d": date(2024, 3, 1), "l": ['"']},
            '{"d":"2024-03-01","l":["\\""]}',
        ),
        (pa.map_(pa.int32(), pa.decimal128(3, 2)), [(1, Decimal("0.10"))], '{"1":0.10}'),
        (pa.null(), None, None),
    ]
    pq.write_table(pa.table({str(type): pa.array([None, given], type) for type, given, _ in cases}), "x.parquet")
    expected = {str(type): [None, value] for type, _, value in cases}
    assert columns(db, "'x.parquet'") == repr(expected)
    db.execute("COPY t FROM 'x.parquet'")
    assert columns(db, "t") == repr({"_id": [1, 2]} | expected)

    pq.write_table(pa.table({"big": pa.array([2**63], pa.uint64())}), "x.parquet")
    with pytest.raises(RuntimeError, match="Column 'big'.*x.parquet"):
        db.execute("SELECT * FROM 'x.parquet'")


def test_parquet_footers_and_pages_that_tell_untruths(db):
    # Thrift writes a number as its field's distance to the one before, its type, and twice its value. The first page
    # begins with its kind, its size once it is decompressed, and its size.
    one_page = {"use_dictionary": False, "data_page_size": 2 << 20, "max_rows_per_page": 1 << 20}
    pq.write_table(pa.table({"n": [0] * 140_000}), "x.parquet", write_batch_size=1 << 20, **one_page)
    whole = Path("x.parquet").read_bytes()
    write("x.parquet", whole[:7] + b"\xfe\xff\xff\x7f" + whole[11:])
    with pytest.raises(RuntimeError, match="A page of 134217728 bytes is larger than its column chunk"):
        db.execute("SELECT * FROM 'x.parquet'")

    pq.write_table(pa.table({"n": [5, 6, 7]}), "x.parquet", compression="NONE", use_dictionary=False)
    whole = Path("x.parquet").read_bytes()
    write("x.parquet", whole[:9] + b"\xfe\xff\xff\xff\x0f" + whole[10:])
    with pytest.raises(RuntimeError, match="A page of 2147483648 bytes is larger than its column chunk"):
        db.execute("SELECT * FROM 'x.parquet'")

    # The number of rows stands before the list of row groups.
    assert whole.count(b"\x16\x06\x19\x1c") == 1
    write("x.parquet", whole.replace(b"\x16\x06\x19\x1c", b"\x16\x00\x19\x1c"))
    assert rows(db, "SELECT n FROM 'x.parquet' WHERE n > 5") == [(6,), (7,)]
    assert scalar(db, "SELECT COUNT(*) FROM 'x.parquet'") == 3


def test_parquet_statistics_rule_out_no_matching_row(db):
    count = 3000
    table = pa.table(
        {
            "i": pa.array([None if n % 700 == 0 else n + 2**31 - 1500 for n in range(count)], pa.uint32()),
            "f": pa.array([float("nan") if n % 900 == 0 else n / 4 for n in range(count)], pa.float32()),
            "s": [f"{'aéz'[n // 1000]}{n // 100}" for n in range(count)],
            "at": pa.array(range(count), pa.timestamp("ms")),
        }
    )
    pq.write_table(table, "x.parquet", row_group_size=500)
    db.execute("COPY t FROM 'x.parquet'")
    for condition in ["i >= 2147483648", "i IS NULL", "f < 130", "s > 'z'", "s = 'é12'", "at > '1970-01-01 00:00:02'"]:
        expected = rows(db, f"SELECT i, s FROM t WHERE {condition}")
        assert expected and rows(db, f"SELECT i, s FROM 'x.parquet' WHERE {condition}") == expected
    narrowed = "READ_PARQUET('x.parquet', filter = 'i<2147482151', columns = 's\x1fat')"
    assert rows(db, f"SELECT s FROM {narrowed} WHERE at > '1970-01-01 00:00:00.001'") == [("a0",)]


def test_extremes_and_pages_of_parquet_that_its_footer_may_answer(db):
    table = pa.table(
        {
            "i": pa.array([None if n % 7 == 0 else n * 7919 % 3000 for n in range(3000)], pa.int16()),
            "null": pa.array([None] * 3000, pa.int64()),
            "zero": [0.0, -0.0, 5.0][:1] * 1000 + [-0.0] * 1000 + [5.0] * 1000,
            "nan": [float("nan") if n < 1000 or n % 3 == 0 else n / 8 for n in range(3000)],
            "s": [f"{'é' * 100}{n:04}" for n in range(3000)],
            "at": pa.array([n * 1001 for n in range(3000)], pa.timestamp("ns")),
        }
    )
    db.create_table("t")
    for statistics in True, ["i"], False:
        pq.write_table(table, "x.parquet", row_group_size=700, write_statistics=statistics)
        for name in table.column_names:
            query = f"SELECT MIN({name}), MAX({name}), MIN({name}) FROM"
            # The other one adds nothing, but must be computed.
            expected = f"SELECT MIN(v), MAX(v), MIN(v) FROM (SELECT {name} AS v FROM 'x.parquet' WHERE i + 0 = i OR i IS NULL) q"
            assert repr(rows(db, f"{query} 'x.parquet'")) == repr(rows(db, expected)), (name, statistics)
        assert rows(db, "SELECT MAX(i) FROM 'x.parquet' WHERE i < 1000") == [(999,)]
    whole = rows(db, "SELECT s, i FROM 'x.parquet'")
    for offset in 0, 699, 700, 701, 2100, 2999, 3000, 9999:
        for limit in 1, 900:
            page = f"SELECT s, i FROM 'x.parquet' LIMIT {limit} OFFSET {offset}"
            assert rows(db, page) == whole[offset : offset + limit], page


@pytest.mark.parametrize("numbers", [pa.float32(), pa.float64(), pa.int8()], ids=str)
@pytest.mark.parametrize("list_of", [pa.list_, pa.large_list])
def test_a_vector_column_takes_the_lists_of_a_parquet_file(list_of, numbers, db):
    db.execute("CREATE TABLE t (v FLOAT32_VECTOR)")
    vectors = [[1, 2], None, [-3, 4]]
    for last, refusal in ([1, None], "finite .row 4"), ([], "non-empty .* .row 4"), ([1], "expected 2, got 1 at row 4"):
        pq.write_table(pa.table({"v": pa.array([*vectors, last], list_of(numbers))}), "x.parquet")
        with pytest.raises(RuntimeError, match=refusal):
            db.execute("COPY t FROM 'x.parquet'")
    db.execute("INSERT INTO t SELECT v FROM 'x.parquet' LIMIT 3")
    assert rows(db, "SELECT v FROM t") == [(vector,) for vector in vectors]


def test_distances_to_parquet_lists_are_those_to_their_text(db):
    nan = float("nan")
    lists = [[1.0, 2.5], None, [0.1, -0.0], [1.0], [None, 1.0], [], [nan, 1.0], [3e38, 1e-40], [0.3, 0.2]]
    # Half-way between two 32-bit floats, and beyond all. Now the empty list is in the middle, and meets itself.
    lists += [[1 + 2**-24, 9.0], [1e39, 1.0]]
    for width in [pa.list_(pa.float32()), pa.large_list(pa.float32()), pa.list_(pa.float64())]:
        table = pa.table({"n": range(len(lists)), "v": pa.array(lists, width), "w": pa.array(lists[::-1], width)})
        pq.write_table(table, "x.parquet", row_group_size=5)
        for source in "'x.parquet' f", "'x.parquet' f JOIN 'x.parquet' g ON f.n = g.n":
            for call in "L2_DISTANCE({}, [1, 2])", "COSINE_DISTANCE([1, 2], {})", "L1_DISTANCE({}, {})":
                packed, text = (call.format(*forms) for forms in [("f.v", "f.w"), ("CONCAT(f.v)", "CONCAT(f.w)")])
                found = rows(db, f"SELECT f.n, {packed} AS d, {text} AS e, f.v FROM {source} ORDER BY {packed}, f.n")
                assert [repr(row[1]) for row in found] == [repr(row[2]) for row in found], (width, call)
                assert any(row[1] is not None for row in found) and ("[1.0,2.5]" in {row[3] for row in found})
        grouped = rows(db, "SELECT v, L2_DISTANCE(v, [1, 2]) AS d FROM 'x.parquet' GROUP BY v HAVING d < 2")
        assert [text for text, _ in grouped] == ["[1.0,2.5]", "[0.3,0.2]"]


@pytest.mark.parametrize("limit", [1, 20, 3000])
def test_pages_of_parquet_in_order(db, limit):
    count = 30_000
    values = [None if n % 50 == 7 else float("nan") if n % 60 == 8 else n * 7919 % count / 4 for n in range(count)]
    table = pa.table(
        {"n": range(count), "x": values, "few": [n % 3 for n in range(count)], "s": map(str, range(count))}
    )
    pq.write_table(table, "x.parquet", row_group_size=700)
    for query in "x DESC", "x", "few, x DESC NULLS LAST", "few DESC", "s":
        for condition in "", "WHERE n > 9000 ":
            sql = f"SELECT n, s FROM 'x.parquet' {condition}ORDER BY {query}"
            assert rows(db, f"{sql} LIMIT {limit} OFFSET 3") == rows(db, sql)[3 : limit + 3], sql


@pytest.mark.parametrize("version", ["1.0", "2.0"])
def test_a_condition_on_parquet_picks_rows_from_pages_of_all_kinds(db, version):
    count = 150_000
    table = pa.table(
        {
            "id": range(count),
            "k": [n * 7919 % count for n in range(count)],
            "text": [None if n % 3 == 0 else f"{n} {'x' * (n % 50)}" for n in range(count)],
            "few": [f"v{n // 1000 % 7}" for n in range(count)],
            "list": [[n] * (n % 4) for n in range(count)],
            "pair": [{"a": n, "b": str(n)} for n in range(count)],
        }
    )
    pq.write_table(table, "x.parquet", row_group_size=70_000, data_page_size=5000, data_page_version=version)
    db.execute("COPY t FROM 'x.parquet'")
    for condition in [
        "k = 5",
        "k < 40",
        "k < 40 OR id BETWEEN 30000 AND 69999",
        "k % 2 = 0 AND few <> 'v3'",
        "text LIKE '149%'",
        "id >= 0",
        "k < 0",
    ]:
        for wanted in ["*", "few, text, k", "id"]:
            for limit in ["", " LIMIT 30"]:
                found, expected = (
                    arrow(db, f"SELECT {wanted} FROM {source} WHERE {condition}{limit}").to_pydict()
                    for source in ["'x.parquet'", "(SELECT id, k, text, few, list, pair FROM t) t"]
                )
                assert found == expected, (condition, wanted, limit)
    # A column whose values may be wanted as they are written is read twice.
    db.execute("CREATE TABLE pairs (a BIGINT, b BIGINT)")
    db.execute("INSERT INTO pairs SELECT id, id + 1 AS next FROM 'x.parquet' WHERE few = 'v3'")
    assert rows(db, "SELECT a, b FROM pairs") == [(n, n + 1) for n in range(count) if n // 1000 % 7 == 3]


@pytest.mark.sizes
def test_only_what_is_needed_is_read(db):
    def bytes_read(sql):
        before = int(Path("/proc/self/io").read_text().split()[1])
        db.execute(sql)
        return int(Path("/proc/self/io").read_text().split()[1]) - before

    frame = pl.DataFrame({"id": range(500_000)}).with_columns(
        pl.col("id").hash(n).alias(f"c{n}") // 2 for n in range(7)
    )
    frame.write_csv("x.csv")
    frame.write_ndjson("x.jsonl")
    pq.write_table(frame.to_arrow(), "x.parquet", row_group_size=100_000)
    size = os.path.getsize("x.parquet")
    db.execute("SELECT COUNT(*) FROM 'x.parquet'")  # the first query of a process also reads what the system is like
    assert bytes_read("SELECT COUNT(*) FROM 'x.parquet'") < 100_000
    assert size / 10 < bytes_read("SELECT MAX(c3 + 1) FROM 'x.parquet'") < size / 6
    assert bytes_read("SELECT MIN(c3), MAX(c3) FROM 'x.parquet'") < 100_000
    assert bytes_read("SELECT c0 FROM 'x.parquet' LIMIT 1 OFFSET 400000") < size / 25
    assert bytes_read("SELECT * FROM 'x.parquet' WHERE id = 250000") < size / 4
    assert bytes_read("SELECT c0 FROM 'x.parquet' LIMIT 1") < size / 25
    for name in ["x.csv", "x.jsonl"]:  # the first 32 MB tell the types
        assert bytes_read(f"SELECT * FROM '{name}' LIMIT 10") < 35_000_000 < os.path.getsize(name) / 2


@pytest.mark.parametrize("name", ["x.csv", "x.csv.gz", "x.jsonl", "array.json", "columns.json", "x.parquet"])
def test_a_damaged_file_gives_rows_or_names_itself(db, name):
    frame = pd.DataFrame({"n": range(300), "s": ['a,"é"', "b", None] * 100, "l": [[0.5], [], [1, 2]] * 100})
    if name.endswith("parquet"):
        frame.to_parquet(name, compression=None, row_group_size=200)
    elif "json" in name:
        frame.to_json(name, orient="columns" if "columns" in name else "records", lines=name.endswith("l"))
    else:
        frame.to_csv(name)
    whole, chance = Path(name).read_bytes(), random.Random(name)
    for round in range(400):
        damaged = bytearray(whole if round % 4 else whole[: chance.randrange(3, len(whole))])
        for _ in range(round % 4):
            damaged[chance.randrange(len(damaged))] = chance.choice([*b'"\n,{}[]\0\xff', chance.randrange(256)])
        write(name, damaged)
        try:
            found = arrow(db, f"SELECT * FROM '{name}'")
            found.validate(full=True)
            assert scalar(db, f"SELECT COUNT(*) FROM '{name}'") == len(found)
        except RuntimeError as error:
            assert name in str(error)


def test_a_file_that_is_shortened_meanwhile_is_no_shorter_answer(db, monkeypatch):
    monkeypatch.setenv("CORV_CSV_WINDOW_MB", "1")
    for delay in [0.001, 0.004, 0.016]:
        write("x.csv", "a,b\n" + "1,2\n" * 8_000_000)
        (shorten := threading.Timer(delay, os.truncate, ["x.csv", 404])).start()
        try:
            assert scalar(db, "SELECT SUM(a) FROM 'x.csv'") in (100, 8_000_000)
        except RuntimeError as error:
            assert "x.csv" in str(error)
        shorten.join()


def test_a_count_of_json_objects_by_a_member(db):
    lines = [{"x": value} for value in [1, 2.5, "3", " 3", "4.5", "text", None, True, [5], 2**53 + 1]]
    lines += [{"a": {"x": 3}}, {"p": {"x": 1}, "x": 5}] + [{"a": 1}] * 100 + [{"late": "7", "late.x": 5}]
    write("t.jsonl", "\n".join(map(json.dumps, lines)) + "\n\n")
    count = "SELECT COUNT(*) FROM read_json('t.jsonl') WHERE "
    for condition, expected in [
        ("x = 3", 1),
        ("2 < x", 5),
        ("t.x >= 4.5", 3),
        ("x != 1", 5),
        ("x = 9007199254740993", 1),
        ("x = 9007199254740992", 0),
        ("late <= 7", 1),
        ("-1.5 < late", 1),
        ('"late.x" > 4', 1),
        ('read_json."late.x" < 4', 0),
    ]:
        assert scalar(db, count + condition) == expected, condition
    write("named.jsonl", '{"24h":1,"n":5}\n{"n":6}\n{"24h":1,"n":1}')
    assert scalar(db, """SELECT COUNT("24h") FROM read_json('named.jsonl') WHERE n > 3""") == 1
    db.execute("CREATE TABLE o (x BIGINT); INSERT INTO o VALUES (1), (2), (3), (4)")
    lines = len(rows(db, "SELECT x FROM 't.jsonl'"))
    assert rows(db, f"SELECT ({count} o.x > 2) FROM o") == [(0,), (0,), (lines,), (lines,)]
    assert rows(db, f"SELECT ({count.replace(' WHERE', ' o WHERE')} o.x = 3) FROM o") == [(1,)] * 4
    paid = "FROM read_json('paid.jsonl') WHERE paid"
    for last, expected in [("true", 102), ("2", 0)]:  # then the column turns out to be text, and words are no numbers
        write("paid.jsonl", '{"paid":true}\n{"paid":false}\n{"paid":null}\n' * 101 + f'{{"paid":{last}}}')
        assert scalar(db, f"SELECT COUNT(*) {paid} = 1") == expected
    write("paid.jsonl", '{"paid":true}\n{"paid":false}')
    for condition in ["= 1", "<> 1", ">= 0", "< 0.5"]:
        assert scalar(db, f"SELECT COUNT(*) {paid} {condition}") == len(rows(db, f"SELECT * {paid} {condition}"))
    with pytest.raises(RuntimeError, match="Column 'none' not found"):
        rows(db, count + "none > 1")
    for empty in " \n\n", "{}\n{}\n":
        write("t.jsonl", empty)
        assert scalar(db, count + "x > 1") == 0


def test_a_quote_at_every_offset(db, tmp_path):
    """The scanner looks at 64 bytes at a time."""
    for shift in range(70):
        (tmp_path / "q.csv").write_text("s,n\n" + "x" * shift + '5" pipe,1\ny,2\n"z",3\n')
        assert rows(db, f"SELECT s, n FROM '{tmp_path}/q.csv'") == [("x" * shift + '5" pipe', 1), ("y", 2), ("z", 3)]
