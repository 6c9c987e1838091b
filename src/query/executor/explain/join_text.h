// What the text of a join of two tables says: which columns are its keys, and which table a condition reads. How the
// join runs is decided by binding; this serves the names by which EXPLAIN ANALYZE calls it.
#pragma once

#include <span>

#include "query/ast/syntax_tree.h"

namespace corvane {

// Without qualifier and quotes.
std::string_view bare(std::string_view name);

// The operands of a chain of AND. A chain in parentheses is one operand.
std::vector<const SqlExpr*> conjuncts_of(const SqlExpr& condition);

// Whether the condition turns away every row that has NULL in its columns.
bool rejects_nulls(const SqlExpr& condition);

struct JoinedTable {
  const from::Table& source;
  const FileSchema& schema;

  bool is_named(std::string_view qualifier) const { return qualifier == source.table || qualifier == source.alias; }
};

// `a.k = b.k AND …`: the first equality of two columns, and what stands beside it.
struct JoinKeys {
  std::string_view left, right;  // bare
  std::vector<const SqlExpr*> others;
};

struct JoinText {
  JoinedTable left, right;

  std::optional<JoinKeys> keys(const SqlExpr& on) const;
  // The one table that has all columns of the condition, by their qualifiers. A subquery belongs to none.
  const JoinedTable* table_of(const SqlExpr& condition) const;
  // Likewise for all columns of some conditions, by their bare names. Those of LIKE, REGEXP, IS NULL and CAST don't
  // count.
  const JoinedTable* table_by_bare_names(std::span<const SqlExpr* const> conditions) const;

 private:
  const JoinedTable* only_one(bool is_left, bool is_right) const {
    return is_left == is_right ? nullptr : is_left ? &left : &right;
  }
};

}  // namespace corvane
