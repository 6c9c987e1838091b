// A client may leave the type of a constant open. Beside a column the engine reads a text as that column needs it, but
// what is written has to have the column's type.
//
//   INSERT INTO t (number) VALUES ($1)
//
// with the untyped text '8' writes the integer 8.
#pragma once

#include "query/executor/context/execution.h"
#include "server/parameters.h"

namespace corvane {

// Gives the untyped ones among `constants` their types where `statement` writes them. A text that is no value of its
// column's type is left for the engine to refuse.
void adopt_column_types(SqlStatement& statement, std::span<const ClientValue> constants, const SessionState& state);

}  // namespace corvane
