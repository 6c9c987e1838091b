// Nodes that compute each row from the same row of their operands: operators, casts and nearly all functions.
//
// Most kernels are a plain function of one row, which `map_rows` runs over the operands. Its parameters are int64_t,
// int32_t (a date), double, bool or string_view. A NULL gives a NULL, unless the parameter is an optional. It answers
// one of these types, as an optional where the answer may be NULL and as a Result where it may fail. Or its first
// parameter is a `std::string&` to append text to, or the `TextWriter&` if that can be far more than it was given; then
// it answers nothing, or false for NULL, again as a Result where it may fail.
#pragma once

#include <functional>

#include "base/cancellation.h"
#include "query/executor/expressions/node.h"
#include "query/executor/expressions/text_writer.h"

namespace corvane {

using Kernel = std::function<Result<ArrayPtr>(const Arguments&)>;

// Over constants the kernel runs once, here. Over dictionary-encoded text beside constants it runs once for each entry.
// Text is charged to `budget`, if there is one.
NodePtr apply_kernel(Kernel kernel, TypePtr type, Nodes operands, Effort effort = Effort::Heavy, bool can_fail = true,
                     QueryMemoryBudget* budget = nullptr);

// Text that comes dictionary-encoded, with so few entries that a kernel had better run once for each of them.
bool has_few_entries(const Operand& text, size_t rows);
// The entries, and a NULL behind them if a row is NULL.
Result<ArrayPtr> entries_of(const Operand& text);
// For each row of `text` the answer to its entry.
Result<ArrayPtr> answers_by_entry(const ArrayPtr& answers, const Operand& text);

namespace detail {

template <class T>
constexpr bool kIsOptional = false;
template <class T>
constexpr bool kIsOptional<std::optional<T>> = true;

// The value inside an optional or a Result.
template <class T>
struct Bare : std::type_identity<T> {};
template <class T>
struct Bare<std::optional<T>> : Bare<T> {};
template <class T>
struct Bare<Result<T>> : Bare<T> {};

template <class T>
struct Parameter : Cells<typename Bare<T>::type> {
  using Cells<typename Bare<T>::type>::Cells;

  bool makes_null(size_t row) const { return !kIsOptional<T> && this->is_null(row); }
  T at(size_t row) const { return kIsOptional<T> && this->is_null(row) ? T() : T((*this)[row]); }
};

// A statement can be cancelled after as many bytes of text.
constexpr size_t kBytesPerLook = 64 << 20;

size_t text_bytes(const auto&) { return 0; }
inline size_t text_bytes(std::string_view text) { return text.size(); }
inline size_t text_bytes(const std::optional<std::string_view>& text) { return text ? text->size() : 0; }

// Calls `present(row, values...)` or `absent(row)` for each row.
template <class... Parameters>
Status for_each_row(const Arguments& arguments, auto present, auto absent) {
  const auto loop = [&](const Parameter<Parameters>... parameters) -> Status {
    size_t seen = 0;
    const auto look = [&](size_t row, auto... values) -> Status {
      if ((seen += (size_t{0} + ... + text_bytes(values))) > kBytesPerLook) [[unlikely]] {
        TRY(check_cancelled());
        seen = 0;
      }
      return present(row, values...);
    };
    for (size_t row = 0; row < arguments.rows; ++row) {
      if ((parameters.makes_null(row) || ...)) {
        absent(row);
      } else if (Status status = look(row, parameters.at(row)...); !status) [[unlikely]] {
        return status;
      }
    }
    return {};
  };
  return [&]<size_t... kPositions>(std::index_sequence<kPositions...>) {
    return loop(Parameter<Parameters>(arguments[kPositions])...);
  }
  (std::index_sequence_for<Parameters...>());
}

template <class Answer, class... Parameters>
struct RowLoop {
  using T = typename Bare<Answer>::type;

  static const TypePtr& type() {
    if constexpr (std::same_as<T, bool>) return arrow::boolean();
    if constexpr (std::same_as<T, int32_t>) return arrow::date32();
    return std::same_as<T, double> ? arrow::float64() : arrow::int64();
  }

  static Result<ArrayPtr> run(const Arguments& arguments, const auto& function) {
    const BufferPtr buffer = TRY(allocate<T>(arguments.rows));
    T* const values = buffer->mutable_data_as<T>();
    NullMarks nulls(arguments.rows);
    const auto absent = [&](size_t row) {
      values[row] = {};
      nulls.mark(row);
    };
    const auto present = [&](size_t row, auto... parameters) -> Status {
      Answer answer = function(parameters...);
      if constexpr (std::same_as<Answer, T>) {
        values[row] = answer;
      } else if (answer) {
        values[row] = *answer;
      } else if constexpr (kIsOptional<Answer>) {
        absent(row);
      } else {
        return Failure(std::move(answer).error());
      }
      return {};
    };
    TRY(for_each_row<Parameters...>(arguments, present, absent));
    BufferPtr validity = std::move(nulls).into_validity();
    if constexpr (std::same_as<T, bool>) {
      return boolean_array(Bitmap::from(arguments.rows, [=](size_t row) { return values[row]; }), std::move(validity));
    }
    return fixed_width_array(type(), arguments.rows, buffer, std::move(validity));
  }
};

template <class Answer, class... Parameters>
struct RowLoop<Answer, TextWriter&, Parameters...> {
  static const TypePtr& type() { return arrow::utf8(); }

  static Result<ArrayPtr> run(const Arguments& arguments, const auto& function) {
    TextWriter writer(arguments);
    const auto present = [&](size_t, auto... parameters) -> Status {
      if constexpr (std::same_as<Answer, void>) {
        function(writer, parameters...);
      } else if constexpr (std::same_as<Answer, Status>) {
        TRY(function(writer, parameters...));
      } else if (!TRY(Result<bool>(function(writer, parameters...)))) {
        writer.end_null_row();
        return {};
      }
      return writer.end_row();
    };
    TRY(for_each_row<Parameters...>(arguments, present, [&](size_t) { writer.end_null_row(); }));
    return std::move(writer).finish();
  }
};

template <class Answer, class... Parameters>
struct RowLoop<Answer, std::string&, Parameters...> {
  static const TypePtr& type() { return arrow::utf8(); }

  static Result<ArrayPtr> run(const Arguments& arguments, const auto& function) {
    return RowLoop<Answer, TextWriter&, Parameters...>::run(
        arguments, [&](TextWriter& out, auto... parameters) { return function(out.text(), parameters...); });
  }
};

template <class Answer, class... Parameters>
requires std::same_as<typename Bare<Answer>::type, std::string_view>
struct RowLoop<Answer, Parameters...> {
  static const TypePtr& type() { return arrow::utf8(); }

  static Result<ArrayPtr> run(const Arguments& arguments, const auto& function) {
    return RowLoop<bool, std::string&, Parameters...>::run(arguments, [&](std::string& out, auto... parameters) {
      const std::optional<std::string_view> text = function(parameters...);
      if (text) out += *text;
      return text.has_value();
    });
  }
};

template <class T>
constexpr bool kIsResult = false;
template <class T>
constexpr bool kIsResult<Result<T>> = true;
// Text that a function appends to may grow too long. One that it answers lies in an argument.
template <class T>
constexpr bool kGrows = std::same_as<T, TextWriter&> || std::same_as<T, std::string&>;

template <class Function>
struct RowLoopOf : RowLoopOf<decltype(&Function::operator())> {};
template <class Answer, class... Parameters>
struct RowLoopOf<Answer (*)(Parameters...)> : RowLoop<Answer, Parameters...> {
  static constexpr bool kCanFail = kIsResult<Answer> || (kGrows<Parameters> || ...);
};
template <class Answer, class Lambda, class... Parameters>
struct RowLoopOf<Answer (Lambda::*)(Parameters...) const> : RowLoopOf<Answer (*)(Parameters...)> {};

}  // namespace detail

template <class Function>
Result<ArrayPtr> map_rows(const Arguments& arguments, const Function& function) {
  return detail::RowLoopOf<Function>::run(arguments, function);
}

// The node that runs `kFunction` over the rows of `operands`.
template <auto kFunction>
NodePtr apply_per_row(Nodes operands, Effort effort = Effort::Heavy, QueryMemoryBudget* budget = nullptr) {
  using Loop = detail::RowLoopOf<std::remove_const_t<decltype(kFunction)>>;
  const auto kernel = [](const Arguments& arguments) {
    return Loop::run(arguments, [](auto&&... parameters) { return kFunction(parameters...); });
  };
  return apply_kernel(kernel, Loop::type(), std::move(operands), effort, Loop::kCanFail, budget);
}

}  // namespace corvane
