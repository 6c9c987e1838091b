// SipHash-1-3 with a key of zeros: a 64-bit digest that is the same in every process.
#pragma once

#include "base/bytes.h"

namespace corvane {

uint64_t siphash13(Bytes bytes);

}  // namespace corvane
