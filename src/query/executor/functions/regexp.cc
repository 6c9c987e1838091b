// The functions of regular expressions, and MD5 and STR_TO_MAP. A pattern that does not compile matches nothing.
#include "data/predicates/regexp.h"

#include "base/md5.h"
#include "base/numbers.h"
#include "data/array_value.h"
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

  // Null when the pattern does not compile.
  RegexpSearch* of(Text pattern) {
    if (fixed_) return &*fixed_;
    if (known_.size() > kMostPatterns) known_.clear();
    const auto [entry, is_new] = known_.try_emplace(pattern);
    if (is_new) {
      if (Result<Regexp> regexp = Regexp::compile(pattern)) entry->second.emplace(std::move(*regexp));
    }
    return entry->second ? &*entry->second : nullptr;
  }

 private:
  static constexpr size_t kMostPatterns = 256;

  std::optional<RegexpSearch> fixed_;
  std::unordered_map<Text, std::optional<RegexpSearch>> known_;
};

Result<ArrayPtr> like_kernel(const Arguments& arguments, Searches& searches) {
  const TextCells texts(arguments[0]), patterns(arguments[1]);
  Bitmap found(arguments.rows, false);
  NullMarks nulls(arguments.rows);
  for (size_t row = 0; row < arguments.rows; ++row) {
    RegexpSearch* search = texts.is_null(row) || patterns.is_null(row) ? nullptr : searches.of(patterns[row]);
    if (!search) {
      nulls.mark(row);
    } else if (TRY(search->find(texts[row]))) {
      found.set(row);
    }
  }
  return boolean_array(std::move(found), std::move(nulls).into_validity());
}

Result<ArrayPtr> extract_kernel(const Arguments& arguments, Searches& searches) {
  return map_rows(arguments,
                  [&](std::string& out, Text text, Text pattern, std::optional<int64_t> number) -> Result<bool> {
                    RegexpSearch* search = searches.of(pattern);
                    if (!search || !TRY(search->find(text))) return false;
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
  return map_rows(arguments, [&](TextWriter& out, Text text, OptionalText pattern, OptionalText replacement) -> Status {
    RegexpSearch* search = searches.of(pattern.value_or(""));
    size_t copied = 0;
    for (bool found = search && TRY(search->find(text)); found; found = TRY(search->find_next())) {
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
    if (Result<Regexp> regexp = Regexp::compile(pattern->as_bytes())) fixed = std::move(*regexp);
  }
  const Kernel kernel = with_searches(kKernel, std::move(fixed));
  if (kKernel == like_kernel) return apply_kernel(kernel, arrow::boolean(), std::move(call.arguments));
  return apply_text_kernel(kernel, std::move(call.arguments), call.context.budget);
}

void digest(std::string& out, Text text) { out += md5_hex(text); }

Result<ArrayPtr> digest_of_any(const Arguments& arguments) {
  TextWriter writer(arguments.rows);
  for (size_t row = 0; row < arguments.rows; ++row) {
    const Value value = TRY(value_at(*arguments[0].array, row));
    if (value.is_null()) {
      writer.end_null_row();
    } else {
      digest(writer.text(), render_sql_expr(value));
      TRY(writer.end_row());
    }
  }
  return std::move(writer).finish();
}

Result<NodePtr> md5(Call& call) {
  if (is_text(*call.arguments[0])) return per_row<digest>(call);
  return apply_kernel(digest_of_any, arrow::utf8(), std::move(call.arguments));
}

// A map is carried as its text.
Result<NodePtr> text_as_map(Call& call) { return call.arguments[0]; }

// clang-format off
constexpr FunctionEntry kFunctions[] = {
    {"REGEXP_LIKE", 2, 2, "{} requires 2 arguments", "T", "{} requires string arguments", searching<like_kernel>},
    {"REGEXP_REPLACE", 3, 3, "{} requires 3 arguments", "T", "{} type error", searching<replace_kernel>},
    {"REGEXP_EXTRACT", 2, 3, "{} requires 2-3 arguments", "TTi", "{} type error", searching<extract_kernel>},
    {"MD5", 1, 1, "MD5 requires 1 argument", "*", "", md5},
    {"STR_TO_MAP", 1, 3, "STR_TO_MAP requires 1-3 arguments", "*-", "", text_as_map},
};
// clang-format on

}  // namespace

Family regexp_functions() { return kFunctions; }

Result<NodePtr> regexp_predicate(NodePtr column, std::string_view pattern) {
  Regexp regexp = TRY(Regexp::compile(pattern));
  if (!is_text(*column)) return invalid_data("REGEXP requires string column");
  return apply_kernel(with_searches(like_kernel, std::move(regexp)), arrow::boolean(),
                      {std::move(column), constant(Value::string(std::string(pattern)))});
}

}  // namespace corvane
