// Where a change of rows goes.
#pragma once

#include "storage/engine/write_rows.h"

namespace corvane {

class Transaction;
struct Execution;

struct WriteTarget {
  TablePtr table;
  DurabilityLevel durability = DurabilityLevel::Fast;
  Transaction* transaction = nullptr;  // when given, it collects the changes and the table stays as it is
};

// The existing table `name`, as the statement's session writes it.
Result<WriteTarget> write_target(std::string_view name, Execution& execution);

}  // namespace corvane
