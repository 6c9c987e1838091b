// What to write instead of what was refused.
#pragma once

#include <string_view>

namespace corvane {

// For the message of a failure; empty if there is nothing to advise. PostgreSQL's clients may write more than Python.
std::string_view hint_for(std::string_view message, bool for_client);

}  // namespace corvane
