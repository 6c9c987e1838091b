// The four plans by which a subquery runs. `subquery.cc` chooses among them.
//
// All of them may be called from many threads. `outer` holds the outer columns that the subquery refers to, and
// `operand` is that of IN, else null. The answer has one value for each outer row.
#pragma once

#include <mutex>

#include "base/once.h"
#include "query/executor/bind/subquery_run.h"

namespace corvane {

// Up to so many sets of outer values, a run for each takes the least time.
inline constexpr size_t kFewOuterRows = 2;

// Plan 1, for a subquery that is not correlated.
class SubqueryOnce {
 public:
  explicit SubqueryOnce(const Subquery& subquery) : subquery_(subquery) {}

  void prepare() const { outcome(); }
  Result<Operand> answer(const ArrayPtr& operand) const;

 private:
  struct Outcome {
    ArrayPtr row;                            // the answer of EXISTS or a scalar subquery
    std::optional<SubqueryAnswers> members;  // that of IN
  };

  const Result<Outcome>& outcome() const;

  const Subquery& subquery_;
  Once<Result<Outcome>> outcome_;
};

// Plan 2. Remembers answers for the batches that follow.
class SubqueryForEach {
 public:
  explicit SubqueryForEach(const Subquery& subquery) : subquery_(subquery) {}

  Result<ArrayPtr> answer(const arrow::ArrayVector& outer, const ArrayPtr& operand) const;

 private:
  class AnswerCache {
   public:
    ArrayPtr find(const std::string& key) const;
    void add(const std::string& key, const ArrayPtr& answer);

   private:
    mutable std::mutex mutex_;
    std::unordered_map<std::string, ArrayPtr> answers_;
    uint64_t bytes_ = 0;
  };

  Result<ArrayPtr> answer_for(const arrow::ArrayVector& outer, uint32_t row) const;

  const Subquery& subquery_;
  mutable AnswerCache cache_;
};

// Plan 3.
class SubqueryTogether {
 public:
  // `for_each` answers where few outer rows differ.
  SubqueryTogether(const Subquery& subquery, const SubqueryForEach& for_each)
      : subquery_(subquery), for_each_(for_each) {}

  // Nothing where it can't run like this.
  ScanOutcome<ArrayPtr> answer(const arrow::ArrayVector& outer, const ArrayPtr& operand) const;

 private:
  Result<ArrayPtr> run_within_budget(const arrow::ArrayVector& outer, const ArrayPtr& operand) const;
  Result<ArrayPtr> run(const arrow::ArrayVector& outer, const ArrayPtr& operand) const;

  const Subquery& subquery_;
  const SubqueryForEach& for_each_;
  mutable std::atomic<bool> can_run_ = true;
  mutable std::atomic<int64_t> most_rows_ = INT64_MAX;  // for whose answers there was room
};

// Plan 4.
class SubqueryByKeys {
 public:
  explicit SubqueryByKeys(const Subquery& subquery) : subquery_(subquery) {}

  bool has_answers() const {
    return answers_.has_value() && answers_.get([] { return std::optional<Answers>(); });
  }
  // Nothing where it can't run like this. `rows` are the outer rows.
  ScanOutcome<ArrayPtr> answer(const Rows& rows, const ArrayPtr& operand) const;

 private:
  struct Answers {
    Nodes outer_keys;
    SubqueryAnswers by_key;
  };

  ScanOutcome<Answers> run() const;

  const Subquery& subquery_;
  Once<std::optional<Answers>> answers_;
};

}  // namespace corvane
