// Join keys that are computed before the conditions that may keep them from failing.
#pragma once

#include "query/executor/expressions/expression.h"

namespace corvane {

// `key`, but NULL in each row in which it fails. Such a row meets no equality with the key, so an inner join may drop
// it: where the conditions before the equality let it pass, that skips an error, which a plan may do.
Expression early_key(const Expression& key);

}  // namespace corvane
