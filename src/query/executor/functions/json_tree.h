// JSON documents, parsed to be looked into or changed, and written compactly with members in the order of their keys.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

struct JsonValue {
  enum class Kind : uint8_t { Written, String, Array, Object };

  // `nullopt` for a text that is no JSON, or nested more than 128 levels deep. Of a repeated key the last counts.
  static std::optional<JsonValue> parse(std::string_view document);

  bool is_null() const { return kind == Kind::Written && text == "null"; }
  // Null when this is no object, or has no such member.
  const JsonValue* member(std::string_view name) const;
  void write(std::string& out) const;

  Kind kind = Kind::Written;
  std::string text = "null";     // a string decoded; any other scalar as written, so that a number keeps its digits
  std::string key;               // as a member
  std::vector<JsonValue> items;  // the members of an object are sorted
};

enum class JsonChange : uint8_t { Set, Insert, Replace, Remove };

// Appends `document` with `value`, a JSON text, put at `path` or with what is there removed. Without a change that is
// the document as it came, trimmed. False for a wrong document or path, and for a path that would build too much.
bool modify_json_document(std::string& out, std::string_view document, std::string_view path, std::string_view value,
                          JsonChange change);

// Whether `text` is one whole JSON document.
bool is_json(std::string_view text);

}  // namespace corvane
