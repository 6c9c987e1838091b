// FROM, JOIN and WHERE: the rows that the rest of a SELECT works on.
#pragma once

#include "query/executor/bind/binding.h"

namespace corvane {

struct BoundFrom {
  RelationPtr rows;
  Scope scope;

  // What `*` shows of a joined column where that is not just the column under its own name: by position in the scope,
  // another name (`b.v`, `v_right`) or nothing.
  std::map<size_t, OptionalName> joined_names;

  // Where the query answers for many outer rows at once, the column that numbers them.
  std::optional<Expression> outer_number;
  ExternalFilePtr file;  // as in `BoundQuery`, of the first source

  OptionalName star_name(size_t position) const {
    const auto joined = joined_names.find(position);
    return joined == joined_names.end() ? scope.columns()[position].name : joined->second;
  }
};

// Whether it is a lone COUNT(*) over all rows of its source.
bool counts_rows_alone(const SelectStatement& select);

Result<BoundFrom> bind_from(const SelectStatement& select, const Binding& binding);

}  // namespace corvane
