#include <arrow/util/byte_size.h>

#include "base/parallel.h"
#include "data/array_value.h"
#include "query/executor/bind/subquery_plans.h"

namespace corvane {

ArrayPtr SubqueryForEach::AnswerCache::find(const std::string& key) const {
  const std::lock_guard lock(mutex_);
  const auto found = answers_.find(key);
  return found == answers_.end() ? nullptr : found->second;
}

void SubqueryForEach::AnswerCache::add(const std::string& key, const ArrayPtr& answer) {
  constexpr uint64_t kMostBytes = 64 << 20, kBytesPerEntry = 512;
  const uint64_t bytes = kBytesPerEntry + key.size() + arrow::util::TotalBufferSize(*answer);
  const std::lock_guard lock(mutex_);
  if (bytes_ + bytes <= kMostBytes && answers_.emplace(key, answer).second) bytes_ += bytes;
}

Result<ArrayPtr> SubqueryForEach::answer(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
  const KeyBatch distinct = TRY(subquery_.distinct_rows(outer));
  const size_t count = distinct.first_rows.size();
  if (!operand) {
    arrow::ArrayVector answers(count);
    TRY(parallel_for(count, [&](size_t number) -> Status {
      answers[number] = TRY(subquery_.as_one_row(TRY(answer_for(outer, distinct.first_rows[number]))));
      return {};
    }));
    return take(TRY(concatenate(subquery_.type(), answers)), distinct.numbers);
  }

  // Each answer meets its own rows and is dropped: together the answers may be far too large.
  std::vector<std::vector<uint32_t>> rows_of(count);
  for (uint32_t row = 0; row < distinct.numbers.size(); ++row) rows_of[distinct.numbers[row]].push_back(row);
  Vector<uint8_t> is_member(distinct.numbers.size());
  TRY(parallel_for(count, [&](size_t number) -> Status {
    const std::vector<uint32_t>& rows = rows_of[number];
    RowKeys sought({logical_type(operand->type())}, KeyEquality::Comparison);
    const KeyBatch keys = TRY(sought.insert({TRY(take(operand, rows))}));
    if (sought.size() == 0) return {};
    std::vector<bool> is_found(sought.size());
    const Selection found = TRY(sought.find({TRY(answer_for(outer, rows[0]))}));
    for (const uint32_t key : found) {
      if (key != kNoKey) is_found[key] = true;
    }
    for (size_t i = 0; i < rows.size(); ++i)
      is_member[rows[i]] = keys.numbers[i] != kNoKey && is_found[keys.numbers[i]];
    return {};
  }));
  return boolean_array(Bitmap::from(is_member.size(), [&](size_t row) { return is_member[row]; }));
}

Result<ArrayPtr> SubqueryForEach::answer_for(const arrow::ArrayVector& outer, uint32_t row) const {
  arrow::ArrayVector values;
  std::string key;
  for (const ArrayPtr& column : outer) {
    values.push_back(column->Slice(row, 1));
    key += TRY(value_at(*column, row)).debug_text();
  }
  if (ArrayPtr known = cache_.find(key)) return known;
  const ArrayPtr answer = TRY(subquery_.run(subquery_.select, std::move(values)));
  cache_.add(key, answer);
  return answer;
}

}  // namespace corvane
