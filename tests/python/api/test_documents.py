"""The examples of the documents do what the documents say.

A line of Python or SQL that ends in `# → value` or `-- → value` has that answer. The blocks of a document run in order.
"""

import ast
import re
from pathlib import Path

import pytest
from support import rows

ROOT = Path(__file__).parents[3]
DOCUMENTS = [ROOT / "README.md", *sorted((ROOT / "docs").glob("*.md"))]


def blocks(document, language):
    """The line and the text of each code block."""
    text = document.read_text()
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
    names = {}
    for line, code in blocks(document, "python"):
        run_python(code, names, f"{document.name}:{line}")
    for line, code in blocks(document, "sql"):
        run_sql(code, db, f"{document.name}:{line}")


def test_every_function_is_documented():
    """The names in the tables of `src/query/executor/functions/` are those in the tables of docs/sql.md."""
    entries = "".join(path.read_text() for path in (ROOT / "src/query/executor/functions").glob("*.cc"))
    names = {name for row in re.findall(r'^    \{"([A-Z0-9_ ]+)", \d', entries, re.MULTILINE) for name in row.split()}
    assert len(names) > 100
    text = (ROOT / "docs/sql.md").read_text()
    assert {name for name in names if not re.search(rf"`{name}\b", text)} == set()
