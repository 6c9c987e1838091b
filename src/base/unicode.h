// Letter case by the full Unicode mappings, the same in every locale.
#pragma once

#include <string>
#include <string_view>

namespace corvane {

std::string unicode_lower(std::string_view utf8);

}  // namespace corvane
