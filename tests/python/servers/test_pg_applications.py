"""Small applications, written as for any PostgreSQL server."""

import asyncio
import datetime
import re
import shlex
import struct
import subprocess
import sys
import textwrap
from pathlib import Path
from types import SimpleNamespace

import asyncpg
import pandas
import pytest
import sqlalchemy
from sqlalchemy.orm import DeclarativeBase, Mapped, Session, mapped_column, relationship
from support.servers import message, open_client, read_messages, serving


@pytest.fixture(scope="module")
def server(tmp_path_factory):
    with serving("start_pg_server", tmp_path_factory.mktemp("database")) as server:
        yield server


@pytest.fixture
def engine(server):
    engine = sqlalchemy.create_engine(f"postgresql+psycopg://me@127.0.0.1:{server.port}/any")
    yield engine
    engine.dispose()


class Base(DeclarativeBase):
    pass


class Customer(Base):
    __tablename__ = "customers"
    number: Mapped[int] = mapped_column(sqlalchemy.BigInteger, primary_key=True, autoincrement=False)
    name: Mapped[str] = mapped_column(sqlalchemy.String(5), index=True)
    orders: Mapped[list["Order"]] = relationship(back_populates="customer", cascade="all, delete-orphan")


class Order(Base):
    __tablename__ = "orders"
    number: Mapped[int] = mapped_column(sqlalchemy.BigInteger, primary_key=True, autoincrement=False)
    buyer: Mapped[int] = mapped_column(sqlalchemy.ForeignKey("customers.number"))
    placed: Mapped[datetime.datetime]
    total: Mapped[float]
    count: Mapped[int] = mapped_column(default=1)
    customer: Mapped[Customer] = relationship(back_populates="orders")


def test_orders(engine):
    Base.metadata.create_all(engine)
    orders = [Order(number=n, placed=datetime.datetime(2024, 1, n), total=n * 1.5) for n in (1, 2)]
    with Session(engine) as session:
        session.add_all([Customer(number=1, name="Ada", orders=orders), Customer(number=2, name="Bob")])
        session.commit()
        ada = session.scalars(sqlalchemy.select(Customer).where(Customer.name == "Ada")).one()
        assert sorted(order.total for order in ada.orders) == [1.5, 3.0]
        ada.orders[0].total = 99
        session.flush()
        session.rollback()
        totals = sqlalchemy.select(Customer.name, sqlalchemy.func.sum(Order.total)).join(Order).group_by(Customer.name)
        assert session.execute(totals).all() == [("Ada", 4.5)]
        session.delete(ada)
        session.commit()
        assert session.scalar(sqlalchemy.select(sqlalchemy.func.count()).select_from(Order)) == 0
    stray = Order(number=3, buyer=7, placed=datetime.datetime(2024, 1, 1), total=1)
    for refused in (stray, Customer(number=3, name="Eleanor"), Customer(number=2, name="Eve")):
        with Session(engine) as session, pytest.raises(sqlalchemy.exc.DBAPIError, match="constraint violated"):
            session.add(refused)
            session.commit()
    found = sqlalchemy.MetaData()
    found.reflect(engine)
    assert found.tables["orders"].columns.keys() == Order.__table__.columns.keys()
    assert not found.tables["orders"].columns["buyer"].nullable
    Base.metadata.drop_all(engine)


def test_migrations(engine):
    """All in one transaction, as `alembic upgrade head` runs them."""

    def run(*statements):
        with engine.begin() as connection:
            for statement in statements:
                connection.exec_driver_sql(statement)

    run(
        "CREATE TABLE people (id BIGINT NOT NULL, name VARCHAR(50), PRIMARY KEY (id))",
        "CREATE INDEX ix_people_name ON people (name)",
        "INSERT INTO people (id, name) VALUES (1, 'Ada'), (2, 'Bo')",
        "ALTER TABLE people ADD COLUMN title VARCHAR(5)",
        "UPDATE people SET title = name",
        "ALTER TABLE people DROP COLUMN name",
        "ALTER TABLE people RENAME title TO name",
        "CREATE INDEX ix_people_name ON people (name)",
        "CREATE TABLE places (name TEXT)",
    )
    with engine.connect() as connection:
        assert connection.exec_driver_sql("SELECT id, name FROM people").all() == [(1, "Ada"), (2, "Bo")]
    with pytest.raises(sqlalchemy.exc.IntegrityError):
        run("UPDATE people SET name = 'Augusta' WHERE id = 1")
    run("DROP INDEX ix_people_name", "DROP INDEX IF EXISTS ix_people_name")
    with pytest.raises(sqlalchemy.exc.DBAPIError, match="Index 'ix_people_name' does not exist"):
        run("DROP INDEX ix_people_name")
    run("CREATE INDEX by_name ON people (name)", "CREATE INDEX by_name ON places (name)")
    with pytest.raises(sqlalchemy.exc.DBAPIError, match="'people' and 'places' have an index 'by_name'"):
        run("DROP INDEX by_name")
    run("DROP TABLE places", "DROP INDEX by_name", "DROP TABLE people")


def test_report(engine):
    days = pandas.date_range("2024-01-01", periods=4)
    pandas.DataFrame({"shop": ["a", "b", "a", "b"], "day": days, "sold": [1, 2, 3, 4]}).to_sql(
        "sales", engine, index=False
    )
    sales = pandas.read_sql_table("sales", engine)
    report = sales.groupby("shop", as_index=False)["sold"].sum()
    for _ in range(2):
        report.to_sql("report", engine, if_exists="replace")  # with a column that is called "index"
        read = pandas.read_sql("SELECT index, shop, sold FROM report ORDER BY index", engine, index_col="index")
        assert read.rename_axis(None).equals(report.astype({"shop": "str"}))


def test_collector(server):
    async def work():
        async with asyncpg.create_pool(host="127.0.0.1", port=server.port, user="me", min_size=2, max_size=4) as pool:
            await pool.execute("CREATE TABLE readings (sensor BIGINT, value DOUBLE, at TIMESTAMP, note TEXT)")
            now = datetime.datetime(2024, 2, 29, 12)

            async def collect(sensor):
                batch = [(sensor, number / 2, now, "ok") for number in range(50)]
                await pool.executemany("INSERT INTO readings (sensor, value, at, note) VALUES ($1, $2, $3, $4)", batch)

            await asyncio.gather(*[collect(sensor) for sensor in range(10)])
            query = "SELECT COUNT(*), MAX(value) FROM readings WHERE note = $1"
            assert await pool.fetchrow(query, "ok") == (500, 24.5)
            # As SQLAlchemy writes `func.lag(sensor, 1, 0.5)`.
            before = (
                "SELECT LAG(sensor, $1::INTEGER, $2::FLOAT) OVER (), NTILE($3::INTEGER) OVER () FROM readings LIMIT 1"
            )
            assert await pool.fetchrow(before, 1, 0.5, 4) == (0.5, 1)
            # The client sends what it is told to: a number for the one column, a text for the other.
            assert await pool.fetchval("SELECT note FROM readings WHERE sensor = $1 LIMIT $2", 7, "1") == "ok"
            hidden = (
                "WITH readings AS (SELECT note AS sensor FROM readings) SELECT sensor FROM readings WHERE sensor = $1"
            )
            assert await pool.fetchval(hidden, "ok") == "ok"

    asyncio.run(asyncio.wait_for(work(), 60))


def test_documented_lines(tmp_path):
    """The lines of docs/python.md that clients run, but for the port."""
    document = (Path(__file__).parents[3] / "docs/python.md").read_text()
    [ask] = re.findall(r"^    python (-c 'import pyarrow.flight .*')$", document, re.MULTILINE)
    blocks = [textwrap.dedent(block) for block in re.findall(r"(?:^    .+\n)+", document, re.MULTILINE)]
    connect, replace, migrate = (block for block in blocks if re.match(r"(engine|with engine|op)\b", block))
    frame = pandas.DataFrame({"city": ["Oslo", "Rome"], "amount": [1.15, 2.0]})
    names = {"sqlalchemy": sqlalchemy, "pandas": pandas, "frame": frame}
    with serving("start_flight_server", tmp_path) as flight, serving("start_pg_server", tmp_path) as server:
        command = [sys.executable, *shlex.split(ask.replace("50051", str(flight.port)))]
        assert "[[1]]" in subprocess.run(command, capture_output=True, check=True, text=True, timeout=60).stdout
        exec(connect.replace("127.0.0.1", f"127.0.0.1:{server.port}"), names)
        assert names["report"]["amount"].tolist() == [1.15]
        exec(replace, names)
        engine = names["engine"].execution_options(isolation_level="AUTOCOMMIT")
        with engine.connect() as connection:
            exec(migrate, {"op": SimpleNamespace(execute=connection.exec_driver_sql)})
            assert connection.exec_driver_sql("SELECT city, cents FROM sales").all() == [("Oslo", 115), ("Rome", 200)]
        engine.dispose()


def test_documented_differences(server, engine):
    """What docs/python.md says to write where a driver does something else with PostgreSQL."""
    items = sqlalchemy.Table(
        "items",
        sqlalchemy.MetaData(),
        sqlalchemy.Column("id", sqlalchemy.BigInteger, primary_key=True),
        sqlalchemy.Column("price", sqlalchemy.String),
    )
    engine.dialect.insert_returning = False
    with engine.begin() as connection:
        connection.exec_driver_sql("CREATE TABLE items (id BIGINT PRIMARY KEY, price DECIMAL(10, 2))")
        connection.execute(items.insert().values(id=sqlalchemy.text("1"), price="2.25"))
        assert connection.execute(sqlalchemy.select(items)).all() == [(1, "2.25")]

    async def find():
        client = await asyncpg.connect(host="127.0.0.1", port=server.port, user="me")
        try:
            query = (
                "SELECT price FROM items WHERE id = $1::BIGINT AND id = ANY($2::TEXT[]) AND id < $3::DOUBLE PRECISION"
            )
            return await client.fetchval(query, 1, ["1", "2"], 1.5)
        finally:
            await client.close()

    assert asyncio.run(asyncio.wait_for(find(), 60)) == "2.25"


def test_binary_values_without_a_type(server):
    """They are read as the column wants them, as a Buffer of node-pg."""
    client, _ = open_client(server)
    client.sendall(message(b"Q", b"CREATE TABLE raw (b BYTEA, n BIGINT)\0"))
    read_messages(client)
    values = [b"\\x00", struct.pack(">I", 825373492)]
    sent = b"".join(struct.pack(">I", len(value)) + value for value in values)
    client.sendall(
        message(b"P", b"\0INSERT INTO raw VALUES ($1, $2)\0\0\0")
        + message(b"B", b"\0\0" + struct.pack(">HHH", 1, 1, 2) + sent + b"\0\0")
        + message(b"E", b"\0\0\0\0\0")
        + message(b"S")
        + message(b"Q", b"SELECT b, n FROM raw\0")
    )
    answers = dict(read_messages(client, times=2))
    assert b"\\x5c783030" in answers[b"D"] and b"825373492" in answers[b"D"]
    client.close()
