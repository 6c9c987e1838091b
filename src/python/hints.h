// What to write instead of what was refused.
#pragma once

#include <string_view>

namespace corvane {

// For the message of a failure; empty if there is nothing to advise.
std::string_view hint_for(std::string_view message);

}  // namespace corvane
