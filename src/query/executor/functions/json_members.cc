#include "query/executor/functions/json_members.h"

#include <algorithm>
#include <functional>

#include "base/text.h"
#include "query/executor/functions/list.h"

namespace corvane {
namespace {

using Text = std::string_view;

std::string unescaped(Text written) {
  std::string text;
  append_unescaped(text, written);
  return text;
}

void append_compact(std::string& out, JsonCursor& json);

void append_object(std::string& out, JsonCursor& json) {
  struct Member {
    std::string key;
    size_t begin, end;  // in `out`
  };
  std::vector<Member> members;
  const size_t begin = out.size();
  json.pass_object([&](Text written_key) {
    out += members.empty() ? '{' : ',';
    Member& member = members.emplace_back(Member{unescaped(written_key), out.size()});
    append_json_string(out, member.key);
    out += ':';
    append_compact(out, json);
    member.end = out.size();
    return true;
  });
  if (members.empty()) out += '{';
  if (std::ranges::adjacent_find(members, std::greater_equal(), &Member::key) != members.end()) {
    const std::string unsorted = out.substr(begin);
    std::ranges::reverse(members);  // of members with one key the last counts
    std::ranges::stable_sort(members, {}, &Member::key);
    members.erase(std::ranges::unique(members, {}, &Member::key).begin(), members.end());
    out.resize(begin);
    for (const Member& member : members) {
      out += out.size() == begin ? '{' : ',';
      out.append(unsorted, member.begin - begin, member.end - member.begin);
    }
  }
  out += '}';
}

// Appends the value at `json`, which is valid, without white space and with members in the order of their keys.
void append_compact(std::string& out, JsonCursor& json) {
  if (json.next() == '{') return append_object(out, json);
  if (json.next() == '[') {
    char before = '[';
    json.pass_array([&] {
      out += std::exchange(before, ',');
      append_compact(out, json);
      return true;
    });
    if (before == '[') out += '[';
    out += ']';
    return;
  }
  const char* const begin = json.position();
  json.pass_value();
  const Text value(begin, json.position());
  if (value[0] == '"' && value.contains('\\')) {
    append_json_string(out, unescaped(value.substr(1, value.size() - 2)));
  } else {
    out += value;
  }
}

void forget(auto& step) {
  step.value = {};
  for (auto* next : step.next) forget(*next);
}

}  // namespace

JsonMembers::JsonMembers(std::span<const Text> paths) {
  steps_.emplace_back();
  for (Text path : paths) {
    while (path.starts_with("$.")) path.remove_prefix(2);
    Step* step = &steps_.front();
    int level = 0;
    for (const Text key : split(path, '.')) {
      if (key.empty()) continue;
      if (level++ > kMostJsonLevels) break;  // no document goes so deep, and `forget` recurses
      const auto known = std::ranges::find(step->next, key, &Step::key);
      step = known != step->next.end() ? *known : step->next.emplace_back(&steps_.emplace_back(Step{key}));
    }
    ends_.push_back(step);
  }
}

void JsonMembers::read(Text document) {
  Step& root = steps_.front();
  forget(root);
  JsonCursor json(document);
  json.skip_space();
  const bool has_value = pass_value(json, root, kMostJsonLevels);
  json.skip_space();
  if (!has_value || !json.at_end()) forget(root);
}

bool JsonMembers::pass_value(JsonCursor& json, Step& step, int most_levels) {
  const char* const begin = json.position();
  const auto pass_member = [&](Text key) {
    Step* const next = next_step(step, key);
    return next ? pass_value(json, *next, most_levels - 1) : json.pass_value(most_levels - 1);
  };
  const bool leads_on = !step.next.empty() && most_levels > 0 && json.next() == '{';
  const bool is_valid = leads_on ? json.pass_object(pass_member) : json.pass_value(most_levels);
  step.value = {begin, json.position()};
  return is_valid;
}

JsonMembers::Step* JsonMembers::next_step(const Step& step, Text written_key) {
  const std::string plain = written_key.contains('\\') ? unescaped(written_key) : std::string();
  const Text key = plain.empty() ? written_key : plain;
  const auto found = std::ranges::find(step.next, key, &Step::key);
  if (found == step.next.end()) return nullptr;
  forget(**found);  // of members with one key the last counts
  return *found;
}

bool JsonMembers::append(size_t path, std::string& out) const {
  const Text value = ends_[path]->value;
  if (value.empty() || value == "null") return false;
  if (value[0] == '"') {
    append_unescaped(out, value.substr(1, value.size() - 2));
  } else if (value[0] == '{' || value[0] == '[') {
    JsonCursor json(value);
    append_compact(out, json);
  } else {
    out += value;
  }
  return true;
}

}  // namespace corvane
