// The methods that run SQL. One run in the object's session gives a `QueryOutput`; they differ in what they make of it.
#include "base/parallel.h"
#include "python/bindings/corv_storage.h"
#include "python/bindings/selection.h"
#include "python/export.h"
#include "python/results.h"
#include "query/executor/context/table_names.h"
#include "query/parser/classify.h"
#include "query/parser/statement_cache.h"
#include "query/planner/access_path.h"

namespace corvane {
namespace {

nb::dict execute(CorvStorage& self, std::string_view sql) {
  std::string_view name = "rows_affected";
  const auto output = unlocked(Work::Sql, [&] -> Result<std::optional<QueryOutput>> {
    const ParsedStatements statements = TRY(parse_cached(sql));
    if (statements->size() == 1) {
      const bool in_transaction = self.session.state()->transaction != nullptr;
      name = traits_of(statements->front()).count;
      if (name == "rows_buffered" && !in_transaction) name = "rows_affected";
      const bool needs_transaction = name.empty() || statements->front().is<statement::Commit>();
      if (needs_transaction && !in_transaction) return std::nullopt;
    }
    return TRY(self.session.execute(*statements));
  });
  if (!output || name.empty()) return empty_answer();
  if (const auto count = output->rows_affected()) return count_answer(name, *count);
  return answer("columns_dict", column_lists(*output));
}

nb::dict execute_pylist(CorvStorage& self, std::string_view sql) {
  return column_lists(unlocked(Work::Sql, [&] { return self.session.execute_sql(sql); }));
}

ArrowAddresses execute_arrow_ffi(CorvStorage& self, std::string_view sql) {
  return unlocked(Work::Sql,
                  [&] -> Result<ArrowAddresses> { return export_structs(TRY(self.session.execute_sql(sql))); });
}

void free_arrow_ffi(CorvStorage&, uint64_t schema, uint64_t array) { free_structs({schema, array}); }

Result<BufferPtr> stream_of(Session& session, std::string_view sql) {
  return export_stream(TRY(session.execute_sql(sql)));
}

nb::bytes bytes_of(const BufferPtr& buffer) { return nb::bytes(buffer->data(), buffer->size()); }

nb::bytes execute_arrow_ipc(CorvStorage& self, std::string_view sql) {
  return bytes_of(unlocked(Work::Sql, [&] { return stream_of(self.session, sql); }));
}

// Every text runs, whatever becomes of the others.
nb::list execute_batch(CorvStorage& self, const std::vector<std::string>& texts) {
  std::vector<Result<BufferPtr>> streams(texts.size());
  unlocked(Work::Sql, [&] {
    return parallel_for(texts.size(), [&](size_t index) {
      Session session = self.session_apart();
      streams[index] = stream_of(session, texts[index]);
      return Status();
    });
  });
  nb::list list;
  for (Result<BufferPtr>& stream : streams) list.append(bytes_of(or_raise(std::move(stream), Work::Sql)));
  return list;
}

QueryOutput rows_where(CorvStorage& self, std::optional<std::string_view> condition, std::optional<uint64_t> limit) {
  const CalledTable table = self.current_table();
  return table.run(
      [&] -> Result<QueryOutput> { return self.session.execute(TRY(select_where(table.name(), condition, limit))); },
      Work::Sql);
}

nb::list query(CorvStorage& self, std::string_view condition, std::optional<uint64_t> limit) {
  return row_dicts(rows_where(self, condition, limit));
}

ArrowAddresses export_unless_empty(const QueryOutput& rows) {
  if (count_rows(rows.batches()) == 0) return {};
  return unlocked(Work::Sql, [&] { return export_structs(rows); });
}

ArrowAddresses query_arrow_ffi(CorvStorage& self, std::string_view condition, std::optional<uint64_t> limit) {
  const bool keeps_all = condition.empty() || condition == "1=1";
  return export_unless_empty(rows_where(self, keeps_all ? std::nullopt : std::optional(condition), limit));
}

// `SELECT columns FROM table WHERE condition` with no other clause, and that table as it is stored.
struct PlainSelect {
  ParsedStatements statements;
  Names columns;  // none for `*`
  const SqlExpr* condition;
  SnapshotPtr table;
};

// The methods that stand on this answer only some statements, and leave all others, and all failures, to `execute`.
std::optional<PlainSelect> as_plain_select(const Session& session, std::string_view sql) {
  const Result<ParsedStatements> statements = parse_cached(sql);
  const auto* query =
      statements && (*statements)->size() == 1 ? (**statements)[0].get_if<statement::Select>() : nullptr;
  if (!query) return std::nullopt;
  const SelectStatement& select = query->select;
  const auto* from = select.from ? select.from->get_if<from::Table>() : nullptr;
  const SelectStatement plain_part{.columns = select.columns, .from = select.from, .where_clause = select.where_clause};
  if (!from || !select.where_clause || select != plain_part) return std::nullopt;
  PlainSelect plain{.statements = *statements, .condition = &*select.where_clause};
  if (select.columns != std::vector<SelectColumn>{item::All()}) {
    for (const SelectColumn& item : select.columns) {
      // A column that is named twice has two names in the answer.
      if (!item.is<item::Column>() || std::ranges::count(select.columns, item) > 1) return std::nullopt;
      plain.columns.push_back(item.get_if<item::Column>()->name);
    }
  }
  const Result<TablePtr> table = resolve_table(from->table, *session.state());
  plain.table = table ? (*table)->snapshot().value_or(nullptr) : nullptr;
  if (!plain.table || plain.table->buffered_rows() > 0) return std::nullopt;
  return plain;
}

ArrowAddresses execute_like_ffi(CorvStorage& self, std::string_view sql) {
  const auto rows = without_interpreter_lock([&] -> std::optional<QueryOutput> {
    const std::optional<PlainSelect> select = as_plain_select(self.session, sql);
    const auto* like = select && select->columns.empty() ? select->condition->get_if<expr::Like>() : nullptr;
    if (!like || like->negated || like->pattern.find_first_of("%_") == std::string::npos) return std::nullopt;
    Result<QueryOutput> output = self.session.execute(*select->statements);
    return output ? std::optional(std::move(*output)) : std::nullopt;
  });
  return rows ? export_unless_empty(*rows) : ArrowAddresses();
}

// The n of `_id = n`, or those of `_id IN (…)`; none for any other condition.
std::vector<int64_t> ids_in(const SqlExpr& condition) {
  if (const std::optional<int64_t> id = sought_id(condition)) return {*id};
  std::vector<int64_t> ids;
  const auto* in = condition.get_if<expr::In>();
  if (!in || in->column != kIdColumn || in->negated || !std::ranges::all_of(in->values, &Value::is_signed)) return ids;
  std::ranges::transform(in->values, std::back_inserter(ids), &Value::as_int64);
  return ids;
}

using KeyRead = std::variant<std::monostate, Row, QueryOutput>;

KeyRead read_by_key(const Session& session, std::string_view sql, const SnapshotPtr& unflushed_state) {
  const std::optional<PlainSelect> select = session.state()->transaction ? std::nullopt : as_plain_select(session, sql);
  if (!select || select->table->has_delta_changes() || select->table == unflushed_state) return {};
  const TableSnapshot& table = *select->table;
  const std::vector<int64_t> ids = ids_in(*select->condition);
  const auto columns = select->columns.empty() ? all_columns(table) : columns_named(table, select->columns);
  if (ids.empty() || !columns) return {};
  if (select->condition->is<expr::In>()) {
    Result<QueryOutput> rows = rows_by_id(table, distinct_row_ids(ids), *columns);
    return rows && count_rows(rows->batches()) > 0 ? KeyRead(std::move(*rows)) : KeyRead();
  }
  std::optional<Row> row = Row::read(select->table, ids.front(), *columns).value_or(std::nullopt);
  return row ? KeyRead(std::move(*row)) : KeyRead();
}

nb::object execute_pk(CorvStorage& self, std::string_view sql) {
  const SnapshotPtr unflushed_state = self.unflushed_state.lock();
  const KeyRead found = without_interpreter_lock([&] { return read_by_key(self.session, sql, unflushed_state); });
  if (const auto* row = std::get_if<Row>(&found)) return answer("row", row->to_dict());
  if (const auto* rows = std::get_if<QueryOutput>(&found)) return answer("columns_dict", column_lists(*rows));
  return nb::none();
}

std::string_view query_route_family(CorvStorage&, std::string_view sql) { return classify_query(sql); }

}  // namespace

Methods sql_methods() {
  return {
      method<execute>("execute($self, sql)"),
      method<execute_pylist>("_execute_pylist($self, sql)",
                             "Execute a SELECT and materialize the result directly into a Python dict\n"
                             "of column lists (bypassing the PyArrow FFI round-trip). This is much\n"
                             "faster than `to_pylist()` for small result sets; the caller should only\n"
                             "use it for bounded (LIMIT) queries."),
      method<execute_arrow_ffi>("_execute_arrow_ffi($self, sql)"),
      method<free_arrow_ffi>("_free_arrow_ffi($self, schema_ptr, array_ptr)"),
      method<execute_arrow_ipc>("_execute_arrow_ipc($self, sql)"),
      method<query_route_family>("_query_route_family($self, sql)"),
      method<execute_batch>("execute_batch($self, queries)"),
      method<query>("query($self, where_clause, limit=None)"),
      method<query_arrow_ffi>("_query_arrow_ffi($self, where_clause, limit=None)"),
      method<execute_like_ffi>("_execute_like_ffi($self, sql)"),
      method<execute_pk>("execute_pk($self, sql)",
                         "One FFI call that classifies and direct-reads primary-key lookups.\n"
                         "Returns `None` when the general executor must handle the statement."),
  };
}

}  // namespace corvane
