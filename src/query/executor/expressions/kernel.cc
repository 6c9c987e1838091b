#include "query/executor/expressions/kernel.h"

#include "data/keys/row_keys.h"
#include "query/executor/expressions/cast.h"

namespace corvane {
namespace {

// For each row of `column` the answer to its entry.
Result<ArrayPtr> take_by_key(const ArrayPtr& answers, const arrow::DictionaryArray& column) {
  const RowSpan keys = values_of<uint32_t>(column);
  if (column.null_count() == 0) return take(answers, keys);
  Selection entries(keys.size(), answers->length() - 1);
  for (const uint32_t row : Bitmap::validity_of(column).rows()) entries[row] = keys[row];
  return take(answers, entries);
}

// The same for answers that are text, which stays dictionary-encoded, without repeats and NULL in the dictionary.
Result<ArrayPtr> recode(const ArrayPtr& answers, const arrow::DictionaryArray& column) {
  // Not with Arrow's DictionaryEncode: its hash table ends the process when it gets no memory.
  KeyBatch distinct = TRY(RowKeys({answers->type()}, KeyEquality::Comparison).insert({answers}));
  const ArrayPtr texts = TRY(take(answers, distinct.first_rows));
  const int64_t entries = column.dictionary()->length();
  const bool keys_hold = texts->length() == entries && (answers->length() == entries || answers->IsNull(entries));
  if (keys_hold) return dictionary_encoded_text(column, *texts);
  std::ranges::replace(distinct.numbers, kNoKey, 0);  // of NULL
  BufferPtr validity = answers->null_count() > 0 ? Bitmap::validity_of(*answers).into_buffer() : nullptr;
  const ArrayPtr keys = make_array(arrow::uint32(), std::move(distinct.numbers), std::move(validity));
  return take_by_key(dictionary_encoded_text(*keys, *texts), column);
}

class KernelNode final : public Node {
 public:
  KernelNode(Kernel kernel, TypePtr type, Nodes operands, Effort effort, bool can_fail, QueryMemoryBudget* budget)
      : Node(std::move(type), std::move(operands), effort, Kind::Other, can_fail),
        kernel_(std::move(kernel)),
        text_reservation_(budget && is_text(*this) ? std::make_shared<MemoryReservation>(*budget) : nullptr) {}

  Result<Operand> evaluate(const Rows& rows) const override {
    std::vector<Operand> operands;
    operands.reserve(children().size());
    for (const NodePtr& child : children()) operands.push_back(TRY(child->evaluate(rows)));
    return compute(operands, rows.size());
  }

 private:
  Result<ArrayPtr> run(std::span<const Operand> operands, size_t rows) const {
    return kernel_({operands, rows, text_reservation_});
  }

  [[gnu::noinline]] Result<Operand> compute(std::span<Operand> operands, size_t rows) const {
    const size_t varying = std::ranges::count(operands, false, &Operand::is_constant);
    if (varying == 0) return Operand{TRY(run(operands, 1)), true};
    if (varying == 1) {
      Operand& operand = *std::ranges::find(operands, false, &Operand::is_constant);
      if (has_few_entries(operand, rows)) {
        // An error may come from an entry that no row holds.
        if (Result<ArrayPtr> result = map_distinct(operands, operand)) return Operand{std::move(*result)};
      }
    }
    return Operand{TRY(run(operands, rows))};
  }

  Result<ArrayPtr> map_distinct(std::span<const Operand> operands, const Operand& encoded) const {
    const ArrayPtr entries = TRY(entries_of(encoded));
    std::vector<Operand> over_entries(operands.begin(), operands.end());
    over_entries[&encoded - operands.data()].array = entries;
    return answers_by_entry(TRY(run(over_entries, entries->length())), encoded);
  }

  Kernel kernel_;
  std::shared_ptr<MemoryReservation> text_reservation_;
};

}  // namespace

bool has_few_entries(const Operand& text, size_t rows) {
  const auto& dictionary = text.array->data()->dictionary;
  return dictionary && 2 * static_cast<size_t>(dictionary->length) < rows;
}

Result<ArrayPtr> entries_of(const Operand& text) {
  const auto& column = static_cast<const arrow::DictionaryArray&>(*text.array);
  if (column.null_count() == 0) return column.dictionary();
  const ArrayPtr null = TRY(single_row(arrow::utf8(), {}));
  return concatenate(arrow::utf8(), {column.dictionary(), null});
}

Result<ArrayPtr> answers_by_entry(const ArrayPtr& answers, const Operand& text) {
  const auto& column = static_cast<const arrow::DictionaryArray&>(*text.array);
  return is_text(*answers->type()) ? recode(TRY(plain(answers)), column) : take_by_key(answers, column);
}

NodePtr apply_kernel(Kernel kernel, TypePtr type, Nodes operands, Effort effort, bool can_fail,
                     QueryMemoryBudget* budget) {
  return folded(
      std::make_shared<KernelNode>(std::move(kernel), std::move(type), std::move(operands), effort, can_fail, budget));
}

}  // namespace corvane
