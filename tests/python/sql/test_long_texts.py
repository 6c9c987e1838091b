"""Few long texts that many rows name make small tables, and no statement may give each row a copy of its own."""

import pyarrow as pa
import pyarrow.compute as pc
import pyarrow.parquet as pq
import pytest
from support import SANITIZED, open_database, rows, run_python
from support.table_format import read_table

ROWS, LENGTH = 50_000, 100_000
ALL = ROWS * LENGTH  # 5 GB, if each row had its own

# Prints the answer of each statement, and by how many MiB it has let the process grow.
MEASURE = """
    import re, sys
    from support import open_database, rows
    db = open_database(sys.argv[1])
    def megabytes(name):
        return int(re.search(name + r":\\s*(\\d+)", open("/proc/self/status").read())[1]) // 1024
    for statement in sys.argv[2:]:
        open("/proc/self/clear_refs", "w").write("5")
        before = megabytes("VmRSS")
        answer = rows(db, statement)
        print((answer, megabytes("VmHWM") - before))
"""

STATEMENTS = {
    "CREATE TABLE docs AS SELECT n, body FROM visits JOIN five ON n % 5 = k": None,
    "CREATE TABLE sorted AS SELECT n, body FROM docs ORDER BY body, n": None,
    "INSERT OVERWRITE sorted SELECT n, body FROM docs": None,
    "INSERT INTO sorted VALUES (-1, 'short')": None,
    "SELECT SUM(LENGTH(body)) FROM sorted": ALL + 5,
    "SELECT SUM(LENGTH(a.body)) FROM sorted a JOIN docs b ON a.n = b.n": ALL,
    "SELECT SUM(LENGTH(body)) FROM (SELECT body FROM sorted ORDER BY n) q": ALL + 5,
    "SELECT SUM(LENGTH(d.body)) FROM five d LEFT JOIN visits v ON d.k = v.n % 5": ALL,
    "SELECT SUM(LENGTH(COALESCE(body, CONCAT(n)))) FROM docs": ALL,
    "SELECT SUM(LENGTH(IF(n < 10, CONCAT(n), body))) FROM docs": ALL - 10 * LENGTH + 10,
    "SELECT SUM(LENGTH(COALESCE((SELECT body FROM five WHERE k = v.n % 5), 'x'))) FROM visits v": ALL,
    "SELECT COUNT(*) FROM five WHERE body IN (SELECT body FROM docs)": 5,
    "ALTER TABLE docs ADD COLUMN copy TEXT": None,
    "UPDATE docs SET copy = body": None,
    "UPDATE docs SET copy = 'short' WHERE n = 7": None,
    "SELECT SUM(LENGTH(copy)) FROM docs": ALL - LENGTH + 5,
    "ANALYZE docs": None,
    "CREATE INDEX by_body ON docs (body)": None,
    "DELETE FROM sorted": None,
    "SELECT SUM(LENGTH(body)) FROM 'coded.parquet'": ALL,
    "SELECT SUM(LENGTH(body)) FROM 'plain.parquet'": ALL,  # the same, but the type doesn't tell of the dictionary
}


@pytest.mark.skipif(SANITIZED, reason="the size of the process says nothing")
def test_no_statement_copies_a_long_text_for_each_row(tmp_path):
    db = open_database(tmp_path)
    db.create_table("five")
    db.store_columnar({"k": list(range(5)), "body": [letter * LENGTH for letter in "abcde"]})
    db.create_table("visits")
    db.store_columnar({"n": list(range(ROWS))})
    db.close()
    texts = pa.DictionaryArray.from_arrays([i % 5 for i in range(ROWS)], [letter * LENGTH for letter in "abcde"])
    pq.write_table(pa.table({"body": texts}), tmp_path / "coded.parquet")
    pq.write_table(pa.table({"body": texts}), tmp_path / "plain.parquet", store_schema=False)
    lines = run_python(MEASURE, tmp_path, *STATEMENTS, env={"CORV_QUERY_MEMORY_MB": "64"}, cwd=tmp_path).splitlines()
    for (statement, expected), line in zip(STATEMENTS.items(), lines, strict=True):
        answer, growth = eval(line)
        assert expected is None or answer == [(expected,)], statement
        assert growth < 300, statement


def test_one_long_text_counts_for_the_rows_that_name_it(tmp_path, monkeypatch):
    """Not for all rows: neither on the way out, nor where row groups are cut."""
    monkeypatch.setenv("CORV_QUERY_MEMORY_MB", "16")
    db = open_database(tmp_path)
    db.create_table("long")
    db.store_columnar({"k": [0, 1], "body": ["x" * 1_000_000, "short"]})
    db.create_table("visits")
    db.store_columnar({"n": list(range(ROWS))})
    query = "SELECT n, body FROM visits JOIN long ON k = IF(n = 7, 0, 1)"
    db.execute(f"CREATE TABLE joined AS {query}")
    assert len(read_table((tmp_path / "joined.corv").read_bytes()).row_groups) == 1
    with pa.ipc.open_stream(db._execute_arrow_ipc(query)) as result:
        assert pc.sum(pc.utf8_length(result.read_all()["body"])).as_py() == 1_000_000 + 5 * (ROWS - 1)


def test_statistics_hold_the_beginnings_of_long_texts(db, tmp_path):
    db.create_table("t")
    db.store_columnar({"s": [f"{'é' * 100_000}{i % 10}" for i in range(50)]})
    assert rows(db, "ANALYZE t")[1] == ("s", "Utf8", 50, 0, 10, "é" * 64, "é" * 64)
    assert (tmp_path / "t.corv.cbo_stats").stat().st_size < 10_000
