#include <random>

#include "query/executor/functions/json_members.h"
#include "query/executor/functions/json_tree.h"
#include "testing.h"

namespace corvane {
namespace {

std::optional<std::string> member_in_tree(std::string_view document, std::span<const std::string_view> keys) {
  const std::optional<JsonValue> root = JsonValue::parse(document);
  const JsonValue* value = root ? &*root : nullptr;
  for (const std::string_view key : keys) value = value ? value->member(key) : nullptr;
  if (!value || value->is_null()) return std::nullopt;
  std::string text = value->text;
  if (value->kind != JsonValue::Kind::String) value->write(text = "");
  return text;
}

}  // namespace

TEST_CASE("members are found without a tree as in one, however a document is damaged") {
  using Keys = std::vector<std::string_view>;
  const std::string_view paths[] = {"$.a", "b.a", "$.b.\"", "$."};
  const Keys keys[] = {{"a"}, {"b", "a"}, {"b", "\""}, {}};
  const std::string whole =
      R"({"b": {"a": [1, -0.5e+1, true, {}], "\"": "\\\n\ud83d\ude00"}, "a": {"z": null, "\u0061": [ ], "z": "e"}, "a2": 1e308})";
  JsonMembers members(paths);
  std::mt19937 random(1);
  size_t valid = 0;
  for (int round = 0; round < 50'000; ++round) {
    std::string document = whole;
    for (int change = round % 3; change >= 0 && round > 0; --change) {
      const std::string_view letters = "\"\\{}[]:,0e.-utnab \n\x01";
      const size_t place = random() % document.size();
      if (random() % 2) document.erase(place, 1 + random() % 3);
      if (random() % 2) document.insert(place, 1, letters[random() % letters.size()]);
    }
    members.read(document);
    valid += JsonValue::parse(document).has_value();
    for (size_t path = 0; path < std::size(paths); ++path) {
      std::string text;
      const auto found = members.append(path, text) ? std::optional(text) : std::nullopt;
      REQUIRE_MESSAGE(found == member_in_tree(document, keys[path]), document);
    }
  }
  CHECK(valid > 1000);
}

}  // namespace corvane
