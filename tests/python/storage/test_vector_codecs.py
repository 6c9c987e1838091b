"""The stored bytes of vectors, against the rules of each codec written out in numpy."""

from pathlib import Path

import numpy as np
import pytest
from support import arrow, compact, rows, table_path
from support import table_format as tf

f32 = np.float32
HALF_CENTROIDS = {
    2: [0.45278, 1.510418],
    3: [0.245094, 0.756005, 1.343909, 2.151946],
    4: [0.128396, 0.388049, 0.656759, 0.942341, 1.256231, 1.618046, 2.069017, 2.732589],
}


def signs(n):
    def splitmix(state):
        state = (state ^ state >> 30) * 0xBF58476D1CE4E5B9 % 2**64
        state = (state ^ state >> 27) * 0x94D049BB133111EB % 2**64
        return state ^ state >> 31

    return f32(
        [1 - 2 * (splitmix((int.from_bytes(b"CORVANE1") + i * 0x9E3779B97F4A7C15) % 2**64) & 1) for i in range(n)]
    )


def hadamard(values):
    for half in 2 ** np.arange(len(values).bit_length() - 1):
        first, second = values.reshape(-1, 2, half).transpose(1, 0, 2)
        values = np.stack([first + second, first - second], axis=1).ravel()
    return values * (f32(1) / np.sqrt(f32(len(values))))


def rounded(values, scale):
    quotients = (values / scale).astype(float) if scale else np.zeros(len(values))
    return np.trunc(quotients + np.copysign(0.5, quotients))


def coded(name, v) -> tuple[bytes, np.ndarray]:
    """The payload, and what it reads back as."""
    n, bits = len(v), v.view(np.uint32)
    if name == "FLOAT32":
        return v.tobytes(), v
    if name == "FLOAT16":
        nearest = v.astype(np.float16)
        halves = np.where(abs(nearest) > abs(v), np.nextafter(nearest, np.float16(0)), nearest)
        return halves.tobytes(), halves.astype(f32)
    if name == "BFLOAT16":
        upper = (bits + (bits >> 16 & 1) + 0x7FFF) >> 16
        return upper.astype(np.uint16).tobytes(), (upper << 16).view(f32)
    if name == "INT8":
        scale = abs(v).max() / f32(127)
        codes = rounded(v, scale).astype(np.int8)
        return scale.tobytes() + codes.tobytes(), scale * codes.astype(f32)
    if name == "UINT8":
        scale = (v.max() - v.min()) / f32(255)
        codes = rounded(v - v.min(), scale).astype(np.uint8)
        return v.min().tobytes() + scale.tobytes() + codes.tobytes(), v.min() + codes.astype(f32) * scale
    if name == "BIT1":
        mean = np.cumsum(abs(v))[-1] / f32(n)
        return mean.tobytes() + tf.pack_bits((v >= 0).tolist()), np.where(v >= 0, mean, -mean)
    width, padded = int(name[-1]), 1 << (n - 1).bit_length()
    centroids = f32(sorted(sign * value for value in HALF_CENTROIDS[width] for sign in (-1, 1)))
    norm, root = np.sqrt(np.cumsum(v * v)[-1]), np.sqrt(f32(padded))
    rotated = hadamard(np.pad(v / (norm or f32(1)) * signs(n), (0, padded - n)))
    codes = abs((root * rotated)[:, None] - centroids).argmin(axis=1)
    return norm.tobytes() + tf.pack_bits(codes.tolist(), width), hadamard(norm / root * centroids[codes])[:n] * signs(n)


def store(db, name, vectors) -> list[bytes]:
    db.execute(f"CREATE TABLE t (v {name}_VECTOR)")
    db.use_table("t")
    db.store_batch([{"v": vector} for vector in vectors])
    compact(db)
    return [payload for _, payload in tf.read_table(Path(table_path(db)).read_bytes()).rows()]


@pytest.mark.parametrize("dimension", [1, 3, 37])
@pytest.mark.parametrize("name", tf.VECTORS.values())
def test_payloads(db, name, dimension):
    # Ties of rounding, zeros of both signs, and halves that are subnormal or would round up.
    edges = [[127, 0.5, -0.5], [0], [2.5], [-0.0, 1, -1], [1.00146484375, 6e-8, 1e-8], [1.00390625, 1.01171875, 65519]]
    vectors = [np.resize(f32(edge), dimension) for edge in edges]
    vectors += list(np.random.default_rng(1).normal(0, 3, (20, dimension)).astype(f32))
    payloads, read_back = zip(*(coded(name, vector) for vector in vectors), strict=True)

    assert store(db, name, [None, *vectors]) == [None, *payloads]
    assert arrow(db, "SELECT v FROM t")["v"].to_pylist() == [None, *(vector.tolist() for vector in read_back)]


def test_the_rotation_never_changes(db):
    assert store(db, "TURBOQUANT4", [list(range(1, 17))]) == [bytes.fromhex("6fb61a42e9842cb62548976a")]


@pytest.mark.parametrize(
    "name, vector",
    [("TURBOQUANT3", [2e19, 0]), ("BFLOAT16", [3.4e38]), ("BIT1", [3e38] * 2), ("UINT8", [3e38, -3e38])],
)
def test_what_cannot_be_read_back_is_refused(db, name, vector):
    with pytest.raises(ValueError, match="vector values must be finite"):
        store(db, name, [vector])


def test_half_precision_overflows_to_infinity(db):
    assert store(db, "FLOAT16", [[70000, 65535]]) == [b"\x00\x7c\xff\x7b"]
    assert arrow(db, "SELECT v FROM t")["v"].to_pylist() == [[np.inf, 65504]]


@pytest.mark.parametrize("name", [name for name in tf.VECTORS.values() if name.startswith("TURBO")])
def test_a_vector_that_is_read_and_written_back_stays_as_it_is(db, name):
    db.execute(f"CREATE TABLE t (n BIGINT, v {name}_VECTOR)")
    db.use_table("t")
    generator = np.random.default_rng(2)
    db.store_batch([{"n": 0, "v": generator.normal(0, 1, 40)} for _ in range(3)])
    before = arrow(db, "SELECT v FROM t")
    row = db.retrieve(2)
    for _ in range(3):
        db.replace(2, {**row, "n": 1})
        db.execute(f"UPDATE t SET n = 2, v = '{before['v'][2].as_py()}' WHERE _id = 3")
    assert arrow(db, "SELECT v FROM t").equals(before)
    assert rows(db, "SELECT n FROM t") == [(0,), (1,), (2,)]
    db.replace(2, {**row, "v": [2.0] * 40})
    assert arrow(db, "SELECT v FROM t")["v"][1] != before["v"][1]
