// Binding: from the syntax tree of a query to a `Relation`. All names and types are resolved here.
#pragma once

#include "query/executor/bind/scope.h"
#include "query/executor/context/execution.h"
#include "query/executor/files/file_source.h"
#include "query/executor/plan/relation.h"

namespace corvane {

struct OutputColumn {
  std::string name;
  TypePtr type;
  int column;  // of the relation
  bool nullable = true;
  int packed = -1;  // as in `ScopeColumn`, of the relation
};

// A query, or anything else that can stand in FROM.
struct BoundQuery {
  RelationPtr rows;
  std::vector<OutputColumn> columns;
  TablePtr table;  // where it is a bare table, that and its rows; else null
  SnapshotPtr snapshot;
  // Where it answers for many outer rows at once, the column of `rows` that numbers them. It is none of `columns`.
  std::optional<int> outer_number;
  ExternalFilePtr file;  // whose columns are those of `rows`; else null
};

// The table into which an INSERT puts the result of its query.
struct Destination {
  // The types of its columns, each once. Like the next function, it fails where the table can't take the result.
  std::function<Result<std::vector<TypePtr>>()> types;
  // Those of the columns into which result columns of these names go; null where one is not stored.
  std::function<Result<std::vector<TypePtr>>(const Names& names)> types_for;
  // The query has a text without a type, which takes that of its column, or a literal with more digits than a float
  // holds. For these, numbers that go into a text column become texts in the query.
  bool types_literals = false;
};

// Where in its statement a query stands.
struct Binding {
  Execution execution;
  OuterRow* outer = nullptr;
  bool repeated = false;  // it may be bound and run many times: in a subquery, in the recursive term of a WITH entry
  bool together = false;  // it is a subquery for all rows of `outer` at once
  size_t depth = 0;       // what the joins, views and WITH entries around it add to the depth of its own text
  FileNeeds file_needs;
  std::vector<TypePtr> file_types;           // a file in FROM is also read as these
  const Destination* destination = nullptr;  // of the result

  QueryContext& context() const { return execution.context; }

  // `levels` further down. Binding and reading recurse, so the depth has a limit as that of a tree has.
  Result<Binding> deeper(size_t levels) const;
  // For a source in the FROM of `select`.
  Binding inside_source(const SelectStatement& select) const;
  // Without columns yet.
  Scope scope() const;
};

Result<BoundQuery> bind_query(const SqlStatement& query, const Binding& binding);
Result<BoundQuery> bind_select(const SelectStatement& select, const Binding& binding);
Result<BoundQuery> bind_set_operation(const UnionStatement& compound, const Binding& binding);

// The ORDER BY, OFFSET and LIMIT of `compound`, over its combined rows.
Result<BoundQuery> order_combined_rows(BoundQuery rows, const UnionStatement& compound, const Binding& binding);

// The table of sources: whatever can stand after FROM or JOIN, but for lateral views.
Result<BoundQuery> bind_source(const FromItem& source, const Binding& binding);
Result<BoundQuery> bind_named_source(std::string_view name, const Binding& binding);

// The columns of `rows`, which are those of `schema`.
BoundQuery with_columns_of(const arrow::Schema& schema, RelationPtr rows);

// `SELECT *` alone also shows `_id`. This takes it away where columns are told apart by their position.
void hide_row_ids(BoundQuery& bound, const SqlStatement& query);
void hide_row_ids(BoundQuery& bound, const SelectStatement& select);

// Makes the number of the outer row the last of `columns`, if there is one.
void show_outer_number(BoundQuery& bound);

SchemaPtr schema_of(const BoundQuery& query);
// All rows of the query, under its names. `request` says what the caller allows; it names no columns.
Result<SourcePtr> open(const BoundQuery& query, RowRequest request = {});

// EXPLAIN ANALYZE names the route that was noted first.
void note_route(QueryContext& context, std::string_view route);

}  // namespace corvane
