// The errors of text indexes, as their users read them.
#pragma once

#include "base/result.h"

namespace corvane {

// A damaged file or log.
Failure damaged_index(const auto&... pieces) { return invalid_data("CorvFTS index error: ", pieces...); }
// A query or a document that can't be used.
Failure unusable_text(const auto&... pieces) { return invalid_input("CorvFTS index error: ", pieces...); }

}  // namespace corvane
