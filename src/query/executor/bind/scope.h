// The names that are visible at one point of a query.
#pragma once

#include <functional>

#include "base/result.h"
#include "data/stream/batch_source.h"
#include "query/ast/syntax_tree.h"

namespace corvane {

class Node;
class TextSearch;
using NodePtr = std::shared_ptr<const Node>;

// `c` of `t.c`, `t` of `db.t`.
inline std::string_view unqualified(std::string_view name) { return name.substr(name.rfind('.') + 1); }

struct ScopeColumn {
  std::string qualifier;  // the alias or table name of its source
  std::string name;
  TypePtr type;
  int index;             // in the batches that expressions of this scope are evaluated over
  std::string table;     // the name behind an alias; it qualifies the column only where no source goes by it
  bool nullable = true;  // in its source; a join or a grouping may still bring NULLs
  int packed = -1;       // where this has vectors as text, the index of a column that has them as packed floats
};

struct CollectedRows;

// What an outer reference stands for inside a subquery: a constant, or a column among those that the subquery reads.
struct OuterValue {
  ArrayPtr constant;  // one row
  std::optional<ScopeColumn> column;

  explicit operator bool() const { return constant || column; }
};

// The row of the query around a subquery. A subquery is bound anew for the values of each such row, or once for those
// of many rows.
class OuterRow {
 public:
  // Of a qualified name; nothing when no query outside has such a column.
  virtual OuterValue find(std::string_view reference) = 0;

  // The values of many rows, each once. They are one more source in the subquery's FROM, before all others, and their
  // last column numbers them. The result then has one more column, which says to whose answer a row belongs.
  virtual std::shared_ptr<const CollectedRows> all_rows() const { return nullptr; }
  // Whether it is enough to know for which of them the result has a row.
  virtual bool needs_one_row_of_each() const { return false; }
  // For what stands inside that FROM, which can't read another source: the columns of the outer rows are NULL there.
  virtual OuterRow* inside_source() { return this; }
  // Whether one of them has been asked for since the last call.
  virtual bool was_read_inside() { return false; }

 protected:
  ~OuterRow() = default;
};

// Binds a subquery, each of whose scopes gets `outer` through `Scope::set_outer`, and reads no row before the source
// is asked for one. It is called when the expression around the subquery is bound, and again while that is evaluated,
// from any thread; every call must see the tables in the same state. Both arguments outlive the source.
using OpenSubquery = std::function<Result<SourcePtr>(const SelectStatement& select, OuterRow* outer)>;
// How many rows a run of it would handle, about.
using EstimateSubquery = std::function<Result<double>(const SelectStatement& select, OuterRow* outer)>;

// A reference is resolved once, to an index. Below the binder nobody looks up a name.
class Scope {
 public:
  Scope() = default;
  // The fields of `schema` at their positions.
  Scope(std::string_view qualifier, const arrow::Schema& schema);

  void add(ScopeColumn column) { columns_.push_back(std::move(column)); }
  const std::vector<ScopeColumn>& columns() const { return columns_; }
  // Another source has come before those of the columns.
  void move_columns(int count) {
    for (ScopeColumn& column : columns_) {
      column.index += count;
      if (column.packed >= 0) column.packed += count;
    }
  }
  // A name that is found before all columns, such as an alias of the select list in HAVING. It takes no qualifier.
  void shadow(ScopeColumn column) { shadows_.push_back(std::move(column)); }

  // The column `v` of the source `b` for `b.v`, the letter case of sources ignored; else the first column whose whole
  // name is `reference`. A table that keeps the rows of a join may have a column called "b.v", and be joined with `b`
  // again. Null for an outer reference too, which is no column here.
  const ScopeColumn* find(std::string_view reference) const;
  // As `find`, but passes over shadows.
  const ScopeColumn* find_in_sources(std::string_view reference) const;
  // The value of `reference` if its qualifier names a source outside and none inside.
  OuterValue find_outer(std::string_view reference) const;

  // A name for `value`, which is found after all columns. The last one of a name counts.
  void add_alias(std::string name, NodePtr value) { aliases_.insert_or_assign(std::move(name), std::move(value)); }
  // Null when there is none.
  NodePtr find_alias(std::string_view name) const;

  // `expression` has been computed (an aggregate, a group key, a window): wherever it stands again, compared as a
  // tree, it is the column at `index`.
  void offer(SqlExpr expression, TypePtr type, int index);
  const ScopeColumn* find_offered(const SqlExpr& expression) const;
  bool has_offers() const { return !offers_.empty(); }

  // Equal as trees but for parentheses, the letter case of function names and the way a column is referred to. An
  // offer was made before any shadow fell, so shadows do not count: beside `a AS b`, `SUM(b)` is still not `SUM(a)`.
  bool same(const SqlExpr& a, const SqlExpr& b) const;

  // Without this, a subquery is refused.
  void allow_subqueries(OpenSubquery open, EstimateSubquery estimate) {
    open_subquery_ = std::move(open);
    estimate_subquery_ = std::move(estimate);
  }
  const OpenSubquery& open_subquery() const { return open_subquery_; }
  const EstimateSubquery& estimate_subquery() const { return estimate_subquery_; }

  // What MATCH and FTS_SCORE search. Without this, they are refused.
  void set_text_search(std::shared_ptr<const TextSearch> search) { text_search_ = std::move(search); }
  const TextSearch* text_search() const { return text_search_.get(); }

  // Makes this a scope inside a subquery. Null is none.
  void set_outer(OuterRow* outer) { outer_ = outer; }
  OuterRow* outer() const { return outer_; }

 private:
  struct Offer {
    SqlExpr expression;
    ScopeColumn column;
  };

  using SourceName = std::string ScopeColumn::*;
  // Whether a column is of a source that goes by `qualifier`.
  struct SourceTest {
    bool operator()(const ScopeColumn& column) const;

    std::string_view qualifier;
    SourceName name;
    bool whole;
  };
  // The table `db.t` also goes by `t`, unless another source has that very name. Nothing when no source goes by it.
  std::optional<SourceTest> find_source(std::string_view qualifier, SourceName name) const;

  std::vector<ScopeColumn> columns_;
  std::vector<ScopeColumn> shadows_;
  std::vector<Offer> offers_;
  std::map<std::string, NodePtr, std::less<>> aliases_;
  OpenSubquery open_subquery_;
  EstimateSubquery estimate_subquery_;
  std::shared_ptr<const TextSearch> text_search_;
  OuterRow* outer_ = nullptr;
};

}  // namespace corvane
