#include <random>

#include "fts/analyzer/analyzer.h"
#include "fts/search/index.h"
#include "fts/storage/index_builder.h"
#include "fts/storage/wal.h"
#include "testing.h"

namespace corvane {
namespace {

using Texts = std::map<uint64_t, std::string>;

// "hello|world 1 2 1": the terms, then the tokens.
std::string analyzed(std::vector<std::string_view> fields) {
  const AnalyzedDocument document = analyze_document(fields);
  std::string out = join(document.terms, "|");
  for (const uint32_t token : document.tokens) out += concat(' ', token);
  return out;
}

TEST_CASE("texts become terms") {
  const std::pair<std::vector<std::string_view>, std::string_view> cases[] = {
      {{""}, ""},
      {{"Hello, World! Hello"}, "hello|world 1 2 1"},
      {{"a I 5 foo_bar e-mail"}, "foo_bar|mail 1 2"},
      {{"3.14 pi"}, "14|pi 1 2"},
      {{"3.14 café l'été"}, "3.14|café|l'été 1 2 3"},
      {{"ＡＢＣ\u00A0abc"}, "abc 1 1"},
      {{"cafe\u0301 café"}, "café 1 1"},
      {{"ΟΔΟΣ"}, "οδοσ 1"},
      {{"İx Ǆ"}, "dž|i\u0307x 2 1"},
      {{"東京都"}, "京|京都|東|東京|東京都|都 3 1 6"},
      {{"東 京"}, "京|東 2 1"},
      {{"abc한국d'e"}, "abc|d'e|국|한|한국 1 4 3 2"},
      {{"bob@example.com é"}, "bob|example.com 1 2"},
      {{"\U0001CCD6\U0001CCD7 \U00010D50\U00010D51"}, "ab|\U00010D70\U00010D71 1 2"},  // new in Unicode 16
      {{"alpha", "", "beta"}, "alpha|beta 1 0 2"},
      {{"", "alpha", "!!"}, "alpha 1"},
  };
  for (const auto& [fields, expected] : cases) CHECK(analyzed(fields) == expected);
}

FtsIndex build(const Texts& texts) {
  FtsIndexBuilder builder;
  size_t piece = 0;
  for (const auto& [id, text] : texts) {
    const std::string_view field = text;
    const std::span<const std::string_view> columns[] = {{&field, 1}};
    must(builder.add(piece++ / 3, {&id, 1}, columns));
  }
  return FtsIndex(must(FtsSnapshot::open(must(builder.to_buffer()))));
}

std::string ids(const Result<DocumentIds>& found) {
  if (!found) return found.error().message;
  std::string out;
  for (const uint64_t id : *found) out += concat(out.empty() ? "" : " ", id);
  return out;
}

TEST_CASE("MATCH knows words, phrases and operators") {
  const FtsIndex index = build({{1, "cat"}, {2, "dog"}, {3, "cat dog"}, {4, "big cat bird"}, {5, "cat big"}, {9, ""}});
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"cat", "1 3 4 5"},
      {"cat dog", "3"},
      {"cat AND dog", "3"},
      {"cat oR dog", "1 2 3 4 5"},
      {"cat dog OR bird", "3 4"},
      {"cat -dog", "1 4 5"},
      {"+cat NOT dog", "1 4 5"},
      {"a cat -dog", "1 4 5"},
      {"cat NOT OR dog", "1 2 3 4 5"},
      {"-dog", ""},
      {"\"big cat\"", "4"},
      {"\"big cat\" OR dog", "2 3 4 5"},
      {"\"\"", ""},
      {" \t ", ""},
      {"cat*", "1 3 4 5"},
      {"mouse", ""},
      {"cat* OR dog", "CorvFTS index error: Unsupported FTS query operator in 'cat*'"},
      {"- cat", "CorvFTS index error: Empty FTS query term"},
      {"OR cat", "CorvFTS index error: FTS query has OR without a left operand"},
      {"cat OR OR dog", "CorvFTS index error: FTS query has OR without a left operand"},
      {"cat OR", "CorvFTS index error: FTS query ends with an operator"},
      {"AND", "CorvFTS index error: FTS query ends with an operator"},
  };
  for (const auto& [query, expected] : cases) CHECK_MESSAGE(ids(index.match(query)) == expected, query);
}

TEST_CASE("a word is found as it is written, whatever else its text holds") {
  const FtsIndex index = build({{1, "We don't pay 3.50 at www.example.com"},
                                {2, "We don't pay 3.50 at www.example.com, not in a café"},
                                {3, "Paul n'a pas 2.5 F, et rien du café"},
                                {4, "rock and roll"},
                                {5, "roll a rock"}});
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"don't", "1 2"},
      {"don't café", "2"},
      {"pay AND 3.50 -café", "1"},
      {"pay -DON'T", ""},
      {"www.example.com", "1 2"},
      {"\"don't pay 3.50\"", "1 2"},
      {"\"pay don't\"", ""},
      {"n'a", "3"},
      {"n'a OR 3.50", "1 2 3"},
      {"\"n'a 2.5\"", ""},
      {"pay 2.5", "1 2"},  // no plain text can be found by 2.5
      {"\"rock and roll\"", "4"},
      {"\"rock\" and \"roll\"", "4 5"},
  };
  for (const auto& [query, expected] : cases) CHECK_MESSAGE(ids(index.match(query)) == expected, query);
  CHECK(ids(index.fuzzy_search("www.exmple.com", 1, {})) == "1 2");
  CHECK(must(index.search_bm25("3.50", 9)).size() == 2);
}

// A log of random changes, which `texts` follows.
std::string random_changes(std::mt19937& random, size_t count, Texts& texts) {
  constexpr std::string_view kWords[] = {"red", "fox", "den", "hare", "big", "café", "東京", "a"};
  FtsWalWriter log;
  for (size_t i = 0; i < count; ++i) {
    const uint64_t id = random() % 60 + (random() % 8 == 0 ? uint64_t{1} << 33 : 0);
    if (random() % 4 == 0) {
      log.remove(id);
      texts.erase(id);
      continue;
    }
    std::string text;
    for (size_t words = random() % 7; words > 0; --words) text += concat(kWords[random() % std::size(kWords)], ' ');
    const std::string_view field = text;
    must(log.upsert(id, {&field, 1}));
    texts[id] = text;
  }
  return std::string(as_text(log.view()));
}

// The best documents by the definition of BM25 alone, for plain words.
std::vector<SearchHit> best_by_definition(const Texts& texts, const std::vector<std::string>& words) {
  std::map<uint64_t, AnalyzedDocument> documents;
  size_t tokens = 0;
  for (const auto& [id, text] : texts) tokens += (documents[id] = analyze_text(text)).tokens.size();
  const auto frequency = [](const AnalyzedDocument& document, const std::string& word) {
    return std::ranges::count_if(document.tokens, [&](uint32_t t) { return document.terms[t - 1] == word; });
  };
  std::map<uint64_t, double> scores;
  for (const auto& [id, document] : documents) {
    if (std::ranges::all_of(words, [&](const auto& word) { return frequency(document, word) > 0; })) scores[id] = 0;
  }
  const double count = std::max<double>(texts.size(), 1), average = std::max(tokens / count, 1.0);
  for (const std::string& word : words) {
    const double df = std::ranges::count_if(documents, [&](const auto& d) { return frequency(d.second, word) > 0; });
    for (auto& [id, score] : scores) {
      const double tf = frequency(documents[id], word), length = documents[id].tokens.size();
      score += std::log((count - df + 0.5) / (df + 0.5) + 1) * tf * 2.2 / ((length * 0.75 / average + 0.25) * 1.2 + tf);
    }
  }
  std::vector<SearchHit> hits;
  for (const auto& [id, score] : scores) hits.push_back({id, static_cast<float>(score)});
  std::ranges::stable_sort(hits, std::greater(), [](const auto& hit) { return std::lround(hit.score * 1e5F); });
  return hits;
}

void check_against(const Texts& texts, const FtsIndex& index) {
  CHECK(index.document_count() == texts.size());
  const auto having = [&](auto test) {
    std::string out;
    for (const auto& [id, text] : texts) {
      if (test(" " + text)) out += concat(out.empty() ? "" : " ", id);
    }
    return out;
  };
  const auto has = [](const std::string& text, std::string_view words) { return text.find(words) != text.npos; };
  CHECK(ids(index.match("fox")) == having([&](const auto& t) { return has(t, " fox "); }));
  CHECK(ids(index.match("東京 café")) == having([&](const auto& t) { return has(t, " 東京 ") && has(t, " café "); }));
  CHECK(ids(index.match("\"red fox\"")) ==
        having([&](const auto& t) { return has(t, " red fox ") || has(t, " red a fox ") || has(t, " red a a fox "); }));
  CHECK(ids(index.match("red -den OR hare")) ==
        having([&](const auto& t) { return (has(t, " red ") && !has(t, " den ")) || has(t, " hare "); }));
  for (const std::vector<std::string>& words : {std::vector<std::string>{"fox"}, {"den", "red"}}) {
    const std::vector<SearchHit> expected = best_by_definition(texts, words);
    const std::vector<SearchHit> found = must(index.search_bm25(join(words, " "), 100));
    REQUIRE(found.size() == expected.size());
    for (size_t i = 0; i < found.size(); ++i) {
      CHECK(found[i].score == doctest::Approx(expected[i].score).epsilon(1e-5));
    }
  }
}

TEST_CASE("an index agrees with its texts through changes, branches and compactions") {
  std::mt19937 random;
  Texts texts;
  FtsIndex index;
  for (int round = 0; round < 40; ++round) {
    const Texts before = texts;
    const std::string changes = random_changes(random, random() % 30, texts);
    const FtsIndex next = must(index.with_changes(as_bytes(changes)));
    check_against(before, index);
    check_against(texts, next);

    // A transaction may go back to any version of its own.
    std::vector<std::pair<Texts, FtsIndex>> versions = {{texts, next.branch()}};
    for (int step = 0; step < 5; ++step) {
      auto [own_texts, own_index] = versions[random() % versions.size()];
      const std::string own_changes = random_changes(random, 5, own_texts);
      versions.emplace_back(own_texts, must(own_index.with_changes(as_bytes(own_changes))));
    }
    for (const auto& [own_texts, own_index] : versions) check_against(own_texts, own_index);
    index = next;
    if (random() % 4 != 0) continue;
    index = FtsIndex(
        must(FtsSnapshot::open(must(write_to_buffer([&](ByteSink sink) { return next.write_snapshot(sink); })))));
    check_against(texts, index);
  }
  // What is exported is the same again.
  check_against(texts, must(FtsIndex().with_changes(as_bytes(must(index.export_documents(0))))));
}

TEST_CASE("similar words are found, the nearest first") {
  const FtsIndex index = build({{1, "hello"}, {2, "help"}, {3, "halo"}, {4, "hellos"}, {5, "x1"}, {6, "hello den"}});
  const auto fuzzy = [&](std::string_view query, uint64_t results, uint64_t candidates = 20) {
    return ids(index.fuzzy_search(query, results, {.max_candidates = candidates}));
  };
  CHECK(fuzzy("helo", 1) == "1 2 3 6");
  CHECK(fuzzy("helo", 5) == "1 2 3 4 6");
  CHECK(fuzzy("helo", 1, 0) == "1 6");
  CHECK(fuzzy("hello", 2) == "1 6");
  CHECK(fuzzy("helo -den", 1) == "1 2 3");
  CHECK(fuzzy("helo dxn", 1) == "6");
  CHECK(fuzzy("mouse", 1) == "");

  const std::string many(70, 'a');
  const FtsIndex of_long_words =
      build({{1, many + "bcd"}, {2, "b" + many}, {3, many + "b"}, {4, std::string(75, 'a')}});
  const auto like = [&](const std::string& word, uint64_t most) {
    return ids(of_long_words.fuzzy_search(word, 10, {.max_distance = most}));
  };
  CHECK(like(many + "bc", 2) == "1 3");
  CHECK(like(many + "bc", 3) == "1 2 3");
  CHECK(like(many + "xbcd", 5) == "1 2 3 4");
}

TEST_CASE("a damaged file or log gives an error or an answer, never a crash") {
  const FtsIndex index = build({{1, "red fox"}, {2, "fox den 東京"}, {3, "café"}, {uint64_t{1} << 40, "red"}});
  const BufferPtr file = must(write_to_buffer([&](ByteSink sink) { return index.write_snapshot(sink); }));
  const auto search = [](BufferPtr bytes, bool lazy) {
    const Result<FtsSnapshotPtr> snapshot = FtsSnapshot::open(std::move(bytes), {.lazy_load = lazy});
    if (!snapshot) return false;
    const FtsIndex damaged(*snapshot);
    for (const std::string_view query : {"red", "fox -den", "\"red fox\"", "東京", "café OR fox"}) {
      (void)damaged.match(query);
      (void)damaged.search_bm25(query, 3);
      (void)damaged.fuzzy_search(query, 9, {});
    }
    (void)damaged.term_count();
    (void)damaged.export_documents(2);
    (void)write_to_buffer([&](ByteSink sink) { return damaged.write_snapshot(sink); });
    return true;
  };
  CHECK(search(file, false));
  for (int64_t i = 0; i < file->size(); ++i) {
    CHECK_FALSE(search(arrow::SliceBuffer(file, 0, i), false));
    search(arrow::SliceBuffer(file, 0, i), true);
    for (const uint8_t bits : {0x01, 0x80, 0xFF}) {
      std::string bytes(as_text({file->data(), static_cast<size_t>(file->size())}));
      bytes[i] = static_cast<char>(bytes[i] ^ bits);
      const BufferPtr damaged = arrow::Buffer::FromString(bytes);
      CHECK_FALSE(search(damaged, false));
      search(damaged, true);
    }
  }

  const std::string log = must(index.export_documents(0));
  CHECK(intact_length(as_bytes(log)) == log.size());
  for (size_t i = 0; i < log.size(); ++i) {
    std::string damaged = log;
    damaged[i] = static_cast<char>(damaged[i] ^ 1);
    CHECK_FALSE(FtsIndex().with_changes(as_bytes(damaged)));
    CHECK(intact_length(as_bytes(damaged)) <= i);
    CHECK(intact_length(as_bytes(damaged).first(i)) <= i);
  }
}

}  // namespace
}  // namespace corvane
