// Lists in SQL are texts with NUL between their elements.
#pragma once

#include <string_view>
#include <vector>

namespace corvane {

inline constexpr char kElementSeparator = '\0';

// There is always one piece more than there are separators.
inline std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  for (size_t begin = 0; begin <= text.size(); begin += pieces.back().size() + 1) {
    pieces.push_back(text.substr(begin, text.find(separator, begin) - begin));
  }
  return pieces;
}

}  // namespace corvane
