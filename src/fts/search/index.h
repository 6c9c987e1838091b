// A text index as it stood at one moment: a snapshot file, the log since, and perhaps the changes of a transaction.
// A document counts in the last of these layers that knows its id.
//
//   FtsIndex index(snapshot);                                 // t.cfts
//   index = TRY(index.with_changes(log));                     // t.cfts.wal, as far as the state file says
//   TRY(index.match("red fox -den")).contains(7);
//
// A value is immutable and cheap to copy, and any number of threads may search it. `with_changes` shares all that is
// there: one more document costs microseconds, however large the index is.
#pragma once

#include "fts/search/query.h"
#include "fts/search/search_result.h"
#include "fts/storage/snapshot.h"
#include "fts/storage/snapshot_writer.h"

namespace corvane {

struct FuzzySettings {
  double threshold = 0.7;        // least similarity in the first attempt, from 0 to 1
  uint64_t max_distance = 2;     // insertions, deletions and replacements of characters
  uint64_t max_candidates = 20;  // words taken for each word of the query
};

class FtsIndex {
 public:
  struct Version;  // `index_version.h`

  FtsIndex();  // without documents
  explicit FtsIndex(FtsSnapshotPtr snapshot);

  // This index after the changes of `records`, whole records of a log (`FtsWalWriter`). Anything else is `InvalidData`,
  // and gives no index. This value stays as it is and can still be searched.
  // Cheap when `this` is the newest version of its line; else the changes become a layer of their own.
  Result<FtsIndex> with_changes(Bytes records) const;
  // The same index, but changes to it form a line of their own. A transaction calls this before its first change. It may
  // go back to any version of that line, from which changes are as cheap as from the newest.
  FtsIndex branch() const;
  // Whether this comes of `other.branch()`.
  bool is_branch_of(const FtsIndex& other) const;
  // Whether so many changes of the branch were replaced or rolled back that another branch is better.
  bool is_overgrown() const;

  uint64_t document_count() const;
  // Distinct terms that at least one document has. May read all postings.
  Result<uint64_t> term_count() const;
  // How many distinct terms of `texts` the index knows.
  Result<uint64_t> count_known_terms(std::span<const std::string> texts) const;

  // A bad query is `InvalidInput`. Other errors come from a damaged file that was opened lazily.

  // MATCH. `query.h` has the language. Ids ascend, here and below.
  Result<DocumentIds> match(std::string_view query) const;
  // FUZZY_MATCH: the matches, and if they are fewer than `min_results`, those with words like the wanted ones.
  Result<DocumentIds> fuzzy_search(std::string_view query, uint64_t min_results, const FuzzySettings& settings) const;
  // FTS_SCORE of a query that a MATCH of its SELECT has: every document of that MATCH, by the wanted words it holds.
  Result<DocumentScores> match_scores(std::string_view query) const;

  // `search_bm25` and `all_scores` know no operators: a document must have all the words, or the phrase.

  // search_text: the best `limit` documents, equal scores by id.
  Result<std::vector<SearchHit>> search_bm25(std::string_view query, uint64_t limit) const;
  // FTS_SCORE of any other query: every document.
  Result<DocumentScores> all_scores(std::string_view query) const;

  // Compaction: writes a snapshot file with all documents of this index. Holds no lock while it writes.
  Status write_snapshot(ByteSink sink) const;
  // The documents with an id of at least `first_id`, as records of a log.
  Result<std::string> export_documents(uint64_t first_id) const;

 private:
  explicit FtsIndex(std::shared_ptr<const Version> version) : version_(std::move(version)) {}

  std::shared_ptr<const Version> version_;
};

}  // namespace corvane
