import os
import tempfile
from pathlib import Path

import pytest
from support import TABLE_STATES, open_database


def pytest_configure(config):
    config.addinivalue_line("markers", "sizes: asserts figures that `make small` changes")


@pytest.fixture
def db(tmp_path):
    """An empty database in `tmp_path`."""
    database = open_database(tmp_path)
    yield database
    database.close()


@pytest.fixture
def quick_path():
    """Like `tmp_path`, but in memory where the system offers that: for tests that make thousands of syncs."""
    with tempfile.TemporaryDirectory(dir="/dev/shm" if os.access("/dev/shm", os.W_OK) else None) as directory:
        yield Path(directory)


@pytest.fixture(params=TABLE_STATES, ids=lambda state: state.name)
def state(request):
    """Each state that a table can be in."""
    return request.param
