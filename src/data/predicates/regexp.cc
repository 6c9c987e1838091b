#include "data/predicates/regexp.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include "base/cancellation.h"
#include "base/unicode.h"
#include "data/predicates/linear_match.h"

namespace corvane {
namespace {

// Some tens of milliseconds of backtracking, and the memory that it may hold. After the fewer steps, a linear matcher is
// quicker, if there is one for the pattern.
constexpr uint32_t kFewSteps = 10'000, kMatchLimit = 10'000'000;
constexpr uint32_t kHeapLimitKiB = 256 << 10;

// The slow matcher keeps a list of states, and compares each new one with all others. PCRE2 limits neither their number
// nor the steps, so both are limited here: to few states over many characters, or many over few. It takes seconds at
// worst, and mostly some tens of milliseconds.
constexpr uint64_t kFewestStates = 64, kMostStates = 4096, kIntsPerState = 6;
constexpr uint64_t kComparisonsPerText = uint64_t{1} << 34, kComparisonsPerSearch = 16 * kComparisonsPerText;
constexpr uint32_t kDeepestRecursion = 1000;  // each level takes stack

pcre2_match_context* limits(uint32_t most_steps) {
  const auto make = [](uint32_t steps) {
    pcre2_match_context* context = pcre2_match_context_create(nullptr);
    pcre2_set_match_limit(context, steps);
    pcre2_set_heap_limit(context, kHeapLimitKiB);
    return context;
  };
  static pcre2_match_context *const few = make(kFewSteps), *const many = make(kMatchLimit);
  return most_steps == kFewSteps ? few : many;
}

int count_step(pcre2_callout_block*, void* steps) {
  constexpr uint64_t kStepsPerLook = 1024;
  uint64_t& left = *static_cast<uint64_t*>(steps);
  if (left % kStepsPerLook == 0 && !check_cancelled()) return PCRE2_ERROR_CALLOUT;
  return left-- == 0 ? PCRE2_ERROR_MATCHLIMIT : 0;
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

// How much of `text`, which begins with "(?", opens a group that is no more than a group, a look-around or a change of
// the options i, m and s. 0 for any other.
size_t size_of_opening(std::string_view text, bool allows_m) {
  for (const std::string_view known : {"(?:", "(?=", "(?!", "(?<=", "(?<!"}) {
    if (text.starts_with(known)) return known.size();
  }
  if (text.starts_with("(?<") || text.starts_with("(?P<")) return text.find('>') + 1;
  const size_t end = text.find_first_not_of(allows_m ? "ims-" : "is-", 2);
  return end != std::string_view::npos && (text[end] == ':' || text[end] == ')') ? end + 1 : 0;
}

// Whether the slow matcher finds the same with `pattern`, which has been compiled. It gives an atomic group and a
// possessive repetition the longest match and not the first, and has no references back. In a text that ends with a
// line break it takes no `$` for the end of a line.
bool is_regular(std::string_view pattern, bool ends_line) {
  bool in_class = false, repeats = false;
  for (size_t size; !pattern.empty(); pattern.remove_prefix(std::min(size, pattern.size()))) {
    const char letter = pattern[0];
    const bool has_repeated = std::exchange(repeats, false);
    size = 1;
    if (letter == '\\') {
      const char escaped = pattern.size() > 1 ? pattern[1] : '0';
      const bool is_word = is_letter(escaped) || is_digit(escaped);
      if (is_word && !std::string_view("tnrfaxdwsDWSbBAzZpPhHvV").contains(escaped)) return false;
      const bool has_braces = std::string_view("xpP").contains(escaped) && pattern.substr(2).starts_with('{');
      size = has_braces ? pattern.find('}') + 1 : 2;
    } else if (in_class) {
      const size_t end = pattern.starts_with("[:") ? pattern.find_first_not_of("^abcdefghijklmnopqrstuvwxyz", 2) : 0;
      if (end > 0 && end < pattern.size() && pattern.substr(end).starts_with(":]")) size = end + 2;
      in_class = letter != ']';
    } else if (letter == '[') {
      in_class = true;
      size = pattern.starts_with("[^") ? 2 : 1;
      if (pattern.substr(size).starts_with(']')) ++size;  // stands for itself
    } else if (pattern.starts_with("(*")) {
      return false;
    } else if (pattern.starts_with("(?")) {
      size = size_of_opening(pattern, !ends_line);
      if (size == 0) return false;
    } else {
      if (has_repeated && letter == '+') return false;
      repeats = std::string_view("*+?}").contains(letter);
    }
  }
  return true;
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

int RegexpSearch::run(size_t start, uint32_t options, uint32_t most_steps) {
  const auto match = [&](uint32_t more) {
    return pcre2_match(regexp_.code_.get(), units(text_), text_.size(), start, options | more, match_.get(),
                       limits(most_steps));
  };
  int outcome = match(0);
  if (outcome == PCRE2_ERROR_JIT_STACKLIMIT) outcome = match(PCRE2_NO_JIT);  // the interpreter backtracks on the heap
  groups_ = std::max(outcome, 0);
  return outcome;
}

std::optional<bool> RegexpSearch::match_linearly() {
  if (!std::exchange(has_linear_patterns_, true)) {
    for (const bool is_ascii : {false, true}) linear_patterns_[is_ascii] = linear_pattern(*regexp_.pattern_, is_ascii);
  }
  const auto is_beyond_ffff = [](char byte) { return static_cast<uint8_t>(byte) >= 0xF0; };
  if (std::ranges::any_of(text_, is_beyond_ffff)) return std::nullopt;
  const std::optional<std::string>& pattern = linear_patterns_[is_ascii(text_)];
  return pattern ? matches_linearly(*pattern, text_) : std::nullopt;
}

Result<bool> RegexpSearch::search(size_t start, uint32_t options) {
  TRY(check_cancelled());
  int outcome = run(start, options, kFewSteps);
  if (outcome < PCRE2_ERROR_NOMATCH) {
    if (start == 0 && match_linearly() == false) return false;
    outcome = run(start, options, kMatchLimit);
  }
  if (outcome >= PCRE2_ERROR_NOMATCH) return outcome > 0;
  return invalid_data("Regular expression failed: ", error_text(outcome));
}

Result<bool> RegexpSearch::matches(std::string_view text) {
  TRY(check_cancelled());
  text_ = text;
  int outcome = run(0, 0, kFewSteps);
  if (outcome >= PCRE2_ERROR_NOMATCH) return outcome > 0;
  if (const std::optional<bool> found = match_linearly()) return *found;
  const bool ends_line = text.ends_with('\n');
  if (!slow_codes_[ends_line]) {
    outcome = run(0, 0, kMatchLimit);
    if (outcome >= PCRE2_ERROR_NOMATCH) return outcome > 0;
    if (!is_regular(*regexp_.pattern_, ends_line))
      return invalid_data("Regular expression failed: ", error_text(outcome));
    // That matcher refuses PCRE2_MATCH_INVALID_UTF. Callouts count its steps. With PCRE2_DOLLAR_ENDONLY it takes no `$`
    // for the end of a line, not even after (?m).
    const uint32_t options = ends_line ? kOptions : kOptions & ~PCRE2_DOLLAR_ENDONLY;
    slow_codes_[ends_line] = TRY(compiled(*regexp_.pattern_, options | PCRE2_AUTO_CALLOUT));
  }
  outcome = run_slowly(text);
  TRY(check_cancelled());
  if (outcome >= PCRE2_ERROR_NOMATCH) return outcome != PCRE2_ERROR_NOMATCH;  // 0 is a match as well
  return invalid_data("Regular expression failed: ", error_text(outcome));
}

int RegexpSearch::run_slowly(std::string_view text) {
  const std::unique_ptr<pcre2_match_context, void (*)(pcre2_match_context*)> context(
      pcre2_match_context_copy(limits(kMatchLimit)), pcre2_match_context_free);
  pcre2_set_depth_limit(context.get(), kDeepestRecursion);
  int outcome = PCRE2_ERROR_DFA_WSSIZE;
  for (uint64_t states = kFewestStates; outcome == PCRE2_ERROR_DFA_WSSIZE && states <= kMostStates; states *= 4) {
    const uint64_t cost = states * states;
    const uint64_t most_steps = std::min(kComparisonsPerText, kComparisonsPerSearch - comparisons_) / cost;
    uint64_t steps = most_steps;
    pcre2_set_callout(context.get(), count_step, &steps);
    std::vector<int> workspace(2 + kIntsPerState * states);
    outcome = pcre2_dfa_match(slow_codes_[text.ends_with('\n')].get(), units(text), text.size(), 0, PCRE2_DFA_SHORTEST,
                              match_.get(), context.get(), workspace.data(), workspace.size());
    comparisons_ += (most_steps - std::min(steps, most_steps)) * cost;
  }
  return outcome;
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
