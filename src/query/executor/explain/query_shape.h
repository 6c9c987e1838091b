// What a SELECT over one table, or over two joined ones, asks, without its names and values:
//
//     SELECT city, COUNT(*), SUM(price) AS total FROM sales WHERE price > 5 AND year IN (2020, 2021)
//     GROUP BY city ORDER BY total DESC LIMIT 10
//
//     key;COUNT of rows;SUM of float; WHERE float > 9 AND integer2 IN 9 GROUP text, : ORDER other DESC,;LIMIT;
//
// A column is `text`, `integer` (dates and timestamps too), `float`, `boolean` or `other`. The second text that the
// query reads is `text2`, the third and all further ones are `text3`; so it is with numbers. Before GROUP BY, its keys
// are `key`. Columns of a joined table begin with `joined.`, those of a subquery are `inner`.
//
// A number is 0, 1, or 9 for any other; a text is 'x', or '' when empty. Aggregates are followed by `of`, and stand in
// capitals; other functions in small letters. There are no parentheses.
#pragma once

#include "query/ast/syntax_tree.h"
#include "storage/schema.h"

namespace corvane {

// `joined` is the table behind the only JOIN, or null.
std::string query_shape(const SelectStatement& select, const FileSchema& table, const FileSchema* joined);

}  // namespace corvane
