#include "query/executor/bind/cte.h"

#include "data/keys/row_keys.h"
#include "query/ast/tree_walk.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/operators/set_operations.h"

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

// A recursion that still finds rows ends here, with those it has. That is the dialect's rule, and no error.
constexpr int kMaxIterations = 1000;

bool names_itself(const statement::Cte& entry, const SqlStatement& part) {
  return entry.recursive && count_table_references(part, entry.name) > 0;
}

// A list of names also drops the columns beyond it.
Result<BoundQuery> bind_renamed(const SqlStatement& query, const Names& aliases, const Binding& binding) {
  BoundQuery bound = TRY(bind_query(query, binding));
  if (!aliases.empty() && aliases.size() < bound.columns.size()) bound.columns.resize(aliases.size());
  for (size_t i = 0; i < std::min(aliases.size(), bound.columns.size()); ++i) bound.columns[i].name = aliases[i];
  return bound;
}

BoundQuery as_query(const RowsPtr& rows) { return with_columns_of(*rows->schema, in_memory(rows)); }

BoundQuery without_rows(const SchemaPtr& schema, QueryContext& context) {
  return as_query(collected_rows(schema, {}, MemoryReservation(context.budget)));
}

// Runs the terms of an entry that names itself, each time over the rows that the last round has added.
class Recursion {
 public:
  Recursion(const statement::Cte& entry, const Binding& binding)
      : entry_(entry), binding_(binding), held_(binding.context().budget), keys_held_(binding.context().budget) {}

  Result<BoundQuery> run() {
    const BoundQuery anchor = TRY(bind_renamed(*TRY(split_terms()), entry_.column_aliases, binding_));
    schema_ = schema_of(anchor);
    TRY(settle_types());
    if (binding_.execution.statement.only_described) return without_rows(schema_, binding_.context());
    if (unique_) {
      std::vector<TypePtr> types;
      for (const auto& field : schema_->fields()) types.push_back(field->type());
      seen_.emplace(std::move(types));
    }
    const UnionStatement& compound = entry_.body->get_if<statement::Union>()->compound;
    TRY(add_rows_of(anchor));
    size_t done = 0;
    for (int iteration = 0; iteration < kMaxIterations && done < rows_.size(); ++iteration) {
      if (fills_page(compound)) break;
      const Batches latest(rows_.begin() + std::exchange(done, rows_.size()), rows_.end());
      for (const SqlStatement* term : terms_) TRY(add_rows_of(TRY(bind_term(*term, latest))));
    }
    return order_combined_rows(as_query(collected_rows(schema_, std::move(rows_), std::move(held_))), compound,
                               binding_);
  }

 private:
  // Finds the terms at the end of the body's chain of UNIONs, and gives what stands before them.
  Result<const SqlStatement*> split_terms() {
    const SqlStatement* rest = &*entry_.body;
    while (names_itself(entry_, *rest)) {
      const auto* link = rest->get_if<statement::Union>();
      if (!link)
        return invalid_input("Recursive CTE '", entry_.name, "' must begin with a SELECT that does not read it");
      if (link->compound.set_op != SetOperation::Union) {
        return invalid_input("Recursive CTE '", entry_.name, "' must use UNION or UNION ALL");
      }
      if (!names_itself(entry_, *link->compound.right)) {
        return invalid_input("Recursive CTE '", entry_.name, "' must end with the SELECTs that read it");
      }
      unique_ |= !link->compound.all;
      terms_.insert(terms_.begin(), &*link->compound.right);
      rest = &*link->compound.left;
    }
    return rest;
  }

  Result<BoundQuery> bind_term(const SqlStatement& term, Batches latest) const {
    Binding binding = binding_;
    binding.repeated = true;
    binding.execution.common_tables = std::make_shared<CommonTable>(entry_, binding_.execution.common_tables);
    binding.execution.common_tables->keep(
        as_query(collected_rows(schema_, std::move(latest), MemoryReservation(binding.context().budget))));
    return bind_renamed(term, entry_.column_aliases, binding);
  }

  // A term may widen a column, and with it what the terms make of that column. Types only widen, so this ends.
  Status settle_types() {
    for (SchemaPtr before; !before || !before->Equals(*schema_);) {
      before = schema_;
      for (const SqlStatement* term : terms_) {
        const SchemaPtr term_schema = schema_of(TRY(bind_term(*term, {})));
        schema_ = TRY(common_schema(*schema_, *term_schema));
      }
    }
    return {};
  }

  Status add_rows_of(const BoundQuery& query) {
    const SourcePtr source = widen(TRY(open(query)), schema_);
    const RowsPtr round = TRY(collect_charged(*source, binding_.context()));
    for (BatchPtr batch : round->batches) {
      if (seen_) {
        const KeyBatch keys = TRY(seen_->insert(batch->columns()));
        TRY(keys_held_.resize(seen_->byte_size()));
        if (keys.first_rows.empty()) continue;
        batch = TRY(take(batch, keys.first_rows));
      }
      TRY(held_.grow(byte_size(*batch)));
      rows_.push_back(std::move(batch));
    }
    return {};
  }

  bool fills_page(const UnionStatement& compound) const {
    if (!compound.limit || !compound.order_by.empty()) return false;
    const uint64_t rows = count_rows(rows_);
    return rows >= *compound.limit && rows - *compound.limit >= compound.offset.value_or(0);
  }

  const statement::Cte& entry_;
  const Binding& binding_;
  std::vector<const SqlStatement*> terms_;
  bool unique_ = false;
  SchemaPtr schema_;
  Batches rows_;
  std::optional<RowKeys> seen_;
  MemoryReservation held_, keys_held_;
};

bool is_plain(const CommonTable& table) { return !table.recursive && table.entry.column_aliases.empty(); }

Result<BoundQuery> bind_entry(CommonTable& table, const Binding& mention) {
  if (std::optional<BoundQuery> known = table.result()) return std::move(*known);
  const statement::Cte& entry = table.entry;
  Binding body = TRY(mention.deeper(measure(&*entry.body).depth));
  body.execution.common_tables = table.outer;
  body.outer = nullptr;
  body.repeated = false;

  if (table.recursive) return table.keep(TRY(Recursion(entry, body).run()));
  BoundQuery query = TRY(bind_renamed(*entry.body, entry.column_aliases, body));
  if (is_plain(table) && table.mentions == 1 && !mention.repeated) return query;
  if (mention.execution.statement.only_described) {
    return table.keep(without_rows(schema_of(query), mention.context()));
  }
  if (table.names_route) mention.context().route = "cte_materialize";
  const SourcePtr rows = TRY(open(query));
  return table.keep(as_query(TRY(collect_charged(*rows, mention.context()))));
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

void add_common_table(std::string name, const QueryOutput& rows, Execution& execution) {
  execution.common_tables = std::make_shared<CommonTable>(std::move(name), execution.common_tables);
  execution.common_tables->keep(
      as_query(collected_rows(rows.schema(), rows.batches(), MemoryReservation(execution.context.budget))));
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
    const SqlStatement whole_entry = statement::Cte{
        entry.name, entry.column_aliases, entry.body,
        SqlStatement(statement::Select{{.columns = {item::All{}}, .from = from::Table{entry.name}}}), entry.recursive};
    TRY(substitute_table_references(query, entry.name, is_plain(*table) ? &*entry.body : &whole_entry));
  }
  return {};
}

}  // namespace corvane
