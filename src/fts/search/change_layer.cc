#include "fts/search/change_layer.h"

#include "fts/analyzer/analyzer.h"

namespace corvane {

uint32_t ChangeLayer::find(uint64_t id, size_t records, const SharedBitmap& hidden) const {
  const auto latest = latest_.find(id);
  uint32_t record = latest == latest_.end() ? kNone : latest->second;
  while (record != kNone && (record >= records || hidden.contains(record))) record = previous_[record];
  return record;
}

std::vector<uint32_t> ChangeLayer::Reader::term_ids(std::string_view word) const {
  std::vector<uint32_t> ids;
  if (const std::optional<uint32_t> own = layer_.documents_.terms.find(word)) ids.push_back(*own + 1);
  const auto [begin, end] = layer_.terms_around_.equal_range(std::string(word));
  for (auto around = begin; around != end; ++around) ids.push_back(around->second + 1);
  return ids;
}

Result<PostingsPtr> ChangeLayer::Reader::postings(std::string_view word, bool) const {
  std::vector<Postings> terms;
  for (const uint32_t id : term_ids(word)) terms.push_back(postings_of(id));
  return std::make_shared<Postings>(merged_postings(std::move(terms)));
}

Result<Postings> ChangeLayer::Reader::term_postings(std::string_view term) const {
  const std::optional<uint32_t> number = layer_.documents_.terms.find(term);
  return number ? postings_of(*number + 1) : Postings();
}

Postings ChangeLayer::Reader::postings_of(uint32_t term_id) const {
  Postings postings = {.term_id = term_id};
  for (uint32_t at = layer_.last_occurrences_[term_id - 1]; at != kNone; at = layer_.occurrences_[at].previous) {
    const Occurrence& occurrence = layer_.occurrences_[at];
    if (occurrence.record >= records_) continue;
    postings.documents.push_back(occurrence.record);
    postings.frequencies.push_back(static_cast<float>(occurrence.frequency));
  }
  std::ranges::reverse(postings.documents);
  std::ranges::reverse(postings.frequencies);
  return postings;
}

void ChangeLayer::Reader::for_each_term(FunctionRef<void(std::string_view)> visit) const {
  for (uint32_t term = 0; term < layer_.documents_.terms.size(); ++term) visit(layer_.documents_.terms[term]);
}

DocumentBatch ChangeLayer::Reader::live_documents(const SharedBitmap& hidden) const {
  const DocumentBatch& all = layer_.documents_;
  DocumentBatch live = {.terms = all.terms, .term_order = all.term_order};
  auto ngram = all.ngrams.begin();
  for (uint32_t record = 0; record < records_; ++record) {
    while (ngram != all.ngrams.end() && ngram->document < record) ++ngram;
    if (is_removal(record) || hidden.contains(record)) continue;
    for (; ngram != all.ngrams.end() && ngram->document == record; ++ngram) {
      live.ngrams.push_back({static_cast<uint32_t>(live.size()), ngram->term});
    }
    const std::span<const uint32_t> tokens = all.tokens_of(record);
    live.tokens.insert(live.tokens.end(), tokens.begin(), tokens.end());
    live.token_ends.push_back(live.tokens.size());
    live.ids.push_back(all.ids[record]);
  }
  return live;
}

bool ChangeLayer::Writer::has_room_for(const FtsWalRecord& record) const {
  uint64_t text_bytes = layer_.documents_.terms.text_bytes();
  for (const std::string_view term : record.terms) text_bytes += term.size();
  return text_bytes <= INT32_MAX && size() < kNone && layer_.occurrences_.size() + record.terms.size() < kNone;
}

void ChangeLayer::Writer::append(const FtsWalRecord& record) {
  DocumentBatch& documents = layer_.documents_;
  const auto number = static_cast<uint32_t>(documents.size());
  std::vector<uint32_t> terms, frequencies(record.terms.size());
  for (const std::string_view text : record.terms) {
    terms.push_back(documents.terms.intern(text));
    if (documents.terms.size() == layer_.last_occurrences_.size()) continue;
    documents.term_order.push_back(terms.back());
    layer_.last_occurrences_.push_back(kNone);
    for_each_inner_word(text, [&](std::string_view word) { layer_.terms_around_.emplace(word, terms.back()); });
  }
  uint32_t length = 0;
  for (size_t i = 0; i < record.tokens.size(); ++i) {
    const uint32_t token = record.tokens[i];
    const bool is_term = token > 0 && token <= terms.size();
    documents.tokens.push_back(is_term ? terms[token - 1] + 1 : 0);
    if (!is_term) continue;
    ++frequencies[token - 1];
    ++length;
  }
  for (size_t i = 0; i < terms.size(); ++i) {
    if (frequencies[i] == 0) documents.ngrams.push_back({number, terms[i]});
    const auto occurrence = static_cast<uint32_t>(layer_.occurrences_.size());
    layer_.occurrences_.push_back({number, frequencies[i], layer_.last_occurrences_[terms[i]]});
    layer_.last_occurrences_[terms[i]] = occurrence;
  }
  documents.ids.push_back(record.id);
  documents.token_ends.push_back(documents.tokens.size());
  layer_.removed_.push_back(record.removed);
  layer_.lengths_.push_back(length);
  const auto [latest, is_first] = layer_.latest_.try_emplace(record.id, number);
  layer_.previous_.push_back(is_first ? kNone : std::exchange(latest->second, number));
}

}  // namespace corvane
