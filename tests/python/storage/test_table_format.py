"""The bytes of table files, against the reader and writer in `support/table_format.py`."""

import math
import random
import struct
from pathlib import Path

import numpy as np
import pytest
from support import SANITIZED, arrow, compact, open_database, run_python, table_path
from support import table_format as tf
from support.table_format import Column, RowGroup, TableFile


def stored(db) -> TableFile:
    compact(db)
    return tf.read_table(Path(table_path(db)).read_bytes())


def install(db, content: TableFile | bytes):
    """Makes `content` the file of the table `t`."""
    if "t" not in db.list_tables():
        db.create_table("t")
    path = Path(db.resolve_table_path_for_count("t"))
    db.close()
    path.unlink(missing_ok=True)
    path.write_bytes(tf.write_table(content) if isinstance(content, TableFile) else content)
    db.use_table("t")


def select(db, sql) -> list[tuple]:
    return list(zip(*db.execute(sql)["columns_dict"].values(), strict=True))


def same(ours, theirs):
    """Tells 0.0 from -0.0, and takes NaN for NaN."""
    return list(map(repr, ours)) == list(map(repr, theirs))


def holes(values, every):
    return [None if row % every == 1 else value for row, value in enumerate(values)]


def varied_columns(n) -> dict[str, tuple]:
    """For each column its type, the encoding that it gets from 32,768 rows on, and its cells."""
    draw, rows = random.Random(n), range(n)
    return {
        "flags": ("bool", tf.PLAIN, holes([draw.random() < 0.5 for _ in rows], 7)),
        "flag_runs": ("bool", tf.RLE_BOOL, [row > n // 3 for row in rows]),
        "packed": ("int64", tf.BIT_PACK, holes([draw.randrange(-5, 3000) for _ in rows], 9)),
        "packed_44": ("int64", tf.BIT_PACK, [draw.getrandbits(44) - 2**63 for _ in rows]),
        "too_wide": ("int64", tf.PLAIN, [draw.getrandbits(45) for _ in rows]),
        "runs": ("int64", tf.RLE_INT64, [(row // 100 % 2 * 2 - 1) * (2**63 - 1) for row in rows]),
        "nothing": ("int64", tf.RLE_INT64, [None] * n),
        "day": ("date", tf.BIT_PACK, holes([draw.randrange(-400, 20000) for _ in rows], 5)),
        "moment": ("timestamp", tf.PLAIN, [draw.getrandbits(55) for _ in rows]),
        "floats": ("double", tf.PLAIN, holes([draw.gauss(5, 1) for _ in rows], 4)),
        "few_floats": ("double", tf.FLOAT_DICT, holes([draw.choice([-0.0, 1.5, math.nan, -7.0]) for _ in rows], 6)),
        "prices": ("double", tf.FLOAT_DICT, [draw.randrange(1, 1000) / 4 for _ in rows]),
        "texts": ("text", tf.PLAIN, holes([f"one prefix {draw.getrandbits(60)}é" for _ in rows], 30)),
        "few_texts": ("text", tf.COMPACT_DICT, holes([draw.choice(["", "größer", "a" * 40]) for _ in rows], 3)),
        "cities": ("text", tf.COMPACT_DICT, [f"city {draw.randrange(300)}" for _ in rows]),
        "bytes": ("binary", tf.PLAIN, holes([draw.randbytes(row % 5) for row in rows], 8)),
    }


@pytest.mark.sizes
@pytest.mark.parametrize("n, codec", [(15, 0), (16, 0), (999, 0), (32_771, 0), (5000, 1), (5000, 2)])
def test_written_row_groups_are_those_of_the_format(db, n, codec):
    columns = varied_columns(n)
    db.create_table("t", {name: type for name, (type, _, _) in columns.items()})
    db.set_compression(["none", "lz4", "zstd"][codec])
    db.store_columnar({name: cells for name, (_, _, cells) in columns.items()})
    table = stored(db)

    expected = list(zip(range(1, n + 1), *(cells for _, _, cells in columns.values()), strict=True))
    assert same(table.rows(), expected)
    assert same(select(db, "SELECT * FROM t"), expected)
    assert same(select(db, "SELECT * FROM t WHERE flags = TRUE"), [row for row in expected if row[1]])
    assert same([tuple(db.retrieve(id).values()) for id in range(1, n, 97)], expected[: n - 1 : 97])
    if n >= 32_768:
        assert list(table.row_groups[0].encodings.values()) == [encoding for _, encoding, _ in columns.values()]
    assert (table.columns[-2].type == tf.STRING_DICT) == (n >= 1000)
    for group in table.row_groups:
        assert group.codec == codec
        assert group.zone_map == tf.write_zone_map(table.columns, group)
        group.encodings = {}
        assert codec or group.record == tf.write_row_group(table, group)[0]


def test_dictionary_beyond_16_bit_codes(db):
    """Only a narrow table has row groups that long, and only its first one decides that text is coded."""
    texts = ["same text"] * 131_072 + [str(number) for number in range(70_000)]
    db.create_table("t", {"s": "text"})
    db.store_columnar({"s": texts})
    table = stored(db)
    assert [group.encodings[0] for group in table.row_groups] == [tf.COMPACT_DICT, tf.PLAIN]
    assert [text for _, text in table.rows()] == arrow(db, "SELECT s FROM t")["s"].to_pylist() == texts


def test_constraints_and_companions_stand_in_the_footer(db):
    db.execute("CREATE TABLE parent (k BIGINT PRIMARY KEY)")
    db.execute(
        """CREATE TABLE t (
            a BIGINT PRIMARY KEY AUTOINCREMENT, b BIGINT NOT NULL DEFAULT -7 CHECK (b < 10), c DOUBLE DEFAULT 1.5,
            d TEXT UNIQUE DEFAULT 'größer', e BOOLEAN DEFAULT TRUE, f BIGINT REFERENCES parent(k),
            g DATE DEFAULT CURRENT_DATE, h TIMESTAMP DEFAULT CURRENT_TIMESTAMP, v FLOAT32_VECTOR)"""
    )
    db.use_table("t")
    db.execute("INSERT INTO t (v) VALUES ([1.0, 2.0])")
    db.create_quantized_column("v", "q", "int8")
    table = stored(db)

    a, b, _, d, _, f, *_ = table.columns
    assert [column.default for column in table.columns[:8]] == [
        *[(0,), (1, -7), (2, 1.5), (3, "größer"), (4, 1), (0,), (6,), (7,)]
    ]
    assert (a.flags & 18, b.flags, d.flags, f.foreign_key) == (18, 1 | 8, 4 | 8, ("parent", "k"))
    assert "10" in b.check
    assert [derivation[:2] for derivation in table.derivations] == [("v", "q")]

    # What the engine reads of another writer's schema, it writes again.
    table.columns[5].default, table.columns[6].default, table.columns[7].default = (5,), (9, -3), (10, 2**50)
    for column in table.columns[5:8]:
        column.flags |= 8
    install(db, table)
    db.execute("INSERT INTO t (d, v) VALUES ('other', [3.0, 4.0])")
    assert select(db, "SELECT b, c, e, f, g, h FROM t WHERE d = 'other'") == [(-7, 1.5, True, None, -3, 2**50)]
    assert (stored(db).columns, stored(db).derivations) == (table.columns, table.derivations)


def foreign_table(n=70, **options) -> TableFile:
    """All that a file may hold and the engine would not write so."""
    types = dict(b=tf.BOOL, i=3, f=tf.FLOAT32, s=tf.STRING, c=tf.STRING_DICT, d=tf.DATE, x=tf.BINARY, z=tf.NULL, v=17)
    columns = [Column(name, type, dimension=2) for name, type in types.items()]

    def group(ids, spread=3, width=None, **options):
        cells = [
            holes([id % 10 < 4 for id in ids], 5),
            [-(2**63) + id % 3 * spread for id in ids],
            holes([id / 4 for id in ids], 4),
            holes([f"é{id}" * (id % 3) for id in ids], 6),
            holes([f"code {id % 4}" for id in ids], 7),
            holes([id // 9 - 3 for id in ids], 11),
            holes([bytes([id % 256]) for id in ids], 3),
            [None] * len(ids),
            holes([struct.pack("<2f", id, -1) for id in ids], 4),
        ]
        return RowGroup(list(ids), cells[:width], **options)

    def ids(number):
        return range(100 * number, 100 * number + n)

    groups = [
        RowGroup([], []),
        group(ids(1), implicit_ids=True, deleted={0, 9}, encodings={0: tf.RLE_BOOL, 1: tf.RLE_INT64, 2: tf.FLOAT_DICT}),
        group(ids(2), spread=0, encodings={1: tf.BIT_PACK, 2: tf.PLAIN, 4: tf.PLAIN, 5: tf.RLE_INT64}),
        group(ids(3), spread=2**63 - 1, encodings={1: tf.BIT_PACK}),
        group(ids(4), spread=2**55 - 1, encodings={1: tf.BIT_PACK}, codec=1),
        group(ids(5), version=0, codec=2, deleted={1}),
        group([2000, 1000, 1500, 1001], width=4),
        group([1200, 1500], deleted={1}, encodings={1: tf.PLAIN}),
    ]
    return TableFile(columns, groups, **options)


@pytest.mark.parametrize("has_lists", [True, False])
def test_files_of_another_writer(db, has_lists):
    table = foreign_table(has_lists=has_lists)
    expected = table.rows()
    install(db, table)

    assert select(db, "SELECT * FROM t") == expected
    assert select(db, "SELECT * FROM t WHERE b = FALSE") == [row for row in expected if row[1] is False]
    assert select(db, "SELECT * FROM t WHERE c = 'code 1'") == [row for row in expected if row[5] == "code 1"]
    assert [tuple(db.retrieve(row[0]).values()) for row in expected] == expected
    assert (
        list(zip(*db.retrieve_many(range(2001, 0, -1))["columns_dict"].values(), strict=True)) == sorted(expected)[::-1]
    )

    db.store({"f": 0.1})
    rewritten = stored(db)
    assert sorted(rewritten.rows()) == [*sorted(expected), (2001, None, None, float(np.float32(0.1)), *[None] * 6)]
    assert rewritten.row_groups[-1].encodings[2] == tf.SINGLES


@pytest.mark.parametrize("type", [tf.STRING, tf.STRING_DICT])
def test_text_that_is_not_utf8_is_null(db, type):
    # The two halves of "é" are UTF-8 together, but not each alone.
    cells = ["ok", b"\xc3", b"\xa9", "é"] * 50 + ["fine"] * 199 + [b"\xff"]
    install(db, TableFile([Column("s", type)], [RowGroup(list(range(1, 401)), [cells])]))
    expected = [cell if isinstance(cell, str) else None for cell in cells]

    assert [db.retrieve(id)["s"] for id in range(1, 401)] == expected
    assert db.retrieve_many([2, 3, 4])["columns_dict"]["s"] == [None, None, "é"]
    assert arrow(db, "SELECT s FROM t")["s"].to_pylist() == expected
    assert select(db, "SELECT _id FROM t WHERE s LIKE '%é%'") == [(id,) for id in range(4, 201, 4)]
    assert len(select(db, "SELECT _id FROM t WHERE s IS NULL")) == 101


def test_damage_is_named(db):
    whole = tf.write_table(TableFile([Column("a", tf.INT64)], [RowGroup([1, 2], [[5, 6]])]))
    footer = struct.unpack_from("<Q", whole, 76)[0]
    cases = [
        (7, b"x", "Invalid file magic"),
        (8, b"\6", r"unsupported Corvane format version 6 \(this build supports up to 5\)"),
        (16, b"\3", "Header checksum mismatch"),
        (footer + 1, b"\7", "V4 footer: schema overflow"),
        (footer + 15, b"\x1b", "Invalid column type"),
        (footer + 17, b"\x09", "V4 footer: RG meta overflow"),
        (footer + 21, b"\0\0", "row group lies outside the data region"),
        (footer + 37, b"\3", "header/footer row counts differ"),
        (footer + 41, b"\0", "RG head and directory name different rows"),
        (footer + 49, b"\7", "RG head and directory name different rows"),
        (256 + 28, b"\1", "LZ4 decompress failed: "),
        (256 + 28, b"\2", "Zstd decompress failed: "),
        (256 + 28, b"\3", "Unknown compression flag: 3"),
        (256 + 29, b"\2", r"row group encoding version 2 is newer than this build supports \(1\)"),
        (256 + 51, b"\3", "Int64 column data truncated"),
        (256 + 51, b"\1", "1 values in a row group of 2 rows"),
    ]
    for offset, patch, message in cases:
        with pytest.raises((OSError, RuntimeError), match=message) as error:
            install(db, whole[:offset] + patch + whole[offset + len(patch) :])
            db.execute("SELECT * FROM t WHERE a <> 0")
        assert "t.corv" in str(error.value)

    install(db, tf.write_table(TableFile([Column("a", tf.INT64)], [RowGroup([1], [[5]])], derivations=[("v", "q", 1)])))
    with pytest.raises(RuntimeError, match="^source vector column 'v' not found: .*t.corv$"):
        db.execute("SELECT * FROM t")


def test_a_row_that_is_not_found_by_its_id_is_not_passed_over(db):
    whole = tf.write_table(
        TableFile([Column("a", tf.INT64), Column("s", tf.STRING)], [RowGroup([1, 2], [[5, 6], "xy"])])
    )
    install(db, whole[:288] + b"\7" + whole[289:])
    db.execute("CREATE FTS INDEX ON t (s)")
    for sql in (
        "UPDATE t SET a = 7",
        "UPDATE t SET s = 'z' WHERE a = 5",
        "DELETE FROM t",
        "DELETE FROM t WHERE a = 5",
    ):
        with pytest.raises(RuntimeError, match=r"The ids of its rows are damaged: .*t\.corv"):
            db.execute(sql)
    assert select(db, "SELECT SUM(a) FROM t") == [(11,)]


@pytest.mark.parametrize(
    "type, cells, encoding", [(tf.STRING_DICT, ["a", "b"], tf.COMPACT_DICT), (tf.FLOAT64, [1.0, 2.0], tf.FLOAT_DICT)]
)
def test_a_code_outside_its_dictionary_is_an_error(db, type, cells, encoding):
    group = RowGroup(list(range(1, 101)), [cells * 50], encodings={0: encoding})
    whole = tf.write_table(TableFile([Column("a", type)], [group]))
    codes = bytes([1, 2] if type == tf.STRING_DICT else [0, 1]) * 50
    start = whole.rindex(codes)
    install(db, whole[:start] + bytes([max(codes) + 1]) + whole[start + 1 :])
    for read in lambda: db.execute("SELECT a FROM t"), lambda: db.retrieve(1):
        with pytest.raises((OSError, RuntimeError), match=r"outside the dictionary: .*t\.corv"):
            read()


def read_with_each_number_changed(directory):
    db = open_database(directory)
    whole = tf.write_table(foreign_table(n=10))
    numbers = [number for group in tf.read_table(whole).row_groups for number in group.numbers]
    ids = [row[0] for row in tf.read_table(whole).rows()]
    reads = [
        lambda: len(select(db, "SELECT * FROM t")),
        lambda: arrow(db, "SELECT v, x, c, s FROM t WHERE _id <> 102 AND _id <> 202").num_rows + 2,
        lambda: len(db.retrieve_many(ids)["columns_dict"]["_id"]),
        lambda: sum(db.retrieve(id) is not None for id in ids),
    ]
    errors = 0
    for offset, width in numbers:
        value, largest = int.from_bytes(whole[offset : offset + width], "little"), 256**width - 1
        for changed in {0, value + 1, largest} - {value}:
            for read in reads:
                try:
                    install(db, whole[:offset] + changed.to_bytes(width, "little") + whole[offset + width :])
                    assert read() == len(ids), (offset, changed)
                except (OSError, RuntimeError) as error:
                    assert "t.corv" in str(error) and "memory" not in str(error), (offset, changed, error)
                    errors += 1
    assert errors > len(numbers)


def test_no_count_or_offset_can_do_harm(tmp_path):
    code = f"""
        import sys
        sys.path.append({str(Path(__file__).parent)!r})
        from test_table_format import read_with_each_number_changed
        read_with_each_number_changed(sys.argv[1])
        print(next(line.split()[1] for line in open("/proc/self/status") if line.startswith("VmHWM")))
    """
    peak_kilobytes = int(run_python(code, tmp_path))
    assert SANITIZED or peak_kilobytes < 400_000
