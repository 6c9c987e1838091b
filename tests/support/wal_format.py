"""The write-ahead log, written and read in plain Python from its layout alone."""

import struct
import zlib

INSERT, DELETE, MARKER, BATCH, BEGIN, COMMIT, ABORT, TXN_INSERT, TXN_DELETE, UPDATE = range(1, 11)


def header(next_id=1, version=2):
    return b"CORVWAL\0" + struct.pack("<IQI", version, next_id, 0)


def record(type, *numbers, rest=b"", version=2):
    body = struct.pack(f"<{len(numbers)}Q", *numbers) + rest
    frame = struct.pack("<BqI", type, 0, len(body)) + body
    return frame + struct.pack("<I", zlib.crc32(frame)) * (version >= 2)


def sized(content, width="I"):
    return struct.pack("<" + width, len(content)) + content


def counted(items):
    return struct.pack("<I", len(items)) + b"".join(items)


def field(value):
    if value is None:
        return b"\0"
    return b"\2" + struct.pack("<q", value) if isinstance(value, int) else b"\4" + sized(value.encode())


def fields(**values):
    return counted([sized(name.encode(), "H") + field(value) for name, value in values.items()])


def batch(first, *numbers):
    return record(BATCH, first, rest=counted([fields(n=n) for n in numbers]))


def txn_insert(id, transaction, n):
    return record(TXN_INSERT, id, transaction, rest=fields(n=n))


def update(id, transaction, n):
    return record(UPDATE, id, transaction, rest=counted([sized(b"n", "H") + sized(b"\3" + struct.pack("<h", n))]))


def records_of(path):
    """(type, body) for each."""
    content, start, found = path.read_bytes(), 24, []
    while start < len(content):
        type, _, length = struct.unpack_from("<BqI", content, start)
        end = start + 13 + length
        assert struct.unpack_from("<I", content, end) == (zlib.crc32(content[start:end]),)
        found.append((type, content[start + 13 : end]))
        start = end + 4
    return found
