// Where the parameters of a statement stand.
#pragma once

#include "query/executor/session.h"
#include "server/client_text.h"

namespace corvane {

// The types of the parameters. Each `Unknown` one has got that of the column in which it is stored, or with which the
// WHERE of a statement on one table compares it. Those for text, and in other places, stay as they are.
std::vector<WireType> typed_by_places(const ClientStatement& statement, Session& session);

}  // namespace corvane
