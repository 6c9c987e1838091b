"""The module, the class, and how its methods take their arguments."""

import ast
import importlib.metadata
import inspect
import subprocess
import sys
from pathlib import Path

import corvane
import pytest
from corvane import CorvStorage
from support import run_python


def test_stubs_have_the_signatures_of_the_class():
    [stub] = [
        node
        for node in ast.parse((Path(corvane.__file__).parent / "_core.pyi").read_text()).body
        if isinstance(node, ast.ClassDef) and node.name == "CorvStorage"
    ]
    stubbed = {}
    for function in filter(lambda node: isinstance(node, ast.FunctionDef), stub.body):
        names = [argument.arg for argument in function.args.args[1:]]
        stubbed[function.name] = names, [ast.literal_eval(default) for default in function.args.defaults]

    def described(callable):
        parameters = [each for each in inspect.signature(callable).parameters.values() if each.name != "self"]
        return [each.name for each in parameters], [each.default for each in parameters if each.default != each.empty]

    methods = {name: described(method) for name, method in vars(CorvStorage).items() if not name.startswith("__")}
    assert stubbed == {"__new__": described(CorvStorage), **methods}


@pytest.mark.parametrize("before", ["", "import pyarrow.compute"])
def test_import_with_and_without_pyarrow(before, tmp_path):
    code = f"{before}\nimport corvane._core as core; print(core.__version__)"
    assert run_python(code, cwd=tmp_path) == importlib.metadata.version("corvane") + "\n"


def test_there_is_one_module_in_a_process():
    run_python("""
        import importlib, sys
        import corvane._core as first
        del sys.modules["corvane._core"]
        assert importlib.import_module("corvane._core") is first

        if sys.version_info < (3, 13):
            import _xxsubinterpreters as interpreters
            try:
                interpreters.run_string(interpreters.create(), "import corvane._core")
            except interpreters.RunFailedError as error:
                assert "ImportError" in str(error)
            else:
                sys.exit("a second interpreter got in")
    """)


@pytest.mark.parametrize(
    ("call", "error", "message"),
    [
        (lambda db: db.use_table(), TypeError, "missing .*'name'"),
        (lambda db: db.use_table(5), TypeError, "argument 'name'"),
        (lambda db: db.use_table("a", "b"), TypeError, "at most 1"),
        (lambda db: db.use_table("a", name="b"), TypeError, "multiple values for argument 'name'"),
        (lambda db: db.use_table(table="a"), TypeError, "unexpected keyword argument 'table'"),
        (lambda db: db.use_table(name="a"), ValueError, "^Table not found: a$"),
        (lambda db: db.store([]), TypeError, "'data'.*PyDict"),
        (lambda db: db.store({1: 2}), TypeError, "PyString"),
        (lambda db: db.store_batch(({},)), TypeError, "PyList"),
        (lambda db: db.store_batch([{}, 1]), TypeError, "PyDict"),
        (lambda db: db.delete_batch("12"), TypeError, "argument 'ids'"),
        (lambda db: db.retrieve_many({1}), TypeError, "Sequence"),
        (lambda db: db.query("1=1", -1), OverflowError, "argument 'limit'"),
        (lambda db: db.set_auto_flush(None), TypeError, "argument 'rows'"),
        (lambda db: db.store({}), ValueError, r"^No table selected\. Call create_table\(\) or use_table\(\) first\.$"),
        (lambda db: db.delete(-1), ValueError, "No table selected"),
        (lambda db: db.execute("SELEC 1"), RuntimeError, "SELECT"),
        (lambda db: CorvStorage.current_table(5), TypeError, "CorvStorage"),
        (lambda db: CorvStorage("x", 1), TypeError, "argument 'drop_if_exists'"),
        (lambda db: CorvStorage("x", durability="fastest"), ValueError, "Invalid durability level 'fastest'"),
    ],
)
def test_wrong_calls(db, call, error, message):
    with pytest.raises(error, match=message):
        call(db)


def test_subclass(tmp_path):
    class Shop(CorvStorage):
        def __init__(self, path, **options):
            super().__init__(path, **options)
            self.create_table("sales")

    shop = Shop(str(tmp_path / "main"), durability="SAFE")
    assert (shop.current_table(), shop.get_durability()) == ("sales", "safe")


def test_quickstart():
    script = Path(__file__).parents[3] / "examples" / "quickstart.py"
    assert "1,000,001 sales" in subprocess.check_output([sys.executable, script], text=True)


def test_stubs_are_those_of_the_module():
    root = Path(__file__).parents[3]
    command = [sys.executable, "-m", "mypy.stubtest", "corvane", "--mypy-config-file", root / "pyproject.toml"]
    checked = subprocess.run(
        [*command, "--allowlist", root / "tests/support/stubtest_allowlist.txt"], capture_output=True, text=True
    )
    assert checked.returncode == 0, checked.stdout + checked.stderr
