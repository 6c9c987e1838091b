// The aggregates that keep text: MIN and MAX, COLLECT_LIST and COLLECT_SET, GROUP_CONCAT.
#include "query/executor/aggregation/accumulator_parts.h"

namespace corvane {
namespace {

constexpr size_t kRoomInside = std::string().capacity();

struct BestText {
  std::optional<std::string> bytes;
  size_t room = kRoomInside;  // for the longest text so far
  ArrayPtr value;             // a vector or list, as an array of one
};

class TextExtreme final : public StateAccumulator<BestText> {
 public:
  TextExtreme(bool maximum, TypePtr type, QueryMemoryBudget& budget)
      : StateAccumulator(budget), maximum_(maximum), type_(std::move(type)) {}

  Status update(const AccumulatorInput& input) override {
    const ComparableColumn texts(input.columns[0]);
    Status status;
    for_each_value(input, [&](size_t group, size_t row) {
      BestText& best = states_[group];
      const std::string_view text = texts.bytes(row);
      if (!improves(text, best) || !status) return;
      if (text.size() > best.room) {
        status = hold(text.size() - best.room);
        if (!status) return;
        best.room = text.size();
      }
      best.bytes = text;
      if (input.columns.size() > 1) best.value = input.columns[1]->Slice(row, 1);
    });
    return status;
  }

  Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) override {
    uint64_t dropped = 0;
    merge_states(later, groups, chosen, [&](BestText& ours, BestText theirs) {
      if (theirs.bytes && improves(*theirs.bytes, ours)) std::swap(ours, theirs);
      dropped += theirs.room - kRoomInside;
    });
    let_go(dropped);
    return {};
  }

  Result<ArrayPtr> finish(size_t begin, size_t end) override {
    const std::span<const BestText> states(states_.data() + begin, end - begin);
    if (arrow::is_binary_like(type_->id())) {
      arrow::BinaryBuilder builder;
      for (const BestText& best : states) TRY(best.bytes ? builder.Append(*best.bytes) : builder.AppendNull());
      return to_result(TRY(builder.Finish())->View(type_));
    }
    const ArrayPtr null = TRY(arrow::MakeArrayOfNull(type_, 1));
    arrow::ArrayVector values;
    for (const BestText& best : states) values.push_back(best.value ? best.value : null);
    return concatenate(type_, values);
  }

 private:
  bool improves(std::string_view text, const BestText& best) const {
    return !best.bytes || (maximum_ ? text > *best.bytes : text < *best.bytes);
  }

  const bool maximum_;
  const TypePtr type_;
};

// Every value stands behind its separator, also the first, so that two states merge by being joined.
struct JoinedText {
  std::string text;
  std::optional<uint32_t> first_separator_size;
};

class TextJoiner final : public StateAccumulator<JoinedText> {
 public:
  using StateAccumulator::StateAccumulator;

  Status update(const AccumulatorInput& input) override {
    const ComparableColumn texts(input.columns[0]), separators(input.columns.back());
    const auto separator_at = [&](size_t row) -> std::string_view {
      if (input.columns.size() == 1) return {"\0", 1};
      return separators.is_null(row) ? "," : separators.bytes(row);
    };
    uint64_t growth = 0;
    for_each_value(input, [&](size_t, size_t row) { growth += separator_at(row).size() + texts.bytes(row).size(); });
    TRY(hold(growth));
    for_each_value(input, [&](size_t group, size_t row) {
      JoinedText& joined = states_[group];
      if (!joined.first_separator_size) joined.first_separator_size = separator_at(row).size();
      joined.text.append(separator_at(row)).append(texts.bytes(row));
    });
    return {};
  }

  Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) override {
    merge_states(later, groups, chosen, [](JoinedText& ours, const JoinedText& theirs) {
      if (!ours.first_separator_size) ours.first_separator_size = theirs.first_separator_size;
      ours.text += theirs.text;
    });
    return {};
  }

  bool keeps_order() const override { return true; }

  Result<ArrayPtr> finish(size_t begin, size_t end) override {
    arrow::StringBuilder builder;
    for (size_t group = begin; group < end; ++group) {
      const JoinedText joined = std::move(states_[group]);
      TRY(builder.ReserveData(joined.text.size()));  // refuses what one array cannot hold
      TRY(builder.Append(std::string_view(joined.text).substr(joined.first_separator_size.value_or(0))));
    }
    return to_result(builder.Finish());
  }
};

}  // namespace

std::unique_ptr<Accumulator> make_text_extreme(bool maximum, TypePtr type, QueryMemoryBudget& budget) {
  return std::make_unique<TextExtreme>(maximum, std::move(type), budget);
}

std::unique_ptr<Accumulator> make_text_joiner(QueryMemoryBudget& budget) {
  return std::make_unique<TextJoiner>(budget);
}

}  // namespace corvane
