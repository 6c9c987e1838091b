// The one way from a statement to a table: what every INSERT, UPDATE and DELETE does once it knows its rows.
#pragma once

#include "query/executor/constraints/constraint_set.h"
#include "storage/engine/write_rows.h"

namespace corvane {

class Transaction;
struct Execution;
struct StatementState;

// Where a change of rows goes.
struct WriteTarget {
  TablePtr table;
  DurabilityLevel durability = DurabilityLevel::Fast;
  Transaction* transaction = nullptr;   // when given, it collects the changes and the table stays as it is
  StatementState* statement = nullptr;  // when given, it learns how long each step takes
};

// The existing table `name`, as the statement's session writes it.
Result<WriteTarget> write_target(std::string_view name, Execution& execution);

struct TableChange {
  RowChanges changes;
  std::optional<uint64_t> count;  // what the statement reports, when that is not the rows of `changes`
  StatementFacts facts;
  WriteMode mode = WriteMode::Logged;
  std::vector<std::string> new_key = {};  // the columns by which ON CONFLICT has found that its new rows are new
};

// Works out a change to the state that it is given.
using MakeChange = FunctionRef<Result<TableChange>(const KeyedTable&)>;

// Outside a transaction, `make` runs under the table's lock, and its change is judged and written. Inside one it runs
// on the transaction's view, and the change waits there. `Written::rows` is the statement's count.
Result<Written> change_table(const WriteTarget& target, MakeChange make);

// Change i is to `targets[i]`, and sees those before it. All happen or none. Answers the count of the last.
std::expected<uint64_t, CommitFailure> change_tables(
    std::span<const WriteTarget> targets, FunctionRef<Result<TableChange>(size_t i, const KeyedTable&)> make);

}  // namespace corvane
