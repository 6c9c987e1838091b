#include "query/executor/bind/cte.h"

#include "data/keys/row_keys.h"
#include "data/stream/wave_reader.h"
#include "query/ast/tree_walk.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/context/table_names.h"
#include "query/executor/operators/set_operations.h"
#include "query/executor/plan/rearranged.h"
#include "query/executor/plan/shared_rows.h"
#include "query/planner/rewrites.h"

namespace corvane {

class CommonTable {
 public:
  CommonTable(const statement::Cte& entry, std::shared_ptr<CommonTable> outer)
      : entry(entry), outer(std::move(outer)) {}

  std::optional<BoundQuery> result() const {
    const std::lock_guard lock(mutex_);
    return result_;
  }
  BoundQuery keep(BoundQuery result) {
    const std::lock_guard lock(mutex_);
    if (!result_) result_ = std::move(result);
    return *result_;
  }
  void forget_result() {
    const std::lock_guard lock(mutex_);
    result_.reset();
  }

  // Of rows that no statement has written down.
  CommonTable(std::string name, std::shared_ptr<CommonTable> outer)
      : unwritten(std::make_unique<statement::Cte>()), entry(*unwritten), outer(std::move(outer)) {
    unwritten->name = std::move(name);
  }

  const std::unique_ptr<statement::Cte> unwritten;
  const statement::Cte& entry;
  const std::shared_ptr<CommonTable> outer;  // the entries that its body sees
  size_t mentions = 0;
  bool recursive = false;
  bool names_route = false;

 private:
  mutable std::mutex mutex_;
  std::optional<BoundQuery> result_;
};

namespace {

// Gives the WITH entries inside a statement names that no text can spell, since a quoted name ends at its quote. What is
// put into the statement later, as the body of a view, then means by its names what it meant where it was written.
class EntryRenaming {
 public:
  template <class Node>
  requires TreeLevel<Node>
  void operator()(Node& node) {
    for_each_child(node, *this);
    if constexpr (std::same_as<Node, SqlStatement>) {
      if (auto* const entry = node.template get_if<statement::Cte>(); entry && status) status = rename(*entry);
    }
  }

  Status status;

 private:
  static Status rename(statement::Cte& entry) {
    const std::string name = std::exchange(entry.name, entry.name + "\"`");
    TRY(substitute_table_references(*entry.main, name, entry.name));
    if (entry.recursive) TRY(substitute_table_references(*entry.body, name, entry.name));
    return {};
  }
};

// A recursion that still finds rows after so many rounds is taken for an endless one.
constexpr int kMostRounds = 1'000'000;

bool names_itself(const statement::Cte& entry, const SqlStatement& part) {
  return entry.recursive && count_table_references(part, entry.name) > 0;
}

// A list of names also drops the columns beyond it. `width` is how many there were.
Result<BoundQuery> bind_renamed(const SqlStatement& query, const Names& aliases, const Binding& binding,
                                size_t* width = nullptr) {
  BoundQuery bound = TRY(bind_query(query, binding));
  if (!aliases.empty()) hide_row_ids(bound, query);
  if (width) *width = bound.columns.size();
  if (!aliases.empty() && aliases.size() < bound.columns.size()) bound.columns.resize(aliases.size());
  for (size_t i = 0; i < std::min(aliases.size(), bound.columns.size()); ++i) bound.columns[i].name = aliases[i];
  return bound;
}

BoundQuery as_query(const RowsPtr& rows) { return with_columns_of(*rows->schema, in_memory(rows)); }

BoundQuery without_rows(const SchemaPtr& schema, QueryContext& context) {
  return as_query(collected_rows(schema, {}, MemoryReservation(context.budget)));
}

// An entry that names itself: the rows of `anchor`, then round after round those that `terms` make of the rows before.
struct Recursion {
  const statement::Cte& entry;
  Binding binding;
  BoundQuery anchor;
  size_t anchor_width = 0;  // before the list of names
  std::vector<const SqlStatement*> terms;
  bool unique = false;
  SchemaPtr schema;

  // One of `terms` over the rows of the last round. It is bound anew each time, since subqueries keep their answers.
  Result<BoundQuery> bind_term(const SqlStatement& term, Batches latest) const {
    Binding inside = binding;
    inside.repeated = true;
    inside.execution.common_tables = std::make_shared<CommonTable>(entry, binding.execution.common_tables);
    inside.execution.common_tables->keep(
        as_query(collected_rows(schema, std::move(latest), MemoryReservation(binding.context().budget))));
    size_t width;
    BoundQuery bound = TRY(bind_renamed(term, entry.column_aliases, inside, &width));
    if (width != anchor_width) return invalid_data("Set operation requires same number of columns");
    return bound;
  }
};

// Each round is a run of this source, so whoever has enough rows ends the recursion.
class RecursionRounds {
 public:
  explicit RecursionRounds(const std::shared_ptr<const Recursion>& recursion)
      : recursion_(recursion), keys_held_(recursion->binding.context().budget) {
    std::vector<TypePtr> types;
    for (const auto& field : recursion->schema->fields()) types.push_back(field->type());
    if (recursion->unique) seen_.emplace(std::move(types));
  }

  // The rows of one round at first, and then of as many as there have been: a batch takes a hundred times as much memory
  // as a row. Where those of fewer rounds are enough, nobody learns of an error in the others.
  Result<std::optional<Batches>> next() {
    Batches rows;
    uint64_t bytes = 0;
    for (const int last = 2 * round_; outcome_ && !has_ended_ && round_ <= last;) {
      outcome_ = run_round();
      has_ended_ = latest_.empty();
      if (!outcome_) break;
      rows.insert(rows.end(), latest_.begin(), latest_.end());
      for (const BatchPtr& batch : latest_) bytes += byte_size(*batch);
      if (bytes > kBytesTogether || rows.size() > kBatchesTogether) break;
    }
    if (rows.empty()) return outcome_ ? Result<std::optional<Batches>>(std::nullopt) : Failure(outcome_.error());
    if (rows.size() > 1 && bytes <= kBytesTogether) rows = {TRY(concatenate(recursion_->schema, rows))};
    return rows;
  }

 private:
  static constexpr uint64_t kBytesTogether = 1 << 20;
  static constexpr size_t kBatchesTogether = 1000;

  // Leaves its rows in `latest_`.
  Status run_round() {
    if (round_++ > kMostRounds) {
      return invalid_data("Recursive CTE '", recursion_->entry.name, "' has not ended after ", kMostRounds, " rounds");
    }
    Batches rows;
    MemoryReservation held(recursion_->binding.context().budget);
    if (round_ == 1) {
      TRY(add_rows_of(recursion_->anchor, rows, held));
    } else {
      for (const SqlStatement* term : recursion_->terms) {
        TRY(add_rows_of(TRY(recursion_->bind_term(*term, latest_)), rows, held));
      }
    }
    latest_ = std::move(rows);
    latest_held_.emplace(std::move(held));
    return {};
  }

  Status add_rows_of(const BoundQuery& query, Batches& rows, MemoryReservation& held) {
    const SourcePtr source = widen(TRY(open(query)), recursion_->schema);
    for (BatchPtr batch : TRY(collect(*source, recursion_->binding.context(), {}, &held))) {
      if (seen_) {
        const KeyBatch keys = TRY(seen_->insert(batch->columns()));
        TRY(keys_held_.resize(seen_->byte_size()));
        if (keys.first_rows.empty()) continue;
        batch = TRY(take(batch, keys.first_rows));
      }
      rows.push_back(std::move(batch));
    }
    return {};
  }

  std::shared_ptr<const Recursion> recursion_;
  int round_ = 0;
  Status outcome_;
  bool has_ended_ = false;
  Batches latest_;
  std::optional<MemoryReservation> latest_held_;
  std::optional<RowKeys> seen_;
  MemoryReservation keys_held_;
};

class RecursiveRows final : public Relation {
 public:
  explicit RecursiveRows(std::shared_ptr<const Recursion> recursion)
      : Relation(recursion->schema->num_fields()), recursion_(std::move(recursion)) {}

  TypePtr type(int column) const override { return recursion_->schema->field(column)->type(); }
  // Nobody knows the rounds beforehand.
  RowEstimate make_estimate(const Expressions&) const override {
    constexpr double kGuessedRounds = 10;
    return kGuessedRounds * recursion_->anchor.rows->estimate_rows({});
  }

  Result<SourcePtr> open(RowRequest request) const override {
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound) -> Result<SourcePtr> {
      auto rounds = std::make_unique<RecursionRounds>(recursion_);
      return pick(from_waves(recursion_->schema, [rounds = std::move(rounds)] { return rounds->next(); }), columns);
    });
  }

 private:
  std::shared_ptr<const Recursion> recursion_;
};

// Finds the terms at the end of the body's chain of UNIONs, and gives what stands before them.
Result<const SqlStatement*> split_terms(Recursion& recursion) {
  const statement::Cte& entry = recursion.entry;
  const SqlStatement* rest = &*entry.body;
  while (names_itself(entry, *rest)) {
    const auto* link = rest->get_if<statement::Union>();
    if (!link) return invalid_input("Recursive CTE '", entry.name, "' must begin with a SELECT that does not read it");
    if (link->compound.set_op != SetOperation::Union) {
      return invalid_input("Recursive CTE '", entry.name, "' must use UNION or UNION ALL");
    }
    if (!names_itself(entry, *link->compound.right)) {
      return invalid_input("Recursive CTE '", entry.name, "' must end with the SELECTs that read it");
    }
    recursion.unique |= !link->compound.all;
    recursion.terms.insert(recursion.terms.begin(), &*link->compound.right);
    rest = &*link->compound.left;
  }
  return rest;
}

Result<BoundQuery> bind_recursion(const statement::Cte& entry, const Binding& binding) {
  const auto recursion = std::make_shared<Recursion>(entry, binding);
  recursion->anchor =
      TRY(bind_renamed(*TRY(split_terms(*recursion)), entry.column_aliases, binding, &recursion->anchor_width));
  recursion->schema = schema_of(recursion->anchor);
  // A term may widen a column, and with it what the terms make of that column. Types only widen, so this ends.
  for (SchemaPtr before; !before || !before->Equals(*recursion->schema);) {
    before = recursion->schema;
    for (const SqlStatement* term : recursion->terms) {
      const SchemaPtr term_schema = schema_of(TRY(recursion->bind_term(*term, {})));
      recursion->schema = TRY(common_schema(*recursion->schema, *term_schema));
    }
  }
  return order_combined_rows(with_columns_of(*recursion->schema, std::make_shared<RecursiveRows>(recursion)),
                             entry.body->get_if<statement::Union>()->compound, binding);
}

bool is_plain(const CommonTable& table) { return !table.recursive && table.entry.column_aliases.empty(); }

// Whether its rows may go straight to the one place that mentions it.
bool can_stream(const CommonTable& table, const Binding& mention) {
  return (table.recursive || is_plain(table)) && table.mentions == 1 && !mention.repeated;
}

// Whatever reads the entry has no use for other columns than those that it names, and `_id`, which a search for the
// nearest rows reads unnamed.
void drop_unnamed_columns(BoundQuery& query, const statement::Cte& entry) {
  const auto names = column_names_in(&*entry.main);
  if (!names) return;
  const auto is_named = [&](const OutputColumn& column) {
    return column.name == kIdColumn || names->contains(column.name);
  };
  if (std::ranges::any_of(query.columns, is_named)) {
    std::erase_if(query.columns, std::not_fn(is_named));
  } else if (!query.columns.empty()) {
    query.columns.resize(1);  // they count rows
  }
}

// Whether its rows are columns of a table, and such a share of the table's rows that it costs more to hold them than to
// read them again.
bool is_mostly_a_table(const BoundQuery& query) {
  constexpr double kLeastShare = 0.25;
  const TableSnapshot* const table = query.rows->table();
  if (!table || query.rows->estimate_rows({}) < kLeastShare * static_cast<double>(table->row_count())) return false;
  return std::ranges::all_of(query.columns, [width = table->arrow_schema()->num_fields()](const OutputColumn& output) {
    return output.column < width;
  });
}

// The rows of an entry with several readers: in memory, unless they take much work and each reader may want few of them.
// All readers see the same rows, so each can have a plan of its own only where that makes no difference.
Result<BoundQuery> shared(BoundQuery query, size_t readers, QueryContext& context) {
  constexpr double kManyRows = crossover(1 << 17);
  Columns columns;
  for (const OutputColumn& column : query.columns) columns.push_back(column.column);
  if (!rewrites_enabled() || query.rows->estimate({}).most_handled < kManyRows ||
      !query.rows->has_one_content(columns)) {
    const SourcePtr rows = TRY(open(query));
    return as_query(TRY(collect_charged(*rows, context)));
  }
  if (is_mostly_a_table(query)) return query;
  for (size_t position = 0; position < columns.size(); ++position) {
    query.columns[position].column = static_cast<int>(position);
  }
  query.rows = shared_rows(rearranged(std::move(query.rows), std::move(columns)), readers, context);
  query.table = nullptr;
  query.snapshot = nullptr;
  return query;
}

Result<BoundQuery> bind_entry(CommonTable& table, const Binding& mention) {
  if (std::optional<BoundQuery> known = table.result()) return std::move(*known);
  const statement::Cte& entry = table.entry;
  Binding body = TRY(mention.deeper(measure(&*entry.body).depth));
  body.execution.common_tables = table.outer;
  body.outer = nullptr;
  body.repeated = false;

  BoundQuery query =
      TRY(table.recursive ? bind_recursion(entry, body) : bind_renamed(*entry.body, entry.column_aliases, body));
  if (can_stream(table, mention)) return query;
  if (mention.execution.statement.only_described) {
    return table.keep(without_rows(schema_of(query), mention.context()));
  }
  if (table.names_route && !table.recursive) mention.context().route = "cte_materialize";
  drop_unnamed_columns(query, entry);
  return table.keep(TRY(shared(std::move(query), table.mentions, mention.context())));
}

}  // namespace

Execution with_entry(const statement::Cte& entry, const Execution& execution) {
  Execution inside = execution;
  CommonTable& table = *(inside.common_tables = std::make_shared<CommonTable>(entry, execution.common_tables));
  table.mentions = count_table_references(*entry.main, entry.name);
  table.recursive = names_itself(entry, *entry.body);
  if (table.mentions > 0) {
    table.names_route = execution.context.route.empty();
    note_route(execution.context, table.recursive ? "cte_recursive" : "cte_inline");
  }
  return inside;
}

void add_common_table(std::string name, BoundQuery source, Execution& execution) {
  execution.common_tables = std::make_shared<CommonTable>(std::move(name), execution.common_tables);
  execution.common_tables->keep(std::move(source));
}

std::vector<TablePtr> tables_read_by_entries(const Execution& execution) {
  std::vector<TablePtr> tables;
  for (const CommonTable* table = execution.common_tables.get(); table; table = table->outer.get()) {
    std::ranges::copy(tables_read_by(*table->entry.body, *execution.state), std::back_inserter(tables));
  }
  return tables;
}

void forget_rows_of_entries(const Execution& execution) {
  for (CommonTable* table = execution.common_tables.get(); table; table = table->outer.get()) table->forget_result();
}

Result<std::optional<BoundQuery>> bind_common_table(std::string_view name, const Binding& binding) {
  for (CommonTable* table = binding.execution.common_tables.get(); table; table = table->outer.get()) {
    if (equals_ignoring_case(table->entry.name, name)) return TRY(bind_entry(*table, binding));
  }
  return std::nullopt;
}

Status inline_common_tables(SqlStatement& query, const Execution& execution) {
  for (const CommonTable* table = execution.common_tables.get(); table; table = table->outer.get()) {
    const statement::Cte& entry = table->entry;
    SqlStatement rows = *entry.body;
    if (!is_plain(*table)) {
      rows =
          statement::Cte{entry.name, entry.column_aliases, entry.body,
                         SqlStatement(statement::Select{{.columns = {item::All{}}, .from = from::Table{entry.name}}}),
                         entry.recursive};
    }
    EntryRenaming renaming;
    renaming(rows);
    TRY(renaming.status);
    TRY(substitute_table_references(query, entry.name, &rows));
  }
  return {};
}

}  // namespace corvane
