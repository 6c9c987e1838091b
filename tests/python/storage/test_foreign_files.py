"""Databases out of an archive or a checkout, whose files somebody else has made."""

import pytest
from support import open_database, rows
from support.wal_format import batch, header

KEY = "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAI me@home\n"


def use_table(directory):
    """What the error says, if there is one."""
    db, errors = open_database(directory, durability="safe"), []
    db.use_table("t")
    for use in (
        lambda: db.execute("SELECT * FROM t"),
        lambda: db.store({"n": 1}),
        lambda: db.store_batch([{"n": 1}, {"n": 2}]),
        lambda: db.execute("UPDATE t SET n = 5 WHERE n = 10"),
        db.flush,
        db.close,
    ):
        try:
            use()
        except (OSError, RuntimeError) as error:
            errors.append(str(error))
    return errors


@pytest.fixture
def directory(tmp_path):
    """With a table, and a log that has yet to be replayed."""
    db = open_database(tmp_path / "theirs")
    db.create_table("t", {"n": "int64"})
    db.store_batch([{"n": 10}, {"n": 20}])
    db.close()
    (tmp_path / "theirs/t.corv.wal").write_bytes(header() + batch(3, 30, 40))
    return tmp_path / "theirs"


@pytest.mark.parametrize(
    "name",
    [*(f"t.corv.{end}" for end in "delta delta.meta deltastore wal wal.meta lock life".split()), ".corv_tables.lock"],
)
def test_no_link_leads_a_write_out_of_the_database(directory, tmp_path, name):
    key = tmp_path / "authorized_keys"
    for content in KEY, "":
        key.write_text(content)
        (directory / name).unlink(missing_ok=True)
        (directory / name).symlink_to(key)
        use_table(directory)
        assert key.read_text() == content


def test_no_folder_of_another_database_is_written_or_removed(directory, tmp_path):
    table = "CREATE TABLE IF NOT EXISTS b (k BIGINT, s TEXT, x BLOB)"
    rows_of_b = [{"k": k, "s": "a word", "x": bytes([k]) * size} for k, size in enumerate((100_000, 9_000_000))]

    def fill(directory):
        db = open_database(directory)
        for use in (
            lambda: db.execute(f"{table}; CREATE FTS INDEX ON b (s); CREATE UNIQUE INDEX by_k ON b (k)"),
            lambda: db.use_table("b"),
            lambda: db.store_batch(rows_of_b),
            lambda: db.execute("SELECT k FROM b WHERE MATCH('word')"),
            lambda: db.execute("CREATE TEMP TABLE passing (n BIGINT)"),
        ):
            try:
                use()
            except (OSError, RuntimeError) as error:
                yield str(error)
        yield db

    *errors, mine = fill(tmp_path / "mine")
    assert errors == []
    mine.close()
    (tmp_path / "mine/.corv_tmp/2024-12-24").mkdir(parents=True)
    (tmp_path / "mine/.corv_tmp/2024-12-24/photo").touch()

    def content():
        return {path: path.is_file() and path.read_bytes() for path in (tmp_path / "mine").rglob("*")}

    before = content()
    first = open_database(directory)
    first.execute(table)
    first.close()
    (directory / ".corv_tmp").rmdir()
    for name in "indexes", "fts_indexes", ".corv_tmp", "b.corv.blobs":
        (directory / name).symlink_to(tmp_path / "mine" / name)
    *errors, theirs = fill(directory)
    assert {error.rsplit("/", 1)[-1] for error in errors} >= {"indexes", ".corv_tmp"}
    (directory / "indexes").unlink()
    assert any("b.corv.blobs" in error for error in fill(directory) if isinstance(error, str))
    theirs.execute("DROP TABLE b")
    theirs.close()
    assert content() == before


@pytest.mark.parametrize(
    "end, message", [("delta", "Not a side file"), ("wal", "Invalid WAL header"), ("lock", "Not a lock file")]
)
def test_foreign_content_is_no_empty_file(directory, end, message):
    file = directory / f"t.corv.{end}"
    file.write_text(KEY)
    assert any(f"{message}: {file}" in error for error in use_table(directory))
    assert file.read_text() == KEY


def test_the_directory_and_the_table_file_may_be_links(directory, tmp_path):
    (directory / "t.corv").rename(tmp_path / "rows")
    (directory / "t.corv").symlink_to("../rows")
    (tmp_path / "link").symlink_to(directory)
    assert use_table(tmp_path / "link") == []
    assert rows(open_database(directory), "SELECT COUNT(*) FROM t") == [(7,)]
