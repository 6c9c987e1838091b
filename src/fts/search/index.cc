#include "fts/search/index.h"

#include <unordered_set>

#include "base/parallel.h"
#include "fts/analyzer/analyzer.h"
#include "fts/search/fuzzy.h"
#include "fts/search/index_version.h"
#include "fts/search/matching.h"
#include "fts/search/ranking.h"
#include "fts/storage/merge.h"

namespace corvane {
namespace {

bool has_visible(const Postings& postings, const SharedBitmap& hidden) {
  return !std::ranges::all_of(postings.documents, [&](uint32_t found) { return hidden.contains(found); });
}

FtsSnapshotPtr empty_snapshot() {
  static const FtsSnapshotPtr snapshot = [] {
    const auto write = [](ByteSink sink) { return write_merged(nullptr, {}, {}, sink); };
    return FtsSnapshot::open(write_to_buffer(write).value()).value();
  }();
  return snapshot;
}

// Whether a document has `word`, also within a term.
Result<bool> has_word(const FtsIndex::Version& index, std::string_view word) {
  for (size_t layer = 0; layer < index.layer_count(); ++layer) {
    const PostingsPtr postings = TRY(index.read(layer)->postings(word, false));
    if (has_visible(*postings, index.hidden_in(layer))) return true;
  }
  return false;
}

Result<bool> has_term(const FtsIndex::Version& index, std::string_view term) {
  for (size_t layer = 0; layer < index.layer_count(); ++layer) {
    const Postings postings = TRY(index.read(layer)->term_postings(term));
    if (has_visible(postings, index.hidden_in(layer))) return true;
  }
  return false;
}

// The documents that match a query, by layer.
class Matches {
 public:
  static Result<Matches> of(const FtsIndex::Version& index, const FtsQuery& query) {
    Matches matches(index);
    for (size_t layer = 0; layer < index.layer_count(); ++layer) {
      matches.layers_.push_back(TRY(evaluate_query(*index.read(layer), index.hidden_in(layer), query)));
    }
    return matches;
  }

  size_t size() const {
    size_t size = 0;
    for (const DocumentNumbersPtr& documents : layers_) size += documents->size();
    return size;
  }

  DocumentIds ids() const {
    DocumentIds ids(size());
    uint64_t* next = ids.data();
    for (size_t layer = 0; layer < layers_.size(); ++layer) {
      index_->read(layer)->copy_ids(*layers_[layer], next);
      next += layers_[layer]->size();
    }
    if (!std::ranges::is_sorted(ids)) std::ranges::sort(ids);
    return ids;
  }

  // Calls `take` with the documents of a layer in parts, in parallel where the layer allows it, and with their scores.
  // `first` counts the matches before them.
  Status score(
      const Ranking& ranking,
      FunctionRef<void(const LayerReader&, size_t first, std::span<const uint32_t>, const float*)> take) const {
    size_t first = 0;
    for (size_t layer = 0; layer < layers_.size(); ++layer) {
      const std::span<const uint32_t> documents = *layers_[layer];
      if (documents.empty()) continue;
      const std::unique_ptr<LayerReader> reader = index_->read(layer);
      const size_t grain = reader->is_snapshot() ? kDocumentsInPart : documents.size();
      TRY(parallel_ranges(documents.size(), grain, [&](size_t begin, size_t end) -> Status {
        RawVector<float> scores(end - begin);
        ranking.score(layer, reader->lengths(), documents, begin, scores);
        take(*reader, first + begin, documents.subspan(begin, end - begin), scores.data());
        return {};
      }));
      first += documents.size();
    }
    return {};
  }

 private:
  static constexpr size_t kDocumentsInPart = crossover(1 << 16);  // 100 µs; a thread takes some to wake

  explicit Matches(const FtsIndex::Version& index) : index_(&index) {}

  const FtsIndex::Version* index_;
  std::vector<DocumentNumbersPtr> layers_;
};

constexpr bool ranks_before(const SearchHit& a, const SearchHit& b) {
  return a.score != b.score ? a.score > b.score : a.id < b.id;
}

// The best `limit` of many hits.
class BestHits {
 public:
  explicit BestHits(size_t limit) : limit_(limit) {}

  // Whether a hit with this score can be one of the best. Where ids ascend, one that equals the last of them cannot.
  bool may_rank(float score, bool ids_ascend) const {
    return score > least_score_ || (score == least_score_ && !ids_ascend);
  }

  void add(const SearchHit& hit) {
    hits_.push_back(hit);
    if (hits_.size() >= 2 * limit_ + kSlack) cut();
  }

  std::vector<SearchHit> finish() && {
    cut();
    std::ranges::sort(hits_, ranks_before);
    return std::move(hits_);
  }

 private:
  static constexpr size_t kSlack = 256;

  void cut() {
    if (hits_.size() <= limit_) return;
    std::ranges::nth_element(hits_, hits_.begin() + static_cast<ptrdiff_t>(limit_) - 1, ranks_before);
    hits_.resize(limit_);
    least_score_ = hits_.back().score;
  }

  size_t limit_;
  float least_score_ = -1;
  std::vector<SearchHit> hits_;
};

Result<DocumentScores> scores_of(const FtsIndex::Version& index, const FtsQuery& query) {
  const Ranking ranking = TRY(Ranking::of(index, query.scored_terms));
  const Matches matches = TRY(Matches::of(index, query));
  DocumentScores found = {.ids = DocumentIds(matches.size()), .scores = Vector<float>(matches.size())};
  TRY(matches.score(
      ranking, [&](const LayerReader& layer, size_t first, std::span<const uint32_t> documents, const float* scores) {
        layer.copy_ids(documents, found.ids.data() + first);
        std::copy_n(scores, documents.size(), found.scores.begin() + static_cast<ptrdiff_t>(first));
      }));
  if (std::ranges::is_sorted(found.ids)) return found;

  std::vector<SearchHit> hits(found.ids.size());
  for (size_t i = 0; i < hits.size(); ++i) hits[i] = {found.ids[i], found.scores[i]};
  std::ranges::sort(hits, {}, &SearchHit::id);
  for (size_t i = 0; i < hits.size(); ++i)
    std::tie(found.ids[i], found.scores[i]) = std::tie(hits[i].id, hits[i].score);
  return found;
}

}  // namespace

FtsIndex::FtsIndex() : FtsIndex(empty_snapshot()) {}

FtsIndex::FtsIndex(FtsSnapshotPtr snapshot) {
  const TokenStore& documents = snapshot->documents();
  const uint64_t count = documents.size(), tokens = documents.total_tokens();
  version_ = std::make_shared<Version>(
      Version{.snapshot = std::move(snapshot), .hidden = {}, .changes = {}, .documents = count, .tokens = tokens});
}

Result<FtsIndex> FtsIndex::with_changes(Bytes records) const {
  const auto next = std::make_shared<Version>(*version_);
  std::optional<ChangeLayer::Writer> writer;
  const auto begin_layer = [&] {
    writer.reset();
    next->add_layer();
    writer.emplace(*next->changes.back().layer);
  };
  if (next->changes.empty()) {
    begin_layer();
  } else {
    writer.emplace(*next->changes.back().layer);
    const bool has_others = writer->size() != next->changes.back().records;
    const bool is_own = next->changes.size() >= next->first_own_layer;
    if (has_others) is_own ? next->hide_others(*writer) : begin_layer();
  }
  TRY(read_fts_wal(records, [&](const FtsWalRecord& record) -> Status {
    if (!writer->has_room_for(record)) begin_layer();
    next->append(*writer, record);
    return {};
  }));
  return FtsIndex(std::shared_ptr<const Version>(next));
}

FtsIndex FtsIndex::branch() const {
  const auto next = std::make_shared<Version>(*version_);
  next->trunk = version_;
  next->first_own_layer = next->layer_count();
  next->add_layer();
  return FtsIndex(std::shared_ptr<const Version>(next));
}

bool FtsIndex::is_branch_of(const FtsIndex& other) const { return version_->trunk == other.version_; }

bool FtsIndex::is_overgrown() const {
  constexpr uint64_t kFewRecords = crossover(1024);
  uint64_t all = 0, live = 0;
  for (size_t layer = version_->first_own_layer; layer < version_->layer_count(); ++layer) {
    const Version::Changes& own = version_->changes[layer - 1];
    all += ChangeLayer::Reader(*own.layer, own.records).size();
    live += own.records - own.hidden.size();
  }
  return all - live > live / 2 + kFewRecords;
}

uint64_t FtsIndex::document_count() const { return version_->documents; }

Result<uint64_t> FtsIndex::term_count() const {
  const Version& index = *version_;
  const MappedTermDirectory& stored = index.snapshot->terms();
  uint64_t count = stored.size();
  if (!index.hidden.empty()) {
    std::atomic<uint64_t> alive = 0;
    constexpr size_t kGrain = crossover(1 << 10);
    TRY(parallel_ranges(stored.size(), kGrain, [&](size_t begin, size_t end) -> Status {
      uint64_t found = 0;
      for (size_t i = begin; i < end; ++i) found += TRY(has_term(index, stored.term(i)));
      alive += found;
      return {};
    }));
    count = alive;
  }
  std::unordered_set<std::string> added;
  for (size_t layer = 1; layer < index.layer_count(); ++layer) {
    index.read(layer)->for_each_term([&](std::string_view term) {
      if (!stored.lookup(term)) added.emplace(term);
    });
  }
  for (const std::string& term : added) count += TRY(has_term(index, term));
  return count;
}

Result<uint64_t> FtsIndex::count_known_terms(std::span<const std::string> texts) const {
  std::unordered_set<std::string> terms;
  for (const std::string& text : texts) {
    for (std::string& term : analyze_text(text).terms) terms.insert(std::move(term));
  }
  uint64_t count = 0;
  for (const std::string& term : terms) count += TRY(has_word(*version_, term));
  return count;
}

Result<DocumentIds> FtsIndex::match(std::string_view query) const {
  return TRY(Matches::of(*version_, TRY(parse_fts_query(query)))).ids();
}

Result<DocumentIds> FtsIndex::fuzzy_search(std::string_view text, uint64_t min_results,
                                           const FuzzySettings& settings) const {
  FtsQuery query = TRY(parse_fts_query(text));
  Matches matches = TRY(Matches::of(*version_, query));
  if (matches.size() >= min_results) return matches.ids();

  // The wanted words with those like them, the best first.
  struct Widened {
    std::vector<std::string>* words;
    std::vector<SimilarWord> similar;
  };
  std::vector<Widened> widened;
  for (FtsGroup& group : query.groups) {
    for (FtsClause& clause : group.wanted) {
      clause.phrases.clear();
      for (std::vector<std::string>& words : clause.terms) {
        auto similar = TRY(similar_words(*version_, words[0], settings.max_distance));
        widened.push_back({&words, std::move(similar)});
      }
    }
  }
  const uint64_t most = std::clamp<uint64_t>(settings.max_candidates, 1, 256);
  for (double threshold = settings.threshold;; threshold = std::max(threshold - 0.1, 0.0)) {
    for (Widened& term : widened) {
      term.words->clear();
      for (const SimilarWord& word : term.similar) {
        if (word.similarity < threshold || !TRY(has_word(*version_, word.text))) continue;
        term.words->push_back(word.text);
        if (term.words->size() == most) break;
      }
    }
    matches = TRY(Matches::of(*version_, query));
    if (matches.size() >= min_results || !(threshold > 0)) return matches.ids();
  }
}

Result<DocumentScores> FtsIndex::match_scores(std::string_view query) const {
  return scores_of(*version_, TRY(parse_fts_query(query)));
}

Result<DocumentScores> FtsIndex::all_scores(std::string_view query) const {
  return scores_of(*version_, parse_plain_query(query));
}

Result<std::vector<SearchHit>> FtsIndex::search_bm25(std::string_view text, uint64_t limit) const {
  if (limit == 0) return std::vector<SearchHit>();
  const FtsQuery query = parse_plain_query(text);
  const Ranking ranking = TRY(Ranking::of(*version_, query.scored_terms));
  const Matches matches = TRY(Matches::of(*version_, query));
  const size_t kept = std::min<uint64_t>(limit, matches.size());
  BestHits best(kept);
  std::mutex mutex;
  TRY(matches.score(ranking,
                    [&](const LayerReader& layer, size_t, std::span<const uint32_t> documents, const float* scores) {
                      BestHits of_part(kept);
                      for (size_t i = 0; i < documents.size(); ++i) {
                        if (of_part.may_rank(scores[i], layer.is_snapshot())) {
                          of_part.add({layer.id(documents[i]), scores[i]});
                        }
                      }
                      const std::vector<SearchHit> hits = std::move(of_part).finish();
                      const std::lock_guard lock(mutex);
                      for (const SearchHit& hit : hits) best.add(hit);
                    }));
  return std::move(best).finish();
}

Status FtsIndex::write_snapshot(ByteSink sink) const {
  std::vector<DocumentBatch> batches;
  for (const Version::Changes& changes : version_->changes) {
    batches.push_back(ChangeLayer::Reader(*changes.layer, changes.records).live_documents(changes.hidden));
  }
  return write_merged(version_->snapshot.get(), version_->hidden, batches, sink);
}

}  // namespace corvane
