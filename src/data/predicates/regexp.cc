#include "data/predicates/regexp.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include "base/cancellation.h"
#include "base/fork.h"
#include "base/unicode.h"

namespace corvane {
namespace {

// Some tens of milliseconds of backtracking, and the memory that it may hold. The fewer steps are for the texts after one
// on which the slow matcher was quicker.
constexpr uint32_t kFewSteps = 10'000, kMatchLimit = 10'000'000;
constexpr uint32_t kHeapLimitKiB = 256 << 10;

// The slow matcher keeps a list of states, and compares each new one with all others. PCRE2 limits neither their number
// nor the steps, so both are limited here: to few states over many characters, or many over few. It takes seconds at
// worst, and mostly some tens of milliseconds. A repetition of repetitions, as `(a+)+`, needs two states for each
// character, and so fails for some thousand of these.
constexpr uint64_t kFewestStates = 64, kMostStates = 4096, kIntsPerState = 6;
constexpr uint64_t kMostComparisons = uint64_t{1} << 34;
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
  return std::shared_ptr<pcre2_code>(code, [](pcre2_code* unused) {
    const ForkDelay until_free;  // of native code, for which PCRE2 has a mutex
    pcre2_code_free(unused);
  });
}

void compile_natively(pcre2_code* code) {
  const ForkDelay until_compiled;
  pcre2_jit_compile(code, PCRE2_JIT_COMPLETE);
}

// How much of `text`, which begins with "(?", opens a group that is no more than a group, a look-around or a change of
// the options i and s. 0 for any other.
size_t size_of_opening(std::string_view text) {
  for (const std::string_view known : {"(?:", "(?=", "(?!", "(?<=", "(?<!"}) {
    if (text.starts_with(known)) return known.size();
  }
  if (text.starts_with("(?<") || text.starts_with("(?P<")) return text.find('>') + 1;
  const size_t end = text.find_first_not_of("is-", 2);
  return end != std::string_view::npos && (text[end] == ':' || text[end] == ')') ? end + 1 : 0;
}

// Whether the slow matcher finds the same with `pattern`, which has been compiled. It gives an atomic group and a
// possessive repetition the longest match and not the first, has no references back, and with PCRE2_DOLLAR_ENDONLY takes
// no `$` for the end of a line, not even after (?m).
bool is_regular(std::string_view pattern) {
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
      size = size_of_opening(pattern);
      if (size == 0) return false;
    } else {
      if (has_repeated && letter == '+') return false;
      repeats = std::string_view("*+?}").contains(letter);
    }
  }
  return true;
}

// Whether there is a `){2,}+` or the like, which a `\p{L}+` is not.
bool counts_possessive_group(std::string_view pattern) {
  for (size_t end = pattern.find("}+"); end != pattern.npos; end = pattern.find("}+", end + 1)) {
    const size_t begin = pattern.rfind('{', end);
    if (begin != pattern.npos && begin > 0 && pattern[begin - 1] == ')') return true;
  }
  return false;
}

}  // namespace

Result<Regexp> Regexp::compile(std::string_view pattern) {
  // PCRE2 10.42 passes over some places where a match begins. `(?=a)b*?a` misses "a", `(.*?)++b` that in " b".
  const bool has_possessive_count = counts_possessive_group(pattern);
  const bool is_misread = pattern.contains("(?=") || pattern.contains(")++") || has_possessive_count;
  // It also forgets that a possessive group may be missing: `b+(c)?+b` misses "bb".
  const bool may_miss_group = pattern.contains(")?+") || has_possessive_count;
  const uint32_t options = kOptions | PCRE2_MATCH_INVALID_UTF | (is_misread ? PCRE2_NO_START_OPTIMIZE : 0) |
                           (may_miss_group ? PCRE2_NO_AUTO_POSSESS : 0);
  std::shared_ptr<pcre2_code> code = TRY(compiled(pattern, options));
  // Its native code does so as well where a repetition follows a choice: `(k|)[a-c]*k` misses "k". An idle callout in
  // front prevents that, and keeps most of the speed. It can't stand before "(*UTF)" and the like.
  const bool has_choice = pattern.contains('|') || pattern.contains("(?>");
  if (has_choice && pattern.find_first_of("*+{") != pattern.npos) {
    auto careful = compiled(concat("(?C)(?:", pattern, ')'), options);
    code = careful ? std::move(*careful) : TRY(compiled(pattern, options | PCRE2_NO_START_OPTIMIZE));
  }
  // Where that fails, the pattern is interpreted. So is a counted possessive group, into which native code doesn't go back
  // while it still counts: `(.*b|.){2,}+` misses "ab".
  if (!has_possessive_count) compile_natively(code.get());
  return Regexp(std::move(code), pattern);
}

void RegexpSearch::Release::operator()(pcre2_match_data* match) const { pcre2_match_data_free(match); }

RegexpSearch::RegexpSearch(Regexp regexp)
    : regexp_(std::move(regexp)), match_(pcre2_match_data_create_from_pattern(regexp_.code_.get(), nullptr)) {}

Result<bool> RegexpSearch::find(std::string_view text) {
  text_ = text;
  is_valid_ = false;
  return search(0, 0, true);
}

Result<bool> RegexpSearch::matches(std::string_view text) {
  text_ = text;
  is_valid_ = false;
  return search(0, 0, false);
}

Result<bool> RegexpSearch::find_next() {
  const size_t* bounds = pcre2_get_ovector_pointer(match_.get());
  return search(bounds[1], PCRE2_NOTEMPTY_ATSTART, true);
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

Result<bool> RegexpSearch::search(size_t start, uint32_t options, bool needs_groups) {
  TRY(check_cancelled());
  const bool was_slow = slow_code_ != nullptr;
  int outcome = run(start, options, was_slow ? kFewSteps : kMatchLimit);
  if (outcome < PCRE2_ERROR_NOMATCH && (was_slow || is_regular(*regexp_.pattern_))) {
    // That matcher refuses PCRE2_MATCH_INVALID_UTF. Callouts count its steps.
    if (!was_slow)
      slow_code_ = TRY(compiled(*regexp_.pattern_, kOptions | PCRE2_AUTO_CALLOUT | PCRE2_NO_START_OPTIMIZE));
    const int found = run_slowly(start, options);
    TRY(check_cancelled());
    if (found == PCRE2_ERROR_NOMATCH) return false;
    if (found >= 0 && !needs_groups) return true;  // 0 is a match as well
    // Both find a match that begins at the same place. Mostly it is those before it that take the steps.
    const size_t begin = found >= 0 ? pcre2_get_ovector_pointer(match_.get())[0] : start;
    if (was_slow || begin > start) outcome = run(begin, begin == start ? options : 0, kMatchLimit);
  }
  if (outcome >= PCRE2_ERROR_NOMATCH) return outcome > 0;
  return invalid_data("Regular expression failed: ", error_text(outcome));
}

int RegexpSearch::run_slowly(size_t start, uint32_t options) {
  const std::unique_ptr<pcre2_match_context, void (*)(pcre2_match_context*)> context(
      pcre2_match_context_copy(limits(kMatchLimit)), pcre2_match_context_free);
  pcre2_set_depth_limit(context.get(), kDeepestRecursion);
  if (is_valid_) options |= PCRE2_NO_UTF_CHECK;
  int outcome = PCRE2_ERROR_DFA_WSSIZE;
  for (uint64_t states = kFewestStates; outcome == PCRE2_ERROR_DFA_WSSIZE && states <= kMostStates; states *= 4) {
    uint64_t steps = kMostComparisons / (states * states);
    pcre2_set_callout(context.get(), count_step, &steps);
    std::vector<int> workspace(2 + kIntsPerState * states);
    outcome = pcre2_dfa_match(slow_code_.get(), units(text_), text_.size(), start, options | PCRE2_DFA_SHORTEST,
                              match_.get(), context.get(), workspace.data(), workspace.size());
  }
  is_valid_ = outcome >= PCRE2_ERROR_NOMATCH;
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
