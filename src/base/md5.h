// MD5 (RFC 1321), for names and for SQL; not for secrets.
#pragma once

#include <string>
#include <string_view>

namespace corvane {

// The digest as 32 lowercase hexadecimal digits.
std::string md5_hex(std::string_view bytes);

}  // namespace corvane
