"""Table files in plain Python: a reader and a writer that share nothing with the engine but the format.

A cell is None, a bool, an int (also dates and timestamps), a float, a str, or bytes: binary, the descriptor of a blob,
the payload of a vector, and for the writer also text that is not UTF-8.
"""

import itertools
import math
import struct
import zlib
from dataclasses import dataclass, field

import pyarrow as pa  # only for LZ4 and zstd

NULL, BOOL, INT64, FLOAT32, FLOAT64, STRING, BINARY, STRING_DICT, TIMESTAMP, DATE, BLOB = 0, 1, 5, *range(10, 17), 19
INTEGERS = {NULL, *range(2, 10), TIMESTAMP, DATE}
FLOATS = {FLOAT32, FLOAT64}
TEXTS = {STRING, STRING_DICT}
VECTORS = {17: "FLOAT32", 18: "FLOAT16", 20: "BFLOAT16", 21: "INT8", 22: "UINT8", 23: "BIT1"}
VECTORS |= {24: "TURBOQUANT2", 25: "TURBOQUANT3", 26: "TURBOQUANT4"}
PLAIN, RLE_INT64, BIT_PACK, RLE_BOOL, COMPACT_DICT, FLOAT_DICT, SINGLES = range(7)
DEFAULT_FORMATS = {1: "q", 2: "d", 4: "B", 9: "i", 10: "q"}
TRAILER = b"CRVFOOT\0"


@dataclass
class Column:
    name: str
    type: int
    flags: int = 0
    default: tuple = (0,)  # the kind, and its payload where it has one
    check: str = ""
    foreign_key: tuple = ("",)  # table and column
    dimension: int = 0


@dataclass
class RowGroup:
    ids: list[int]
    cells: list[list]  # by column; there may be fewer than the table has
    deleted: set[int] = field(default_factory=set)  # rows, not ids
    codec: int = 0
    version: int = 1
    implicit_ids: bool = False
    encodings: dict[int, int] = field(default_factory=dict)  # by column; the writer chooses those that are left out
    # Of a file that was read:
    record: bytes = b""
    zone_map: bytes = b""
    numbers: list = field(default_factory=list)  # file offset and width of each count, length, offset and code width


@dataclass
class TableFile:
    columns: list[Column]
    row_groups: list[RowGroup]
    derivations: list[tuple] = field(default_factory=list)  # source, target, codec version
    flags: int = 4
    has_lists: bool = True  # zone maps and column offsets

    def rows(self) -> list[tuple]:
        """The live rows, each with its id first."""
        return [
            (id, *(cells[row] for cells in group.cells), *[None] * (len(self.columns) - len(group.cells)))
            for group in self.row_groups
            for row, id in enumerate(group.ids)
            if row not in group.deleted
        ]


def vector_size(type, n):
    padded = 1 << max(n - 1, 0).bit_length()
    sizes = {17: 4 * n, 18: 2 * n, 20: 2 * n, 21: 4 + n, 22: 8 + n, 23: 4 + (n + 7) // 8}
    return sizes.get(type, 4 + ((type - 22) * padded + 7) // 8)


def pack(format, *values) -> bytes:
    return struct.pack("<" + format, *values)


def pack_bits(values, width=1) -> bytes:
    stream = "".join(f"{value:0{width}b}"[::-1] for value in values) if width else ""
    return int(stream[::-1] or "0", 2).to_bytes((len(stream) + 7) // 8, "little")


def pack_text(text) -> bytes:
    return pack("H", len(text.encode())) + text.encode()


class Cursor:
    def __init__(self, data, position=0):
        self.data, self.position, self.numbers = data, position, []

    def take(self, size) -> bytes:
        self.position += size
        assert self.position <= len(self.data)
        return self.data[self.position - size : self.position]

    def values(self, format) -> tuple:
        return struct.unpack("<" + format, self.take(struct.calcsize("<" + format)))

    def number(self, format) -> int:
        self.numbers.append((self.position, struct.calcsize("<" + format)))
        return self.values(format)[0]

    def bits(self, count, width=1) -> list[int]:
        stream = "".join(f"{byte:08b}"[::-1] for byte in self.take((count * width + 7) // 8))
        return [int(stream[i * width : (i + 1) * width][::-1] or "0", 2) for i in range(count)]

    def text(self) -> str:
        return self.take(self.number("H")).decode()

    def accept(self, tag) -> bool:
        return self.data.startswith(tag, self.position) and bool(self.take(len(tag)))


# Reading


def read_texts(cursor, offset_count) -> list[bytes]:
    offsets = [cursor.number("I") for _ in range(offset_count)]
    data = cursor.take(cursor.number("Q"))
    assert offsets[0] == 0 and offsets[-1] == len(data)
    return [data[start:end] for start, end in itertools.pairwise(offsets)]


def read_values(cursor, column, encoding) -> list:
    n, widths = cursor.number("Q"), {1: "B", 2: "H", 4: "I"}
    if encoding in (RLE_INT64, RLE_BOOL):
        value_format = "q" if encoding == RLE_INT64 else "?"
        runs = [(*cursor.values(value_format), cursor.number("I")) for _ in range(cursor.number("Q"))]
        return [value for value, length in runs for _ in range(length)]
    if encoding == BIT_PACK:
        width, (base,) = cursor.number("B"), cursor.values("q")
        return [base + offset for offset in cursor.bits(n, width)]
    if encoding == FLOAT_DICT:
        size, width = cursor.number("I"), cursor.number("B")
        codes, entries = cursor.values(f"{n}{widths[width]}"), cursor.values(f"{size}d")
        return [entries[code] for code in codes]
    if column.type == STRING_DICT:
        offset_count, width = cursor.number("Q"), cursor.number("B") if encoding == COMPACT_DICT else 4
        codes, entries = cursor.values(f"{n}{widths[width]}"), read_texts(cursor, offset_count)
        return [entries[code - 1].decode() if code else None for code in codes]
    if column.type in (STRING, BINARY, BLOB):
        return [text.decode() if column.type == STRING else text for text in read_texts(cursor, n + 1)]
    if column.type in VECTORS:
        dimension = cursor.number("I")
        column.dimension = dimension or column.dimension
        return [cursor.take(vector_size(column.type, dimension)) for _ in range(n)]
    if column.type == BOOL:
        return [bool(bit) for bit in cursor.bits(n)]
    return list(cursor.values(f"{n}{'f' if encoding == SINGLES else 'd' if column.type in FLOATS else 'q'}"))


def read_row_group(data, entry, columns, zone_map, offsets) -> RowGroup:
    offset, length, rows, least, greatest, deleted = entry
    cursor = Cursor(data[offset : offset + length])
    assert cursor.accept(b"CRVG") and cursor.number("I") == rows
    column_count = cursor.number("I")
    assert cursor.values("QQ") == (least, greatest)
    codec, version, implicit_ids, _ = cursor.values("BB?B")
    group = RowGroup([], [], set(), codec, version, implicit_ids, record=cursor.data, zone_map=zone_map)
    if codec == 1:
        size = cursor.number("I")
        body = Cursor(pa.decompress(cursor.data[36:], size, "lz4_raw", asbytes=True))
    elif codec == 2:
        body = Cursor(pa.CompressedInputStream(pa.BufferReader(cursor.data[32:]), "zstd").read())
    else:
        body = Cursor(cursor.data[32:])

    group.ids = list(range(least, least + rows) if implicit_ids else body.values(f"{rows}Q"))
    group.deleted = {row for row, bit in enumerate(body.bits(rows)) if bit and deleted}
    for index, column in enumerate(columns[:column_count] if rows else []):
        assert index >= len(offsets) or offsets[index] == body.position
        nulls = body.bits(rows)
        group.encodings[index] = body.values("B")[0] if version else PLAIN
        values = read_values(body, column, group.encodings[index]) or [None] * rows
        group.cells.append([None if null else value for null, value in zip(nulls, values, strict=True)])
    assert body.position == len(body.data)
    group.numbers = [(offset + at, width) for at, width in cursor.numbers]
    group.numbers += [(offset + 32 + at, width) for at, width in body.numbers if not codec]
    return group


def read_schema(data) -> tuple[list[Column], list[tuple]]:
    cursor = Cursor(data)
    columns = [Column(cursor.text(), cursor.number("B")) for _ in range(cursor.number("I"))]
    for column in columns if cursor.position < len(data) else []:
        column.flags = cursor.number("B")
    for column in columns if cursor.accept(b"\xdf") else []:
        kind = cursor.number("B")
        column.default = (kind, cursor.text()) if kind == 3 else (kind, *cursor.values(DEFAULT_FORMATS.get(kind, "")))
    for column in columns if cursor.accept(b"\xce") else []:
        column.check = cursor.text()
    for column in columns if cursor.accept(b"\xfc") else []:
        column.foreign_key = (table, cursor.text()) if (table := cursor.text()) else ("",)
    count = cursor.number("H") if cursor.accept(b"\xa7") else 0
    derivations = [(cursor.text(), cursor.text(), cursor.number("H")) for _ in range(count)]
    assert cursor.position == len(data)
    return columns, derivations


def read_table(data: bytes) -> TableFile:
    magic, version, flags, live_rows, column_count, _, _, _, checksum, footer, group_count = Cursor(data).values(
        "8sIIQII24xQQIQI"
    )
    assert magic == b"CORVV3\0\0" and checksum == zlib.crc32(data[:72]) and not any(data[88:256])
    cursor = Cursor(data, footer)
    columns, derivations = read_schema(cursor.take(cursor.number("Q")))
    entries = [cursor.values("QQIQQI") for _ in range(cursor.number("I"))]
    zone_maps, offsets = {}, {}
    for index in range(cursor.number("I") if cursor.accept(b"ZMAP") else 0):
        zone_maps[index] = cursor.take(19 * cursor.number("H"))
    for index in range(cursor.number("I") if cursor.accept(b"RCIX") else 0):
        offsets[index] = cursor.values(f"{cursor.number('H')}I")
    assert cursor.values("Q8s") == (cursor.position - footer, TRAILER)

    assert (len(columns), len(entries)) == (column_count, group_count)
    assert live_rows == sum(entry[2] - entry[5] for entry in entries)
    assert version == (5 if flags & 4 and any(column.type == FLOAT32 for column in columns) else 4)
    groups = [
        read_row_group(data, entry, columns, zone_maps.get(index, b""), offsets.get(index, ()))
        for index, entry in enumerate(entries)
    ]
    return TableFile(columns, groups, derivations, flags, bool(zone_maps))


# Writing


def as_bytes(cell) -> bytes:
    return cell.encode() if isinstance(cell, str) else cell or b""


def write_texts(texts) -> bytes:
    offsets = list(itertools.accumulate(map(len, texts), initial=0))
    return pack(f"{len(offsets)}IQ", *offsets, offsets[-1]) + b"".join(texts)


def write_runs(values, format) -> bytes:
    runs = [pack(format + "I", value, len(list(run))) for value, run in itertools.groupby(values)]
    return pack("Q", len(runs)) + b"".join(runs)


def write_values(column, cells, encoding) -> bytes | None:
    """The payload behind its number of values; None where the encoding cannot hold them."""
    n = len(cells)
    if column.type in VECTORS:
        size = vector_size(column.type, column.dimension)
        return pack("I", column.dimension) + b"".join(cell or bytes(size) for cell in cells if column.dimension)
    if column.type == STRING_DICT:
        entries = dict(zip(dict.fromkeys(cell for cell in cells if cell is not None), itertools.count(1), strict=False))
        codes, texts = [entries.get(cell, 0) for cell in cells], write_texts([as_bytes(text) for text in entries])
        if encoding == PLAIN:
            return pack(f"Q{n}I", len(entries) + 1, *codes) + texts
        width = 1 if len(entries) < 256 else 2
        return pack(f"QB{n}{' BH'[width]}", len(entries) + 1, width, *codes) + texts if len(entries) < 65536 else None
    if column.type in (STRING, BINARY, BLOB):
        return write_texts([as_bytes(cell) for cell in cells])

    values = [0 if cell is None else cell for cell in cells]
    if encoding in (RLE_INT64, RLE_BOOL):
        return write_runs(values, "q" if encoding == RLE_INT64 else "?")
    if encoding == BIT_PACK:
        base = min(values)
        width = (max(values) - base).bit_length()
        return pack("Bq", width, base) + pack_bits([value - base for value in values], width)
    if encoding == FLOAT_DICT:
        patterns = [pack("d", value) for value in values]
        entries = dict(zip(dict.fromkeys(patterns), itertools.count(), strict=False))
        width = 1 if len(entries) <= 256 else 2
        codes = [entries[pattern] for pattern in patterns]
        return pack(f"IB{n}{' BH'[width]}", len(entries), width, *codes) + b"".join(entries)
    if column.type == BOOL:
        return pack_bits(values)
    return pack(f"{n}{'f' if encoding == SINGLES else 'd' if column.type in FLOATS else 'q'}", *values)


def choose_encoding(column, cells, width_fidelity) -> int:
    def size(encoding):
        return 8 + len(write_values(column, cells, encoding))

    def pays(encoding):
        return len(cells) >= 16 and size(encoding) < 7 * size(PLAIN) // 10

    if column.type == STRING_DICT:
        return COMPACT_DICT if write_values(column, cells, COMPACT_DICT) else PLAIN
    if column.type == BOOL:
        return RLE_BOOL if pays(RLE_BOOL) else PLAIN
    if column.type in INTEGERS - {NULL}:
        packs = 1 <= write_values(column, cells, BIT_PACK)[0] <= 47 and pays(BIT_PACK)
        if pays(RLE_INT64) and not (packs and size(BIT_PACK) < size(RLE_INT64)):
            return RLE_INT64
        return BIT_PACK if packs else PLAIN
    if column.type in FLOATS:
        patterns = [pack("d", 0 if cell is None else cell) for cell in cells]
        if (
            len(cells) >= 32768
            and len(set(patterns[:4096])) <= 2048
            and len(set(patterns)) <= 65536
            and pays(FLOAT_DICT)
        ):
            return FLOAT_DICT
        fits = all(not cell or not math.isfinite(cell) or abs(cell) < 3.4e38 for cell in cells)
        return SINGLES if column.type == FLOAT32 and width_fidelity and fits else PLAIN
    return PLAIN


def write_zone_map(columns, group) -> bytes:
    entries = b""
    for index, (column, cells) in enumerate(zip(columns, group.cells, strict=False)):
        values = [cell for cell in cells if cell is not None]
        zones = []
        if column.type in FLOATS:
            numbers = [value for value in values if not math.isnan(value)]
            zones = [("dd", min(numbers, default=math.inf), max(numbers, default=-math.inf), 2)]
        elif column.type in INTEGERS - {NULL} | {BOOL}:
            zones = [("qq", min(values, default=0), max(values, default=0), 0)]
        elif column.type in TEXTS:
            texts = [as_bytes(value) for value in values] or [b""]
            zones = [("qq", min(map(len, texts)), max(map(len, texts)), 0)]
            for start, flag in (0, 4), (8, 8):
                words = [int.from_bytes(text[start : start + 8].ljust(8, b"\0")) - 2**63 for text in texts]
                zones.append(("qq", min(words), max(words), flag))
                if min(words) != max(words):
                    break
        for format, least, greatest, flags in zones:
            entries += pack(f"H{format}B", index, least, greatest, flags | (len(values) < len(cells)))
    return entries


def compressed(body, codec) -> bytes:
    if codec == 1:
        return pack("I", len(body)) + pa.compress(body, "lz4_raw", asbytes=True)
    if codec == 2:
        sink = pa.BufferOutputStream()
        with pa.CompressedOutputStream(sink, "zstd") as frame:  # which does not state its length
            frame.write(body)
        return sink.getvalue().to_pybytes()
    return body


def write_row_group(table, group) -> tuple[bytes, list[int]]:
    """The record, and where its columns begin."""
    n, offsets = len(group.ids), []
    body = b"" if group.implicit_ids else pack(f"{n}Q", *group.ids)
    body += pack_bits([row in group.deleted for row in range(n)])
    for index, (column, cells) in enumerate(zip(table.columns, group.cells, strict=False)):
        offsets.append(len(body))
        encoding = group.encodings.get(index) if group.version else PLAIN
        encoding = choose_encoding(column, cells, table.flags & 4) if encoding is None else encoding
        body += pack_bits([cell is None for cell in cells]) + (pack("B", encoding) if group.version else b"")
        body += pack("Q", 0 if column.type in VECTORS and not column.dimension else n)
        body += write_values(column, cells, encoding)
    body = compressed(body, group.codec)
    head = pack("IIQQ", n, len(group.cells), min(group.ids, default=0), max(group.ids, default=0))
    return b"CRVG" + head + pack("BB?B", group.codec, group.version, group.implicit_ids, 0) + body, offsets


def write_schema(columns, derivations) -> bytes:
    data = pack("I", len(columns)) + b"".join(pack_text(column.name) + pack("B", column.type) for column in columns)
    data += bytes(column.flags for column in columns)
    if any(column.default[0] for column in columns):
        data += b"\xdf"
        for kind, *payload in (column.default for column in columns):
            data += pack("B", kind) + (
                pack_text(*payload) if kind == 3 else pack(DEFAULT_FORMATS.get(kind, ""), *payload)
            )
    if any(column.check for column in columns):
        data += b"\xce" + b"".join(pack_text(column.check) for column in columns)
    if any(column.foreign_key[0] for column in columns):
        data += b"\xfc" + b"".join(pack_text(name) for column in columns for name in column.foreign_key)
    if derivations:
        data += b"\xa7" + pack("H", len(derivations))
        data += b"".join(
            pack_text(source) + pack_text(target) + pack("H", codec) for source, target, codec in derivations
        )
    return data


def write_table(table: TableFile) -> bytes:
    records, count = bytearray(), pack("I", len(table.row_groups))
    directory, zone_maps, offset_lists = bytearray(count), bytearray(b"ZMAP" + count), bytearray(b"RCIX" + count)
    for group in table.row_groups:
        record, offsets = write_row_group(table, group)
        zone_map = write_zone_map(table.columns, group)
        directory += pack("QQI", 256 + len(records), len(record), len(group.ids)) + record[12:28]
        directory += pack("I", len(group.deleted))
        zone_maps += pack("H", len(zone_map) // 19) + zone_map
        offset_lists += pack(f"H{len(offsets)}I", len(offsets), *offsets)
        records += record
    schema = write_schema(table.columns, table.derivations)
    footer = pack("Q", len(schema)) + schema + directory + (zone_maps + offset_lists if table.has_lists else b"")

    version = 5 if table.flags & 4 and any(column.type == FLOAT32 for column in table.columns) else 4
    live_rows = sum(len(group.ids) - len(group.deleted) for group in table.row_groups)
    header = pack("8sIIQII24xQQ", b"CORVV3", version, table.flags, live_rows, len(table.columns), 65536, 1, 1)
    header += pack("IQI168x", zlib.crc32(header), 256 + len(records), len(table.row_groups))
    return header + records + footer + pack("Q", len(footer) + 16) + TRAILER


def with_compression(data: bytes, codec: int) -> bytes:
    """A table file with `codec` in its header, and every row group compressed, however short."""
    header, (footer_offset,) = bytearray(data[:256]), struct.unpack_from("<Q", data, 76)
    footer, records = bytearray(data[footer_offset:]), bytearray()
    cursor = Cursor(data[footer_offset:])
    cursor.take(cursor.number("Q"))
    for _ in range(cursor.number("I")):
        place, (offset, length, rows, *_) = cursor.position, cursor.values("QQIQQI")
        record = data[offset : offset + length]
        if rows and not record[28]:
            record = record[:28] + bytes([codec]) + record[29:32] + compressed(record[32:], codec)
        footer[place : place + 16] = pack("QQ", 256 + len(records), len(record))
        records += record
    header[12] = header[12] & ~3 | codec
    header[72:84] = pack("IQ", zlib.crc32(header[:72]), 256 + len(records))
    return bytes(header + records + footer)
