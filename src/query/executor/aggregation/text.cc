// The aggregates that keep text: MIN and MAX, COLLECT_LIST and COLLECT_SET, GROUP_CONCAT.
#include "base/numbers.h"
#include "query/executor/aggregation/accumulator_parts.h"

namespace corvane {
namespace {

struct BestText {
  std::optional<std::string> bytes;
  ArrayPtr value;  // a vector or list, as an array of one
};

class TextExtreme final : public StateAccumulator<BestText> {
 public:
  TextExtreme(bool maximum, TypePtr type) : maximum_(maximum), type_(std::move(type)) {}

  void update(const AccumulatorInput& input) override {
    const ComparableColumn texts(input.columns[0]);
    int64_t growth = 0;
    for_each_value(input, [&](size_t group, size_t row) {
      BestText& best = states_[group];
      if (!improves(texts.bytes(row), best)) return;
      growth += texts.bytes(row).size() - (best.bytes ? best.bytes->size() : 0);
      best.bytes = texts.bytes(row);
      if (input.columns.size() > 1) best.value = input.columns[1]->Slice(row, 1);
    });
    heap_bytes_ += growth;
  }

  void merge(Accumulator& later, RowSpan groups) override {
    merge_states(later, groups, [&](BestText& ours, BestText& theirs) {
      if (!theirs.bytes || !improves(*theirs.bytes, ours)) return;
      heap_bytes_ += theirs.bytes->size() - (ours.bytes ? ours.bytes->size() : 0);
      ours = std::move(theirs);
    });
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
  void update(const AccumulatorInput& input) override {
    const ComparableColumn texts(input.columns[0]), separators(input.columns.back());
    int64_t growth = 0;
    for_each_value(input, [&](size_t group, size_t row) {
      const std::string_view separator = input.columns.size() == 1 ? std::string_view("\0", 1)
                                         : separators.is_null(row) ? ","
                                                                   : separators.bytes(row);
      JoinedText& joined = states_[group];
      if (!joined.first_separator_size) joined.first_separator_size = separator.size();
      joined.text.append(separator).append(texts.bytes(row));
      growth += separator.size() + texts.bytes(row).size();
    });
    heap_bytes_ += growth;
  }

  void merge(Accumulator& later, RowSpan groups) override {
    merge_states(later, groups, [&](JoinedText& ours, const JoinedText& theirs) {
      if (!ours.first_separator_size) ours.first_separator_size = theirs.first_separator_size;
      ours.text += theirs.text;
      heap_bytes_ += theirs.text.size();
    });
  }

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

Result<ArrayPtr> rendered(const arrow::Array& values, auto append_row) {
  arrow::StringBuilder builder;
  std::string text;
  for (int64_t row = 0; row < values.length(); ++row) {
    text.clear();
    append_row(text, row);
    TRY(values.IsNull(row) ? builder.AppendNull() : builder.Append(text));
  }
  return to_result(builder.Finish());
}

}  // namespace

std::unique_ptr<Accumulator> make_text_extreme(bool maximum, TypePtr type) {
  return std::make_unique<TextExtreme>(maximum, std::move(type));
}

std::unique_ptr<Accumulator> make_text_joiner() { return std::make_unique<TextJoiner>(); }

Result<ArrayPtr> as_collected_text(const ArrayPtr& values) {
  switch (values->type_id()) {
    case arrow::Type::STRING:
    case arrow::Type::DICTIONARY:
      return values;
    case arrow::Type::BOOL:
      return rendered(*values, [&](std::string& out, int64_t row) {
        out += static_cast<const arrow::BooleanArray&>(*values).Value(row) ? "true" : "false";
      });
    case arrow::Type::INT64:
      return rendered(*values,
                      [&](std::string& out, int64_t row) { append_integer(out, values_of<int64_t>(*values)[row]); });
    case arrow::Type::DOUBLE:
      return rendered(*values, [&](std::string& out, int64_t row) {
        append_float(out, values_of<double>(*values)[row], FloatStyle::Plain);
      });
    default:
      return to_result(arrow::MakeArrayOfNull(arrow::utf8(), values->length()));
  }
}

}  // namespace corvane
