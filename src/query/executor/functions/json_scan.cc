#include "query/executor/functions/json_scan.h"

#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "base/unicode.h"
#include "query/executor/functions/list.h"

namespace corvane {
namespace {

using Text = std::string_view;

// Most values begin and end with a plain character, which spares decoding one.
Text trimmed(Text text) {
  const auto is_plain = [](char c) { return static_cast<uint8_t>(c) > ' ' && static_cast<uint8_t>(c) < 0x80; };
  return !text.empty() && is_plain(text.front()) && is_plain(text.back()) ? text : trim_both(text);
}

Text unquoted(Text value) {
  value = trimmed(value);
  return value.size() >= 2 && value.front() == '"' && value.back() == '"' ? value.substr(1, value.size() - 2) : value;
}

// A position inside an object or an array. Every step stops at the end of the text.
class Scanner {
 public:
  // Behind the opening bracket.
  explicit Scanner(Text container) : at_(container.begin() + 1), end_(container.end()) {}

  std::optional<Text> next_element() {
    skip_space();
    if (at_ == end_ || *at_ == ']') return {};
    const char* const begin = at_;
    const Text element = take_value();
    return at_ == begin ? std::nullopt : std::optional(element);  // a stray brace would never be passed
  }

  std::optional<Text> find_member(Text key) {
    while (skip_space(), at_ != end_ && *at_ == '"') {
      const char* const begin = at_ + 1;
      skip_string();
      const char* const behind = at_;
      while (at_ != end_ && *at_ != ':') ++at_;
      if (at_ == end_) break;
      ++at_;
      skip_space();
      const Text value = take_value();
      if (Text(begin, behind - 1) == key) return value;
    }
    return {};
  }

 private:
  void skip_space() {
    while (at_ != end_ && (*at_ == ' ' || *at_ == '\t' || *at_ == '\n' || *at_ == '\r')) ++at_;
  }

  void skip_string() {
    const char* at = at_ + 1;
    while (at != end_ && *at != '"') at += *at == '\\' && at + 1 != end_ ? 2 : 1;
    at_ = at + (at != end_);
  }

  // Only brackets of its own kind are counted.
  void skip_container() {
    const char open = *at_, close = open == '[' ? ']' : '}';
    size_t depth = 0;
    do {
      if (*at_ == '"') {
        skip_string();
      } else {
        depth += (*at_ == open) - (*at_ == close);
        ++at_;
      }
    } while (depth > 0 && at_ != end_);
  }

  // The value that begins here; the scanner goes on to behind its comma.
  Text take_value() {
    const char* const begin = at_;
    if (at_ == end_) return {begin, begin};
    if (*at_ == '"') {
      skip_string();
    } else if (*at_ == '[' || *at_ == '{') {
      skip_container();
    } else {
      while (at_ != end_ && *at_ != ',' && *at_ != '}' && *at_ != ']' && *at_ != ' ' && *at_ != '\n') ++at_;
    }
    const Text value(begin, at_);
    skip_space();
    if (at_ != end_ && *at_ == ',') ++at_;
    return value;
  }

  const char* at_;
  const char* end_;
};

std::optional<Text> element_at(Text array, uint64_t index) {
  if (!array.starts_with('[')) return {};
  Scanner scanner(array);
  std::optional<Text> element = scanner.next_element();
  for (; element && index > 0; --index) element = scanner.next_element();
  return element;
}

}  // namespace

JsonScanPath::JsonScanPath(Text path) {
  path = trimmed(path);
  while (path.starts_with('$')) path.remove_prefix(1);
  for (Text piece : split(path, '.')) {
    const Text key = piece.substr(0, piece.find('['));
    if (!key.empty()) steps_.push_back({key, {}});
    piece.remove_prefix(key.size());
    while (!piece.empty()) {
      const size_t close = piece.find(']');
      const auto index = close == Text::npos ? std::nullopt : parse_unsigned(piece.substr(1, close - 1));
      if (!index || !piece.starts_with('[')) {
        leads_nowhere_ = true;
        return;
      }
      steps_.push_back({{}, *index});
      piece.remove_prefix(close + 1);
    }
  }
}

std::optional<Text> JsonScanPath::extract(Text document) const {
  if (leads_nowhere_) return {};
  Text current = trimmed(document);
  for (const auto& [key, index] : steps_) {
    std::optional<Text> next;
    if (index) {
      next = element_at(trimmed(current), *index);
    } else if (current.starts_with('{')) {
      next = Scanner(current).find_member(key);
    }
    if (!next) return {};
    current = unquoted(*next);
  }
  return current;
}

int64_t count_json_array(Text text) {
  text = trimmed(text);
  if (!text.starts_with('[')) return 0;
  int64_t count = 0;
  for (Scanner scanner(text); scanner.next_element();) ++count;
  return count;
}

Text json_type_of(Text text) {
  text = trimmed(text);
  if (text.starts_with('[')) return "ARRAY";
  if (text.starts_with('{')) return "OBJECT";
  if (text.starts_with('"')) return "STRING";
  if (text == "true" || text == "false") return "BOOLEAN";
  const std::optional<double> number = parse_float(text);
  if (!number || std::isnan(*number)) return "NULL";
  return text.contains('.') || std::trunc(*number) != *number ? "REAL" : "INTEGER";
}

}  // namespace corvane
