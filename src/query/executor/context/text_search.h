// MATCH and FTS_SCORE: what they search, and what they find.
#pragma once

#include "data/predicates/column_predicate.h"
#include "fts/search/index.h"
#include "fts/search/search_result.h"
#include "query/executor/context/execution.h"
#include "storage/fts/fts_settings.h"

namespace corvane {

// The text searches of one SELECT, or of the WHERE of an UPDATE or DELETE. They refer to the first source after FROM,
// whose `_id` is the first column. Any thread of the statement may call it; every query runs once in a statement.
class TextSearch {
 public:
  // `snapshot` is null when the source is no table. `calls` is where FTS_SCORE() finds the MATCH that it scores.
  TextSearch(const Execution& execution, std::string source, TablePtr table, SnapshotPtr snapshot,
             std::variant<const SelectStatement*, const SqlExpr*> calls)
      : execution_(execution),
        source_(std::move(source)),
        table_(std::move(table)),
        snapshot_(std::move(snapshot)),
        calls_(calls) {}

  // The test of `_id` that MATCH stands for.
  Result<ColumnPredicate> match(const expr::FtsMatch& call) const;
  // The score of each row that has one.
  Result<std::shared_ptr<const DocumentScores>> scores(const expr::FtsScore& call) const;

 private:
  Result<FtsIndex> index() const;
  bool has_other_columns() const;
  bool may_have_renamed(const FtsSettings& settings) const;
  Result<std::optional<FtsIndex>> index_of(const SnapshotPtr& table, const FtsSettings& settings) const;
  Result<std::optional<FtsIndex>> visible_index(const FtsSettings& settings) const;
  void for_each_call(FunctionRef<void(const SqlExpr&)> visit) const;
  std::vector<std::string> matched_queries() const;
  Result<DocumentIds> find(const expr::FtsMatch& call) const;

  Execution execution_;
  std::string source_;
  TablePtr table_;
  SnapshotPtr snapshot_;
  std::variant<const SelectStatement*, const SqlExpr*> calls_;  // alive while the query is bound
};

// `MATCH($words)` and its kin with the words that the session variable holds; nothing for any other call.
std::optional<SqlExpr> search_with_variable(const expr::Function& call, const QueryContext& context);

// What a statement has searched. Guarded by its mutex.
struct TextSearches {
  struct Searched {
    SnapshotPtr table;
    FtsIndex index;
  };
  struct Found {
    const TableSnapshot* table;
    std::string query;
    bool fuzzy;
    ColumnPredicate rows;
  };
  struct Scored {
    const TableSnapshot* table;
    std::string query;
    bool matched;
    std::shared_ptr<const DocumentScores> scores;
  };

  std::vector<Searched> indexes;
  std::vector<Found> found;
  std::vector<Scored> scored;
  // An index that has to be built or waited for, which nobody may do while the statement holds locks. The statement
  // fails, and runs again once the index is there.
  TablePtr missing;
  int waits = 0;
};

// Opens the index for want of which the statement has failed. False when it has failed for another reason.
bool open_missing_text_index(Execution& execution);

}  // namespace corvane
