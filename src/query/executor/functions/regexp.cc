// The functions of regular expressions, and MD5 and STR_TO_MAP. A pattern that does not compile is an error.
#include "data/predicates/regexp.h"

#include "base/md5.h"
#include "base/numbers.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/functions/functions.h"
#include "query/executor/functions/registry.h"

namespace corvane {
namespace {

using Text = std::string_view;
using OptionalText = std::optional<Text>;

// The searches for the patterns of one batch, each compiled once.
class Searches {
 public:
  // `fixed` is the pattern of every row, if that is a constant which compiles.
  explicit Searches(const std::optional<Regexp>& fixed) : fixed_(fixed) {}

  Result<RegexpSearch*> of(Text pattern) {
    if (fixed_) return &*fixed_;
    const auto known = known_.find(pattern);
    if (known != known_.end()) return &known->second;
    if (known_.size() > kMostPatterns) known_.clear();
    return &known_.emplace(pattern, RegexpSearch(TRY(Regexp::compile(pattern)))).first->second;
  }

 private:
  static constexpr size_t kMostPatterns = 256;

  std::optional<RegexpSearch> fixed_;
  std::unordered_map<Text, RegexpSearch> known_;
};

Result<ArrayPtr> like_kernel(const Arguments& arguments, Searches& searches) {
  return map_rows(arguments, [&](Text text, Text pattern) -> Result<bool> {
    RegexpSearch* const search = TRY(searches.of(pattern));
    return search->matches(text);
  });
}

Result<ArrayPtr> extract_kernel(const Arguments& arguments, Searches& searches) {
  return map_rows(arguments,
                  [&](std::string& out, Text text, Text pattern, std::optional<int64_t> number) -> Result<bool> {
                    RegexpSearch* const search = TRY(searches.of(pattern));
                    if (!TRY(search->find(text))) return false;
                    const OptionalText group = search->group(number.value_or(0));
                    if (group) out += *group;
                    return group.has_value();
                  });
}

// Takes `name` or `{name}` off the front of `rest`. Empty when neither is there.
Text take_reference(Text& rest) {
  const bool in_braces = rest.starts_with('{');
  const Text inside = rest.substr(in_braces);
  const Text name(inside.begin(),
                  std::ranges::find_if_not(inside, [](char c) { return is_letter(c) || is_digit(c) || c == '_'; }));
  if (name.empty() || (in_braces && !inside.substr(name.size()).starts_with('}'))) return {};
  rest = inside.substr(name.size() + in_braces);
  return name;
}

// `$1`, `${name}` and `$$`. PCRE2's own substitution fails where a `$` is followed by none of these.
Status append_expanded(TextWriter& out, Text replacement, const RegexpSearch& match) {
  for (size_t mark; (mark = replacement.find('$')) != Text::npos;) {
    out.text() += replacement.substr(0, mark);
    replacement.remove_prefix(mark + 1);
    const Text reference = take_reference(replacement);
    if (reference.empty()) {
      out.text() += '$';
      if (replacement.starts_with('$')) replacement.remove_prefix(1);
      continue;
    }
    const std::optional<uint64_t> number = parse_unsigned(reference);
    const Text group = (number ? match.group(*number) : match.group_named(reference)).value_or("");
    TRY(out.append(group));
  }
  return out.append(replacement);
}

Result<ArrayPtr> replace_kernel(const Arguments& arguments, Searches& searches) {
  return map_rows(arguments, [&](TextWriter& out, Text text, Text pattern, OptionalText replacement) -> Status {
    RegexpSearch* const search = TRY(searches.of(pattern));
    size_t copied = 0;
    for (bool found = TRY(search->find(text)); found; found = TRY(search->find_next())) {
      const Text match = *search->group(0);
      const size_t begin = match.data() - text.data();
      out.text() += text.substr(copied, begin - copied);
      TRY(append_expanded(out, replacement.value_or(""), *search));
      copied = begin + match.size();
    }
    return out.append(text.substr(copied));
  });
}

using SearchKernel = Result<ArrayPtr> (*)(const Arguments&, Searches&);

Kernel with_searches(SearchKernel kernel, std::optional<Regexp> fixed) {
  return [=](const Arguments& arguments) {
    Searches searches(fixed);
    return kernel(arguments, searches);
  };
}

template <SearchKernel kKernel>
Result<NodePtr> searching(Call& call) {
  std::optional<Regexp> fixed;
  if (const Value* pattern = constant_of(call.arguments[1]); pattern && !pattern->is_null()) {
    fixed = TRY(Regexp::compile(pattern->as_bytes()));
  }
  const Kernel kernel = with_searches(kKernel, std::move(fixed));
  if (kKernel == like_kernel) return apply_kernel(kernel, arrow::boolean(), std::move(call.arguments));
  return text_from(call, kernel);
}

void digest(std::string& out, Text text) { out += md5_hex(text); }

// Of the bytes of a binary, and of the text of all else.
Result<NodePtr> md5(Call& call) {
  NodePtr& value = call.arguments[0];
  if (value->type_id() == arrow::Type::BINARY) return per_row<digest>(call);
  value = as_text(value);
  if (!value) return invalid_data("MD5 cannot take a vector");
  return per_row<digest>(call);
}

// A map is carried as its text, so there is no other form for it.
Result<NodePtr> text_as_map(Call& call) {
  constexpr Text kDelimiters[] = {"", ",", ":"};
  for (size_t i = 1; i < call.arguments.size(); ++i) {
    const Value* delimiter = constant_of(call.arguments[i]);
    if (delimiter && delimiter->is_null()) return call.arguments[i];
    if (!delimiter || delimiter->as_bytes() != kDelimiters[i]) {
      return unsupported("STR_TO_MAP knows only the delimiters ',' and ':'");
    }
  }
  return call.arguments[0];
}

// clang-format off
constexpr FunctionEntry kRegexpFunctions[] = {
    {"REGEXP_LIKE", 2, 2, "", "T", "{} requires string arguments", searching<like_kernel>},
    {"REGEXP_REPLACE", 3, 3, "", "T", kTypeError, searching<replace_kernel>},
    {"REGEXP_EXTRACT", 2, 3, "{} requires 2-3 arguments", "TTi", kTypeError, searching<extract_kernel>},
    {"MD5", 1, 1, "MD5 requires 1 argument", "*", "", md5},
    {"STR_TO_MAP", 1, 3, "STR_TO_MAP requires 1-3 arguments", "t", "", text_as_map},
};
// clang-format on

}  // namespace

Family regexp_functions() { return kRegexpFunctions; }

Result<NodePtr> regexp_predicate(NodePtr column, std::string_view pattern) {
  Regexp regexp = TRY(Regexp::compile(pattern));
  if (is_temporal(*column)) column = as_text(std::move(column));
  if (!is_text(*column)) return invalid_data("REGEXP requires string column");
  return apply_kernel(with_searches(like_kernel, std::move(regexp)), arrow::boolean(),
                      {std::move(column), constant(Value::string(std::string(pattern)))});
}

}  // namespace corvane
