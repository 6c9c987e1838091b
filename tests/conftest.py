import pytest
from support import TABLE_STATES, open_database


@pytest.fixture
def db(tmp_path):
    """An empty database in `tmp_path`."""
    database = open_database(tmp_path)
    yield database
    database.close()


@pytest.fixture(params=TABLE_STATES, ids=lambda state: state.name)
def state(request):
    """Each state that a table can be in."""
    return request.param
