#include "data/predicates/regexp.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

namespace corvane {
namespace {

// Some tens of milliseconds of backtracking, and the memory that it may hold.
constexpr uint32_t kMatchLimit = 10'000'000;
constexpr uint32_t kHeapLimitKiB = 256 << 10;

pcre2_match_context* limits() {
  static pcre2_match_context* const context = [] {
    pcre2_match_context* made = pcre2_match_context_create(nullptr);
    pcre2_set_match_limit(made, kMatchLimit);
    pcre2_set_heap_limit(made, kHeapLimitKiB);
    return made;
  }();
  return context;
}

std::string error_text(int code) {
  PCRE2_UCHAR buffer[256] = {};
  pcre2_get_error_message(code, buffer, sizeof buffer);
  return reinterpret_cast<const char*>(buffer);
}

PCRE2_SPTR units(std::string_view text) { return reinterpret_cast<PCRE2_SPTR>(text.data() ? text.data() : ""); }

// `\C` could cut a character in two, and `$` is not to match before a final line break.
constexpr uint32_t kOptions = PCRE2_UTF | PCRE2_UCP | PCRE2_NEVER_BACKSLASH_C | PCRE2_DOLLAR_ENDONLY;

Result<std::shared_ptr<pcre2_code>> compiled(std::string_view pattern, uint32_t options) {
  int error;
  size_t offset;
  pcre2_code* code = pcre2_compile(units(pattern), pattern.size(), options, &error, &offset, nullptr);
  if (!code) return invalid_input("Invalid regular expression: ", error_text(error), " at offset ", offset);
  return std::shared_ptr<pcre2_code>(code, pcre2_code_free);
}

}  // namespace

Result<Regexp> Regexp::compile(std::string_view pattern) {
  std::shared_ptr<pcre2_code> code = TRY(compiled(pattern, kOptions | PCRE2_MATCH_INVALID_UTF));
  pcre2_jit_compile(code.get(), PCRE2_JIT_COMPLETE);  // where that fails, the pattern is interpreted
  return Regexp(std::move(code), pattern);
}

void RegexpSearch::Release::operator()(pcre2_match_data* match) const { pcre2_match_data_free(match); }

RegexpSearch::RegexpSearch(Regexp regexp)
    : regexp_(std::move(regexp)), match_(pcre2_match_data_create_from_pattern(regexp_.code_.get(), nullptr)) {}

Result<bool> RegexpSearch::find(std::string_view text) {
  text_ = text;
  return search(0, 0);
}

Result<bool> RegexpSearch::find_next() {
  const size_t* bounds = pcre2_get_ovector_pointer(match_.get());
  return search(bounds[1], PCRE2_NOTEMPTY_ATSTART);
}

int RegexpSearch::run(size_t start, uint32_t options) {
  const auto match = [&](uint32_t more) {
    return pcre2_match(regexp_.code_.get(), units(text_), text_.size(), start, options | more, match_.get(), limits());
  };
  int outcome = match(0);
  if (outcome == PCRE2_ERROR_JIT_STACKLIMIT) outcome = match(PCRE2_NO_JIT);  // the interpreter backtracks on the heap
  groups_ = std::max(outcome, 0);
  return outcome;
}

Result<bool> RegexpSearch::search(size_t start, uint32_t options) {
  const int outcome = run(start, options);
  if (outcome >= PCRE2_ERROR_NOMATCH) return outcome > 0;
  return invalid_data("Regular expression failed: ", error_text(outcome));
}

Result<bool> RegexpSearch::matches(std::string_view text) {
  if (!slow_code_) {
    text_ = text;
    const int outcome = run(0, 0);
    if (outcome >= PCRE2_ERROR_NOMATCH) return outcome > 0;
    slow_code_ = TRY(compiled(*regexp_.pattern_, kOptions));  // that matcher refuses PCRE2_MATCH_INVALID_UTF
  }
  std::vector<int> workspace(64 << 10);
  const int outcome = pcre2_dfa_match(slow_code_.get(), units(text), text.size(), 0, PCRE2_DFA_SHORTEST, match_.get(),
                                      limits(), workspace.data(), workspace.size());
  if (outcome >= PCRE2_ERROR_NOMATCH) return outcome != PCRE2_ERROR_NOMATCH;  // 0 is a match as well
  return invalid_data("Regular expression failed: ", error_text(outcome));
}

std::optional<std::string_view> RegexpSearch::group(uint64_t number) const {
  if (number >= groups_) return {};
  const size_t* bounds = pcre2_get_ovector_pointer(match_.get()) + 2 * number;
  if (bounds[0] == PCRE2_UNSET) return {};
  return text_.substr(bounds[0], bounds[1] - bounds[0]);
}

std::optional<std::string_view> RegexpSearch::group_named(std::string_view name) const {
  const int number = pcre2_substring_number_from_name(regexp_.code_.get(), units(std::string(name)));
  return number < 0 ? std::nullopt : group(number);
}

}  // namespace corvane
