#include "data/keys/row_keys.h"

#include <random>

#include "data/bitmap.h"
#include "data/keys/byte_keys.h"
#include "data/keys/key_tuples.h"
#include "data/keys/row_lists.h"
#include "testing.h"

namespace corvane {
namespace {

using Integers = std::vector<std::optional<int64_t>>;

ArrayPtr integers(const Integers& values) {
  arrow::Int64Builder builder;
  for (const auto& value : values) must(builder.AppendOrNull(value));
  return must(builder.Finish());
}

ArrayPtr texts(const std::vector<std::string>& values) {
  arrow::StringBuilder builder;
  must(builder.AppendValues(values));
  return must(builder.Finish());
}

TEST_CASE("keys whose hashes collide are told apart") {
  RowKeys keys({arrow::utf8()}, KeyEquality::Grouping, 0);
  const std::string one(40, 'a'), other = one + 'b';
  CHECK(must(keys.insert({texts({one, one})})).numbers == Selection{0, 0});
  CHECK(must(keys.find({texts({other, one})})) == Selection{kNoKey, 0});

  const KeyBatch batch = must(keys.insert({texts({"x", one, other, "x"})}));
  CHECK(batch.numbers == Selection{1, 0, 2, 1});
  CHECK(batch.first_rows == Selection{0, 2});
  CHECK(must(keys.find({texts({other, "y", one})})) == Selection{2, kNoKey, 0});
}

TEST_CASE("integer keys keep their numbers while the table changes its form") {
  struct Step {
    size_t rows;
    int64_t lowest;
    uint64_t spread;
    size_t repeats = 1;
  };
  // An array, a longer one, hashed, an array again, hashed in parts; at both ends of the integers; and in runs.
  const std::vector<std::vector<Step>> courses = {
      {{50, 0, 40}, {50, -100, 300}, {50, 0, 100'000}, {40'000, 0, 100'000}, {90'000, 0, 1ull << 40}, {500, 0, 900}},
      {{50, INT64_MAX - 30, 31}, {50, INT64_MAX - 200, 201}, {50, INT64_MIN, 30}},
      {{2000, 0, 100'000, 7}, {40'000, 0, 100'000, 30}, {90'000, 0, 1ull << 40, 3}},
  };
  std::mt19937_64 random;
  for (const std::vector<Step>& course : courses) {
    RowKeys keys({arrow::int64()});
    std::map<std::optional<int64_t>, uint32_t> model;
    for (const Step& step : course) {
      Integers values(step.rows);
      Selection expected;
      for (size_t row = 0; row < step.rows; ++row) {
        if (row % step.repeats != 0) {
          values[row] = values[row - 1];
        } else if (model.size() < 100 || random() % 100 != 0) {
          values[row] = step.lowest + static_cast<int64_t>(random() % step.spread);
        }
        expected.push_back(model.try_emplace(values[row], model.size()).first->second);
      }
      const ArrayPtr column = integers(values);
      CHECK((must(keys.insert({column})).numbers == expected));
      CHECK((must(keys.find({column})) == expected));
      REQUIRE(keys.prepare_to_find());
      CHECK((must(keys.find({column})) == expected));
    }
  }
}

TEST_CASE("pairs of few values keep their numbers while values come on all sides") {
  struct Step {
    int64_t lowest;
    uint64_t spread;
    size_t words;
  };
  std::mt19937_64 random;
  RowKeys keys({arrow::int64(), arrow::utf8()});
  std::map<std::pair<std::optional<int64_t>, size_t>, uint32_t> model;
  // The last integers have no place in any grid, and the first ones come again after them.
  for (const Step& step : std::vector<Step>{
           {0, 60, 30}, {0, 60, 30}, {-50, 150, 40}, {0, 60, 90}, {INT64_MIN, UINT64_MAX, 90}, {-50, 150, 90}}) {
    Integers values(8000);
    std::vector<std::string> entries;
    for (size_t word = 0; word < step.words; ++word) entries.push_back("word " + std::to_string(step.words - word));
    Vector<uint32_t> codes;
    Bitmap has_word(values.size(), true);
    Selection expected;
    for (auto& value : values) {
      if (random() % 50 != 0) value = static_cast<int64_t>(step.lowest + random() % step.spread);
      if (random() % 50 == 0) has_word.clear(codes.size());
      const bool is_word = has_word[codes.size()];
      codes.push_back(is_word ? random() % step.words : UINT32_MAX);  // the code of a NULL may be anything
      expected.push_back(
          model.try_emplace({value, is_word ? step.words - codes.back() : 0}, model.size()).first->second);
    }
    const ArrayPtr indices = make_array(arrow::uint32(), codes, std::move(has_word).into_buffer());
    const ArrayPtr words = std::make_shared<arrow::DictionaryArray>(dictionary_text_type(), indices, texts(entries));
    const arrow::ArrayVector columns = {integers(values), words};
    CHECK((must(keys.insert(columns)).numbers == expected));
    CHECK((must(keys.find(columns)) == expected));
  }
}

TEST_CASE("a list has all rows of its key in their order") {
  // The first pairs fit an array, the next a word, the last neither.
  const std::vector<std::pair<int64_t, uint64_t>> ranges = {{-5, 300}, {1ll << 40, 1 << 30}, {INT64_MIN, UINT64_MAX}};
  std::mt19937_64 random;
  for (const auto& [lowest, spread] : ranges) {
    using Pair = std::pair<std::optional<int64_t>, std::optional<int64_t>>;
    const auto value = [&, lowest = lowest, spread = spread] {
      return random() % 50 == 0 ? std::nullopt : std::optional(static_cast<int64_t>(lowest + random() % spread));
    };
    std::vector<Pair> pairs;
    std::vector<arrow::ArrayVector> batches;
    std::map<Pair, Selection> model;
    for (int batch = 0; batch < 12; ++batch) {
      Integers first, second;
      for (int row = 0; row < 30'000; ++row) {
        pairs.push_back(row % 3 == 0 && !pairs.empty() ? pairs[random() % pairs.size()] : Pair{value(), value()});
        first.push_back(pairs.back().first);
        second.push_back(pairs.back().second);
        if (first.back() && second.back()) model[pairs.back()].push_back(pairs.size() - 1);
      }
      batches.push_back({integers(first), integers(second)});
    }
    QueryMemoryBudget budget(0);
    const RowLists lists = must(RowLists::of({arrow::int64(), arrow::int64()}, batches, budget));
    const RawVector<uint32_t> first_rows = lists.first_rows(pairs.size());
    bool all_right = true;
    for (size_t batch = 0; batch < batches.size(); ++batch) {
      const Selection found = must(lists.find(batches[batch]));
      for (size_t i = 0, row = batch * 30'000; i < found.size(); ++i, ++row) {
        const auto known = model.find(pairs[row]);
        if (known == model.end()) {
          all_right &= found[i] == kNoKey && first_rows[row] == row;
          continue;
        }
        const auto [begin, end] = lists.positions(found[i]);
        Selection rows;
        for (uint32_t position = begin; position < end; ++position) rows.push_back(lists.row_at(position));
        all_right &= rows == known->second && first_rows[row] == rows[0] && lists.first_row(found[i]) == rows[0];
      }
    }
    CHECK(all_right);
    const auto size = [](const auto& key) { return key.second.size(); };
    CHECK(lists.longest() == size(*std::ranges::max_element(model, {}, size)));
    const ArrayPtr outside = integers({lowest ^ 1ll << 62, lowest, {}, INT64_MAX});
    CHECK((must(lists.find({outside, integers({7, INT64_MIN + 1, 7, 7})})) == Selection(4, kNoKey)));
  }
}

TEST_CASE("byte strings of all lengths are told apart") {
  ByteKeys keys;
  std::vector<std::string> texts;
  for (const size_t size : {0, 1, 7, 8, 9, 14, 15, 16, 17, 24, 64, 128, 129, 70'000}) {
    texts.emplace_back(size, '\0');
    for (const size_t place : {size_t(0), size / 2, size - 1}) {
      if (size > 0) texts.emplace_back(size, '\0').at(place) = 'x';
    }
  }
  std::ranges::sort(texts);
  texts.erase(std::unique(texts.begin(), texts.end()), texts.end());
  for (int times = 0; times < 2; ++times) {
    for (uint32_t i = 0; i < texts.size(); ++i) {
      const std::string moved = texts[i];  // its bytes lie elsewhere, with nothing behind them to read
      const KeyCell key = KeyCell::of_text(moved, moved.data() + moved.size());
      const uint32_t same_hash = 7;
      uint32_t number;
      keys.insert({&key, 1}, &same_hash, &number);
      CHECK(number == i);
      CHECK(keys[i] == texts[i]);
    }
  }
  const std::string_view empty = keys[0];
  CHECK(must(text_array({&empty, 1}))->null_count() == 0);
}

}  // namespace
}  // namespace corvane
