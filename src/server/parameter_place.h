// Where the parameters of a statement stand.
#pragma once

#include "query/executor/session.h"
#include "server/client_text.h"

namespace corvane {

enum class Places : uint8_t {
  Stored,  // VALUES and SET
  All,     // and comparisons in the WHERE of a statement on one table
};

// `types`, in which each `Unknown` parameter has got the type of the column that it is stored in or compared with.
// Those for text, and in other places, stay as they are.
std::vector<WireType> typed_by_places(std::vector<WireType> types, const ClientStatement& statement, Places places,
                                      Session& session);

}  // namespace corvane
