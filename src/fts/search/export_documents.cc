// Documents of an index as records of a log, for a rebuild that has no rows to make them from.
#include <numeric>

#include "base/parallel.h"
#include "fts/search/index_version.h"

namespace corvane {
namespace {

// The documents of a file from position `first` on, without those in `hidden`.
Result<DocumentBatch> documents_from(const FtsSnapshot& snapshot, const SharedBitmap& hidden, size_t first) {
  const TokenStore& stored = snapshot.documents();
  DocumentBatch batch;
  std::unordered_map<uint32_t, uint32_t> numbers;  // by term id
  for (size_t i = 0; first < stored.size() && i < snapshot.terms().size(); ++i) {
    const MappedTermDirectory::Entry entry = TRY(snapshot.terms().entry(i));
    const DocumentIds ids = TRY(MappedTermDirectory::read_postings(entry, stored.size()));
    for (auto id = std::ranges::lower_bound(ids, stored.id(first)); id != ids.end(); ++id) {
      const std::optional<uint32_t> position = stored.find(*id);
      if (!position || hidden.contains(*position)) continue;
      const uint32_t number = batch.terms.intern(entry.term);
      numbers[entry.term_id] = number;
      batch.ngrams.push_back({*position, number});
    }
  }
  std::ranges::stable_sort(batch.ngrams, {}, &DocumentBatch::Ngram::document);

  auto ngram = batch.ngrams.begin();
  for (size_t position = first; position < stored.size(); ++position) {
    if (hidden.contains(position)) continue;
    for (; ngram != batch.ngrams.end() && ngram->document == position; ++ngram) ngram->document = batch.size();
    const TokenSpan tokens = stored.tokens(position);
    for (size_t i = 0; i < tokens.size(); ++i) {
      const auto number = numbers.find(tokens[i]);
      batch.tokens.push_back(number == numbers.end() ? 0 : number->second + 1);
    }
    batch.ids.push_back(stored.id(position));
    batch.token_ends.push_back(batch.tokens.size());
  }
  return batch;
}

Status append_records(const DocumentBatch& batch, uint64_t first_id, FtsWalWriter& log) {
  auto ngram = batch.ngrams.begin();
  for (size_t document = 0; document < batch.size(); ++document) {
    std::vector<std::pair<std::string_view, uint32_t>> terms;
    const auto add = [&](uint32_t term) { terms.emplace_back(batch.terms[term], term); };
    for (const uint32_t token : batch.tokens_of(document)) {
      if (token != 0) add(token - 1);
    }
    for (; ngram != batch.ngrams.end() && ngram->document == document; ++ngram) add(ngram->term);
    if (batch.ids[document] < first_id) continue;
    std::ranges::sort(terms);
    terms.erase(std::unique(terms.begin(), terms.end()), terms.end());

    AnalyzedDocument analyzed;
    for (const auto& [text, term] : terms) analyzed.terms.emplace_back(text);
    for (const uint32_t token : batch.tokens_of(document)) {
      const auto place = [&] { return std::ranges::lower_bound(analyzed.terms, batch.terms[token - 1]); };
      analyzed.tokens.push_back(token == 0 ? 0 : place() - analyzed.terms.begin() + 1);
    }
    TRY(log.upsert(batch.ids[document], analyzed));
  }
  return {};
}

}  // namespace

Result<std::string> FtsIndex::export_documents(uint64_t first_id) const {
  const size_t first = version_->snapshot->documents().lower_bound(first_id);
  FtsWalWriter log;
  TRY(append_records(TRY(documents_from(*version_->snapshot, version_->hidden, first)), first_id, log));
  for (const Version::Changes& changes : version_->changes) {
    const ChangeLayer::Reader reader(*changes.layer, changes.records);
    TRY(append_records(reader.live_documents(changes.hidden), first_id, log));
  }
  return std::string(as_text(log.view()));
}

}  // namespace corvane
