// The table of functions. Each family has a file with its rows and their kernels.
#pragma once

#include "data/stream/query_context.h"
#include "query/executor/expressions/kernel.h"

namespace corvane {

// A call whose arguments are as its signature asks.
struct Call {
  std::string_view name;  // as the table has it
  Nodes arguments;
  QueryContext& context;
};

inline constexpr size_t kMany = SIZE_MAX;
inline constexpr std::string_view kTypeError = "{} type error";

// In messages, {} is the name in upper case, {written} the name as it was written, {count} the number of arguments.
struct FunctionEntry {
  std::string_view names;  // with spaces between them
  size_t least_arguments;
  size_t most_arguments;
  std::string_view count_message;  // if empty, it says that {} requires `most_arguments`

  // A letter for each argument, the last one for all further arguments as well. An argument that doesn't fit fails with
  // `type_message`: none is ever ignored. A bare NULL is of any type.
  //   T     a text, a date or a timestamp, as text
  //   D     the same, as a day; NULL where a text doesn't begin with a date
  //   W     the same, as it is
  //   t     anything that has a text, as that text; may be left out, which counts as NULL
  //   I i   an integer, or a float without a fraction; with i it may be left out
  //   N F   a number; with F as a float
  //   V     any type, of which the function takes vectors
  //   c     any type; a bare column stands for its own name
  //   *     any type
  //   =     the same for all arguments
  std::string_view signature;
  std::string_view type_message;

  Result<NodePtr> (*build)(Call& call);
};

// For a function that is a plain function of one row (see kernel.h).
template <auto kFunction>
Result<NodePtr> per_row(Call& call) {
  return apply_per_row<kFunction>(std::move(call.arguments), Effort::Heavy, &call.context.texts);
}

// For one whose text comes from a kernel.
inline Result<NodePtr> text_from(Call& call, Kernel kernel) {
  return apply_kernel(std::move(kernel), arrow::utf8(), std::move(call.arguments), Effort::Heavy, true,
                      &call.context.texts);
}
template <Result<ArrayPtr> (*kKernel)(const Arguments&)>
Result<NodePtr> text_from(Call& call) {
  return text_from(call, kKernel);
}

using Family = std::span<const FunctionEntry>;

Family array_functions();
Family conditional_functions();
Family date_functions();
Family json_functions();
Family math_functions();
Family regexp_functions();
Family string_functions();
Family vector_functions();

}  // namespace corvane
