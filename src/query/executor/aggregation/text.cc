// The aggregates that keep text: MIN and MAX, COLLECT_LIST and COLLECT_SET, GROUP_CONCAT.
#include <arrow/compute/api.h>

#include "query/executor/aggregation/kept_values.h"

namespace corvane {
namespace {

constexpr size_t kRoomInside = std::string().capacity();

struct BestText {
  std::optional<std::string> bytes;
  size_t room = kRoomInside;  // for the longest text so far
};

// The first bytes of a text as a number that compares as they do.
using Head = unsigned __int128;

class TextExtreme final : public StateAccumulator<BestText> {
 public:
  TextExtreme(bool maximum, TypePtr type, QueryMemoryBudget& budget)
      : StateAccumulator(budget), maximum_(maximum), type_(std::move(type)), of_heads_(budget) {}

  Status resize(size_t groups) override {
    TRY(of_heads_.grow((groups - heads_.size()) * sizeof(Head)));
    heads_.resize(groups, ~Head());
    return StateAccumulator::resize(groups);
  }

  Status update(const AccumulatorInput& input) override {
    const ComparableColumn texts(input.columns[0]);
    Status status;
    for_each_value(input, [&](size_t group, size_t row) {
      const std::string_view text = texts.bytes(row);
      const Head head = head_of(text, texts.bytes_end());
      if (head > heads_[group]) [[likely]]
        return;
      BestText& best = states_[group];
      if (!improves(text, best) || !status) return;
      if (text.size() > best.room) {
        status = reservation_.grow(text.size() - best.room);
        if (!status) return;
        best.room = text.size();
      }
      best.bytes = text;
      heads_[group] = head;
    });
    return status;
  }

  Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) override {
    auto& other = static_cast<TextExtreme&>(later);
    uint64_t taken = 0, dropped = 0;
    for (size_t i = 0; i < groups.size(); ++i) {
      const size_t place = chosen ? chosen[i] : i;
      BestText &ours = states_[groups[i]], theirs = std::move(other.states_[place]);
      taken += theirs.room - kRoomInside;
      if (theirs.bytes && improves(*theirs.bytes, ours)) {
        std::swap(ours, theirs);
        heads_[groups[i]] = other.heads_[place];
      }
      dropped += theirs.room - kRoomInside;
    }
    reservation_.take(other.reservation_, taken);
    reservation_.shrink(dropped);
    return {};
  }

  Result<ArrayPtr> finish(size_t, size_t begin, size_t end) override {
    const std::span<const BestText> states(states_.data() + begin, end - begin);
    arrow::BinaryBuilder builder;
    for (const BestText& best : states) TRY(best.bytes ? builder.Append(*best.bytes) : builder.AppendNull());
    const ArrayPtr bytes = TRY(builder.Finish());
    const VectorType* vectors = as_vector_type(*type_);
    if (!vectors) return to_result(bytes->View(type_));
    return arrow::ExtensionType::WrapArray(type_, TRY(arrow::compute::Cast(*bytes, vectors->storage_type())));
  }

 private:
  bool improves(std::string_view text, const BestText& best) const {
    return !best.bytes || (maximum_ ? text > *best.bytes : text < *best.bytes);
  }

  // Turned round for a maximum, so that a greater head is always worse.
  Head head_of(std::string_view text, const char* readable_end) const {
    uint64_t words[2] = {};
    if (readable_end - text.data() >= static_cast<ptrdiff_t>(sizeof(words))) [[likely]] {
      std::memcpy(words, text.data(), sizeof(words));
    } else if (!text.empty()) {
      std::memcpy(words, text.data(), std::min(text.size(), sizeof(words)));
    }
    Head head = static_cast<Head>(std::byteswap(words[0])) << 64 | std::byteswap(words[1]);
    if (text.size() < sizeof(words)) head &= ~(~Head() >> 8 * text.size());
    return maximum_ ? ~head : head;
  }

  const bool maximum_;
  const TypePtr type_;
  Vector<Head> heads_;  // of the best texts: they decide nearly always, and are in the cache
  MemoryReservation of_heads_;
};

// A value behind its separator, so that a group's text is made by joining all of them but the first separator.
struct SeparatedText {
  std::string_view whole() const { return {bytes, size}; }

  const char* bytes;
  uint32_t size;
  uint32_t separator_size;
};

class TextJoiner final : public Accumulator {
 public:
  explicit TextJoiner(QueryMemoryBudget& budget) : budget_(budget), texts_(budget) {}

  Status resize(size_t groups) override {
    group_count_ = groups;
    texts_.resize(groups);
    return {};
  }

  Status update(const AccumulatorInput& input) override {
    const ComparableColumn texts(input.columns[0]), separators(input.columns.back());
    const auto separator_at = [&](size_t row) -> std::string_view {
      if (input.columns.size() == 1) return {"\0", 1};
      return separators.is_null(row) ? "," : separators.bytes(row);
    };
    size_t size = 0;
    for_each_value(input, [&](size_t, size_t row) { size += separator_at(row).size() + texts.bytes(row).size(); });
    if (size == 0) return texts_.add(input, [](size_t) { return SeparatedText{nullptr, 0, 0}; });
    char* end = blocks_.emplace_back(TRY(Block::of(size, budget_)))->bytes.get();
    return texts_.add(input, [&](size_t row) {
      const std::string_view separator = separator_at(row), text = texts.bytes(row);
      const char* const begin = end;
      end += separator.copy(end, separator.size());
      end += text.copy(end, text.size());
      return SeparatedText{begin, static_cast<uint32_t>(end - begin), static_cast<uint32_t>(separator.size())};
    });
  }

  Status complete() override { return texts_.complete(); }

  // Joins what a morsel has for each group while it is in the cache.
  Status prepare_to_merge() override {
    TRY(texts_.complete());
    if (texts_.size() < kTextsWorthJoining * group_count_) return {};
    size_t size = 0;
    for (size_t group = 0; group < group_count_; ++group) {
      const size_t size_before = size;
      for (const SeparatedText& text : texts_.values(group)) size += text.size;
      if (size - size_before > INT32_MAX) return too_long();
    }
    BlockPtr joined = TRY(Block::of(size, budget_));
    texts_.join_groups([end = joined->bytes.get()](std::span<const SeparatedText> texts) mutable {
      const char* const begin = end;
      for (const SeparatedText& text : texts) end += text.whole().copy(end, text.size);
      return SeparatedText{begin, static_cast<uint32_t>(end - begin), texts[0].separator_size};
    });
    blocks_.assign(1, std::move(joined));
    return {};
  }

  Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) override {
    auto& other = static_cast<TextJoiner&>(later);
    blocks_.insert(blocks_.end(), other.blocks_.begin(), other.blocks_.end());
    return texts_.merge(other.texts_, groups, chosen);
  }

  bool keeps_order() const override { return true; }

  Result<ArrayPtr> finish(size_t, size_t begin, size_t end) override {
    Vector<int32_t> ends(end - begin + 1);
    size_t size = 0;
    for (size_t group = begin; group < end; ++group) {
      const std::span<const SeparatedText> texts = texts_.values(group);
      for (const SeparatedText& text : texts) size += text.size;
      if (!texts.empty()) size -= texts[0].separator_size;
      if (size > INT32_MAX) return too_long();
      ends[group - begin + 1] = static_cast<int32_t>(size);
    }
    const BufferPtr buffer = TRY(allocate<char>(size));
    TRY(parallel_ranges(end - begin, (end - begin) / 64 + 1, [&](size_t first, size_t last) {
      char* out = buffer->mutable_data_as<char>() + ends[first];
      for (size_t group = begin + first; group < begin + last; ++group) {
        const std::span<const SeparatedText> texts = texts_.values(group);
        for (const SeparatedText& text : texts) {
          const std::string_view kept = text.whole().substr(&text == texts.data() ? text.separator_size : 0);
          out += kept.copy(out, kept.size());
        }
      }
      return Status();
    }));
    return std::make_shared<arrow::StringArray>(end - begin, to_buffer(std::move(ends)), buffer);
  }

 private:
  // Where texts stand side by side. Partitions that have some of them share it.
  struct Block;
  using BlockPtr = std::shared_ptr<const Block>;
  struct Block {
    static Result<BlockPtr> of(size_t size, QueryMemoryBudget& budget) {
      const auto block = std::make_shared<Block>(MemoryReservation(budget));
      TRY(block->charge.grow(size));
      block->bytes = std::make_unique_for_overwrite<char[]>(size);
      return block;
    }

    MemoryReservation charge;
    std::unique_ptr<char[]> bytes;
  };

  static constexpr size_t kTextsWorthJoining = 4;  // in each group

  static Failure too_long() { return invalid_data("Joined texts exceed 2 GiB"); }

  size_t group_count_ = 0;
  QueryMemoryBudget& budget_;
  KeptValues<SeparatedText> texts_;
  std::vector<BlockPtr> blocks_;  // what they point to
};

}  // namespace

std::unique_ptr<Accumulator> make_text_extreme(bool maximum, TypePtr type, QueryMemoryBudget& budget) {
  return std::make_unique<TextExtreme>(maximum, std::move(type), budget);
}

std::unique_ptr<Accumulator> make_text_joiner(QueryMemoryBudget& budget) {
  return std::make_unique<TextJoiner>(budget);
}

}  // namespace corvane
