// Reads the coordinates of a stored vector (data/vector_codec.h has the layouts), eight at a time or one by one. They
// are the floats that `decode_quantized_vector` gives. Only of Bit1 and TurboQuant they are the bare codes: signs and
// centroids, which `unit` multiplies.
#pragma once

#include "base/lanes.h"
#include "data/vector_codec.h"

namespace corvane {

template <VectorCodec codec>
class VectorReader;

template <>
class VectorReader<VectorCodec::Float32> {
 public:
  explicit VectorReader(const uint8_t* payload) : values_(payload) {}
  Lanes lanes(size_t i) const { return load<Lanes>(values_ + 4 * i); }
  float operator[](size_t i) const { return load<float>(values_ + 4 * i); }

 private:
  const uint8_t* values_;
};

template <>
class VectorReader<VectorCodec::Float16> {
 public:
  explicit VectorReader(const uint8_t* payload) : values_(payload) {}
  Lanes lanes(size_t i) const { return load_half(values_ + 2 * i); }
  float operator[](size_t i) const {
    uint8_t padded[16] = {values_[2 * i], values_[2 * i + 1]};
    return load_half(padded)[0];
  }

 private:
  const uint8_t* values_;
};

template <>
class VectorReader<VectorCodec::BFloat16> {
 public:
  explicit VectorReader(const uint8_t* payload) : values_(payload) {}
  Lanes lanes(size_t i) const { return reinterpret_cast<Lanes>(load_uint16(values_ + 2 * i) << 16); }
  float operator[](size_t i) const { return std::bit_cast<float>(uint32_t{load<uint16_t>(values_ + 2 * i)} << 16); }

 private:
  const uint8_t* values_;
};

template <>
class VectorReader<VectorCodec::Int8> {
 public:
  explicit VectorReader(const uint8_t* payload) : scale_(load<float>(payload)), codes_(payload + 4) {}
  Lanes lanes(size_t i) const { return scale_ * load_int8(codes_ + i); }
  float operator[](size_t i) const { return scale_ * static_cast<int8_t>(codes_[i]); }

 private:
  float scale_;
  const uint8_t* codes_;
};

template <>
class VectorReader<VectorCodec::UInt8> {
 public:
  explicit VectorReader(const uint8_t* payload)
      : least_(load<float>(payload)), scale_(load<float>(payload + 4)), codes_(payload + 8) {}
  Lanes lanes(size_t i) const { return least_ + load_uint8(codes_ + i) * scale_; }
  float operator[](size_t i) const { return least_ + codes_[i] * scale_; }

 private:
  float least_, scale_;
  const uint8_t* codes_;
};

template <>
class VectorReader<VectorCodec::Bit1> {
 public:
  explicit VectorReader(const uint8_t* payload) : signs_(payload + 4) {}
  Lanes lanes(size_t i) const {
    const BitLanes signs = uint32_t{signs_[i / 8]} << BitLanes{31, 30, 29, 28, 27, 26, 25, 24};
    return choose(signs, Lanes() + 1, Lanes() - 1);
  }
  float operator[](size_t i) const { return signs_[i / 8] >> i % 8 & 1 ? 1 : -1; }

 private:
  const uint8_t* signs_;
};

template <VectorCodec codec>
requires(codec >= VectorCodec::TurboQuant2) class VectorReader<codec> {
 public:
  explicit VectorReader(const uint8_t* payload) : codes_(payload + 4) {}

  Lanes lanes(size_t i) const {
    const uint8_t* from = codes_ + i / 8 * kBits;
    uint32_t packed = load<uint16_t>(from);
    if (kBits == 3) packed |= from[2] << 16;
    if (kBits == 4) packed = load<uint32_t>(from);
    const Lanes low = load<Lanes>(kCentroids), high = load<Lanes>(kCentroids + 8);
    const BitLanes codes = packed >> (BitLanes{0, 1, 2, 3, 4, 5, 6, 7} * kBits);
    return kBits < 4 ? pick(low, codes) : choose(codes << 28, pick(high, codes), pick(low, codes));
  }

  float operator[](size_t i) const {
    const size_t shift = i * kBits % 8;
    uint32_t packed = codes_[i * kBits / 8];
    if (shift + kBits > 8) packed |= codes_[i * kBits / 8 + 1] << 8;
    return kCentroids[packed >> shift & ((1 << kBits) - 1)];
  }

 private:
  static constexpr uint32_t kBits = static_cast<uint32_t>(codec) - 4;
  static constexpr const float* kCentroids = kTurboQuantCentroids[kBits - 2];

  const uint8_t* codes_;
};

// Calls `visit.template operator()<codec>()`.
auto with_reader(VectorCodec codec, auto visit) {
  using enum VectorCodec;
  switch (codec) {
    case Float32:
      return visit.template operator()<Float32>();
    case Float16:
      return visit.template operator()<Float16>();
    case BFloat16:
      return visit.template operator()<BFloat16>();
    case Int8:
      return visit.template operator()<Int8>();
    case UInt8:
      return visit.template operator()<UInt8>();
    case Bit1:
      return visit.template operator()<Bit1>();
    case TurboQuant2:
      return visit.template operator()<TurboQuant2>();
    case TurboQuant3:
      return visit.template operator()<TurboQuant3>();
    case TurboQuant4:
      return visit.template operator()<TurboQuant4>();
  }
  __builtin_unreachable();
}

}  // namespace corvane
