// What PostgreSQL's clients read to learn of a database: `pg_catalog` and `information_schema`, made up from the tables
// that are there.
#pragma once

#include "query/executor/bind/binding.h"

namespace corvane {

// Whether PostgreSQL has a catalog `name`, in any letter case.
bool names_catalog(std::string_view name);

// "int4" for `oid`, which clients expect as 32 bits; empty for a column of which nothing here knows.
std::string_view type_in_catalogs(std::string_view column);

// The catalog `name` of a database with these tables, as the statement sees them. Some columns and rows are there only
// when they are `expected`: columns by their names, and rows by texts in single quotes. The `unknown` columns, which
// nothing here could fill, are NULL.
Result<BoundQuery> bind_catalog(std::string_view name, const std::shared_ptr<const Names>& tables,
                                const std::set<std::string>& expected, const std::set<std::string>& unknown,
                                const Execution& execution);

// "bigint" of 20.
struct CatalogType {
  int64_t oid;
  std::string_view sql_name;
};
std::span<const CatalogType> catalog_types();

}  // namespace corvane
