// What the conditions of a join say about partners before any pair is made.
#pragma once

#include "query/executor/joins/partner_search.h"

namespace corvane {

// Takes bounds out of the residual condition of `join`. One that may fail also stays there, unless the join says that it
// may fail early. `build` are the rows of the build side.
PartnerRules take_rules(Join& join, const Batches& build);

// The tests of `sought`, the keys of one side, by `keys` of all rows of the other side, of which each batch has a value.
// There is none where it would cost more than it saves. `reservation` is charged for them.
Result<PartnerTests> tests_by_key(std::span<const Expression> sought, std::span<const arrow::ArrayVector> keys,
                                  MemoryReservation& reservation);

// The tests of the probe side by the extremes of the build side's bounds, or the other way round. `rows` are all rows of
// the side that is not tested, and `schema` is theirs.
Result<PartnerTests> tests_by_bound(const Join& join, bool of_probe, const SchemaPtr& schema, const Batches& rows,
                                    QueryContext& context);

}  // namespace corvane
