// Queries that PostgreSQL's clients send to learn of the server and its tables.
//
//   SELECT c.relname FROM pg_catalog.pg_class c WHERE c.relname OPERATOR(pg_catalog.~) '^(t)$' COLLATE
//   pg_catalog.default
//
// becomes `SELECT c.relname FROM pg_class c WHERE c.relname REGEXP '^(t)$'`, and runs with `pg_class` as a WITH entry.
// So select lists, conditions and joins work as in any query.
#pragma once

#include "server/client_session.h"
#include "server/client_text.h"
#include "server/row_writer.h"

namespace corvane {

struct CatalogAnswer {
  QueryOutput rows;
  WireColumns columns;
  std::optional<Error> refusal = {};  // why there are no rows, when the query was too much for the engine
};

// Nothing for a statement that is no query of catalogs alone.
ScanOutcome<CatalogAnswer> answer_from_catalogs(const ClientStatement& statement, std::span<const Value> parameters,
                                                ClientSession& session);

// Puts the version, the database and the like in place of the functions by which a query asks for them. `tokens` are
// those of the `statement`. Returns the catalogs that it reads, if it reads nothing else and asks for the server at all.
ScanOutcome<std::set<std::string>> put_server_facts(SqlStatement& statement, const Tokens& tokens,
                                                    ClientSession& session);

}  // namespace corvane
