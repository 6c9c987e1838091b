#include "query/executor/functions/json_tree.h"

#include <variant>

#include "base/json.h"
#include "base/json_cursor.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/unicode.h"

namespace corvane {
namespace {

using Text = std::string_view;
using Kind = JsonValue::Kind;

constexpr uint64_t kMostFilledNulls = 1'000'000;

// Takes the reader's events. False ends the reading.
class TreeBuilder : public json::BaseReaderHandler<json::UTF8<>, TreeBuilder> {
 public:
  JsonValue root() && { return std::move(root_); }

  bool Null() { return add(Kind::Written, "null"); }
  bool Bool(bool value) { return add(Kind::Written, value ? "true" : "false"); }
  bool RawNumber(const char* text, size_t size, bool) { return add(Kind::Written, {text, size}); }
  bool StartArray() { return open(Kind::Array); }
  bool StartObject() { return open(Kind::Object); }
  bool EndArray(size_t) { return close(); }
  bool EndObject(size_t) { return close(); }

  // An escape may stand for half of a surrogate pair, which is no UTF-8.
  bool String(const char* text, size_t size, bool) {
    return is_valid_utf8({text, size}) && add(Kind::String, {text, size});
  }
  bool Key(const char* text, size_t size, bool) {
    key_.assign(text, size);
    return is_valid_utf8({text, size});
  }

 private:
  JsonValue& next_value(Kind kind) {
    JsonValue& value = open_.empty() ? root_ : open_.back()->items.emplace_back();
    value.kind = kind;
    value.key = std::exchange(key_, {});
    return value;
  }

  bool add(Kind kind, Text text) {
    next_value(kind).text = text;
    return true;
  }

  bool open(Kind kind) {
    open_.push_back(&next_value(kind));
    open_.back()->items.reserve(4);
    return open_.size() <= kMostJsonLevels;
  }

  bool close() {
    if (open_.back()->kind == Kind::Object) sort_members(open_.back()->items);
    open_.pop_back();
    return true;
  }

  static void sort_members(std::vector<JsonValue>& members) {
    if (std::ranges::adjacent_find(members, std::greater_equal(), &JsonValue::key) == members.end()) return;
    std::ranges::reverse(members);
    std::ranges::stable_sort(members, {}, &JsonValue::key);
    members.erase(std::ranges::unique(members, {}, &JsonValue::key).begin(), members.end());
  }

  JsonValue root_;
  std::vector<JsonValue*> open_;  // only the last one grows, so the others stay where they are
  std::string key_;
};

// The reader takes a NUL for the end of the text.
bool read(Text document, auto& handler) {
  json::MemoryStream stream(document.data(), document.size());
  return json::Reader().Parse<kJsonParseFlags | json::kParseNumbersAsStringsFlag>(stream, handler) &&
         stream.Tell() == document.size();
}

using Step = std::variant<Text, uint64_t>;

std::optional<std::vector<Step>> parse_path(Text path) {
  path = trim_both(path);
  if (path.starts_with('$')) path.remove_prefix(1);
  std::vector<Step> steps;
  while (!path.empty()) {
    if (path.starts_with('[')) {
      const size_t close = path.find(']');
      const std::optional<uint64_t> index =
          close == Text::npos ? std::nullopt : parse_unsigned(path.substr(1, close - 1));
      if (!index) return {};
      steps.emplace_back(*index);
      path.remove_prefix(close + 1);
    } else {
      if (path.starts_with('.')) path.remove_prefix(1);
      const Text key = path.substr(0, path.find_first_of(".["));
      if (key.empty()) return {};
      steps.emplace_back(key);
      path.remove_prefix(key.size());
    }
  }
  return steps;
}

// Where a step leads among the items of a container, whether or not something is there.
struct Place {
  size_t position;
  bool is_taken;
};

Kind container_for(const Step& step) { return std::holds_alternative<Text>(step) ? Kind::Object : Kind::Array; }

Place place_of(const JsonValue& container, const Step& step) {
  const std::vector<JsonValue>& items = container.items;
  if (container.kind != container_for(step)) return {0, false};
  if (const uint64_t* index = std::get_if<uint64_t>(&step)) return {*index, *index < items.size()};
  const auto found =
      std::ranges::lower_bound(items, std::get<Text>(step), {}, [](const JsonValue& item) { return Text(item.key); });
  return {static_cast<size_t>(found - items.begin()), found != items.end() && found->key == std::get<Text>(step)};
}

// Makes whatever is missing on the way. Null when that would be too much.
JsonValue* build_path(JsonValue& root, std::span<const Step> steps) {
  uint64_t filled = 0;
  JsonValue* current = &root;
  for (const Step& step : steps) {
    if (current->kind != container_for(step)) *current = {container_for(step), {}, std::move(current->key)};
    std::vector<JsonValue>& items = current->items;
    const auto [position, is_taken] = place_of(*current, step);
    if (!is_taken && current->kind == Kind::Object) {
      items.emplace(items.begin() + position)->key = std::get<Text>(step);
    } else if (!is_taken) {
      if (position - items.size() > kMostFilledNulls - filled) return nullptr;
      filled += position - items.size();
      items.resize(position + 1);
    }
    current = &items[position];
  }
  return current;
}

// The container in which the last step finds an item; null when the path leads to none.
JsonValue* holder_of(JsonValue& root, std::span<const Step> steps) {
  JsonValue *holder = nullptr, *current = &root;
  for (const Step& step : steps) {
    const auto [position, is_taken] = place_of(*current, step);
    if (!is_taken) return nullptr;
    holder = std::exchange(current, &current->items[position]);
  }
  return holder;
}

}  // namespace

std::optional<JsonValue> JsonValue::parse(Text document) {
  TreeBuilder builder;
  if (!read(document, builder)) return {};
  return std::move(builder).root();
}

const JsonValue* JsonValue::member(Text name) const {
  const auto [position, is_taken] = place_of(*this, name);
  return is_taken ? &items[position] : nullptr;
}

void JsonValue::write(std::string& out) const {
  if (kind == Kind::Written) {
    out += text;
  } else if (kind == Kind::String) {
    append_json_string(out, text);
  } else {
    out += kind == Kind::Array ? '[' : '{';
    for (const JsonValue& item : items) {
      if (&item != items.data()) out += ',';
      if (kind == Kind::Object) {
        append_json_string(out, item.key);
        out += ':';
      }
      item.write(out);
    }
    out += kind == Kind::Array ? ']' : '}';
  }
}

bool modify_json_document(std::string& out, Text document, Text path, Text value, JsonChange change) {
  std::optional<JsonValue> root = JsonValue::parse(document);
  const std::optional<std::vector<Step>> steps = parse_path(path);
  const bool builds = change == JsonChange::Set || change == JsonChange::Insert;
  if (!root || !steps || (builds && steps->size() > kMostJsonLevels)) return false;

  if (!steps->empty()) {
    JsonValue* const holder = holder_of(*root, *steps);
    if (holder ? change == JsonChange::Insert : !builds) {
      out += trim_both(document);
      return true;
    }
    if (change == JsonChange::Remove) {
      holder->items.erase(holder->items.begin() + place_of(*holder, steps->back()).position);
    } else if (JsonValue* const target = build_path(*root, *steps)) {
      *target = {Kind::Written, std::string(value), std::move(target->key)};
    } else {
      return false;
    }
  }
  root->write(out);
  return true;
}

// The cursor stops at a level that the reader passes.
bool is_json(Text text) {
  JsonCursor json(text);
  json.skip_space();
  const bool has_value = json.pass_value();
  json.skip_space();
  json::BaseReaderHandler<> ignore;
  return (has_value && json.at_end()) || read(text, ignore);
}

}  // namespace corvane
