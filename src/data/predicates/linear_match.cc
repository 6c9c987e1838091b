#include "data/predicates/linear_match.h"

#include <arrow/compute/api_scalar.h>
#include <arrow/compute/exec.h>
#include <arrow/scalar.h>

#include "base/text.h"

namespace corvane {
namespace {

class Translation {
 public:
  Translation(std::string_view pattern, bool is_ascii) : left_(pattern), is_ascii_(is_ascii) {}

  std::optional<std::string> run() {
    while (!left_.empty() && is_known_) {
      const bool begins_class = left_[0] == '[' && !in_class_;
      if (left_[0] == '\\') {
        translate_escape();
      } else if (begins_class) {
        in_class_ = true;
        take(left_.starts_with("[^") ? 2 : 1);
        if (left_.starts_with(']')) take(1);  // stands for itself
      } else if (in_class_ && left_.starts_with("[:")) {
        const size_t end = left_.find_first_not_of("abcdefghijklmnopqrstuvwxyz", 2);
        has_category_ = true;
        is_known_ = is_ascii_ && end != std::string_view::npos && left_.substr(end).starts_with(":]");
        if (is_known_) take(end + 2);
      } else {
        if (!in_class_) is_known_ = reads_alike();
        in_class_ &= left_[0] != ']';
        take(1);
      }
    }
    // Where case doesn't count, the matchers differ on what an upper-case letter is, and on some rare pairs of letters.
    is_known_ &= !ignores_case_ || (is_ascii_ && !has_category_);
    return is_known_ ? std::optional(std::move(out_)) : std::nullopt;
  }

 private:
  void take(size_t count) {
    out_ += left_.substr(0, count);
    left_.remove_prefix(std::min(count, left_.size()));
  }

  // Outside of classes: that no option such as (?x), and no kind of group or count, means something else.
  bool reads_alike() {
    const char next = left_.size() > 1 ? left_[1] : ' ';
    if (left_[0] == '{') return is_digit(next);
    if (left_[0] != '(' || next != '?') return true;
    const std::string_view group = left_.substr(2);
    if (group.starts_with("P<")) return true;
    if (group.starts_with('<')) return group.size() > 1 && is_letter(group[1]);
    const size_t end = group.find_first_not_of("is-");
    ignores_case_ |= group.substr(0, end).contains('i');
    return end != std::string_view::npos && (group[end] == ':' || group[end] == ')');
  }

  void translate_escape() {
    const char letter = left_.size() > 1 ? left_[1] : '0';
    // Each set begins and ends with a class, so that no hyphen beside the escape makes a range with it.
    const std::string_view spaces = is_ascii_ ? "\\pZ\\t-\\r\\pZ" : "\\pZ\\t-\\r\\x{85}\\x{180E}\\pZ";
    const std::string_view set = letter == 's' || letter == 'S'   ? spaces
                                 : is_ascii_                      ? ""
                                 : letter == 'd' || letter == 'D' ? "\\p{Nd}"
                                 : letter == 'w' || letter == 'W' ? "\\pL_\\pN"
                                                                  : "";
    if (!set.empty()) return replace(set, letter < 'a');
    const bool is_category = left_.starts_with("\\p") || left_.starts_with("\\P");  // scripts may differ
    has_category_ |= is_category;
    const bool is_short = !left_.substr(2).starts_with('{') || left_.substr(2).find('}') <= 3;
    const std::string_view same = in_class_ ? "tnrfax" : "tnrfaxAz", same_in_ascii = in_class_ ? "dwDW" : "dwDWbB";
    is_known_ = (!is_letter(letter) && !is_digit(letter) && static_cast<uint8_t>(letter) < 0x80) ||
                same.contains(letter) || (is_ascii_ && same_in_ascii.contains(letter)) || (is_category && is_short);
    take(2);
  }

  void replace(std::string_view set, bool is_negated) {
    is_known_ = !in_class_ || !is_negated;
    left_.remove_prefix(2);
    if (!in_class_) out_ += is_negated ? "[^" : "[";
    out_ += set;
    if (!in_class_) out_ += ']';
  }

  std::string_view left_;
  const bool is_ascii_;
  std::string out_;
  bool in_class_ = false, is_known_ = true;
  bool ignores_case_ = false, has_category_ = false;
};

}  // namespace

std::optional<std::string> linear_pattern(std::string_view pattern, bool is_ascii) {
  return Translation(pattern, is_ascii).run();
}

std::optional<bool> matches_linearly(const std::string& linear_pattern, std::string_view text) {
  const auto bytes = std::make_shared<arrow::Buffer>(reinterpret_cast<const uint8_t*>(text.data()), text.size());
  const arrow::compute::MatchSubstringOptions options(linear_pattern);
  const arrow::Result<arrow::Datum> matches = arrow::compute::CallFunction(
      "match_substring_regex", {arrow::Datum(std::make_shared<arrow::LargeStringScalar>(bytes))}, &options);
  if (!matches.ok()) return std::nullopt;
  return matches->scalar_as<arrow::BooleanScalar>().value;
}

}  // namespace corvane
