#include "base/siphash.h"

namespace corvane {

uint64_t siphash13(Bytes bytes) {
  uint64_t v0 = 0x736f6d6570736575, v1 = 0x646f72616e646f6d, v2 = 0x6c7967656e657261, v3 = 0x7465646279746573;
  const auto round = [&] {
    v0 += v1, v1 = std::rotl(v1, 13) ^ v0, v0 = std::rotl(v0, 32);
    v2 += v3, v3 = std::rotl(v3, 16) ^ v2;
    v0 += v3, v3 = std::rotl(v3, 21) ^ v0;
    v2 += v1, v1 = std::rotl(v1, 17) ^ v2, v2 = std::rotl(v2, 32);
  };
  const auto absorb = [&](uint64_t word) { v3 ^= word, round(), v0 ^= word; };

  uint64_t last = static_cast<uint64_t>(bytes.size()) << 56;
  for (; bytes.size() >= sizeof last; bytes = bytes.subspan(sizeof last)) absorb(load<uint64_t>(bytes.data()));
  std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(&last));
  absorb(last);
  v2 ^= 0xFF;
  round(), round(), round();
  return v0 ^ v1 ^ v2 ^ v3;
}

}  // namespace corvane
