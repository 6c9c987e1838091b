#include "data/vector_codec.h"

#include <arrow/util/bit_util.h>

#include <cmath>

#include "base/parallel.h"
#include "data/bitmap.h"
#include "data/vector_reader.h"

namespace corvane {
namespace {

using Floats = std::span<const float>;
using enum VectorCodec;

// No codec overflows on the way to or from values up to this, whatever the dimension.
constexpr float kHarmlessMagnitude = 1e12f;

// Floats that one task of a parallel loop works on.
constexpr size_t kFloatsPerTask = crossover(1 << 18);

template <class T>
void store(void* address, T value) {
  std::memcpy(address, &value, sizeof value);
}

// Infinity or NaN where a value is. Compared as integers, since a maximum of floats does not vectorise.
float largest_magnitude(Floats values) {
  uint32_t largest = 0;
  for (const float value : values) largest = std::max(largest, std::bit_cast<uint32_t>(value) & 0x7fffffff);
  return std::bit_cast<float>(largest);
}

// Halves away from zero; NaN gives `low`. Unlike `std::round` it vectorises.
int round_within(float value, float low, float high) {
  value = value > low ? value : low;
  value = value < high ? value : high;
  const int whole = static_cast<int>(value);
  const float rest = value - static_cast<float>(whole);
  return whole + (rest >= 0.5f) - (rest <= -0.5f);
}

uint16_t truncate_to_half(float value) {
  const auto bits = std::bit_cast<uint32_t>(value);
  const uint32_t sign = bits >> 16 & 0x8000, exponent = bits >> 23 & 0xff, fraction = bits & 0x7fffff;
  if (exponent > 142) return sign | 0x7c00;
  if (exponent >= 113) return sign | (exponent - 112) << 10 | fraction >> 13;
  if (exponent < 102) return sign;
  return sign | (fraction | 0x800000) >> (113 - exponent) >> 13;
}

uint16_t round_to_bfloat(float value) {
  const auto bits = std::bit_cast<uint32_t>(value);
  return (bits + (bits >> 16 & 1) + 0x7fff) >> 16;
}

void negate_by_seed(std::span<float> values) {
  uint64_t state = kTurboQuantSeed;
  for (float& value : values) {
    const uint64_t mixed = (state ^ state >> 30) * 0xbf58476d1ce4e5b9;
    const uint32_t low = static_cast<uint32_t>(mixed ^ mixed >> 27) * 0x133111eb;
    value = std::bit_cast<float>(std::bit_cast<uint32_t>(value) ^ (low ^ low >> 31) << 31);
    state += 0x9e3779b97f4a7c15;
  }
}

size_t code_bits(VectorCodec codec) { return static_cast<size_t>(codec) - 4; }

void encode_int8(Floats values, uint8_t* out) {
  const float scale = largest_magnitude(values) / 127;
  store(out, scale);
  for (size_t i = 0; i < values.size(); ++i) out[4 + i] = scale == 0 ? 0 : round_within(values[i] / scale, -127, 127);
}

void encode_uint8(Floats values, uint8_t* out) {
  const auto [low, high] = std::ranges::minmax(values);
  const float scale = high == low ? 0 : (high - low) / 255;
  store(out, low);
  store(out + 4, scale);
  for (size_t i = 0; i < values.size(); ++i) {
    out[8 + i] = scale == 0 ? 0 : round_within((values[i] - low) / scale, 0, 255);
  }
}

void encode_bit1(Floats values, uint8_t* out) {
  float sum = 0;
  for (const float value : values) sum += std::abs(value);
  store(out, sum / static_cast<float>(values.size()));
  std::fill_n(out + 4, (values.size() + 7) / 8, 0);
  for (size_t i = 0; i < values.size(); ++i) out[4 + i / 8] |= (values[i] >= 0) << i % 8;
}

// The lower code wins a tie; NaN has code 0.
BitLanes nearest_centroids(Floats centroids, Lanes values) {
  BitLanes nearest = {};
  Lanes least = Lanes() + INFINITY;
  for (uint32_t code = 0; code < centroids.size(); ++code) {
    const Lanes distance = magnitude(values - centroids[code]);
    nearest = distance < least ? BitLanes() + code : nearest;
    least = distance < least ? distance : least;
  }
  return nearest;
}

void encode_turboquant(VectorCodec codec, Floats values, uint8_t* out) {
  float squares = 0;
  for (const float value : values) squares += value * value;
  const float norm = std::sqrt(squares);
  store(out, norm);

  const size_t padded = std::bit_ceil(values.size()), bits = code_bits(codec);
  std::vector<float> scratch(std::max<size_t>(padded, 8));  // whole lanes
  const std::span rotated = std::span(scratch).first(padded);
  if (squares != 0) {
    for (size_t i = 0; i < values.size(); ++i) rotated[i] = values[i] / norm;
    turboquant_rotate(rotated);
  }
  const float stretch = std::sqrt(static_cast<float>(padded));
  for (size_t first = 0; first < padded; first += 8) {
    const BitLanes codes = nearest_centroids(turboquant_centroids(codec), stretch * load<Lanes>(&scratch[first]));
    const size_t count = std::min<size_t>(8, padded - first);
    uint32_t packed = 0;
    for (size_t i = 0; i < count; ++i) packed |= codes[i] << i * bits;
    for (size_t byte = 0; 8 * byte < count * bits; ++byte) out[4 + first / 8 * bits + byte] = packed >> 8 * byte;
  }
}

void encode_payload(VectorCodec codec, Floats values, uint8_t* out) {
  switch (codec) {
    case Float32:
      std::memcpy(out, values.data(), values.size_bytes());
      return;
    case Float16:
      for (size_t i = 0; i < values.size(); ++i) store(out + 2 * i, truncate_to_half(values[i]));
      return;
    case BFloat16:
      for (size_t i = 0; i < values.size(); ++i) store(out + 2 * i, round_to_bfloat(values[i]));
      return;
    case Int8:
      return encode_int8(values, out);
    case UInt8:
      return encode_uint8(values, out);
    case Bit1:
      return encode_bit1(values, out);
    default:
      return encode_turboquant(codec, values, out);
  }
}

void decode_turboquant(VectorCodec codec, const uint8_t* payload, std::span<float> out) {
  std::vector<float> rotated(std::bit_ceil(out.size()));
  unpack_vector(codec, payload, rotated);
  const float unit = vector_unit(codec, payload, rotated.size());
  for (float& value : rotated) value *= unit;
  fast_walsh_hadamard_transform(rotated);
  std::copy_n(rotated.begin(), out.size(), out.begin());
  negate_by_seed(out);
}

void decode_payload(VectorCodec codec, const uint8_t* payload, std::span<float> out) {
  if (codec >= TurboQuant2) return decode_turboquant(codec, payload, out);
  unpack_vector(codec, payload, out);
  if (codec != Bit1) return;
  for (float& value : out) value *= vector_unit(codec, payload, out.size());
}

Status decode_checked(VectorCodec codec, const uint8_t* payload, std::span<float> out) {
  decode_payload(codec, payload, out);
  if (codec == Float32 || codec == Float16 || std::isfinite(largest_magnitude(out))) return {};
  return invalid_data("decoded vector contains non-finite values");
}

Status encode_checked(VectorCodec codec, Floats values, uint8_t* out) {
  if (values.empty()) return invalid_input("vector dimension must be greater than zero");
  const float magnitude = largest_magnitude(values);
  if (std::isfinite(magnitude)) {
    encode_payload(codec, values, out);
    if (magnitude <= kHarmlessMagnitude) return {};
    std::vector<float> read_back(values.size());
    if (decode_checked(codec, out, read_back)) return {};
  }
  return invalid_input("vector values must be finite");
}

// Calls `convert(row)` for all rows, in parallel where they are many.
Status for_each_vector(int64_t rows, uint32_t dimension, auto convert) {
  return parallel_ranges(rows, kFloatsPerTask / (size_t{dimension} + 1) + 1, [&](size_t begin, size_t end) -> Status {
    for (size_t row = begin; row < end; ++row) TRY(convert(row));
    return {};
  });
}

}  // namespace

Status encode_quantized_vector(VectorCodec codec, Floats values, ByteWriter& out) {
  if (values.size() > INT32_MAX / 4) return invalid_data("vector row width overflow");
  const size_t size_before = out.size();
  Status status = encode_checked(codec, values, out.extend(quantized_vector_byte_len(codec, values.size())));
  if (!status) out.truncate(size_before);
  return status;
}

Status decode_quantized_vector(VectorCodec codec, Bytes payload, std::span<float> out) {
  if (out.empty() || out.size() > UINT32_MAX) return invalid_input("invalid vector decode dimension");
  const uint64_t expected = quantized_vector_byte_len(codec, out.size());
  if (payload.size() != expected) return invalid_data("vector row has ", payload.size(), " bytes, expected ", expected);
  return decode_checked(codec, payload.data(), out);
}

void unpack_vector(VectorCodec codec, const uint8_t* payload, std::span<float> out) {
  with_reader(codec, [&]<VectorCodec known>() {
    const VectorReader<known> reader(payload);
    size_t i = 0;
    for (; i + 8 <= out.size(); i += 8) store(&out[i], reader.lanes(i));
    for (; i < out.size(); ++i) out[i] = reader[i];
  });
}

float vector_unit(VectorCodec codec, const uint8_t* payload, size_t coordinates) {
  const float stored = load<float>(payload);
  return codec == Bit1 ? stored : stored / std::sqrt(static_cast<float>(coordinates));
}

void fast_walsh_hadamard_transform(std::span<float> values) {
  const auto butterflies = [](float* block, size_t half) {
    for (size_t i = 0; i < half; ++i) {
      const float first = block[i], second = block[i + half];
      block[i] = first + second;
      block[i + half] = first - second;
    }
  };
  size_t half = 1;
  if (values.size() >= 8) {
    // The three narrowest rounds at once, where their loops are unrolled.
    for (size_t first = 0; first < values.size(); first += 8) {
      for (size_t i = 0; i < 8; i += 2) butterflies(&values[first + i], 1);
      for (size_t i = 0; i < 8; i += 4) butterflies(&values[first + i], 2);
      butterflies(&values[first], 4);
    }
    half = 8;
  }
  for (; half < values.size(); half *= 2) {
    for (size_t first = 0; first < values.size(); first += 2 * half) butterflies(&values[first], half);
  }
  const float factor = 1 / std::sqrt(static_cast<float>(values.size()));
  for (float& value : values) value *= factor;
}

void turboquant_rotate(std::span<float> values) {
  negate_by_seed(values);
  fast_walsh_hadamard_transform(values);
}

Bytes vector_payload(const arrow::Array& vectors, int64_t row) {
  const VectorType& type = *as_vector_type(*vectors.type());
  const size_t width = type.storage_type()->byte_width();
  if (width == 0) return {};
  return {vectors.data()->buffers[1]->data() + (vectors.offset() + row) * width, width};
}

Result<ArrayPtr> encode_vectors(VectorCodec codec, uint32_t dimension, int64_t rows, Floats values,
                                BufferPtr validity) {
  if (dimension > INT32_MAX / 4) return invalid_data("vector row width overflow");
  const size_t width = quantized_vector_byte_len(codec, dimension);
  BufferPtr payloads = TRY(allocate<uint8_t>(rows * width));
  TRY(for_each_vector(rows, dimension, [&](size_t row) -> Status {
    uint8_t* payload = payloads->mutable_data() + row * width;
    if (!validity || arrow::bit_util::GetBit(validity->data(), row)) {
      return encode_checked(codec, values.subspan(row * dimension, dimension), payload);
    }
    std::fill_n(payload, width, 0);
    return {};
  }));
  return arrow::MakeArray(arrow::ArrayData::Make(std::make_shared<VectorType>(codec, dimension), rows,
                                                 {std::move(validity), std::move(payloads)}));
}

Result<BufferPtr> decode_vectors(const arrow::Array& vectors) {
  const VectorType& type = *as_vector_type(*vectors.type());
  const size_t dimension = type.dimension(), count = vectors.length() * dimension;
  if (count == 0) return allocate<float>(0);
  if (type.codec() == Float32 && vectors.data()->buffers[1]->address() % alignof(float) == 0) {
    return arrow::SliceBuffer(vectors.data()->buffers[1], vectors.offset() * dimension * 4, count * 4);
  }
  BufferPtr floats = TRY(allocate<float>(count));
  TRY(for_each_vector(vectors.length(), dimension, [&](size_t row) -> Status {
    const std::span<float> out(floats->mutable_data_as<float>() + row * dimension, dimension);
    if (vectors.IsValid(row)) return decode_checked(type.codec(), vector_payload(vectors, row).data(), out);
    std::ranges::fill(out, 0);
    return {};
  }));
  return floats;
}

Result<ArrayPtr> recode_vectors(const ArrayPtr& vectors, VectorCodec codec) {
  const VectorType& type = *as_vector_type(*vectors->type());
  if (type.codec() == codec) return vectors;
  const BufferPtr floats = TRY(decode_vectors(*vectors));
  return encode_vectors(codec, type.dimension(), vectors->length(), floats->span_as<float>(),
                        validity_buffer(*vectors));
}

}  // namespace corvane
