// Turning a subquery that is tied to its outer row by equalities into one that answers for all outer rows at once:
//
//   SELECT AVG(v) FROM t2 WHERE t2.k = t1.k AND v > 0     becomes
//   SELECT AVG(v), t2.k FROM t2 WHERE v > 0 GROUP BY t2.k
#pragma once

#include "query/ast/syntax_tree.h"

namespace corvane {

struct Decorrelated {
  // Its last columns are the inner keys. It is right only if it has no outer reference left, which binding it tells.
  SelectStatement select;
  std::vector<size_t> references;  // for each key, the outer reference that it has to equal
  bool is_one_group;               // the subquery aggregates without GROUP BY: a key without rows has an answer too
};

// Nothing when no equality has one of `references` as a side, or when the subquery counts rows (LIMIT, OFFSET,
// DISTINCT ON, windows). With `for_existence` only the keys are asked for.
std::optional<Decorrelated> decorrelate(const SelectStatement& select, const Names& references, bool for_existence);

// Whether it has aggregates, if only in ORDER BY, or GROUP BY.
bool has_groups(const SelectStatement& select);

// What has a row where `select`, which has no groups, has one.
SelectStatement for_existence(SelectStatement select);

// `outer IN (select)` as EXISTS, where `outer` names a column of the outer row:
//
//   c.id IN (SELECT o.customer FROM orders o WHERE o.day > c.since)     becomes
//   EXISTS (SELECT o.customer FROM orders o WHERE o.day > c.since AND o.customer = c.id)
//
// Nothing where it does not select a bare column, or where a row depends on others.
std::optional<SelectStatement> with_member(SelectStatement select, const std::string& outer);

// What answers for a key without rows. It lacks the subqueries of the condition, which would run twice for each level.
SelectStatement over_no_rows(SelectStatement select);

}  // namespace corvane
