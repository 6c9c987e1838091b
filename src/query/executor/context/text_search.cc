#include "query/executor/context/text_search.h"

#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/context/statement_state.h"
#include "storage/fts/fts_index.h"
#include "storage/table_paths.h"
#include "txn/transaction.h"

namespace corvane {
namespace {

// Writers may come in between each time. After that the rows are indexed in memory.
constexpr int kMostWaits = 5;

void for_each_operand(const SqlExpr& tree, const QueryContext& context, FunctionRef<void(const SqlExpr&)> visit) {
  const auto* call = tree.get_if<expr::Function>();
  if (const auto search = call ? search_with_variable(*call, context) : std::nullopt) return visit(*search);
  visit(tree);
  for_each_child(tree, [&](const SqlExpr& operand) { for_each_operand(operand, context, visit); });
}

}  // namespace

std::optional<SqlExpr> search_with_variable(const expr::Function& call, const QueryContext& context) {
  const auto* variable = call.args.size() == 1 ? call.args[0].get_if<expr::Variable>() : nullptr;
  const bool is_match = call.name == kMatch || call.name == kFuzzyMatch;
  if (!variable || !(is_match || call.name == kFtsScore)) return std::nullopt;
  const Value* value = context.find_variable(variable->name);
  std::string words = value && !value->is_null() ? render_sql_expr(*value) : "";
  if (is_match) return expr::FtsMatch{std::move(words), call.name == kFuzzyMatch};
  return expr::FtsScore{std::move(words)};
}

// The list of indexed columns is that of the present table, but for a transaction, which has kept its own.
bool TextSearch::has_other_columns() const {
  const Result<SnapshotPtr> present = table_->snapshot();
  return !execution_.state->transaction && present && (*present)->schema() != snapshot_->schema();
}

// Whether an indexed column may be another one in a transaction's state of the table, or have another name there. A
// column keeps its place, unless one before it has been dropped.
bool TextSearch::may_have_renamed(const FtsSettings& settings) const {
  const Result<SnapshotPtr> present = table_->snapshot();
  if (!settings.index_fields || !present) return false;
  const FileSchema &now = *(*present)->schema(), &seen = *snapshot_->schema();
  return std::ranges::any_of(*settings.index_fields, [&](const std::string& name) {
    const std::optional<size_t> place = now.column_index(name), before = seen.column_index(name);
    return before ? place != before : place && *place < seen.columns.size();
  });
}

// Nothing when the index has to be built or waited for.
Result<std::optional<FtsIndex>> TextSearch::index_of(const SnapshotPtr& table, const FtsSettings& settings) const {
  StatementState& statement = execution_.statement;
  std::optional<FtsIndex> index;
  if (!has_other_columns()) index = find_fts_index(table_, table, &settings);
  if (index) return index;
  {
    const std::lock_guard lock(statement.mutex);
    if (statement.may_run_again && statement.text.waits < kMostWaits) return std::nullopt;
  }
  return TRY(fts_index_of(table_, table, &settings));
}

// The same with what an open transaction has changed. It follows the changes since the last search, as the index of the
// table follows each write.
Result<std::optional<FtsIndex>> TextSearch::visible_index(const FtsSettings& settings) const {
  Transaction* const transaction = execution_.state->transaction.get();
  const ChangeList* changes = transaction ? transaction->changes_to(table_) : nullptr;
  const bool has_changes = changes && changes->size() > 0 && changes->laid().snapshot() == snapshot_;
  if (!has_changes) return index_of(snapshot_, settings);

  const SnapshotPtr& base = changes->base().snapshot();
  SnapshotPtr last = changes->laid().last_searched();
  std::optional<FtsIndex> index = last ? find_fts_index(table_, last, &settings) : std::nullopt;
  if (index && last == snapshot_) return index;
  // The documents of the base may have been changed since, behind the table's back.
  const std::optional<FtsIndex> trunk = index ? find_fts_index(table_, base, &settings) : std::nullopt;
  if (trunk && !index->is_branch_of(*trunk)) index.reset();
  if (!index || index->is_overgrown()) {
    index = TRY(index_of(base, settings));
    if (!index) return index;
    index = index->branch();
    last = base;
  }
  const auto follow_to = [&](const KeyedTable& state) -> Status {
    const DocumentRecords records = TRY(record_difference(*last, *state.snapshot(), settings.index_fields));
    index = TRY(index->with_changes(records.bytes.view()));
    last = state.snapshot();
    remember_fts_index(table_, last, settings.index_fields, *index);
    state.note_searched();
    return {};
  };
  // By way of the last savepoint, as the transaction may roll back to it time and again.
  const std::shared_ptr<const KeyedTable> kept = changes->last_remembered();
  if (kept && (last == base || last == kept->last_searched())) TRY(follow_to(*kept));
  TRY(follow_to(changes->laid()));
  return index;
}

Result<FtsIndex> TextSearch::index() const {
  TextSearches& text = execution_.statement.text;
  std::mutex& mutex = execution_.statement.mutex;
  if (snapshot_) {
    const std::lock_guard lock(mutex);
    const auto known = std::ranges::find(text.indexes, snapshot_, &TextSearches::Searched::table);
    if (known != text.indexes.end()) return known->index;
  }
  Transaction* const transaction = execution_.state->transaction.get();
  const FtsSettings* settings = transaction && snapshot_ ? transaction->text_index(table_) : nullptr;
  FtsConfigPtr config;
  if (snapshot_ && !(settings && settings->enabled)) {
    config = TRY(load_fts_config(table_->path().parent_path()));
    settings = config->find(table_name_of_path(table_->path()));
  }
  if (!settings || !settings->enabled) return invalid_data("FTS is disabled for table '", source_, "'");
  if (transaction && config && may_have_renamed(*settings)) {
    return Transaction::read_conflict(table_->path());
  }

  const std::optional<FtsIndex> index = TRY(visible_index(*settings));
  const std::lock_guard lock(mutex);
  if (!index) {
    text.missing = table_;
    return fail(ErrorKind::WouldBlock, "the text index of table '", source_, "' is being built");
  }
  text.indexes.push_back({snapshot_, *index});
  return *index;
}

void TextSearch::for_each_call(FunctionRef<void(const SqlExpr&)> visit) const {
  if (const auto* select = std::get_if<const SelectStatement*>(&calls_)) {
    for_each_child(**select, [&](const SqlExpr& tree) { for_each_operand(tree, execution_.context, visit); });
  } else {
    for_each_operand(*std::get<const SqlExpr*>(calls_), execution_.context, visit);
  }
}

Result<DocumentIds> TextSearch::find(const expr::FtsMatch& call) const {
  const FtsIndex index = TRY(this->index());
  if (call.fuzzy) return index.fuzzy_search(call.query, 1, fuzzy_settings_of(table_->path()));
  // The scores come with the ids of all rows that match, so one search is enough for both.
  bool is_scored = false;
  for_each_call([&](const SqlExpr& tree) {
    const auto* score = tree.get_if<expr::FtsScore>();
    is_scored |= score && (!score->query || score->query == call.query);
  });
  if (is_scored) return TRY(scores({call.query}))->ids;
  return index.match(call.query);
}

Result<ColumnPredicate> TextSearch::match(const expr::FtsMatch& call) const {
  TextSearches& text = execution_.statement.text;
  std::unique_lock lock(execution_.statement.mutex);
  for (const TextSearches::Found& known : text.found) {
    if (known.table == snapshot_.get() && known.query == call.query && known.fuzzy == call.fuzzy) return known.rows;
  }
  lock.unlock();
  if (execution_.statement.only_described) return ColumnPredicate::one_of({});
  const DocumentIds found = TRY(find(call));
  ColumnPredicate rows = ColumnPredicate::one_of({found.begin(), found.end()});
  lock.lock();
  text.found.push_back({snapshot_.get(), call.query, call.fuzzy, rows});
  return rows;
}

std::vector<std::string> TextSearch::matched_queries() const {
  std::vector<std::string> queries;
  for_each_call([&](const SqlExpr& tree) {
    if (const auto* match = tree.get_if<expr::FtsMatch>(); match && !match->fuzzy) queries.push_back(match->query);
  });
  std::ranges::sort(queries);
  queries.erase(std::unique(queries.begin(), queries.end()), queries.end());
  return queries;
}

Result<std::shared_ptr<const DocumentScores>> TextSearch::scores(const expr::FtsScore& call) const {
  if (execution_.statement.only_described) return std::make_shared<const DocumentScores>();
  const FtsIndex index = TRY(this->index());
  const std::vector<std::string> matched = matched_queries();
  if (!call.query && matched.size() != 1) {
    return invalid_input("FTS_SCORE() requires exactly one MATCH() query or an explicit string argument");
  }
  const std::string& query = call.query ? *call.query : matched[0];
  const bool is_matched = std::ranges::binary_search(matched, query);

  TextSearches& text = execution_.statement.text;
  std::unique_lock lock(execution_.statement.mutex);
  for (const TextSearches::Scored& known : text.scored) {
    if (known.table == snapshot_.get() && known.query == query && known.matched == is_matched) return known.scores;
  }
  lock.unlock();
  auto scores =
      std::make_shared<const DocumentScores>(TRY(is_matched ? index.match_scores(query) : index.all_scores(query)));
  lock.lock();
  text.scored.push_back({snapshot_.get(), query, is_matched, scores});
  return scores;
}

bool open_missing_text_index(Execution& execution) {
  StatementState& statement = execution.statement;
  const TablePtr table = std::exchange(statement.text.missing, nullptr);
  if (!table) return false;
  // Should this fail, the statement finds out why when it runs again.
  std::ignore = open_fts_index(table, MissingIndex::BuildIfListed, execution.state->durability);
  const int waits = statement.text.waits + 1;
  statement.text = {};
  statement.text.waits = waits;
  return true;
}

}  // namespace corvane
