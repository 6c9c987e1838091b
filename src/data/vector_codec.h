// How a vector of n floats is stored. Every rule here that changes a byte is part of the file format.
//
//   Float32      n times f32
//   Float16      n times IEEE half precision, truncated; what is too large becomes infinity
//   BFloat16     n times the upper half of an f32, rounded to nearest even
//   Int8         f32 scale = largest magnitude / 127, then n times i8: value / scale, halves away from zero
//   UInt8        f32 minimum, f32 scale = (maximum - minimum) / 255, then n times u8: (value - minimum) / scale
//   Bit1         f32 mean magnitude, then n bits, set where the value is not negative
//   TurboQuant   f32 norm, then P codes of 2, 3 or 4 bits, P being n rounded up to a power of two. The vector is
//                divided by its norm, rotated and multiplied by sqrt(P); a code names the nearest centroid.
//
// Bits are packed from the least significant one on. Payloads may lie at any address.
#pragma once

#include "base/bytes.h"
#include "data/arrays.h"

namespace corvane {

// The rotation negates coordinate i where bit 0 of SplitMix64's finaliser of seed + i * 0x9e3779b97f4a7c15 is set, and
// then applies the Walsh-Hadamard transform. The seed is "CORVANE1" in ASCII, and can never change.
inline constexpr uint64_t kTurboQuantSeed = 0x434f5256414e4531;

// The Lloyd-Max centroids of the standard normal distribution, for codes of 2, 3 and 4 bits. Short tables go round, so
// that a reader may leave higher bits in a code.
// clang-format off
inline constexpr float kTurboQuantCentroids[3][16] = {
    {-1.510418f, -0.45278f, 0.45278f, 1.510418f, -1.510418f, -0.45278f, 0.45278f, 1.510418f,
     -1.510418f, -0.45278f, 0.45278f, 1.510418f, -1.510418f, -0.45278f, 0.45278f, 1.510418f},
    {-2.151946f, -1.343909f, -0.756005f, -0.245094f, 0.245094f, 0.756005f, 1.343909f, 2.151946f,
     -2.151946f, -1.343909f, -0.756005f, -0.245094f, 0.245094f, 0.756005f, 1.343909f, 2.151946f},
    {-2.732589f, -2.069017f, -1.618046f, -1.256231f, -0.942341f, -0.656759f, -0.388049f, -0.128396f,
     0.128396f, 0.388049f, 0.656759f, 0.942341f, 1.256231f, 1.618046f, 2.069017f, 2.732589f}};
// clang-format on

// Appends one payload, or fails and appends nothing. Refuses what is not finite, and what would not be finite when
// read back; only Float16 may overflow to infinity.
Status encode_quantized_vector(VectorCodec codec, std::span<const float> values, ByteWriter& out);

// The dimension is that of `out`. Float32 and Float16 give what is stored; the others fail where that is not finite.
Status decode_quantized_vector(VectorCodec codec, Bytes payload, std::span<float> out);

// The floats of a payload as it codes them: of Bit1 only the signs, 1 and -1, of TurboQuant all its centroids.
void unpack_vector(VectorCodec codec, const uint8_t* payload, std::span<float> out);
// The factor that turns the floats of `unpack_vector` into the vector, for Bit1 and TurboQuant.
float vector_unit(VectorCodec codec, const uint8_t* payload, size_t coordinates);

// In place and normalised, so that it is its own inverse. The length is 0 or a power of two.
void fast_walsh_hadamard_transform(std::span<float> values);

// For scoring TurboQuant payloads without decoding them. `values` is padded with zeros to a power of two.
void turboquant_rotate(std::span<float> values);
inline std::span<const float> turboquant_centroids(VectorCodec codec) {
  const size_t bits = static_cast<size_t>(codec) - 4;
  return {kTurboQuantCentroids[bits - 2], size_t{1} << bits};
}

// Whole columns: arrays of `VectorType`.

// The payload of one row.
Bytes vector_payload(const arrow::Array& vectors, int64_t row);

// `rows` vectors that lie one behind the other. A row whose bit in `validity` is clear is NULL, whatever its values.
Result<ArrayPtr> encode_vectors(VectorCodec codec, uint32_t dimension, int64_t rows, std::span<const float> values,
                                BufferPtr validity = nullptr);

// The floats of all rows, aligned; those of a NULL row are arbitrary. Float32 vectors are not copied without need.
Result<BufferPtr> decode_vectors(const arrow::Array& vectors);

// Vectors decoded and encoded again in another codec.
Result<ArrayPtr> recode_vectors(const ArrayPtr& vectors, VectorCodec codec);

}  // namespace corvane
