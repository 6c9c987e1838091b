// Answers in Arrow's own forms. Nothing here touches a Python object.
#pragma once

#include "query/executor/context/query_output.h"

namespace corvane {

// The addresses of an ArrowSchema and an ArrowArray on the heap; (0, 0) is no answer.
using ArrowAddresses = std::pair<uint64_t, uint64_t>;

// One struct array of all rows, which shares their buffers.
Result<ArrowAddresses> export_structs(const QueryOutput& output);
// Releases the arrays that no importer has taken over, and frees the two structs.
void free_structs(ArrowAddresses addresses);

// An IPC stream of exactly one batch.
Result<BufferPtr> export_stream(const QueryOutput& output);

}  // namespace corvane
