#include "query/executor/expressions/choice.h"

#include "base/bytes.h"
#include "data/cell.h"
#include "data/common_type.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/expressions/text_writer.h"

namespace corvane {
namespace {

using Id = arrow::Type;

// The rows that have taken a branch and found a value there. No row is in two.
struct Taken {
  Bitmap rows;
  Operand value;
};

// `value` in `rows` and `other` elsewhere, without a branch for each row, which the processor would mispredict.
template <class T>
void select_into(T* out, const Bitmap& rows, auto value, auto other) {
  size_t row = 0;
  for (; row + 32 <= rows.size(); row += 32) {
    const T bits = load<uint32_t>(rows.bytes() + row / 8);
#pragma GCC ivdep
    for (T bit = 0; bit < 32; ++bit) {
      const T mask = 0 - (bits >> bit & 1);
      out[row + bit] = (value(row + bit) & mask) | (other(row + bit) & ~mask);
    }
  }
  for (; row < rows.size(); ++row) out[row] = rows[row] ? value(row) : other(row);
}

template <class T>
void overwrite(T* out, const Bitmap& rows, auto value) {
  select_into(out, rows, value, [out](size_t row) { return out[row]; });
}

// `T` is the unsigned integer as wide as the values. The last branch fills what the others leave.
template <class T>
Result<BufferPtr> blend_numbers(std::span<const Taken> branches, size_t rows) {
  const BufferPtr buffer = TRY(allocate<T>(rows));
  T* const out = buffer->mutable_data_as<T>();
  with_values<T>(branches.front().value, [&](auto first) {
    with_values<T>(branches.back().value, [&](auto last) { select_into(out, branches.front().rows, first, last); });
  });
  for (size_t i = 1; i + 1 < branches.size(); ++i) {
    with_values<T>(branches[i].value, [&](auto value) { overwrite(out, branches[i].rows, value); });
  }
  return buffer;
}

BufferPtr blend_booleans(std::span<const Taken> branches, size_t rows) {
  Bitmap values(rows, false);
  for (const Taken& branch : branches) {
    Bitmap trues = branch.value.rows_that_are(true, rows);
    trues.keep(branch.rows);
    values.add(trues);
  }
  return std::move(values).into_buffer();
}

// A constant, or dictionary-encoded text with few entries.
bool is_label(const Taken& branch) {
  const auto& dictionary = branch.value.array->data()->dictionary;
  return dictionary ? 8 * dictionary->length < branch.value.array->length() : branch.value.is_constant;
}

// Labels become one dictionary, and the result is dictionary-encoded by it.
Result<ArrayPtr> blend_labels(std::span<const Taken> branches, Bitmap validity) {
  std::unordered_map<std::string_view, uint32_t> codes;
  std::vector<std::string_view> labels;
  const auto code_of = [&](std::string_view label) {
    const auto [entry, is_new] = codes.try_emplace(label, labels.size());
    if (is_new) labels.push_back(label);
    return entry->second;
  };
  Selection keys(validity.size());
  for (const auto& [rows, value] : branches) {
    if (value.is_constant) {
      overwrite(keys.data(), rows, [code = code_of(TextCells(value)[0])](size_t) { return code; });
      continue;
    }
    std::vector<uint32_t> recoded;
    for (const auto entry : arrow::StringArray(value.array->data()->dictionary)) recoded.push_back(code_of(*entry));
    // The key of a NULL row may be anything.
    overwrite(keys.data(), rows,
              [&, own = values_of<uint32_t>(*value.array).data(), last = recoded.size() - 1](size_t row) {
                return recoded[std::min<size_t>(own[row], last)];
              });
  }
  TextWriter dictionary(labels.size());
  for (const std::string_view label : labels) {
    dictionary.text() += label;
    TRY(dictionary.end_row());
  }
  return dictionary_encoded_text(*make_array(arrow::uint32(), std::move(keys), std::move(validity).into_buffer()),
                                 *std::move(dictionary).finish());
}

Result<ArrayPtr> blend_bytes(std::span<const Taken> branches, const Bitmap& validity, const TypePtr& type) {
  std::vector<TextCells> values;
  Selection branch_of(validity.size());
  for (const Taken& branch : branches) {
    overwrite(branch_of.data(), branch.rows,
              [number = static_cast<uint32_t>(values.size())](size_t) { return number; });
    values.emplace_back(branch.value);
  }
  // Long texts may come again and again, which `array_of` sees.
  constexpr size_t kMostWritten = 8 << 20;
  TextWriter writer(validity.size());
  for (size_t row = 0; row < validity.size() && writer.text().size() < kMostWritten; ++row) {
    if (validity[row]) {
      writer.text() += values[branch_of[row]][row];
      TRY(writer.end_row());
    } else {
      writer.end_null_row();
    }
  }
  if (writer.text().size() >= kMostWritten) {
    Vector<Cell> cells(validity.size());
    for (size_t row = 0; row < cells.size(); ++row) {
      if (validity[row]) cells[row] = Cell::of_bytes(values[branch_of[row]][row]);
    }
    return array_of(type, cells);
  }
  return std::move(writer).finish(type);
}

Result<ArrayPtr> blend_any(std::span<const Taken> branches, size_t rows, const TypePtr& type) {
  arrow::ArrayVector pieces = {TRY(single_row(type, {}))};
  Selection places(rows);
  uint32_t first = 1;
  for (const Taken& branch : branches) {
    for (const uint32_t row : branch.rows.rows()) places[row] = first + (branch.value.is_constant ? 0 : row);
    pieces.push_back(branch.value.array);
    first += branch.value.array->length();
  }
  return take(TRY(concatenate(type, pieces)), places);
}

[[gnu::noinline]] Result<Operand> blend(std::span<const Taken> branches, size_t rows, const TypePtr& type) {
  if (branches.empty()) return Operand{TRY(single_row(type, {})), true};
  Bitmap validity(rows, false);
  for (const Taken& branch : branches) validity.add(branch.rows);
  const bool is_full = validity.count() == rows;
  if (is_full && branches.size() == 1) return branches[0].value;

  BufferPtr values;
  switch (type->id()) {
    case Id::BOOL:
      values = blend_booleans(branches, rows);
      break;
    case Id::DATE32:
      values = TRY(blend_numbers<uint32_t>(branches, rows));
      break;
    case Id::INT64:
    case Id::DOUBLE:
    case Id::TIMESTAMP:
      values = TRY(blend_numbers<uint64_t>(branches, rows));
      break;
    case Id::STRING:
      if (std::ranges::all_of(branches, is_label)) return Operand{TRY(blend_labels(branches, std::move(validity)))};
      [[fallthrough]];
    case Id::BINARY:
      return Operand{TRY(blend_bytes(branches, validity, type))};
    default:
      return Operand{TRY(blend_any(branches, rows, type))};
  }
  return Operand{fixed_width_array(type, rows, values, is_full ? nullptr : std::move(validity).into_buffer())};
}

Nodes nodes_of(const std::vector<Branch>& branches, const NodePtr& subject) {
  Nodes nodes;
  if (subject) nodes.push_back(subject);
  for (const Branch& branch : branches) {
    if (branch.condition) nodes.push_back(branch.condition);
    nodes.push_back(branch.value);
  }
  return nodes;
}

class ChoiceNode final : public Node {
 public:
  ChoiceNode(const TypePtr& type, std::vector<Branch> branches, NodePtr subject)
      : Node(type, nodes_of(branches, subject)), branches_(std::move(branches)), subject_(std::move(subject)) {}

  Result<Operand> evaluate(const Rows& rows) const override {
    const Operand subject = subject_ ? TRY(subject_->evaluate(rows)) : Operand();
    Bitmap open(rows.size(), true);
    std::vector<Taken> taken;
    for (const Branch& branch : branches_) {
      Bitmap chosen = branch.condition ? TRY(holding(*branch.condition, subject, open, rows)) : open;
      if (chosen.count() == 0) continue;
      Operand value = TRY(branch.value->evaluate_among(chosen, rows));
      if (branch.condition) open.remove(chosen);
      if (value.array->null_count() > 0) chosen.keep(value.present(rows.size()));
      if (!branch.condition) open.remove(chosen);
      if (chosen.count() > 0) taken.push_back({std::move(chosen), std::move(value)});
    }
    return blend(taken, rows.size(), type());
  }

 private:
  static Result<Bitmap> holding(const Node& condition, const Operand& subject, const Bitmap& open, const Rows& rows) {
    if (!subject.array) return condition.rows_that_are_among(true, open, rows);
    const Operand equal = TRY(compare_operands(subject, Comparison::Eq, TRY(condition.evaluate_among(open, rows))));
    Bitmap found = equal.rows_that_are(true, rows.size());
    found.keep(open);
    return found;
  }

  std::vector<Branch> branches_;
  NodePtr subject_;
};

// 1, 0 or NULL as a Boolean; null for anything else.
NodePtr as_flag(const NodePtr& number) {
  const Value* value = number->type_id() == Id::INT64 ? constant_of(number) : nullptr;
  if (!value) return nullptr;
  if (value->is_null()) return null_of(arrow::boolean());
  const int64_t integer = value->as_int64();
  return integer == 0 || integer == 1 ? constant(Value::boolean(integer == 1)) : nullptr;
}

// The same choice between Booleans, if all values are 1, 0 or NULL.
NodePtr as_flags(std::span<const Branch> branches, const NodePtr& subject) {
  std::vector<Branch> flags;
  for (const auto& [condition, value] : branches) {
    NodePtr flag = as_flag(value);
    if (!flag) return nullptr;
    flags.push_back({condition, std::move(flag)});
  }
  const auto always = [&](size_t branch, bool value) {
    const Value* flag = constant_of(flags[branch].value);
    return !flag->is_null() && flag->as_bool() == value;
  };
  // What is never NULL is its own flag.
  if (!subject && flags.size() == 2 && always(0, true) && always(1, false) && flags[0].condition &&
      !flags[1].condition && as_null_test(*flags[0].condition)) {
    return flags[0].condition;
  }
  return folded(std::make_shared<ChoiceNode>(arrow::boolean(), std::move(flags), subject));
}

// Texts among other types: beside the date `day`, '2000-01-01' is a date, and 'unknown' makes all a text.
void unify_texts(std::span<NodePtr> values) {
  const auto date_in = [](const NodePtr& text) {
    const Value* literal = text_literal(text);
    return literal ? coerce_literal(*literal, *arrow::date32(), "") : invalid_data("");
  };
  const auto is_one = [](const NodePtr& value) { return is_text(*value); };
  const bool has_date = std::ranges::any_of(values, [](const NodePtr& value) { return is_temporal(*value); });
  if (std::ranges::none_of(values, is_one)) return;
  if (has_date && std::ranges::all_of(values, [&](auto& value) { return !is_one(value) || date_in(value); })) {
    for (NodePtr& value : values) value = is_one(value) ? constant(*date_in(value)) : value;
    return;
  }
  for (NodePtr& value : values) {
    if (NodePtr text = as_text(value)) value = std::move(text);
  }
}

}  // namespace

void type_untyped(std::span<NodePtr> values) {
  const auto is_untyped = [](const NodePtr& value) {
    const Value* constant = constant_of(value);
    return constant && constant->is_untyped();
  };
  const NodePtr* other = nullptr;
  for (const NodePtr& value : values) {
    if (is_untyped(value) || value->type_id() == Id::NA) continue;
    if (is_text(*value)) return;
    other = &value;
  }
  if (!other) return;
  const Id::type type = (*other)->type_id();
  for (NodePtr& value : values) value = typed_as(std::move(value), type);
}

Result<TypePtr> unify(std::string_view construct, std::span<NodePtr> values) {
  type_untyped(values);
  unify_texts(values);
  TypePtr type = arrow::null();
  for (const NodePtr& value : values) type = TRY(common_type(construct, type, *value));
  for (NodePtr& value : values) value = widened(std::move(value), type);
  return type;
}

Result<NodePtr> choice(std::string_view construct, std::vector<Branch> branches, NodePtr subject) {
  Nodes values;
  for (const Branch& branch : branches) values.push_back(branch.value);
  const TypePtr type = TRY(unify(construct, values));
  for (size_t i = 0; i < values.size(); ++i) branches[i].value = std::move(values[i]);
  for (const Branch& branch : branches) {  // fails for types that can't be compared
    if (subject && branch.condition) TRY(compare(subject, Comparison::Eq, branch.condition));
  }
  if (NodePtr flags = as_flags(branches, subject)) return folded(std::make_shared<FlagNode>(std::move(flags)));
  return folded(std::make_shared<ChoiceNode>(type, std::move(branches), std::move(subject)));
}

Result<Operand> FlagNode::evaluate(const Rows& rows) const {
  const Operand flags = TRY(flag()->evaluate(rows));
  const size_t size = flags.array->length();
  const BufferPtr numbers = TRY(allocate<uint64_t>(size));
  const auto one = [](size_t) { return 1; };
  const auto zero = [](size_t) { return 0; };
  select_into(numbers->mutable_data_as<uint64_t>(), flags.rows_that_are(true, size), one, zero);
  return Operand{fixed_width_array(arrow::int64(), size, numbers, validity_buffer(*flags.array)), flags.is_constant};
}

}  // namespace corvane
