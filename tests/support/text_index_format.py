"""The files of a text index, read and written in plain Python from their layouts alone.

An index is `(terms, documents)`: {term: ids of its documents}, and {id: its tokens}, where a token is a term or None
between two fields.
"""

import struct
import zlib

from pyroaring import BitMap64

from support.table_format import Cursor, pack

MAGIC = b"CORVFTS1"
HEADER = struct.Struct("<8sII7Q")
ENTRY = struct.Struct("<QIIQQII")


def read_documents(cursor, names) -> dict:
    documents = {}
    for _ in range(cursor.number("Q")):
        id = cursor.number("Q")
        documents[id] = [names.get(cursor.number("I")) for _ in range(cursor.number("I"))]
    assert list(documents) == sorted(documents)
    return documents


def read_snapshot(data) -> tuple[dict, dict]:
    magic, version, analyzer, count, *starts = HEADER.unpack_from(data)
    directory, texts, postings, bitmap, tokens, end = starts
    assert (magic, version, analyzer, directory, texts) == (MAGIC, 3, 2, 72, 72 + 40 * count)
    assert zlib.crc32(data[:end]) == int.from_bytes(data[end:], "little")
    terms, names = {}, {}
    for place in range(directory, texts, 40):
        offset, size, term_id, first, length, kind, reserved = ENTRY.unpack_from(data, place)
        assert offset == texts and reserved == 0 and term_id not in names
        texts += size
        term = names[term_id] = data[offset:texts].decode()
        if kind == 0:
            assert first == postings
            postings += length
        terms[term] = [first] if kind == 1 else list(BitMap64.deserialize(data[first:postings]))
    assert texts == starts[2] and postings == bitmap and list(terms) == sorted(terms, key=str.encode)
    assert 0 not in names

    cursor = Cursor(data[:end], bitmap)
    all_ids = list(BitMap64.deserialize(cursor.take(cursor.number("Q"))))
    assert cursor.position == tokens
    documents = read_documents(cursor, names)
    assert cursor.position == end and all_ids == list(documents)
    return terms, documents


def document_section(documents, term_ids) -> bytes:
    data = pack("Q", len(documents))
    for id, tokens in sorted(documents.items()):
        data += pack(f"QI{len(tokens)}I", id, len(tokens), *(term_ids.get(token, 0) for token in tokens))
    return data


def with_checksum(data) -> bytes:
    return data + pack("I", zlib.crc32(data))


def snapshot(terms, documents) -> bytes:
    names = sorted(terms, key=str.encode)
    ids = {term: number for number, term in enumerate(names, 1)}
    texts = b"".join(name.encode() for name in names)
    text_at = 72 + 40 * len(names)
    bitmaps = {name: BitMap64(terms[name]).serialize() for name in names if len(terms[name]) > 1}
    posting_at = postings_start = text_at + len(texts)
    entries = b""
    for name in names:
        bitmap = bitmaps.get(name, b"")
        entries += ENTRY.pack(
            text_at, len(name.encode()), ids[name], posting_at if bitmap else terms[name][0], len(bitmap), not bitmap, 0
        )
        text_at += len(name.encode())
        posting_at += len(bitmap)
    all_ids = BitMap64(documents).serialize()
    tokens = document_section(documents, ids)
    tokens_at = posting_at + 8 + len(all_ids)
    starts = [72, 72 + 40 * len(names), postings_start, posting_at, tokens_at, tokens_at + len(tokens)]
    header = HEADER.pack(MAGIC, 3, 2, len(names), *starts)
    return with_checksum(
        header + entries + texts + b"".join(bitmaps.values()) + pack("Q", len(all_ids)) + all_ids + tokens
    )


def snapshot_v2(terms, documents) -> bytes:
    ids = {term: number for number, term in enumerate(terms, 1)}
    data = MAGIC + pack("IIQ", 2, 2, len(terms))
    for term, holders in terms.items():
        bitmap = BitMap64(holders).serialize()
        data += pack("I", len(term.encode())) + term.encode() + pack("IQ", ids[term], len(bitmap)) + bitmap
    all_ids = BitMap64(documents).serialize()
    return with_checksum(data + pack("Q", len(all_ids)) + all_ids + document_section(documents, ids))


def read_wal(data) -> list[tuple]:
    """(id, terms, tokens) for a document, and (id,) for a removal."""
    cursor, records = Cursor(data), []
    while cursor.position < len(data):
        length, checksum = cursor.number("I"), cursor.number("I")
        payload = cursor.take(length)
        assert zlib.crc32(payload) == checksum
        fields = Cursor(payload)
        removed, id = fields.number("I"), fields.number("Q")
        if removed:
            records.append((id,))
            continue
        terms = [fields.take(fields.number("Q")).decode() for _ in range(fields.number("Q"))]
        assert terms == sorted(set(terms), key=str.encode)
        tokens = [fields.number("I") for _ in range(fields.number("Q"))]
        records.append((id, terms, [terms[token - 1] if token else None for token in tokens]))
    return records


def wal(records) -> bytes:
    data = b""
    for id, *document in records:
        payload = pack("IQ", not document, id)
        if document:
            terms, tokens = document
            payload += pack("Q", len(terms)) + b"".join(pack("Q", len(t.encode())) + t.encode() for t in terms)
            payload += pack(f"Q{len(tokens)}I", len(tokens), *(terms.index(t) + 1 if t else 0 for t in tokens))
        data += pack("II", len(payload), zlib.crc32(payload)) + payload
    return data
