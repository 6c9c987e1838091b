// For steps that must not end halfway for want of descriptors.
#pragma once

#include <cstddef>

namespace corvane {

// Whether the process could open `count` more files now. `errno` says why not.
bool has_spare_descriptors(size_t count);

}  // namespace corvane
