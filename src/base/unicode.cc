#include "base/unicode.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>

#include "base/text.h"

namespace corvane {

std::string unicode_lower(std::string_view utf8) {
  if (std::ranges::all_of(utf8, [](char byte) { return (byte & 0x80) == 0; })) return ascii_lower(utf8);
  std::string lower;
  icu::StringByteSink<std::string> sink(&lower);
  UErrorCode status = U_ZERO_ERROR;
  icu::CaseMap::utf8ToLower("", 0, {utf8.data(), static_cast<int32_t>(utf8.size())}, sink, nullptr, status);
  return U_SUCCESS(status) ? lower : ascii_lower(utf8);
}

}  // namespace corvane
