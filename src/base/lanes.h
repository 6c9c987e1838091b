// Eight numbers at a time, in the compiler's own vector types: one register where the processor has such wide ones,
// several elsewhere, and the same bits everywhere.
#pragma once

#include "base/bytes.h"

#ifdef __AVX2__
#include <immintrin.h>
#endif

namespace corvane {

using Lanes = float __attribute__((vector_size(32)));
using IntLanes = int32_t __attribute__((vector_size(32)));
using BitLanes = uint32_t __attribute__((vector_size(32)));

// a * b + c, rounded once. The loop becomes one instruction.
inline Lanes fused(Lanes a, Lanes b, Lanes c) {
  Lanes sum;
  for (int lane = 0; lane < 8; ++lane) sum[lane] = __builtin_fmaf(a[lane], b[lane], c[lane]);
  return sum;
}

inline Lanes magnitude(Lanes values) {
  return reinterpret_cast<Lanes>(reinterpret_cast<IntLanes>(values) & 0x7fffffff);
}

// table[index % 8]
inline Lanes pick(Lanes table, BitLanes indexes) {
  return __builtin_shuffle(table, reinterpret_cast<IntLanes>(indexes));
}

// Takes a lane from `a` where the highest bit of its lane in `bits` is set, else from `b`.
inline Lanes choose(BitLanes bits, Lanes a, Lanes b) {
#ifdef __AVX2__
  return _mm256_blendv_ps(b, a, reinterpret_cast<Lanes>(bits));
#else
  return reinterpret_cast<IntLanes>(bits) < 0 ? a : b;
#endif
}

// The next eight values at an address of any alignment, widened. gcc makes poor code of `__builtin_convertvector`.
#ifdef __AVX2__
inline Lanes load_int8(const uint8_t* from) {
  return _mm256_cvtepi32_ps(_mm256_cvtepi8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(from))));
}
inline Lanes load_uint8(const uint8_t* from) {
  return _mm256_cvtepi32_ps(_mm256_cvtepu8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(from))));
}
inline BitLanes load_uint16(const uint8_t* from) {
  return reinterpret_cast<BitLanes>(_mm256_cvtepu16_epi32(load<__m128i>(from)));
}
#else
template <class T>
auto widen(const uint8_t* from, auto lanes) {
  for (int lane = 0; lane < 8; ++lane) lanes[lane] = load<T>(from + lane * sizeof(T));
  return lanes;
}
inline Lanes load_int8(const uint8_t* from) { return widen<int8_t>(from, Lanes()); }
inline Lanes load_uint8(const uint8_t* from) { return widen<uint8_t>(from, Lanes()); }
inline BitLanes load_uint16(const uint8_t* from) { return widen<uint16_t>(from, BitLanes()); }
#endif

// IEEE half precision.
inline Lanes load_half(const uint8_t* from) {
#ifdef __F16C__
  return _mm256_cvtph_ps(load<__m128i>(from));
#else
  const BitLanes bits = load_uint16(from), magnitude = (bits & 0x7fff) << 13;
  // The exponent is too low by 112. The product also normalises what is subnormal.
  const Lanes finite = reinterpret_cast<Lanes>(magnitude) * 0x1p112f;
  const BitLanes infinite = reinterpret_cast<BitLanes>(magnitude >= 0x0f800000) & 0x7f800000;
  return reinterpret_cast<Lanes>(reinterpret_cast<BitLanes>(finite) | infinite | (bits & 0x8000) << 16);
#endif
}

}  // namespace corvane
