// A position in JSON text. It checks what it passes, and builds nothing.
#pragma once

#include <string>
#include <string_view>

namespace corvane {

// How deep arrays and objects may be nested.
inline constexpr int kMostJsonLevels = 128;

class JsonCursor {
 public:
  explicit JsonCursor(std::string_view text) : at_(text.data()), end_(at_ + text.size()) {}

  const char* position() const { return at_; }
  bool at_end() const { return at_ == end_; }
  // NUL at the end.
  char next() const { return at_end() ? '\0' : *at_; }
  bool take(char wanted) {
    const bool is_next = next() == wanted && !at_end();
    at_ += is_next;
    return is_next;
  }
  void skip_space() {
    while (!at_end() && (*at_ == ' ' || *at_ == '\n' || *at_ == '\r' || *at_ == '\t')) ++at_;
  }

  // `pass_value`, `pass_array` and `pass_object` step over the value that begins here, or return false if it is not
  // valid.
  bool pass_value(int most_levels = kMostJsonLevels);
  // `pass_element` has to pass the element at which the cursor then stands.
  template <class PassElement>
  bool pass_array(PassElement pass_element) {
    return pass_items('[', pass_element, ']');
  }
  // `pass_member(key)` has to pass the value at which the cursor then stands. `key` still has its escapes.
  template <class PassMember>
  bool pass_object(PassMember pass_member) {
    const auto pass_item = [&] {
      const char* const key = at_;
      if (!pass_string()) return false;
      const std::string_view written(key + 1, at_ - 1);
      skip_space();
      if (!take(':')) return false;
      skip_space();
      return pass_member(written);
    };
    return pass_items('{', pass_item, '}');
  }

 private:
  bool pass_items(char open, auto pass_item, char close) {
    if (!take(open)) return false;
    skip_space();
    if (take(close)) return true;
    do {
      skip_space();
      if (!pass_item()) return false;
      skip_space();
    } while (take(','));
    return take(close);
  }
  bool pass_string();
  bool pass_escape();
  bool pass_number();
  bool pass_word(std::string_view word);

  const char* at_;
  const char* end_;
};

// Appends what `written` stands for, a valid JSON string without its quotes.
void append_unescaped(std::string& out, std::string_view written);

}  // namespace corvane
