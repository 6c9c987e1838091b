// Characters that are newer than the system's ICU, which may be as old as Unicode 15.0. Terms follow Unicode 16.0
// everywhere, or files would not find their words again on another machine.
#pragma once

#include <optional>

#include "fts/analyzer/word_boundaries.h"

namespace corvane {

// `nullopt` where ICU is right.
std::optional<CharacterClass> newer_class(char32_t character);
// NFKC and lower case in one; `character` itself where ICU is right.
char32_t newer_lower(char32_t character);
// What the two compose to, or 0.
char32_t newer_composition(char32_t first, char32_t second);

}  // namespace corvane
