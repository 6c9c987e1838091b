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
