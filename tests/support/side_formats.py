"""The files beside a table file, read and written in plain Python from their layouts alone."""

from support.table_format import Cursor, pack, pack_text

SECTIONS = {int: "q", float: "d", str: None, bool: "?"}

KINDS = "Null Bool Int8 Int16 Int32 Int64 UInt8 UInt16 UInt32 UInt64 Float32 Float64".split()
KINDS += "String Binary Blob FixedList Json Timestamp Date Array".split()
NUMBER_FORMATS = dict(zip(KINDS[1:12], "?bhiqBHIQfd", strict=True)) | {"Timestamp": "q", "Date": "i"}


def side_record(ids, **columns) -> bytes:
    data = pack(f"Q{len(ids)}Q", len(ids), *ids)
    for kind, format in SECTIONS.items():
        section = {name: values for name, values in columns.items() if type(values[0]) is kind}
        data += pack("I", len(section))
        for name, values in section.items():
            data += pack_text(name)
            for value in values:
                data += pack(format, value) if format else pack("I", len(value.encode())) + value.encode()
    return data


def read_side_file(data) -> list[tuple[list, dict]]:
    """The ids and the columns of each record."""
    cursor, records = Cursor(data), []
    while cursor.position < len(data):
        ids, columns = [cursor.number("Q") for _ in range(cursor.number("Q"))], {}
        for format in SECTIONS.values():
            for _ in range(cursor.number("I")):
                name = cursor.text()
                columns[name] = [
                    cursor.number(format) if format else cursor.take(cursor.number("I")).decode() for _ in ids
                ]
        records.append((ids, columns))
    return records


def stored_value(kind, payload=None) -> bytes:
    data = pack("I", KINDS.index(kind))
    if kind in NUMBER_FORMATS:
        return data + pack(NUMBER_FORMATS[kind], payload)
    if kind == "Array":
        return data + pack("Q", len(payload)) + b"".join(stored_value(*item) for item in payload)
    return data if kind == "Null" else data + pack("Q", len(payload)) + payload


def delta_store(deleted, cells) -> bytes:
    """A cell is its id, its column, and the kind and payload of its value."""
    data = pack(f"Q{len(deleted)}QQ", len(deleted), *deleted, len(cells))
    for seq, (id, column, *value) in enumerate(cells, 1):
        data += pack("QQ", id, len(column)) + column.encode() + stored_value(*value) + pack("QQ", seq, 0)
    return data + pack("Q", len(cells) + 1)


def read_delta_store(data) -> tuple[list, dict]:
    """The deleted ids, and by id and column the kind and payload of the value that holds."""
    cursor, cells, seqs = Cursor(data), {}, [0]
    deleted = [cursor.number("Q") for _ in range(cursor.number("Q"))]
    for _ in range(cursor.number("Q")):
        id, column, kind = cursor.number("Q"), cursor.take(cursor.number("Q")).decode(), KINDS[cursor.number("I")]
        format = NUMBER_FORMATS.get(kind)
        cells[id, column] = (
            kind,
            cursor.number(format) if format else kind != "Null" and cursor.take(cursor.number("Q")),
        )
        seqs.append(cursor.number("Q"))
        assert seqs[-1] > seqs[-2] and cursor.number("Q") == 0
    assert cursor.number("Q") > seqs[-1] and cursor.position == len(data)
    return deleted, cells


def read_statistics(data) -> dict:
    """By column: count, sum, least, greatest, and whether the numbers are whole."""
    cursor = Cursor(data)
    assert cursor.accept(b"CORVSTAT")
    columns = {cursor.text(): cursor.values("Qddd?") for _ in range(cursor.number("I"))}
    assert cursor.position == len(data)
    return columns
