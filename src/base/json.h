// RapidJSON in a namespace of its own, since Arrow carries a copy. Include this file, never RapidJSON's.
#pragma once

#define RAPIDJSON_NAMESPACE corvane::json
#define RAPIDJSON_NAMESPACE_BEGIN namespace corvane::json {
#define RAPIDJSON_NAMESPACE_END }
#define RAPIDJSON_HAS_STDSTRING 1

#include <rapidjson/document.h>
#include <rapidjson/error/en.h>
#include <rapidjson/memorystream.h>
#include <rapidjson/reader.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

namespace corvane {

// No recursion on nested input, and floats to the last digit.
inline constexpr unsigned kJsonParseFlags = json::kParseIterativeFlag | json::kParseFullPrecisionFlag;

}  // namespace corvane
