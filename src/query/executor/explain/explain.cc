#include "query/executor/explain/explain.h"

#include <charconv>
#include <chrono>

#include "base/parallel.h"
#include "query/ast/tree_calls.h"
#include "query/executor/context/table_names.h"
#include "query/executor/context/views.h"
#include "query/executor/explain/route_names.h"
#include "query/planner/access_path.h"
#include "storage/index/keyed_table.h"

namespace corvane {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::string_view kJoinNames[] = {"INNER JOIN", "LEFT JOIN",      "RIGHT JOIN",    "FULL OUTER JOIN",
                                           "CROSS JOIN", "LEFT SEMI JOIN", "LEFT ANTI JOIN"};

std::string decimals(double value, int count) {
  char digits[400];
  return {digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, count).ptr};
}

double milliseconds_since(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

std::string as_suffix(const OptionalName& alias) { return alias ? " AS " + *alias : ""; }

std::string call_text(const from::TableFunction& function) { return concat(function.func, "('", function.file, "')"); }

std::string call_text(const from::TopkDistance& nearest) {
  return concat("topk_distance(", nearest.col, ", k=", nearest.k, ", metric='", nearest.metric, "')");
}

std::string item_text(const SelectColumn& item) {
  return item.visit(Overloaded{
      [](const item::All& star) { return star.table ? *star.table + ".*" : "*"; },
      [](const item::AllExclude& star) { return concat("* EXCLUDE (", join(star.columns, ", "), ")"); },
      [](const item::AllReplace& star) {
        Names names;
        for (const auto& [tree, name] : star.replacements) names.push_back(name);
        return concat("* REPLACE (", join(names, ", "), ")");
      },
      [](const item::Columns& star) { return concat("COLUMNS('", star.pattern, "')"); },
      [](const item::Column& column) { return column.name; },
      [](const item::ColumnAlias& column) { return concat(column.column, " AS ", column.alias); },
      [](const item::Aggregate& call) { return aggregate_name({.func = call.func, .column = call.column}); },
      [](const item::Expression& computed) { return computed.alias.value_or("<expr>"); },
      [](const item::WindowFunction& window) { return window.alias.value_or(window.name); },
  });
}

class Explanation {
 public:
  Explanation(Execution& execution, ExecuteStatement& execute) : execution_(execution), execute_(execute) {}

  std::string text() const { return join(lines_, "\n"); }

  void describe(const SqlStatement& statement) {
    add("Query Plan:");
    statement.visit(Overloaded{
        [&](const statement::Select& query) { describe(query.select); },
        [&](const statement::Union&) { add("  Union"); },
        [&](const statement::Insert& insert) {
          add("  Insert: table=", insert.table, ", rows=", insert.values.size());
        },
        [&](const statement::InsertSelect& insert) { add("  InsertSelect: table=", insert.table); },
        [&](const statement::CreateTableAs& create) { add("  CreateTableAs: table=", create.table); },
        [&](const statement::Delete& change) { add("  Delete: table=", change.table); },
        [&](const statement::Update& change) { add("  Update: table=", change.table); },
        [&](const statement::Cte& entry) { add("  CTE: ", entry.name); },
        [&](const auto&) { lines_.back() += concat(" Discriminant(", statement.kind.index(), ")"); },
    });
  }

  Status analyze(const SqlStatement& statement) {
    const Clock::time_point start = Clock::now();
    const QueryOutput output = TRY(execute_(statement, execution_));
    const double milliseconds = milliseconds_since(start);
    const int64_t rows = count_rows(output.batches());
    add("  Execution Time: ", decimals(milliseconds, 3), "ms");
    add("  Actual Time: ", decimals(milliseconds, 3), "ms");
    const uint64_t batches = execution_.statement.grouped_batches;
    const auto* query = statement.get_if<statement::Select>();
    std::string route(execution_.context.route);
    if (query && (route == "generic_executor" || route == "hash_join")) route = route_of(query->select);
    if (route == "batched_scan_pipeline" && batches == 0) route = "scan_group_pipeline";
    const size_t threads = std::min<size_t>(thread_count(), batches);
    const bool is_parallel = route == "batched_scan_pipeline" && threads > 1;
    if (route == "batched_scan_pipeline") {
      route += concat("(batches=", batches, is_parallel ? concat(", parallel=", threads) : "", ")");
    }
    Names steps;
    for (const auto& [step, time] : execution_.statement.write_steps) {
      steps.push_back(concat(step, " ", decimals(time.count(), 3), "ms"));
    }
    add("  Actual Path: ", steps.empty() ? route : join(steps, ", "));
    if (execution_.statement.index_was_unavailable) {
      add("  Plan Divergence: plan chose index access; index route unavailable at execution; fell back to scan");
    }
    add("  Actual Rows: ", rows);
    if (!planned_table_) return {};

    const bool used_index = execution_.context.route == "index_accelerated_read";
    const uint64_t key = plan_feedback_key(planned_table_->path(), statement.get_if<statement::Select>()->select);
    record_plan_feedback(*planned_table_, key,
                         {.plan = plan_.route,
                          .road = used_index    ? &PlanFeedback::index
                                  : is_parallel ? &PlanFeedback::parallel
                                                : &PlanFeedback::scan,
                          .estimated_rows = plan_.rows,
                          .actual_rows = static_cast<double>(rows),
                          .estimated_cost = expected_cost(used_index),
                          .micros = 1000 * milliseconds});
    add("  Feedback Recorded: yes");
    return {};
  }

 private:
  // The executor and its joins go by other names than those they note. The first query in FROM names all of it.
  std::string route_of(const SelectStatement& select) const {
    const std::string own = select.joins.empty() ? "generic_executor" : "hash_join";
    std::vector<const FromItem*> sources;
    if (select.from) sources.push_back(&*select.from);
    for (const JoinClause& clause : select.joins) sources.push_back(&clause.right);
    for (const FromItem* source : sources) {
      const auto* derived = source->get_if<from::Subquery>();
      const auto* query = derived ? derived->stmt->get_if<statement::Select>() : nullptr;
      if (query) return route_of(query->select);
      const auto* table = source->get_if<from::Table>();
      if (const auto view = table ? view_behind(*table) : nullptr) return route_of(*view);
    }

    if (!select.from || sources.size() > 2) return own;
    const std::optional<NamedSource> source = stored_table(*sources[0]);
    const std::optional<NamedSource> joined = sources.size() == 2 ? stored_table(*sources[1]) : std::nullopt;
    if (!source || (sources.size() == 2 && !joined)) return own;
    const Result<IndexCatalogPtr> indexes = index_catalog(*source);
    const RoutedTable table{*source->snapshot->schema(), indexes && !(*indexes)->empty(),
                            source->snapshot->has_delta_changes()};
    const std::string_view name = route_name(
        select, table, joined ? &*joined->snapshot->schema() : nullptr, [&](SelectStatement count) -> int64_t {
          const Result<QueryOutput> output = execute_(statement::Select{std::move(count)}, execution_);
          return output ? values_of<int64_t>(*output->batches().at(0)->column(0))[0] : -1;
        });
    return name.empty() ? own : std::string(name);
  }

  std::optional<NamedSource> stored_table(const FromItem& source) const {
    const auto* table = source.get_if<from::Table>();
    Result<NamedSource> named = table ? resolve_source(table->table, execution_) : NamedSource();
    return named && named->table && !named->temporary ? std::optional(*std::move(named)) : std::nullopt;
  }

  // Estimated cost of the route that ran.
  double expected_cost(bool used_index) const {
    if (is_index_route(plan_.route) == used_index) return plan_.cost;
    for (const PlanCandidate& candidate : plan_.candidates) {
      if (is_index_route(candidate.route) == used_index) return candidate.cost;
    }
    return plan_.cost;
  }

  void add(const auto&... pieces) { lines_.push_back(concat(pieces...)); }

  void describe(const SelectStatement& select) {
    if (select.from) describe_source(*select.from, select);
    for (const JoinClause& clause : select.joins) {
      add("  ", kJoinNames[std::to_underlying(clause.join_type)], ": ", joined_text(clause.right));
    }
    if (select.where_clause) add("  Filter: WHERE <predicate>");
    if (!select.group_by.empty()) add("  GroupBy: ", join(select.group_by, ", "));
    if (select.having) add("  Filter: HAVING <predicate>");
    Names keys, items;
    for (const OrderByClause& key : select.order_by) keys.push_back(key.column + (key.descending ? " DESC" : " ASC"));
    if (!keys.empty()) add("  Sort: ", join(keys, ", "));
    if (select.limit) add("  Limit: ", *select.limit);
    if (select.offset) add("  Offset: ", *select.offset);
    std::ranges::transform(select.columns, std::back_inserter(items), item_text);
    add("  Output: ", join(items, ", "));
  }

  std::shared_ptr<const SelectStatement> view_behind(const from::Table& table) const {
    const SessionState& state = *execution_.state;
    return find_temporary_table(table.table, state) ? nullptr
                                                    : find_view(state.directory, table.table).value_or(nullptr);
  }

  void describe_source(const FromItem& source, const SelectStatement& select) {
    source.visit(Overloaded{
        [&](const from::Table& table) {
          if (view_behind(table)) return add("  Scan: subquery AS ", table.alias.value_or(table.table));
          add("  Scan: table=", table.table, as_suffix(table.alias));
          // A table that is missing or cannot be read has no plan, and that is no error.
          if (const auto named = resolve_source(table.table, execution_); named && named->table)
            describe_access(*named, select);
        },
        [&](const from::Subquery& derived) { add("  Scan: subquery AS ", derived.alias); },
        [&](const from::TableFunction& function) { add("  Scan: ", call_text(function), as_suffix(function.alias)); },
        [&](const from::TopkDistance& nearest) { add("  Scan: ", call_text(nearest), as_suffix(nearest.alias)); },
        [&](const from::DirectFile& file) { add("  DirectFile: '", file.file, "'", as_suffix(file.alias)); },
        [&](const auto&) { add("  Scan: lateral view"); },
    });
  }

  void describe_access(const NamedSource& source, const SelectStatement& select) {
    add("    Rows: ~", source.snapshot->row_count());
    add("    Columns: ", source.snapshot->schema()->columns.size());
    const Clock::time_point start = Clock::now();
    const Result<IndexCatalogPtr> indexes = index_catalog(source);
    plan_ = choose_access_path(select, *source.table, *source.snapshot, indexes ? **indexes : IndexCatalog());
    planned_table_ = source.table;
    add("  Chosen Plan: ", route_text(plan_.route), " (estimated_cost=", decimals(plan_.cost, 3),
        ", estimated_rows=", decimals(plan_.rows, 1), ", stats=", plan_.has_statistics ? "available" : "default", ")");
    add("    Planning Time: ", decimals(milliseconds_since(start), 3), "ms");
    if (plan_.feedback_applied) add("    Feedback: applied");
    if (plan_.index_access) describe(*plan_.index_access);
    for (const PlanCandidate& candidate : plan_.candidates) {
      add("    Candidate: ", candidate.name, " cost=", decimals(candidate.cost, 3),
          " rows=", decimals(candidate.rows, 1), is_same_route(candidate.route, plan_.route) ? " [chosen]" : "");
    }
  }

  static Result<IndexCatalogPtr> index_catalog(const NamedSource& source) {
    return TRY(KeyedTable::of(source.table, source.snapshot)).secondary_indexes();
  }

  void describe(const IndexAccessPlan& access) {
    Names terms;
    for (const IndexTerm& term : access.terms) terms.push_back(debug_text(term));
    Names columns;
    for (const std::string& column : access.composite.value_or(Names())) columns.push_back(concat('"', column, '"'));
    const auto text = [](bool value) { return value ? "true" : "false"; };
    add("    Index Spec: preds=[", join(terms, ", "),
        "] composite=", access.composite ? concat("Some([", join(columns, ", "), "])") : "None",
        " covering_scan=", text(access.covering_scan), " skip_residual_filter=", text(access.skip_residual_filter));
  }

  std::string joined_text(const FromItem& source) const {
    return source.visit(Overloaded{
        [&](const from::Table& table) {
          return view_behind(table) ? "(subquery) " + table.alias.value_or(table.table) : table.table;
        },
        [](const from::Subquery& derived) { return "(subquery) " + derived.alias; },
        [](const from::TableFunction& function) { return call_text(function); },
        [](const from::TopkDistance& nearest) { return call_text(nearest); },
        [](const from::DirectFile& file) { return concat("'", file.file, "'"); },
        [](const from::LateralExplode& view) { return "LATERAL VIEW EXPLODE AS " + view.table_alias; },
        [](const from::LateralPosExplode& view) { return "LATERAL VIEW POSEXPLODE AS " + view.table_alias; },
        [](const from::LateralStack& view) { return "LATERAL VIEW STACK AS " + view.table_alias; },
    });
  }

  Execution& execution_;
  ExecuteStatement& execute_;
  Names lines_;
  TablePtr planned_table_;
  AccessPlan plan_;
};

}  // namespace

SchemaPtr explain_schema() { return arrow::schema({arrow::field("plan", arrow::utf8(), false)}); }

Result<QueryOutput> run(const statement::Explain& explain, Execution& execution, ExecuteStatement& execute) {
  Explanation explanation(execution, execute);
  explanation.describe(*explain.stmt);
  if (explain.analyze) TRY(explanation.analyze(*explain.stmt));
  return QueryOutput::of_rows(explain_schema(), {{Value::string(explanation.text())}});
}

}  // namespace corvane
