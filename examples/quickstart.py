"""Corvane in a minute: open a database, store rows, ask questions in SQL, hand the answer to Polars."""

import random
import tempfile
import time

import polars as pl
from corvane import CorvStorage

with tempfile.TemporaryDirectory() as directory:
    db = CorvStorage(f"{directory}/shop")

    db.execute("""
        CREATE TABLE cities (name TEXT PRIMARY KEY, country TEXT NOT NULL);
        INSERT INTO cities VALUES ('Lisbon', 'Portugal'), ('Porto', 'Portugal'), ('Oslo', 'Norway'), ('Kyoto', 'Japan')
    """)

    # A table may also take its columns from the rows: whole columns at once, or one row at a time.
    count = 1_000_000
    db.create_table("sales")
    db.store_columnar(
        {
            "city": random.choices(["Lisbon", "Porto", "Oslo", "Kyoto"], weights=[4, 2, 3, 1], k=count),
            "amount": [round(random.uniform(1, 100), 2) for _ in range(count)],
        }
    )
    sale = db.store({"city": "Oslo", "amount": 249.0})
    print("The last sale:", db.retrieve(sale))

    db.execute("BEGIN")
    db.execute("DELETE FROM sales WHERE city = 'Oslo'")
    db.execute("ROLLBACK")

    begin = time.perf_counter()
    answer = db.execute("""
        SELECT c.country, COUNT(*) AS sales, ROUND(AVG(s.amount), 2) AS average, MAX(s.amount) AS largest
        FROM sales s JOIN cities c ON c.name = s.city
        GROUP BY c.country ORDER BY sales DESC
    """)
    print(f"{db.row_count():,} sales joined and grouped in {1000 * (time.perf_counter() - begin):.1f} ms:")
    print(pl.DataFrame(answer["columns_dict"]))

    db.close()
