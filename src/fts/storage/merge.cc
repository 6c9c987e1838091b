#include "fts/storage/merge.h"

#include <numeric>

#include "base/parallel.h"
#include "data/keys/row_keys.h"
#include "fts/analyzer/fts_error.h"

namespace corvane {
namespace {

constexpr uint32_t kBaseBatch = UINT32_MAX;

struct DocumentRef {
  uint64_t id;
  uint32_t batch;  // `kBaseBatch` for one of the older file
  uint32_t document;
};

// The documents of each term of one batch, ascending: those of term t end at `ends[t]`.
struct BatchPostings {
  Vector<uint64_t> ends;
  RawVector<uint32_t> documents;

  explicit BatchPostings(const DocumentBatch& batch) : ends(batch.terms.size() + 1) {
    // `ends` first counts, then says where the next document of each term goes.
    for_each_term(batch, [&](uint32_t, uint32_t term) { ++ends[term + 1]; });
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    documents.resize(ends.back());
    for_each_term(batch, [&](uint32_t document, uint32_t term) { documents[ends[term]++] = document; });
  }

  std::span<const uint32_t> of(uint32_t term) const {
    const uint64_t begin = term == 0 ? 0 : ends[term - 1];
    return {documents.data() + begin, ends[term] - begin};
  }

 private:
  // Calls `visit` once for each document and distinct term of it.
  static void for_each_term(const DocumentBatch& batch, auto visit) {
    Vector<uint32_t> last_document(batch.terms.size(), UINT32_MAX);
    const auto see = [&](uint32_t document, uint32_t term) {
      if (std::exchange(last_document[term], document) != document) visit(document, term);
    };
    auto ngram = batch.ngrams.begin();
    for (size_t document = 0; document < batch.size(); ++document) {
      for (const uint32_t token : batch.tokens_of(document)) {
        if (token != 0) see(document, token - 1);
      }
      for (; ngram != batch.ngrams.end() && ngram->document == document; ++ngram) see(document, ngram->term);
    }
  }
};

// The distinct terms of all batches, numbered from 0 batch by batch.
class TermNumbers {
 public:
  static Result<TermNumbers> of(std::span<const DocumentBatch> batches,
                                std::span<const std::unique_ptr<BatchPostings>> postings) {
    std::vector<arrow::ArrayVector> columns(batches.size());
    TRY(parallel_for(batches.size(), [&](size_t i) -> Status {
      columns[i] = {TRY(batches[i].terms.to_array(batches[i].term_order))};
      return {};
    }));
    RowKeys keys({arrow::utf8()});
    const std::vector<KeyBatch> numbered = TRY(keys.insert_all(columns));

    TermNumbers numbers;
    numbers.holder_ends_.resize(keys.size() + 1);
    numbers.of_batch_.resize(batches.size());
    for (size_t i = 0; i < batches.size(); ++i) {
      for (const uint32_t row : numbered[i].first_rows) {
        numbers.texts_.push_back(batches[i].terms[batches[i].term_order[row]]);
      }
      for (const uint32_t number : numbered[i].numbers) ++numbers.holder_ends_[number + 1];
    }
    std::partial_sum(numbers.holder_ends_.begin(), numbers.holder_ends_.end(), numbers.holder_ends_.begin());
    numbers.holders_.resize(numbers.holder_ends_.back());
    for (uint32_t i = 0; i < batches.size(); ++i) {
      numbers.of_batch_[i].resize(batches[i].terms.size());
      for (size_t row = 0; row < numbered[i].numbers.size(); ++row) {
        const uint32_t number = numbered[i].numbers[row], term = batches[i].term_order[row];
        numbers.of_batch_[i][term] = number;
        numbers.holders_[numbers.holder_ends_[number]++] = {postings[i]->of(term), i};
      }
    }
    return numbers;
  }

  // A batch with the term, and its documents that have it.
  struct Holder {
    std::span<const uint32_t> documents;
    uint32_t batch;
  };

  size_t size() const { return texts_.size(); }
  std::string_view text(uint32_t number) const { return texts_[number]; }
  uint32_t number(uint32_t batch, uint32_t term) const { return of_batch_[batch][term]; }
  // By ascending batch.
  std::span<const Holder> holders(uint32_t number) const {
    const uint64_t begin = number == 0 ? 0 : holder_ends_[number - 1];
    return {holders_.data() + begin, holder_ends_[number] - begin};
  }

 private:
  Vector<std::string_view> texts_;
  std::vector<RawVector<uint32_t>> of_batch_;
  Vector<uint64_t> holder_ends_;
  RawVector<Holder> holders_;
};

// The numbers from 0 to `count` in the order that `less` gives.
Result<RawVector<uint32_t>> sorted_numbers(size_t count, auto less) {
  constexpr size_t kGrain = crossover(1 << 14);
  RawVector<uint32_t> numbers(count);
  std::iota(numbers.begin(), numbers.end(), 0);
  const auto at = [&](size_t index) { return numbers.begin() + static_cast<ptrdiff_t>(std::min(index, count)); };
  TRY(parallel_ranges(count, kGrain, [&](size_t begin, size_t end) -> Status {
    std::sort(at(begin), at(end), less);
    return {};
  }));
  for (size_t width = kGrain; width < count; width *= 2) {
    TRY(parallel_ranges(count, 2 * width, [&](size_t begin, size_t end) -> Status {
      std::inplace_merge(at(begin), at(begin + width), at(end), less);
      return {};
    }));
  }
  return numbers;
}

class Merge {
 public:
  Merge(const FtsSnapshot* base, const SharedBitmap& hidden, std::span<const DocumentBatch> batches)
      : base_(base), hidden_(hidden), batches_(batches) {}

  Status write(ByteSink sink) {
    TRY(order_documents());
    std::vector<std::unique_ptr<BatchPostings>> postings(batches_.size());
    TRY(parallel_for(batches_.size(), [&](size_t i) -> Status {
      postings[i] = std::make_unique<BatchPostings>(batches_[i]);
      return {};
    }));
    terms_ = TRY(TermNumbers::of(batches_, postings));
    TRY(give_term_ids());
    std::vector<TermRange> ranges = TRY(merge_terms());
    postings.clear();

    DocumentIds ids(documents_.size());
    std::ranges::transform(documents_, ids.begin(), &DocumentRef::id);
    constexpr size_t kDocumentsInPart = crossover(1 << 14);
    const auto fill = [&](size_t part, ByteWriter& out) -> Status {
      const size_t begin = part * kDocumentsInPart;
      write_tokens(std::span(documents_).subspan(begin, std::min(kDocumentsInPart, documents_.size() - begin)), out);
      return {};
    };
    const size_t parts = (documents_.size() + kDocumentsInPart - 1) / kDocumentsInPart;
    return write_snapshot(ranges, ids, {.bytes = token_bytes_, .parts = parts, .fill = fill}, sink);
  }

 private:
  bool is_hidden(uint32_t position) const { return !hidden_.empty() && hidden_.contains(position); }

  Status order_documents() {
    const auto add = [&](uint64_t id, uint32_t batch, size_t document, size_t tokens) {
      documents_.push_back({id, batch, static_cast<uint32_t>(document)});
      token_bytes_ += 12 + 4 * tokens;
    };
    for (size_t i = 0; base_ && i < base_->documents().size(); ++i) {
      if (!is_hidden(i)) add(base_->documents().id(i), kBaseBatch, i, base_->documents().tokens(i).size());
    }
    for (size_t batch = 0; batch < batches_.size(); ++batch) {
      const DocumentBatch& from = batches_[batch];
      for (size_t i = 0; i < from.size(); ++i) add(from.ids[i], batch, i, from.tokens_of(i).size());
    }
    if (!std::ranges::is_sorted(documents_, {}, &DocumentRef::id)) {
      std::ranges::sort(documents_, {}, &DocumentRef::id);
    }
    const auto twice = std::ranges::adjacent_find(documents_, {}, &DocumentRef::id);
    if (twice != documents_.end()) return unusable_text("document ", twice->id, " comes twice");
    return {};
  }

  Status give_term_ids() {
    term_ids_.resize(terms_.size());
    uint32_t last_id = 0;
    if (base_) {
      const MappedTermDirectory& known = base_->terms();
      for (size_t i = 0; i < known.size(); ++i) last_id = std::max(last_id, TRY(known.entry(i)).term_id);
      constexpr size_t kGrain = crossover(1 << 12);
      TRY(parallel_ranges(terms_.size(), kGrain, [&](size_t begin, size_t end) -> Status {
        for (size_t number = begin; number < end; ++number) {
          const std::optional<size_t> index = known.lookup(terms_.text(number));
          term_ids_[number] = index ? TRY(known.entry(*index)).term_id : 0;
        }
        return {};
      }));
    }
    for (uint32_t& id : term_ids_) {
      if (id != 0) continue;
      if (last_id == UINT32_MAX) return damaged_index("no term id is left");
      id = ++last_id;
    }
    return {};
  }

  // Both files' terms in order, cut into ranges that are made in parallel.
  Result<std::vector<TermRange>> merge_terms() const {
    constexpr size_t kTermsInRange = crossover(1 << 12);
    constexpr size_t kAhead = 4;
    const RawVector<uint32_t> sorted =
        TRY(sorted_numbers(terms_.size(), [&](uint32_t a, uint32_t b) { return terms_.text(a) < terms_.text(b); }));
    const size_t known = base_ ? base_->terms().size() : 0;
    const bool cut_new = sorted.size() > known;
    const size_t ranges = (std::max(sorted.size(), known) + kTermsInRange - 1) / kTermsInRange;
    // Where the range begins among the older file's terms, and among the new ones.
    const auto cut = [&](size_t range) -> std::pair<size_t, size_t> {
      if (range == 0) return {0, 0};
      if (range == ranges) return {known, sorted.size()};
      const size_t at = range * kTermsInRange;
      if (!cut_new) {
        const auto text = [&](uint32_t number) { return terms_.text(number); };
        return {at, std::ranges::lower_bound(sorted, base_->terms().term(at), {}, text) - sorted.begin()};
      }
      return {base_ ? base_->terms().lower_bound(terms_.text(sorted[at])) : 0, at};
    };

    std::vector<TermRange> merged(ranges);
    TRY(parallel_for(ranges, [&](size_t range) -> Status {
      auto [old, fresh] = cut(range);
      const auto [old_end, fresh_end] = cut(range + 1);
      merged[range].expect(old_end - old + fresh_end - fresh);
      DocumentIds ids;
      while (old < old_end || fresh < fresh_end) {
        const int order = old == old_end       ? 1
                          : fresh == fresh_end ? -1
                                               : base_->terms().term(old).compare(terms_.text(sorted[fresh]));
        ids.clear();
        if (order <= 0) {
          const MappedTermDirectory::Entry entry = TRY(base_->terms().entry(old++));
          if (order < 0 && hidden_.empty()) {
            merged[range].add(entry);
            continue;
          }
          TRY(add_base_documents(entry, ids));
          if (order < 0) {
            merged[range].add(entry.term, entry.term_id, ids);
            continue;
          }
        }
        // In the order of their texts the terms lie all over the memory.
        if (fresh + 2 * kAhead < fresh_end) __builtin_prefetch(terms_.holders(sorted[fresh + 2 * kAhead]).data());
        if (fresh + kAhead < fresh_end) {
          for (const auto& holder : terms_.holders(sorted[fresh + kAhead])) __builtin_prefetch(holder.documents.data());
        }
        const uint32_t number = sorted[fresh++];
        for (const auto& [documents, batch] : terms_.holders(number)) {
          for (const uint32_t document : documents) ids.push_back(batches_[batch].ids[document]);
        }
        if (!std::ranges::is_sorted(ids)) std::ranges::sort(ids);
        merged[range].add(terms_.text(number), term_ids_[number], ids);
      }
      return {};
    }));
    return merged;
  }

  Status add_base_documents(const MappedTermDirectory::Entry& entry, DocumentIds& out) const {
    const TokenStore& documents = base_->documents();
    for (const uint64_t id : TRY(MappedTermDirectory::read_postings(entry, documents.size()))) {
      const std::optional<uint32_t> position = documents.find(id);
      if (position && !is_hidden(*position)) out.push_back(id);
    }
    return {};
  }

  void write_tokens(std::span<const DocumentRef> documents, ByteWriter& out) const {
    for (const DocumentRef& document : documents) {
      if (document.batch == kBaseBatch) {
        out.bytes(base_->documents().records(document.document, document.document + 1));
        continue;
      }
      const std::span<const uint32_t> tokens = batches_[document.batch].tokens_of(document.document);
      out.write<uint64_t>(document.id);
      out.write<uint32_t>(static_cast<uint32_t>(tokens.size()));
      uint8_t* place = out.extend(tokens.size_bytes());
      for (const uint32_t token : tokens) {
        const uint32_t id = token == 0 ? 0 : term_ids_[terms_.number(document.batch, token - 1)];
        std::memcpy(place, &id, sizeof id);
        place += sizeof id;
      }
    }
  }

  const FtsSnapshot* base_;
  const SharedBitmap& hidden_;
  std::span<const DocumentBatch> batches_;
  Vector<DocumentRef> documents_;  // ascending by id
  uint64_t token_bytes_ = 0;
  TermNumbers terms_;
  Vector<uint32_t> term_ids_;  // by number
};

}  // namespace

Status write_merged(const FtsSnapshot* base, const SharedBitmap& hidden, std::span<const DocumentBatch> batches,
                    ByteSink sink) {
  return Merge(base, hidden, batches).write(sink);
}

}  // namespace corvane
