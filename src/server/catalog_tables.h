// What PostgreSQL's clients read to learn of a database: `pg_catalog` and `information_schema`, made up from the tables
// that are there.
#pragma once

#include "query/executor/session.h"

namespace corvane {

// One of them, with its rows.
struct CatalogTable {
  std::string name;  // "pg_class", "information_schema.tables"
  QueryOutput rows;
  std::set<std::string_view> short_integers;  // the columns that clients expect as 32 bits
};

// Whether PostgreSQL has a catalog `name`, in any letter case.
bool names_catalog(std::string_view name);

// Whether `name` is a catalog that holds rows.
bool is_filled_catalog(std::string_view name);

// Whether a column of the catalog begins as `column` does: those of `pg_type` all begin with "typ".
bool has_similar_column(std::string_view catalog, std::string_view column);

// The catalog `name` of the session's database, as the statement sees that. Some columns and rows are there only when
// they are `expected`: columns by their names, and rows by texts in single quotes. A column that nothing here could fill
// is NULL. Of the tables, only those `described` have their columns listed, by name or number, unless that is all.
Result<CatalogTable> read_catalog(std::string_view name, const std::set<std::string>& expected,
                                  const std::optional<std::set<std::string>>& described, const Execution& execution);

// "bigint" of 20.
struct CatalogType {
  int64_t oid;
  std::string_view sql_name;
};
std::span<const CatalogType> catalog_types();

}  // namespace corvane
