// Names for columns in a place where each can stand only once.
#pragma once

#include <string>
#include <vector>

namespace corvane {

// The first column of a name keeps it. Later ones get the next of `name_1`, `name_2` and so on that no column has.
std::vector<std::string> distinct_names(std::vector<std::string> names);

}  // namespace corvane
