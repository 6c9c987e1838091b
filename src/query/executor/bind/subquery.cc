// A subquery runs by one of four plans.
//
//   1. It refers to no column of the outer rows: once.
//   2. Once for each distinct set of outer values, with those values put in. This says what the answer is.
//   3. Once for all these sets together: they are one more source in its FROM, so they take part in the order of joins
//      and their keys filter its tables. Its rows say to which set they belong.
//   4. Where the outer rows are very many and `decorrelate` can rewrite it: once, for all keys, and the outer rows are
//      looked up.
//
// If plan 3 or 4 fails, the cause may lie in a row that the answer for no outer row needs, so plan 2 decides.
#include "query/executor/bind/subquery.h"

#include <arrow/array/concatenate.h>
#include <arrow/util/byte_size.h>

#include <mutex>

#include "base/parallel.h"
#include "data/array_value.h"
#include "data/common_type.h"
#include "query/executor/bind/decorrelation.h"
#include "query/executor/bind/outer_references.h"
#include "query/executor/bind/subquery_table.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/plan/relation.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

enum class Consumer : uint8_t { Exists, In, Scalar };

// A value that is made when it is first needed. Making it runs parallel loops, across which no lock may be held:
// threads that come at the same time each make one, and all take that of the first to finish.
template <class T>
class Once {
 public:
  ~Once() { delete value_.load(); }

  const T& get(auto make) const {
    T* known = value_.load();
    if (known) return *known;
    auto made = std::make_unique<T>(make());
    return value_.compare_exchange_strong(known, made.get()) ? *made.release() : *known;
  }

  bool has_value() const { return value_.load() != nullptr; }

 private:
  mutable std::atomic<T*> value_ = nullptr;
};

// The answers of plan 2 by their outer values, for the batches that follow.
class AnswerCache {
 public:
  ArrayPtr find(const std::string& key) const {
    const std::lock_guard lock(mutex_);
    const auto found = answers_.find(key);
    return found == answers_.end() ? nullptr : found->second;
  }

  void add(const std::string& key, const ArrayPtr& answer) {
    const uint64_t bytes = kBytesPerEntry + key.size() + arrow::util::TotalBufferSize(*answer);
    const std::lock_guard lock(mutex_);
    if (bytes_ + bytes <= kMostBytes && answers_.emplace(key, answer).second) bytes_ += bytes;
  }

 private:
  static constexpr uint64_t kMostBytes = 64 << 20, kBytesPerEntry = 512;

  mutable std::mutex mutex_;
  std::unordered_map<std::string, ArrayPtr> answers_;
  uint64_t bytes_ = 0;
};

std::vector<TypePtr> types_of(const Nodes& nodes) {
  std::vector<TypePtr> types;
  for (const NodePtr& node : nodes) types.push_back(node->type());
  return types;
}

Result<arrow::ArrayVector> arrays_of(const Nodes& nodes, const Rows& rows) {
  arrow::ArrayVector arrays;
  for (const NodePtr& node : nodes) arrays.push_back(TRY(TRY(node->evaluate(rows)).spread(rows.size())));
  return arrays;
}

bool can_be_keys(const TypePtr& inner, const TypePtr& outer) {
  return inner->id() != arrow::Type::NA && outer->id() != arrow::Type::NA && common_type(inner, outer);
}

// What has been found out about a subquery by binding it.
struct Subquery {
  Consumer consumer;
  SelectStatement select;
  OpenSubquery open;
  QueryContext& context;
  References references;
  NodePtr value;  // what is taken from its rows: the first column, for IN as a key. Null for EXISTS.
};

// The children are the outer columns that the subquery refers to, and for IN its operand behind them.
class SubqueryNode final : public Node {
 public:
  SubqueryNode(const TypePtr& type, Nodes children, Subquery subquery)
      : Node(type, std::move(children), Effort::Query,
             subquery.references.columns.empty() ? Kind::Other : Kind::Correlated, true),
        subquery_(std::move(subquery)) {}

  void prepare() const override {
    if (!is_correlated()) uncorrelated();
  }

  QueryContext* context() const override { return is_correlated() ? &subquery_.context : nullptr; }

  Result<Operand> evaluate(const Rows& rows) const override {
    arrow::ArrayVector outer = TRY(arrays_of(children(), rows));
    ArrayPtr operand;
    if (subquery_.consumer == Consumer::In) {
      operand = std::move(outer.back());
      outer.pop_back();
    }

    if (!is_correlated()) {
      const Result<Uncorrelated>& once = uncorrelated();
      if (!once) return Failure(once.error());
      if (!operand) return Operand{once->row, true};
      return Operand{boolean_array(TRY(once->members->contains({operand})))};
    }
    if (rewrites_enabled() && rows.size() > kFewRows) {
      // A chunk of outer rows that is not the last one.
      if (rows.size() >= kManyRows || for_all_keys_.has_value()) {
        if (const std::optional<ForAllKeys>& all = for_all_keys()) {
          return Operand{TRY(look_up(all->answers, TRY(arrays_of(all->outer_keys, rows)), operand))};
        }
      }
      if (can_run_together_.load(std::memory_order_relaxed)) {
        Result<ArrayPtr> answers = run_within_budget(outer, operand);
        if (answers) return Operand{std::move(*answers)};
        TRY(subquery_.context.check_cancelled());
        // One run for each of so many rows would take far too long.
        if (is_out_of_memory(answers) && rows.size() > kRowsOfSmallPart) return Failure(answers.error());
        can_run_together_ = false;
      }
    }
    return Operand{TRY(run_for_each_distinct(outer, operand))};
  }

 private:
  static constexpr size_t kFewRows = 2, kManyRows = 1 << 20, kRowsOfSmallPart = 1 << 13;

  struct Uncorrelated {
    ArrayPtr row;                        // the answer of EXISTS or a scalar subquery
    std::optional<AnswerTable> members;  // that of IN
  };

  // The rows of the subquery by their keys, and whether a key that isn't there has a row too.
  struct Answers {
    bool has_row_for_any_key;
    AnswerTable table;
  };
  struct ForAllKeys {
    Nodes outer_keys;
    Answers answers;
  };

  bool is_correlated() const { return !subquery_.references.columns.empty(); }

  Result<ArrayPtr> values_in(const BatchPtr& batch) const {
    return TRY(subquery_.value->evaluate({*batch})).spread(batch->num_rows());
  }

  // The values of the subquery for one outer row; for EXISTS as many NULLs. All but IN have at most one.
  Result<ArrayPtr> run(const SelectStatement& select, arrow::ArrayVector row) const {
    OuterValues outer(subquery_.references, std::move(row));
    return run(select, outer);
  }

  Result<ArrayPtr> run(const SelectStatement& select, OuterValues& outer) const {
    TRY(subquery_.context.check_cancelled());
    const Consumer consumer = subquery_.consumer;
    const SourcePtr source = TRY(subquery_.open(select, &outer));
    const RowBound bound = consumer == Consumer::Exists ? 1 : consumer == Consumer::Scalar ? 2 : RowBound();
    MemoryReservation reservation(subquery_.context.budget);
    const Batches batches = TRY(collect(*source, subquery_.context, bound, &reservation));
    if (consumer == Consumer::Exists) return std::make_shared<arrow::NullArray>(count_rows(batches));
    if (consumer == Consumer::Scalar && count_rows(batches) > 1) return more_than_one_row();
    // A copy, so that one kept row does not keep the whole batch that it came from.
    arrow::ArrayVector pieces = {TRY(arrow::MakeArrayOfNull(subquery_.value->type(), 0))};
    for (const BatchPtr& batch : batches) pieces.push_back(TRY(plain(TRY(values_in(batch)))));
    return to_result(arrow::Concatenate(pieces));
  }

  Result<arrow::ArrayVector> row_of_nulls() const {
    arrow::ArrayVector row;
    for (const NodePtr& column : subquery_.references.columns) row.push_back(TRY(single_row(column->type(), {})));
    return row;
  }

  // What EXISTS or a scalar subquery makes of the answer of `run`.
  Result<ArrayPtr> as_one_row(const ArrayPtr& answer) const {
    if (subquery_.consumer == Consumer::Exists) return boolean_array(Bitmap(1, answer->length() > 0));
    return answer->length() > 0 ? answer : single_row(answer->type(), {});
  }

  // Plan 1.
  const Result<Uncorrelated>& uncorrelated() const {
    return uncorrelated_.get([this]() -> Result<Uncorrelated> {
      const ArrayPtr answer = TRY(run(subquery_.select, {}));
      if (subquery_.consumer != Consumer::In) return Uncorrelated{TRY(as_one_row(answer))};
      std::vector<arrow::ArrayVector> batches;
      for (int64_t first = 0; first < answer->length(); first += kBatchRows)
        batches.push_back({answer->Slice(first, kBatchRows)});
      AnswerTable members({answer->type()}, subquery_.context);
      TRY(members.fill(batches));
      return Uncorrelated{nullptr, std::move(members)};
    });
  }

  // Plan 2.
  Result<ArrayPtr> run_for_each_distinct(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
    const KeyBatch distinct = TRY(RowKeys(types_of(subquery_.references.columns)).insert(outer));
    const size_t count = distinct.first_rows.size();
    if (!operand) {
      arrow::ArrayVector answers(count);
      TRY(parallel_for(count, [&](size_t number) -> Status {
        answers[number] = TRY(as_one_row(TRY(answer_for(outer, distinct.first_rows[number]))));
        return {};
      }));
      return take(TRY(concatenate(type(), answers)), distinct.numbers);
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

  Result<ArrayPtr> answer_for(const arrow::ArrayVector& outer, uint32_t row) const {
    arrow::ArrayVector values;
    std::string key;
    for (const ArrayPtr& column : outer) {
      values.push_back(column->Slice(row, 1));
      key += TRY(value_at(*column, row)).debug_text();
    }
    if (ArrayPtr known = cache_.find(key)) return known;
    const ArrayPtr answer = TRY(run(subquery_.select, std::move(values)));
    cache_.add(key, answer);
    return answer;
  }

  static bool is_out_of_memory(const Result<ArrayPtr>& answers) {
    return !answers && answers.error().kind == ErrorKind::OutOfMemory;
  }

  // Plan 3, for half of the rows at a time where the budget is too small for all.
  Result<ArrayPtr> run_within_budget(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
    Result<ArrayPtr> answers = run_together(outer, operand);
    const int64_t rows = outer[0]->length(), middle = rows / 2;
    if (!is_out_of_memory(answers) || static_cast<size_t>(middle) < kRowsOfSmallPart) return answers;
    const auto run_part = [&](int64_t first, int64_t count) {
      arrow::ArrayVector part;
      for (const ArrayPtr& column : outer) part.push_back(column->Slice(first, count));
      return run_within_budget(part, operand ? operand->Slice(first, count) : nullptr);
    };
    const ArrayPtr first = TRY(run_part(0, middle)), second = TRY(run_part(middle, rows - middle));
    return concatenate(type(), {first, second});
  }

  // `otherwise` as in `Answers`.
  Result<ArrayPtr> run_together(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
    const auto& [consumer, select, open, context, references, value] = subquery_;
    const KeyBatch distinct = TRY(RowKeys(types_of(references.columns)).insert(outer));
    const size_t count = distinct.first_rows.size();
    if (count <= kFewRows) return run_for_each_distinct(outer, operand);
    OuterSource sets(references, TRY(numbered_rows(outer, distinct.first_rows)));

    const bool groups = has_groups(select);
    const bool needs_rows = consumer != Consumer::Exists || groups;
    const SelectStatement asked = needs_rows ? select : for_existence(select);  // outlives the source
    const SourcePtr source = TRY(open(asked, &sets));
    if (sets.is_read_inside()) return unsupported("A query in FROM reads an outer row");
    const int number_column = source->schema()->num_fields() - 1;
    if (!needs_rows) return mark_numbers(*source, number_column, distinct);

    ArrayPtr otherwise;
    if (groups && select.group_by.empty()) {
      OuterValues no_row(references, TRY(row_of_nulls()));
      otherwise = TRY(run(over_no_rows(select), no_row));
      if (no_row.is_row_used()) return unsupported("The answer over no rows depends on the outer row");
      if (otherwise->length() > 0 && select.having) return unsupported("HAVING may drop the group of an outer row");
    }
    const Answers answers =
        TRY(collect_answers(*source, {std::make_shared<ColumnNode>(number_column, arrow::int64())}, otherwise));
    Vector<int64_t> numbers(distinct.numbers.begin(), distinct.numbers.end());
    return look_up(answers, {make_array(arrow::int64(), std::move(numbers))}, operand);
  }

  // The values of `rows`, and behind them their numbers.
  Result<RowsPtr> numbered_rows(const arrow::ArrayVector& outer, RowSpan rows) const {
    arrow::ArrayVector columns;
    arrow::FieldVector fields;
    for (const ArrayPtr& column : outer) columns.push_back(TRY(take(column, rows)));
    Vector<int64_t> numbers(rows.size());
    std::iota(numbers.begin(), numbers.end(), 0);
    columns.push_back(make_array(arrow::int64(), std::move(numbers)));
    for (const ArrayPtr& column : columns) fields.push_back(arrow::field("", column->type()));
    SchemaPtr schema = arrow::schema(std::move(fields));
    Batches batches = {make_batch(schema, std::ssize(rows), std::move(columns))};
    MemoryReservation reservation(subquery_.context.budget);
    TRY(reservation.grow(byte_size(*batches[0])));
    return collected_rows(std::move(schema), std::move(batches), std::move(reservation));
  }

  // Which rows have a number that occurs in the subquery's result.
  Result<ArrayPtr> mark_numbers(BatchSource& source, int number_column, const KeyBatch& distinct) const {
    std::vector<std::atomic<bool>> found(distinct.first_rows.size());
    const auto mark = [&](const BatchPtr& batch) {
      for (const int64_t number : values_of<int64_t>(*batch->column(number_column))) {
        if (!found[number].load(std::memory_order_relaxed)) found[number].store(true, std::memory_order_relaxed);
      }
      return subquery_.context.check_cancelled();
    };
    while (const size_t morsels = TRY(source.next_run())) {
      TRY(parallel_for(morsels, [&](size_t morsel) { return source.read(morsel, mark); }));
    }
    return boolean_array(Bitmap::from(distinct.numbers.size(), [&](size_t row) {
      return found[distinct.numbers[row]].load(std::memory_order_relaxed);
    }));
  }

  // Plan 4, if it can be had.
  const std::optional<ForAllKeys>& for_all_keys() const {
    return for_all_keys_.get([this] { return run_for_all_keys().value_or(std::nullopt); });
  }

  ScanOutcome<ForAllKeys> run_for_all_keys() const {
    const auto& [consumer, select, open, context, references, value] = subquery_;
    const std::optional<Decorrelated> rewritten = decorrelate(select, references.names, consumer == Consumer::Exists);
    if (!rewritten) return std::nullopt;
    OuterValues outer(references, TRY(row_of_nulls()));
    const SourcePtr source = TRY(open(rewritten->select, &outer));
    if (outer.is_row_used()) return std::nullopt;

    const int first_key = source->schema()->num_fields() - static_cast<int>(rewritten->references.size());
    Nodes inner_keys, outer_keys;
    for (int column = first_key; const size_t reference : rewritten->references) {
      const NodePtr inner = std::make_shared<ColumnNode>(column, source->schema()->field(column)->type());
      if (!can_be_keys(inner->type(), references.columns[reference]->type())) return std::nullopt;
      const NodePair keys = TRY(as_keys(inner, references.columns[reference]));
      inner_keys.push_back(keys.first);
      outer_keys.push_back(keys.second);
      ++column;
    }

    const ArrayPtr otherwise = rewritten->is_one_group ? TRY(run(over_no_rows(select), TRY(row_of_nulls()))) : nullptr;
    if (otherwise && otherwise->length() > 0 && select.having) {
      return std::nullopt;  // a key that HAVING drops would look like one without rows
    }
    Answers answers = TRY(collect_answers(*source, std::move(inner_keys), otherwise));
    return ForAllKeys{std::move(outer_keys), std::move(answers)};
  }

  // `otherwise` is the value for a key without rows, if there is one; else it is null or empty.
  Result<Answers> collect_answers(BatchSource& source, Nodes inner_keys, const ArrayPtr& otherwise) const {
    const NodePtr& value = subquery_.value;
    QueryContext& context = subquery_.context;
    const bool has_row_for_any_key = otherwise && otherwise->length() > 0;
    const bool value_is_key = subquery_.consumer == Consumer::In && !has_row_for_any_key;
    if (value_is_key) inner_keys.push_back(value);
    MemoryReservation reservation(context.budget);
    const Batches batches = TRY(collect(source, context, {}, &reservation));
    std::vector<arrow::ArrayVector> keys;
    arrow::ArrayVector values;
    for (const BatchPtr& batch : batches) {
      keys.push_back(TRY(arrays_of(inner_keys, {*batch})));
      if (value && !value_is_key) values.push_back(TRY(values_in(batch)));
    }

    AnswerTable table(types_of(inner_keys), context);
    if (!value || value_is_key) {
      TRY(table.fill(keys));
    } else {
      TRY(table.fill(keys, values, has_row_for_any_key ? otherwise : TRY(single_row(value->type(), {}))));
    }
    return Answers{has_row_for_any_key, std::move(table)};
  }

  // For each row the answer to its keys.
  Result<ArrayPtr> look_up(const Answers& all, arrow::ArrayVector keys, const ArrayPtr& operand) const {
    const size_t rows = keys[0]->length();
    if (subquery_.consumer == Consumer::Scalar) return all.table.values_of(keys);
    if (!all.has_row_for_any_key) {
      if (operand) keys.push_back(operand);
      return boolean_array(TRY(all.table.contains(keys)));
    }
    if (!operand) return boolean_array(Bitmap(rows, true));
    const Operand equal = TRY(compare_operands({operand}, Comparison::Eq, {TRY(all.table.values_of(keys))}));
    return boolean_array(equal.rows_that_are(true, rows));
  }

  Subquery subquery_;
  Once<Result<Uncorrelated>> uncorrelated_;
  Once<std::optional<ForAllKeys>> for_all_keys_;
  mutable std::atomic<bool> can_run_together_ = true;
  mutable AnswerCache cache_;
};

Result<Subquery> bind_subquery(Consumer consumer, const SelectStatement& select, const Scope& scope,
                               QueryContext& context) {
  if (!scope.open_subquery()) {
    return unsupported("Subqueries require storage path - use evaluate_predicate_with_storage");
  }
  References references;
  ReferenceFinder finder(scope, references);
  const SchemaPtr schema = TRY(scope.open_subquery()(select, &finder))->schema();
  NodePtr value;
  if (consumer != Consumer::Exists) {
    if (schema->num_fields() == 0) return invalid_data("Subquery must return at least one column");
    if (schema->num_fields() > 1) return invalid_data("Subquery must return only one column");
    value = std::make_shared<ColumnNode>(0, schema->field(0)->type());
  }
  return Subquery{consumer, select, scope.open_subquery(), context, std::move(references), std::move(value)};
}

}  // namespace

Result<NodePtr> exists_subquery(const SelectStatement& select, const Scope& scope, QueryContext& context) {
  Subquery subquery = TRY(bind_subquery(Consumer::Exists, select, scope, context));
  Nodes children = subquery.references.columns;
  return std::make_shared<SubqueryNode>(arrow::boolean(), std::move(children), std::move(subquery));
}

Result<NodePtr> in_subquery(NodePtr operand, const SelectStatement& select, const Scope& scope, QueryContext& context) {
  Subquery subquery = TRY(bind_subquery(Consumer::In, select, scope, context));
  Nodes children = subquery.references.columns;
  const NodePair keys = TRY(as_keys(std::move(operand), subquery.value));
  children.push_back(keys.first);
  subquery.value = keys.second;
  return std::make_shared<SubqueryNode>(arrow::boolean(), std::move(children), std::move(subquery));
}

Result<NodePtr> scalar_subquery(const SelectStatement& select, const Scope& scope, QueryContext& context) {
  Subquery subquery = TRY(bind_subquery(Consumer::Scalar, select, scope, context));
  const TypePtr type = subquery.value->type();
  Nodes children = subquery.references.columns;
  return std::make_shared<SubqueryNode>(type, std::move(children), std::move(subquery));
}

}  // namespace corvane
