// From PostgreSQL's spelling to the engine's, in queries of the catalogs.
//
//   c.relname OPERATOR(pg_catalog.~) '^(t)$' COLLATE pg_catalog.default    becomes    c.relname REGEXP '^(t)$'
#pragma once

#include "server/client_text.h"

namespace corvane {

// The text that a function such as `current_schema` answers; null for any other function.
const std::string_view* server_fact(std::string_view function);

// The statement has no parameters.
ClientStatement respell(ClientStatement statement);

}  // namespace corvane
